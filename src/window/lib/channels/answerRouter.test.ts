/*
 * Drives the router with fake messengers and scripted sessions, and checks three things: what
 * reaches a session, what is said in the channel, and what the journal keeps. Each test builds its
 * own world with `open`, sends replies into it, and ends turns by hand through `settle`, which
 * calls the listener registered with `onTurnEnd`. A restart is played by opening a second world
 * with the journal notes of the first and then reporting its channel as ready.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ChannelKind, HomeAgentInboundMessage } from '../../../common/types/homeAgent.ts'
import { fakeMessenger } from '../../testing/channels.ts'
import '../../testing/partTexts.ts'
import { createAnswerRouter } from './answerRouter.ts'
import type { AnswerSendResult, AnswerSessions, SessionTurnEnd } from './answerSessions.ts'
import { heldAnswerJournal, type HeldAnswerNote } from './heldAnswers.ts'
import type { VoicePreparation } from './remoteSpeech.ts'

const busy: AnswerSendResult = { ok: false, reason: 'busy', message: 'Busy' }
const started: AnswerSendResult = { ok: true, queuePosition: null }
const log = vi.fn()
beforeEach(() => void log.mockClear())

/** One session, "Garden", whose messages are m1 and m2. */
function open({
  results = [] as (AnswerSendResult | Promise<AnswerSendResult>)[],
  lost = [] as HeldAnswerNote[],
} = {}) {
  // Two kinds of channel, so that a test can tell whether a post went to the place the answer came
  // from.
  const [telegram, slack] = [fakeMessenger(), fakeMessenger('slack')]
  const sent: string[] = []
  const shown: (string | null)[] = []
  // Stands for the journal on disk: `save` replaces the list and `load` reads it. Because the
  // variable is reassigned, `open` returns `notes` as a function; a plain value would stay at the
  // first list.
  let notes = lost
  // Does nothing until somebody listens, and again once the listening has ended, so `settle` is
  // harmless in a world without a waiting answer.
  let end: (id: string, end: SessionTurnEnd) => void = () => {}
  const speech = {
    prepareAnswer: vi.fn(async (): Promise<VoicePreparation> => ({ ready: true })),
    transcribe: vi.fn(async (): Promise<string | null> => 'spoken'),
  }
  const state = {
    realShell: false,
    pause: null as ReturnType<AnswerSessions['pause']>,
    asksOn: null as ChannelKind | null,
  }
  const sessions: AnswerSessions = {
    // "gone" is a message of a deleted session, any reference that begins with "m" belongs to
    // "garden", and every other one has no owner, which makes the router pass the message on to
    // the questions.
    lookup: async (_kind, reference) =>
      reference === 'gone' ? { deletedSession: true } : reference.startsWith('m') ? { sessionId: 'garden' } : null,
    label: () => '"Garden"',
    usesRealShell: () => state.realShell,
    // The text is noted before the result is awaited, so a try can be seen while its promise is
    // still pending. Once the prepared results are used up, each further send starts a turn.
    send: async (_id, text) => {
      sent.push(text)
      return results.shift() ?? started
    },
    pause: () => state.pause,
    // A null here means that the desktop has nothing more to show for the session.
    held: (_id, answer) => void shown.push(answer && answer.text),
    onTurnEnd(listener) {
      end = listener
      return () => void (end = () => {})
    },
  }
  const router = createAnswerRouter({
    sessions: () => sessions,
    questions: { handleInbound: (_adapter, { callback }) => callback === 'confirm:abc:yes' },
    speech,
    journal: { load: () => notes, save: (next) => void (notes = next) },
    downloadQuestionChannel: () => state.asksOn,
    log,
  })
  const reply = (text: string, fields: Partial<HomeAgentInboundMessage> = {}, { adapter } = telegram) =>
    router.route(adapter, { chat_id: '1', text, reply_to: 'm1', ...fields })
  // Ending a turn may set off another send and posts, none of which `end` waits for; flushing lets
  // them finish before the test looks.
  const settle = async (how: SessionTurnEnd) => {
    end('garden', how)
    await flushPromises()
  }
  return { telegram, slack, router, reply, sent, shown, speech, state, settle, notes: () => notes }
}

test('only replies to what a session sent are for agents', async () => {
  const { router, telegram, reply, sent } = open()
  expect(await router.route(telegram.adapter, { chat_id: '1', text: 'Hello' })).toBe(false)
  expect(await reply('Hello', { reply_to: 'other' })).toBe(false)
  // A tap skips the lookup of the session, since `route` only looks for an owner when there is no
  // callback.
  expect(await router.route(telegram.adapter, { chat_id: '1', callback: 'confirm:abc:yes' })).toBe(true)
  expect(await reply('Go on')).toBe(true)
  expect(sent).toEqual(['Go on'])
  expect(await reply('Go on', { reply_to: 'gone' })).toBe(true)
  // The one post is about the deleted session. The turn that "Go on" started adds none on
  // Telegram, where `confirm` leaves that to the typing sign.
  expect(telegram.said).toEqual([expect.stringContaining('post: ')])
})

test.each([
  [{ images: [{ mime: 'image/png', data_base64: '' }] }, {}, /text/],
  [{}, { realShell: true }, /computer/],
])('what an agent cannot be told from afar is refused there: %o %o', async (fields, state, words) => {
  const session = open()
  Object.assign(session.state, state)
  // Still true although nothing was sent: the message was meant for an agent, and the Home Agent
  // must not answer it instead.
  expect(await session.reply('Go on', fields)).toBe(true)
  expect([session.sent, session.telegram.said]).toEqual([[], [expect.stringMatching(words)]])
})

test('an answer waits for the turn that runs, the newest one takes its place, and the desktop shows it', async () => {
  // "one" is sent, finds the session busy and is held. "two" is held without a try of its own,
  // because something already waits. The two turn ends then use up the second busy and the
  // started, both for "two".
  const { reply, sent, shown, settle, telegram, slack, notes } = open({ results: [busy, busy, started] })
  await reply('one')
  await reply('two', {}, slack)
  expect(shown).toEqual(['one', 'two'])
  // One note for the session, not two: the answer from Slack has replaced the one from Telegram.
  expect(notes()).toMatchObject([{ channel: 'slack', title: '"Garden"' }])
  // Between two steps of a saved agent the session is still taken.
  await settle('completed')
  // A failed turn frees the session just as a completed one does.
  await settle('failed')
  expect(sent).toEqual(['one', 'two', 'two'])
  expect(shown).toEqual(['one', 'two', null])
  // This ends the turn that "two" itself began; afterwards the journal has nothing left to tell.
  await settle('completed')
  expect([telegram.said.length, slack.said.length, notes()]).toEqual([2, 2, []])
})

test('a turn that ended while an answer was on its way is not waited for', async () => {
  const first = Promise.withResolvers<AnswerSendResult>()
  const { reply, sent, shown, settle } = open({ results: [first.promise] })
  const answered = reply('one')
  // The turn has to end after the send has begun and before its result is there, so the test waits
  // for the send first.
  await expect.poll(() => sent.length).toBe(1)
  await settle('completed')
  first.resolve(busy)
  await answered
  // The busy result is out of date by then, and no other turn end may follow. So "one" is tried
  // again at once and never shown as waiting.
  expect([sent, shown]).toEqual([['one', 'one'], []])
})

test('the real shell, given to a session while an answer waits, keeps it from being sent', async () => {
  const { reply, sent, settle, state, telegram } = open({ results: [busy] })
  await reply('rm -r build')
  // `take` has checked the shell when the reply arrived, so the change is only noticed if it is
  // checked again before the held answer goes out.
  state.realShell = true
  await settle('completed')
  expect([sent, telegram.said.at(-1)]).toEqual([['rm -r build'], expect.stringMatching(/computer/)])
})

test.each([
  ['deleted', /deleted|no longer/i],
  ['discarded', /desktop took over/],
] as const)('an answer to a session that was %s is told as lost', async (how, words) => {
  const { reply, settle, telegram, shown } = open({ results: [busy] })
  await reply('one')
  await settle(how)
  expect([shown, telegram.said.at(-1)]).toEqual([['one', null], expect.stringMatching(words)])
})

test('what the last close of the application lost is told once, where it was said', async () => {
  const { router, telegram, slack, notes } = open({ lost: [{ channel: 'telegram', title: '"Garden"' }] })
  // Slack comes first on purpose: a channel that the note doesn't belong to must neither tell it
  // nor use it up.
  router.channelReady(slack.adapter)
  router.channelReady(telegram.adapter)
  router.channelReady(telegram.adapter)
  await flushPromises()
  expect([telegram.said, slack.said, notes()]).toEqual([[expect.stringContaining('"Garden"')], [], []])
})

test('the end of the application, which ends all turns, is not taken for the desktop: the next start tells what was lost', async () => {
  const { reply, settle, telegram, notes, router } = open({ results: [busy] })
  await reply('one')
  // Has to come before the turn ends. From here on "stopped" brings no post, and the note stays
  // for the next start.
  router.applicationCloses()
  await settle('stopped')
  expect(telegram.said).toHaveLength(1)
  const next = open({ lost: notes() })
  next.router.channelReady(next.telegram.adapter)
  await flushPromises()
  expect(next.telegram.said).toEqual([expect.stringContaining('closed before')])
})

test('who has answered an agent hears after the next start that its turn ended with the application', async () => {
  // "one" starts, "two" is held as busy and starts at the first turn end, and "three" gets the
  // default result, which starts it too.
  const { reply, settle, notes, router } = open({ results: [started, busy, started] })
  await reply('one')
  await reply('two')
  await settle('completed')
  expect(notes()).toMatchObject([{ hadBegun: true }])
  await settle('completed')
  expect(notes()).toEqual([])
  await reply('three')
  router.applicationCloses()
  await settle('stopped')
  const next = open({ lost: notes() })
  next.router.channelReady(next.telegram.adapter)
  await flushPromises()
  expect(next.telegram.said).toEqual(['post: ⏹ Stopped — Zembrix closed.'])
})

test.each([
  ['', false],
  [' of a station whose data aren’t kept', true],
])('a page%s that is loaded anew doesn’t take the agents that go on for stopped', (_, isStation) => {
  vi.stubGlobal('__ZMBX_DEMO_MODE__', isStation)
  // Registered before the expectations, so the global is removed even when one of them fails.
  onTestFinished(() => void vi.unstubAllGlobals())
  sessionStorage.clear()
  const notes: HeldAnswerNote[] = [{ channel: 'telegram', title: '"Garden"', hadBegun: true }]
  heldAnswerJournal.save(notes)
  // Loading takes the notes away: the first call returns them, the second an empty list.
  expect([heldAnswerJournal.load(), heldAnswerJournal.load()]).toEqual([notes, []])
  // The next start.
  sessionStorage.clear()
  expect(heldAnswerJournal.load()).toEqual([])
})

test('a voice note that waits for its model is not overtaken by the next word', async () => {
  const { reply, sent, speech } = open()
  const download = Promise.withResolvers<boolean>()
  speech.prepareAnswer.mockResolvedValueOnce({ downloading: download.promise })
  // Returns although the download is still open, because `handle` queues the rest of the work
  // without waiting for it.
  await reply('', { audio: [{ mime: 'audio/ogg', data_base64: '' }] })
  await reply('and then')
  expect(sent).toEqual([])
  download.resolve(true)
  // "and then" was chained behind the voice note for the same session, so one download releases
  // both, in the order they were written.
  await expect.poll(() => sent.length).toBe(2)
  expect(sent).toEqual(['spoken', 'and then'])
})
