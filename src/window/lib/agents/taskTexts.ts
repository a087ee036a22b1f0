/** What is said of saved agents in their list. */
import type { AgentTask, AgentTaskOutcome } from '../../../common/types/agent.ts'
import { t } from '../texts.ts'
import { describeNextRun } from './schedule.ts'

/** Nothing without a schedule. */
export function describeSchedule({ schedule, nextRunAt }: AgentTask, now: number, locale: string): string | undefined {
  if (!schedule) return undefined
  if (!schedule.enabled) return t('AGENT_TASKS_SCHEDULE_PAUSED')
  return nextRunAt === undefined
    ? undefined
    : t('AGENT_TASKS_NEXT_RUN', { time: describeNextRun(nextRunAt, now, locale) })
}

/**
 * Only a failure gets a reason behind its label. A stopped run shows the label alone, even if it
 * carries a message, and so does a failure whose message is empty.
 */
export function describeOutcome(outcome: AgentTaskOutcome): string {
  const label = outcomeLabel(outcome)
  const reason = outcome.kind === 'failed' ? failureReason(outcome) : undefined
  return reason ? `${label}: ${reason}` : label
}

function outcomeLabel({ kind, reason, stepIndex: step, stepCount: count }: AgentTaskOutcome): string {
  if (kind === 'completed') return t('AGENT_TASKS_OUTCOME_COMPLETED')
  // Tested before the step, so a run that never began is told that way whether it counts as failed
  // or as stopped.
  if (reason === 'not-started') return t('AGENT_TASKS_OUTCOME_NOT_STARTED')
  const hasFailed = kind === 'failed'
  // Compared with undefined, since a step of 0 is falsy and would lose its number.
  if (step === undefined) return t(hasFailed ? 'AGENT_TASKS_OUTCOME_FAILED' : 'AGENT_TASKS_OUTCOME_STOPPED')
  const key = hasFailed ? 'AGENT_TASKS_OUTCOME_FAILED_AT_STEP' : 'AGENT_TASKS_OUTCOME_STOPPED_AT_STEP'
  return t(key, { step, count })
}

function failureReason({ reason, message }: AgentTaskOutcome): string | undefined {
  if (reason === 'app-closed') return t('AGENT_TASKS_OUTCOME_APP_CLOSED')
  // Any other reason falls back to the outcome's own message, which may be absent.
  return reason === 'download-declined' ? t('AGENT_TASKS_OUTCOME_DOWNLOAD_DECLINED') : message
}
