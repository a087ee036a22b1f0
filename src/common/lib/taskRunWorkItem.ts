import type { AgentTask, AgentTaskActiveRun } from '../types/agent.ts'
import type { InFlightWorkItem } from '../types/lifecycle.ts'

/** A saved agent's run as the close question names it. Without `run` its models are still being looked at. */
export function taskRunWorkItem(
  { id, name }: Pick<AgentTask, 'id' | 'name'>,
  run?: AgentTaskActiveRun,
): Extract<InFlightWorkItem, { kind: 'task-run' }> {
  return {
    kind: 'task-run',
    taskId: id,
    name,
    ...(run
      ? { sessionId: run.sessionId, state: { status: 'step', index: run.stepIndex, count: run.stepCount } }
      : { state: { status: 'starting' } }),
  }
}
