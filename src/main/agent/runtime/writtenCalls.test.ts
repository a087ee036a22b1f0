import { expect, test } from 'vitest'
import { gatherWrittenCalls } from './writtenCalls.ts'

const event = (delta: object, finish_reason: string | null = null) =>
  `data: ${JSON.stringify({ id: 'x', choices: [{ index: 0, delta, finish_reason }] })}\n\n`
const begin = (index: number, name: string) =>
  event({ tool_calls: [{ index, id: `call-${index}`, function: { name, arguments: '' } }] })
const piece = (index: number, text: string) => event({ tool_calls: [{ index, function: { arguments: text } }] })

test('pieces of a written call arrive together, whole and in their place', async () => {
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
  const text = await gatherWrittenCalls(new Response(body)).text()
  const lines = text.split('\n').filter(Boolean)
  expect(lines.length).toBeLessThan(50)
  const calls = lines.slice(0, -1).flatMap((line) => JSON.parse(line.slice(5)).choices[0].delta.tool_calls ?? [])
  const written = (index: number) =>
    calls.flatMap((call) => (call.index === index ? [call.function.arguments] : [])).join('')
  expect([written(0) === long, written(1)]).toEqual([true, '{"path":"a"}'])
  expect(calls.flatMap(({ id }) => id ?? [])).toEqual(['call-0', 'call-1'])
  expect(text.startsWith(sent[0])).toBe(true)
  expect(text.endsWith(sent.slice(-2).join(''))).toBe(true)
})
