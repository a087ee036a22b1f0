/**
 * Runs of saved agents: the steps in the background, in a session of their own, each sent when the one before completed. A run
 * holds its session, and its marker in the file tells a later start that it was cut off.
 */
import { shallowReactive, shallowRef } from 'vue'
import { MODEL_DOWNLOAD_DECLINED, promptHasImageAttachment } from '../../../../common/lib/agentCapabilities.ts'
import { createAppError, isCancellation } from '../../../../common/lib/appErrors.ts'
import { cloneForIpc } from '../../../../common/lib/cloneForIpc.ts'
import type { AgentTask, AgentTaskOutcome } from '../../../../common/types/agent.ts'
import type { PauseReason } from '../../../../common/types/lifecycle.ts'
import { AGENT_PRESET } from '../../../lib/agents/sessionRecord.ts'
import { describeSettingsProblems, type SessionSettingsProblem } from '../../../lib/agents/settingsProblems.ts'
import { firstStepTurn, stepPrompts, stepTurn } from '../../../lib/agents/steps.ts'
import { explain } from '../../../lib/codedTexts.ts'
import { t } from '../../../lib/texts.ts'
import { useTextInference } from '../../chat/textInference.ts'
import { useErrors } from '../../errors.ts'
import { requestDownload } from '../../models/consent.ts'
import { useAgentMode, type TurnOutcome } from '../agentMode.ts'
import type { TaskList } from './taskList.ts'

/**
 * Entries are replaced through `setRun`, not changed in place, and leave the map when the run
 * settles.
 */
interface TaskRun {
  sessionId: string
  /** From 1. */
  stepIndex: number
  /**
   * Counted by `stepPrompts` at the start and kept, so editing the agent meanwhile does not move
   * the end of the run.
   */
  stepCount: number
  /** Times of the schedule that came while the run waited for the user. */
  skippedSlots?: number
}

/**
 * Exactly one of the two is set. Declaring the other as undefined lets a caller take `running` out
 * without asking first. `paused` is an object even when its reason is unknown, so test for the
 * object.
 */
type TaskState =
  | { running: TaskRun & { paused?: { reason?: PauseReason } }; idle?: undefined }
  | { running?: undefined; idle: { lastOutcome?: AgentTaskOutcome } }

/**
 * `message` is ready to be shown. A cancelled download is told apart from a failed one, and only
 * the failed one carries `error`.
 */
type RunTaskResult =
  | { ok: true }
  | { ok: false; reason: 'no-task' | 'running' }
  | { ok: false; reason: 'settings-problems'; problems: SessionSettingsProblem[]; message: string }
  | { ok: false; reason: 'download-declined' | 'download-failed'; error?: string; message: string }

interface RunContext {
  /** As the agent was when the run began. */
  plan: AgentTask
  /**
   * Decides how loudly a failure is told, and goes into the marker so that it survives a reload.
   */
  scheduled: boolean
  /**
   * Aborted by `settleRun` however the run ends; both the pending send and whoever holds `lockOf`
   * listen to its signal.
   */
  control: AbortController
}

/**
 * A turn calls its failure `error`, a run calls it `failed`; `advance` translates, while the other
 * two kinds pass through as they are.
 */
type RunEnd = { kind: 'completed' } | { kind: 'failed'; message: string } | { kind: 'stopped' }

interface TaskRunDeps {
  list: TaskList
  taskProblems(id: string): SessionSettingsProblem[]
  presetNameOf(id: string): string | undefined
}

export function setUpTaskRuns({ list, taskProblems, presetNameOf }: TaskRunDeps) {
  const agent = useAgentMode()
  const chat = useTextInference()
  const runs = shallowRef<ReadonlyMap<string, TaskRun>>(new Map())
  // Goes with `runs` under the same ids, but is not reactive. `startRun` and `settleMarkedRuns`
  // fill both, `settleRun` empties both.
  const contexts = new Map<string, RunContext>()
  /** Agents whose models are being looked at. */
  const starting = shallowReactive(new Set<string>())
  /** Turns that ended while the window reloaded, by session. Gone when the runs of before are known. */
  let endedBefore: Map<string, TurnOutcome> | undefined = new Map()

  // A shallow ref notices only a new map, so the old one is copied and replaced; setting an entry
  // in place would update nobody.
  function setRun(id: string, run: TaskRun | undefined): void {
    const next = new Map(runs.value)
    if (run) next.set(id, run)
    else next.delete(id)
    runs.value = next
  }

  function findRunIn(sessionId: string): [string, TaskRun] | undefined {
    return [...runs.value].find(([, run]) => run.sessionId === sessionId)
  }

  /* Starting */

  function refuse(id: string): RunTaskResult | undefined {
    // `runTask` asks this after its waits, because the agent can be deleted while servers load or
    // a model is fetched.
    if (!list.find(id)) return { ok: false, reason: 'no-task' }
    return runs.value.has(id) ? { ok: false, reason: 'running' } : undefined
  }

  /** Answers when the first step is on its way. What a run lacks is told where it was asked for. */
  async function runTask(id: string): Promise<RunTaskResult> {
    // Checked and set before the first await, so of two quick calls the second is refused. The
    // schedule looks at the same set.
    if (starting.has(id)) return { ok: false, reason: 'running' }
    starting.add(id)
    try {
      await agent.loadMcpServersFor(list.find(id)?.settingsTemplate.capabilities ?? [])
      const refusal = refuse(id)
      if (refusal) return refusal
      const problems = taskProblems(id)
      if (problems.length > 0) {
        return { ok: false, reason: 'settings-problems', problems, message: describeSettingsProblems(problems) }
      }
      const task = list.find(id)
      // Undefined from the fetch means that nothing stands in the way, and then `refuse` looks
      // once more. As nothing is awaited after that, the agent is sure to be found for `startRun`.
      const notFetched = (task && (await fetchChatModel(task))) ?? refuse(id)
      if (notFetched) return notFetched
      startRun(list.find(id)!, false)
      return { ok: true }
    } finally {
      // Also reached on a refusal or an exception. After a success the run is already in `runs`,
      // so there is no moment in which the agent looks free.
      starting.delete(id)
    }
  }

  /** Asked for while the user is there, rather than in the middle of the first step. */
  async function fetchChatModel({ settingsTemplate, steps }: AgentTask): Promise<RunTaskResult | undefined> {
    const { backend, activeModel, modelSupportsVision } = chat.inferenceForSettings(
      AGENT_PRESET,
      settingsTemplate,
    ).inference
    // A cloud backend or an unset model leaves nothing to download.
    if (backend === 'cloud' || !activeModel) return undefined
    // The vision files are asked for only if the model can see and at least one step has an image
    // attached.
    const needsVision = modelSupportsVision && steps.some(({ prompt }) => promptHasImageAttachment(prompt))
    try {
      const missing = await chat.getMissingLlmModels(backend, activeModel, { needsVision })
      if (missing.length > 0) await requestDownload(missing)
      return undefined
    } catch (failure) {
      // Declining is the user's own choice, so it is returned without an error report. Other
      // failures, those of looking for missing models included, are reported and returned.
      if (isCancellation(failure)) {
        const message = t('AGENT_TASK_RUN_DOWNLOAD_DECLINED', { model: activeModel })
        return { ok: false, reason: 'download-declined', message }
      }
      const error = explain(failure)
      const message = t('AGENT_TASK_RUN_DOWNLOAD_FAILED', { model: activeModel, error })
      useErrors().report(failure, {
        category: 'backend',
        code: 'agent-tasks/model-download-failed',
        severity: 'warning',
        surface: 'toast',
        userMessage: message,
      })
      return { ok: false, reason: 'download-failed', error, message }
    }
  }

  // Does not await anything before the run is entered, so what the caller has checked still holds.
  // Callers must have made sure that the agent is not running: a second call would overwrite the
  // entry of the first.
  function startRun(task: AgentTask, scheduled: boolean): void {
    const plan = cloneForIpc(task)
    const { id, name, workspaceDir, settingsTemplate, steps } = plan
    const sessionId = agent.createSession({
      workspaceDir,
      settings: settingsTemplate,
      presetName: presetNameOf(id) ?? AGENT_PRESET,
      title: name,
      taskId: id,
      steps,
    })
    // Context and run must both be there before `sendStep`, which returns without a word if either
    // is missing.
    contexts.set(id, { plan, scheduled, control: new AbortController() })
    setRun(id, { sessionId, stepIndex: 1, stepCount: stepPrompts(steps).length })
    void sendStep(id, 1)
  }

  /* Going on */

  async function sendStep(id: string, step: number): Promise<void> {
    const run = runs.value.get(id)
    const context = contexts.get(id)
    if (!run || !context) return
    const { plan, scheduled, control } = context
    const { sessionId, stepCount } = run
    // Set before the send, because `advance` works out the next step from it when the turn ends.
    setRun(id, { ...run, stepIndex: step })
    // The marker is written anew with every step, so a later start knows how far the run came.
    // `scheduled` is left out unless true.
    void list.change(id, { activeRun: { sessionId, stepIndex: step, stepCount, ...(scheduled && { scheduled }) } })
    const prompts = stepPrompts(plan.steps)
    const sent = await agent.sendToSession(
      sessionId,
      step === 1 ? firstStepTurn('', prompts) : stepTurn(step, prompts),
      { settings: plan.settingsTemplate, signal: control.signal, quietErrors: true },
    )
    // A sent step is not a finished one: its end comes through `advance`. On an abort by
    // `settleRun` the outcome has been recorded there.
    if (sent.ok || sent.reason === 'aborted') return
    // If the turn's own failure has already settled the run through `advance`, this finds no run
    // and records nothing twice.
    await settleRun(id, { kind: 'failed', message: sent.message })
    agent.releaseHeldAnswer(sessionId)
  }

  /** A turn of some session has ended. */
  function advance(sessionId: string, outcome: TurnOutcome): void {
    const [id, run] = findRunIn(sessionId) ?? []
    // Before `settleMarkedRuns` the run of a session may not be known yet, so its end is kept;
    // afterwards the end of a session without a run is ignored.
    if (id === undefined || !run) return void endedBefore?.set(sessionId, outcome)
    // With three steps, completing step 1 sends step 2, since 1 is below 3; completing step 3
    // settles the run as completed. An error or a stop settles it at any step.
    if (outcome.kind === 'error') void settleRun(id, { kind: 'failed', message: outcome.message })
    else if (outcome.kind === 'stopped' || run.stepIndex >= run.stepCount) void settleRun(id, outcome)
    else void sendStep(id, run.stepIndex + 1)
  }

  /* Ending */

  async function settleRun(id: string, end: RunEnd): Promise<void> {
    const run = runs.value.get(id)
    const context = contexts.get(id)
    // The first end wins: the run is taken out before anything is awaited, so a second end for it
    // stops here.
    if (!run) return
    setRun(id, undefined)
    contexts.delete(id)
    context?.control.abort()
    const { sessionId, stepIndex, stepCount } = run
    const outcome: AgentTaskOutcome = { kind: end.kind, at: Date.now(), sessionId, stepCount }
    // A step is named only where the run broke off.
    if (end.kind !== 'completed') outcome.stepIndex = stepIndex
    if (end.kind === 'failed') outcome.message = end.message
    // A download declined in the middle of a step arrives as this message; the reason lets
    // `reportFailedRun` put it in words.
    if (outcome.message === MODEL_DOWNLOAD_DECLINED) outcome.reason = 'download-declined'
    await recordOutcome(id, outcome, context?.scheduled === true)
  }

  async function recordOutcome(id: string, outcome: AgentTaskOutcome, scheduled: boolean): Promise<void> {
    const task = list.find(id)
    if (!task) return
    if (outcome.kind === 'failed') reportFailedRun(task, outcome, scheduled)
    // Outcome and marker change in one write, so a later start cannot take a recorded run for one
    // that was cut off. The failure is reported before, and so is told even if the file refuses.
    await list.change(id, { lastOutcome: outcome, activeRun: undefined })
  }

  async function stopTask(id: string): Promise<void> {
    const run = runs.value.get(id)
    if (!run) return
    // Settled before the session is stopped, so the end of the turn that follows finds no run in
    // `advance`. The promise is awaited last, so the outcome has been handed to the file when this
    // returns.
    const settled = settleRun(id, { kind: 'stopped' })
    await agent.stopSession(run.sessionId)
    await settled
  }

  /** After a start: runs whose turn goes on, or has come to its end since, are taken up again; the others were cut off. */
  async function settleMarkedRuns(): Promise<void> {
    const ended = endedBefore
    // Cleared before the loop: from here on `advance` no longer collects ends of unknown sessions.
    endedBefore = undefined
    for (const task of list.tasks.value) {
      const { id, activeRun } = task
      if (!activeRun) continue
      const { sessionId, stepIndex, stepCount, scheduled = false } = activeRun
      const end = ended?.get(sessionId)
      if (end || agent.sessionTurns[sessionId]) {
        // The earlier context lived only in memory, so the plan is copied from the saved agent.
        contexts.set(id, { plan: cloneForIpc(task), scheduled, control: new AbortController() })
        setRun(id, { sessionId, stepIndex, stepCount })
        // The kept end is played through `advance`: if step 2 of 3 completed during the reload,
        // step 3 is sent now.
        if (end) advance(sessionId, end)
        else agent.quietSessionErrors(sessionId)
        continue
      }
      const outcome: AgentTaskOutcome = { kind: 'failed', at: Date.now(), sessionId, stepIndex, stepCount }
      // Passed as not scheduled whatever the marker says, so a cut-off run is reported without a
      // toast.
      await recordOutcome(id, { ...outcome, reason: 'app-closed' }, false)
    }
  }

  function taskState(id: string): TaskState {
    const run = runs.value.get(id)
    if (!run) return { idle: { lastOutcome: list.find(id)?.lastOutcome } }
    const turn = agent.sessionTurns[run.sessionId]
    // Whether a run is paused is read from its session's turn and not stored in the run, so the
    // two cannot disagree.
    return { running: { ...run, ...(turn?.state === 'paused' && { paused: { reason: turn.pauseReason } }) } }
  }

  return {
    runs,
    starting,
    findRunIn,
    startRun,
    advance,
    recordOutcome,
    settleMarkedRuns,
    countSkippedSlot(id: string): void {
      const run = runs.value.get(id)
      // The first missed slot gives 1, the next 2. `sendStep` copies the entry, so the count lasts
      // through later steps; a new run begins without one.
      if (run) setRun(id, { ...run, skippedSlots: (run.skippedSlots ?? 0) + 1 })
    },
    // Undefined for a session that no current run holds. The name is read from the list, so a
    // rename shows at once, while the signal tells when the hold ends.
    lockOf(sessionId: string) {
      const [id] = findRunIn(sessionId) ?? []
      const context = id === undefined ? undefined : contexts.get(id)
      return context && { taskName: list.find(context.plan.id)?.name ?? '', signal: context.control.signal }
    },
    members: { runTask, stopTask, taskState },
  }
}

/** What the user asked for by hand is shown where it was asked for; a scheduled run has nobody watching. */
function reportFailedRun({ id, name }: AgentTask, outcome: AgentTaskOutcome, scheduled: boolean): void {
  const { reason, stepIndex, message } = outcome
  // Without a message the bare reason is used, such as `app-closed`.
  const cause = reason === 'download-declined' ? t('AGENT_TASKS_OUTCOME_DOWNLOAD_DECLINED') : (message ?? reason ?? '')
  const isStarted = reason !== 'not-started'
  const ofSchedule = isStarted ? 'scheduled-run-failed' : 'scheduled-run-not-started'
  const key = isStarted ? 'AGENT_TASK_SCHEDULED_RUN_FAILED' : 'AGENT_TASK_SCHEDULED_RUN_NOT_STARTED'
  const userMessage = scheduled ? t(key, { name, reason: cause }) : cause
  // A run that has begun tells it by its session.
  if (scheduled && !isStarted) hostApi.notifications.tellUser(userMessage)
  // A failure by hand is reported too, but silently, and its code does not mention the schedule.
  useErrors().report(
    createAppError({
      category: isStarted ? 'inference' : 'validation',
      code: `agent-tasks/${scheduled ? ofSchedule : 'run-failed'}`,
      severity: 'warning',
      surface: scheduled ? 'toast' : 'silent',
      userMessage,
      technicalMessage: `Task "${name}" at step ${stepIndex ?? '-'}: ${userMessage}`,
      context: { taskId: id, stepIndex },
    }),
  )
}
