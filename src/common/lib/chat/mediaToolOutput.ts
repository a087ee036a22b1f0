/** What a conversation's model sees of the media that a specialist made for it, when they are fresh and ever after. */
import { isRecord } from '../isRecord.ts'

const URL_FIELDS = ['imageUrl', 'videoUrl', 'model3dUrl'] as const

/** A summary, a line for each step and the media's addresses; their settings would fill the context for nothing. */
export function slimMediaModelOutput(output: unknown) {
  const { success, message, summary, steps, images } = isRecord(output) ? output : {}
  const media = Array.isArray(images) ? images.filter(isRecord) : []
  if (success === false || media.length === 0) {
    return { type: 'error-text' as const, value: textOf(message) ?? textOf(summary) ?? 'Media generation failed.' }
  }
  const value = {
    summary: textOf(summary) ?? '',
    steps: Array.isArray(steps) ? steps.map(String) : [],
    images: media.map(toReference),
  }
  return { type: 'json' as const, value }
}

function toReference(entry: Record<string, unknown>): Record<string, string> {
  const urls = URL_FIELDS.flatMap(field => (textOf(entry[field]) ? [[field, String(entry[field])] as const] : []))
  return { id: String(entry.id), type: String(entry.type), ...Object.fromEntries(urls) }
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}
