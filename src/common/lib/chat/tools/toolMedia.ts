/** Which media a finished tool call made, for the history and for the remote channels. */
import type { ToolMedia } from '../../../types/message.ts'
import { isRecord } from '../../isRecord.ts'

/**
 * Pairs an entry's `type` with the one field that is read for its address.
 */
const URL_FIELDS = [
  ['image', 'imageUrl'],
  ['video', 'videoUrl'],
  ['model3d', 'model3dUrl'],
] as const

/** Never fails; parts may come from old files. */
export function extractToolMedia(part: unknown): ToolMedia[] {
  // An output counts only in this state; a call that still runs gives an empty list even if it
  // already has one.
  if (!isRecord(part) || part.state !== 'output-available' || !isRecord(part.output)) return []
  const { output } = part
  switch (part.type) {
    case 'tool-comfyUI':
    case 'tool-comfyUiImageEdit':
    case 'tool-media':
      // Each entry gives a list of one or none, so flattening drops the unusable ones and keeps
      // the order.
      return Array.isArray(output.images) ? output.images.flatMap(generatedMedium) : []
    case 'tool-captureScreenshot':
    case 'tool-screenshotWebPage':
      // A failed capture gives nothing, even when it carries a `dataUri`.
      return output.ok === true ? medium('image', output.dataUri) : []
    case 'tool-visualizeObjectDetections':
      return medium('image', output.annotatedImageUrl)
    case 'tool-synthesizeTextToSpeech':
      return output.ok === true ? medium('audio', output.savedFilePath) : []
    default:
      return []
  }
}

function generatedMedium(entry: unknown): ToolMedia[] {
  const field = isRecord(entry) ? URL_FIELDS.find(([kind]) => kind === entry.type) : undefined
  // `field` is found only for records; the second test is there for the type checker, which
  // doesn't carry that over.
  return field && isRecord(entry) ? medium(field[0], entry[field[1]]) : []
}

function medium(kind: ToolMedia['kind'], url: unknown): ToolMedia[] {
  // A missing, non-text or blank address gives an empty list, so callers need no check of their
  // own.
  return typeof url === 'string' && url.trim() !== '' ? [{ kind, url }] : []
}
