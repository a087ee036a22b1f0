/*
 * Runs requests through the real chat models and the client's model against small HTTP endpoints,
 * and checks what arrives there and what the user would read. `build` fills every dependency with
 * one that does nothing, so a test passes only those it is about, and its `ask` turns an answer or
 * its failure into one text. Endpoints that are started go into a shared list, which is emptied
 * after each test. The table at the end needs no server: it checks the request body for each kind
 * of model directly.
 */
import { streamText } from 'ai'
import { afterEach, expect, test } from 'vitest'
import { startModelEndpoint, streamed, type ModelEndpoint } from '../../../../tests/fakes/modelEndpoint.ts'
import { ENGLISH } from '../../../common/lib/codedTexts.ts'
import type { ChatModelConfig } from '../../../common/types/chat.ts'
import { makeServerKey } from '../../kernel/loopback/serverKeys.ts'
import { cloudModel, localModel } from '../testWorld.ts'
import { createChatModels, type ChatModelDeps } from './chatModels.ts'
import { createClientModel } from './clientModel.ts'
import { applyRequestSettings } from './requestBody.ts'

const endpoints: ModelEndpoint[] = []
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so the next test doesn't stop the same
  // endpoints again.
  for (const endpoint of endpoints.splice(0)) await endpoint.stop()
})

async function start() {
  const endpoint = await startModelEndpoint((response) => response.writeHead(200).end(streamed('Hello')))
  endpoints.push(endpoint)
  return endpoint
}

/**
 * An address at which the tests expect no server, so that a request to it fails without an answer.
 */
const NOWHERE = 'http://127.0.0.1:9'

function build(deps: Partial<ChatModelDeps>) {
  const models = createChatModels({
    llmApiBase: () => undefined,
    llmServerMtpArmed: () => false,
    awaitChatWindow: async () => {},
    yieldPlaceOf() {},
    reclaimPlaceOf: async () => {},
    ensureBackendReadiness: async () => {},
    homeAgentAuthToken: () => '',
    readCloudProviderKey: () => null,
    originOfTool: async () => undefined,
    tellRefusedTool() {},
    updateChatToolActivity() {},
    trackChatToolActivity: (_activity, work) => work(''),
    sleep: async () => {},
    ...deps,
  })
  async function ask(config: ChatModelConfig, signal?: AbortSignal) {
    // Without `maxRetries: 0` the client could repeat a failed request itself, and the counts of
    // requests and loads would no longer be those of the code under test.
    const options = { model: createClientModel(models, config), prompt: 'Hi', maxRetries: 0, abortSignal: signal }
    let answer = ''
    // A failure comes as a part of the stream and is added to the text, so tests compare it like
    // an answer. The empty `onError` keeps the client from printing it as well.
    for await (const part of streamText({ ...options, onError() {} }).stream) {
      if (part.type === 'text-delta') answer += part.text
      if (part.type === 'error') answer += part.error instanceof Error ? part.error.message : String(part.error)
    }
    return answer
  }
  return { ...models, ask }
}

test('a server that has moved is found for the next request', async () => {
  const [first, second] = [await start(), await start()]
  let server = first
  // The address is a function, read for each request; a fixed one would send the second request to
  // the first server too.
  const { ask } = build({ llmApiBase: () => server.url })
  await ask(localModel())
  server = second
  await ask(localModel())
  expect([first.requests.length, second.requests.length]).toEqual([1, 1])
})

test('a server that is gone is started again, once', async () => {
  const loads: unknown[] = []
  let address = NOWHERE
  const server = await start()
  const { ask, chatInferenceStreamsActive } = build({
    llmApiBase: () => address,
    async ensureBackendReadiness(load) {
      loads.push(load)
      // The first load leaves the address dead, so the second try of that request fails too and
      // the user reads that the server ended. The second load brings the server up, and the
      // repeated request gets its 'Hello'.
      if (loads.length === 2) address = server.url
    },
  })
  const config = localModel()
  expect(await ask(config)).toBe(ENGLISH['answer/server-ended'])
  expect(await ask(config)).toBe('Hello')
  address = NOWHERE
  // With no `readiness` there is nothing to load, so the first error comes through as it is and
  // `loads` stays at two.
  expect(await ask(localModel({ readiness: undefined }))).toMatch("can't be reached")
  expect(loads).toEqual([config.readiness, config.readiness])
  // Pictures would wait for ever for a request that still counts.
  expect(chatInferenceStreamsActive()).toBe(0)
  expect(await build({}).ask(localModel({ readiness: undefined }))).toBe('No local inference server is running.')
})

test('a turn keeps its key: one that is stored meanwhile may be for another address', async () => {
  const server = await start()
  let key = ''
  const model = createClientModel(build({ readCloudProviderKey: async () => key }), cloudModel(server.url))
  // The loop assigns the outer `key`, so the stored key is 'second' by the time of the second
  // request. Both go through one model, whose fetch keeps the key that it read first.
  for (key of ['first', 'second']) await streamText({ model, prompt: 'Hi' }).text
  expect(server.requests.map(({ headers }) => headers.authorization)).toEqual(['Bearer first', 'Bearer first'])
})

test('a request counts from before it waits for the GPU until its answer is read or left', async () => {
  const { promise: gpu, resolve: giveGpu } = Promise.withResolvers<void>()
  // The answer is begun and never ended, so a request stays open until its signal is aborted.
  const endpoint = await startModelEndpoint((response) => response.writeHead(200).write('data: '))
  endpoints.push(endpoint)
  const { ask, chatInferenceStreamsActive: open } = build({
    llmApiBase: () => endpoint.url,
    awaitChatWindow: () => gpu,
  })
  const [first, second] = [new AbortController(), new AbortController()]
  const answers = [ask(localModel(), first.signal), ask(localModel(), second.signal)]
  await expect.poll(open).toBe(2)
  // Both requests are counted although neither has been sent: they still wait for `gpu`.
  expect(endpoint.requests).toEqual([])
  giveGpu()
  await expect.poll(() => endpoint.requests).toHaveLength(2)
  expect(open()).toBe(2)
  first.abort()
  await answers[0]
  await expect.poll(open).toBe(1)
  second.abort()
  await answers[1]
  await expect.poll(open).toBe(0)
})

test("a turn of the Home Agent names its server with that one's key, and reads the service's token again when it has changed", async () => {
  // The first request takes 'old' and gets a 401, the repeated one takes 'new' and gets the
  // answer.
  const tokens = ['old', 'new']
  const endpoint = await startModelEndpoint((response, { headers }) =>
    headers['x-zmbx-auth'] === 'new' ? response.writeHead(200).end(streamed('Hello')) : response.writeHead(401).end(),
  )
  endpoints.push(endpoint)
  const { ask } = build({ homeAgentAuthToken: () => tokens.shift() ?? '' })
  // The service's own port gets a key as well, so that sending this one instead of the key for
  // port 1 would show.
  makeServerKey(Number(new URL(endpoint.url).port))
  const authorization = `Bearer ${makeServerKey(1)}`
  expect(await ask(localModel({ baseUrl: endpoint.url, homeAgentUpstreamUrl: 'http://127.0.0.1:1' }))).toBe('Hello')
  const passedOn = { 'x-upstream-url': 'http://127.0.0.1:1', authorization }
  expect(endpoint.requests).toMatchObject([{ headers: passedOn }, { headers: passedOn }])
  endpoint.requests.length = 0
  const key = makeServerKey(Number(new URL(endpoint.url).port))
  const direct = build({ llmApiBase: () => endpoint.url, homeAgentAuthToken: () => 'new' })
  // With an address from `llmApiBase` the request goes there directly, without the token header,
  // so the endpoint answers 401. Only the key that it was sent matters here.
  await direct.ask(localModel({ homeAgentUpstreamUrl: 'http://127.0.0.1:1' })).catch(() => {})
  expect(endpoint.requests[0]?.headers.authorization).toBe(`Bearer ${key}`)
})

const settings = { timingsPerToken: true, samplingRequestBody: { top_p: 0.9, num_assistant_tokens: 4 } }

// `drafts` is the third argument of `applyRequestSettings`. For 'karvex' it decides whether
// `num_assistant_tokens` stays, while llama.cpp gets that field even without it.
test.each<[string, ChatModelConfig, drafts: boolean, object]>([
  [
    'llama.cpp',
    localModel(settings),
    false,
    { model: 'maker---model.gguf', timings_per_token: true, top_p: 0.9, num_assistant_tokens: 4 },
  ],
  [
    'the model server',
    localModel({ ...settings, backend: 'karvex' }),
    false,
    { model: 'maker---model.gguf', top_p: 0.9 },
  ],
  [
    'it with a draft model',
    localModel({ ...settings, backend: 'karvex' }),
    true,
    { model: 'maker---model.gguf', top_p: 0.9, num_assistant_tokens: 4 },
  ],
  [
    "a provider's own choice",
    { backend: 'cloud', modelId: 'default', omitModelInBody: true, chatTemplateKwargs: {} },
    false,
    {},
  ],
  [
    'a template',
    { backend: 'cloud', modelId: 'a/b', chatTemplateKwargs: { enable_thinking: false } },
    false,
    { model: 'a/b', chat_template_kwargs: { enable_thinking: false } },
  ],
])('the request body for %s', (_, config, drafts, body) => {
  // The body starts with the model 'x', which each row either replaces or drops, while `stream`
  // has to survive. `toEqual` takes a field that is undefined for one that is absent.
  expect(applyRequestSettings({ model: 'x', stream: true }, config, drafts)).toEqual({ stream: true, ...body })
})
