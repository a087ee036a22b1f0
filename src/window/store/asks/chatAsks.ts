/** What tools in the main process ask: speech, the Home Agent's confirmation and settings, and pictures of 3D models. */
import { nextTick } from 'vue'
import { base64ToBytes } from '../../../common/lib/base64.ts'
import type { ChatAskPayload, ChatAskPhase, ChatAskResults } from '../../../common/types/asks.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { useConversations } from '../chat/conversations.ts'
import { applyHomeAgentChanges } from './homeAgentChanges.ts'

/**
 * The returned value becomes the `result` of the reply. Nothing is caught here: a store that fails
 * rejects this promise, and the question is answered with an error instead.
 */
export async function answerChatAsk(payload: ChatAskPayload): Promise<ChatAskResults[ChatAskPayload['kind']]> {
  switch (payload.kind) {
    case 'speech-synthesize': {
      // Phases go out as separate replies under the same `requestId`, marked with `progress`; the
      // clip itself follows as the return value.
      const onPhase = (phase: ChatAskPhase) =>
        void hostApi.chat.answer({ requestId: payload.requestId, progress: true, phase })
      const speech = await whenThere('speech')
      return speech.synthesizeClip({ text: payload.text, voice: payload.voice, onPhase })
    }
    case 'speech-transcribe': {
      const speech = await whenThere('speech')
      // Awaited first, so transcription doesn't start before the store reports itself ready.
      await speech.readyTranscriptionForInput()
      // The recording comes either as a URL to read or as base64 within the question.
      const clip = 'url' in payload ? await readClip(payload.url) : toBlob(payload.audioBase64, payload.mediaType)
      const { text } = await speech.transcribe(clip)
      return { text }
    }
    case 'home-agent-confirm': {
      // The fallback is read before the wait below, so switching conversations meanwhile doesn't
      // move the confirmation.
      const { toolCallId, summaryMarkdown, conversationKey = useConversations().activeKey } = payload
      const homeAgent = await whenThere('homeAgent')
      return homeAgent.requestSettingsConfirmation(conversationKey, toolCallId, summaryMarkdown)
    }
    case 'home-agent-apply': {
      const homeAgent = await whenThere('homeAgent')
      if (homeAgent.isRemoteTurnActive()) {
        // Somebody at the computer may have kept the window to themselves, and only live settings can be changed.
        homeAgent.showRemoteConversation()
        // Lets Vue carry out the updates that showing the conversation set off, before the changes
        // are applied to what is live.
        await nextTick()
      }
      return applyHomeAgentChanges(payload.targetBackend, payload.changes)
    }
    case 'home-agent-goodbye':
      await (await whenThere('homeAgent')).sayGoodbye()
      return null
    case 'render-3d-thumbnail': {
      const url = URL.createObjectURL(toBlob(payload.modelBase64, 'model/gltf-binary'))
      try {
        const models3d = await whenThere('models3d')
        // The `await` matters: without it `finally` would revoke the URL while the picture is
        // still being rendered.
        return await models3d.render3dThumbnail(url)
      } finally {
        URL.revokeObjectURL(url)
      }
    }
  }
}

/**
 * The reader is imported only when a clip arrives by URL.
 */
async function readClip(url: string): Promise<Blob> {
  const { readMedia } = await import('../../lib/images/readMedia.ts')
  return readMedia(url)
}

function toBlob(base64: string, type?: string): Blob {
  return new Blob([base64ToBytes(base64)], { type })
}
