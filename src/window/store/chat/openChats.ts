/**
 * The conversations that are open for turns. Their live messages would bring back what was changed in a conversation, so
 * whoever changes one tells it here. The chat turn store opens them.
 */
import { defineStore } from 'pinia'
import { shallowReactive } from 'vue'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { withTitle } from './conversationNames.ts'
import type { OpenChat } from './turns/openChat.ts'

export const useOpenChats = defineStore('openChats', () => {
  const chats = shallowReactive(new Map<string, OpenChat>())

  return {
    chats,

    retitle(key: string, title: string): void {
      const chat = chats.get(key)
      chat?.edit(withTitle(chat.thread.messages, title))
    },

    /** Stops its turn and empties it. */
    clear(key: string): void {
      const chat = chats.get(key)
      chat?.stop()
      chat?.thread.clearError()
      chat?.edit([])
    },

    /** Stops its turn, ignores what still arrives and forgets it. */
    drop(key: string): void {
      chats.get(key)?.close()
      chats.delete(key)
    },

    /** Forgets it, unless something goes on there or is left to tell. */
    leave(key: string): boolean {
      const chat = chats.get(key)
      const hasFailed = chat?.turnError.value ?? chat?.preparationError.value
      if (hasFailed || chat?.isBusy.value || promptsOutside(chat).length > 0) return false
      chat?.close()
      chats.delete(key)
      return true
    },

    /** A running turn ends by storing the thread as it was at its start; what was stored meanwhile has to be stored again. */
    storeAgain(key: string): void {
      const chat = chats.get(key)
      chat?.edit(chat.thread.messages)
    },

    /** What the user asked there and the thread doesn't hold: it waits for its model, or was given back. */
    promptOutside: (key: string): ZmbxUiMessage | undefined => promptsOutside(chats.get(key))[0],
    isBusy: (key: string): boolean => chats.get(key)?.isBusy.value === true,
    isAnswering: (): boolean => [...chats.values()].some(({ isBusy }) => isBusy.value),
  }
})

export function promptsOutside(chat: OpenChat | undefined): ZmbxUiMessage[] {
  const prompts = [chat?.promptUnderWay.value, chat?.unsentPrompt.value?.prompt]
  return prompts.filter((prompt) => prompt !== undefined)
}
