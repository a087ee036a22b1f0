/** The first read of the conversations, and the one-time upload of what older versions kept in the browser's storage. */
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ConversationBootstrap, ConversationHydratedThread } from '../../../common/types/chat.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import type { IpcStatusError } from '../../../common/types/rows.ts'
import { readStoredMessage } from '../../lib/chat/storedMessage.ts'
import { useErrors } from '../errors.ts'
import { captureLegacyFields } from '../preferences/legacyFields.ts'

interface StoredConversations {
  lastMainKey: string | null
  threads: StoredThread[]
  earlier?: string
}

export type StoredThread = Omit<ConversationHydratedThread, 'messages'> & { messages: ZmbxUiMessage[] }

/** Absent: nothing is stored, or it can't be read, which has been reported. */
export async function readConversations(): Promise<StoredConversations | undefined> {
  let answer: ConversationBootstrap | IpcStatusError
  try {
    answer = await ask()
  } catch (error) {
    report(error, 'the file store did not answer; history may be empty this session')
    return undefined
  }
  if (answer.status === 'error') report(new Error(answer.error), 'the file store rejected the boot hydration')
  if (answer.status !== 'ok') return undefined
  return { ...answer, threads: answer.threads.map(readThread) }
}

/** Share by share, the newest first. */
export async function* readEarlierConversations(from: string | undefined): AsyncGenerator<StoredThread[]> {
  const asked = new Set<string>()
  const ask = (next: string | undefined) => {
    if (next === undefined || asked.has(next)) return undefined
    asked.add(next)
    const answer = hostApi.conversations.bootstrap(next)
    // Who waits for it hears of it.
    answer.catch(() => {})
    return answer
  }
  for (let coming = ask(from); coming;) {
    const answer = await coming
    if (answer.status !== 'ok') return report(new Error(JSON.stringify(answer)), 'the older threads could not be read')
    // The main process reads on while the window takes these in.
    coming = ask(answer.earlier)
    yield answer.threads.map(readThread)
  }
}

function readThread(thread: ConversationHydratedThread): StoredThread {
  return { ...thread, messages: thread.messages.map(readStoredMessage) }
}

async function ask(): Promise<ConversationBootstrap | IpcStatusError> {
  const fields = ['conversationList', 'conversationThreadMeta', 'conversationRagSelection', 'lastMainKey']
  const legacy = captureLegacyFields('conversations', fields, false)
  const old = legacy.read()
  const hasOldThreads = isRecord(old?.conversationList) && Object.keys(old.conversationList).length > 0
  const answer = await hostApi.conversations.bootstrap(null)
  // An index without threads is no obstacle: a failed start may have left it.
  const isEmpty = answer.status === 'empty' || (answer.status === 'ok' && answer.threads.length === 0)
  const final = isEmpty && hasOldThreads ? await hostApi.conversations.migrate(old) : answer
  if (final.status !== 'error') legacy.forget()
  return final
}

function report(error: unknown, technicalMessage: string): void {
  useErrors().report(error, {
    code: 'conversations/bootstrap-failed',
    category: 'backend',
    severity: 'warning',
    surface: 'silent',
    technicalMessage,
  })
}
