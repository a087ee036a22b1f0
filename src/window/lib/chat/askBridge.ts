/**
 * Answers what tools in the main process ask this window: speech, the Home Agent's confirmation and settings, and pictures
 * of 3D models. Every question gets exactly one result or one error, however its subsystem fails.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { base64ToBytes } from '../../../common/lib/base64.ts'
import type {
  ChatAskPayload,
  ChatAskPhase,
  ChatAskResults,
  Render3dThumbnailResult,
  SpeechClipPayload,
  SpeechVoiceSelection,
} from '../../../common/types/asks.ts'
import { useConversations } from '../../store/chat/conversations.ts'
import { applyHomeAgentChanges } from './homeAgentChanges.ts'

/** Whoever answers a kind of question connects itself when it is created. */
export interface AskedSubsystems {
  speech: {
    /** May ask for a missing voice model. */
    synthesizeClip(request: {
      text: string
      voice: SpeechVoiceSelection
      onPhase(phase: ChatAskPhase): void
    }): Promise<SpeechClipPayload>
    readyTranscriptionForInput(): Promise<unknown>
    transcribe(audio: Blob): Promise<{ text: string }>
  }
  homeAgent: {
    requestSettingsConfirmation(
      conversationKey: string,
      toolCallId: string | undefined,
      summaryMarkdown: string,
    ): Promise<boolean>
  }
  models3d: { render3dThumbnail(url: string): Promise<Render3dThumbnailResult> }
}

/**
 * Fills up bit by bit as subsystems connect. Connecting a name again replaces the earlier one and
 * leaves the others alone.
 */
const subsystems: Partial<AskedSubsystems> = {}
/**
 * Ends the subscription, and by being set also tells that there is one.
 */
let stopListening: (() => void) | null = null

export function connectAskedSubsystems(part: Partial<AskedSubsystems>): void {
  Object.assign(subsystems, part)
}

/** Once for the life of the page. */
export function startChatAskBridge(): void {
  // A second start does nothing while the first subscription stands. After stopChatAskBridge the
  // field is null and a new start subscribes again.
  stopListening ??= hostApi.chat.onAsk((payload) => void answer(payload))
}

export function stopChatAskBridge(): void {
  stopListening?.()
  stopListening = null
}

async function answer(payload: ChatAskPayload): Promise<void> {
  const { requestId } = payload
  try {
    // The result is awaited inside the try, so a subsystem that is missing or fails later ends in
    // the catch and is answered as an error.
    await hostApi.chat.answer({ requestId, result: await handleRequest(payload) })
  } catch (error) {
    await hostApi.chat.answer({ requestId, error: extractMessage(error) })
  }
}

export async function handleRequest(payload: ChatAskPayload): Promise<ChatAskResults[ChatAskPayload['kind']]> {
  switch (payload.kind) {
    case 'speech-synthesize': {
      // Progress goes out under the same requestId but marked as such, and isn't waited for. The
      // result still follows from answer().
      const onPhase = (phase: ChatAskPhase) =>
        void hostApi.chat.answer({ requestId: payload.requestId, progress: true, phase })
      return connected('speech').synthesizeClip({ text: payload.text, voice: payload.voice, onPhase })
    }
    case 'speech-transcribe': {
      const speech = connected('speech')
      // Has to finish before the recording is handed over; if it fails, transcribe isn't called
      // and the question gets the error.
      await speech.readyTranscriptionForInput()
      const { text } = await speech.transcribe(toBlob(payload.audioBase64, payload.mediaType))
      return { text }
    }
    case 'home-agent-confirm': {
      // A question without a conversationKey is put to the conversation that is active at that
      // moment.
      const { toolCallId, summaryMarkdown, conversationKey = useConversations().activeKey } = payload
      return connected('homeAgent').requestSettingsConfirmation(conversationKey, toolCallId, summaryMarkdown)
    }
    case 'home-agent-apply':
      return applyHomeAgentChanges(payload.targetBackend, payload.changes)
    case 'render-3d-thumbnail': {
      const url = URL.createObjectURL(toBlob(payload.modelBase64, 'model/gltf-binary'))
      try {
        // Without this await the finally block would revoke the URL as soon as the promise was
        // returned, while the model may still be loading.
        return await connected('models3d').render3dThumbnail(url)
      } finally {
        URL.revokeObjectURL(url)
      }
    }
  }
}

/**
 * Looks the subsystem up anew for each question, so one that connects late is found from then on.
 * Throwing here lets handleRequest go without checks of its own.
 */
function connected<Name extends keyof AskedSubsystems>(name: Name): AskedSubsystems[Name] {
  const subsystem = subsystems[name]
  if (!subsystem) throw new Error("This isn't available yet.")
  return subsystem
}

function toBlob(base64: string, type?: string): Blob {
  return new Blob([base64ToBytes(base64)], { type })
}
