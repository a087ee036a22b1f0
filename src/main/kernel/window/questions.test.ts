/*
 * Plays the page's side of the exchange: `ask` pushes a question to a fake window, its id lands in
 * `asked`, and the tests feed that id back through `heard` and `answer`. The window is looked up
 * at each push, so setting it to undefined takes it away from questions that are already open.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createQuestions, type QuestionNews } from './questions.ts'

const card = { kind: 'home-agent-confirm', conversationKey: 'c', summaryMarkdown: 'Change it?' } as const

let window: { destroyed: boolean; push(channel: string, payload: { requestId: string }): void } | undefined
/** Ids of what was pushed, in order. */
let asked: string[]
let questions: ReturnType<typeof createQuestions>

beforeEach(() => {
  vi.useFakeTimers()
  asked = []
  window = { destroyed: false, push: (_channel, { requestId }) => void asked.push(requestId) }
  questions = createQuestions(() => window as never)
})
// Whatever way a question ended, it must have left the map and stopped its repeat timer.
afterEach(() => {
  expect([questions.openQuestions(), vi.getTimerCount()]).toEqual([0, 0])
  vi.useRealTimers()
})

test('each question gets its own answer, whatever the order; news settle nothing, and a second answer changes nothing', async () => {
  const news: QuestionNews[] = []
  const coded = { code: 'file/no-right' }
  const first = questions.ask('chat:ask', card, { onNews: (told) => news.push(told) })
  const second = questions.ask('artifact:request', { kind: 'artifact-check-models', requiredModels: [] })
  const third = questions.ask('permissions:prompt', { kind: 'is-remote' })
  const [one, two, three] = asked as [string, string, string]
  questions.answer({ requestId: three, error: 'No', cancelled: true })
  // An `error` decides before `result` is looked at, so this rejects.
  questions.answer({ requestId: two, error: 'No access', coded, result: 'ignored' } as never)
  questions.answer({ requestId: one, progress: true, phase: 'generating' })
  questions.answer({ requestId: one, result: false })
  questions.answer({ requestId: one, result: true })
  questions.answer({ requestId: 'unknown', error: 'late' })
  await expect(third).rejects.toMatchObject({ message: 'No', cancelled: true })
  await expect(second).rejects.toMatchObject({ message: 'No access', coded })
  expect([await first, news]).toEqual([false, [{ requestId: one, progress: true, phase: 'generating' }]])
})

test('a page that loads is asked until it has heard, and so is the one after it', async () => {
  const answer = questions.ask('chat:ask', card)
  const id = asked[0]!
  // Pushed at once and again at 1000 and 2000 ms, with the same id each time.
  await vi.advanceTimersByTimeAsync(2500)
  expect(asked).toEqual([id, id, id])
  questions.heard(id)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked).toHaveLength(3)

  questions.askNextPage()
  // `askNextPage` only restarts the timer, so the fourth push comes a second later.
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toHaveLength(4)
  questions.heard(id)
  questions.answer({ requestId: id, result: true })
  expect(await answer).toBe(true)
})

test('a question ends with whoever asked, with its window, and with the page in which a download went on', async () => {
  const turn = new AbortController()
  const stopped = questions.ask('chat:ask', card, { signal: turn.signal })
  turn.abort()
  await expect(stopped).rejects.toThrow('The turn was cancelled')
  // A signal that is already aborted fails before anything is pushed, so the last id in `asked`
  // below is the download's.
  await expect(questions.ask('chat:ask', card, { signal: turn.signal })).rejects.toThrow('The turn was cancelled')

  const download = questions.ask('permissions:prompt', { kind: 'download', models: [], skipConfirmation: false })
  // Settles nothing yet, but binds the question to this page; without it, the next page would be
  // asked instead.
  questions.answer({ requestId: asked.at(-1)!, answered: true })
  questions.askNextPage()
  await expect(download).rejects.toThrow('The app window was replaced')

  const orphaned = questions.ask('chat:ask', card)
  questions.reject('The app window was replaced')
  await expect(orphaned).rejects.toThrow('The app window was replaced')
  const late = questions.ask('chat:ask', card)
  window = undefined
  // The expectation is attached before the clock moves, so the rejection at the next repeat has a
  // handler when it comes.
  const unheard = expect(late).rejects.toThrow('No renderer window available for the request')
  await vi.advanceTimersByTimeAsync(1000)
  await unheard
})
