/**
 * The chat page on the home network. It draws Markdown by itself; control characters, which no model writes, tell it what is a
 * thought and what a prompt. The page's script (lan/page/words.js of the service) knows the same ones.
 */
import { sendToChannel, sent, type ChannelAdapter, type ChannelAnswer, type DraftStream } from './adapter.ts'
import { createThrottle } from './drafts.ts'
import { decodeEntities, renderDraft, renderFinal, renderImgGenPhase, type PartMarkup } from './rendering.ts'

const DRAFT_THROTTLE_MS = 200
/**
 * The page gets a thought as open sign, label, separator, text, close sign. A thought "Hm" that is
 * still growing has an empty label, so its separator follows the open sign directly.
 */
const [THINK_OPEN, THINK_SEP, THINK_CLOSE] = ['\u0001', '\u0002', '\u0003']
const [EM_OPEN, EM_CLOSE] = ['\u0005', '\u0006']

const send = sendToChannel.bind(undefined, 'local-web')

const markup: PartMarkup = {
  // Without a label it is open, and grows.
  reasoning: (text, label = '') => `${THINK_OPEN}${label}${THINK_SEP}${text}${THINK_CLOSE}`,
  text: (markdown) => markdown,
  presetName: (name) => `**${name}**`,
  prompt: (text) => `${EM_OPEN}${text}${EM_CLOSE}`,
  marker: (line) => line,
}

export function createLocalWebAdapter(): ChannelAdapter {
  // The id is handed on only from a success and only if it is a number. Otherwise `sent` gets the
  // answer without one.
  const sentWithId = (answer: ChannelAnswer) => {
    const messageId = answer.success ? answer.messageId : undefined
    return sent(answer, typeof messageId === 'number' ? { messageId } : undefined)
  }
  return {
    kind: 'local-web',
    reply: async (text) => sent(await send('reply', { text })),
    photo: async (base64, caption) => sent(await send('photo', { base64, caption })),
    video: async (base64, caption, filename) => sent(await send('video', { base64, caption, filename })),
    voice: async (base64, mime) => sent(await send('voice', { base64, mime })),
    document: async (base64, filename, caption) => sent(await send('document', { base64, filename, caption })),
    keyboard: async (text, buttons) => sentWithId(await send('keyboard', { text, buttons })),
    post: async (text) => sentWithId(await send('post', { text })),
    editKeyboardMessage: async ({ messageId }, text) =>
      sent(await send('editMessage', { text, message_id: messageId })),
    startTypingHeartbeat() {
      // Nobody waits for this, so a failed send has to end here, or it would become an unhandled
      // rejection.
      const show = (action: 'typing' | 'stop') => void send('typing', { action }).catch(() => {})
      show('typing')
      return () => show('stop')
    },
    createDraftStream,
    replayHistory: async (messages) => sent(await send('history', { messages })),
    // Goes out under the same name as `replayHistory`; only `is_earlier` tells the page the two
    // apart.
    recallHistory: async (messages) => sent(await send('history', { messages, is_earlier: true })),
    formatMarkdown: (markdown) => markdown,
    formatRichSnippet: snippetToPlainText,
    formatDraft: (parts) => renderDraft(parts, markup),
    formatFinal: (parts) => renderFinal(parts, markup),
    formatImgGenPhase: (phase) => renderImgGenPhase(phase, { emphasize: markup.presetName, escape: (text) => text }),
    formatItalic: (text) => text,
    escapeInline: (text) => text,
  }
}

function createDraftStream(): DraftStream {
  // `pending` is what a scheduled update would still send, `last` the newest text there was.
  // `cancel` empties only the first, so a `finalize` without a text of its own can still send the
  // second.
  let [last, pending] = ['', '']
  /** One that arrives after the settled message would begin a new one. */
  let lastUpdate: Promise<unknown> | undefined
  // Reads `pending` when it runs, not when it was scheduled, so it sends the newest text.
  const throttle = createThrottle(DRAFT_THROTTLE_MS, () => {
    if (pending) lastUpdate = send('update', { text: pending }).catch(() => {})
  })
  return {
    update(text) {
      last = pending = text
      throttle.schedule()
    },
    cancel() {
      throttle.clear()
      pending = ''
    },
    async finalize(final) {
      // The order matters: first no further update may start, then the one under way has to
      // arrive, and only then the settled message goes. An empty `final` falls back to the last
      // draft, and if that is empty too, nothing is sent.
      throttle.clear()
      const text = final || last
      await lastUpdate
      if (text) await send('reply', { text })
    },
  }
}

function snippetToPlainText(snippet: string): string {
  // Tags go before entities are decoded, since a decoded `&lt;b&gt;` would look like a tag and
  // vanish. `&lt;b&gt;<br>x` becomes `<b>`, a new line and `x`.
  return decodeEntities(snippet.replace(/<br\s*\/?>/gi, '\n').replace(/<[^>]+>/g, ''))
}
