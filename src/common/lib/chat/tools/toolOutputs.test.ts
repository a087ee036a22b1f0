/*
 * Tests how late tool results replace missing outputs, for a single value, for a report changed in
 * place and for a stream of chunks. All three look the call up by id in a map of promises, one of
 * which is already fulfilled and one rejected.
 */
import type { UIMessageChunk } from 'ai'
import { expect, test } from 'vitest'
import { fillToolResultOutput, patchUiToolOutputs, settleToolOutput, type EndedToolCall } from './toolOutputs.ts'

const late = { images: [{ id: 'late' }] }
const pending = new Map<string, Promise<unknown>>([
  ['late', Promise.resolve(late)],
  ['failing', failing()],
])

function failing(): Promise<unknown> {
  const result = Promise.reject(new Error('No GPU'))
  // The promise is rejected before any test awaits it, and without a handler the run would report
  // an unhandled rejection. `result` itself still rejects for whoever awaits it later.
  result.catch(() => {})
  return result
}

// Only `undefined` and `null` count as missing. An empty string or an empty list of images is a
// real output and wins over the pending one, and an id without a pending result keeps what was
// given.
test.each([
  ['late', undefined, late],
  ['late', null, late],
  ['late', '', ''],
  ['late', { images: [] }, { images: [] }],
  ['unknown', null, null],
])('the call "%s" with the output %j settles as %j', async (id, output, settled) => {
  expect(await settleToolOutput(pending, id, output)).toEqual(settled)
})

test('a report is completed in place, and stays without an output when its tool failed', async () => {
  const report: EndedToolCall = { type: 'tool-result', output: undefined }
  await fillToolResultOutput(pending, 'failing', report)
  expect(report).toEqual({ type: 'tool-result', output: undefined })
  // The report still lacks an output after the failure, so the same object can be completed here.
  await fillToolResultOutput(pending, 'late', report)
  expect(report).toEqual({ type: 'tool-result', output: late })
})

test('a stream waits for a late output, so that no chunk overtakes it', async () => {
  const { promise, resolve } = Promise.withResolvers<unknown>()
  const finish: UIMessageChunk = { type: 'finish' }
  const output = (toolCallId: string): UIMessageChunk => ({
    type: 'tool-output-available',
    toolCallId,
    output: undefined,
  })
  const stream = ReadableStream.from([output('slow'), output('failing'), finish])
  // Reading begins while `slow` is still open, so the stream has to hold there with the other
  // chunks behind it. The failed call's chunk then passes unchanged, and the stream goes on to
  // `finish` instead of breaking off.
  const patched = collect(patchUiToolOutputs(stream, new Map([...pending, ['slow', promise]])))
  resolve(late)
  expect(await patched).toEqual([{ ...output('slow'), output: late }, output('failing'), finish])
})

async function collect<Item>(stream: ReadableStream<Item>): Promise<Item[]> {
  const items: Item[] = []
  for await (const item of stream) items.push(item)
  return items
}
