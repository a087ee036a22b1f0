/*
 * Runs the close question and the coordinator together on fake timers, with a window that only
 * records what it is told. Messages to the window, reports of a page's work and the quit land in
 * one log, so that their order is checked too. A test sets the work, starts a close, lets pending
 * promises run until the question is out, and answers with the id that the window got.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { CloseAskPayload, CloseChoice, InFlightWorkItem } from '../../../common/types/lifecycle.ts'
import type { ShellWindow } from '../../../shell/types.ts'
import { createCloseAsk } from './closeAsk.ts'
import { createCloseCoordinator } from './closeCoordinator.ts'

const turn = (name: string): InFlightWorkItem => ({ kind: 'chat-turn', name, state: { status: 'queued' } })

let work: InFlightWorkItem[]
/** What happened to the window and the application, in order. */
let log: unknown[]
let closeAsk: ReturnType<typeof createCloseAsk>
let requestClose: () => Promise<unknown>

beforeEach(() => {
  vi.useFakeTimers()
  work = [turn('Holiday')]
  log = []
  closeAsk = createCloseAsk((report) => void log.push(['report', report]))
  requestClose = createCloseCoordinator({
    // Reads the variable at each call, so a test changes what is in flight by assigning it, even
    // while the question is open.
    listInFlightWork: async () => work,
    closeAsk,
    quit: () => void log.push('quit'),
  }).requestClose
})

function createWindow(id = 1) {
  // Holds one listener for each event; a second one for the same event would replace the first.
  const listeners = new Map<string, () => void>()
  const window = {
    id,
    destroyed: false,
    on: (name: string, listener: () => void) => void listeners.set(name, listener),
    focus: async () => void log.push('focus'),
    minimize: async () => void log.push('minimize'),
    push: (channel: string, payload: unknown) => void log.push([channel.replace('lifecycle:', ''), payload]),
  } as unknown as ShellWindow
  return { window, tell: (event: string) => listeners.get(event)?.() }
}

/** The question as the window got it last. */
function asked(): CloseAskPayload {
  return log.flatMap((entry) => (Array.isArray(entry) && entry[0] === 'askClose' ? [entry[1]] : [])).at(-1)
}

const answer = (choice: CloseChoice) => closeAsk.handleCloseAnswer({ requestId: asked().requestId, answer: choice })
/**
 * Runs what is pending without moving the clock, so the refresh that comes once a second doesn't
 * fire.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)

test('with nothing in flight the application quits without a question', async () => {
  work = []
  closeAsk.attachWindow(createWindow().window)
  expect([await requestClose(), log]).toEqual(['quit', ['quit']])
})

test.for<{ choice: CloseChoice; outcome: string; after: unknown[] }>([
  { choice: 'keep', outcome: 'kept-open', after: [['holdSchedules', false]] },
  { choice: 'minimize', outcome: 'kept-open', after: [['holdSchedules', false], 'minimize'] },
  { choice: 'quit', outcome: 'quit', after: ['quit'] },
])('the user decides: $choice', async ({ choice, outcome, after }) => {
  closeAsk.attachWindow(createWindow().window)
  // The second close joins the first: one question is sent, and both get its outcome.
  const closes = [requestClose(), requestClose()]
  await settle()
  const { requestId } = asked()
  expect(log).toEqual([
    ['holdSchedules', true],
    'focus',
    ['askClose', { requestId, items: [turn('Holiday')], more: 0 }],
  ])
  // Neither settles the question: the first has an unknown choice, the second the id of another
  // question.
  closeAsk.handleCloseAnswer({ requestId, answer: 'later' as CloseChoice })
  closeAsk.handleCloseAnswer({ requestId: 'another', answer: 'quit' })
  await settle()
  answer(choice)
  expect(await Promise.all(closes)).toEqual([outcome, outcome])
  expect(log.slice(3)).toEqual(after)

  // The decision is cleared once it is settled, so a later close asks anew under a fresh id.
  void requestClose()
  await settle()
  expect(asked().requestId).not.toBe(requestId)
})

test('the list follows the work until the answer, also when nothing is left', async () => {
  closeAsk.attachWindow(createWindow().window)
  work = ['1', '2', '3', '4', '5', '6', '7'].map(turn)
  void requestClose()
  await settle()
  const { requestId, ...question } = asked()
  expect(question).toEqual({ items: work.slice(0, 5), more: 2 })

  // Keeps only the question itself, at index 0, so the slices below begin with what follows it.
  log = log.slice(-1)
  // At this tick the list equals the one shown, so nothing is sent. Of the next two ticks only the
  // first finds a difference.
  await vi.advanceTimersByTimeAsync(1000)
  work = []
  await vi.advanceTimersByTimeAsync(2000)
  expect(log.slice(1)).toEqual([['closeQuestionChanged', { requestId, items: [], more: 0 }]])

  answer('keep')
  // Would show up as another change if the timer outlived the answer.
  work = [turn('later')]
  await vi.advanceTimersByTimeAsync(2000)
  expect(log.slice(2)).toEqual([['holdSchedules', false]])
})

test('a page that reloads is asked again, with the list as it was shown last', async () => {
  const { window, tell } = createWindow()
  closeAsk.attachWindow(window)
  // No question is open yet, so a page that announces itself here is sent nothing.
  closeAsk.handleCloseBridgeReady(window)
  const closed = requestClose()
  await settle()
  const { requestId } = asked()
  work = [turn('Work')]
  await vi.advanceTimersByTimeAsync(1000)

  log = []
  tell('pageDestroyed')
  // Another window's id doesn't match the attached one, so the log below holds a single askClose.
  closeAsk.handleCloseBridgeReady(createWindow(2).window)
  closeAsk.handleCloseBridgeReady(window)
  expect(log).toEqual([
    ['report', []],
    ['holdSchedules', true],
    ['askClose', { requestId, items: [turn('Work')], more: 0 }],
  ])
  answer('quit')
  expect(await closed).toBe('quit')
})

// In the first three cases the question is never sent. In the last two it is already open, or
// being sent, when the window fails, and that has to end it as well.
test.for([
  { what: 'no window', prepare: () => {} },
  { what: 'a destroyed window', prepare: () => closeAsk.attachWindow({ ...createWindow().window, destroyed: true }) },
  {
    what: 'a page that crashed before',
    prepare: () => {
      const { window, tell } = createWindow()
      closeAsk.attachWindow(window)
      tell('crashed')
    },
  },
  {
    what: 'a page that crashes while it is asked',
    prepare: () => {
      const { window, tell } = createWindow()
      closeAsk.attachWindow(window)
      setTimeout(() => tell('crashed'), 500)
    },
  },
  {
    what: 'a window that refuses the question',
    prepare: () => {
      const { window } = createWindow()
      closeAsk.attachWindow(
        Object.assign(window, {
          // Only the question throws; holdSchedules, which is sent before it, still passes. The
          // coordinator takes the failure for a window that is gone.
          push: (channel: string) => {
            if (channel === 'lifecycle:askClose') throw new Error('Render frame was disposed')
          },
        }),
      )
    },
  },
])('with nobody to ask the application quits: $what', async ({ prepare }) => {
  prepare()
  const closed = requestClose()
  // Just long enough for the crash at 500 ms, and short of the first refresh at 1000.
  await vi.advanceTimersByTimeAsync(500)
  expect([await closed, log.filter((entry) => entry === 'quit')]).toEqual(['quit', ['quit']])
})
