/**
 * The workspace of an agent that may touch nothing but its folder. Commands run in an emulated shell: text and file
 * utilities, no interpreter, no network, no process. The folder is the only real thing in its file system; everything
 * else there is memory, and gone with the session. All of it lives on a thread of its own, so that no command holds up
 * the application.
 */
import { posix } from 'node:path'
import type { AgentSkill } from '../tools/skills.ts'
import type { CommandResult, Workspace } from './fileTools.ts'
import type { HeavyWork } from './heavyWork.ts'
import type { FilePlace } from './largeText.ts'
import { assertWritableFile, staysInside } from './refusals.ts'

export const SANDBOX_WORKDIR = '/workspace'
export const SANDBOX_SKILLS_DIR = '/skills'

export interface SandboxOptions {
  /** The real path, without symbolic links. */
  workspaceDir: string
  skills: AgentSkill[]
  writableFiles?: string[]
  /** See unfinished.ts. */
  unfinishedNotes: string
}

/** What the thread is asked for. Every path is one of the sandbox. */
export type SandboxCall =
  | { to: 'exists' | 'isFolder' | 'list' | 'read' | 'assertReadable' | 'makeFolder'; path: string }
  | { to: 'write'; path: string; bytes: string | Uint8Array; action: 'write' | 'edit' }
  | { to: 'run'; command: string; timeout: number }
  | { to: 'find'; folder: string; pattern: string; limit: number }

const GRACE_MS = 500

/** The application's side: it refuses what lies outside and asks the thread for the rest. */
export function createSandbox({ workspaceDir, writableFiles }: SandboxOptions, heavy: HeavyWork): Workspace {
  heavy.warmUp()
  const ask = (call: SandboxCall, signal?: AbortSignal) => heavy.run('sandbox', call, signal)

  function onDisk(path: string): FilePlace | undefined {
    const relativePath = posix.relative(SANDBOX_WORKDIR, posix.resolve(SANDBOX_WORKDIR, toSandboxPath(path)))
    return staysInside(relativePath) ? { root: workspaceDir, path: relativePath } : undefined
  }

  /** Fails for a place outside the folder: what is written there would never reach the user. */
  function inWorkspace(path: string, action: string): FilePlace {
    const place = onDisk(path)
    if (place) return place
    throw new Error(
      `Refusing to ${action} outside the workspace: ${toSandboxPath(path)}. Everything must stay under ${SANDBOX_WORKDIR}, which is the workspace folder.`,
    )
  }

  async function assertReadable(path: string) {
    await ask({ to: 'assertReadable', path: toSandboxPath(path) })
  }

  return {
    cwd: SANDBOX_WORKDIR,
    exists: async (path) => (await ask({ to: 'exists', path: toSandboxPath(path) })) === true,
    isFolder: async (path) => (await ask({ to: 'isFolder', path: toSandboxPath(path) })) === true,
    list: async (path) => (await ask({ to: 'list', path: toSandboxPath(path) })) as string[],
    read: async (path) => Buffer.from((await ask({ to: 'read', path: toSandboxPath(path) })) as Uint8Array),
    assertReadable,
    async assertEditable(path) {
      assertWritableFile(inWorkspace(path, 'edit').path, writableFiles, 'edit')
      await assertReadable(path)
    },
    async write(path, bytes, action) {
      assertWritableFile(inWorkspace(path, action).path, writableFiles, action)
      await ask({ to: 'write', path: toSandboxPath(path), bytes, action })
    },
    async makeFolder(path) {
      inWorkspace(path, 'create a directory')
      await ask({ to: 'makeFolder', path: toSandboxPath(path) })
    },
    // Commands take more memory than an edit.
    wayAroundEdit:
      'Look at parts of it with read or grep. It can be changed when more memory is free: tell the user, who may close other programs.',
    commandLimit: 120,
    async runCommand(command, { signal, timeout }) {
      const call = { to: 'run', command, timeout } as const
      // The thread keeps the time itself, unless a loop doesn't let it look at the clock.
      const late = AbortSignal.timeout(timeout * 1000 + GRACE_MS)
      const ended = signal ? AbortSignal.any([signal, late]) : late
      return ask(call, ended).catch((error) => {
        if (signal?.aborted || !late.aborted) throw error
        return { output: '', exitCode: null, timedOut: true }
      }) as Promise<CommandResult>
    },
    async find(pattern, folder, options) {
      const place = onDisk(folder)
      if (!place) {
        return (await ask({ to: 'find', folder: toSandboxPath(folder), pattern, limit: options.limit })) as string[]
      }
      const found = await heavy.run('findFiles', { ...place, pattern, ...options })
      return found.map((path) => posix.join(SANDBOX_WORKDIR, path))
    },
    onDisk,
    placeOf: (path = SANDBOX_WORKDIR) => inWorkspace(path, 'search'),
  }
}

/** The runtime resolves paths by the rules of this computer: on Windows they come back with a drive. */
function toSandboxPath(path: string): string {
  return path.replace(/^[a-z]:/i, '').replaceAll('\\', '/')
}
