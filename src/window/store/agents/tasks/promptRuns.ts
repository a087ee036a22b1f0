/** The open session's own steps, run from the prompt bar: one turn a step, on the settings that are live then. */
import { shallowRef } from 'vue'
import { createAppError } from '../../../../common/lib/appErrors.ts'
import { firstStepTurn, stepPrompts, stepTurn } from '../../../lib/agents/steps.ts'
import { t } from '../../../lib/texts.ts'
import { useErrors } from '../../errors.ts'
import { usePromptStore } from '../../prompt.ts'
import { useDraft } from '../../prompt/draft.ts'
import { useAgentMode, type TurnOutcome } from '../agentMode.ts'

/**
 * Replaced as a whole at each step, never changed in place, since the map that holds it is
 * shallow.
 */
interface PromptRun {
  /** From 1. */
  step: number
  count: number
}

interface PromptRunDeps {
  isLockedByTask(sessionId: string): boolean
  /** The name of the agent that the open session belongs to. */
  openAgentName(): string | undefined
}

export function setUpPromptRuns({ isLockedByTask, openAgentName }: PromptRunDeps) {
  const agent = useAgentMode()
  const promptRuns = shallowRef<ReadonlyMap<string, PromptRun>>(new Map())
  // Set and cleared together with `promptRuns`. The prompts are taken at the start, so editing the
  // steps during a run doesn't alter what it sends.
  const contexts = new Map<string, { prompts: string[]; control: AbortController }>()
  const isHeld = (sessionId: string) => isLockedByTask(sessionId) || promptRuns.value.has(sessionId)

  // Puts a new map in place, because a shallow ref doesn't notice changes made inside the old one.
  function setRun(sessionId: string, run: PromptRun | undefined): void {
    const next = new Map(promptRuns.value)
    if (run) next.set(sessionId, run)
    else next.delete(sessionId)
    promptRuns.value = next
  }

  // Aborts before it forgets the controller, which reaches both a send that is still waiting and
  // whoever holds the signal from `lockOf`. Without a run it changes nothing, so it may be called
  // twice.
  function endRun(sessionId: string): void {
    setRun(sessionId, undefined)
    contexts.get(sessionId)?.control.abort()
    contexts.delete(sessionId)
  }

  /** What was refused comes back to the field, which was emptied for it, unless the user writes something else there by now. */
  function giveBack(prompt: string): void {
    if (prompt && !useDraft().text.trim()) usePromptStore().injectPromptText(prompt)
  }

  /** Sends the prompt alone, without the steps. */
  async function submitPrompt(prompt: string): Promise<void> {
    // Read before the wait, since the user may have opened another session by the time the answer
    // is there.
    const sessionId = agent.openSessionId
    if (!isHeld(sessionId) && (await agent.generate(prompt))) return
    agent.releaseHeldAnswer(sessionId)
    giveBack(prompt)
  }

  /** On the typed prompt, which may be empty. */
  async function runSteps(prompt: string): Promise<void> {
    const sessionId = agent.openSessionId
    const prompts = agent.sessionScoped ? stepPrompts(agent.openSteps) : []
    const [first] = prompts
    if (first === undefined || isHeld(sessionId) || agent.processing) return
    // Registered before the first turn is sent: `advance` ignores a session without an entry, and
    // a second start must find this one held.
    contexts.set(sessionId, { prompts, control: new AbortController() })
    setRun(sessionId, { step: 1, count: prompts.length })
    let hasBegun = false
    try {
      const title = prompt.trim() || openAgentName() || first
      hasBegun = await agent.generate(firstStepTurn(prompt, prompts), { title })
    } finally {
      // Covers a refused turn and a thrown error alike; the error still goes on to the caller
      // after the clean-up.
      if (!hasBegun) {
        endRun(sessionId)
        agent.releaseHeldAnswer(sessionId)
        giveBack(prompt)
      }
    }
  }

  // Takes the outcome of a session's turn and sends the next step. With 3 steps, the end of turn 1
  // finds 1 < 3 and sends step 2; the end of turn 3 finds 3 >= 3 and ends the run. Any outcome but
  // a completed one ends it early.
  async function advance(sessionId: string, outcome: TurnOutcome): Promise<void> {
    const run = promptRuns.value.get(sessionId)
    const context = contexts.get(sessionId)
    if (!run || !context) return
    if (outcome.kind !== 'completed' || run.step >= run.count) return endRun(sessionId)
    const step = run.step + 1
    // Moved on before sending, so that the outcome of the new turn is counted against the new
    // step.
    setRun(sessionId, { ...run, step })
    const { prompts, control } = context
    const sent = await agent.sendToSession(sessionId, stepTurn(step, prompts), { signal: control.signal })
    if (sent.ok) return
    endRun(sessionId)
    // The run was ended while the step waited to be sent, so there is no failure to report.
    if (sent.reason === 'aborted') return
    agent.releaseHeldAnswer(sessionId)
    useErrors().report(
      createAppError({
        category: 'inference',
        code: 'agent/step-not-sent',
        severity: 'warning',
        userMessage: t('AGENT_STEPS_STEP_NOT_SENT', { step, reason: sent.message }),
        technicalMessage: `${sent.reason}: ${sent.message}`,
      }),
    )
  }

  async function stopPromptRun(sessionId: string): Promise<void> {
    if (!promptRuns.value.has(sessionId)) return
    // Ended before the turn is stopped, so that the outcome of the stopped turn finds no run to
    // carry on.
    endRun(sessionId)
    await agent.stopSession(sessionId)
  }

  return {
    has: (sessionId: string) => promptRuns.value.has(sessionId),
    advance,
    // Undefined without a run. The signal fires when the run ends, for whatever reason.
    lockOf(sessionId: string) {
      const context = contexts.get(sessionId)
      return context && { taskName: agent.sessions[sessionId]?.title ?? '', signal: context.control.signal }
    },
    members: {
      submitPrompt,
      runSteps,
      stopPromptRun,
      promptRuns,
      promptRunOf: (sessionId: string) => promptRuns.value.get(sessionId),
    },
  }
}
