/**
 * What a user does with a file that an agent has made. The transcript shows the application's own copy; meant is the file
 * in the workspace, and the copy only once that is gone.
 */
import { realpath, stat } from 'node:fs/promises'
import { isAbsolute, resolve } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { codedTextOf, failure } from '../../../common/lib/codedTexts.ts'
import type { AgentMediaFileAction, AgentMediaFileRef } from '../../../common/types/media.ts'
import type { IpcMutationResult } from '../../../common/types/rows.ts'
import type { ShellWindow } from '../../../shell/types.ts'
import { pathInside } from '../../kernel/files/folderPaths.ts'

export interface MediaFileActionDeps {
  sessionWorkspaceDir(sessionId: string): Promise<string | undefined>
  /** Nothing for an address that leads out of the folders it may show. */
  mediaUrlPath(url: string): string | undefined
  audioDir(): string
  /** Answers the system's reason when it didn't open; empty when it did. */
  open(path: string): Promise<string>
  reveal(path: string): void | Promise<unknown>
  drag(window: ShellWindow, path: string): void | Promise<unknown>
  saveCopy(window: ShellWindow, path: string): Promise<void>
}

export function createMediaFileActions(deps: MediaFileActionDeps) {
  return async function mediaFileAction(
    ref: AgentMediaFileRef,
    action: AgentMediaFileAction,
    window: ShellWindow,
  ): Promise<IpcMutationResult> {
    try {
      const file = (await workspaceFile(ref)) ?? (await appCopy(ref.appCopy))
      if (!file) throw failure('file/gone')
      const refusal = await act(action, file, window)
      return refusal ? { success: false, error: refusal } : { success: true }
    } catch (error) {
      const coded = codedTextOf(error)
      return { success: false, error: extractMessage(error), ...(coded && { coded }) }
    }
  }

  async function act(action: AgentMediaFileAction, file: string, window: ShellWindow): Promise<string | void> {
    if (action === 'open') return deps.open(file)
    if (action === 'reveal') await deps.reveal(file)
    else if (action === 'drag') await deps.drag(window, file)
    else await deps.saveCopy(window, file)
  }

  /** The folder comes from the session, never from the window. */
  async function workspaceFile({ sessionId, workspacePath }: AgentMediaFileRef): Promise<string | undefined> {
    const folder = workspacePath && (await deps.sessionWorkspaceDir(sessionId))
    const root = folder && (await realpath(folder).catch(() => undefined))
    if (!workspacePath || !root) return undefined
    const named = resolve(root, workspacePath)
    const escapes = `Path escapes the workspace folder: ${workspacePath}`
    if (pathInside(root, named) === undefined) throw new Error(escapes)
    if (!(await isFile(named))) return undefined
    const file = await realpath(named)
    if (pathInside(root, file) === undefined) throw new Error(escapes)
    return file
  }

  async function appCopy(copy: string): Promise<string | undefined> {
    const path = copy.startsWith('zmbx-media://')
      ? deps.mediaUrlPath(copy)
      : isAbsolute(copy) && pathInside(deps.audioDir(), resolve(copy)) !== undefined
        ? copy
        : undefined
    return path && (await isFile(path)) ? path : undefined
  }
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isFile(),
    () => false,
  )
}
