/*
 * Plays conversations against the handler that createContextFit registers, with a window of 8192
 * tokens, and checks what is shortened after a request was too long. Each send first teaches the
 * shared measure how the last request went, then asks the handler what goes out now. What was
 * learnt carries over, so the order of sends within a test matters.
 */
import { expect, test } from 'vitest'
import { createContextFit } from './contextFit.ts'
import { createTokenMeasure } from './tokenMeasure.ts'

interface Said {
  role: string
  content?: string
  summary?: string
  timestamp: number
}

/** `send` gives what the model reads when the request before was too long, or took so many tokens. */
async function startConversation(said: Said[]) {
  const measure = createTokenMeasure()
  const fit = createContextFit({ measure, window: () => 8192, said: () => said as never })
  let shorten = (_event: { messages: Said[] }) => ({ messages: said })
  // The fake runtime only catches the handler, which replaces the placeholder above.
  await fit.extension({ on: (_name: string, handler: typeof shorten) => void (shorten = handler) } as never)
  return function send(before: 'too long' | number, messages = said) {
    // "too long" becomes NaN and so 0 tokens; a number such as 4321 passes as it is.
    measure.learn({ messages: messages as never }, Number(before) || 0, before === 'too long')
    return shorten({ messages }).messages
  }
}

const said: Said[] = [
  { role: 'user', content: 'Write it.', timestamp: 1 },
  { role: 'user', content: 'so '.repeat(8000), timestamp: 2 },
  { role: 'user', content: 'And now?', timestamp: 3 },
]

test('each time that an answer has no room again, less of what was said goes along', async () => {
  const send = await startConversation(said)
  const lengthAt = (...request: Parameters<typeof send>) => Math.round(send(...request)[1]!.content!.length / 1000)
  // The long message has 24,000 letters and goes whole at first; three refusals leave about 16, 8
  // and 4 thousand.
  expect([lengthAt(0), lengthAt('too long'), lengthAt('too long'), lengthAt('too long')]).toEqual([24, 16, 8, 4])
  // With a new message in the conversation, a refusal starts at 16 again.
  expect(lengthAt('too long', [...said, { role: 'user', content: 'Thanks.', timestamp: 4 }])).toBe(16)
})

test('what was shortened stays the same to the letter, for a local model to read on, and what comes later stays whole', async () => {
  const send = await startConversation(said)
  const shortened = send('too long')
  // The same text under another timestamp must not be taken for the shortened one.
  const later = { ...said[1]!, timestamp: 4 }
  expect(send(4321, [...said, later])).toEqual([...shortened, later])
})

test('a summary that has made room stays whole', async () => {
  const summary = { role: 'compactionSummary', summary: 'so '.repeat(4000), timestamp: 2 }
  const conversation = [summary, said[0]!, { role: 'user', content: 'so '.repeat(3000), timestamp: 4 }, said[2]!]
  const send = await startConversation(conversation)
  // The first refusal leaves even the 9,000 letters after the summary alone; only the second
  // shortens something.
  expect(send('too long')).toEqual(conversation)
  expect(send('too long')).not.toEqual(conversation)
})

test('what the agent has decided stays whole above a long list of files', async () => {
  const decided = 'Tabs, no blanks. '.repeat(100)
  // 1,700 letters of decisions stand above 45,000 of file names, so the list alone can give enough
  // room.
  const summary = `${decided}\n\n<read-files>\n${'src/a.ts\n'.repeat(5000)}</read-files>`
  const send = await startConversation([{ role: 'compactionSummary', summary, timestamp: 1 }, said[2]!])
  const shortened = send('too long')[0]!.summary!
  expect([shortened.startsWith(`${decided}\n`), shortened.length < summary.length / 2]).toEqual([true, true])
})
