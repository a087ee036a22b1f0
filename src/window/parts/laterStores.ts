/**
 * Stores that are there only when their part has been loaded, as others see them: of each the few members that they use, so
 * that a store can be handed in as it is. `laterStores.agentMode?.openSessionId` is followed by Vue, and nothing until then.
 * A part fills in its own with what its `start` returns.
 */
import { shallowReactive } from 'vue'
import type { ChatNeighbours } from '../store/chat/neighbours.ts'
import type { OpenChat } from '../store/chat/turns/openChat.ts'
import type { PromptNeighbours } from '../store/prompt/neighbours.ts'

export interface LaterStores {
  agentMode: ChatNeighbours['agentMode'] & PromptNeighbours['agentMode']
  agentTasks: ChatNeighbours['agentTasks'] & PromptNeighbours['agentTasks']
  artifactRuns: ChatNeighbours['artifactRuns']
  gallery: ChatNeighbours['gallery']
  imagePanel: PromptNeighbours['imagePanel']
  homeAgent: ChatNeighbours['homeAgent'] &
    PromptNeighbours['homeAgent'] & {
      /** A channel is set up that notifications can go to. */
      notificationsReady?: boolean
    }
  speech: ChatNeighbours['speech']
  directSpeech: {
    /** Speaks a prompt into an answer, where the preset has no language model. False: it was stopped. */
    answerAloud(chat: OpenChat, signal: AbortSignal, text: string, surface: 'toast' | 'silent'): Promise<boolean>
  }
}

export const laterStores = shallowReactive<Partial<LaterStores>>({})
