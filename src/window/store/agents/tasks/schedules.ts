/**
 * When saved agents run by themselves. One timer looks after all of them, while the application is open; what was missed is
 * skipped.
 */
import { onScopeDispose } from 'vue'
import { mcpServerIdOf } from '../../../../common/lib/agentCapabilities.ts'
import type { AgentTask, AgentTaskSchedule } from '../../../../common/types/agent.ts'
import { nextSlotAfter, scheduleProblem, type ScheduleProblem } from '../../../lib/agents/schedule.ts'
import { AGENT_PRESET } from '../../../lib/agents/sessionRecord.ts'
import { describeSettingsProblems, type SessionSettingsProblem } from '../../../lib/agents/settingsProblems.ts'
import { stepPrompts } from '../../../lib/agents/steps.ts'
import { presetDisplayName } from '../../../lib/presets/names.ts'
import { isDemoModeActive } from '../../../lib/storage/demoAwareStorage.ts'
import { t } from '../../../lib/texts.ts'
import { useDialogStore } from '../../dialog.ts'
import { usePresets } from '../../presets.ts'
import { useMcp } from '../../tools/mcp.ts'
import { useAgentMode } from '../agentMode.ts'
import type { TaskList } from './taskList.ts'
import type { setUpTaskRuns } from './taskRuns.ts'

/**
 * Together with the allowance below this gives 90,000 ms: a slot met 40 s late still runs, one met
 * 90 s late or more is dropped by `tick`.
 */
const SCHEDULE_TICK_MS = 30_000
/** A time that the timer meets later than this was slept through. */
const FRESH_SLOT_MS = SCHEDULE_TICK_MS + 60_000

type SetScheduleResult =
  | { ok: true; task: AgentTask }
  | { ok: false; reason: 'no-task' | 'persist-failed' }
  | { ok: false; reason: 'invalid'; problem: ScheduleProblem }

interface ScheduleDeps {
  list: TaskList
  runs: ReturnType<typeof setUpTaskRuns>
  taskProblems(id: string): SessionSettingsProblem[]
  isBeingDeleted(id: string): boolean
}

export function setUpSchedules({ list, runs, taskProblems, isBeingDeleted }: ScheduleDeps) {
  const agent = useAgentMode()
  const dialogs = useDialogStore()
  let timer: ReturnType<typeof setInterval> | undefined
  // The callback reads `timer` when the scope ends, so it stops whichever timer is current; if
  // `start` was never called, clearing undefined does nothing.
  onScopeDispose(() => clearInterval(timer))

  async function setSchedule(id: string, schedule: AgentTaskSchedule): Promise<SetScheduleResult> {
    const problem = scheduleProblem(schedule)
    if (problem) return { ok: false, reason: 'invalid', problem }
    if (!list.find(id)) return { ok: false, reason: 'no-task' }
    // A schedule that is switched off is stored without a next time, so no old slot can come due
    // when it is switched on again.
    const nextRunAt = schedule.enabled ? nextSlotAfter(schedule, Date.now()) : undefined
    // Both fields go through one change, so a refused write puts back the old schedule together
    // with the time that belonged to it.
    const isWritten = await list.changeOrRestore(id, { schedule: { ...schedule }, nextRunAt })
    // Looked up again because a change replaces the object in the list, and the agent may have
    // gone during the write.
    const task = list.find(id)
    return isWritten && task ? { ok: true, task } : { ok: false, reason: 'persist-failed' }
  }

  function removeSchedule(id: string): Promise<boolean> {
    return list.changeOrRestore(id, { schedule: undefined, nextRunAt: undefined })
  }

  /** The time that has come, if any; the next one is written down first. That also mends it after the clock was changed. */
  function takeDueSlot({ id, schedule, nextRunAt }: AgentTask, now: number): number | undefined {
    if (!schedule?.enabled || scheduleProblem(schedule)) return undefined
    // With 9:00 stored, 10:00 following and now at 9:00:20, 10:00 goes into the list and 9:00 is
    // returned. The list changes before the write is awaited, so the next tick cannot take 9:00
    // again.
    const next = nextSlotAfter(schedule, now)
    if (next !== nextRunAt) void list.change(id, { nextRunAt: next })
    return nextRunAt !== undefined && nextRunAt <= now ? nextRunAt : undefined
  }

  // The slots returned here are thrown away on purpose: times that passed while the application
  // was closed are moved on without a run. Calling it again replaces the timer.
  function start(): void {
    const now = Date.now()
    for (const task of list.tasks.value) takeDueSlot(task, now)
    clearInterval(timer)
    timer = setInterval(tick, SCHEDULE_TICK_MS)
  }

  function tick(): void {
    // Nothing is moved on during a hold. A slot that came due in it can still run if the hold ends
    // within the 90 s; otherwise the first tick afterwards drops it.
    if (isDemoModeActive() || dialogs.schedulesHeld) return
    const now = Date.now()
    for (const task of list.tasks.value) {
      const { id } = task
      // An agent on its way out is left alone, since moving its slot would save it again.
      const slot = isBeingDeleted(id) ? undefined : takeDueSlot(task, now)
      if (slot === undefined) continue
      const { running } = runs.members.taskState(id)
      if (now - slot >= FRESH_SLOT_MS) continue
      // A run that waits for the user counts the missed slot; one that is working lets it pass
      // uncounted.
      if (running?.paused) runs.countSkippedSlot(id)
      else if (!running) void runOnSchedule(id)
    }
  }

  function isFree(id: string): boolean {
    const isWanted = list.find(id)?.schedule?.enabled === true && !isBeingDeleted(id) && !dialogs.schedulesHeld
    // `starting` covers a run by hand that is still looking at its models and is not in `runs`
    // yet.
    return isWanted && !runs.runs.value.has(id) && !runs.starting.has(id)
  }

  async function runOnSchedule(id: string): Promise<void> {
    const task = list.find(id)
    if (!task || !isFree(id)) return
    await agent.loadMcpServersFor(task.settingsTemplate.capabilities ?? [])
    const hasFolder = (await hostApi.existsPath(task.workspaceDir).catch(() => false)) === true
    // Somebody may be quitting by now.
    if (!isFree(id)) return
    // From the check above to `startRun` nothing is awaited, so no other run of this agent can
    // slip in between.
    const message = refusalOf(task, hasFolder)
    if (message === undefined) return runs.startRun(list.find(id) ?? task, true)
    const stepCount = stepPrompts(task.steps).length
    // This outcome has no session and no step, and its reason is what makes `recordOutcome` notify
    // the user outside the window.
    await runs.recordOutcome(id, { kind: 'failed', at: Date.now(), stepCount, message, reason: 'not-started' }, true)
  }

  // The first cause found is the only one told, and a missing folder comes last. It reads the
  // state of the MCP servers, so `loadMcpServersFor` has to be awaited before.
  function refusalOf({ id, workspaceDir, settingsTemplate }: AgentTask, hasFolder: boolean): string | undefined {
    if (!usePresets().presets.some(({ name }) => name === AGENT_PRESET)) {
      return t('AGENT_TASK_PRESET_UNAVAILABLE', { preset: presetDisplayName(AGENT_PRESET) })
    }
    const usesMcp = settingsTemplate.capabilities?.some((capability) => mcpServerIdOf(capability) !== undefined)
    const { serversLoaded, configError = '' } = useMcp()
    if (usesMcp && !serversLoaded) return t('AGENT_TASK_MCP_UNAVAILABLE', { error: configError })
    const problems = taskProblems(id)
    if (problems.length > 0) return describeSettingsProblems(problems)
    return hasFolder ? undefined : t('AGENT_WORKSPACE_FOLDER_MISSING', { path: workspaceDir })
  }

  return { start, members: { setSchedule, removeSchedule } }
}
