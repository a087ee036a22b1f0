/**
 * The final value of a tool call. A tool that reports progress hands back a sequence, of which the model client counts
 * every item but the last as provisional and may stop listening before the last one exists; a media run takes minutes.
 */
export async function awaitToolExecute(result: unknown): Promise<unknown> {
  if (!isAsyncIterable(result)) return result
  let last: unknown
  for await (const item of result) last = item
  return last
}

function isAsyncIterable(value: unknown): value is AsyncIterable<unknown> {
  return typeof value === 'object' && value !== null && Symbol.asyncIterator in value
}
