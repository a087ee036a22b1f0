/** The stand-in for llama-server answers as the real one does. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { beforeAll, describe, expect, test } from 'vitest'
import { findFreePort } from '../../src/main/adapters/install/freePort.ts'
import { fakeLlamaServer } from '../fakes/llama-server/start.ts'
import { commonFolder } from '../fakes/tree.ts'
import { answerOf, formOf } from './answers.ts'
import { startModelServer } from './modelServer.ts'
import { embeddingModel, pathOf } from './programs.ts'
import { writeScriptedModel } from './scriptedModel.ts'

/**
 * Both servers get it through their environment. A request that leaves it out shows how each
 * treats a stranger.
 */
const KEY = 'a-key'
const folder = commonFolder()
/** Addresses, those of the stand-ins first. */
const chat: string[] = []
const sentences: string[] = []

/** The stand-in reads from the prompt what to say, the real server's model has learned it by heart. */
const SCRIPT = [
  { when: '', say: 'Hello there, friend.' },
  { when: '!call weather', say: '<tool_call>\n{"name": "weather", "arguments": {"place": "Oslo"}}\n</tool_call>' },
]

/**
 * The context of 2048 tokens is small on purpose: the prompt of 30,000 digits has to exceed it on
 * both servers.
 */
const start = (command: string[], flags: string[]) =>
  startModelServer(command, ['--ctx-size', '2048', ...flags], { LLAMA_API_KEY: KEY })

beforeAll(async () => {
  const [scripted, told] = [join(folder, 'scripted.gguf'), join(folder, 'told.gguf')]
  // This has to be done before the damaged copy is made, which is cut from this file.
  await writeScriptedModel(scripted, SCRIPT)
  await writeFile(told, '{}')
  await writeFile(join(folder, 'said damaged.gguf'), JSON.stringify({ fail: 'damaged' }))
  // The first 5000 bytes end within the metadata, before any tensor, so the real server fails
  // while it reads the key-value pairs.
  await writeFile(join(folder, 'damaged.gguf'), (await readFile(scripted)).subarray(0, 5000))
  const fake = [process.execPath, fakeLlamaServer, '--model']
  const real = [pathOf('llamaServer'), '--model']
  chat.push(await start([...fake, told], ['--jinja']), await start([...real, scripted], ['--jinja']))
  const flags = ['--embedding', '--ubatch-size', '512']
  sentences.push(await start([...fake, told], flags), await start([...real, embeddingModel], flags))
})

/**
 * With `json` it is sent as a POST, without it as a GET. The key goes along unless `withoutKey` is
 * set.
 */
interface Request {
  path: string
  json?: object
  withoutKey?: boolean
}

async function compare(addresses: string[], { path, json, withoutKey }: Request) {
  // `Promise.all` keeps the order of the addresses, whichever server answers first.
  const [fake, real] = await Promise.all(
    addresses.map(async (address) => {
      // Without `json`, `JSON.stringify` gives undefined and the request has no body, which
      // `fetch` requires of a GET.
      const response = await fetch(address + path, {
        method: json ? 'POST' : 'GET',
        headers: { 'content-type': 'application/json', ...(!withoutKey && { authorization: `Bearer ${KEY}` }) },
        body: JSON.stringify(json),
      })
      return formOf(await answerOf(response))
    }),
  )
  expect(fake).toEqual(real)
}

/**
 * What is in `more` stands beside the messages at the top of the body, so a test can add
 * streaming, a limit or tools without repeating the question.
 */
const says = (content: unknown, more: object = {}) => ({
  path: '/v1/chat/completions',
  json: { messages: [{ role: 'user', content }], ...more },
})
const HELLO = '!say Hello there, friend.'
/**
 * This holds the trigger of the second entry, which outranks the empty one, so the real model
 * writes the tool call with the same arguments.
 */
const WEATHER = '!call weather {"place": "Oslo"}'
const figures = { stream: true, timings_per_token: true, stream_options: { include_usage: true } }
/**
 * Only the schema of `place` differs between tests: a plain string works, while a pattern or an
 * unknown type shows how each server takes a schema it can't use.
 */
const tools = (place: object) => ({
  tools: [{ type: 'function', function: { name: 'weather', parameters: { type: 'object', properties: { place } } } }],
})
const picture = { type: 'image_url', image_url: { url: 'data:image/png;base64,iVBORw0KGgo=' } }

describe('a server for chats', () => {
  // The first element of each pair only names the test.
  test.each<[string, Request]>([
    ['its health', { path: '/health', withoutKey: true }],
    ['its models for a stranger', { path: '/v1/models', withoutKey: true }],
    ['a question of a stranger', { ...says(HELLO), withoutKey: true }],
    ['an unknown address of a stranger', { path: '/nowhere', withoutKey: true }],
    ['an unknown address', { path: '/nowhere' }],
    ['an answer', says(HELLO)],
    ['an answer piece by piece', says(HELLO, { stream: true })],
    ['an answer with all figures', says(HELLO, figures)],
    ['how much of the prompt is read', says(HELLO, { ...figures, return_progress: true })],
    ['an answer that is cut off', says(HELLO, { ...figures, max_tokens: 2 })],
    ['a tool call', says(WEATHER, { ...tools({ type: 'string' }) })],
    ['a tool call piece by piece', says(WEATHER, { ...figures, ...tools({ type: 'string' }) })],
    ['a conversation that is too long', says('1234567890 '.repeat(3000))],
    ['a picture for a model without eyes', says([{ type: 'text', text: 'What is it?' }, picture])],
    ['a tool with a pattern it can’t use', says(WEATHER, tools({ type: 'string', pattern: '[A-Z]+' }))],
    ['a tool with a type it doesn’t know', says(WEATHER, tools({ type: 'any' }))],
    ['vectors', { path: '/v1/embeddings', json: { input: 'a boat' } }],
    ['the pieces of a text', { path: '/tokenize', json: { content: 'a boat' } }],
  ])('%s', (_, request) => compare(chat, request))

  // The prompt is far beyond the context, so the count is taken from the error instead of an
  // answer.
  test('counts each digit', async () => {
    const counts = await Promise.all(
      chat.map(async (address) => {
        const headers = { authorization: `Bearer ${KEY}` }
        const body = JSON.stringify(says('1234567890 '.repeat(3000)).json)
        const response = await fetch(`${address}/v1/chat/completions`, { method: 'POST', headers, body })
        const { error } = (await response.json()) as { error: { n_prompt_tokens: number } }
        return error.n_prompt_tokens
      }),
    )
    // 3000 repeats of ten digits are 30,000 digits. The smaller count has to reach that, so
    // neither server may put several digits into one token.
    expect(Math.min(...counts)).toBeGreaterThanOrEqual(30_000)
  })
})

describe('a server for vectors', () => {
  // The second text has 900 words and so at least as many tokens, more than the 512 that
  // `--ubatch-size` allows, and an embedding needs its text in one such batch.
  test.each<[string, Request]>([
    ['two texts', { path: '/v1/embeddings', json: { input: ['a boat', 'a ship'] } }],
    ['a text that is too long', { path: '/v1/embeddings', json: { input: 'boat '.repeat(900) } }],
  ])('%s', (_, request) => compare(sentences, request))
})

// The servers are spawned here directly, since `startModelServer` would wait for a health that
// never comes and ignores what they write.
test('a damaged model ends it, and it says so', async () => {
  const commands = [
    [process.execPath, fakeLlamaServer, '--model', join(folder, 'said damaged.gguf')],
    [pathOf('llamaServer'), '--model', join(folder, 'damaged.gguf')],
  ]
  for (const [program, ...args] of commands) {
    const port = String(await findFreePort(39300, 39800))
    const child = spawn(program!, [...args, '--port', port], { stdio: ['ignore', 'ignore', 'pipe'] })
    // Both are awaited together: the output is read while the program runs, so a full pipe can't
    // hold it up, and its exit isn't missed.
    const [errors, [code]] = await Promise.all([text(child.stderr), once(child, 'exit')])
    // `[^]+` also matches line breaks, so other lines may stand between the two messages, but
    // their order counts. A process ended by a signal would have the code null, not 1.
    expect([code, errors]).toEqual([1, expect.stringMatching(/failed to read key-value pairs[^]+failed to load model/)])
  }
})
