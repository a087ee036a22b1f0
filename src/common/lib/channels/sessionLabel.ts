/** What an agent session is called in notifications, in questions and in what answers to it are told. */
import type { AgentTask } from '../../types/agent.ts'
import type { NotificationTemplates } from '../../types/homeAgent.ts'
import { fillTemplate } from '../fillTemplate.ts'

/** By the saved agent that it runs, with its step, else by its own title. */
export function notificationSessionLabel(
  texts: Pick<NotificationTemplates, 'sessionLabel' | 'taskLabel' | 'untitled'>,
  sessionId: string,
  sessionTitle: string,
  tasks: readonly Pick<AgentTask, 'name' | 'activeRun'>[],
): string {
  const task = tasks.find(({ activeRun }) => activeRun?.sessionId === sessionId)
  if (!task?.activeRun) return fillTemplate(texts.sessionLabel, { title: sessionTitle || texts.untitled })
  const { stepIndex: step, stepCount: steps } = task.activeRun
  const isStepKnown = Number.isInteger(step) && step >= 1 && step <= steps
  return isStepKnown
    ? fillTemplate(texts.taskLabel, { task: task.name, step, steps })
    : fillTemplate(texts.sessionLabel, { title: task.name })
}
