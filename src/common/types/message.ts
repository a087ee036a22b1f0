/**
 * The chat message as it is streamed, stored and drawn, built on the message types of `ai` (types only). Messages of
 * agent sessions have the same shape; the names of their tools are open, so read a tool part's name with the helper of
 * the transcript instead of matching `tool-<name>` there.
 */
import type { UIMessage, UIMessageChunk, UIMessagePart } from 'ai'
import type { ChannelKind } from '../lib/channels/messengers.ts'
import type { CodedText } from '../lib/codedTexts.ts'
import type { ComputeWindowStats } from './compute.ts'
import type { GenerationSettings, MediaItem } from './media.ts'
import type { WebPageSnapshot, WebSearchResults } from './webBrowser.ts'

/** The llama.cpp server's timings of a request. */
export interface LlamaCppTimings {
  cache_n: number
  prompt_n: number
  prompt_ms: number
  prompt_per_token_ms: number
  prompt_per_second: number
  predicted_n: number
  predicted_ms: number
  predicted_per_token_ms: number
  predicted_per_second: number
}

/** The estimated GPU energy of one answer. */
interface ChatTurnEnergy {
  wattHours: number
  outputTokens: number
}

export interface ZmbxMetadata {
  /** The model's name; for direct speech turns the engine's label. */
  model?: string
  /** Milliseconds since 1970. */
  timestamp?: number
  /** Where a prompt was written, unless at the computer. */
  channel?: ChannelKind
  /** On the first message of a thread only: the title given to it. */
  conversationTitle?: string
  timings?: LlamaCppTimings
  compute?: ComputeWindowStats
  energy?: ChatTurnEnergy
  /** The retrieved document sources shown under the answer. */
  ragSource?: string
  /**
   * What ended the answer before the model did: its context was full, the answer had its allowed length, or its provider
   * doesn't let it say that.
   */
  cutOff?: 'context' | 'length' | 'filter'
  /** Why the answer broke off. */
  failure?: { text: string; coded?: CodedText }
  /** Of an agent's answer: the totals of its whole session, which only that one has in full. */
  usage?: {
    inputTokens?: number
    outputTokens?: number
    cacheReadTokens?: number
    cacheWriteTokens?: number
    /** In US dollars; 0 for local models. */
    costUsd?: number
  }
  /** Of an agent's answer: how full the model's context is. Unknown just after it was compacted. */
  contextUsage?: { tokens: number | null; contextWindow: number; percent: number | null }
  /** Of an agent's answer: its newest model call. */
  lastStep?: { inputTokens: number; outputTokens: number; cacheReadTokens: number }
  /** Of an agent's answer: parts, from the first to before the second, of replies that broke off and were asked for again. */
  abandoned?: [from: number, to: number][]
}

/** One generated medium in a tool's output. */
export type ToolMediaEntry = {
  id: string
  mode?: string
  settings?: GenerationSettings
} & (
  | { type: 'image'; imageUrl: string }
  | { type: 'video'; videoUrl: string }
  | { type: 'model3d'; model3dUrl: string }
)

/** `success` false and a message when the run did not complete; `images` then holds what was finished before. */
export interface ComfyToolOutput {
  images: ToolMediaEntry[]
  success?: false
  message?: string
}

export interface MediaToolOutput extends ComfyToolOutput {
  /** One line for each step of the media specialist. */
  steps: string[]
  summary: string
}

export interface SpeechToolOutput {
  ok: boolean
  message: string
  savedFilePath?: string
  speaker?: string
  /** Of the Qwen3 engine only. */
  language?: string
  mode?: string
}

type ComfyToolInput = {
  workflow: string
  variant?: string
  prompt: string
  negativePrompt?: string
  seed?: number
}

/** Input and output of the built-in chat tools, in the order in which a turn offers them. */
export type ZmbxTools = {
  comfyUI: {
    input: ComfyToolInput & { aspectRatio?: string; megapixels?: string; resolution?: string; batchSize: number }
    output: ComfyToolOutput
  }
  comfyUiImageEdit: { input: ComfyToolInput; output: ComfyToolOutput }
  media: { input: { request: string }; output: MediaToolOutput }
  visualizeObjectDetections: {
    /** `box`: left, top, right, bottom in thousandths of the picture's width and height. */
    input: { detections: { label: string; box: [number, number, number, number] }[] }
    output: { annotatedImageUrl: string; message: string }
  }
  captureScreenshot: {
    input: Record<string, never>
    output: { ok: boolean; message: string; windowName?: string; dataUri?: string }
  }
  searchWeb: { input: { query: string; maxResults?: number }; output: WebSearchResults }
  browseWeb: { input: { url: string }; output: WebPageSnapshot }
  interactWithWebPage: {
    input: { action: 'click' | 'scroll' | 'back'; linkIndex?: number; selector?: string }
    output: WebPageSnapshot
  }
  screenshotWebPage: { input: Record<string, never>; output: { ok: boolean; message?: string; dataUri?: string } }
  synthesizeTextToSpeech: {
    input: {
      text: string
      language?: string
      speaker?: string
      voiceName?: string
      instruct?: string
      mode?: 'custom_voice' | 'voice_design'
      outputFileName?: string
      rememberAsDefault?: boolean
    }
    output: SpeechToolOutput
  }
  transcribeAudio: { input: { fileName?: string }; output: { ok: boolean; message: string; transcript?: string } }
}

export type ZmbxToolName = keyof ZmbxTools

/** No data parts travel in our messages. */
type NoDataParts = Record<never, never>

export type ZmbxUiMessage = UIMessage<ZmbxMetadata, NoDataParts, ZmbxTools>
export type ZmbxUiMessagePart = UIMessagePart<NoDataParts, ZmbxTools>
type AnyChunk = UIMessageChunk<ZmbxMetadata, NoDataParts>
type ErrorChunk = Extract<AnyChunk, { type: 'error' }>
export type ZmbxUiMessageChunk =
  | Exclude<AnyChunk, { type: 'error' }>
  /** The failure also with its code, for the window to say it in the user's language. */
  | (ErrorChunk & { coded?: CodedText })

/** A medium that a finished tool call made. */
export interface ToolMedia {
  kind: MediaItem['type'] | 'audio'
  url: string
}
