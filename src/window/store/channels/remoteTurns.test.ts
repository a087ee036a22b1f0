/*
 * Puts two fake messengers through the list of running turns and the line in front of it, and
 * reads back what each was sent. Promises that a test settles by hand keep a turn open, so that
 * `current` and `stop` can be tried in the middle of it. A turn is listed as soon as its work
 * starts and has to be gone once that ends, even by failing.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createChannelQuestions } from '../../lib/channels/channelQuestions.ts'
import { fakeMessenger } from '../../testing/channels.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { createRemoteTurns } from './remoteTurns.ts'

const open = () => {
  const [telegram, slack] = [fakeMessenger(), fakeMessenger('slack')]
  const turns = createRemoteTurns(
    createChannelQuestions(() => {}),
    () => true,
  )
  return { telegram, slack, turns }
}

test('the newest turn is asked, and one that has ended never again', async () => {
  const { telegram, slack, turns } = open()
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const kind = () => turns.current()?.adapter.kind
  const outer = turns.during({ adapter: telegram.adapter }, () => first.promise)
  // A voice note on another channel, whose work joins the turn that runs.
  const inner = turns.within({ adapter: slack.adapter }, () => second.promise)
  // Telegram's turn was running already, so `within` ran the work without listing Slack.
  expect(kind()).toBe('telegram')
  first.resolve()
  await outer
  // The voice note's work is still pending, but it never had an entry of its own.
  expect(kind()).toBe(undefined)
  const next = turns.during({ adapter: slack.adapter }, () => Promise.reject(new Error('Failed')))
  expect(kind()).toBe('slack')
  second.resolve()
  await Promise.all([inner, next.catch(() => {})])
  expect([kind(), turns.isActive()]).toEqual([undefined, false])
})

test('who waits for a picture is asked about it, also when a conversation has begun elsewhere since', () => {
  const { telegram, slack, turns } = open()
  void turns.during({ adapter: telegram.adapter }, () => new Promise(() => {}))
  void turns.during({ adapter: slack.adapter, conversationKey: 'home' }, () => new Promise(() => {}))
  // No key matches Telegram's turn, which has none either; `home` matches Slack's; `elsewhere`
  // matches neither and falls back to the newest.
  const asked = [undefined, 'home', 'elsewhere'].map((key) => turns.current(key)?.adapter.kind)
  expect(asked).toEqual(['telegram', 'slack', 'slack'])
})

test('who waits for long reads for what', async () => {
  // Has to come before the turns, as `inLine` sets its timer of 10 seconds at once.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  freshWindow()
  const { telegram, slack, turns } = open()
  const answer = Promise.withResolvers<void>()
  const ask = ({ adapter }: typeof slack) =>
    turns.inLine(
      { adapter },
      async () => {},
      () => answer.promise,
    )
  const asked = [ask(telegram), ask(slack)]
  await vi.advanceTimersByTimeAsync(11_000)
  // Telegram's timer was cleared when its work began. It no longer counts as waiting either, which
  // makes Slack the 1st.
  expect([telegram.said, slack.said]).toEqual([[], ['post: ⏳ Queued (1st), waiting for a chat turn to finish']])
  answer.resolve()
  await Promise.all(asked)
})

test('who gives up while he waits stops nobody else, and keeps nobody waiting', async () => {
  const { telegram, slack, turns } = open()
  const answer = Promise.withResolvers<string>()
  const ask = ({ adapter }: typeof slack, work: () => Promise<string>) =>
    turns.inLine({ adapter }, async () => {}, work)
  const first = ask(telegram, () => answer.promise)
  const given = ask(slack, async () => 'never asked')
  const last = ask(telegram, async () => 'last')
  await flushPromises()
  expect(turns.stop(slack)).toBe(true)
  answer.resolve('first')
  // Giving up doesn't let the last one overtake: its place in the line still depends on the first.
  expect(await Promise.all([first, given, last])).toEqual(['first', undefined, 'last'])
  expect([telegram.said, slack.said]).toEqual([[], ['reply: The answer was stopped.']])
})
