/** Slack: an answer is one message that is edited in place until it is complete. */
import {
  sendToChannel,
  sent,
  type ChannelAdapter,
  type ChannelAnswer,
  type DraftStream,
  type InboundMeta,
} from './adapter.ts'
import { createSpinner, createThrottle, DRAFT_THROTTLE_MS } from './drafts.ts'
import { cut } from './markdown.ts'
import { renderDraft, renderFinal, renderImgGenPhase, type PartMarkup } from './rendering.ts'
import { htmlSnippetToSlackMrkdwn, markdownToSlackMrkdwn, quoteLines } from './slackMarkdown.ts'

/** What Slack takes of a message with buttons. */
const ROW = 5
const MOST_ROWS = 49
const LABEL = 75
const ACTION_ID = 255
const VALUE = 2000

const send = sendToChannel.bind(undefined, 'slack')
const italic = (text: string) => `_${text}_`

const markup: PartMarkup = {
  reasoning: (text, label) =>
    label === undefined
      ? text
          .split('\n')
          .map((line) => (line ? `> 💭 ${line}` : '>'))
          .join('\n')
      : quoteLines(`💭 _${label}_\n\n${text}`),
  text: markdownToSlackMrkdwn,
  presetName: italic,
  prompt: italic,
  marker: (line) => line,
}

/** The message that shows a draft, for the page that comes after this one: an answer that goes on there goes on in it. */
const DRAFT_KEY = 'slack.draft'
interface Handle {
  ts: string
  channel: string
}

export function createSlackAdapter(): ChannelAdapter {
  let left = JSON.parse(sessionStorage.getItem(DRAFT_KEY) ?? 'null') as { question: string; handle: Handle } | null
  const place = (meta?: InboundMeta) => ({ channel: meta?.channel, thread_ts: meta?.threadTs })
  return {
    kind: 'slack',
    reply: async (text, meta) => withHandle(await send('reply', { text, ...place(meta) })),
    photo: async (photo, caption, meta) => sent(await send('photo', { photo, caption, channel: meta?.channel })),
    video: async (video, caption, filename, meta) =>
      sent(await send('video', { video, caption, filename, channel: meta?.channel })),
    voice: async (audio, mime, meta) => sent(await send('voice', { audio, mime, channel: meta?.channel })),
    document: async (document, filename, caption, meta) =>
      sent(await send('document', { document, filename, caption, channel: meta?.channel })),
    async keyboard(text, rows, meta) {
      const elements = rows.map((row) =>
        row.map(({ text: label, callbackData }) => ({
          type: 'button',
          text: { type: 'plain_text', text: cut(label, LABEL) },
          action_id: cut(callbackData, ACTION_ID),
          value: cut(callbackData, VALUE),
        })),
      )
      const actions = (rows.length > MOST_ROWS ? [elements.flat()] : elements).flatMap((row) =>
        Array.from({ length: Math.ceil(row.length / ROW) }, (_, run) => ({
          type: 'actions',
          elements: row.slice(run * ROW, (run + 1) * ROW),
        })),
      )
      return withHandle(
        await send('keyboard', { text, blocks: [section(text), ...actions.slice(0, MOST_ROWS)], ...place(meta) }),
      )
    },
    post: async (text, meta) => withHandle(await send('post', { text, ...place(meta) })),
    async editKeyboardMessage({ channel, ts }, text) {
      if (!channel || !ts) return { success: false, error: 'no message ref' }
      return sent(await send('update', { channel, ts, text, blocks: [section(text)] }))
    },
    /** Eyes on the message that is being answered. */
    startTypingHeartbeat(_action, meta) {
      if (!meta?.channel || !meta.ts) return () => {}
      const { channel, ts } = meta
      const react = (action: 'add' | 'remove') =>
        void send('typing', { channel, ts, name: 'eyes', action }).catch(() => {})
      let isOn = true
      react('add')
      return () => {
        if (isOn) react('remove')
        isOn = false
      }
    },
    createDraftStream(meta) {
      const handle = left && left.question === meta?.ts ? left.handle : undefined
      if (handle) left = null
      return createDraftStream(meta, handle)
    },
    formatMarkdown: markdownToSlackMrkdwn,
    formatRichSnippet: htmlSnippetToSlackMrkdwn,
    formatDraft: (parts) => renderDraft(parts, markup),
    formatFinal: (parts) => renderFinal(parts, markup),
    formatImgGenPhase: (phase) => renderImgGenPhase(phase, { emphasize: italic, escape: (text) => text }),
    formatItalic: italic,
    escapeInline: (text) => text.replace(/[<>]/g, ''),
  }
}

function section(text: string) {
  return { type: 'section', text: { type: 'mrkdwn', text } }
}

function withHandle(answer: ChannelAnswer) {
  const { ts, channel } = answer.success ? answer : {}
  return sent(answer, ts && channel ? { ts, channel } : undefined)
}

function createDraftStream(meta?: InboundMeta, handle?: Handle): DraftStream {
  const channel = meta?.channel
  const spinner = createSpinner()
  let [text, accepted, isStopped] = ['', '', false]
  let firstPost: Promise<void> | undefined

  /** Everybody who comes before its answer waits for the same one: a second would stay beside the one that is edited. */
  async function post(first: string): Promise<void> {
    const { ref } = withHandle(await send('reply', { text: first, channel, draft: true }))
    if (!ref?.ts || !ref.channel) return
    handle = { ts: ref.ts, channel: ref.channel }
    accepted = first
    if (meta?.ts) sessionStorage.setItem(DRAFT_KEY, JSON.stringify({ question: meta.ts, handle }))
  }

  async function show(shown: string): Promise<void> {
    if (isStopped) return
    if (!handle) return void (await (firstPost ??= post(shown).catch(() => {})))
    const answer = await send('update', { ...handle, text: shown }).catch(() => undefined)
    if (answer?.success) accepted = shown
  }
  const throttle = createThrottle(DRAFT_THROTTLE_MS, () => {
    if (text && text !== accepted) void show(text)
  })

  function cancel() {
    isStopped = true
    throttle.clear()
  }

  return {
    update(next) {
      if (isStopped || next === text) return
      text = next
      if (!accepted && text) return void show(text)
      // The text itself carries the sign, so the caller's next call, with the same words, moves it on.
      text = `${next} ${spinner()}`
      throttle.schedule()
    },
    cancel,
    async finalize(final) {
      cancel()
      if (!final) return
      await firstPost
      sessionStorage.removeItem(DRAFT_KEY)
      // What doesn't fit into one message follows in others, once the service knows that this is the end.
      const edit = handle && { ...handle, text: final, final: true }
      const edited = edit && (await send('update', edit).catch(() => undefined))
      if (edited?.success) return
      // An answer that can't take the place of its draft comes as a message of its own.
      const answer = await send('reply', { text: final, channel }).catch(
        (error) => ({ success: false, error }) as const,
      )
      if (!answer.success) console.error('slackAdapter: draft finalize failed:', answer.error)
    },
  }
}
