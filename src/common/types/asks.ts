/**
 * Questions of the main process to the window. Tools and the media runner run in the main process, but speech engines,
 * confirmation cards, live settings and the list of models on disk belong to the window. A question carries a
 * `requestId`; any number of progress answers and then one error or result come back under it. The chat pair and the
 * media pair stay apart, so that no answer can be taken for the other's.
 */
import type { CodedText } from '../lib/codedTextOf.ts'
import type { DownloadModelParam } from './media.ts'
import type { LlmBackend } from './models.ts'
import type { RequiredModel } from './preset.ts'

/* Questions of chat tools to the window */

export type ConfigField =
  | 'backend'
  | 'model'
  | 'embeddingModel'
  | 'deviceId'
  | 'temperature'
  | 'maxTokens'
  | 'contextSize'
  | 'systemPrompt'
  | 'zmbxToolsEnabled'
  | 'mcpToolsEnabled'
  | 'metricsEnabled'
  | 'clearRagDocuments'

/** One resolved change of the Home Agent's settings; `from` and `to` are written for the user. */
export interface ConfigChange {
  field: ConfigField
  label: string
  from: string
  to: string
  value: unknown
}

export interface SpeechVoiceSelection {
  speaker?: string
  language?: string
  mode?: 'custom_voice' | 'voice_design'
  /** A hint on the speaking style, or the description that a `voice_design` voice is built from. */
  instruct?: string
  /** One of the user's saved voices; overrides `speaker`, `mode` and `instruct`. */
  voiceName?: string
  rememberAsDefault?: boolean
}

export type ChatAskBody =
  | { kind: 'speech-synthesize'; text: string; voice: SpeechVoiceSelection }
  | { kind: 'speech-transcribe'; audioBase64: string; mediaType?: string }
  /** The address of a recording of any size. */
  | { kind: 'speech-transcribe'; url: string }
  | { kind: 'home-agent-confirm'; conversationKey: string; toolCallId?: string; summaryMarkdown: string }
  | { kind: 'home-agent-apply'; targetBackend: LlmBackend; changes: ConfigChange[] }
  /** The application ends, and whoever waits in a channel should hear so. */
  | { kind: 'home-agent-goodbye' }
  | {
      kind: 'render-3d-thumbnail'
      /** A binary glTF model. */
      modelBase64: string
    }

export type ChatAskPayload = ChatAskBody & { requestId: string }
export type ChatAskPhase = 'loading-model' | 'generating'

export interface SpeechClipPayload {
  audioBase64: string
  mediaType: string
  /** The voice that was used; an engine may override the selection. */
  voice: string
  engine: 'qwen3' | 'kokoro' | 'external'
  /** Of the Qwen3 engine only, as is `language`. */
  mode?: 'custom_voice' | 'voice_design' | 'voice_clone'
  language?: string
}

export interface HomeAgentApplyResult {
  /** The chat backend reloads: the changes take effect on the next message. */
  backendChanged: boolean
}

export interface Render3dThumbnailResult {
  base64: string
  mime: 'image/jpeg'
}

/** What each kind of question is answered with. */
export interface ChatAskResults {
  'speech-synthesize': SpeechClipPayload
  'speech-transcribe': { text: string }
  'home-agent-confirm': boolean
  'home-agent-apply': HomeAgentApplyResult
  'home-agent-goodbye': null
  'render-3d-thumbnail': Render3dThumbnailResult
}

/** Told apart by the fields present, in this order: `progress`, which settles nothing, `error`, `result`. */
export type ChatAnswerPayload = { requestId: string } & (
  | { progress: true; phase?: ChatAskPhase }
  | { error: string }
  | { result: unknown }
)

/* Questions of the media runner and of agent turns */

export type MediaRequestBody =
  | { kind: 'artifact-check-models'; requiredModels: RequiredModel[] }
  | {
      kind: 'chat-check-models'
      serviceName: string
      llmModelName: string
      /** The prompt carries an image: the model's vision projector is needed too. */
      needsVision: boolean
    }

export type MediaRequestPayload = MediaRequestBody & { requestId: string }

export type ArtifactMissingModel = DownloadModelParam

export interface MediaRequestResults {
  'artifact-check-models': { models: ArtifactMissingModel[] }
  'chat-check-models': { models: DownloadModelParam[] }
}

/** As `ChatAnswerPayload`, without phases. */
export type MediaResponsePayload = { requestId: string } & (
  | { progress: true }
  | { error: string; coded?: CodedText }
  | { result: unknown }
)
