/*
 * Runs chat turns, titles and one agent's request against an HTTP endpoint that plays the
 * provider. The callback given to `start` decides for each request whether it is refused, and a
 * list of refusals emptied by `shift` makes a provider that recovers after so many. The tests then
 * compare what the user got with the traces left behind: the bodies in `provider.requests`, the
 * waits in `world.pauses`, and the events and saved messages of `world`. `provider` and `world`
 * are shared variables that a test has to set before it uses them.
 */
import type { ServerResponse } from 'node:http'
import { afterEach, expect, test, vi } from 'vitest'
import { chunk, startModelEndpoint, streamed, type ModelEndpoint } from '../../../tests/fakes/modelEndpoint.ts'
import type { ZmbxUiMessage } from '../../common/types/message.ts'
import { cloudModel, createChatWorld, turnRequest, userMessage, type ChatWorld } from './testWorld.ts'

interface Body {
  messages: { role: string; content: unknown; tool_calls?: object[]; reasoning_details?: object[] }[]
  temperature?: number
  max_tokens?: number
}

let provider: ModelEndpoint
let world: ChatWorld
afterEach(async () => {
  await provider.stop()
})

async function start(
  refuse: (body: Body) => string | false | undefined,
  { status = 400, answer = () => streamed('Hello') } = {},
) {
  provider = await startModelEndpoint((response: ServerResponse, { body }) => {
    // Words mean a refusal; false or undefined lets the request through. `answer` is called only
    // then, so a list of answers loses none to a refused request.
    const words = refuse(JSON.parse(body))
    if (words) return response.writeHead(status, { 'content-type': 'application/json' }).end(words)
    return response.writeHead(200, { 'content-type': 'text/event-stream' }).end(answer())
  })
  world = createChatWorld()
}
const model = () => cloudModel(provider.url, { temperature: 0.7, maxOutputTokens: 8192, supportsVision: true })
const bodies = () => provider.requests.map(({ body }) => JSON.parse(body) as Body)
const error = (message: string, more: object = {}) => JSON.stringify({ error: { message, ...more } })
/**
 * Looks at the role alone: the same instructions inside a user message pass.
 */
const hasInstructions = ({ messages }: Body) => messages.some(({ role }) => role === 'system')

// The callbacks refuse only as long as the body has what they object to, so an answer proves that
// the body was changed: 8192 tokens are refused, 4096 or fewer aren't.
test.each<[what: string, refuse: (body: Body) => string | false]>([
  [
    'a system prompt (o1-mini)',
    (body) =>
      hasInstructions(body) &&
      error("Unsupported value: 'messages[0].role' does not support 'system' with this model.", {
        param: 'messages[0].role',
        code: 'unsupported_value',
      }),
  ],
  [
    'a system prompt (Gemma)',
    (body) =>
      hasInstructions(body) &&
      `[${error('Developer instruction is not enabled for models/gemma-3-27b-it', { status: 'INVALID_ARGUMENT' })}]`,
  ],
  [
    'a temperature, in the words of a proxy',
    ({ temperature }) =>
      temperature !== undefined &&
      error(
        "litellm.UnsupportedParamsError: O-series models don't support temperature=0.7. Only temperature=1 is supported. To drop unsupported openai params from the call, set `litellm.drop_params = True`",
      ),
  ],
  [
    'an answer as long as that',
    ({ max_tokens: asked = 0 }) =>
      asked > 4096 &&
      error(
        `max_tokens is too large: ${asked}. This model supports at most 4096 completion tokens, whereas you provided ${asked}.`,
      ),
  ],
])('a model that refuses %s is asked again, and from then on without it', async (_what, refuse) => {
  await start(refuse)
  for (const prompt of ['Hi', 'And?']) {
    const told = await world.run(turnRequest(prompt, model(), { systemPrompt: 'Be brief.' }))
    expect([told.text, told.errors]).toEqual(['Hello', []])
  }
  // The first prompt takes two requests, one refused and one repeated; the second takes one,
  // because what the model refuses is remembered. Four would mean that it was learned anew.
  expect(provider.requests).toHaveLength(3)
  // Instructions must reach the model even where it takes no system role.
  expect(provider.requests.at(-1)?.body).toContain('Be brief.')
})

const picture: ZmbxUiMessage = {
  id: 'picture',
  role: 'user',
  parts: [
    { type: 'file', mediaType: 'image/png', url: 'data:image/png;base64,AA==' },
    { type: 'text', text: 'What is this?' },
  ],
}

// Both callbacks look at the whole conversation, so a refused message that stayed in the history
// would have the next prompt refused too. The text has 45,000 letters, above the 32,768 that pass.
test.each<[what: string, prompt: ZmbxUiMessage, refuse: (body: Body) => string | false]>([
  [
    'a picture',
    picture,
    ({ messages }) =>
      JSON.stringify(messages).includes('image_url') &&
      error('Invalid content type. image_url is only supported by certain models.'),
  ],
  [
    'a text that is too long',
    userMessage('word '.repeat(9000), 'long'),
    ({ messages }) =>
      JSON.stringify(messages).length > 32_768 &&
      error(
        "This model's maximum context length is 8192 tokens. However, your messages resulted in 9011 tokens. Please reduce the length of the messages.",
        { code: 'context_length_exceeded' },
      ),
  ],
])('%s that a model refuses is not sent again with the next prompt', async (_what, prompt, refuse) => {
  await start(refuse)
  expect((await world.run(turnRequest('', model(), { messages: [prompt] }))).errors).toHaveLength(1)
  const messages = [prompt, userMessage('Never mind. Tell me a joke.', 'next')]
  expect(await world.run(turnRequest('', model(), { messages }))).toMatchObject({ text: 'Hello', errors: [] })
  // Another model may take it.
  const other = { ...model(), modelId: 'maker/other' }
  // The provider refuses this model as well, so the outcome isn't looked at, only that the message
  // was sent.
  await world.run(turnRequest('', other, { messages }))
  expect(provider.requests.at(-1)?.body).toContain(prompt === picture ? 'image_url' : 'word word')
})

test('a rate limit is waited for as the provider says, and its user is told until when', async () => {
  const refusals = [
    error(
      'Rate limit reached for model `llama-3.3-70b-versatile` on requests per minute (RPM): Limit 30, Used 30, Requested 1. Please try again in 1m7.5s.',
    ),
    error('Quota exceeded for metric: generate_content_free_tier_requests, limit: 10. Please retry in 34.07s.'),
    error('Too many requests'),
  ]
  await start(() => refusals.shift(), { status: 429 })
  const request = turnRequest('Hi', model())
  expect(await world.run(request)).toMatchObject({ text: 'Hello', errors: [] })
  // 1m7.5s is 67,500 ms and 34.07s is 34,070 ms. The third refusal names no time and gets 8000,
  // which continues the 2000 and 4000 of the 502 case below.
  expect(world.pauses).toEqual([67_500, 34_070, 8000])
  const told = world.events.flatMap((event) => (event.type === 'activity' ? [event.activity] : []))
  expect(told[0]).toMatchObject({
    label: expect.stringMatching(/Waiting until \d\d:\d\d…/),
    scope: { kind: 'chat', conversationKey: request.conversationKey },
  })
})

// After the name come the status, the words, the number of refusals and the expected waits in
// milliseconds. A time in the words replaces the usual 2000, and the refusal that has a reason is
// followed by a repeat with no wait.
test.each([
  ['stumbles', 502, 'Bad Gateway at the load balancer', 2, [2000, 4000]],
  ['stumbles, and says for how long', 503, 'Please try again in 5s.', 1, [5000]],
  ['has a reason', 500, 'Jinja Exception: Conversation roles must alternate', 1, []],
])('a provider that %s is asked again as that helps', async (_, status, words, times, pauses) => {
  const refusals = Array.from({ length: times }, () => error(words))
  await start(() => refusals.shift(), { status })
  expect(await world.run(turnRequest('Hi', model()))).toMatchObject({ text: 'Hello', errors: [] })
  expect(world.pauses).toEqual(pauses)
})

test('a connection that is lost between two steps costs nothing of what the tools have done', async () => {
  const call = { index: 0, id: 'call_0', function: { name: 'searchWeb', arguments: '{}' } }
  const steps = [chunk({ tool_calls: [call] }, 'tool_calls'), undefined, undefined, streamed('Done')]
  // Built by hand, because `start` can only answer or refuse, not drop the connection. An
  // undefined step drops it, so the second and third requests are lost and the fourth gets the
  // final answer.
  provider = await startModelEndpoint((response) => {
    const answer = steps.shift()
    if (!answer) return response.destroy()
    return response.writeHead(200, { 'content-type': 'text/event-stream' }).end(answer)
  })
  const searchWeb = vi.fn(() => ({}))
  world = createChatWorld({ tools: { byName: { searchWeb } } })
  const tools = [{ name: 'searchWeb', description: '', inputSchema: { type: 'object' } }]
  expect(await world.run(turnRequest('Hi', model(), { tools }))).toMatchObject({ text: 'Done', errors: [] })
  // The tool ran once, and both waits belong to the request after it, which was repeated until it
  // got through.
  expect([searchWeb.mock.calls.length, world.pauses]).toEqual([1, [2000, 4000]])
})

test('an agent hears at once that a provider stumbles, since it tries again by itself', async () => {
  // This provider never recovers, so a repeat would show as a second request.
  await start(() => error('Bad Gateway'), { status: 502 })
  const answer = await world.models.createModelFetch(model(), { needsTools: true })({ method: 'POST', body: '{}' })
  expect([answer.status, provider.requests.length]).toEqual([502, 1])
})

test('a title that waits for a rate limit keeps nobody else waiting', async () => {
  const refusals = [error('Please try again in 60s.')]
  await start(() => refusals.shift(), { status: 429 })
  expect(await world.summarizeConversationText({ messagesText: 'Hi', model: model() })).toBe('Hello')
  const story = world.events.flatMap((event) => (event.type === 'queue-event' ? [event.action] : []))
  // The place in the queue is given up for the wait and taken back before the repeat; without
  // 'yielded' the title would keep it for the whole minute.
  expect(story).toEqual(['enqueued', 'started', 'yielded', 'reclaimed', 'finished'])
})

test('two titles that wait for a rate limit at once both get there', async () => {
  const refusals = [error('Please try again in 60s.'), error('Please try again in 60s.')]
  await start(() => refusals.shift(), { status: 429 })
  const summarize = () => world.summarizeConversationText({ messagesText: 'Hi', model: model() })
  // Both have to get a place again after giving theirs up; if one never did, `Promise.all`
  // wouldn't settle and the test would time out.
  expect(await Promise.all([summarize(), summarize()])).toEqual(['Hello', 'Hello'])
})

test('what OpenRouter signs of a model’s thoughts goes back with the call', async () => {
  const thought = { type: 'reasoning.encrypted', data: 'c2lnbmVk', id: 'rs_1', format: 'openai-responses-v1', index: 0 }
  const call = { index: 0, id: 'call_0', function: { name: 'searchWeb', arguments: '{}' } }
  // The signature comes before the call, in a chunk of its own, and the finish reason matters:
  // signatures of an answer that has none aren't put back.
  const steps = [
    chunk({ reasoning_details: [thought] }) + chunk({ tool_calls: [call] }, 'tool_calls'),
    streamed('Done'),
  ]
  await start(() => false, { answer: () => steps.shift()! })
  world = createChatWorld({ tools: { byName: { searchWeb: () => ({}) } } })
  const tools = [{ name: 'searchWeb', description: '', inputSchema: { type: 'object' } }]
  expect((await world.run(turnRequest('Hi', model(), { tools }))).text).toBe('Done')
  const answer = bodies()
    .at(-1)
    ?.messages.find(({ role }) => role === 'assistant')
  expect(answer?.reasoning_details).toEqual([thought])
})

test('an answer that the provider’s filter cuts off says so', async () => {
  await start(() => false, { answer: () => chunk({ content: 'I was saying' }) + chunk({}, 'content_filter') })
  await world.run(turnRequest('Hi', model()))
  // Looks at the saved message, since the mark has to outlast the stream.
  expect(world.saved.at(-1)?.messages.at(-1)).toMatchObject({ metadata: { cutOff: 'filter' } })
})
