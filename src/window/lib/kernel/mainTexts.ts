/**
 * The main process writes English. What users may well read of it is said in their language here. It is known by its code
 * or by its very words: who changes a sentence there changes it here, or it stays English.
 */
import { ANSWER_FAILURES } from '../../../common/lib/chat/answerFailures.ts'
import { HYBRID_CLOUD_NAME } from '../../../common/lib/chat/openAiApi.ts'
import { WRITE_FAILURES } from '../../../common/lib/writeFailures.ts'
import type { AppError } from '../../../common/types/errors.ts'
import { t, type MessageKey } from '../texts.ts'

const FAILURES: Partial<Record<string, MessageKey>> = {
  'demo-mode/no-way-out': 'DEMO_MODE_BLOCKED',
  'inference/documents-not-searched': 'RAG_SEARCH_FAILED',
  'inference/nothing-in-documents': 'RAG_NOTHING_FOUND',
}

const REASONS: Partial<Record<string, MessageKey>> = {
  [ANSWER_FAILURES.noAnswer]: 'CHAT_FAILED_NO_ANSWER',
  [ANSWER_FAILURES.onlyThoughts]: 'CHAT_FAILED_ONLY_THOUGHTS',
  [ANSWER_FAILURES.brokenOff]: 'CHAT_FAILED_BROKEN_OFF',
  [ANSWER_FAILURES.connectionLost]: 'CHAT_FAILED_CONNECTION_LOST',
  [ANSWER_FAILURES.serverEnded]: 'CHAT_FAILED_SERVER_ENDED',
  "The server answered with a web page instead of a model's answer. Check its address.": 'CHAT_FAILED_WEB_PAGE',
  "The server sent something that can't be read as an answer.": 'CHAT_FAILED_UNREADABLE',
  'The stored API key holds characters that no key has. Enter it again.': 'CHAT_FAILED_KEY',
  'llama.cpp is not installed. Install it in Zembrix Setup and try again.': 'CHAT_FAILED_NOT_INSTALLED',
  'ZMBX Backend not running': 'CHAT_FAILED_NO_CORE',
  // The provider's address is none, such as one without "https://".
  'upstream not allowed': 'CLOUD_FETCH_UNREACHABLE',
  [WRITE_FAILURES.diskFull]: 'NOT_SAVED_DISK_FULL',
  [WRITE_FAILURES.noRight]: 'NOT_SAVED_NO_RIGHT',
  [WRITE_FAILURES.outOfReach]: 'NOT_SAVED_OUT_OF_REACH',
}

/** Settings and chats fail to be saved in the same words. */
const NOT_SAVED = new RegExp(
  `^Your .+? could not be saved in (?<folder>.+)\\. (?<reason>${Object.values(WRITE_FAILURES).join('|')})$`,
)

/** Failures that name something; the groups are the values of their text. A `reason` is translated in its turn. */
const PATTERNS: [RegExp, MessageKey][] = [
  [/^(?<reason>.+)\n\nLast output from llama-server:\n(?<output>.+)$/s, 'CHAT_FAILED_OUTPUT'],
  [
    /^Model failed to load: not enough memory to run "(?<model>.+)" with a context size of (?<size>\d+)\./,
    'CHAT_FAILED_MEMORY',
  ],
  [/^Model failed to load: not enough memory to run "(?<model>.+)"\./, 'CHAT_FAILED_READER_MEMORY'],
  [
    /^Model failed to load: the server for "(?<model>.+)" exited unexpectedly \(code (?<code>.+?)\)\. .+ context size/,
    'CHAT_FAILED_EXIT',
  ],
  [
    /^Model failed to load: the server for "(?<model>.+)" exited unexpectedly \(code (?<code>.+?)\)\./,
    'CHAT_FAILED_READER_EXIT',
  ],
  [/^Model failed to load: Windows lacks a library that the server for "(?<model>.+)" needs\./, 'CHAT_FAILED_LIBRARY'],
  [/^Windows blocked part of this component from running\./, 'BLOCKED_BY_WINDOWS'],
  [/^(?<server>https?:\S+) can't be reached \((?<reason>.+)\)\.$/, 'CHAT_FAILED_UNREACHABLE'],
  [
    /^(?<server>https?:\S+) redirects to another address, which is not followed\. Check its address\.$/,
    'CHAT_FAILED_REDIRECT',
  ],
  [/^The server answered with HTTP (?<status>.+?)\.?$/, 'CHAT_FAILED_HTTP'],
  // The model service, of a hub.
  [/^(?<server>https?:\S+) did not answer: (?<reason>.+)$/, 'CHAT_FAILED_UNREACHABLE'],
  [/^(?<server>\S+) answered with a web page\. Does your network ask for a sign-in\?$/, 'HUB_SIGN_IN'],
  [/^(?<server>\S+) answered with status (?<status>\d+)$/, 'HUB_STATUS'],

  [NOT_SAVED, 'NOT_SAVED'],
  [/^(?<reason>.+) The file was kept as (?<copy>.+)\.$/, 'STORED_FILE_KEPT'],
  [/^Some settings in (?<file>.+) can't be used and have their defaults: (?<names>.+)\.$/, 'STORED_SETTINGS_UNUSABLE'],
  [/^The settings in (?<path>.+) can't be read, so Zembrix starts without them\.$/, 'STORED_SETTINGS_UNREADABLE'],
  [
    /^The file with your model folders can't be read, so the standard folders are used: (?<path>.+)$/,
    'STORED_MODEL_FOLDERS_UNREADABLE',
  ],
  [
    /^Your preferences can't be read, so the defaults are used\. Their file is kept: (?<path>.+)$/,
    'STORED_PREFERENCES_UNREADABLE',
  ],
  [/^One conversation can't be read\. Its file is kept: (?<path>.+)$/, 'STORED_CONVERSATION_UNREADABLE'],
  [
    /^(?<count>\d+) conversations can't be read\. Their files are kept in (?<folder>.+)$/,
    'STORED_CONVERSATIONS_UNREADABLE',
  ],
]

export function translateFailure(error: AppError): AppError {
  const key = FAILURES[error.code]
  const userMessage = key
    ? t(key, { reason: translateReason(error.technicalMessage) })
    : translateReason(error.userMessage)
  return { ...error, userMessage }
}

/** What an activity says in its conversation. */
export function translateLabel(label: string): string {
  const [, model] = /^Loading (.+)…$/.exec(label) ?? []
  if (model) return t('CHAT_LOADING_MODEL', { model })
  return label === 'Capturing screenshot…' ? t('CHAT_SCREENSHOT_RUNNING') : label
}

/** Why something failed. What a server or the system says stays as it is. */
export function translateReason(reason: string): string {
  for (const [pattern, key] of PATTERNS) {
    const found = pattern.exec(reason)
    if (found) return t(key, { ...found.groups, reason: translateReason(found.groups?.reason ?? '') })
  }
  const key = REASONS[reason]
  const names = {
    name: HYBRID_CLOUD_NAME,
    maxTokens: t('ANSWER_MAX_TOKENS'),
    thinking: t('AGENT_SETTINGS_THINKING'),
    core: t('SETUP_ROW_CORE_SERVICES'),
    setup: t('SETUP_WIZARD_TITLE'),
  }
  return key ? t(key, names) : reason
}
