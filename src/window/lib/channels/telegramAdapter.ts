/** Telegram: answers show as drafts that lapse by themselves, and end as one real message. */
import { escapeHtml } from '../markdown/html.ts'
import { toVoiceMessage } from '../speech/voiceMessage.ts'
import { sendToChannel, sent, type ChannelAdapter, type DraftStream } from './adapter.ts'
import { createSpinner, createThrottle, DRAFT_KEEPALIVE_MS, DRAFT_THROTTLE_MS } from './drafts.ts'
import { renderDraft, renderFinal, renderImgGenPhase, type PartMarkup } from './rendering.ts'
import { markdownToTelegramHtml } from './telegramMarkdown.ts'

const HTML = { parse_mode: 'HTML' }
/** The sign lapses after five seconds. */
const TYPING_EVERY_MS = 4000

const send = sendToChannel.bind(undefined, 'telegram')
const italic = (text: string) => `<i>${escapeHtml(text)}</i>`

const markup: PartMarkup = {
  reasoning: (text, label) =>
    label === undefined
      ? `<blockquote>💭 ${escapeHtml(text)}</blockquote>`
      : `<blockquote expandable>💭 <i>${label}</i>\n\n${escapeHtml(text)}</blockquote>`,
  text: markdownToTelegramHtml,
  presetName: italic,
  prompt: italic,
  marker: escapeHtml,
}

/** The service knows the chat, so nothing here needs to know where a message came from. */
export function createTelegramAdapter(): ChannelAdapter {
  // For messages that may be edited later. The ref carries a messageId only if the send succeeded
  // and the id is a whole number, the same condition editKeyboardMessage checks before it edits.
  const sendEditable = async (...message: Parameters<typeof send>) => {
    const answer = await send(...message)
    const messageId = answer.success ? answer.messageId : undefined
    return sent(answer, Number.isInteger(messageId) ? { messageId } : undefined)
  }
  return {
    kind: 'telegram',
    reply: async (text) => sent(await send('reply', { text, ...HTML })),
    photo: async (photo, caption) => sent(await send('photo', { photo, caption })),
    video: async (video, caption, filename) => sent(await send('video', { video, caption, filename })),
    voice: async (audio, mime) => sent(await send('voice', { ...(await toVoiceMessage({ audio, mime })) })),
    document: async (document, filename, caption) => sent(await send('document', { document, filename, caption })),
    keyboard(text, rows) {
      const buttons = rows.map((row) =>
        row.map(({ text: label, callbackData }) => ({ text: label, callback_data: callbackData })),
      )
      return sendEditable('keyboard', { text, ...HTML, buttons })
    },
    post: (text) => sendEditable('post', { text, ...HTML }),
    async editKeyboardMessage({ messageId }, text) {
      if (!Number.isInteger(messageId)) return { success: false, error: 'no message id' }
      return sent(await send('editMessage', { message_id: messageId, text, ...HTML }))
    },
    // The first beat goes out at once and the next ones every four seconds, so each renews the
    // sign before it lapses. A failed beat is swallowed. The timer runs until the returned
    // function is called.
    startTypingHeartbeat(action = 'typing') {
      const beat = () => void send('typing', { action }).catch(() => {})
      beat()
      const timer = setInterval(beat, TYPING_EVERY_MS)
      return () => clearInterval(timer)
    },
    createDraftStream,
    formatMarkdown: markdownToTelegramHtml,
    // Snippets are HTML already and the texts go out with parse_mode HTML, so nothing needs
    // converting.
    formatRichSnippet: (snippet) => snippet,
    formatDraft: (parts) => renderDraft(parts, markup),
    formatFinal: (parts) => renderFinal(parts, markup),
    formatImgGenPhase: (phase) => renderImgGenPhase(phase, { emphasize: italic, escape: escapeHtml }),
    formatItalic: italic,
    escapeInline: escapeHtml,
  }
}

/** Telegram wants a whole number other than 0, which no other open draft has. */
function newDraftId(): number {
  // The power is taken first, then the remainder, then the fallback. 2147483653 gives 5, and an
  // exact multiple of 2147483648 gives 0, which || turns into 1.
  return Date.now() % 2 ** 31 || 1
}

function createDraftStream(): DraftStream {
  const draftId = newDraftId()
  const spinner = createSpinner()
  let [text, lastSent, isStopped] = ['', '', false]
  // A count and not a flag, because a keepalive and a throttled send can be on their way together.
  let underWay = 0
  let keepAlive: ReturnType<typeof setInterval> | undefined

  async function show(shown: string): Promise<void> {
    underWay++
    const answer = await send('update', { draft_id: draftId, text: shown, ...HTML }).catch(() => undefined)
    underWay--
    // Moves only on success, so a text that failed still differs from it and goes out again at the
    // next throttled run.
    if (answer?.success) lastSent = shown
  }
  const throttle = createThrottle(DRAFT_THROTTLE_MS, () => {
    if (text && text !== lastSent) void show(text)
  })

  function cancel() {
    isStopped = true
    throttle.clear()
    clearInterval(keepAlive)
  }

  return {
    update(next) {
      if (isStopped || next === text) return
      text = next
      // Only the first text skips the throttle. Once one was accepted or is on its way, later ones
      // wait their turn. If the first send failed, both are empty again and the next text goes
      // straight out.
      if (lastSent || underWay || !text) return throttle.schedule()
      // A draft would lapse while the answer pauses, so the current text is sent again with a
      // changing sign. This line can be reached twice when the first send fails, and ??= keeps it
      // to one timer.
      keepAlive ??= setInterval(() => void (text && show(`${text} ${spinner()}`)), DRAFT_KEEPALIVE_MS)
      void show(text)
    },
    cancel,
    async finalize(final) {
      // Both timers stop before the real message goes out, so no further draft is started after
      // it. With an empty final text the stream just ends.
      cancel()
      if (!final) return
      try {
        const answer = await send('reply', { text: final, ...HTML })
        if (!answer.success) console.error('telegramAdapter: draft finalize reply returned error:', answer.error)
      } catch (error) {
        // An error answer and a rejected send are both logged, so finalize resolves either way.
        console.error('telegramAdapter: draft finalize reply failed:', error)
      }
    },
  }
}
