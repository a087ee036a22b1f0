/**
 * Takes over the turns that went on in the main process while the window was reloaded. The snapshot is asked for when the
 * store is made, which is before the stored threads are read: so an answer that ends in between is either in the thread, or
 * known to be missing and read again.
 */
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { onlyThinks, restoreMissingHistory } from '../../../../common/lib/chat/messageHistory.ts'
import type { ChatTurnSnapshot } from '../../../../common/types/kernel.ts'
import { useErrors } from '../../errors.ts'
import { readConversations } from '../conversationBootstrap.ts'
import { useConversations } from '../conversations.ts'
import type { followMainTurns } from './mainTurns.ts'
import type { OpenChat } from './openChat.ts'

export async function resumeTurns(
  open: (key: string) => OpenChat,
  mainTurns: ReturnType<typeof followMainTurns>,
): Promise<void> {
  const snapshot = await hostApi.getKernelSnapshot().catch(() => undefined)
  const turns = snapshot?.state.chatTurns ?? []
  if (turns.length === 0) return
  const conversations = useConversations()
  await conversations.init()
  for (const turn of turns) {
    if (!(await conversations.readWhole(turn.conversationKey))) continue
    // It is stored before all else. When it has gone the user has deleted it, and the turn is only ending.
    const prompt = conversations.conversationList[turn.conversationKey]?.find(({ id }) => id === turn.promptId)
    if (!prompt) continue
    mainTurns.began(turn.conversationKey, turn.turnId)
    resume(open(turn.conversationKey), turn).catch((failure: unknown) =>
      useErrors().report(failure, {
        category: 'inference',
        code: 'inference/chat-resume-failed',
        userMessage: `Could not resume the interrupted chat turn: ${extractMessage(failure)}`,
        surface: 'silent',
        context: { conversationKey: turn.conversationKey },
      }),
    )
  }
}

async function resume(chat: OpenChat, { turnId, promptId }: ChatTurnSnapshot): Promise<void> {
  const { thread, key } = chat
  const stored = useConversations().conversationList[key] ?? []
  if (stored.length > 0)
    thread.messages = thread.messages.length > 0 ? restoreMissingHistory(stored, thread.messages) : stored
  const isAnswered = () => thread.messages.at(-1)?.id === `${turnId}-assistant`
  // The stream would go on in the old answer of a prompt that was asked again.
  const prompt = thread.messages.findIndex(({ id }) => id === promptId)
  if (prompt >= 0 && !isAnswered()) thread.messages = thread.messages.slice(0, prompt + 1)
  await chat.operate(async (signal) => {
    await chat.resume(signal)
    chat.keepResult()
    if (isAnswered() && !onlyThinks(thread.messages.at(-1))) return
    const shown = thread.messages
    const threads = (await readConversations())?.threads ?? []
    const written = threads.find(({ id }) => id === key)?.messages
    // Whoever has stopped it may have asked the next question by now.
    if (!written || thread.messages !== shown) return
    thread.messages = written
    chat.keepResult()
  })
}
