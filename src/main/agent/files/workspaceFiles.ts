/**
 * Files that tools take out of a workspace and put into it. A path comes from a model, and the folder may hold links that
 * lead elsewhere, so what counts is where a path really ends.
 */
import { copyFile, mkdir, readFile, realpath, rm, stat } from 'node:fs/promises'
import { basename, extname, isAbsolute, join, resolve } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { AgentMediaDetails, AgentMediaItem } from '../../../common/types/media.ts'
import { pathInside } from '../../kernel/files/folderPaths.ts'
import type { Log } from '../../observability/log.ts'
import { jsonResult, type AgentToolResult } from '../tools/agentTool.ts'
import { GENERATED_DIR, SANDBOX_PREFIX, type GeneratedMedia } from './generatedMedia.ts'

const IMAGE_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
}
const SAVED_FILES_NOTE = 'The generated media files were saved into the workspace at the paths listed in savedFiles.'

/** The real path of an existing file of the workspace; the sandbox's own paths are understood as well. */
export async function resolveWorkspaceFile(workspaceDir: string, path: string): Promise<string> {
  const root = await realpath(workspaceDir)
  const named = resolve(root, path.replace(SANDBOX_PREFIX, ''))
  if (named !== root && pathInside(root, named) === undefined) throw escapes(path)
  const file = await realpath(named).catch((error) => {
    throw hasErrorCode(error, 'ENOENT', 'ENOTDIR') ? missing(path) : error
  })
  if (file !== root && pathInside(root, file) === undefined) throw escapes(path)
  if (!(await stat(file)).isFile()) throw missing(path)
  return file
}

export async function workspaceFileToDataUri(workspaceDir: string, path: string): Promise<string> {
  const file = await resolveWorkspaceFile(workspaceDir, path)
  const type = IMAGE_TYPES[extname(path).toLowerCase()]
  if (!type) throw new Error(`Unsupported image file type: ${path}`)
  return `data:${type};base64,${(await readFile(file)).toString('base64')}`
}

/** The folder for what tools make. One that is a link out of the workspace is refused. */
export async function generatedFolder(workspaceDir: string): Promise<string> {
  const root = await realpath(workspaceDir)
  await mkdir(join(root, GENERATED_DIR), { recursive: true })
  const folder = await realpath(join(root, GENERATED_DIR))
  if (pathInside(root, folder) === undefined) throw escapes(GENERATED_DIR)
  return folder
}

export interface SaveMediaDeps extends Pick<GeneratedMedia, 'noteGeneratedMedia'> {
  /** Nothing for an address that leads to no file. */
  mediaUrlPath(url: string): string | undefined
  log: Log
}

/** Copies what a media tool has made into the workspace. What can't be copied still shows in the application. */
export async function saveGeneratedMedia<Result extends object>(
  result: Result,
  workspaceDir: string,
  { mediaUrlPath, noteGeneratedMedia, log }: SaveMediaDeps,
): Promise<Result & { savedFiles?: string[]; savedFilesNote?: string }> {
  const savedFiles: string[] = []
  for (const entry of mediaIn(result)) {
    const url = mediaUrlOf(entry)
    if (!url) continue
    try {
      const source = mediaUrlPath(url)
      if (!source) throw new Error('the media file does not exist')
      const path = generatedPathOf(url) ?? `${GENERATED_DIR}/media-${Date.now()}`
      const target = join(await generatedFolder(workspaceDir), basename(path))
      // Writing through a link would change a file elsewhere.
      await rm(target, { force: true })
      await copyFile(source, target)
      savedFiles.push(path)
    } catch (error) {
      log.warn(`failed to save generated media to workspace: ${extractMessage(error)}`, 'piCustomTools')
    }
  }
  if (savedFiles.length === 0) return result
  noteGeneratedMedia(workspaceDir, savedFiles)
  return { ...result, savedFiles, savedFilesNote: SAVED_FILES_NOTE }
}

/** The model reads the result; the transcript gets the media, with where each was saved. */
export function mediaToolResult(result: object & { savedFiles?: string[] }, steps?: string[]): AgentToolResult {
  const failed = 'success' in result && result.success === false
  const items = failed ? [] : mediaIn(result).map((entry) => toItem(entry, result.savedFiles ?? []))
  const details: AgentMediaDetails = { items, ...(steps && { steps }), ...(failed && { failed }) }
  return jsonResult(result, items.length > 0 || steps || failed ? details : undefined)
}

function toItem(entry: Record<string, unknown>, saved: string[]): AgentMediaItem {
  const path = generatedPathOf(mediaUrlOf(entry) ?? '')
  const item = {
    mode: 'imageGen',
    settings: {},
    ...entry,
    state: 'done',
    ...(path && saved.includes(path) && { workspacePath: path }),
  }
  // The media runner made the entry.
  return item as unknown as AgentMediaItem
}

function mediaIn(result: object): Record<string, unknown>[] {
  return 'images' in result && Array.isArray(result.images) ? result.images.filter(isRecord) : []
}

function mediaUrlOf({ imageUrl, videoUrl, model3dUrl }: Record<string, unknown>): string | undefined {
  const url = imageUrl ?? videoUrl ?? model3dUrl
  return typeof url === 'string' && url.startsWith('zmbx-media://') ? url : undefined
}

/** A name may hold an encoded slash, so what counts is the last part of the decoded one. */
function generatedPathOf(url: string): string | undefined {
  const last = URL.parse(url)?.pathname.split('/').at(-1)
  try {
    const name = last && decodeURIComponent(last).split(/[/\\]/).at(-1)
    return name && name !== '.' && name !== '..' && !isAbsolute(name) ? `${GENERATED_DIR}/${name}` : undefined
  } catch {
    return undefined
  }
}

function escapes(path: string): Error {
  return new Error(`Path escapes the workspace folder: ${path}`)
}

function missing(path: string): Error {
  return new Error(`File not found in workspace: ${path}`)
}
