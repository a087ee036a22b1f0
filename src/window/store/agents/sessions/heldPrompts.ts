/**
 * Sessions work out of sight. What one of them asks for then (a download, memory) waits until the user opens it, so nothing
 * pops up over unrelated work; a single toast tells that it waits.
 */
import { computed, ref, watch } from 'vue'
import { createCancellation } from '../../../../common/lib/appErrors.ts'
import type { AgentAnswerOrigin } from '../../../../common/types/agent.ts'
import { t } from '../../../lib/texts.ts'
import type { SessionPrompts } from '../../models/prompts/ports.ts'
import { toast } from '../../toast.ts'
import type { SessionState } from './state.ts'

const TOAST_MS = 8000

interface HeldPrompt {
  show(): void
  drop(): void
}

interface HeldPromptDeps {
  state: SessionState
  hasTurn(sessionId: string): boolean
  answerOrigin(sessionId: string): AgentAnswerOrigin | undefined
  openSession(sessionId: string): Promise<void>
}

export function setUpHeldPrompts({ state, hasTurn, answerOrigin, openSession }: HeldPromptDeps) {
  const { openSessionId, sessions } = state
  const viewShown = ref(false)
  // Undefined while the view is hidden, so even the open session's prompts are held then.
  const sessionInView = computed(() => (viewShown.value ? openSessionId.value : undefined))
  const held = new Map<string, HeldPrompt[]>()
  const turnEnds = new Map<string, PromiseWithResolvers<void>>()

  // Empties the session's list before anything in it runs, so a prompt is either shown or dropped,
  // and just once.
  function take(id: string): HeldPrompt[] {
    const prompts = held.get(id) ?? []
    held.delete(id)
    return prompts
  }

  // Runs on a change of session or visibility; a prompt asked for while its session is already in
  // view never enters the list, since whenInView resolves it at once.
  watch(sessionInView, (id) => {
    if (id !== undefined) for (const prompt of take(id)) prompt.show()
  })

  const sessionPrompts: SessionPrompts = {
    isAgentTurn: hasTurn,
    answerOrigin,
    whenInView(id) {
      // A question without a turn is for whoever sits here.
      if (sessionInView.value === id || !hasTurn(id)) return Promise.resolve()
      return new Promise((show, reject) => {
        const drop = () => reject(createCancellation({ technicalMessage: 'The turn that asked has ended.' }))
        // Appended, so that prompts appear in the order they were asked for: A, then B, shows A
        // first.
        held.set(id, [...(held.get(id) ?? []), { show, drop }])
      })
    },
    whenTurnEnds(id) {
      if (!hasTurn(id)) return Promise.resolve()
      // Callers waiting for the same turn share one promise; a fresh one for each would replace
      // the entry and leave the earlier callers waiting forever.
      const end = turnEnds.get(id) ?? Promise.withResolvers<void>()
      turnEnds.set(id, end)
      return end.promise
    },
  }

  return {
    sessionPrompts,
    viewShown,
    sessionInView,
    // Prompts still held are rejected, while those waiting for the end are resolved. Both entries
    // go, so the session's next turn starts with neither.
    endTurn(id: string): void {
      for (const prompt of take(id)) prompt.drop()
      turnEnds.get(id)?.resolve()
      turnEnds.delete(id)
    },
    tellPause(id: string): void {
      if (sessionInView.value === id) return
      // Line breaks in a title would spread over the toast: "Sort", a line break and "files"
      // become "Sort files". A session without a record gives an empty title.
      const title = (sessions.value[id]?.title ?? '').replace(/\s+/g, ' ')
      toast.show(t('AGENT_SESSION_NEEDS_INPUT', { title }), {
        settings: { duration: TOAST_MS },
        action: { label: t('AGENT_SESSION_OPEN'), run: () => void openSession(id) },
      })
    },
  }
}
