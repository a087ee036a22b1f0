/*
 * Drives the Telegram, Slack and home page adapters against a fake service and compares what they
 * send, and when. `open` installs the service before it makes the adapter, and logs each message
 * with its time, action and text. The clock is fake and moves only when a test waits, so the times
 * are exact. Most tests feed words to a draft, let time pass, end the draft and read the log.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import { fakeHostApi } from '../../testing/hostApi.ts'
import type { ChannelAdapter, ChannelAnswer } from './adapter.ts'
import { createLocalWebAdapter } from './lanAdapter.ts'
import { createSlackAdapter } from './slackAdapter.ts'
import { createTelegramAdapter } from './telegramAdapter.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A channel whose service answers each message as told, after some time. */
function open(
  make: () => ChannelAdapter,
  answer: (count: number) => ChannelAnswer = () => ({ success: true }),
  delay = 50,
) {
  const started = Date.now()
  const sent: [number, string, unknown][] = []
  fakeHostApi({
    async 'channel:send'(_kind: ChannelKind, action, payload) {
      // The message is logged when it sets out, not when it is answered. `push` returns the new
      // length, so `answer` gets 1 for the first message.
      const reply = answer(sent.push([Date.now() - started, action, payload.text]))
      await new Promise((resolve) => setTimeout(resolve, delay))
      return reply
    },
  })
  return { adapter: make(), sent }
}
/**
 * The async form lets promises settle between timers, which the adapters need to go on after an
 * answer.
 */
const wait = (time: number) => vi.advanceTimersByTimeAsync(time)

test('a Telegram draft shows its first words at once, then at most every 800 ms, and never lapses', async () => {
  const { adapter, sent } = open(createTelegramAdapter, undefined, 300)
  const draft = adapter.createDraftStream()
  draft.update('a')
  await wait(100)
  // Its first message is still on its way.
  draft.update('ab')
  await wait(300)
  draft.update('abc')
  draft.update('abc')
  await wait(30_000)
  // `ab` came at 100, so the next message leaves at 900, by then with the newest text, `abc`, and
  // only once. After that no new words come, and at 25 seconds the same text goes out again with a
  // mark behind it.
  expect(sent).toEqual([
    [0, 'update', 'a'],
    [900, 'update', 'abc'],
    [25_000, 'update', 'abc ⠋'],
  ])
  const end = draft.finalize('abcd')
  draft.update('late')
  // Well beyond another 25 seconds, so a repeat that survived `finalize`, or the late update,
  // would show up in the log.
  await wait(60_000)
  await end
  expect(sent.slice(3).map(([, ...message]) => message)).toEqual([['reply', 'abcd']])
})

test('a Telegram draft that failed is tried with its next words', async () => {
  const { adapter, sent } = open(
    createTelegramAdapter,
    (count) => ({ success: count > 1, error: 'flood' }) as ChannelAnswer,
  )
  const draft = adapter.createDraftStream()
  draft.update('a')
  await wait(250)
  draft.update('ab')
  await wait(250)
  draft.update('abc')
  await wait(1000)
  // Nothing stands in the chat after the failure, so `ab` goes out at once at 250. That one
  // succeeds, and `abc`, given at 500, waits its 800 ms until 1300.
  expect(sent.map(([time, , text]) => [time, text])).toEqual([
    [0, 'a'],
    [250, 'ab'],
    [1300, 'abc'],
  ])
  draft.cancel()
})

test('a Slack draft is one message, whatever comes before its answer, and ends as the answer itself', async () => {
  const { adapter, sent } = open(createSlackAdapter, () => ({ success: true, ts: '1.2', channel: 'D1' }), 900)
  const draft = adapter.createDraftStream({ channel: 'D1' })
  draft.update('a')
  draft.update('ab')
  await wait(850)
  // `finalize` can't settle unless the clock moves, so both are awaited together. At 850 the first
  // message is still unanswered; the edit needs its `ts` and leaves at 900. `ab` is overtaken and
  // never sent.
  await Promise.all([draft.finalize('abc'), wait(3000)])
  expect(sent).toEqual([
    [0, 'reply', 'a'],
    [900, 'update', 'abc'],
  ])
})

test('a Slack draft from before the page was loaded anew ends as the answer that goes on, and as no other', async () => {
  // Storage outlives the adapters of a single test, so it has to start empty.
  sessionStorage.clear()
  const question = { channel: 'D1', ts: '1.0' }
  const before = open(createSlackAdapter, () => ({ success: true, ts: '1.2', channel: 'D1' }))
  before.adapter.createDraftStream(question).update('Half')
  await wait(100)
  // A new adapter and a new log stand for the reloaded page.
  const { adapter, sent } = open(createSlackAdapter)
  // The first draft belongs to another question and gets its own message. The second takes over
  // the half-written one, and the third finds it already taken.
  const drafts = [{ channel: 'D1', ts: '1.1' }, question, question].map((meta) => adapter.createDraftStream(meta))
  for (const [index, draft] of drafts.entries()) {
    void draft.finalize(`Answer ${index}`)
    await wait(100)
  }
  expect(sent.map(([, ...message]) => message)).toEqual([
    ['reply', 'Answer 0'],
    ['update', 'Answer 1'],
    ['reply', 'Answer 2'],
  ])
})

test('an answer in Slack that cannot take the place of its draft comes as a message of its own', async () => {
  const { adapter, sent } = open(createSlackAdapter, (count) =>
    count === 2 ? { success: false, error: 'cant_update_message' } : { success: true, ts: '1.2', channel: 'D1' },
  )
  const draft = adapter.createDraftStream({ channel: 'D1' })
  draft.update('half')
  await wait(100)
  await Promise.all([draft.finalize('whole'), wait(1000)])
  expect(sent.map(([, action, text]) => [action, text])).toEqual([
    ['reply', 'half'],
    ['update', 'whole'],
    ['reply', 'whole'],
  ])
})

test('the page gets the last draft before the answer, whose absence the draft stands in for', async () => {
  const { adapter, sent } = open(createLocalWebAdapter)
  const draft = adapter.createDraftStream()
  draft.update('a')
  draft.update('ab')
  await wait(210)
  // The update that left at 200 is answered at 250, and only then does the reply go out. Its text
  // is empty, so the draft's last words are used.
  await Promise.all([draft.finalize(''), wait(1000)])
  expect(sent).toEqual([
    [200, 'update', 'ab'],
    [250, 'reply', 'ab'],
  ])
})

test('buttons: Slack takes five in a row, and its edits name the message', async () => {
  const payloads: unknown[] = []
  fakeHostApi({
    'channel:send': async (_kind, action, payload) => {
      payloads.push([action, payload])
      return { success: true, ts: '1.2', channel: 'D1' }
    },
  })
  const slack = createSlackAdapter()
  // Seven buttons make rows of five and two. Each label has 120 UTF-16 units, of which the
  // expected 25 repeats keep 75, without cutting an emoji in half.
  const row = Array.from({ length: 7 }, (_, index) => ({ text: `${index}😀`.repeat(40), callbackData: `id${index}` }))
  const { ref } = await slack.keyboard('Which?', [row], { channel: 'D1', threadTs: '1.0' })
  await slack.editKeyboardMessage(ref!, 'That one')
  // Without a reference nothing is sent: the log below holds just the keyboard and one edit.
  expect(await slack.editKeyboardMessage({}, 'Lost')).toEqual({ success: false, error: 'no message ref' })
  const label = `${'0😀'.repeat(25)}`
  expect(payloads).toMatchObject([
    [
      'keyboard',
      {
        channel: 'D1',
        thread_ts: '1.0',
        blocks: [
          { type: 'section' },
          { elements: [{ text: { text: label }, action_id: 'id0', value: 'id0' }, {}, {}, {}, {}] },
          { elements: [{}, {}] },
        ],
      },
    ],
    ['update', { channel: 'D1', ts: '1.2', text: 'That one' }],
  ])
})

test('the page says in the same words as Telegram what becomes of a picture', () => {
  const said = (state: string) =>
    [createLocalWebAdapter, createTelegramAdapter].map((make) =>
      make().formatImgGenPhase({ presetName: 'Fast', state, step: '1/4' }),
    )
  // `no_start` gets the preparing text, where only the markup around the preset's name differs.
  expect([said('load_model'), said('generating'), said('no_start')]).toEqual([
    Array(2).fill('🎨 Loading model…'),
    Array(2).fill('✨ 1/4'),
    ['🎬 Preparing **Fast**…', '🎬 Preparing <i>Fast</i>…'],
  ])
})
