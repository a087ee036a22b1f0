/**
 * The user's saved Tasks, all in one file. An unreadable file is never replaced, because one save would then erase
 * every other Task. And once the application ends, the window, which still lives, can no longer change a run's state.
 */
import { z } from 'zod'
import type { CodedText } from '../../common/lib/codedTexts.ts'
import { AgentTaskSchema, type AgentTask } from '../../common/types/agent.ts'
import type { ShutdownCause } from '../kernel/lifecycle/shutdown.ts'
import type { Found } from './kit/fileChanges.ts'
import { makeJsonDocument } from './kit/jsonDocument.ts'
import { makeStoreSide, type StoreDeps } from './kit/storeSide.ts'
import { getAgentTasksDemoFile, getAgentTasksFile } from './userDataPaths.ts'

const UNREADABLE = 'agent tasks file unreadable'

const AgentTasksFileSchema = z.object({ schemaVersion: z.literal(1), tasks: z.array(AgentTaskSchema) })
type AgentTasksFile = z.infer<typeof AgentTasksFileSchema>

export function createAgentTaskFiles(deps: StoreDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'agent-tasks',
    getPath: getAgentTasksFile,
    getDemoPath: getAgentTasksDemoFile,
    wipeFailed: 'demo agent tasks wipe failed',
  })
  const tasksFile = makeJsonDocument({
    side,
    schema: AgentTasksFileSchema,
    unreadable: `${UNREADABLE}; not treated as absent`,
  })

  let areRunsSealed = false

  function tasksOf(found: Found<AgentTasksFile>): AgentTask[] {
    if (found.status !== 'unreadable') return found.status === 'missing' ? [] : found.document.tasks
    const coded: CodedText = { code: 'tasks/unreadable', values: { path: side.placeToRead().path } }
    throw Object.assign(new Error(UNREADABLE), { coded })
  }

  async function readAgentTasks(): Promise<AgentTask[]> {
    return tasksOf(await tasksFile.read())
  }

  /** Replaces the Task with the same id where it stands, or appends it. */
  async function saveAgentTask(payload: unknown): Promise<void> {
    const parsed = AgentTaskSchema.safeParse(payload)
    if (!parsed.success) throw new Error(`invalid task: ${z.prettifyError(parsed.error)}`)
    await tasksFile.write((found) => {
      const tasks = tasksOf(found)
      const position = tasks.findIndex((task) => task.id === parsed.data.id)
      const task = areRunsSealed ? withRunStateOf(tasks[position], parsed.data) : parsed.data
      return toFile(position < 0 ? [...tasks, task] : tasks.with(position, task))
    })
  }

  async function deleteAgentTask(id: unknown): Promise<void> {
    if (typeof id !== 'string' || id === '') throw new Error('task id must be a string')
    await tasksFile.change((found) => {
      const tasks = tasksOf(found)
      const others = tasks.filter((task) => task.id !== id)
      return { result: undefined, ...(others.length < tasks.length && { write: toFile(others) }) }
    })
  }

  /**
   * The first step of a shutdown, before the window can record the turns that it aborts as failed or completed. On a quit
   * the runs in flight end as stopped. Any other end leaves their markers, and the next start reports those runs.
   */
  async function settleTaskRunsOnQuit(cause: ShutdownCause): Promise<void> {
    if (cause !== 'quit') {
      areRunsSealed = true
      return
    }
    await tasksFile.change((found) => {
      const tasks = tasksOf(found)
      const at = Date.now()
      areRunsSealed = true
      const isAnyRunning = tasks.some((task) => task.activeRun)
      return { result: undefined, ...(isAnyRunning && { write: toFile(tasks.map((task) => stopRun(task, at))) }) }
    })
  }

  return {
    readAgentTasks,
    saveAgentTask,
    deleteAgentTask,
    settleTaskRunsOnQuit,
    wipeDemo: side.wipeDemo,
  }
}

function toFile(tasks: AgentTask[]): AgentTasksFile {
  return { schemaVersion: 1, tasks }
}

function stopRun({ activeRun, ...task }: AgentTask, at: number): AgentTask {
  if (!activeRun) return task
  const { sessionId, stepIndex, stepCount } = activeRun
  return { ...task, lastOutcome: { kind: 'stopped', at, sessionId, stepIndex, stepCount } }
}

function withRunStateOf(stored: AgentTask | undefined, { activeRun: _run, lastOutcome: _outcome, ...task }: AgentTask) {
  return {
    ...task,
    ...(stored?.lastOutcome && { lastOutcome: stored.lastOutcome }),
    ...(stored?.activeRun && { activeRun: stored.activeRun }),
  }
}
