/**
 * The user's saved agents, as their file has them. Only the main process writes that file; the list here changes first, so that
 * whatever is written meanwhile carries a change along.
 */
import { shallowRef } from 'vue'
import type { AgentTask } from '../../../../common/types/agent.ts'
import type { IpcFail } from '../../../../common/types/rows.ts'
import { answerOf } from '../../../lib/answers.ts'
import { explain } from '../../../lib/codedTexts.ts'
import { t, type MessageKey } from '../../../lib/texts.ts'
import { useErrors } from '../../errors.ts'

export type TaskList = ReturnType<typeof setUpTaskList>

export function setUpTaskList() {
  const tasks = shallowRef<readonly AgentTask[]>([])
  const find = (id: string) => tasks.value.find((task) => task.id === id)

  function report(code: string, key: MessageKey, refusal: IpcFail, severity: 'warning' | 'error' = 'error'): void {
    useErrors().report(new Error(refusal.error), {
      category: 'backend',
      code,
      severity,
      surface: 'toast',
      userMessage: refusal.coded ? explain(refusal) : t(key),
    })
  }

  async function read(): Promise<boolean> {
    const answer = await answerOf(hostApi.agentMode.readTasks())
    if (answer.success) tasks.value = answer.tasks
    else report('agent-tasks/read-failed', 'AGENT_TASK_READ_FAILED', answer, 'warning')
    return answer.success
  }

  async function write(task: AgentTask): Promise<boolean> {
    const answer = await answerOf(hostApi.agentMode.saveTask(task))
    if (!answer.success) report('agent-tasks/save-failed', 'AGENT_TASK_SAVE_FAILED', answer)
    return answer.success
  }

  /** False when there is no such agent, or the file refused. The list keeps the change either way. */
  async function change(id: string, fields: Partial<AgentTask>): Promise<boolean> {
    const task = find(id)
    if (!task) return false
    const changed = { ...task, ...fields }
    tasks.value = tasks.value.map((other) => (other === task ? changed : other))
    return write(changed)
  }

  /** The same, but a refused change is taken back. What others have written there since stays. */
  async function changeOrRestore(id: string, fields: Partial<AgentTask>): Promise<boolean> {
    const before = find(id)
    if (!before) return false
    if (await change(id, fields)) return true
    const restored = Object.fromEntries(Object.keys(fields).map((key) => [key, Reflect.get(before, key)]))
    tasks.value = tasks.value.map((task) => (task.id === id ? { ...task, ...restored } : task))
    return false
  }

  async function add(task: AgentTask): Promise<boolean> {
    const isWritten = await write(task)
    if (isWritten) tasks.value = [...tasks.value, task]
    return isWritten
  }

  async function remove(id: string): Promise<boolean> {
    const answer = await answerOf(hostApi.agentMode.deleteTask(id))
    if (answer.success) tasks.value = tasks.value.filter((task) => task.id !== id)
    else report('agent-tasks/delete-failed', 'AGENT_TASK_DELETE_FAILED', answer)
    return answer.success
  }

  return { tasks, find, read, change, changeOrRestore, add, remove }
}
