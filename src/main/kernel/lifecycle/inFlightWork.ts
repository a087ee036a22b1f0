/**
 * The work that the user started and that a quit would lose, one item per turn or run. The main process knows most of it
 * and collects it on demand. The window reports what only it knows: Prompt Runs, Task Runs before their marker is on disk,
 * recordings, and turns that speak or listen without a language model.
 */
import { taskRunWorkItem } from '../../../common/lib/taskRunWorkItem.ts'
import type { AgentTask } from '../../../common/types/agent.ts'
import type { InFlightWorkItem, InFlightWorkState } from '../../../common/types/lifecycle.ts'
import type { BackendServiceName } from '../../../common/types/services.ts'
import type { OpenArtifactRun } from '../orchestrator/artifactRuns.ts'
import type { Orchestrator } from '../orchestrator/orchestrator.ts'
import type { OpenTextRequest } from '../orchestrator/textRequests.ts'

const OF_SPEECH = new Set<InFlightWorkItem['kind']>(['recording', 'file-transcription', 'spoken-text'])

/** A chat turn as the close question names it. */
export interface OpenChatTurn {
  conversationKey: string
  homeAgent: boolean
  title?: string
}

export interface InFlightWorkSources {
  agentTurns: { sessionId: string; name?: string }[]
  chatTurns: OpenChatTurn[]
  textRequests: OpenTextRequest[]
  artifactRuns: OpenArtifactRun[]
  tasks: Pick<AgentTask, 'id' | 'name' | 'activeRun'>[]
  installations: BackendServiceName[]
  rendererWork: InFlightWorkItem[]
}

interface InFlightWorkDeps extends Pick<Orchestrator, 'openTextRequests' | 'openArtifactRuns'> {
  /** In the order in which the turns were accepted. */
  openAgentTurnSessionIds(): string[]
  readAgentSessionTitle(sessionId: string): Promise<string>
  openChatTurns(): OpenChatTurn[]
  readAgentTasks(): Promise<AgentTask[]>
  /** Set-up may be closed meanwhile. */
  installingServices(): BackendServiceName[]
}

export function createInFlightWork(deps: InFlightWorkDeps) {
  let rendererWork: InFlightWorkItem[] = []

  return {
    /** Replaces the window's last report. */
    setRendererWork(work: InFlightWorkItem[]) {
      rendererWork = work
    },

    /** Whether the main process itself is working on anything. */
    isAny(): boolean {
      const { openAgentTurnSessionIds, openChatTurns, openTextRequests, openArtifactRuns } = deps
      return [openAgentTurnSessionIds, openChatTurns, openTextRequests, openArtifactRuns].some(
        (open) => open().length > 0,
      )
    },

    /** Never fails: what can't be read only lacks its name, or its Task Runs. */
    async list(): Promise<InFlightWorkItem[]> {
      const agentTurns = await Promise.all(
        deps.openAgentTurnSessionIds().map(async (sessionId) => ({
          sessionId,
          name: await deps.readAgentSessionTitle(sessionId).catch(() => ''),
        })),
      )
      const tasks = await deps.readAgentTasks().catch(() => [])
      return collectInFlightWork({
        agentTurns,
        chatTurns: deps.openChatTurns(),
        textRequests: deps.openTextRequests(),
        artifactRuns: deps.openArtifactRuns(),
        tasks,
        installations: deps.installingServices(),
        rendererWork,
      })
    },
  }
}

export function collectInFlightWork(sources: InFlightWorkSources): InFlightWorkItem[] {
  const { agentTurns, chatTurns, textRequests, artifactRuns, tasks, installations, rendererWork } = sources
  const stepRuns = collectStepRuns(tasks, rendererWork)
  const sessionsOfRuns = new Set(stepRuns.map(({ sessionId }) => sessionId))
  const stateOf = (key: string, otherwise: 'queued' | 'running'): InFlightWorkState => ({
    status:
      textRequests.find(({ conversationKey, work }) => conversationKey === key && work !== 'summary')?.state ??
      otherwise,
  })

  return [
    ...stepRuns,
    // A Step is an agent turn too; its run already names it.
    ...agentTurns
      .filter(({ sessionId }) => !sessionsOfRuns.has(sessionId))
      .map(({ sessionId, name }) => ({
        kind: 'agent-turn' as const,
        ...(name && { name }),
        state: stateOf(sessionId, 'queued'),
      })),
    ...chatTurns.map(({ conversationKey, homeAgent, title }) => {
      const state = stateOf(conversationKey, 'running')
      return homeAgent
        ? { kind: 'home-agent-turn' as const, state }
        : { kind: 'chat-turn' as const, ...(title && { name: title }), state }
    }),
    ...collectMediaRuns(artifactRuns),
    ...installations.map((service) => ({
      kind: 'installation' as const,
      service,
      state: { status: 'installing' as const },
    })),
    ...rendererWork.filter(({ kind }) => OF_SPEECH.has(kind)),
  ]
}

function collectStepRuns(tasks: InFlightWorkSources['tasks'], rendererWork: InFlightWorkItem[]) {
  const reported = rendererWork.filter((item) => item.kind === 'task-run' || item.kind === 'prompt-run')
  // A marker lags its run by one write, so the report wins.
  const reportedTasks = new Set(reported.map((item) => item.kind === 'task-run' && item.taskId))
  const marked = tasks.flatMap((task) =>
    task.activeRun && !reportedTasks.has(task.id) ? [taskRunWorkItem(task, task.activeRun)] : [],
  )
  return [...marked, ...reported]
}

/** One item for each run that executes, and one for all that wait in a mode. */
function collectMediaRuns(runs: OpenArtifactRun[]): InFlightWorkItem[] {
  const waiting = Map.groupBy(
    runs.filter(({ executing }) => !executing),
    ({ mode }) => mode,
  )
  return [
    ...runs
      .filter(({ executing }) => executing)
      .map(({ mode }) => ({ kind: 'media-run' as const, mode, state: { status: 'running' as const } })),
    ...waiting.entries().map(([mode, { length: count }]) => ({
      kind: 'media-run' as const,
      mode,
      state: { status: 'queued' as const, count },
    })),
  ]
}
