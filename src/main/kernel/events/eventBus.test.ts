/*
 * Drives a whole event bus through its public functions and compares two views of it: the events
 * that a listener collects, and the snapshot that a reloading window would get. Each test starts
 * with a new bus and an empty event list, so sequence numbers count from 1 and can be written out.
 * Time is faked, because chat deltas and narration are held for 32 ms and leave only when a test
 * advances the clock or something flushes them.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { labelled } from '../../../common/lib/codedTexts.ts'
import type { KernelEvent } from '../../../common/types/kernel.ts'
import type { ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import type { ShellWindow } from '../../../shell/types.ts'
import { createEventBus, type EventBus } from './eventBus.ts'

let bus: EventBus
let events: KernelEvent[]

beforeEach(() => {
  // Must come before any delta is emitted, or its flush timer would run on the real clock.
  vi.useFakeTimers()
  bus = createEventBus()
  events = []
  // This listener needs no window, so events are collected in the tests that set none.
  bus.onKernelEvent((event) => void events.push(event))
})

const text = (id: string, delta: string): ZmbxUiMessageChunk => ({ type: 'text-delta', id, delta })
/**
 * The two times sit where the chat stream looks for them when it joins reasoning deltas.
 */
const thought = (delta: string, reasoningStarted: number, reasoningFinished: number): ZmbxUiMessageChunk => ({
  type: 'reasoning-delta',
  id: 'r',
  delta,
  providerMetadata: { zmbx: { reasoningStarted, reasoningFinished } },
})
const service = (serviceName: string, status: string) => ({ serviceName, status }) as ApiServiceInformation
const fakeWindow = (push: ShellWindow['push'], destroyed = false) => ({ push, destroyed }) as ShellWindow
/**
 * Leaves out events of other types, so an empty result means that no chunk has gone out yet.
 */
const chunks = () => events.flatMap((event) => (event.type === 'chat-chunk' ? [event.chunk] : []))

test('the current window gets each event under the next number; taps and windows that fail hurt nobody', () => {
  const received: unknown[] = []
  const receive = (name: string) => (_channel: string, event: unknown) => {
    received.push([name, (event as KernelEvent).seq])
  }
  // Throws on every event from here on; the collecting listener and the windows must still get
  // theirs.
  bus.onKernelEvent(() => {
    throw new Error('broken tap')
  })
  // Takes number 1 with no window set. The number is spent and nothing is sent later to make up
  // for it, so the first window starts at 2.
  bus.emitStored('grants')
  bus.setKernelEventWindow(fakeWindow(receive('first')))
  bus.emitStored('grants')
  bus.setKernelEventWindow(
    fakeWindow(() => {
      throw new Error('gone')
    }),
  )
  bus.emitStored('grants')
  // This window would record what it receives, so the absence of 'destroyed' in the list below
  // shows that its push was not called for event 4.
  bus.setKernelEventWindow(fakeWindow(receive('destroyed'), true))
  bus.emitStored('grants')
  bus.setKernelEventWindow(fakeWindow(receive('second')))
  bus.emitStored('conversation', 'conv-1')

  // Events 3 and 4 met a window that threw and one that was destroyed, yet both used up a number:
  // the second window begins at 5.
  expect(received).toEqual([
    ['first', 2],
    ['second', 5],
  ])
  expect(events.at(-1)).toStrictEqual({
    type: 'stored',
    kind: 'conversation',
    id: 'conv-1',
    scope: { kind: 'global' },
    seq: 5,
  })
})

test('the snapshot keeps the latest record of each service that has a name', () => {
  bus.emitServiceUpdate(service('ai-backend', 'notYetStarted'))
  bus.emitServiceUpdate(service('llamacpp-backend', 'running'))
  bus.emitServiceUpdate(service('ai-backend', 'running'))
  // A service without a name is announced but not kept, which is why the sequence below is 4 while
  // two services remain.
  bus.emitServiceUpdate(service('', 'running'))

  // The newer 'ai-backend' record takes the place of the older one, and a Map keeps a key where it
  // was first set, so it still comes first.
  expect(bus.getKernelSnapshot()).toMatchObject({
    sequence: 4,
    state: { services: [service('ai-backend', 'running'), service('llamacpp-backend', 'running')] },
  })
})

test('an open agent turn keeps its state and a merged log; what belongs to another turn changes nothing', () => {
  bus.beginAgentTurnSnapshot('s1', 't1')
  const turn1 = { kind: 'text', runKey: 't1', conversationKey: 's1' } as const
  bus.emitQueueEvent({ ...turn1, action: 'enqueued', queueDepth: 3, position: 3 })
  bus.emitAgentTurnState('s1', 't1', 'paused', { kind: 'question', summary: 'Which one?' })
  // Each delta is sent as its own event, but the log joins neighbours with the same type and id:
  // 'Hel' and 'lo' become one chunk 'Hello', and 'b' starts another.
  for (const delta of ['Hel', 'lo']) bus.emitAgentChunk('s1', 't1', text('a', delta))
  bus.emitAgentChunk('s1', 't1', text('b', '!'))
  bus.emitAgentToolProgress('s1', 't1', 'call', 'shell', 'half')
  bus.emitAgentToolProgress('s1', 't1', 'call', 'shell', 'all')
  // The call id is also the name of a method that plain objects inherit. The log must treat it as
  // an ordinary key and not find that method in place of a list.
  bus.emitAgentToolImage('s1', 't1', 'toString', 'data:', 'Chart')
  // Turn 'stray' is not the open one of 's1': its two events go out and are counted, but the log
  // stays as it was.
  bus.emitAgentChunk('s1', 'stray', text('b', '?'))
  bus.emitAgentToolImage('s1', 'stray', 'call', 'data:', 'Chart')
  const ids = { sessionId: 's1', turnId: 't1' }
  const turn = {
    ...ids,
    chunks: [text('a', 'Hello'), text('b', '!')],
    toolProgress: { call: 'all' },
    toolImages: {
      toString: [{ ...ids, type: 'agent-tool-image', toolCallId: 'toString', dataUri: 'data:', label: 'Chart' }],
    },
  }
  const paused = {
    ...turn,
    state: 'paused',
    pauseReason: { kind: 'question', summary: 'Which one?' },
    queuePosition: 3,
  }
  // Ten events: one for the queue, one state, three chunks, two of progress, one image and two of
  // the stray turn.
  expect(bus.getKernelSnapshot()).toMatchObject({ sequence: 10, state: { agentTurns: [paused] } })

  // A queue event without a position takes the turn out of line, and the next state without a
  // reason clears the pause. The strict comparison below fails if either key is left behind, even
  // as undefined.
  bus.emitQueueEvent({ ...turn1, action: 'started', queueDepth: 2 })
  bus.emitAgentTurnState('s1', 't1', 'running')
  expect(bus.getKernelSnapshot().state.agentTurns).toStrictEqual([{ ...turn, state: 'running' }])
  // Queue events are scoped to the conversation, events of the turn itself to its run.
  expect(events.slice(0, 3).map((event) => event.scope)).toEqual([
    { kind: 'chat', conversationKey: 's1' },
    { kind: 'run', runId: 't1' },
    { kind: 'run', runId: 't1' },
  ])

  // Only the window saves answers, and it may be reloading.
  bus.emitAgentTurnDone('s1', 't1')
  // The turn has chunks, so it stays in the snapshot, marked as ended, until a 'stored' event for
  // its session shows that the answer was saved.
  expect(bus.getKernelSnapshot().state.agentTurns).toMatchObject([{ ...turn, ended: true }])
  bus.emitStored('session', 's1')
  expect(bus.getKernelSnapshot().state.agentTurns).toEqual([])
})

test('chat deltas of one part wait 32 ms for each other, and never fall behind what follows them', () => {
  bus.beginChatTurnSnapshot('c', 't')
  bus.emitChatChunk('c', 't', text('0', 'Hel'))
  vi.advanceTimersByTime(20)
  bus.emitChatChunk('c', 't', text('0', 'lo'))
  // 31 ms after the first delta. The second one, at 20 ms, joined it without restarting the timer,
  // so one more millisecond sends both as 'Hello'.
  vi.advanceTimersByTime(11)
  expect(chunks()).toEqual([])
  vi.advanceTimersByTime(1)
  expect(chunks()).toEqual([text('0', 'Hello')])

  // Four ways to end a wait without the clock: another id sends '.', another type sends 'Next', a
  // chunk that is no delta sends the joined reasoning, and reading the turn sends 'tail'.
  bus.emitChatChunk('c', 't', text('0', '.'))
  bus.emitChatChunk('c', 't', text('1', 'Next'))
  bus.emitChatChunk('c', 't', thought('th', 100, 110))
  // The joined delta keeps the start of the first piece, 100, and takes the finish of the last,
  // 120; the 999 is dropped.
  bus.emitChatChunk('c', 't', thought('inking', 999, 120))
  bus.emitChatChunk('c', 't', { type: 'finish' })
  bus.emitChatChunk('c', 't', text('2', 'tail'))
  const all = [
    text('0', 'Hello'),
    text('0', '.'),
    text('1', 'Next'),
    thought('thinking', 100, 120),
    { type: 'finish' },
    text('2', 'tail'),
  ]
  // Reading flushes 'tail' before it takes the number, so the six chunks and sequence 6 agree.
  expect(bus.getChatTurnChunks('c', 't')).toEqual({ chunks: all, sequence: 6 })

  bus.emitChatChunk('c', 't', text('2', '?'))
  // Sources are sent at once and do not flush the turn, so this event overtakes the '?' that is
  // still held.
  bus.emitChatRag('c', 't', null)
  bus.endChatTurn('c', 't')
  // The turn is closed, so nothing holds this delta: it goes out immediately and is logged
  // nowhere.
  bus.emitChatChunk('c', 't', text('2', 'late'))
  vi.runAllTimers()
  expect(events.slice(6)).toMatchObject([
    { type: 'chat-rag', sourceText: null },
    { chunk: text('2', '?') },
    { type: 'chat-turn-done' },
    { chunk: text('2', 'late') },
  ])
  expect(bus.getKernelSnapshot().state.chatTurns).toEqual([])
})

test('a reloaded window learns where a chat turn stands in line', () => {
  const turn = { runKey: 't', kind: 'text', conversationKey: 'c', queueDepth: 0 } as const
  bus.beginChatTurnSnapshot('c', 't')
  // Takes a snapshot after each step: 'enqueued' stores the position, and 'started', which has
  // none, removes the queue entry.
  const told = ([{ action: 'enqueued', position: 1 }, { action: 'started' }] as const).map((step) => {
    bus.emitQueueEvent({ ...turn, ...step })
    return bus.getKernelSnapshot().state.chatTurns[0]?.queued?.position
  })
  expect(told).toEqual([1, undefined])
})

test('a snapshot first sends what chat turns hold back, so that its number covers their logs', () => {
  bus.beginChatTurnSnapshot('c', 't', 'u1')
  bus.emitChatChunk('c', 't', text('0', 'x'))

  // The held 'x' leaves while the snapshot is being taken, so the number is 1 and not 0, and the
  // log already contains it. A window that goes on after 1 neither misses the chunk nor gets it
  // twice.
  expect(bus.getKernelSnapshot()).toStrictEqual({
    scope: { kind: 'global' },
    sequence: 1,
    state: {
      services: [],
      agentTurns: [],
      activeArtifactRun: null,
      activities: [],
      inferenceProfile: null,
      chatTurns: [{ conversationKey: 'c', turnId: 't', promptId: 'u1', chunks: [text('0', 'x')] }],
    },
  })
})

test("the media specialist's narration is joined by kind and run, and precedes its next step", () => {
  const narrate = (runKey: string, kind: 'text' | 'reasoning', piece: string) =>
    bus.emitMediaAgentEvent(runKey, { type: 'narration-delta', kind, text: piece })
  // Empties the list as it reads, so each call returns only what was sent since the previous one.
  const told = () => events.splice(0).map((event) => event.type === 'media-agent-event' && [event.runKey, event.event])
  for (const piece of ['Think', 'ing', '…']) narrate('a', 'reasoning', piece)
  // Each run holds its own narration, so a piece of 'b' does not push out what 'a' is holding.
  narrate('b', 'reasoning', 'Other')
  expect(told()).toEqual([])
  vi.advanceTimersByTime(32)
  expect(told()).toEqual([
    ['a', { type: 'narration-delta', kind: 'reasoning', text: 'Thinking…' }],
    ['b', { type: 'narration-delta', kind: 'reasoning', text: 'Other' }],
  ])

  // From here no time passes: a change of kind sends 'Hm', the phase sends 'Done' ahead of itself,
  // and the end of the run sends 'Bye'.
  narrate('a', 'reasoning', 'Hm')
  narrate('a', 'text', 'Done')
  bus.emitMediaAgentEvent('a', { type: 'phase', phase: 'running-tool' })
  narrate('a', 'text', 'Bye')
  bus.endMediaAgentRun('a')
  expect(told()).toEqual([
    ['a', { type: 'narration-delta', kind: 'reasoning', text: 'Hm' }],
    ['a', { type: 'narration-delta', kind: 'text', text: 'Done' }],
    ['a', { type: 'phase', phase: 'running-tool' }],
    ['a', { type: 'narration-delta', kind: 'text', text: 'Bye' }],
  ])
})

test('the executing media run is remembered with its items until it is done', () => {
  const run = { runId: 'r', mode: 'imageGen', workflow: 'Draw', phase: 'queued' } as const
  const item = (id: string, state: 'queued' | 'done') =>
    ({ id, state, type: 'image', mode: 'imageGen', imageUrl: '', settings: {} }) as const
  bus.beginArtifactRunSnapshot(run)
  bus.emitArtifactItem({ runId: 'r' }, item('1', 'queued'))
  bus.emitArtifactItem({ runId: 'r' }, item('2', 'queued'))
  // Replaces the first item in place: the order stays 1, 2. Item 3 and the later failure belong to
  // another run and leave no trace in the snapshot.
  bus.emitArtifactItem({ runId: 'r' }, item('1', 'done'))
  bus.emitArtifactItem({ runId: 'other' }, item('3', 'done'))
  bus.emitArtifactPhase({ runId: 'r' }, 'running', { current: 3, max: 20 })
  bus.emitArtifactPhase({ runId: 'other' }, 'failed', undefined, 'No')
  const items = [item('1', 'done'), item('2', 'queued')]
  const active = () => bus.getKernelSnapshot().state.activeArtifactRun
  expect(active()).toStrictEqual({ ...run, phase: 'running', progress: { current: 3, max: 20 }, items })

  // A phase without progress clears the 3 of 20 from before.
  bus.emitArtifactPhase({ runId: 'r' }, 'loading-model')
  expect(active()).toStrictEqual({ ...run, phase: 'loading-model', items })
  // The end of another run must not clear the one that is executing.
  bus.emitArtifactDone({ runId: 'other' }, 'failed', 'No')
  expect(active()).not.toBeNull()
  bus.emitArtifactDone({ runId: 'r' }, 'completed')
  expect(active()).toBeNull()
})

test('activities stay in the snapshot until they end; failures go to their conversation', () => {
  const activity = {
    id: 'a',
    category: 'backend',
    ...labelled('doing/reload-model'),
    state: 'active',
    scope: { kind: 'chat', conversationKey: 'c' },
  } as const
  // The activity carries its own scope; a chat scope becomes the scope of the event, as the last
  // assertion checks.
  bus.emitActivity('begin', activity)
  expect(bus.getKernelSnapshot().state.activities).toEqual([activity])
  bus.emitActivity('end', { ...activity, state: 'done' })
  expect(bus.getKernelSnapshot().state.activities).toEqual([])
  const failure = { code: 'backend/not-ready', userMessage: 'It did not start', surface: 'silent' } as const
  bus.emitFailure({ ...failure, context: { conversationKey: 'c' } })
  // An empty conversation key names no conversation, so this failure goes to the global scope.
  bus.emitFailure({ ...failure, context: { conversationKey: '' } })

  const chat = { kind: 'chat', conversationKey: 'c' }
  expect(events).toMatchObject([
    { type: 'activity', action: 'begin', scope: chat },
    { type: 'activity', action: 'end', scope: chat },
    { type: 'error', error: failure, scope: chat },
    { type: 'error', error: failure, scope: { kind: 'global' } },
  ])
})
