/** The main process writes English. What a user may read on any day, with nothing broken, is said in their language here. */
import { ANSWER_FAILURES } from '../../../common/lib/chat/answerFailures.ts'
import type { AppError } from '../../../common/types/errors.ts'
import { t, type MessageKey } from '../texts.ts'

const FAILURES: Partial<Record<string, MessageKey>> = {
  'demo-mode/no-way-out': 'DEMO_MODE_BLOCKED',
  'inference/documents-not-searched': 'RAG_SEARCH_FAILED',
}

const ANSWERS: Partial<Record<string, MessageKey>> = {
  [ANSWER_FAILURES.noAnswer]: 'CHAT_FAILED_NO_ANSWER',
  [ANSWER_FAILURES.onlyThoughts]: 'CHAT_FAILED_ONLY_THOUGHTS',
  [ANSWER_FAILURES.brokenOff]: 'CHAT_FAILED_BROKEN_OFF',
  [ANSWER_FAILURES.connectionLost]: 'CHAT_FAILED_CONNECTION_LOST',
}

const TOO_LITTLE_MEMORY =
  /^Model failed to load: not enough memory to run "(?<model>.+)" with a context size of (?<size>\d+)\./

export function translateFailure(error: AppError): AppError {
  const key = FAILURES[error.code]
  return key ? { ...error, userMessage: t(key, { reason: error.technicalMessage }) } : error
}

/** What an activity says in its conversation. */
export function translateLabel(label: string): string {
  const [, model] = /^Loading (.+)…$/.exec(label) ?? []
  if (model) return t('CHAT_LOADING_MODEL', { model })
  return label === 'Capturing screenshot…' ? t('CHAT_SCREENSHOT_RUNNING') : label
}

/** Why an answer failed. What a server says stays as it is. */
export function translateAnswerFailure(reason: string): string {
  const load = TOO_LITTLE_MEMORY.exec(reason)?.groups
  if (load) return t('CHAT_FAILED_MEMORY', load)
  const key = ANSWERS[reason]
  return key ? t(key, { maxTokens: t('ANSWER_MAX_TOKENS'), thinking: t('AGENT_SETTINGS_THINKING') }) : reason
}
