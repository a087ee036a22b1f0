/**
 * Generated pictures in the history that a model reads. A tool's result reaches a model as JSON text, so a picture in
 * it is never seen: for a model that can see, each picture follows in a user message of its own. The settings of the
 * run are dropped for every model, because edits record a placeholder size there that misleads it.
 */
import type { ModelMessage, ToolModelMessage, ToolResultPart } from 'ai'
import { isRecord } from '../isRecord.ts'
import { textOf } from '../textOf.ts'
import { MEDIA_TOOLS } from './tools/toolParts.ts'

/** Answers the picture behind an address as a data URI. */
export type GeneratedImageReader = (url: string) => Promise<string>

type MediaRecord = Record<string, unknown>
type ToolContentPart = ToolModelMessage['content'][number]
type Presented = { part: ToolContentPart; attached: string[] }

/** Marks a result whose pictures were attached at an earlier step. */
const ATTACHED_MARKER = 'attached in the following message'

/** What a model sees of an image tool's result: a summary and the media, without their settings. */
export function comfyToolModelOutput(output: unknown) {
  const result = readResult(output) ?? output
  if (!isRecord(result)) return { type: 'error-text' as const, value: 'Image generation returned no result.' }
  const entries = mediaEntries(result)
  if (result.success === false || entries.length === 0) {
    return { type: 'error-text' as const, value: textOf(result.message) ?? 'Image generation failed.' }
  }
  const preset = presetOf(entries)
  const summary =
    textOf(result.summary) ?? (preset === undefined ? 'Image generated.' : `Image generated with ${preset}.`)
  return { type: 'json' as const, value: { summary, images: entries.flatMap(toReference) } }
}

/** Runs before every step of a turn, and changes only what is new; without anything new it answers the same list. */
export async function attachGeneratedImageFollowUps(
  messages: ModelMessage[],
  readImage: GeneratedImageReader,
  canSeeImages: boolean,
): Promise<ModelMessage[]> {
  const presented = await Promise.all(messages.map((message) => presentMessage(message, readImage, canSeeImages)))
  return presented.some(([first], index) => first !== messages[index]) ? presented.flat() : messages
}

/** The newest picture of the conversation, for a tool that edits one: generated or attached by the user. */
export function findSourceImage(messages: readonly { role: string; content: unknown }[]): string | undefined {
  for (const { role, content } of messages.toReversed()) {
    if (!Array.isArray(content)) continue
    const parts: unknown[] = content
    const found = role === 'tool' ? findGeneratedImage(parts) : role === 'user' ? findAttachedImage(parts) : undefined
    if (found) return found
  }
  return undefined
}

async function presentMessage(
  message: ModelMessage,
  readImage: GeneratedImageReader,
  canSeeImages: boolean,
): Promise<ModelMessage[]> {
  if (message.role !== 'tool' || !Array.isArray(message.content)) return [message]
  const presented = await Promise.all(message.content.map((part) => presentPart(part, readImage, canSeeImages)))
  if (presented.every(({ part }, index) => part === message.content[index])) return [message]
  const changed: ModelMessage = { ...message, content: presented.map(({ part }) => part) }
  const attached = presented.flatMap(({ attached: images }) => images)
  return attached.length > 0 ? [changed, toFollowUp(attached)] : [changed]
}

async function presentPart(
  part: ToolContentPart,
  readImage: GeneratedImageReader,
  canSeeImages: boolean,
): Promise<Presented> {
  const unchanged = { part, attached: [] }
  if (part.type !== 'tool-result' || !MEDIA_TOOLS.has(part.toolName)) return unchanged
  const result = readResult(part.output)
  if (!result) return unchanged
  const withOutput = (output: ToolResultPart['output'], attached: string[] = []) => ({
    part: { ...part, output },
    attached,
  })
  if (result.success === false) return withOutput(comfyToolModelOutput(result))

  const entries = mediaEntries(result)
  const urls = entries.flatMap(({ type, imageUrl }) =>
    type === 'image' && typeof imageUrl === 'string' ? [imageUrl] : [],
  )
  if (canSeeImages && urls.length > 0) {
    const images = await Promise.all(urls.map((url) => (url.startsWith('data:') ? url : readImage(url)))).catch(
      () => [],
    )
    if (images.length > 0) return withOutput({ type: 'text', value: describeAttached(images.length, result) }, images)
  }
  const isSlim = part.output.type === 'json' && entries.every((entry) => entry.settings === undefined)
  return isSlim || entries.length === 0 ? unchanged : withOutput(comfyToolModelOutput(result))
}

function describeAttached(count: number, result: MediaRecord): string {
  const preset = presetOf(mediaEntries(result))
  const subject = count === 1 ? 'Image generated' : `${count} images generated`
  const lead = textOf(result.summary)?.trim() || (preset === undefined ? `${subject}.` : `${subject} with ${preset}.`)
  return `${lead} ${count === 1 ? 'The result image is' : 'The result images are'} ${ATTACHED_MARKER}.`
}

function toFollowUp(images: string[]): ModelMessage {
  return {
    role: 'user',
    content: [
      { type: 'text', text: 'Here is the generated image to inspect:' },
      ...images.map((image) => ({
        type: 'file' as const,
        mediaType: /^data:(image\/[^;,]*);/.exec(image)?.[1] ?? 'image/png',
        data: { type: 'url' as const, url: new URL(image) },
      })),
    ],
  }
}

/** The record that a media tool returned: wrapped by the model client, or bare as older histories have it. */
function readResult(output: unknown): MediaRecord | undefined {
  if (!isRecord(output)) return undefined
  if (output.type === 'json' && isRecord(output.value)) return output.value
  return Array.isArray(output.images) ? output : undefined
}

function mediaEntries(result: MediaRecord): MediaRecord[] {
  return Array.isArray(result.images) ? result.images.filter(isRecord) : []
}

function presetOf(entries: MediaRecord[]): string | undefined {
  return entries
    .map(({ settings }) => (isRecord(settings) ? textOf(settings.preset) : undefined))
    .find((preset) => preset !== undefined)
}

function toReference(entry: MediaRecord): Record<string, string>[] {
  if (typeof entry.type !== 'string') return []
  const fields = ['type', 'id', 'imageUrl', 'videoUrl', 'model3dUrl'].flatMap((name) => {
    const value = entry[name]
    return typeof value === 'string' ? [[name, value] as const] : []
  })
  return [Object.fromEntries(fields)]
}

function findGeneratedImage(parts: unknown[]): string | undefined {
  for (const part of parts) {
    if (!isRecord(part) || part.type !== 'tool-result' || !MEDIA_TOOLS.has(String(part.toolName))) continue
    const result = readResult(part.output) ?? readResult(part.result)
    const image = result && mediaEntries(result).find(({ type, imageUrl }) => type === 'image' && textOf(imageUrl))
    if (image) return textOf(image.imageUrl)
  }
  return undefined
}

/** Only the last picture of a message counts, also when it lies where no tool can read it. */
function findAttachedImage(parts: unknown[]): string | undefined {
  const image = parts.findLast(
    (part) => isRecord(part) && part.type === 'file' && String(part.mediaType).startsWith('image/'),
  )
  const data = isRecord(image) ? image.data : undefined
  const location = isRecord(data) && data.type === 'url' ? data.url : data
  const url = location instanceof URL ? location.href : location
  return typeof url === 'string' && /^(data:image\/|zmbx-media:\/\/)/.test(url) ? url : undefined
}
