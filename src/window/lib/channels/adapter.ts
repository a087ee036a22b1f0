/**
 * How the window speaks with a channel: the same operations everywhere, and the app's content in the channel's own markup. An
 * adapter only sends actions to the Home Agent's service, and tells a refused one in its answer.
 */
import { z } from 'zod'
import type { ChannelKind, ChannelSendAction } from '../../../common/types/homeAgent.ts'
import type { IpcOkWith } from '../../../common/types/rows.ts'

const text = z.string().optional()
/** Where a message came from, and where one about it belongs: `threadTs` is the thread in which that is posted. */
export const InboundMetaSchema = z.object({ channel: text, ts: text, chatId: text, threadTs: text })
export type InboundMeta = z.infer<typeof InboundMetaSchema>

/** Whose words these are: several people use the page at home, each on their own phone. */
export function personAt({ adapter, meta }: { adapter: Pick<ChannelAdapter, 'kind'>; meta?: InboundMeta }): string {
  return `${adapter.kind} ${meta?.chatId ?? ''}`
}

/** What a later edit of a sent message has to name. */
export interface ChannelMessageRef {
  messageId?: number
  ts?: string
  channel?: string
}

export interface ChannelSendResult {
  success: boolean
  ref?: ChannelMessageRef
  error?: string
}

interface KeyboardButton {
  text: string
  callbackData: string
}

/** A part of an assistant's message, as a chat or a file holds it. */
export interface RawPart {
  type: string
  text?: string
  state?: string
  toolName?: string
  input?: unknown
  output?: unknown
  providerMetadata?: unknown
}

export interface ImgGenPhaseInput {
  presetName: string
  state: string
  step?: string
}

interface HistoryFile {
  base64: string
  filename: string
}

export interface HistoryMessage {
  role: 'user' | 'assistant'
  text: string
  images?: string[]
  videos?: HistoryFile[]
  documents?: HistoryFile[]
}

/** One answer that grows. Updates are best effort, and only the newest text counts. */
export interface DraftStream {
  update(text: string): void
  /** Makes this the settled message; nothing follows it. */
  finalize(text: string): Promise<void>
  cancel(): void
}

/** Texts are in the channel's markup already, captions and labels aren't. Media are bare base64. */
export interface ChannelAdapter {
  kind: ChannelKind
  reply(text: string, meta?: InboundMeta): Promise<ChannelSendResult>
  photo(base64: string, caption: string, meta?: InboundMeta): Promise<ChannelSendResult>
  video(base64: string, caption: string, filename: string, meta?: InboundMeta): Promise<ChannelSendResult>
  voice(base64: string, mime: string, meta?: InboundMeta): Promise<ChannelSendResult>
  document(base64: string, filename: string, caption: string, meta?: InboundMeta): Promise<ChannelSendResult>
  keyboard(text: string, buttons: KeyboardButton[][], meta?: InboundMeta): Promise<ChannelSendResult>
  /** Stands alone and can be edited; unlike a reply it never ends a draft. */
  post(text: string, meta?: InboundMeta): Promise<ChannelSendResult>
  /** Takes the message's buttons away, too. */
  editKeyboardMessage(ref: ChannelMessageRef, text: string, meta?: InboundMeta): Promise<ChannelSendResult>
  /** Until the answer is called. */
  startTypingHeartbeat(action?: string, meta?: InboundMeta): () => void
  createDraftStream(meta?: InboundMeta): DraftStream
  /** Only where the channel keeps no history of its own. */
  replayHistory?(messages: HistoryMessage[], meta?: InboundMeta): Promise<ChannelSendResult>
  /** What was said before its service started. Takes nothing away. */
  recallHistory?(messages: HistoryMessage[]): Promise<ChannelSendResult>
  formatMarkdown(markdown: string): string
  /** Small HTML of the app's own: `b`, `i`, `code`, `a`, `br`. */
  formatRichSnippet(snippet: string): string
  formatDraft(parts: readonly RawPart[]): string
  formatFinal(parts: readonly RawPart[]): string
  formatImgGenPhase(phase: ImgGenPhaseInput): string
  formatItalic(text: string): string
  escapeInline(text: string): string
}

export type ChannelAnswer = IpcOkWith<{ ts?: string; channel?: string; messageId?: number }>

const underWay = new Set<Promise<unknown>>()

/** A field without a value is left out. */
export async function sendToChannel(
  kind: ChannelKind,
  action: ChannelSendAction,
  payload: Record<string, unknown>,
): Promise<ChannelAnswer> {
  const given = Object.fromEntries(Object.entries(payload).filter(([, value]) => value !== undefined))
  const sending = hostApi.homeAgent.channel.send(kind, action, given)
  underWay.add(sending)
  try {
    return await sending
  } finally {
    underWay.delete(sending)
  }
}

/** Edits wait for each other, so one may bring the next. */
export async function allSent(): Promise<void> {
  while (underWay.size > 0) {
    await Promise.allSettled(underWay)
    await new Promise((resolve) => setTimeout(resolve))
  }
}

export function sent(answer: ChannelAnswer, ref?: ChannelMessageRef): ChannelSendResult {
  if (!answer.success) return { success: false, error: answer.error }
  return { success: true, ...(ref && { ref }) }
}
