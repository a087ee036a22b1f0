/*
 * Sends two lengths of one conversation to a pretend server, each on its own, and compares how
 * they begin.
 */
import { expect, test } from 'vitest'
import { createResultShortener } from './longResults.ts'
import { readReply } from './refusal.ts'

/** A model's server, which takes 8192 tokens of four letters. */
function answer(body: string): Response {
  const tokens = Math.ceil(body.length / 4)
  const refusal = `request (${tokens} tokens) exceeds the available context size (8192 tokens)`
  return tokens > 8192 ? new Response(refusal, { status: 400 }) : new Response(body)
}

async function sentWith(results: number): Promise<unknown[]> {
  // 8000 letters, some 2000 tokens each: four fit, five are refused.
  const messages = Array.from({ length: results }, () => ({ role: 'tool', content: 'word '.repeat(1600) }))
  const send = async (body: string) => readReply(body, answer(body))
  // A new shortener each time, so neither length inherits the other's cut.
  const { response } = await createResultShortener()(JSON.stringify({ messages }), send)
  return JSON.parse(await response.text()).messages
}

test('a conversation whose results are shortened goes on as it began, so that its server reads only what is new', async () => {
  // Seven results allow about 2330 letters each, six about 2720; both round down to 2048.
  expect((await sentWith(7)).slice(0, 6)).toEqual(await sentWith(6))
})
