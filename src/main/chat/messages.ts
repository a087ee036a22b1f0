/**
 * Turns a stored conversation into what a model can take. Pictures are the expensive part: only the newest few go along,
 * and only to a model that can see. Pictures that tools made follow their results in user messages of their own, since
 * a model reads a result as text.
 */
import { convertToModelMessages, tool, type ModelMessage, type UserContent } from 'ai'
import { z } from 'zod'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { attachGeneratedImageFollowUps } from '../../common/lib/chat/generatedImages.ts'
import { repairMessages } from '../../common/lib/chat/messageRepair.ts'
import { isChatMediaToolPart, toolPartNameOf } from '../../common/lib/chat/tools/toolParts.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { ZmbxUiMessage, ZmbxUiMessagePart } from '../../common/types/message.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { attachScreenshotFollowUps, captureOf, toolModelOutput } from './tools/toolModelOutput.ts'

interface MessageOptions {
  supportsVision: boolean
  /** Ids of prompts that this model won't have: the next one is asked without them. */
  refusedPrompts?: ReadonlySet<string>
  /** Answers a `zmbx-media` picture as a data URI, or fails. */
  readMedia(url: string): Promise<string>
}

type FilePart = Extract<ZmbxUiMessagePart, { type: 'file' }>

/** Pictures of the conversation that a request carries; those of the newest prompt always go along. */
const MAX_MODEL_IMAGES = 4

export async function prepareChatMessages(messages: ZmbxUiMessage[], options: MessageOptions): Promise<ModelMessage[]> {
  // Threads from before messages had parts hold nothing that a model could read.
  const readable = repairMessages(messages).filter(({ parts }) => Array.isArray(parts))
  const history = withoutRefused(readable, options.refusedPrompts)
  const newestPrompt = history.findLast(({ role }) => role === 'user')
  const kept = options.supportsVision ? chooseImages(history, newestPrompt) : new Set<ZmbxUiMessagePart>()
  const sendable = await Promise.all(
    history.map((message) => withReadableParts(message, kept, message === newestPrompt, options.readMedia)),
  )
  const converted = await convertToModelMessages(sendable, { tools: historyTools(sendable) })

  const presented = await presentGeneratedImages(converted.map(withArguments), kept, options.readMedia)
  return joinPrompts(attachScreenshotFollowUps(presented, capturesOf(kept)))
}

/** The newest prompt, and those before it that got no answer either. */
export function unansweredPrompts(messages: ZmbxUiMessage[]): ZmbxUiMessage[] {
  return messages.slice(messages.findLastIndex(({ role }) => role !== 'user') + 1)
}

/** A prompt that was answered after all stays, and so does the newest: it may be asked again. */
function withoutRefused(messages: ZmbxUiMessage[], refused?: ReadonlySet<string>): ZmbxUiMessage[] {
  return messages.filter(({ id }, index) => !refused?.has(id) || messages[index + 1]?.role !== 'user')
}

/** From the oldest result whose pictures are kept on, a model that sees gets them; before it, none is even read. */
async function presentGeneratedImages(
  messages: ModelMessage[],
  kept: ReadonlySet<ZmbxUiMessagePart>,
  readMedia: MessageOptions['readMedia'],
): Promise<ModelMessage[]> {
  const calls = new Set([...kept].flatMap((part) => ('toolCallId' in part ? [part.toolCallId] : [])))
  const first = messages.findIndex(
    ({ role, content }) =>
      role === 'tool' && content.some((part) => part.type === 'tool-result' && calls.has(part.toolCallId)),
  )
  const start = first < 0 ? messages.length : first
  const [older, newer] = await Promise.all([
    attachGeneratedImageFollowUps(messages.slice(0, start), readMedia, false),
    attachGeneratedImageFollowUps(messages.slice(start), readMedia, true),
  ])
  return [...older, ...newer]
}

/** Counted from the newest back. What the user has just attached always goes along. */
function chooseImages(history: ZmbxUiMessage[], newestPrompt: ZmbxUiMessage | undefined): Set<ZmbxUiMessagePart> {
  const kept = new Set<ZmbxUiMessagePart>()
  let left = MAX_MODEL_IMAGES
  for (const message of history.toReversed()) {
    for (const part of message.parts.toReversed()) {
      const count = countImages(part)
      if (count === 0 || (left <= 0 && message !== newestPrompt)) continue
      kept.add(part)
      left -= count
    }
  }
  return kept
}

function countImages(part: ZmbxUiMessagePart): number {
  if (part.type === 'file') return isImage(part) ? 1 : 0
  if (!('output' in part) || part.state !== 'output-available') return 0
  if (captureOf(toolPartNameOf(part), part.output)) return 1
  const images = isChatMediaToolPart(part) && isRecord(part.output) ? part.output.images : undefined
  return Array.isArray(images) ? images.filter((image) => isRecord(image) && image.type === 'image').length : 0
}

/** Without earlier reasoning, and with every file as a picture that can be sent or as a line of text. */
async function withReadableParts(
  message: ZmbxUiMessage,
  kept: ReadonlySet<ZmbxUiMessagePart>,
  isNewest: boolean,
  readMedia: MessageOptions['readMedia'],
): Promise<ZmbxUiMessage> {
  const parts = message.parts.map(async (part): Promise<ZmbxUiMessagePart[]> => {
    // Many models leave blank lines between a thought and a call, for which some providers refuse the whole conversation.
    if (part.type === 'reasoning' || (part.type === 'text' && !part.text.trim())) return []
    if (part.type !== 'file') return [part]
    if (message.role !== 'user') return []
    if (!isImage(part)) return [text(`[Attached ${part.mediaType.split('/')[0]}: ${part.filename ?? 'unnamed'}]`)]
    if (!kept.has(part)) return [text('[Image attached earlier]')]
    try {
      return [{ ...part, url: part.url.startsWith('data:') ? part.url : await readMedia(part.url) }]
    } catch (error) {
      if (isNewest) throw error
      // One deleted file must not end the conversation for good.
      log.warn(`An earlier picture was left out: ${extractMessage(error)}`, 'chat')
      return [text('[Image attached earlier]')]
    }
  })
  return { ...message, parts: (await Promise.all(parts)).flat() }
}

/** Some servers refuse the whole conversation for a call without arguments, as a stop or a confused model leaves it. */
function withArguments(message: ModelMessage): ModelMessage {
  if (message.role !== 'assistant' || typeof message.content === 'string') return message
  const content = message.content.map((part) =>
    part.type === 'tool-call' && !isRecord(part.input) ? { ...part, input: {} } : part,
  )
  return { ...message, content }
}

/** An entry for every tool of the history, since it may hold calls of tools that are off now. */
function historyTools(messages: ZmbxUiMessage[]) {
  const names = new Set(messages.flatMap(({ parts }) => parts.map(toolPartNameOf)).filter((name) => name !== undefined))
  const entries = [...names].map((name) => [
    name,
    tool({
      inputSchema: z.unknown(),
      outputSchema: z.unknown(),
      toModelOutput: ({ output }) => toolModelOutput(name, output),
    }),
  ])
  return Object.fromEntries(entries)
}

function capturesOf(parts: Iterable<ZmbxUiMessagePart>): Map<string, string> {
  const captures = new Map<string, string>()
  for (const part of parts) {
    const capture = 'output' in part ? captureOf(toolPartNameOf(part), part.output) : undefined
    if (capture && 'toolCallId' in part) captures.set(part.toolCallId, capture)
  }
  return captures
}

/** Many chat templates refuse two prompts in a row, which a failed turn leaves behind. */
function joinPrompts(messages: ModelMessage[]): ModelMessage[] {
  const joined: ModelMessage[] = []
  for (const message of messages) {
    const previous = joined.at(-1)
    if (message.role === 'user' && message.content.length === 0) continue
    if (message.role !== 'user' || previous?.role !== 'user') joined.push(message)
    else joined[joined.length - 1] = { role: 'user', content: [...contentParts(previous), ...contentParts(message)] }
  }
  return joined
}

function contentParts({ content }: { content: UserContent }) {
  return typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content
}

function isImage({ mediaType }: FilePart): boolean {
  return mediaType.startsWith('image/')
}

function text(content: string): ZmbxUiMessagePart {
  return { type: 'text', text: content }
}
