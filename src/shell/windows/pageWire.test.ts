/*
 * Checks that one answer which can't be encoded doesn't harm the others sent with it.
 * `openDocument` plays the browser: it announces a document, lets it send one message to get hold
 * of its `PageDocument`, and gathers the pieces that cross to it. `readable` then turns the
 * gathered text back into messages for the comparison.
 */
import { expect, test } from 'vitest'
import { decodeWire } from '../../common/lib/wireCodec.ts'
import type { DevToolsSession } from '../browser/devTools.ts'
import { MESSAGE_SEPARATOR } from '../page/messages.ts'
import { connectPage, type PageDocument } from './pageWire.ts'

/** A document, and what has reached it. */
async function openDocument() {
  const listeners: Record<string, (event: unknown) => void> = {}
  let arrived = ''
  const page = {
    on: (event: string, listener: (event: unknown) => void) => void (listeners[event] = listener),
    async send(command: string, { arguments: [piece, isLast] = [] }: { arguments?: { value: unknown }[] }) {
      // The real page learns from `isLast` that a text is whole; here a separator marks that
      // place, so that later batches don't run into this one.
      if (command === 'Runtime.callFunctionOn') arrived += `${piece?.value}${isLast?.value ? MESSAGE_SEPARATOR : ''}`
      return { result: { objectId: 'shellSide' } }
    },
  } as unknown as DevToolsSession
  const setup = { binding: 'binding', handover: '', origin: 'app', envVars: {} as never, frameless: false }
  const document = Promise.withResolvers<PageDocument>()
  connectPage({
    page,
    frameId: 'main',
    script: '',
    setup: { ...setup, firstQuestions: [] },
    firstAnswers: () => [],
    // The `PageDocument` is handed out only along with a message, which is why one is sent below.
    receive: (_message, from) => document.resolve(from),
  })
  // Frame, origin and `isDefault` must all match what `connectPage` was given, or the document is
  // ignored.
  const context = { id: 1, uniqueId: '1', origin: 'app', auxData: { frameId: 'main', isDefault: true } }
  listeners['Runtime.executionContextCreated']!({ context })
  listeners['Runtime.bindingCalled']!({ name: 'binding', payload: '["filePath",1]', executionContextId: 1 })
  return { document: await document.promise, messages: () => arrived.split(MESSAGE_SEPARATOR).flatMap(readable) }
}

/**
 * An answer that broke off halfway leaves text that can't be decoded. It counts as nothing, and so
 * does the empty text after a closing separator.
 */
function readable(text: string): unknown[] {
  try {
    return text ? [decodeWire(text)] : []
  } catch {
    return []
  }
}

test('an answer that can’t be told fails for who asked, and the others beside it arrive', async () => {
  let endless: unknown = 1
  // Nested too deep to be encoded, so encoding throws.
  for (let depth = 0; depth < 20_000; depth++) endless = [endless]
  // Longer than one piece of 128 * 1024 = 131,072 characters, so it crosses in several.
  const long = 'x'.repeat(200_000)
  const { document, messages } = await openDocument()
  for (const [id, answer] of ['short', endless, long, [long, endless], 'last'].entries()) {
    document.tell(['answer', id, answer])
  }
  const failure = (id: number) => ['failure', id, expect.stringContaining("The answer can't be told"), undefined]
  // Pieces cross over several turns of the event loop, so the messages are polled for.
  await expect
    .poll(messages)
    .toEqual([['answer', 0, 'short'], failure(1), ['answer', 2, long], failure(3), ['answer', 4, 'last']])
})
