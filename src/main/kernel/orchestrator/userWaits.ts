/**
 * Questions to the user, by the conversation whose turn they hold up. While one is open, the turn gives its place to the
 * next and deadlines meant for machines stand still. A question may come from here, or from the window, which doesn't
 * always know the turn it asks for.
 */
import type { PauseReason } from '../../../common/types/lifecycle.ts'

interface UserWaitQueue {
  /** Pauses the conversation's turn; the answer marks the question answered. */
  beginUserWait(conversationKey: string, reason?: PauseReason): () => void
  hasPausableRun(conversationKey: string): boolean
  turnHolderConversationKey(): string | undefined
}

type WaitListener = (conversationKey: string, waiting: boolean) => void

export type UserWaits = ReturnType<typeof createUserWaits>

export function createUserWaits({ beginUserWait, hasPausableRun, turnHolderConversationKey }: UserWaitQueue) {
  /** How many questions are open, by conversation. */
  const openWaits = new Map<string, number>()
  /** How many requests of its turn the window is handling, by conversation. */
  const requestsAtWindow = new Map<string, number>()
  /** The cards that the window reported, oldest first: each the call that ends its wait. */
  const cards = new Map<string, (() => void)[]>()
  const listeners = new Set<WaitListener>()

  function open(conversationKey: string, reason?: PauseReason): () => void {
    if (add(openWaits, conversationKey, 1) === 1) tell(conversationKey, true)
    const answerTurn = beginUserWait(conversationKey, reason)
    let answered = false
    return () => {
      if (answered) return
      answered = true
      const left = add(openWaits, conversationKey, -1)
      answerTurn()
      if (left === 0) tell(conversationKey, false)
    }
  }

  function tell(conversationKey: string, waiting: boolean) {
    for (const listener of listeners) listener(conversationKey, waiting)
  }

  /** Pauses the owner's turn until the answer is called. Without an owner nobody pauses. */
  function pauseForUser(owner: string | undefined, reason: PauseReason): () => void {
    return owner === undefined ? () => {} : open(owner, reason)
  }

  /** Pauses the owner's turn while `ask` runs. */
  async function awaitUser<Result>(
    owner: string | undefined,
    ask: () => Promise<Result>,
    reason?: PauseReason,
  ): Promise<Result> {
    const answer = owner === undefined ? undefined : open(owner, reason)
    try {
      return await ask()
    } finally {
      answer?.()
    }
  }

  /** Counts `ask` as a request of that conversation's turn that the window is handling. */
  async function whileRendererAnswers<Result>(
    conversationKey: string | undefined,
    ask: () => Promise<Result>,
  ): Promise<Result> {
    if (conversationKey === undefined) return ask()
    add(requestsAtWindow, conversationKey, 1)
    try {
      return await ask()
    } finally {
      add(requestsAtWindow, conversationKey, -1)
    }
  }

  /** The turn that a question without a conversation holds up: one whose request the window is handling. */
  function userWaitOwner(): string | undefined {
    const holder = turnHolderConversationKey()
    if (holder !== undefined && requestsAtWindow.has(holder)) return holder
    const asking = [...requestsAtWindow.keys()]
    return asking.find(hasPausableRun) ?? asking[0]
  }

  return {
    pauseForUser,
    awaitUser,
    whileRendererAnswers,
    userWaitOwner,

    /** The window showed a card that asks the user, or the oldest one it showed for the conversation is settled. */
    setAwaitingUser(conversationKey: string, waiting: boolean, reason?: PauseReason) {
      const shown = cards.get(conversationKey) ?? []
      if (waiting) cards.set(conversationKey, [...shown, open(conversationKey, reason)])
      else {
        const [oldest, ...rest] = shown
        if (rest.length > 0) cards.set(conversationKey, rest)
        else cards.delete(conversationKey)
        oldest?.()
      }
    },

    /** The window was replaced, and its cards are gone. */
    clearRendererWaits() {
      const answers = [...cards.values()].flat()
      cards.clear()
      for (const answer of answers) answer()
    },

    isWaitingOnUser: (conversationKey: string) => openWaits.has(conversationKey),

    /** Tells when a conversation starts and stops waiting on its user. */
    onUserWaitChange(listener: WaitListener): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

/** Adds to a count, drops it at nothing, and answers what it is now. */
function add(counts: Map<string, number>, key: string, change: number): number {
  const count = (counts.get(key) ?? 0) + change
  if (count > 0) counts.set(key, count)
  else counts.delete(key)
  return count
}
