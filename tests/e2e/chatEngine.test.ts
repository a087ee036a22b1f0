import { cp, mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ChatModelConfig, ChatTurnRequest } from '../../src/common/types/chat.ts'
import type { HostApi } from '../../src/common/types/hostApi.ts'
import type { KernelEvent } from '../../src/common/types/kernel.ts'
import { installFakeLlamaServer } from '../fakes/llama-server/start.ts'
import { startModelEndpoint, streamed, type ModelEndpoint } from '../fakes/modelEndpoint.ts'
import { startApp, type App, type AppFolders } from './app.ts'

/** The page as the test's functions see it there. */
type Page = typeof globalThis & { hostApi: HostApi; events: KernelEvent[] }

const MODEL = 'maker/small-GGUF/small.gguf'
const local: ChatModelConfig = {
  backend: 'llamaCPP', modelId: MODEL, timingsPerToken: true,
  readiness: { serviceName: 'llamacpp-backend', llmModelName: MODEL },
}

/** By the clock: a window that nobody sees may draw no frames. */
const polling = 20

let app: App
let provider: ModelEndpoint

async function installModelServer({ resources }: AppFolders) {
  const server = join(resources, 'LlamaCPP', 'llama-cpp', 'llama-server')
  const model = join(resources, 'models', 'LLM', 'ggufLLM', MODEL.replace('/', '---'))
  for (const file of [server, model]) await mkdir(dirname(file), { recursive: true })
  await installFakeLlamaServer(server)
  await writeFile(model, JSON.stringify({ pieceMs: 5 }))
}

beforeAll(async () => {
  provider = await startModelEndpoint(response => response.writeHead(200).end(streamed('From afar.')))
  app = await startApp({ prepare: installModelServer })
  await collectEvents()
})
afterAll(async () => {
  await app?.stop()
  await provider.stop()
})

/** Keeps what the main process tells the window from here on. */
async function collectEvents() {
  await app.page.waitForFunction(() => 'hostApi' in globalThis, undefined, { polling })
  await app.page.evaluate(() => {
    const page = globalThis as Page
    page.events = []
    page.hostApi.onKernelEvent(event => void page.events.push(event))
  })
}

const request = (conversationKey: string, prompt: string, changes: Partial<ChatTurnRequest> = {}): ChatTurnRequest => ({
  conversationKey, trigger: 'submit-message', systemPrompt: null, model: local, tools: [],
  messages: [{ id: 'question', role: 'user', parts: [{ type: 'text', text: prompt }] }],
  persist: { meta: { presetName: 'Assistant' }, ragHashes: [], lastMainKey: conversationKey },
  ...changes,
})

async function submit(turn: ChatTurnRequest): Promise<string> {
  const answer = await app.hostApi.chat.submitTurn(turn)
  if (!answer.success) throw new Error(answer.error)
  return answer.turnId
}

/** Waits until the window has heard that the turn is done; gives the kinds of its chunks, its text and its failures. */
async function finished(turnId: string) {
  const handle = await app.page.waitForFunction(id => {
    const own = (globalThis as Page).events.filter(event => 'turnId' in event && event.turnId === id)
    if (own.at(-1)?.type !== 'chat-turn-done') return undefined
    return own.flatMap(event => (event.type === 'chat-chunk' ? [event.chunk] : []))
  }, turnId, { polling })
  const chunks = (await handle.jsonValue()) ?? []
  return {
    last: chunks.at(-1)?.type,
    pieces: chunks.filter(({ type }) => type === 'text-delta').length,
    text: chunks.map(chunk => (chunk.type === 'text-delta' ? chunk.delta : '')).join(''),
    errors: chunks.flatMap(chunk => (chunk.type === 'error' || chunk.type === 'tool-output-error' ? [chunk.errorText] : [])),
  }
}

const heard = (turnId: string, text: string) => app.page.waitForFunction(([id, expected]) =>
  (globalThis as Page).events.some(event =>
    event.type === 'chat-chunk' && event.turnId === id && event.chunk.type === 'text-delta' && event.chunk.delta.includes(expected)),
[turnId, text] as const, { polling })

async function storedAnswer(conversationKey: string): Promise<string> {
  const stored = await app.hostApi.conversations.bootstrap()
  const thread = stored.status === 'ok' ? stored.threads.find(({ id }) => id === conversationKey) : undefined
  const message = thread?.messages.at(-1) as { parts: { type: string; text?: string }[] } | undefined
  return message?.parts.map(({ text = '' }) => text).join('') ?? ''
}

test('a local model is loaded, and its answer streams into the window', async () => {
  const story = 'Once upon a time there was a very small model that told a story word by word until everybody slept.'
  const { pieces, ...told } = await finished(await submit(request('1', `!say ${story}`)))
  expect(told).toEqual({ last: 'finish', text: story, errors: [] })
  expect(pieces).toBeGreaterThan(1)
  expect(await storedAnswer('1')).toBe(story)
})

test('the model goes on after its tools, over several steps', async () => {
  const step = '!call askTheStars {"question":"when"}'
  const tools = [{ name: 'askTheStars', description: 'Asks the stars.', inputSchema: { type: 'object' } }]
  const prompt = ['!say One.\n' + step, '!say Two.\n' + step, '!say Three.'].join('\n!then\n')
  const missing = 'Unknown chat tool: askTheStars'
  expect(await finished(await submit(request('2', prompt, { tools })))).toMatchObject({
    last: 'finish', text: 'One.Two.Three.', errors: [missing, missing],
  })
})

test('a stopped answer is kept as far as it came', async () => {
  const turnId = await submit(request('3', '!say Far far away\n!hang'))
  await heard(turnId, 'away')
  expect(await app.hostApi.chat.submitTurn(request('3', 'Again'))).toEqual({
    success: false, error: 'A chat turn is already running for this conversation',
  })
  await app.hostApi.chat.cancelTurn('3', turnId)
  expect(await finished(turnId)).toMatchObject({ last: 'abort', text: 'Far far away', errors: [] })
  expect(await storedAnswer('3')).toBe('Far far away')
})

test('a window that reloads picks the running answer up again', async () => {
  const turnId = await submit(request('4', '!say Before\n!wait 1500\n!say after'))
  await heard(turnId, 'Before')
  await app.page.reload()
  await collectEvents()
  const resumed = await app.hostApi.chat.resumeTurn('4')
  expect(resumed).toMatchObject({ success: true, active: true, turnId })
  const replayed = resumed.active ? resumed.chunks : []
  expect(replayed.flatMap(chunk => (chunk.type === 'text-delta' ? [chunk.delta] : []))).toEqual(['Before'])
  expect(await finished(turnId)).toMatchObject({ last: 'finish', text: 'after' })
  expect(await storedAnswer('4')).toBe('Beforeafter')
})

test('a provider answers beside the local model, with the key that was saved for it', async () => {
  // A test machine has no key ring.
  await app.hostApi.safeStorage.enablePlainTextEncryption()
  expect(await app.hostApi.cloudProvider.saveKey('custom', ' sk-secret ')).toEqual({ success: true })
  const model: ChatModelConfig = {
    backend: 'cloud', modelId: 'maker/large', extractReasoning: true,
    cloud: { providerId: 'custom', upstreamBaseUrl: provider.url, authStyle: 'bearer' },
  }
  const busy = await submit(request('5', '!hang'))
  expect(await finished(await submit(request('6', 'Hello', { model })))).toMatchObject({ last: 'finish', text: 'From afar.' })
  await app.hostApi.chat.cancelTurn('5', busy)
  expect(provider.requests.map(({ path, headers }) => [path, headers.authorization])).toEqual([
    ['/v1/chat/completions', 'Bearer sk-secret'],
  ])
  expect(app.output()).not.toContain('sk-secret')
})

test('the conversations are there after a restart', async () => {
  const { userData } = app.folders
  const kept = join(dirname(app.folders.home), `${app.process.pid}-kept`)
  await cp(userData, kept, { recursive: true })
  await app.stop()
  app = await startApp({ prepare: folders => cp(kept, folders.userData, { recursive: true }) })
  expect(await storedAnswer('3')).toBe('Far far away')
})
