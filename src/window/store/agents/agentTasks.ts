/**
 * Saved agents: a folder, settings and steps under a name, to be run again by hand or on a schedule. The parts lie in tasks/; here
 * they are put together, and told to agent mode, which doesn't know them.
 */
import { defineStore } from 'pinia'
import { computed, watch } from 'vue'
import { notificationSessionLabel } from '../../../common/lib/channels/sessionLabel.ts'
import { taskRunWorkItem } from '../../../common/lib/taskRunWorkItem.ts'
import type { InFlightWorkItem } from '../../../common/types/lifecycle.ts'
import type { SessionSettingsProblem } from '../../lib/agents/settingsProblems.ts'
import { t } from '../../lib/texts.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useAgentMode } from './agentMode.ts'
import type { SessionTaskLock } from './sessions/sending.ts'
import { setUpPromptRuns } from './tasks/promptRuns.ts'
import { setUpSavedAgents } from './tasks/savedAgents.ts'
import { setUpSchedules } from './tasks/schedules.ts'
import { setUpTaskList } from './tasks/taskList.ts'
import { setUpTaskRuns } from './tasks/taskRuns.ts'

export const useAgentTasks = defineStore('agentTasks', () => {
  const agent = useAgentMode()
  const list = setUpTaskList()
  const saved = setUpSavedAgents(list, (id) => runs.runs.value.has(id))
  const runs = setUpTaskRuns({ list, taskProblems, presetNameOf: (id) => saved.members.presetOfAgent(id)?.name })
  const schedules = setUpSchedules({ list, runs, taskProblems, isBeingDeleted: (id) => saved.deleting.has(id) })
  const promptRuns = setUpPromptRuns({
    isLockedByTask: (sessionId) => runs.findRunIn(sessionId) !== undefined,
    openAgentName: () => saved.members.openSessionTask.value?.name,
  })

  /** What of its settings can't be served now. */
  function taskProblems(id: string): SessionSettingsProblem[] {
    const task = list.find(id)
    return task ? agent.problemsOf(task.settingsTemplate) : []
  }

  function taskLockingSession(sessionId: string) {
    const found = runs.findRunIn(sessionId)
    return found && list.find(found[0])
  }

  agent.onTurnSettled((sessionId, outcome) => {
    if (promptRuns.has(sessionId)) void promptRuns.advance(sessionId, outcome)
    else runs.advance(sessionId, outcome)
  })

  /** The name of a session in notifications and questions. */
  function sessionLabel(sessionId: string): string {
    const texts = {
      sessionLabel: t('AGENT_NOTIFY_SESSION_LABEL'),
      taskLabel: t('AGENT_NOTIFY_TASK_LABEL'),
      untitled: t('AGENT_NOTIFY_UNTITLED'),
    }
    return notificationSessionLabel(texts, sessionId, agent.sessions[sessionId]?.title ?? '', list.tasks.value)
  }

  /* What a quit would lose */

  const inFlightWork = computed((): InFlightWorkItem[] => [
    ...list.tasks.value
      .filter(({ id }) => runs.runs.value.has(id) || runs.starting.has(id))
      .map((task) => taskRunWorkItem(task, runs.runs.value.get(task.id))),
    ...[...promptRuns.members.promptRuns.value].map(([sessionId, { step: index, count }]) => {
      const name = agent.sessions[sessionId]?.title
      return {
        kind: 'prompt-run' as const,
        sessionId,
        ...(name && { name }),
        state: { status: 'step' as const, index, count },
      }
    }),
    ...(laterStores.speech?.isRecording ? [{ kind: 'recording' as const, state: { status: 'running' as const } }] : []),
    ...(laterStores.speech?.turns ?? []).map((kind) => ({ kind, state: { status: 'running' as const } })),
  ])
  watch(inFlightWork, (work) => hostApi.reportInFlightWork(work), { immediate: true })

  /** Agent mode has opened before there were any agents, so with nothing else to show it shows a session like any other. */
  function openPresetAgent(): void {
    const { presetAgent, loadAgent } = saved.members
    const isUntouched = !agent.sessions[agent.openSessionId] && !agent.processing && agent.openTaskId === undefined
    if (presetAgent.value && isUntouched) loadAgent(presetAgent.value.id)
  }

  let initialising: Promise<void> | undefined

  /** Without the file there is nothing to run, and nothing that could be written over it. */
  async function hydrate(): Promise<void> {
    if (!(await list.read())) return
    openPresetAgent()
    await runs.settleMarkedRuns()
    schedules.start()
  }

  return {
    tasks: list.tasks,
    /** Once, after agent mode has its sessions. Never fails. */
    init: () => (initialising ??= hydrate()),
    taskProblems,
    /** So that servers which are gone count as problems. */
    loadProblemSources: () =>
      agent.loadMcpServersFor(list.tasks.value.flatMap(({ settingsTemplate }) => settingsTemplate.capabilities ?? [])),
    taskLockingSession,
    lockOf: (sessionId: string): SessionTaskLock | undefined => promptRuns.lockOf(sessionId) ?? runs.lockOf(sessionId),
    sessionLabel,
    openSessionSettingsReadOnly: computed(() => taskLockingSession(agent.openSessionId) !== undefined),
    ...saved.members,
    ...runs.members,
    ...schedules.members,
    ...promptRuns.members,
  }
})
