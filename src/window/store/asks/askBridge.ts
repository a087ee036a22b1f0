/**
 * Answers what tools in the main process ask this window: speech, the Home Agent's confirmation and settings, and pictures
 * of 3D models. Every question gets exactly one result or one error, however its subsystem fails.
 */
import { nextTick } from 'vue'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { base64ToBytes } from '../../../common/lib/base64.ts'
import type { ChatAskPayload, ChatAskPhase, ChatAskResults } from '../../../common/types/asks.ts'
import { laterStores, type LaterStores } from '../../parts/laterStores.ts'
import { loadPart } from '../../parts/loadParts.ts'
import type { PartName } from '../../parts/parts.ts'
import { useConversations } from '../chat/conversations.ts'
import { applyHomeAgentChanges } from './homeAgentChanges.ts'

let stopListening: (() => void) | null = null

/** Once for the life of the page. */
export function startChatAskBridge(): void {
  stopListening ??= hostApi.chat.onAsk((payload) => void answer(payload))
}

export function stopChatAskBridge(): void {
  stopListening?.()
  stopListening = null
}

async function answer(payload: ChatAskPayload): Promise<void> {
  const { requestId } = payload
  try {
    await hostApi.chat.answer({ requestId, result: await handleRequest(payload) })
  } catch (error) {
    await hostApi.chat.answer({ requestId, error: extractMessage(error) })
  }
}

export async function handleRequest(payload: ChatAskPayload): Promise<ChatAskResults[ChatAskPayload['kind']]> {
  switch (payload.kind) {
    case 'speech-synthesize': {
      const onPhase = (phase: ChatAskPhase) =>
        void hostApi.chat.answer({ requestId: payload.requestId, progress: true, phase })
      const speech = await later('speech', 'speech')
      return speech.synthesizeClip({ text: payload.text, voice: payload.voice, onPhase })
    }
    case 'speech-transcribe': {
      const speech = await later('speech', 'speech')
      await speech.readyTranscriptionForInput()
      const { text } = await speech.transcribe(toBlob(payload.audioBase64, payload.mediaType))
      return { text }
    }
    case 'home-agent-confirm': {
      const { toolCallId, summaryMarkdown, conversationKey = useConversations().activeKey } = payload
      const homeAgent = await later('homeAgent', 'channels')
      return homeAgent.requestSettingsConfirmation(conversationKey, toolCallId, summaryMarkdown)
    }
    case 'home-agent-apply':
      if (laterStores.homeAgent?.isRemoteTurnActive()) {
        // Somebody at the computer may have kept the window to themselves, and only live settings can be changed.
        laterStores.homeAgent.showRemoteConversation()
        await nextTick()
      }
      return applyHomeAgentChanges(payload.targetBackend, payload.changes)
    case 'home-agent-goodbye':
      await laterStores.homeAgent?.sayGoodbye()
      return null
    case 'render-3d-thumbnail': {
      const url = URL.createObjectURL(toBlob(payload.modelBase64, 'model/gltf-binary'))
      try {
        const models3d = await later('models3d', 'media')
        return await models3d.render3dThumbnail(url)
      } finally {
        URL.revokeObjectURL(url)
      }
    }
  }
}

/** A question may come before its part has been loaded. */
async function later<Name extends keyof LaterStores>(name: Name, part: PartName): Promise<LaterStores[Name]> {
  if (!laterStores[name]) await loadPart(part)
  const store: LaterStores[Name] | undefined = laterStores[name]
  if (!store) throw new Error("This isn't available yet.")
  return store
}

function toBlob(base64: string, type?: string): Blob {
  return new Blob([base64ToBytes(base64)], { type })
}
