/** A messenger as a test wants it: what is said there, line by line, and the buttons that somebody could press. */
import type { ChannelKind } from '../../common/types/homeAgent.ts'
import type { ChannelAdapter, ChannelSendResult } from '../lib/channels/adapter.ts'
import { createTelegramAdapter } from '../lib/channels/telegramAdapter.ts'

interface FakeMessenger {
  adapter: ChannelAdapter
  /** `action: text`, in order; edits name the message. */
  said: string[]
  /** What the buttons of the last message with buttons send. */
  buttons(): string[]
  /** Messages aren't taken until the answer is called. */
  hold(): () => void
}

export function fakeMessenger(kind: ChannelKind = 'telegram'): FakeMessenger {
  const said: string[] = []
  let buttons: string[] = []
  let count = 0
  let open: Promise<void> = Promise.resolve()
  const take = async (line: string): Promise<ChannelSendResult> => {
    const messageId = ++count
    await open
    said.push(line)
    return { success: true, ref: { messageId } }
  }
  const plain = (text: string) => text
  const adapter: ChannelAdapter = {
    ...createTelegramAdapter(),
    kind,
    reply: (text) => take(`reply: ${text}`),
    post: (text) => take(`post: ${text}`),
    keyboard(text, rows) {
      buttons = rows.flat().map(({ callbackData }) => callbackData)
      return take(`keyboard: ${text}`)
    },
    editKeyboardMessage: ({ messageId }, text) => take(`edit ${messageId}: ${text}`),
    voice: (_content, mime) => take(`voice: ${mime}`),
    startTypingHeartbeat: () => () => {},
    formatMarkdown: plain,
    formatRichSnippet: plain,
  }
  return {
    adapter,
    said,
    buttons: () => buttons,
    hold() {
      const gate = Promise.withResolvers<void>()
      open = gate.promise
      return gate.resolve
    },
  }
}
