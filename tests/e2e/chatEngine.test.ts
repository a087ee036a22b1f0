/*
 * Sends chat turns straight to the main process through `hostApi` and follows them by the events
 * that reach the window. `collectEvents` has to run before a turn whose events matter, and again
 * after a reload, because the list lives in the page. `submit` gives the id by which `heard` and
 * `finished` pick out the events of one turn, while `storedAnswer` reads what was saved. One group
 * of tests runs against a local and a cloud model, and the last test expects the conversations it
 * left.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { ChatModelConfig, ChatTurnRequest } from '../../src/common/types/chat.ts'
import type { HostApi } from '../../src/common/types/hostApi.ts'
import type { KernelEvent } from '../../src/common/types/kernel.ts'
import {
  installLocalModel,
  placeLocalModel,
  startLlamaServer,
  type RunningLlamaServer,
} from '../fakes/llama-server/start.ts'
import { startModelEndpoint, streamed, type ModelEndpoint } from '../fakes/modelEndpoint.ts'
import { startApp, type App } from './app.ts'

/** The page as the test's functions see it there. */
type Page = typeof globalThis & { hostApi: HostApi; events: KernelEvent[] }

const MODEL = 'maker/small-GGUF/small.gguf'
const local: ChatModelConfig = {
  backend: 'llamaCPP',
  modelId: MODEL,
  timingsPerToken: true,
  readiness: { serviceName: 'llamacpp-backend', llmModelName: MODEL },
}

/** By the clock: a window that nobody sees may draw no frames. */
const polling = 20

let app: App
/** One answers as a model does, the other always says the same and keeps the headers it got. */
let cloud: RunningLlamaServer
let provider: ModelEndpoint
const providerModel = (upstreamBaseUrl: string): ChatModelConfig => ({
  backend: 'cloud',
  modelId: 'maker/large',
  extractReasoning: true,
  cloud: { providerId: 'custom', upstreamBaseUrl, authStyle: 'bearer' },
})

beforeAll(async () => {
  cloud = await startLlamaServer({ pieceMs: 5 })
  provider = await startModelEndpoint((response) => response.writeHead(200).end(streamed('From afar.')))
  app = await startApp({ prepare: ({ resources }) => installLocalModel(resources, MODEL, { pieceMs: 5 }) })
  await collectEvents()
})
afterAll(async () => {
  await app?.stop()
  await Promise.all([cloud.stop(), provider.stop()])
})

/** Keeps what the main process tells the window from here on. */
async function collectEvents() {
  await app.page.waitForFunction(() => 'hostApi' in globalThis, undefined, { polling })
  await app.page.evaluate(() => {
    const page = globalThis as Page
    // A reload throws away both the list and the listener, so from then on only later events can
    // be found.
    page.events = []
    page.hostApi.onKernelEvent((event) => void page.events.push(event))
  })
}

/**
 * `changes` comes last and replaces whole fields: a `model` given there is not merged with
 * `local`.
 */
const request = (conversationKey: string, prompt: string, changes: Partial<ChatTurnRequest> = {}): ChatTurnRequest => ({
  conversationKey,
  trigger: 'submit-message',
  systemPrompt: null,
  model: local,
  tools: [],
  messages: [{ id: 'question', role: 'user', parts: [{ type: 'text', text: prompt }] }],
  persist: { meta: { presetName: 'Assistant' }, ragHashes: [], lastMainKey: conversationKey },
  ...changes,
})

async function submit(turn: ChatTurnRequest): Promise<string> {
  const answer = await app.hostApi.chat.submitTurn(turn)
  // Returns when the turn is accepted, long before it ends. A refusal becomes an exception, so a
  // test that expects one calls `submitTurn` itself.
  if (!answer.success) throw new Error(answer.error)
  return answer.turnId
}

/** Waits until the window has heard that the turn is done; gives the kinds of its chunks, its text and its failures. */
async function finished(turnId: string) {
  const handle = await app.page.waitForFunction(
    (id) => {
      // Some kinds of event have no `turnId`. As long as the last event of this turn isn't its
      // end, undefined keeps the wait going; an empty list is truthy, so a turn without a single
      // chunk ends it too.
      const own = (globalThis as Page).events.filter((event) => 'turnId' in event && event.turnId === id)
      if (own.at(-1)?.type !== 'chat-turn-done') return undefined
      return own.flatMap((event) => (event.type === 'chat-chunk' ? [event.chunk] : []))
    },
    turnId,
    { polling },
  )
  const chunks = (await handle.jsonValue()) ?? []
  return {
    last: chunks.at(-1)?.type,
    text: chunks.map((chunk) => (chunk.type === 'text-delta' ? chunk.delta : '')).join(''),
    errors: chunks.flatMap((chunk) =>
      chunk.type === 'error' || chunk.type === 'tool-output-error' ? [chunk.errorText] : [],
    ),
  }
}

/**
 * Looks through all events so far, so it doesn't matter if the text came before the call. It must
 * lie within one piece: a phrase spread over two is never found, which is why callers ask for a
 * single word.
 */
const heard = (turnId: string, text: string) =>
  app.page.waitForFunction(
    ([id, expected]) =>
      (globalThis as Page).events.some(
        (event) =>
          event.type === 'chat-chunk' &&
          event.turnId === id &&
          event.chunk.type === 'text-delta' &&
          event.chunk.delta.includes(expected),
      ),
    [turnId, text] as const,
    { polling },
  )

/**
 * Joins the text of the last message, whoever wrote it; parts without text, such as tool calls,
 * add nothing. A missing conversation and a failed read both give an empty string.
 */
async function storedAnswer(conversationKey: string): Promise<string> {
  const stored = await app.hostApi.conversations.bootstrap()
  const thread = stored.status === 'ok' ? stored.threads.find(({ id }) => id === conversationKey) : undefined
  const message = thread?.messages.at(-1) as { parts: { type: string; text?: string }[] } | undefined
  return message?.parts.map(({ text = '' }) => text).join('') ?? ''
}

// The models are functions because this table is built before `beforeAll` runs, when `cloud` has
// no value yet.
describe.each<[string, () => ChatModelConfig]>([
  ['local', () => local],
  ['cloud', () => providerModel(cloud.baseUrl)],
])('a %s model', (place, model) => {
  // The prefix keeps the two runs apart, as in `local-stop` and `cloud-stop`, since both write to
  // the same store.
  const ask = (conversation: string, prompt: string, changes: Partial<ChatTurnRequest> = {}) =>
    request(`${place}-${conversation}`, prompt, { model: model(), ...changes })

  test('streams its answer into the window', async () => {
    const beginningSeen = join(app.folders.temporary, `${place} beginning seen`)
    const turnId = await submit(ask('story', `!say Once upon a time\n!until ${beginningSeen}\n!say  everybody slept.`))
    await heard(turnId, 'time')
    await writeFile(beginningSeen, '')
    const story = 'Once upon a time everybody slept.'
    expect(await finished(turnId)).toEqual({ last: 'finish', text: story, errors: [] })
    expect(await storedAnswer(`${place}-story`)).toBe(story)
  })

  test('goes on after its tools, over several steps', async () => {
    const look = '!call captureScreenshot {}'
    const tools = [{ name: 'captureScreenshot', description: 'Shows a window.', inputSchema: { type: 'object' } }]
    // Three steps divided by `!then`: the first two each end with a call of the tool, whose result
    // has to go back to the model before the next step, and the third only speaks.
    const prompt = ['!say One.\n' + look, '!say Two.\n' + look, '!say Three.'].join('\n!then\n')
    const turnId = await submit(ask('tools', prompt, { tools }))
    expect(await finished(turnId)).toMatchObject({ last: 'finish', text: 'One.Two.Three.', errors: [] })
    const outputs = await app.page.evaluate(
      (id) =>
        (globalThis as Page).events.flatMap((event) =>
          event.type === 'chat-chunk' && event.turnId === id && event.chunk.type === 'tool-output-available'
            ? [event.chunk.output]
            : [],
        ),
      turnId,
    )
    // A tool that can't do its work still gives an output and not an error, so `errors` stays
    // empty and the model goes on. There is one such output for each of the two calls.
    const answer = { ok: false, message: 'No window is selected for screenshots.' }
    expect(outputs).toEqual([answer, answer])
  })

  test('is stopped, and what it said is kept', async () => {
    const turnId = await submit(ask('stop', '!say Far far away\n!hang'))
    await heard(turnId, 'away')
    // The first turn hangs and so still holds the conversation, which takes one turn at a time.
    expect(await app.hostApi.chat.submitTurn(ask('stop', 'Again'))).toEqual({
      success: false,
      error: 'A chat turn is already running for this conversation',
    })
    await app.hostApi.chat.cancelTurn(`${place}-stop`, turnId)
    // Stopping is an end of its own kind, `abort`, and not a failure.
    expect(await finished(turnId)).toMatchObject({ last: 'abort', text: 'Far far away', errors: [] })
    expect(await storedAnswer(`${place}-stop`)).toBe('Far far away')
  })

  test('goes on while the window reloads, which picks its answer up again', async () => {
    const signal = join(app.folders.temporary, `${place} may go on`)
    const turnId = await submit(ask('reload', `!say Before\n!until ${signal}\n!say after`))
    await heard(turnId, 'Before')
    await app.page.reload()
    // Listens again before resuming, so that no piece can fall between the replay and the live
    // events.
    await collectEvents()
    const resumed = await app.hostApi.chat.resumeTurn(`${place}-reload`)
    expect(resumed).toMatchObject({ success: true, active: true, turnId })
    const replayed = resumed.active ? resumed.chunks : []
    expect(replayed.flatMap((chunk) => (chunk.type === 'text-delta' ? [chunk.delta] : []))).toEqual(['Before'])
    // Only now, or `after` could already be part of the replay. The new list then holds just
    // `after`, the replay held `Before`, and the store has both.
    await writeFile(signal, '')
    expect(await finished(turnId)).toMatchObject({ last: 'finish', text: 'after' })
    expect(await storedAnswer(`${place}-reload`)).toBe('Beforeafter')
  })
})

test('who stops a question while its large model loads needn’t wait for that model with the next one', async () => {
  const large = 'maker/large-GGUF/large.gguf'
  await placeLocalModel(app.folders.resources, large, { loadMs: 600_000 })
  // What gets loaded is decided by `readiness`, so the large model is named there. Its load takes
  // ten minutes, far longer than the next question may wait.
  const model: ChatModelConfig = { ...local, readiness: { serviceName: 'llamacpp-backend', llmModelName: large } }
  const stopped = await submit(request('large', 'Hello', { model }))
  // Waits until the server for the large model is launched, so that the stop comes during the load
  // and not before it.
  await app.printed('large.gguf --port')
  await app.hostApi.chat.cancelTurn('large', stopped)
  expect(await finished(await submit(request('small', 'Hello')))).toMatchObject({ text: 'You said: Hello', errors: [] })
})

test('a provider answers beside the local model, with the key that was saved for it', async () => {
  // A test machine has no key ring.
  await app.hostApi.safeStorage.enablePlainTextEncryption()
  // The blanks around the key are deliberate: the provider must get `Bearer sk-secret` without
  // them.
  expect(await app.hostApi.cloudProvider.saveKey('custom', ' sk-secret ')).toEqual({ success: true })
  // Keeps the local model occupied until the provider has answered, which shows that neither waits
  // for the other.
  const busy = await submit(request('busy', '!hang'))
  expect(await finished(await submit(request('key', 'Hello', { model: providerModel(provider.url) })))).toMatchObject({
    last: 'finish',
    text: 'From afar.',
  })
  await app.hostApi.chat.cancelTurn('busy', busy)
  expect(provider.requests.map(({ path, headers }) => [path, headers.authorization])).toEqual([
    ['/v1/chat/completions', 'Bearer sk-secret'],
  ])
  expect(app.output()).not.toContain('sk-secret')
})

test('the conversations are there after a restart, also an answer that it cut off', async () => {
  const model = providerModel(cloud.baseUrl)
  // This turn is never stopped or finished, so its text can only be there later if it was saved
  // while the turn ran or as the application closed.
  await heard(await submit(request('cut-off', '!say So far\n!hang', { model })), 'far')
  app = await app.restart()
  // `storedAnswer` reads `app` when it is called and so asks the new process, which knows these
  // conversations only from what was saved.
  expect(await Promise.all(['local-stop', 'cloud-stop', 'cut-off'].map(storedAnswer))).toEqual([
    'Far far away',
    'Far far away',
    'So far',
  ])
})
