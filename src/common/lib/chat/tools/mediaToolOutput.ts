/**
 * What the media specialist made for a tool call: its raw result becomes one record with every medium and a line for each
 * step, and a conversation's model sees even less of that, when the media are fresh and ever after.
 */
import type { MediaAgentRunResult } from '../../../types/chat.ts'
import type { MediaToolOutput, ToolMediaEntry } from '../../../types/message.ts'
import { isRecord } from '../../isRecord.ts'
import { textOf } from '../../textOf.ts'

const URL_FIELDS = ['imageUrl', 'videoUrl', 'model3dUrl'] as const

/** The record that the delegating tool answers. It failed only when nothing at all was made. */
export function condenseMediaAgentRun({ text, steps }: MediaAgentRunResult): MediaToolOutput {
  const images = steps.flatMap(({ output }) => mediaEntriesOf(output))
  const hasMedia = images.length > 0
  const summary = text.trim() || (hasMedia ? 'Media generated.' : 'No media generated.')
  const result = {
    images,
    summary,
    steps: steps.map(({ toolName, input, output }) => describeMediaAgentStep(toolName, input, output)),
  }
  if (hasMedia) return result
  const lastFailure = steps.map(({ output }) => output).findLast(hasFailed)
  return { ...result, success: false, message: textOf(lastFailure?.message) ?? summary }
}

/** The media in the output of one of the specialist's tools, also when the model client has wrapped it. */
export function mediaEntriesOf(output: unknown): ToolMediaEntry[] {
  if (!isRecord(output)) return []
  const { type, value, images, output: inner } = output
  if (type === 'json' && value !== undefined && value !== output) return mediaEntriesOf(value)
  if (Array.isArray(images)) return images.filter(isMediaEntry)
  return inner === output ? [] : mediaEntriesOf(inner)
}

/** One line on what a step did, such as "comfyUI (Draft Image): produced 1 image". */
function describeMediaAgentStep(toolName: string, input: unknown, output: unknown): string {
  const workflow = isRecord(input) && typeof input.workflow === 'string' ? input.workflow : 'default workflow'
  const step = `${toolName} (${workflow}):`
  if (hasFailed(output)) return `${step} failed — ${textOf(output.message) ?? 'unknown error'}`
  const types = mediaEntriesOf(output).map(({ type }) => type)
  return `${step} produced ${types.length || 'no'} ${types.join(', ') || 'media'}`
}

/** Without the settings of the runs, which would fill the context of the model that asked. */
export function slimCondensedMedia({ summary, steps, images, success, message }: MediaToolOutput) {
  return {
    summary,
    steps,
    images: images.map(toReference),
    ...(success !== undefined && { success }),
    ...(message !== undefined && { message }),
  }
}

/** A summary, a line for each step and the media's addresses. The output may come from an old file. */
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

function isMediaEntry(entry: unknown): entry is ToolMediaEntry {
  if (!isRecord(entry) || typeof entry.id !== 'string') return false
  const url = URL_FIELDS.map((field) => entry[field]).find((value) => value !== undefined && value !== null)
  return ['image', 'video', 'model3d'].includes(String(entry.type)) && textOf(url) !== undefined
}

function hasFailed(output: unknown): output is Record<string, unknown> {
  return isRecord(output) && output.success === false
}

function toReference(entry: Record<string, unknown>): Record<string, string> {
  const urls = URL_FIELDS.flatMap((field) => (textOf(entry[field]) ? [[field, String(entry[field])] as const] : []))
  return { id: String(entry.id), type: String(entry.type), ...Object.fromEntries(urls) }
}
