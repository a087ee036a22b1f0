/*
 * Feeds made-up answers of a model server through `mendWrittenCalls` and reads the mended text
 * back. Three small builders write the server-sent events: one for any delta, one that begins a
 * call, one that carries a piece of its arguments. The tests then put the pieces together again by
 * the index of their call. They check joined arguments, ids within a session, the cost of extreme
 * input, and arguments that nest too deep. The set of taken ids plays the session: a new one with
 * each answer means a new session.
 */
import { expect, test } from 'vitest'
import { mendWrittenCalls } from './writtenCalls.ts'

const event = (delta: object, finish_reason: string | null = null) =>
  `data: ${JSON.stringify({ id: 'x', choices: [{ index: 0, delta, finish_reason }] })}\n\n`
const begin = (index: number, name: string) =>
  event({ tool_calls: [{ index, id: `call-${index}`, function: { name, arguments: '' } }] })
/**
 * Without an id and a name, since only such an event is held back and joined with the next.
 */
const piece = (index: number, text: string) => event({ tool_calls: [{ index, function: { arguments: text } }] })

test('pieces of a written call arrive together, whole and in their place', async () => {
  // The é takes two bytes, so a cut can fall within it. Quote and line feed are escaped, which
  // makes 5 letters of each repetition: 25,014 in all, or 8,338 pieces of three.
  const long = JSON.stringify({ content: 'é"\n'.repeat(5000) })
  const sent = [
    event({ content: 'Now.' }),
    begin(0, 'write'),
    ...long.match(/[^]{1,3}/g)!.map((text) => piece(0, text)),
    begin(1, 'read'),
    piece(1, '{"path":'),
    piece(1, '"a"}'),
    event({}, 'tool_calls'),
    'data: [DONE]\n\n',
  ]
  const bytes = new TextEncoder().encode(sent.join(''))
  const body = new ReadableStream({
    start(controller) {
      // Cut anywhere, also within a letter.
      for (let at = 0; at < bytes.length; at += 997) controller.enqueue(bytes.subarray(at, at + 997))
      controller.close()
    },
  })
  const text = await mendWrittenCalls(new Response(body), new Set()).text()
  const lines = text.split('\n').filter(Boolean)
  // Unjoined, the pieces alone would make more than 8,000 lines.
  expect(lines.length).toBeLessThan(50)
  // The last line is `[DONE]`, which is no JSON.
  const calls = lines.slice(0, -1).flatMap((line) => JSON.parse(line.slice(5)).choices[0].delta.tool_calls ?? [])
  const written = (index: number) =>
    calls.flatMap((call) => (call.index === index ? [call.function.arguments] : [])).join('')
  expect([written(0) === long, written(1)]).toEqual([true, '{"path":"a"}'])
  expect(calls.flatMap(({ id }) => id ?? [])).toEqual(['call-0', 'call-1'])
  expect(text.startsWith(sent[0])).toBe(true)
  // The finishing event contains the word `"tool_calls"` as its reason but has no list of calls,
  // so it must pass unchanged.
  expect(text.endsWith(sent.slice(-2).join(''))).toBe(true)
})

test.each<[what: string, ids: (string | undefined)[], named: string[]]>([
  ['as they are', ['a', 'b'], ['a', 'b']],
  ['counted anew with each answer', ['call_0', 'call_0', 'call_0'], ['call_0', 'call_0_2', 'call_0_3']],
  ['left out', [undefined, ''], [expect.stringMatching(/^call_.{36}$/), expect.stringMatching(/^call_.{36}$/)]],
])('every call of a session has an id of its own: %s', async (_what, ids, named) => {
  // Shared by the answers of one case, so the second `call_0` finds the first one taken and
  // becomes `call_0_2`.
  const taken = new Set<string>()
  const found: string[] = []
  for (const id of ids) {
    const begun = event({ tool_calls: [{ index: 0, id, type: 'function', function: { name: 'ls', arguments: '' } }] })
    // Some repeat it with every piece.
    const next = event({ tool_calls: [{ index: 0, id, function: { arguments: '{}' } }] })
    const text = await mendWrittenCalls(new Response(begun + next), taken).text()
    const used = text.split('\n').flatMap((line) => /"id":"(call_[^"]*|[ab])"/.exec(line)?.[1] ?? [])
    expect(new Set(used).size).toBe(1)
    found.push(used[0])
  }
  expect(found).toEqual(named)
  // The patterns for ids that were left out would also accept the same id twice.
  expect(new Set(found).size).toBe(ids.length)
})

test('a line without an end costs no more than its letters', async () => {
  const chunk = new TextEncoder().encode('a'.repeat(16_000))
  // 2,000 chunks of 16,000 letters. Looking through the whole rest with each chunk would mean
  // about 32 billion letters.
  let left = 2000
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      if (left > 0) controller.enqueue(chunk)
      else controller.close()
      left -= 1
    },
  })
  expect(await mendWrittenCalls(new Response(body), new Set()).text()).toHaveLength(32_000_000)
})

test('thousands of calls of one name cost no more than others', async () => {
  const calls = Array.from({ length: 30_000 }, (_, index) =>
    event({ tool_calls: [{ index, id: 'a', function: { name: 'ls', arguments: '{}' } }] }),
  )
  const taken = new Set<string>()
  const startedAt = performance.now()
  await mendWrittenCalls(new Response(calls.join('')), taken).text()
  // After `a_100` the names are random, so a call costs about a hundred lookups at most, however
  // many came before.
  expect(taken.size).toBe(calls.length)
  expect(performance.now() - startedAt).toBeLessThan(5000)
})

test.each([
  [
    'piece by piece',
    ['{"path":"a","content":', ...Array<string>(600).fill('['), '"b"]}'],
    /^\{"path":"a","content":\[{499}\{$/,
  ],
  ['at once', [`{"content":${'['.repeat(600)}${']'.repeat(600)}}`], /^\{$/],
])('arguments that nest without end are cut off: %s', async (_, pieces, expected) => {
  // The second call shows that a cut touches only the call with that index. In the first case 499
  // brackets and the outer brace still pass, and the next bracket becomes `{`.
  const sent = [begin(0, 'write'), ...pieces.map((text) => piece(0, text)), begin(1, 'ls'), piece(1, '{}')]
  const text = await mendWrittenCalls(new Response(sent.join('')), new Set()).text()
  const written = ['', '']
  for (const line of text.split('\n').filter(Boolean)) {
    const [call] = JSON.parse(line.slice(5)).choices[0].delta.tool_calls
    written[call.index] += call.function.arguments
  }
  expect(written).toEqual([expect.stringMatching(expected), '{}'])
})
