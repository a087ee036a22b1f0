/**
 * The cards on which a tool, or the Home Agent, waits for the user's yes or no. The window, a remote channel or a time-out
 * may answer, whoever is first; while a card is open the main process lets other turns go ahead.
 */
import { defineStore } from 'pinia'
import { ref } from 'vue'

interface PendingConfirmation {
  id: string
  /** A chat conversation's key or an agent session's id. */
  conversationKey: string
  toolCallId?: string
  title: string
  summaryMarkdown: string
  origin: 'desktop' | 'remote'
  /** The channel where the question was posted, too. */
  channelLabel?: string
}

export const useConfirmations = defineStore('confirmations', () => {
  const pending = ref<PendingConfirmation[]>([])
  const answers = new Map<string, (answer: boolean) => void>()

  /** A conversation has one card at a time: a new one declines the old. */
  function request(card: Omit<PendingConfirmation, 'id'>): Promise<boolean> {
    cancelForConversation(card.conversationKey, false)
    const id = crypto.randomUUID()
    pending.value.push({ ...card, id })
    hostApi.permissions.awaitingUser(card.conversationKey, true, { kind: 'confirmation', summary: card.title })
    return new Promise((resolveAnswer) => answers.set(id, resolveAnswer))
  }

  function resolve(id: string, answer: boolean): void {
    const card = pending.value.find((item) => item.id === id)
    if (!card) return
    pending.value = pending.value.filter((item) => item !== card)
    hostApi.permissions.awaitingUser(card.conversationKey, false)
    answers.get(id)?.(answer)
    answers.delete(id)
  }

  function forConversation(key: string): PendingConfirmation | undefined {
    return pending.value.findLast((card) => card.conversationKey === key)
  }

  function cancelForConversation(key: string, answer: boolean): void {
    for (const card of pending.value.filter(({ conversationKey }) => conversationKey === key)) resolve(card.id, answer)
  }

  return { pending, request, resolve, forConversation, cancelForConversation }
})
