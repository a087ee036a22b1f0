import { computed, type ComputedRef } from 'vue'
import { isChatLikeMode } from '../../lib/promptBusy.ts'
import { useConversations } from '../chat/conversations.ts'
import { chatNeighbours } from '../chat/neighbours.ts'
import { usePromptStore } from '../prompt.ts'
import { promptNeighbours } from './neighbours.ts'

/** The key under which the work on screen waits for a model download; absent while it waits for none. */
export function useDownloadGroup(): ComputedRef<string | undefined> {
  const prompt = usePromptStore()
  const conversations = useConversations()
  return computed(() => {
    const mode = prompt.currentMode
    const key = mode === 'agent' ? promptNeighbours.agentMode.openSessionId : conversations.activeKey
    return isChatLikeMode(mode) && key && chatNeighbours.downloads.downloadOf(key) ? key : undefined
  })
}
