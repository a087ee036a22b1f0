/*
 * Runs `embed` against a small local server whose vectors are letter counts, so that the expected
 * directions can be worked out by hand. The server answers in reverse order, which `embed` has to
 * undo by the index, and refuses long texts with a message that makes `embed` halve them and ask
 * again.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { embed } from './embeddings.ts'

/** Counts the letters a and b, and reads no more than four letters. */
async function startServer() {
  const paths: (string | undefined)[] = []
  const server = createServer(async (request, response) => {
    paths.push(request.url)
    const { input } = (await json(request)) as { input: string[] }
    if (input.some((text) => text.length > 4)) {
      response.statusCode = 500
      response.end('{"error":{"message":"input (6 tokens) is too large to process"}}')
      return
    }
    const count = (text: string, letter: string) => text.split(letter).length - 1
    const data = input.map((text, index) => ({ index, embedding: [count(text, 'a'), count(text, 'b')] }))
    response.end(JSON.stringify({ data: data.toReversed() }))
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void server.close())
  return { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v3`, paths }
}

test('a text that is too long for the model is embedded in parts', async () => {
  const { baseUrl, paths } = await startServer()
  // The longest text has 12 letters, so those above 6 are halved. `aaaaaa` is still refused, and
  // with a limit of 3 `aaaa` becomes two parts as well. The halves `aaaa` and `bbbb` add up to [1,
  // 1], which is [0.71, 0.71] at length 1.
  const vectors = await embed({ baseUrl, model: 'm' }, ['aaaabbbb', 'b', 'aaaaaaaaaaaa'])
  const rounded = vectors.map((vector) => [...vector].map((value) => Number(value.toFixed(2))))
  expect(rounded).toEqual([
    [0.71, 0.71],
    [0, 1],
    [1, 0],
  ])
  expect(new Set(paths)).toEqual(new Set(['/v3/embeddings']))
})

test('a server that has gone is named', async () => {
  await expect(embed({ baseUrl: 'http://127.0.0.1:1', model: 'm' }, ['a'])).rejects.toThrow(
    "The embedding server at http://127.0.0.1:1 can't be reached.",
  )
})
