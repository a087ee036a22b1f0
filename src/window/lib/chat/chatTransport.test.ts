/*
 * Runs the kernel chat transport against a fake main process. open() supplies stubbed calls and a
 * set of listeners, and its emit plays numbered kernel events to whoever is subscribed. The cases
 * then compare three things: the words read from the stream, what reached onChunk and onRag, and
 * whether any listener is left. Since events are only heard while a listener is subscribed, the
 * moment at which a case emits is part of what it tests.
 */
import { expect, test, vi } from 'vitest'
import type { ChatTurnResumeResult } from '../../../common/types/chat.ts'
import type { KernelEvent, KernelEventPayload } from '../../../common/types/kernel.ts'
import type { ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import { createKernelChatTransport, type KernelChatTransportDeps } from './chatTransport.ts'

function open(deps: Partial<KernelChatTransportDeps> = {}) {
  // Its size shows whether the transport has unsubscribed.
  const listeners = new Set<(event: KernelEvent) => void>()
  const seen: unknown[] = []
  const cancelTurn = vi.fn()
  let seq = 0
  const transport = createKernelChatTransport({
    submitTurn: async () => ({ success: true, turnId: 't1' }),
    resumeTurn: async () => ({ success: true, active: false }),
    cancelTurn,
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    onChunk: (chunk) => seen.push(chunk),
    onRag: (key, text) => seen.push([key, text]),
    ...deps,
  })
  // Numbers go up by one unless a case sets its own, and counting goes on from there: after an
  // event at 11 the next gets 12.
  const emit = (payload: KernelEventPayload, at = seq + 1) => {
    seq = at
    for (const listener of listeners) listener({ ...payload, scope: { kind: 'global' }, seq })
  }
  return {
    transport,
    listeners,
    seen,
    cancelTurn,
    emit,
    say: (
      text: string,
      { turnId = 't1', conversationKey = 'c', at }: { turnId?: string; conversationKey?: string; at?: number } = {},
    ) => emit({ type: 'chat-chunk', conversationKey, turnId, chunk: word(text) }, at),
    done: (turnId = 't1') => emit({ type: 'chat-turn-done', conversationKey: 'c', turnId }),
    // The body brings its own "messages" to show that the real ones win when the request is put
    // together.
    send: (abortSignal?: AbortSignal) =>
      transport.sendMessages({
        chatId: 'c',
        messages: [{ id: 'm', role: 'user', parts: [] }],
        trigger: 'submit-message',
        messageId: undefined,
        abortSignal,
        body: { systemPrompt: 's', messages: 'replaced' },
      }),
  }
}

const word = (delta: string): ZmbxUiMessageChunk => ({ type: 'text-delta', id: 'x', delta })

/**
 * The loop ends only when the stream closes, so a turn that is never closed shows as a test that
 * times out. A null stream gives an empty list.
 */
async function wordsOf(stream: ReadableStream<unknown> | null): Promise<string[]> {
  const words: string[] = []
  for await (const chunk of stream ?? []) words.push((chunk as { delta: string }).delta)
  return words
}

test('a turn is read whole although it speaks before its id is known, and nothing of another turn gets in', async () => {
  // Speaks from inside the submit call, when the transport can't know the turn's id yet. Using
  // chat before its declaration works because this runs only on send.
  const submitTurn = vi.fn(async () => {
    chat.say('early ')
    chat.emit({ type: 'chat-rag', conversationKey: 'c', turnId: 't1', sourceText: 'a.pdf' })
    chat.say('foreign', { conversationKey: 'other' })
    chat.say('old', { turnId: 't0' })
    chat.done('t0')
    return { success: true as const, turnId: 't1' }
  })
  const chat = open({ submitTurn })
  const stream = await chat.send()
  chat.say('late')
  chat.done()
  chat.done()
  chat.say('ghost')
  // Left out are "foreign" from another conversation, "old" from turn t0 and "ghost" after the
  // end. The done of t0 must not end t1, or "late" would be missing.
  expect(await wordsOf(stream)).toEqual(['early ', 'late'])
  expect(chat.seen).toEqual([word('early '), ['c', 'a.pdf'], word('late')])
  expect(submitTurn).toHaveBeenCalledWith({
    systemPrompt: 's',
    conversationKey: 'c',
    trigger: 'submit-message',
    messages: [{ id: 'm', role: 'user', parts: [] }],
  })
  expect(chat.listeners.size).toBe(0)
  // The same turn id comes a second time, so the end of the first turn must not be held against
  // it.
  const next = await chat.send()
  chat.say('again')
  chat.done()
  expect(await wordsOf(next)).toEqual(['early ', 'again'])
})

test('a resumed turn goes on exactly where its replay ends', async () => {
  const resumeTurn = async (): Promise<ChatTurnResumeResult> => {
    // The replay reaches up to 10, so the event at 9 is a repeat and dropped, while the one at 11
    // is kept and follows the replayed chunk. The done after it gets 12.
    chat.say('in the replay already', { at: 9 })
    chat.say('after it', { at: 11 })
    return { success: true, active: true, turnId: 't1', chunks: [word('replayed')], sequence: 10 }
  }
  const chat = open({ resumeTurn })
  const stream = await chat.transport.reconnectToStream({ chatId: 'c' })
  chat.done()
  expect(await wordsOf(stream)).toEqual(['replayed', 'after it'])
  expect(chat.seen).toEqual([word('replayed'), word('after it')])
})

// Both cases look the same to the caller: null and no listener left. The failure of the main
// process isn't passed on.
test.each([
  ['no turn runs', async () => ({ success: true, active: false }) as const],
  [
    'the main process fails',
    async () => {
      throw new Error('gone')
    },
  ],
])('there is nothing to resume when %s', async (_case, resumeTurn) => {
  const chat = open({ resumeTurn })
  expect([await chat.transport.reconnectToStream({ chatId: 'c' }), chat.listeners.size]).toEqual([null, 0])
})

test('a refused turn fails with the words of the main process and leaves nothing behind', async () => {
  const chat = open({ submitTurn: async () => ({ success: false, error: 'busy' }) })
  // The anchors make sure that nothing is put before or after the words.
  await expect(chat.send()).rejects.toThrow(/^busy$/)
  expect(chat.listeners.size).toBe(0)
})

test('a stop reaches the turn, also one that was pressed before its id was known', async () => {
  const [early, late] = [new AbortController(), new AbortController()]
  const chat = open()
  const sending = chat.send(early.signal)
  // Comes before the submit call has been awaited, so the transport has to remember the stop and
  // pass it on once it knows t1.
  early.abort()
  const first = await sending
  expect(chat.cancelTurn.mock.calls).toEqual([['c', 't1']])
  // Ends the first turn and lets go of its stream, so that the second send starts without
  // leftovers.
  chat.done()
  await first.cancel()

  const stream = await chat.send(late.signal)
  late.abort()
  // The mock keeps its earlier calls, so the first pair is the stop from before and the second is
  // the new one.
  expect(chat.cancelTurn.mock.calls).toEqual([
    ['c', 't1'],
    ['c', 't1'],
  ])
  // A chat that has enough only stops listening.
  await stream.cancel()
  expect([chat.listeners.size, chat.cancelTurn.mock.calls.length]).toEqual([0, 2])
})
