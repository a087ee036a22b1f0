import { computed, type ComputedRef } from 'vue'
import { isChatLikeMode } from '../../lib/promptBusy.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useConversations } from '../chat/conversations.ts'
import { turnDownload } from '../models/downloads/modelDownloads.ts'
import { usePromptStore } from '../prompt.ts'

/** The key under which the work on screen waits for a model download; absent while it waits for none. */
export function useDownloadGroup(): ComputedRef<string | undefined> {
  const prompt = usePromptStore()
  const conversations = useConversations()
  return computed(() => {
    const mode = prompt.currentMode
    const key = mode === 'agent' ? laterStores.agentMode?.openSessionId : conversations.activeKey
    return isChatLikeMode(mode) && key && turnDownload(key) ? key : undefined
  })
}
