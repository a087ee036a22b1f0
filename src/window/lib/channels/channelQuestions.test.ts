/*
 * Checks the life of a question in a channel: how it is answered, declined, retired or left to
 * time out, and what its message says in the end. The questions run on fake messengers and fake
 * timers, so a timeout passes only when a test advances the clock. Sending and editing go on
 * behind the caller's back, which is why most tests let pending promises run with `later` before
 * they read what was said.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { parseConfirmationReply } from '../../../common/lib/channels/vocabulary.ts'
import { fakeMessenger } from '../../testing/channels.ts'
import '../../testing/partTexts.ts'
import { createChannelQuestions } from './channelQuestions.ts'

/**
 * Moving the clock by nothing still lets pending promises run, without bringing any timeout
 * nearer.
 */
const later = () => vi.advanceTimersByTimeAsync(0)
const log = vi.fn()

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  // Failed sends and edits are caught and logged instead of thrown, so without this check they
  // would go unnoticed.
  expect(log).not.toHaveBeenCalled()
})

test('a tap answers, once, and the message says so', async () => {
  const { adapter, said, buttons } = fakeMessenger()
  const questions = createChannelQuestions(log)
  const question = questions.ask({ adapter, summaryMarkdown: 'Load it?' })
  await later()
  const [yes = ''] = buttons()
  const elsewhere = fakeMessenger('slack')
  // The id is right but the channel is another one, so the tap is told to be stale there and the
  // question stays open.
  expect(questions.handleInbound(elsewhere.adapter, { callback: yes })).toBe(true)
  expect(questions.isOpen(question.id)).toBe(true)
  expect(questions.handleInbound(adapter, { callback: yes })).toBe(true)
  // The first tap has closed the question, so this one is only told that it came too late.
  expect(questions.handleInbound(adapter, { callback: yes })).toBe(true)
  await later()
  expect(await question.answer).toBe(true)
  // The post stands before the edit because edits are chained on a promise, while the reply to the
  // second tap is posted at once.
  expect(said).toEqual([
    'keyboard: Load it?',
    expect.stringMatching(/^post: .*longer/),
    'edit 1: Load it?\n\n✅ Confirmed.',
  ])
  expect(elsewhere.said).toHaveLength(1)
})

test.each([
  ['yes please', false, false],
  ['Yes!', true, true],
  ['👎', false, true],
])('typed: %s', async (text, answer, isTaken) => {
  const { adapter } = fakeMessenger()
  const questions = createChannelQuestions(log)
  const byWord = questions.ask({ adapter, summaryMarkdown: 'Apply?', typedReply: true })
  const byTap = questions.ask({ adapter, summaryMarkdown: 'Load?' })
  // Somebody else writes on the same page, and means something else.
  expect(questions.handleInbound(adapter, { text }, { chatId: 'another phone' })).toBe(false)
  expect(questions.isOpen(byWord.id)).toBe(true)
  // Any other word declines, and is a message of its own.
  expect(questions.handleInbound(adapter, { text })).toBe(isTaken)
  expect(await byWord.answer).toBe(answer)
  // Without `typedReply` a question ignores text, even from the right person.
  expect(questions.isOpen(byTap.id)).toBe(true)
})

const languages = import.meta.glob<Record<string, string>>('../../i18n/*.json', { import: 'default', eager: true })
test.each(Object.entries(languages))('the words on the buttons answer also when they are typed: %s', (_, texts) => {
  // Cuts off the sign and the space before the word, which counts on a sign of a single UTF-16
  // unit.
  const [yes, no] = [texts.CHANNEL_QUESTION_CONFIRM!, texts.CHANNEL_QUESTION_CANCEL!].map((text) => text.slice(2))
  expect([parseConfirmationReply(yes!), parseConfirmationReply(no!)]).toEqual([true, false])
})

test('the last word on a question waits for its message, and what is written before it is settled first', async () => {
  const { adapter, said, hold } = fakeMessenger()
  const questions = createChannelQuestions(log)
  const settled = Promise.withResolvers<void>()
  const question = questions.ask({ adapter, summaryMarkdown: 'Load?', beforeSend: () => settled.promise })
  await later()
  expect(said).toEqual([])
  // Holds the keyboard message back, so the question has no message to edit while its outcome
  // changes three times.
  const release = hold()
  settled.resolve()
  await later()
  questions.retire(question.id, 'Answered at the computer.')
  // A retired question can still be edited. Each note replaces the one before, so only "Done." is
  // left to write when the message arrives.
  question.edit('40%')
  question.edit('Done.')
  release()
  await later()
  expect(said[0]).toBe('keyboard: Load?')
  expect(said.at(-1)).toBe('edit 1: Load?\n\nDone.')
})

test('silence declines', async () => {
  const { adapter, said } = fakeMessenger()
  const question = createChannelQuestions(log).ask({ adapter, summaryMarkdown: 'Load?', timeoutMs: 1000 })
  await vi.advanceTimersByTimeAsync(1000)
  expect(await question.answer).toBe(false)
  // The message was there in time, so the outcome is written under it and needs no post.
  expect(said.at(-1)).toBe('edit 1: Load?\n\n⌛ No response — cancelled.')
})

test('a question that arrives after its time has no buttons left', async () => {
  const { adapter, said, hold } = fakeMessenger()
  const release = hold()
  createChannelQuestions(log).ask({ adapter, summaryMarkdown: 'Load?', timeoutMs: 1000 })
  await vi.advanceTimersByTimeAsync(1000)
  release()
  await later()
  const silence = '⌛ No response — cancelled.'
  // At the timeout there is no message to edit yet, so the outcome is posted. It is written again
  // once the message arrives, which takes the buttons away.
  expect(said).toEqual(['keyboard: Load?', `post: ${silence}`, `edit 1: Load?\n\n${silence}`])
})

test('a channel that the user has left has no open questions', async () => {
  const [telegram, slack] = [fakeMessenger(), fakeMessenger('slack')]
  const questions = createChannelQuestions(log)
  const old = questions.ask({ adapter: telegram.adapter, summaryMarkdown: 'A?' })
  const current = questions.ask({ adapter: slack.adapter, summaryMarkdown: 'B?' })
  await later()
  questions.retireOutside('slack', 'Gone.')
  await later()
  // Looks at `isOpen` and not at the answer, since the answer of a retired question never settles
  // and awaiting it would hang.
  expect([questions.isOpen(old.id), questions.isOpen(current.id)]).toEqual([false, true])
  expect(telegram.said.at(-1)).toBe('edit 1: A?\n\nGone.')
})
