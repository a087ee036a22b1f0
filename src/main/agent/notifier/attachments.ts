/** Files that go to a channel with a message. All are checked before any is read, and none leaves the workspace unasked. */
import { readFile, realpath, stat } from 'node:fs/promises'
import { basename, extname, isAbsolute, relative, resolve, sep } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { MESSENGERS } from '../../../common/lib/channels/messengers.ts'
import { CHANNEL_MEDIA_EXTENSIONS, channelMediaKind } from '../../../common/lib/channels/vocabulary.ts'
import type { Render3dThumbnailResult } from '../../../common/types/asks.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { Log } from '../../observability/log.ts'

export interface ChannelMedia {
  kind: 'photo' | 'video' | 'voice' | 'document'
  base64: string
  filename: string
}

export interface AttachmentDeps {
  /** Draws a picture of a 3D model, which no channel can show. */
  render3dThumbnail(modelBase64: string): Promise<Render3dThumbnailResult>
  log: Log
}

const MB = 1024 * 1024

export const ALLOWED_ATTACHMENTS = CHANNEL_MEDIA_EXTENSIONS.map(
  ({ kind, extensions }) => `${kind === 'model3d' ? '3D model' : kind}: ${extensions.join(', ')}`,
).join('; ')

/** A 3D model is sent as a picture of it and the file itself. Nothing for a file that no channel carries. */
export async function channelMediaOf(
  path: string,
  { render3dThumbnail, log }: AttachmentDeps,
): Promise<ChannelMedia[]> {
  const kind = channelMediaKind(path)
  if (!kind) return []
  const base64 = await readFile(path, 'base64')
  const filename = basename(path)
  if (kind !== 'model3d') return [{ kind, base64, filename }]
  const model: ChannelMedia = { kind: 'document', base64, filename }
  try {
    const picture = await render3dThumbnail(base64)
    return [{ kind: 'photo', base64: picture.base64, filename: `${basename(path, extname(path))}.jpg` }, model]
  } catch (error) {
    log.warn(`3D screenshot not rendered: ${extractMessage(error)}`, 'notifier')
    return [model]
  }
}

/** `paths` are relative to the workspace. Fails with what is wrong with each of them. */
export async function readAttachments(
  workspaceDir: string,
  paths: string[],
  channel: ChannelKind,
  deps: AttachmentDeps,
): Promise<ChannelMedia[]> {
  const checked = await Promise.all(
    paths.map((path) =>
      checkAttachment(workspaceDir, path, channel).then(
        (file) => ({ file, problem: undefined }),
        (error) => ({ file: '', problem: `${path}: ${extractMessage(error)}` }),
      ),
    ),
  )
  const problems = checked.flatMap(({ problem }) => problem ?? [])
  if (problems.length > 0) throw new Error(`${problems.join('; ')}. Allowed attachments: ${ALLOWED_ATTACHMENTS}`)
  return (await Promise.all(checked.map(({ file }) => channelMediaOf(file, deps)))).flat()
}

/** Gives the real path. */
async function checkAttachment(workspaceDir: string, path: string, channel: ChannelKind): Promise<string> {
  const kind = channelMediaKind(path)
  if (!kind) throw new Error('unsupported file type')
  const root = await realpath(workspaceDir).catch(() => resolve(workspaceDir))
  assertInside(root, resolve(root, path))
  const file = await realpath(resolve(root, path)).catch(() => undefined)
  if (!file) throw new Error('file not found')
  assertInside(root, file)
  const { size, isRegular } = await stat(file).then((found) => ({ size: found.size, isRegular: found.isFile() }))
  if (!isRegular) throw new Error('file not found')
  const limit = MESSENGERS[channel].uploadLimitMb
  if (kind !== 'model3d' && size > limit * MB) throw new Error(`larger than the ${limit} MB ${channel} allows`)
  return file
}

function assertInside(root: string, path: string) {
  const below = relative(root, path)
  if (!below || below.split(sep)[0] === '..' || isAbsolute(below)) throw new Error('outside the workspace')
}
