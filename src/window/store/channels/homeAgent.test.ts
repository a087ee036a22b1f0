/*
 * Drives the Home Agent store from end to end: messages come in through faked polls, turns run on
 * a faked chat engine, and what a phone would read is compared as text. The tests build on `open`,
 * which prepares storage, opens a window with canned host answers and returns helpers that share
 * its queue of incoming messages and its record of sent ones. Time is faked, so nothing that waits
 * for a timer happens until a test moves the clock. Reloads and restarts are played by a second
 * `open` that gets what the first window left in localStorage or sessionStorage.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TRADE_SHOW_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import type { ConversationHydratedThread } from '../../../common/types/chat.ts'
import type { ChannelKind, ChannelPrefsFlags, HomeAgentInboundMessage } from '../../../common/types/homeAgent.ts'
import type { MediaItem } from '../../../common/types/media.ts'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import { heldAnswerJournal, type HeldAnswerNote } from '../../lib/channels/heldAnswers.ts'
import { openDialogs } from '../../lib/page/openDialogs.ts'
import { answerChunks, fakeChatEngine } from '../../testing/chatEngine.ts'
import { kernelSnapshot, type Answers } from '../../testing/hostApi.ts'
import { chatPreset, comfyPreset } from '../../testing/presets.ts'
import { service } from '../../testing/services.ts'
import { pretend, standIn } from '../../testing/standIns.ts'
import '../../testing/partTexts.ts'
import { showQueueEvent } from '../chat/queueActivities.ts'
import { openChatWindow } from '../chat/testing.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { useConfirmations } from '../confirmations.ts'
import { useErrors } from '../errors.ts'
import { useI18N } from '../i18n.ts'
import { usePresets } from '../presets.ts'
import { usePromptStore } from '../prompt.ts'
import { useDraft } from '../prompt/draft.ts'
import { useAudioRecorder } from '../speech/audioRecorder.ts'
import { useSpeechIO } from '../speech/speechIO.ts'
import { toast } from '../toast.ts'
import { trackModelDownload, type DownloadTexts } from './downloadMessages.ts'
import { useHomeAgent } from './homeAgent.ts'

// What the list leaves out stays real, so promises still settle by themselves while intervals and
// `Date` stand still. Some tests break things on purpose, and the silenced console keeps their
// noise out of the output.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  for (const level of ['warn', 'error', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

/**
 * The running service. Tests that need another state spread it and replace `status`, then emit it
 * unchanged to say that the service is back.
 */
const own = service('home-agent-backend')

/** A window with a Telegram bot that was set up before, unless told otherwise. */
async function open({
  configs = { telegram: { token: 'T', chatId: '7' } } as Partial<Record<ChannelKind, Record<string, string>>>,
  flags = { verified: true, enabled: true } as ChannelPrefsFlags,
  services = [service('llamacpp-backend'), own] as ApiServiceInformation[],
  /** Of an earlier window. */
  kept = '{}',
  /** An answer that the service had taken. */
  hasLost = false,
  /** Agents that never got what was said to them. */
  lostAnswers = [] as HeldAnswerNote[],
  /** What the page before this one has left. */
  session = {} as Record<string, string>,
  isForVisitors = false,
  /** It was answering there. */
  interrupted = undefined as ConversationHydratedThread | undefined,
  answers = {} as Answers,
} = {}) {
  // The window opens on real time, since nobody would advance a faked clock while `openChatWindow`
  // is awaited. The fakes return below, before `useHomeAgent` is called, so that timers it sets
  // from then on obey `wait`.
  vi.useRealTimers()
  // The batch that the next poll takes. The poll empties it with `splice(0)`, so a message is
  // handed over once, as a real service would do.
  let waiting: HomeAgentInboundMessage[] = []
  const said: string[] = []
  const window = await openChatWindow({
    // Storage has to be filled before the stores exist, because they are to find there what an
    // earlier window or page has left.
    before() {
      if (isForVisitors) globalThis.__ZMBX_SHARED_USE__ = { ...TRADE_SHOW_OPTIONS }
      localStorage.setItem('homeAgent', kept)
      heldAnswerJournal.save(lostAnswers)
      for (const [name, value] of Object.entries(session)) sessionStorage.setItem(name, value)
      // The note that a page leaves about the answer it was busy with. It is written after
      // `session`, so with `interrupted` it replaces a note of that name which was copied from the
      // page before.
      const answering = { kind: 'telegram', meta: { chatId: '7' }, key: interrupted?.id, before: '' }
      if (interrupted) sessionStorage.setItem('homeAgent.answering', JSON.stringify(answering))
    },
    services,
    presets: [chatPreset('Assistant'), chatPreset('Home Agent'), comfyPreset('Fast')],
    answers: {
      'conversations:bootstrap': () =>
        interrupted ? { status: 'ok', lastMainKey: null, threads: [interrupted] } : { status: 'empty' },
      'channel:loadConfig': (kind) => configs[kind] ?? null,
      'channel:loadPrefs': (kind) => (configs[kind] ? flags : null),
      'channel:savePrefs': () => ({ success: true }),
      'channel:saveConfig': () => ({ success: true }),
      'channel:clearConfig': () => undefined,
      'channel:inject': () => ({ status: 'ok', ...(hasLost && { hasLost }) }),
      'channel:poll': () => waiting.splice(0),
      'channel:send'(_kind, action, { text, ...payload }) {
        // Typing signs are left out, as they would make the lists depend on timing. A call without
        // a text is recorded by the rest of its payload as JSON: a history becomes `history:
        // {"messages":…}`. The length of the list serves as message id, so a later edit has
        // something to refer to.
        if (action !== 'typing') said.push(`${action}: ${text ?? JSON.stringify(payload)}`)
        return { success: true, messageId: said.length }
      },
    },
  })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  const engine = fakeChatEngine(window.host)
  // The answers of the test come after those above and after the chat engine is set up, and before
  // the store is asked for. Anything the window fetches while it opens still gets the answers
  // given above.
  window.host.answer(answers)
  const homeAgent = useHomeAgent()
  await flushPromises()
  // Moving the clock fires the timers; the flush afterwards lets promise chains finish that those
  // timers began. Without it an expectation could run between a poll and its effect.
  const wait = async (time: number) => {
    await vi.advanceTimersByTimeAsync(time)
    await flushPromises()
  }
  return {
    ...window,
    homeAgent,
    engine,
    said,
    wait,
    /** Somebody writes on the phone, and the next poll collects it. */
    async hear(...messages: (string | Partial<HomeAgentInboundMessage>)[]) {
      // Replaces the batch rather than adding to it, so a batch that no poll has collected would
      // be lost. The default chat id stands before the spread, which lets a message name another
      // sender, as the test with Anna and Ben does.
      waiting = messages.map((message) => ({
        chat_id: '7',
        ...(typeof message === 'string' ? { text: message } : message),
      }))
      await wait(2000)
    },
    /** The turn that runs says this, and ends. */
    async answer(...texts: string[]) {
      // Needs a turn that is already running in the active remote thread; with none, `turnIdOf`
      // has nothing to give. The short wait at the end lets the reply go out and the next message
      // in line begin its turn.
      const key = homeAgent.activeRemoteConversationKey!
      engine.say(key, ...answerChunks(engine.turnIdOf(key)!, ...texts))
      engine.end(key)
      await wait(10)
    },
    // Reads the calls anew each time, so a test can compare their number before and after a step.
    injected: () => window.host.callsOf('channel:inject'),
  }
}

// The basic path: credentials are injected with the command menu, the message opens a thread of
// kind `homeAgent`, and that thread becomes the active one in the window.
test('a message becomes a turn of the Home Agent, and its answer streams back', async () => {
  const { hear, engine, said, answer, homeAgent, conversations, injected } = await open()
  const menu = expect.stringContaining('{"command":"new","description":"start a new chat"}') as string
  expect(injected()).toEqual([['telegram', { kind: 'telegram', token: 'T', chatId: '7', menu }]])
  await hear('Is the oven off?', 'And the light?')
  const key = homeAgent.activeRemoteConversationKey!
  // Two messages were heard, yet there is one request: a thread runs one turn at a time, and the
  // second message is asked after the first answer has ended.
  expect([conversations.activeKey, conversations.getThreadKind(key), engine.requests.length]).toEqual([
    key,
    'homeAgent',
    1,
  ])
  await answer('It is ', '**off**.')
  // The second one waited in line.
  expect(engine.requests.map(({ messages }) => messages.at(-1)?.parts.at(-1))).toMatchObject([
    { text: 'Is the oven off?' },
    { text: 'And the light?' },
  ])
  await answer('On.')
  // The two pieces 'It is ' and '**off**.' arrive as one reply, with the Markdown turned into the
  // HTML that Telegram gets. The filter drops the interim updates, whose number depends on timing.
  expect(said.filter((line) => line.startsWith('reply'))).toEqual(['reply: It is <b>off</b>.', 'reply: On.'])
})

test('a thread is called by its date as the language writes it that was chosen, whatever the system speaks', async () => {
  const { homeAgent } = await open()
  useI18N().langName = 'de'
  // Months count from 0, so this is 3 January 2027, which German writes as 3.1.27. The language is
  // set first because the title is made when the thread is created.
  vi.setSystemTime(new Date(2027, 0, 3, 15, 54))
  homeAgent.createNewRemoteConversation()
  expect(homeAgent.listRemoteConversations()[0]!.title).toBe('Home Agent - 3.1.27, 15:54')
})

test('who asks while another is answered waits for his turn, from whichever channel, and reads his own answer', async () => {
  const { host, engine, wait, homeAgent } = await open({
    configs: {
      telegram: { token: 'T', chatId: '7' },
      slack: { botToken: 'B', appToken: 'A', userId: 'U' },
      'local-web': { password: 'P' },
    },
  })
  const kinds = ['telegram', 'slack', 'local-web'] as const
  const said: string[] = []
  const waiting = new Map(
    kinds.map((kind) => [kind, [1, 2, 3].map((count) => ({ chat_id: '7', text: `${kind} ${count}` }))]),
  )
  // Each channel has a queue of its own here, in place of the single one that `hear` fills. The
  // record names the channel beside the text, so an answer that goes to the wrong phone shows up
  // as a wrong pair.
  host.answer({
    'channel:poll': (kind) => waiting.get(kind as 'slack')?.splice(0) ?? [],
    'channel:send'(kind, action, { text }) {
      if (action === 'reply') said.push(`${kind} reads ${text}`)
      return { success: true }
    },
  })
  // At the computer somebody asks there, too.
  const key = homeAgent.ensureActiveRemoteConversation()
  // Isn't awaited, because it would settle only once its turn has ended, and the loop below is
  // what ends it.
  void useOpenAiCompatibleChat().generate('desk', { conversationKey: key })
  await wait(2000)
  // Ten rounds: one question from the desk and three from each of three channels. Each round
  // answers whatever was asked last by repeating its words, then gives the next in line a second
  // to start.
  for (let count = 0; count < 10; count++) {
    const text = engine.requests.at(-1)!.messages.at(-1)!.parts.at(-1) as { text: string }
    engine.say(key, ...answerChunks(engine.turnIdOf(key)!, `Yes, ${text.text}`))
    engine.end(key)
    await wait(1000)
  }
  // Both sides are sorted, since the order among the channels isn't part of the promise. The nine
  // entries also say that the answer to 'desk' reaches no channel, as a tenth line would make the
  // lists differ.
  expect(said.toSorted()).toEqual(
    kinds.flatMap((kind) => [1, 2, 3].map((count) => `${kind} reads Yes, ${kind} ${count}`)).toSorted(),
  )
})

test('who gives up at home takes back his own question, not that of another phone', async () => {
  const { hear, engine, said, answer } = await open()
  // Two people share one channel and differ only by chat id. Anna's question gets the turn, Ben's
  // waits behind it.
  await hear({ text: 'Is the oven off?', chat_id: 'Anna' }, { text: 'When does it rain?', chat_id: 'Ben' })
  await hear({ text: '/cancel', chat_id: 'Ben' })
  await answer('It is.')
  // Ben hears at once that his was stopped, and Anna's answer still arrives. One request in the
  // engine proves that Ben's question was taken out of the line before it was asked.
  expect([said, engine.requests.length]).toEqual([['post: The answer was stopped.', 'reply: It is.'], 1])
})

test('whoever waits at the phone for the turn of another is told so', async () => {
  const { hear, said, wait, answer, homeAgent } = await open()
  await hear('Is the oven off?')
  const conversationKey = homeAgent.activeRemoteConversationKey!
  const turn = { kind: 'text', runKey: 'r', work: 'chat', conversationKey, queueDepth: 1 } as const
  // Plays the event by which the queue tells that this turn stands behind an agent's turn.
  // Position 1 becomes '1st' in the note that the phone reads.
  showQueueEvent({ ...turn, action: 'enqueued', position: 1, holder: 'agent' })
  await wait(12_000)
  expect(said).toEqual(['post: ⏳ Queued (1st), waiting for an agent turn to finish'])
  showQueueEvent({ ...turn, action: 'started' })
  // A whole minute passes after the turn has started. The count at the end shows that the note
  // about waiting came once and wasn't repeated in that time.
  await wait(60_000)
  await answer('It is.')
  expect(said.slice(1)).toContain('reply: It is.')
  expect(said.filter((line) => line.includes('⏳'))).toHaveLength(1)
})

// Four ways of being busy at the computer. Each row gives a function that switches its state on
// and off again, so the same test can check both the protection and its end.
test.each([
  ['writes', (isOn: boolean) => (useDraft().text = isOn ? 'Dear all,' : '')],
  ['speaks', (isOn: boolean) => (useSpeechIO().isRecording = isOn)],
  ['fills in a dialog', (isOn: boolean) => (openDialogs.value = isOn ? 1 : 0)],
  ['waits for his words', (isOn: boolean) => (useAudioRecorder().isTranscribing = isOn)],
])(
  'whoever %s at the computer keeps the window and their preset, and the phone is answered all the same',
  async (_, work) => {
    const { hear, answer, said, conversations, engine, homeAgent } = await open()
    // Thread, mode and preset are noted before the work begins. They must be the same after a
    // question, its answer and `/history`, as a jump would pull the window away from whoever sits
    // there.
    const before = [conversations.activeKey, usePromptStore().currentMode, usePresets().activePresetName]
    work(true)
    await hear('Is the oven off?')
    await answer('It is.')
    await hear('/history')
    expect([conversations.activeKey, usePromptStore().currentMode, usePresets().activePresetName]).toEqual(before)
    // The request names the remote thread although the window shows another: the turn goes by the
    // thread it belongs to, not by the one that is open.
    expect(engine.requests).toMatchObject([
      { conversationKey: homeAgent.activeRemoteConversationKey, homeAgentDiagnostics: true },
    ])
    expect(said).toContain('reply: It is.')
    // Once nobody is busy, the next message may bring the window to the remote thread again. This
    // tells the protection apart from a window that never follows.
    work(false)
    await hear('And the light?')
    expect(conversations.activeKey).toBe(homeAgent.activeRemoteConversationKey)
  },
)

test('nothing is asked while a channel is off, and what was said meanwhile does not run later', async () => {
  const { hear, engine, homeAgent, host, wait } = await open({ flags: { verified: true, enabled: false } })
  // Ten seconds would hold several polls. A channel that is off isn't even asked, so its messages
  // stay with the service until it is on again.
  await wait(10_000)
  expect(host.callsOf('channel:poll')).toEqual([])
  const before = Date.now()
  homeAgent.setChannelEnabled('telegram', true)
  // Both come with the first poll after the channel was switched on. The one sent a second before
  // that moment is dropped, the one sent a second after it is asked. Otherwise an old command
  // would run long after it was meant.
  await hear({ text: 'delete it all', sent_at: before - 1000 }, { text: 'Hello', sent_at: before + 1000 })
  expect(engine.requests).toHaveLength(1)
  expect(engine.requests[0]!.messages.at(-1)?.parts).toMatchObject([{ text: 'Hello' }])
})

test('what a poll brings after the channel was switched off is dropped', async () => {
  const { engine, homeAgent, host, wait } = await open()
  // The poll is held open so that the switch falls between its question and its answer, a gap that
  // a ready answer would never show.
  const poll = Promise.withResolvers<HomeAgentInboundMessage[]>()
  host.answer({ 'channel:poll': () => poll.promise })
  await wait(2000)
  homeAgent.setMasterEnabled(false)
  poll.resolve([{ chat_id: '7', text: 'Hello' }])
  await wait(10)
  homeAgent.setMasterEnabled(true)
  // From here on polls bring nothing, so a request could come only from the message that arrived
  // while everything was off. Switching on again must not revive it.
  host.answer({ 'channel:poll': () => [] })
  await wait(5000)
  expect(engine.requests).toEqual([])
})

test('a token that was withdrawn since its test is told once, and shows until it works', async () => {
  const { host, wait, homeAgent } = await open()
  // This code isn't one of the two that mean a refused token, so the text comes from `explain`,
  // which puts the 9 from `values` into it. `isRefused` matters: an error without it counts as no
  // news, and the check would change nothing.
  const refused = {
    error: 'Refused',
    coded: { code: 'channel/bad-token', values: { length: 9 } },
    isRefused: true,
  } as const
  host.answer({ 'channel:detectIdentity': () => refused })
  const tell = vi.spyOn(toast, 'error')
  // Checks come every 15 seconds, so 31 seconds hold two of them. Both find the same problem, but
  // the toast appears only when the text differs from the one already shown.
  await wait(31_000)
  const told = expect.stringContaining('BotFather. (token length: 9)') as string
  expect([tell.mock.calls, homeAgent.problems]).toEqual([[[told]], { telegram: told }])
  // An identity without `trouble` removes the entry, so the same problem would be announced again
  // if it came back.
  host.answer({ 'channel:detectIdentity': () => ({ identity: '7' }) })
  await wait(15_000)
  expect(homeAgent.problems).toEqual({})
  host.answer({ 'channel:detectIdentity': () => ({ identity: '7', trouble: 'shared' }) })
  await wait(15_000)
  expect(homeAgent.problems).toEqual({ telegram: expect.stringContaining('same Telegram bot') })
})

test('what the service could not read is told in the window’s words, and takes nothing else with it', async () => {
  const { hear, said } = await open()
  const coded = { code: 'channel/file-too-large', values: { size: '20 MB' } } as const
  const told = 'post: That file is too large: I can read up to 20 MB.'
  // The `coded` part wins over the plain text: its size of 20 MB is put into the window's own
  // sentence, and 'In English' is never shown.
  await hear({ text: 'What is it?', refused: 'In English', coded })
  expect(said).toEqual([told])
  // The same refusal, now beside a picture that did arrive. The picture is still looked at and
  // gets its own reply, here that the model can't see.
  await hear({ refused: 'In English', coded, images: [{ mime: 'image/png', data_base64: 'AAAA' }] })
  expect(said.slice(1)).toEqual([told, expect.stringContaining('does not support images')])
})

test('one message that fails takes no other with it', async () => {
  const { hear, said, host } = await open()
  host.answer({
    'channel:send'(_kind, action, { text }) {
      // Makes just the reply to `/new` fail, by its words. The answer to `/cancel` from the same
      // batch has to come nevertheless, and the failure is kept as a silent error instead of
      // interrupting anybody.
      if (String(text).includes('started') || String(text).includes('Started')) throw new Error('No line')
      said.push(`${action}: ${String(text)}`)
      return { success: true }
    },
  })
  await hear('/new', '/cancel')
  expect(said).toEqual(['reply: Nothing to cancel.'])
  expect(useErrors().recentErrors[0]).toMatchObject({ surface: 'silent' })
})

test('when the application ends, the half answer stays and whoever waits hears so, after a sudden end once it is back', async () => {
  const { hear, said, engine, wait, homeAgent } = await open()
  await hear('Is the oven off?', 'And the light?')
  const key = homeAgent.activeRemoteConversationKey!
  // The first four chunks carry the text without the end of the turn, which leaves an answer that
  // is still being written.
  engine.say(key, ...answerChunks('turn1', 'It is').slice(0, 4))
  await wait(600)
  // Copied before the goodbye, this is what a crash at this moment would leave behind. The second
  // half of the test starts from it.
  const atSuddenEnd = localStorage.getItem('homeAgent')!
  // The goodbye and the clock have to run side by side. Awaited alone, a goodbye that waits for a
  // timer would never settle, as only `wait` moves the time.
  await Promise.all([homeAgent.sayGoodbye(), wait(100)])
  const stopped = 'post: ⏹ Stopped — Zembrix closed.'
  expect(said.slice(-2)).toEqual(['reply: It is', stopped])
  engine.end(key)
  await wait(5000)
  // The turn has ended, but the question that stood in line isn't asked any more: there is still
  // one request, and the notice stays the last word.
  expect([said.at(-1), engine.requests.length]).toEqual([stopped, 1])

  const next = await open({ kept: atSuddenEnd })
  await next.wait(9000)
  // Two questions from this chat were open at the sudden end, and the phone gets a single notice
  // for them.
  expect(next.said).toEqual([stopped])
})

test('whoever waits while the network is away hears after the next start that the application was closed', async () => {
  const { hear, host, homeAgent, wait } = await open()
  await hear('Is the oven off?')
  // From here on the goodbye can't be delivered. It must therefore remain in localStorage, from
  // which the next window gets it.
  host.answer({ 'channel:send': () => ({ success: false, error: 'No connection' }) })
  await Promise.all([homeAgent.sayGoodbye(), wait(100)])
  await wait(5000)

  const next = await open({ kept: localStorage.getItem('homeAgent')! })
  await next.wait(9000)
  expect(next.said).toEqual(['post: ⏹ Stopped — Zembrix closed.'])

  // The service had taken the answer, and waited for its connection when it ended.
  const last = await open({ hasLost: true })
  // This window has no note of its own, as `kept` is '{}' by default. The `hasLost` in the answer
  // to `channel:inject` is enough to make it tell the phone.
  await last.wait(9000)
  expect(last.said).toEqual(next.said)
  // With the list empty again, a further start would not repeat the notice.
  expect(localStorage.getItem('homeAgent')).toContain('"unanswered":[]')
})

test('a close that may be refused ends no message, a reload does', async () => {
  await open()
  const shown: string[] = []
  // The smallest queue that `trackModelDownload` accepts: one running download and a watcher that
  // never reports. Since it is running and not queued, 'Starting' is shown at once. Any later text
  // must come from the closing of the page.
  const queue = { downloads: [{ id: 'd', status: 'running' }], watchDownload: () => () => {} }
  const texts = { starting: 'Starting' } as DownloadTexts
  trackModelDownload(queue as never, 'd', { edit: (text) => shown.push(text) }, texts)
  const close = new Event('beforeunload', { cancelable: true })
  // Done before the event is sent, so that listeners find it already prevented, as when the page
  // has asked to stay. The message must then stay open, because the download goes on.
  close.preventDefault()
  window.dispatchEvent(close)
  expect(shown).toEqual(['Starting'])
  // Nothing prevents this one, so the page really goes and the open message gets its last line.
  window.dispatchEvent(new Event('beforeunload'))
  expect(shown).toEqual(['Starting', '⏹ Stopped — Zembrix closed.'])
})

test('whoever waits hears of a sudden end also when the service comes after the window', async () => {
  const { host, said, wait } = await open({
    kept: JSON.stringify({ unanswered: [{ kind: 'telegram', meta: { chatId: '7' } }] }),
    services: [service('llamacpp-backend'), { ...own, status: 'starting' }],
  })
  // The window was opened while the service was still starting, so the kept notice could not be
  // sent then. This event is the first sign that it can be.
  host.emit({ type: 'service', info: own })
  await wait(5000)
  expect(said).toEqual(['post: ⏹ Stopped — Zembrix closed.'])
})

test('what was lost is told once the channel can take it, however long that takes', async () => {
  const { host, said, wait } = await open({
    kept: JSON.stringify({ unanswered: [{ kind: 'telegram', meta: { chatId: '7' } }] }),
    lostAnswers: [{ channel: 'telegram', title: 'Garden' }],
    services: [service('llamacpp-backend'), { ...own, status: 'starting' }],
  })
  let isRunning = false
  // Injecting takes five seconds of faked time, and sending is refused until `isRunning`. A
  // refused text isn't recorded, so `said` holds what the channel has really taken.
  host.answer({
    'channel:inject': () => new Promise((resolve) => setTimeout(() => resolve({ status: 'ok' }), 5000)),
    'channel:send'(_kind, _action, { text }) {
      if (!isRunning) return { success: false, error: 'Telegram is not connected to anybody yet' }
      said.push(String(text))
      return { success: true }
    },
  })
  host.emit({ type: 'service', info: own })
  // Half a second before the injection ends. Nothing may count as told yet.
  await wait(4500)
  expect(said).toEqual([])
  isRunning = true
  await wait(10_000)
  // Neither notice was used up by the wait. The answer that an agent's thread had lost is told
  // first, then that the application was closed.
  expect(said).toEqual([expect.stringContaining('Garden'), '⏹ Stopped — Zembrix closed.'])
})

test('a service that is away for a moment takes no message with it', async () => {
  const { hear, host, wait, engine, answer } = await open()
  await hear('Is the oven off?', 'And the light?')
  // The service fails while one question is being answered and another waits in line. The answer
  // ends in the meantime, and the second question has to survive until the service is back. Both
  // lists must be equally long, so neither question is asked twice.
  host.emit({ type: 'service', info: { ...own, status: 'failed' } })
  await answer('It is.')
  host.emit({ type: 'service', info: own })
  await wait(3000)
  expect(engine.requests.map(({ messages }) => messages.at(-1)?.parts.at(-1))).toMatchObject([
    { text: 'Is the oven off?' },
    { text: 'And the light?' },
  ])
})

test('who sends more than can wait hears once what was left out', async () => {
  const { hear, said, wait } = await open()
  await hear('first')
  // 'first' holds the turn, so these 21 and 'last' make 22 that wait. Two are left out, which
  // means 20 places, and it is the oldest that go: <0> and <1>.
  await hear(...Array.from({ length: 21 }, (_, at) => `<${at}>`))
  await hear('last')
  await wait(5000)
  // One notice covers both losses although they came from different batches. The angle brackets
  // arrive escaped, since the texts are sent as HTML and would otherwise be read as tags.
  expect(said).toEqual([
    'post: ⚠️ Too many messages at once. I left out 2 of them. Please send them again:\n• &lt;0&gt;\n• &lt;1&gt;',
  ])
})

test('while visitors use the computer, nothing of what the phone says gets there, and the phone hears why', async () => {
  const { hear, said, engine, conversations } = await open()
  // Switched on while the window is open. The guard therefore has to look at the current value
  // with each message, not just at the start.
  globalThis.__ZMBX_SHARED_USE__ = { ...TRADE_SHOW_OPTIONS }
  const before = [conversations.activeKey, Object.keys(conversations.conversationList)]
  await hear('The PIN is 4711', '/history')
  // Neither the open thread nor the set of threads has changed, so the visitors see no trace of
  // it. Two messages bring one explanation.
  expect([conversations.activeKey, Object.keys(conversations.conversationList)]).toEqual(before)
  expect([engine.requests, said]).toEqual([[], [expect.stringContaining('Visitors are using this computer')]])
  // Nor what still waited when the page was loaded for them.
  const waiting = JSON.stringify([{ chat_id: '7', text: 'The PIN is 4711' }])
  // A message left over by the page before, under the key of its channel. It was written before
  // the visitors came, and must not be asked in their window either.
  const session = { 'homeAgent.waiting.telegram': waiting }
  const next = await open({ kept: localStorage.getItem('homeAgent')!, session, isForVisitors: true })
  await next.wait(4000)
  expect(next.engine.requests).toEqual([])
})

// An answer that has reached its length limit gets one closing sentence: the dot in the pattern
// matches no line break, so a further line would fail it. One that has filled the thread also gets
// the command for a new chat, as going on in the same thread wouldn't help.
test.each([
  ['', 'length', /The answer stops here.*\.$/],
  ['/chat ', 'length', /The answer stops here.*\.$/],
  ['', 'context', /The answer stops here.*\n<code>\/new<\/code> — start a new chat$/],
] as const)('after “%s” an answer that was cut by its %s says so', async (command, cutOff, note) => {
  const { hear, said, engine, wait, homeAgent } = await open()
  await hear(`${command}Tell me a story`)
  const key = homeAgent.activeRemoteConversationKey!
  const messageMetadata = { cutOff }
  // The regular last chunk is replaced by a `finish` that carries the reason. The note is read
  // from this metadata and follows the text as a message of its own.
  engine.say(key, ...answerChunks('turn1', 'Once upon').slice(0, -1), { type: 'finish', messageMetadata })
  engine.end(key)
  await wait(10)
  expect(said).toEqual(['reply: Once upon', expect.stringMatching(note)])
})

test('a failed turn is told, in words', async () => {
  const { hear, said, host } = await open()
  host.answer({ 'chat:submitTurn': () => ({ success: false, error: 'No <model> there' }) })
  await hear('Hello')
  expect(said).toEqual([expect.stringMatching(/^reply: ⚠️ /)])
  // The host's error contains something that looks like a tag. In a reply that is sent as HTML it
  // must not arrive as it is.
  expect(said[0]).not.toContain('<model>')
})

test('a question for which the thread has no room left comes back with the way to a new one', async () => {
  const { hear, said, host } = await open()
  const coded = { code: 'answer/too-long', values: { needed: 8285, size: 8192 } } as const
  host.answer({ 'chat:submitTurn': () => ({ success: false, error: 'Too long', coded }) })
  await hear('Hello')
  // The size of 8192 comes from the coded values, not from the plain 'Too long'. The command on
  // the last line is the way out, since this thread would refuse the question again.
  expect(said).toEqual([expect.stringMatching(/the model takes 8192.*\n<code>\/new<\/code> — start a new chat$/)])
})

test('settings that the model wants to change are asked about in the channel and on the desktop; the first answer counts', async () => {
  const { hear, homeAgent, said, engine, wait, answer } = await open()
  await hear('Use the big model')
  const key = homeAgent.activeRemoteConversationKey!
  // The turn stays open, as a model that asks for new settings is still in the middle of its
  // answer.
  engine.say(key, ...answerChunks('turn1', 'One moment.').slice(0, 4))
  await wait(600)
  // Kept as a promise and not awaited: it settles only with somebody's answer, which comes further
  // below.
  const asked = homeAgent.requestSettingsConfirmation(key, undefined, 'Use **big**?')
  await wait(10)
  expect(useConfirmations().forConversation(key)).toMatchObject({ origin: 'remote', channelLabel: 'telegram' })
  // What was written so far stands above the question.
  expect(said.slice(-2)).toEqual(['reply: One moment.', 'keyboard: <b>Apply Home Agent settings?</b>\nUse <b>big</b>?'])
  // While a question is open, 'yes' answers it and is no message to the model. That is why there
  // is still one request afterwards.
  await hear('yes')
  expect(await asked).toBe(true)
  expect([useConfirmations().pending, engine.requests.length]).toEqual([[], 1])
  // The question in the channel is rewritten with its outcome, and nothing is left pending on the
  // desktop, so it can't be answered a second time.
  expect(said.at(-1)).toBe('editMessage: <b>Apply Home Agent settings?</b>\nUse <b>big</b>?\n\n✅ Confirmed.')
  await answer('Done.')
})

test('who has asked is asked what the answer needs, also when somebody elsewhere waits for a picture since', async () => {
  const { host, homeAgent, wait } = await open({
    configs: { telegram: { token: 'T', chatId: '7' }, slack: { botToken: 'B', appToken: 'A', userId: 'U' } },
    services: [service('llamacpp-backend'), service('comfyui-backend'), own],
  })
  standIn({ imagePanel: {} })
  const said: string[] = []
  const waiting: Record<string, HomeAgentInboundMessage[]> = {}
  // The picture is never finished, so Slack is still being served when the model of the Telegram
  // turn has its question.
  host.answer({
    'artifact:run': () => new Promise(() => {}),
    'channel:poll': (kind) => waiting[kind]?.splice(0) ?? [],
    'channel:send'(kind, action) {
      if (action === 'keyboard') said.push(kind)
      return { success: true }
    },
  })
  waiting.telegram = [{ chat_id: '7', text: 'Use the big model' }]
  await wait(2000)
  waiting.slack = [
    { chat_id: '7', text: '/imgGen a fox' },
    { chat_id: '7', callback: 'imgGen:preset:Fast' },
  ]
  await wait(2000)
  void homeAgent.requestSettingsConfirmation(homeAgent.activeRemoteConversationKey!, undefined, 'Use **big**?')
  await wait(10)
  // The first keyboard is the choice of presets for the picture on Slack. The second is the
  // settings question, which goes to Telegram, where its turn began, although Slack was the last
  // to write.
  expect(said).toEqual(['slack', 'telegram'])
})

test('credentials that are saved again need a new test, and clearing leaves nothing that could come back', async () => {
  const { homeAgent, host, injected, wait } = await open()
  await homeAgent.saveChannelConfig('telegram', { kind: 'telegram', token: 'T2', chatId: '7' })
  // New credentials lose the mark of the old test but keep the switch as it was. The agent is thus
  // inactive until `setVerified`, and then active without being switched on again.
  expect(homeAgent.channelPrefs.telegram).toMatchObject({ verified: false, enabled: true })
  expect(homeAgent.isHomeAgentActive).toBe(false)
  homeAgent.setVerified('telegram')
  expect(homeAgent.isHomeAgentActive).toBe(true)
  await homeAgent.clearChannelConfig('telegram')
  const before = injected().length
  expect([homeAgent.hasConfiguredChannel, homeAgent.telegramChatId, host.callsOf('channel:clearConfig')]).toEqual([
    false,
    '',
    [['telegram']],
  ])
  // The fake host would still hand out the old configuration if it were asked to load it. That no
  // injection follows the restart shows that the cleared channel isn't picked up again.
  host.emit({ type: 'service', info: { ...own, status: 'stopped' } })
  host.emit({ type: 'service', info: own })
  await wait(5000)
  expect(injected()).toHaveLength(before)
})

test('notifications go to the chosen channel as long as it can be used', async () => {
  const { homeAgent } = await open({
    configs: { telegram: { token: 'T', chatId: '7' }, slack: { botToken: 'B', appToken: 'A', userId: 'U' } },
  })
  // A function, so that each expectation reads the route after the latest change.
  const route = () => homeAgent.notificationRoute
  expect(route()).toEqual({ homeAgentEnabled: true, notificationChannel: 'telegram' })
  homeAgent.chosenNotificationChannel = 'slack'
  expect(route().notificationChannel).toBe('slack')
  // The chosen channel is off now, and the route falls back to the other one that can be used
  // instead of leading nowhere.
  homeAgent.setChannelEnabled('slack', false)
  expect(route().notificationChannel).toBe('telegram')
  homeAgent.toggleMaster()
  expect([route().homeAgentEnabled, homeAgent.notificationsReady]).toEqual([false, false])
})

// The restored thread already ends with an answer, and the note in sessionStorage says that the
// phone was waiting for it. So the answer is delivered late, and the notice about a stopped answer
// is left out.
test('an answer that ended while the page was loaded anew arrives, and isn’t called stopped', async () => {
  const { said, wait } = await open({
    interrupted: {
      ...{ id: '7', meta: { kind: 'homeAgent', presetName: 'Home Agent' }, ragHashes: [] },
      messages: [
        { id: 'question', role: 'user', parts: [{ type: 'text', text: 'Is the oven off?' }] },
        { id: 'answer', role: 'assistant', parts: [{ type: 'text', text: 'It is.' }] },
      ],
    },
  })
  await wait(4000)
  expect(said).toEqual(['reply: It is.'])
})

test('who gives up on an answer that goes on over a reload reads so, and not that Zembrix has closed', async () => {
  const { hear } = await open()
  await hear('Is the oven off?')
  const turn = { turnId: 'live', chunks: [] }
  const next = await open({
    kept: localStorage.getItem('homeAgent')!,
    interrupted: {
      ...{ id: '7', meta: { kind: 'homeAgent', presetName: 'Home Agent' }, ragHashes: [] },
      messages: [{ id: 'question', role: 'user', parts: [{ type: 'text', text: 'Is the oven off?' }] }],
    },
    answers: {
      'kernel:getSnapshot': () =>
        kernelSnapshot({ chatTurns: [{ conversationKey: '7', promptId: 'question', ...turn }] }),
      'chat:resumeTurn': () => ({ success: true, active: true, sequence: 0, ...turn }),
    },
  })
  await next.hear('/cancel')
  await next.wait(4000)
  // Exactly one line: the cancellation settles what the earlier window had noted as unanswered, so
  // no second notice follows.
  expect(next.said).toEqual(['reply: The answer was stopped.'])
})

test('who waits for the answer of another while the page is loaded anew is answered after it', async () => {
  const configs = { telegram: { token: 'T', chatId: '7' }, slack: { botToken: 'B', appToken: 'A', userId: 'U' } }
  const { host, wait, engine } = await open({ configs })
  // Telegram's first question gets the turn. Its second one and the one from Slack wait, each in
  // the line of its own channel.
  const written: Record<string, string[]> = { telegram: ['Is the oven off?', 'And the light?'], slack: ['Who rang?'] }
  host.answer({ 'channel:poll': (kind) => written[kind]?.splice(0).map((text) => ({ chat_id: '7', text })) ?? [] })
  await wait(3000)
  expect(engine.requests).toHaveLength(1)
  // The sign on which the page puts away what still waits. Without it the copy of sessionStorage
  // below would lack the two questions.
  window.dispatchEvent(new Event('pagehide'))

  const next = await open({
    configs,
    kept: localStorage.getItem('homeAgent')!,
    session: { ...sessionStorage },
    interrupted: {
      ...{ id: '7', meta: { kind: 'homeAgent', presetName: 'Home Agent' }, ragHashes: [] },
      messages: [
        { id: 'question', role: 'user', parts: [{ type: 'text', text: 'Is the oven off?' }] },
        { id: 'answer', role: 'assistant', parts: [{ type: 'text', text: 'It is.' }] },
      ],
    },
  })
  await next.wait(4000)
  await next.answer('One.')
  await next.wait(500)
  await next.answer('Two.')
  await next.wait(4000)
  const asked = next.engine.requests.map(({ messages }) => messages.at(-1)?.parts.at(-1))
  // The finished answer is delivered without asking its question again; then the two that waited
  // are asked, one after the other, across both channels.
  expect(asked).toMatchObject([{ text: 'And the light?' }, { text: 'Who rang?' }])
  expect(next.said.filter((line) => !line.startsWith('update'))).toEqual([
    'reply: It is.',
    'reply: One.',
    'reply: Two.',
  ])
  expect(localStorage.getItem('homeAgent')).toContain('"unanswered":[]')
})

test('a question that still gets its model while the page is loaded anew is asked after it', async () => {
  const { hear, engine } = await open()
  // The check for the model never ends, so the question has been taken from the poll but hasn't
  // reached the engine. It is in neither the line nor a running turn, and could easily be
  // forgotten there.
  standIn({ models: { checkForChat: () => new Promise(() => {}) } })
  await hear('Is the oven off?')
  expect(engine.requests).toEqual([])
  window.dispatchEvent(new Event('pagehide'))
  const next = await open({ kept: localStorage.getItem('homeAgent')!, session: { ...sessionStorage } })
  await next.wait(4000)
  await next.answer('It is.')
  await next.wait(4000)
  // One answer and no notice about a stopped one, so the question was carried over and not counted
  // as lost.
  expect(next.said).toEqual(['reply: It is.'])
})

test('a picture that is being made while the page is loaded anew comes to its phone, and the next message after it', async () => {
  const services = [service('llamacpp-backend'), service('comfyui-backend'), own]
  const picture = { type: 'image', imageUrl: 'data:image/png;base64,AA==' } as MediaItem
  const { host, hear } = await open({ services })
  standIn({ imagePanel: {} })
  host.answer({ 'artifact:run': () => new Promise(() => {}) })
  await hear('/imgGen a fox')
  // The callback picks the preset and starts the picture. The second `/imgGen` has to wait behind
  // a run that never ends in this window.
  await hear({ callback: 'imgGen:preset:Fast' }, '/imgGen')
  window.dispatchEvent(new Event('pagehide'))

  const next = await open({
    services,
    kept: localStorage.getItem('homeAgent')!,
    session: { ...sessionStorage },
    answers: { 'artifact:run': () => ({ state: 'completed', items: [picture] }) },
  })
  standIn({ imagePanel: {} })
  await next.wait(4000)
  const runs = [host, next.host].map(({ callsOf }) => (callsOf('artifact:run')[0]![0] as { runId: string }).runId)
  // The same run id means that the new page takes up the run that was going on. Another id would
  // have the picture made twice.
  expect(runs[1]).toBe(runs[0])
  // Progress, text and picture belong to the first command. The keyboard comes last, because it
  // answers the second one, which was held back until the picture was there.
  expect(next.said.map((line) => line.split(':')[0])).toEqual(['update', 'reply', 'photo', 'keyboard'])
})

test.each(['from the phone', 'at the computer'])(
  'an answer that goes on and on is stopped %s, and the next question has its turn',
  async (where) => {
    const { hear, engine, said, homeAgent, answer, wait } = await open()
    await hear('Tell me a story', 'And the weather?')
    const key = homeAgent.activeRemoteConversationKey!
    // Without its last two chunks the answer has text but no end, as if the model went on and on.
    engine.say(key, ...answerChunks(engine.turnIdOf(key)!, 'Once upon a time').slice(0, -2))
    await wait(500)
    // `/cancel` comes twice on purpose: the second one must neither bring another reply nor take
    // away the question about the weather, which still waits.
    if (where === 'from the phone') await hear('/cancel', '/cancel')
    else useOpenAiCompatibleChat().stop()
    await wait(10)
    expect(said.filter((line) => line.startsWith('reply'))).toEqual([
      'reply: Once upon a time',
      'reply: The answer was stopped.',
    ])
    // The engine lets go of the stopped turn only here. After that the next question gets its turn
    // and its answer.
    engine.end(key)
    await wait(500)
    await answer('Rain.')
    expect(said.at(-1)).toBe('reply: Rain.')
    await hear('/cancel')
    expect(said.at(-1)).toBe('reply: Nothing to cancel.')
  },
)

test('threads are listed, loaded and started from afar', async () => {
  const { hear, answer, said, homeAgent } = await open()
  await hear('Hello')
  await answer('Hi.')
  const first = homeAgent.activeRemoteConversationKey
  await hear('/new')
  expect(homeAgent.activeRemoteConversationKey).not.toBe(first)
  // The list begins with the newest thread, so after `/new` the one before it has number 2.
  await hear('/load 2')
  expect(homeAgent.activeRemoteConversationKey).toBe(first)
  await hear('/load 9')
  expect(said.at(-1)).toMatch(/^reply: ⚠️ Couldn't find a chat with id/)
  await hear('/chat')
  expect(said.at(-1)).toMatch(/^reply: ⚠️ Please add a message/)
})

test('a service that has started anew learns what was asked on the page for phones, but for films', async () => {
  const { homeAgent, conversations, host, said, wait } = await open({ configs: { 'local-web': { password: 'moss' } } })
  const medium = (mediaType: string) => ({ type: 'file' as const, mediaType, url: `data:${mediaType};base64,AAAA` })
  const text = (words: string) => ({ type: 'text' as const, text: words })
  // One thread with questions from two channels. The page for phones may see only what was asked
  // there, so the secret told on Telegram and its answer must both be missing from the history.
  conversations.updateConversation(
    [
      { id: 'secret', role: 'user', metadata: { channel: 'telegram' }, parts: [text('The party is on Friday.')] },
      { id: 'promise', role: 'assistant', parts: [text('I tell nobody.')] },
      { id: 'question', role: 'user', metadata: { channel: 'local-web' }, parts: [text('Is the oven off?')] },
      { id: 'answer', role: 'assistant', parts: [text('It is.'), medium('image/png'), medium('video/mp4')] },
    ],
    homeAgent.createNewRemoteConversation(),
  )
  // 'started' instead of 'ok' says that the service has just begun and knows nothing of the
  // thread, which is why the history is sent along.
  host.answer({ 'channel:inject': () => ({ status: 'started' }) })
  await homeAgent.startSavedChannel('local-web')
  await wait(0)
  const others = { videos: [], documents: [] }
  const messages = [
    { role: 'user', text: 'Is the oven off?', images: [], ...others },
    { role: 'assistant', text: 'It is.', images: ['AAAA'], ...others },
  ]
  // The picture travels as bare data without its `data:` prefix. The film is dropped while its
  // message stays, hence the empty `videos`.
  expect(said).toEqual([`history: ${JSON.stringify({ messages, is_earlier: true })}`])
})

test('while a thread with many pictures is fetched, the page shows that something is done', async () => {
  const { hear, host } = await open({ configs: { 'local-web': { password: 'P' } } })
  await hear('/new')
  await hear('/load 1')
  // A call whose payload has an action of its own is listed by that one, which makes the end of
  // the sign visible as 'stop'. It has to come after the history, so that the page shows work for
  // as long as the thread is being fetched.
  const sent = host.callsOf('channel:send').map(([, action, { action: sign }]) => sign ?? action)
  expect(sent.slice(-4)).toEqual(['typing', 'history', 'stop', 'reply'])
})

test('documents become the thread’s knowledge, and a picture needs a model that sees', async () => {
  const { hear, said, chat, host, engine } = await open()
  const indexed = vi.fn()
  pretend(chat, {
    async addDocumentToRagList(document, key) {
      if (document.filename === 'scan.pdf')
        throw new Error('“scan.pdf” holds no text. Scanned pages need text recognition first.')
      indexed(document.filename, document.type, key)
      return { ...document, splitDB: [], hash: 'a' }
    },
  })
  host.answer({ saveHomeAgentDocument: (name) => ({ success: true, filepath: `/docs/${name}` }) })
  const file = (filename: string) => ({ filename, mime: 'application/octet-stream', data_base64: 'AAAA' })
  // The three files share one general mime type, so the ending of the name decides, in capitals or
  // not: 'Plan.PDF' becomes type 'pdf'. A file that is refused or can't be read gets its own reply
  // and doesn't keep the good one out.
  await hear({ documents: [file('Plan.PDF'), file('plan.exe'), file('scan.pdf')] })
  expect(indexed.mock.calls).toEqual([['Plan.PDF', 'pdf', expect.any(String)]])
  expect(said).toEqual([
    expect.stringMatching(/^reply: 📄 Added 1 document to the knowledge base:\n• Plan\.PDF/),
    'reply: ⚠️ “scan.pdf” holds no text. Scanned pages need text recognition first.',
    expect.stringMatching(/^reply: ⚠️ Couldn't add 1 file\. Supported types: /),
  ])
  // The question is about a file that couldn't be added, so it isn't asked at all. An answer
  // without the file would only mislead.
  await hear({ text: 'What does it say?', documents: [file('plan.exe')] })
  expect([said.at(-1), engine.requests]).toEqual([expect.stringContaining("Couldn't add 1 file"), []])
  await hear({ text: '[image]', images: [{ mime: 'image/png', data_base64: 'AAAA' }] })
  expect([said.at(-1), engine.requests]).toEqual([expect.stringContaining('does not support images'), []])
  // Taken out before it is replaced, as the replacement calls it and changes nothing but the
  // vision flag.
  const { startTurn } = chat
  pretend(chat, { startTurn: (key) => ({ ...startTurn(key), modelSupportsVision: true }) })
  await hear({ text: 'Which house is this?', images: [{ mime: 'image/png', data_base64: 'AAAA' }] })
  expect([said.at(-1), engine.requests]).toEqual([expect.stringContaining('The image is damaged'), []])
  const heic = btoa('\0\0\0\x18ftypheic\0\0\0\0mif1heic')
  // Sent as a document with the same general mime type, the photo is still recognised as a picture
  // and gets the advice about its format instead of the one about unsupported files.
  await hear({ text: 'And this?', documents: [{ ...file('IMG_0001.HEIC'), data_base64: heic }] })
  expect([said.at(-1), engine.requests]).toEqual([expect.stringContaining('HEIC and TIFF'), []])
})

test('a picture that comes right after the start waits until the models are known', async () => {
  const { hear, said, wait } = await open()
  const list = Promise.withResolvers<void>()
  standIn({ models: { whenReady: () => list.promise } })
  await hear({ text: '[image]', images: [{ mime: 'image/png', data_base64: 'AAAA' }] })
  // A copy, since `said` goes on growing and both states are compared at the end. Before the
  // models are known, nothing may be claimed about what they can see.
  const before = [...said]
  list.resolve()
  await wait(0)
  expect([before, said]).toEqual([[], [expect.stringContaining('does not support images')]])
})

test('a file that was refused isn’t refused again when the rest of its message outlasts the page', async () => {
  const { hear } = await open()
  const images = [{ mime: 'image/png', data_base64: 'AAAA' }]
  // The first question holds the turn, so the second message still waits with its picture when the
  // page goes.
  await hear('Is the oven off?', { text: 'And this?', images, refused: 'Too large' })
  window.dispatchEvent(new Event('pagehide'))
  const next = await open({ kept: localStorage.getItem('homeAgent')!, session: { ...sessionStorage } })
  await next.wait(4000)
  const unseen = expect.stringContaining('does not support images') as string
  // 'Too large' is missing here, so the message was carried over without its refusal. The notice
  // comes first and concerns the question about the oven, whose turn this window no longer finds.
  expect(next.said).toEqual(['post: ⏹ Stopped — Zembrix closed.', unseen])
})

test('a thread whose first question still waits for its model is no new one', async () => {
  const { hear, homeAgent } = await open()
  standIn({ models: { checkForChat: () => new Promise(() => {}) } })
  await hear('Is the oven off?')
  const asked = homeAgent.activeRemoteConversationKey
  // Nothing has been sent to the engine from this thread yet. If it passed for unused, a new chat
  // would be given the same key, and the waiting question would turn up in it.
  expect(homeAgent.createNewRemoteConversation()).not.toBe(asked)
})

test('a message that comes before the older threads are read waits for its own', async () => {
  const { hear, wait, engine, conversations } = await open()
  const reading = Promise.withResolvers<void>()
  // Holds back the loading of older threads. A message that didn't wait for it could be put into a
  // new thread although its own is about to appear.
  pretend(conversations, { whenEarlierLoaded: () => reading.promise })
  await hear('Hello')
  expect(engine.requests).toEqual([])
  reading.resolve()
  await wait(0)
  expect(engine.requests).toHaveLength(1)
})
