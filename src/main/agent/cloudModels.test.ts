/*
 * Runs whole agent turns against an HTTP server that answers the way cloud and home model servers
 * do, mostly to see how a conversation survives a context that is too small. A test hands `start`
 * a function that answers a request; `start` sets the shared `provider` and `end`, and gives back
 * `ask` to send a prompt and `bodies` to read what the server received. So a test can judge both
 * what the user gets and what was sent for it. The agent and the learned model limits work on one
 * chat world, which lets a refusal change later requests. After each test the agent world is shut
 * down before its server stops.
 */
import type { ServerResponse } from 'node:http'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { chunk, startModelEndpoint, streamed, type ModelEndpoint } from '../../../tests/fakes/modelEndpoint.ts'
import { ENGLISH } from '../../common/lib/codedTexts.ts'
import { createPlainModelFetch } from '../chat/model/plainFailures.ts'
import { createChatWorld } from '../chat/testWorld.ts'
import { createAgentWorld } from './testing/agentWorld.ts'

/**
 * The parts of a request that the tests look at. A body without `max_tokens` or `tools` is valid
 * too, and `answerBriefly` takes missing tools as a sign.
 */
interface Body {
  messages: { role: string; content: unknown; tool_calls?: object[]; reasoning_details?: object[] }[]
  max_tokens?: number
  tools?: object[]
}
type Answer = (response: ServerResponse, body: Body) => unknown

let provider: ModelEndpoint
/**
 * Does nothing until `start` puts the shutdown of its world here, so `afterEach` can call it
 * without asking.
 */
let end = async () => {}
afterEach(async () => {
  await end()
  await provider.stop()
})

/** An agent whose provider answers like that, on what chats reach providers with. */
async function start(answer: Answer) {
  provider = await startModelEndpoint((response, { body }) => answer(response, JSON.parse(body)))
  const { models, pauses, queue, events } = createChatWorld()
  // The queue and the models come from the chat world. The fetch gets the same `models` that
  // `modelLimits` reads, so a limit learned from one refusal holds for the next request to that
  // model.
  const world = createAgentWorld({
    queue,
    server: () => provider.url,
    createModelFetch: createPlainModelFetch(models),
    modelLimits: (model) => models.learnedOf(model).limits,
  })
  end = world.shutdownAgentMode
  const modelConfig = {
    source: 'cloud',
    model: 'maker/model',
    providerId: 'custom',
    upstreamBaseUrl: provider.url,
    authStyle: 'bearer',
    supportsVision: true,
  } as const
  // Parses the requests anew at each call, so `bodies().at(-1)` is the latest one at that moment,
  // retries and requests for summaries included.
  const bodies = () => provider.requests.map(({ body }) => JSON.parse(body) as Body)
  // What is `stated` replaces fields of the configuration for this one prompt. Without a
  // `contextWindow` there, the agent is not told how long the context is.
  const ask = (prompt: string, stated = {}) => world.run(prompt, { modelConfig: { ...modelConfig, ...stated } })
  return { world, pauses, events, bodies, ask }
}

const say = (response: ServerResponse, text = 'ok') =>
  response.writeHead(200, { 'content-type': 'text/event-stream' }).end(streamed(text))
const refuse = (response: ServerResponse, status: number, error: object, headers = {}) =>
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify({ error }))

// The sandbox's name for the folder has to be in the request, the real path must not be. The first
// check also keeps the second from passing on a request that names no folder.
test('a provider is not told where the workspace lies on this computer', async () => {
  const { world, ask } = await start((response) => say(response))
  await ask('Hi')
  expect(provider.requests[0]?.body).toContain('/workspace')
  expect(provider.requests[0]?.body).not.toContain(world.workspace)
})

const SIZE = 8192
/**
 * The same fact in three forms: as fields and text, as text alone, and as a rate limit with status
 * 413. Each is built from the tokens of the refused request, and each names SIZE, from which the
 * context can be learned.
 */
const refusals: [who: string, status: number, words: (tokens: number) => object][] = [
  [
    'llama-server',
    400,
    (tokens) => ({
      code: 400,
      message: `request (${tokens} tokens) exceeds the available context size (${SIZE} tokens), try increasing it`,
      type: 'exceed_context_size_error',
      n_prompt_tokens: tokens,
      n_ctx: SIZE,
    }),
  ],
  [
    'transformers serve',
    400,
    (tokens) => ({ message: `The prompt has ${tokens} tokens, but the model takes at most ${SIZE}` }),
  ],
  [
    'Groq',
    413,
    (tokens) => ({
      message: `Request too large for model \`llama\` in organization \`org\` on tokens per minute (TPM): Limit ${SIZE}, Requested ${tokens}, please reduce your message size and try again.`,
      type: 'tokens',
      code: 'rate_limit_exceeded',
    }),
  ],
]

test.each(refusals)(
  'a conversation goes on that outgrew a context which only a refusal of %s tells',
  async (_who, status, words) => {
    const { ask, bodies } = await start((response, body) => {
      // Four characters count as one token. A prompt of 2600 words has 13,000 characters, about
      // 3250 tokens, so three of them come to some 9750 and can't stand together in 8192, even
      // without instructions.
      const tokens = Math.ceil(JSON.stringify(body).length / 4)
      return tokens > SIZE ? refuse(response, status, words(tokens)) : say(response)
    })
    const told = []
    for (const topic of ['one', 'two', 'three', 'four', 'five'])
      told.push(await ask(`${topic} ${'word '.repeat(2600)}`))
    // Compares whole lists instead of one answer at a time, so a failure shows which of the five
    // prompts went wrong and with what error.
    expect(told.map(({ text, errors }) => [text, errors])).toEqual(told.map(() => ['ok', []]))

    // Longer than the context by itself: nobody can answer that, but what comes after it.
    expect((await ask(`six ${'word '.repeat(9000)}`)).errors).toHaveLength(1)
    // 9000 words are 45,000 characters, about 11,250 tokens, so the prompt before this one fits in
    // no way. It must not stay in the conversation, or this short one would be refused as well.
    expect(await ask('Hi')).toMatchObject({ text: 'ok', errors: [], results: [] })
    // Half of the learned context goes to the answer: 8192 / 2 = 4096. The configuration states no
    // context here, so the number can only come from the refusal.
    expect(bodies().at(-1)?.max_tokens).toBe(SIZE / 2)
    expect(JSON.stringify(bodies().at(-1))).not.toContain('six word')
  },
)

test('a conversation goes on that outgrew a context of which its server never says how long it is', async () => {
  // No number in it, so there is no size to learn. The five prompts come to about 65,000
  // characters where 32,768 are taken, so the agent has to shorten the conversation merely because
  // it was refused.
  const message = 'The number of tokens to keep from the initial prompt is greater than the context length.'
  const { ask } = await start((response, body) =>
    JSON.stringify(body).length / 4 > SIZE ? refuse(response, 400, { message }) : say(response),
  )
  const told = []
  for (const topic of ['one', 'two', 'three', 'four', 'five']) told.push(await ask(`${topic} ${'word '.repeat(2600)}`))
  expect(told.map(({ text, errors }) => [text, errors])).toEqual(told.map(() => ['ok', []]))
})

/** Takes no more than SIZE, and counts aloud. A request without tools is one for a summary. */
const answerBriefly =
  (summary: [text: string, finish: string], write = ''): Answer =>
  (response, body) => {
    const tokens = Math.ceil(JSON.stringify(body).length / 4)
    if (tokens > SIZE) return refuse(response, 400, refusals[0]![2](tokens))
    const [text, finish] = body.tools ? ['ok', 'stop'] : summary
    // True only for the opening request, with one message before the user's. Once the result of
    // the call is there, the last message is no longer the user's, and the agent gets a plain "ok"
    // instead of the same call again.
    const isToWrite = write && body.messages.at(-1)?.role === 'user' && body.messages.length === 2
    const call = { name: 'write', arguments: JSON.stringify({ path: 'long.txt', content: write }) }
    const answer = isToWrite
      ? chunk({ tool_calls: [{ index: 0, id: 'call_0', function: call }] }, 'tool_calls')
      : chunk({ content: text }, finish)
    // The count that the refusal would use, so the agent learns from an answer exactly how near it
    // is to SIZE.
    const usage = { prompt_tokens: tokens, completion_tokens: 1 }
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    return response.end(`${answer}data: ${JSON.stringify({ choices: [], usage })}\n\n`)
  }
const startSmall = (...answer: Parameters<typeof answerBriefly>) => start(answerBriefly(...answer))

test.each<[what: string, summary: Parameters<typeof startSmall>[0]]>([
  ['a summary', ['They spoke of words.', 'stop']],
  ['a summary that is cut off', ['word '.repeat(1000), 'length']],
  ['a summary without a word', ['', 'stop']],
])('prompts that each take half of what the instructions leave free get their answers, with %s', async (_, summary) => {
  const { ask, bodies } = await startSmall(summary)
  // Sent only to measure: the first body shows how many characters the instructions and tools
  // take.
  await ask('Hi')
  // Characters that are free, divided by 2 for the half and by 5 for the length of "word ". With
  // 20,000 free that is 2000 words, less 20, so 1980 words or 9900 characters. The 100 characters
  // less leave room for names, answers and the JSON around them.
  const half = 'word '.repeat((SIZE * 4 - JSON.stringify(bodies()[0]).length) / 10 - 20)
  const told = []
  for (const name of ['one', 'two', 'three']) told.push(await ask(`${name} ${half}`))
  expect(told.map(({ text, errors }) => [text, errors])).toEqual(told.map(() => ['ok', []]))
  // Whatever was shortened, the prompt that is being answered has to arrive whole.
  expect(JSON.stringify(bodies().at(-1))).toContain(`three ${half}`)
  // A compaction shows among the chunks of a turn like a tool call. One for the reason "threshold"
  // may not appear in these turns.
  const inVain = expect.objectContaining({ toolName: 'compaction', input: { reason: 'threshold' } })
  for (const { chunks } of told) expect(chunks).not.toContainEqual(inVain)
})

test('a conversation that one long prompt fills is not summarised in vain after each further one', async () => {
  const { ask, bodies } = await startSmall(['They spoke of words.', 'stop'])
  // The first prompt takes 18,000 characters, about 4500 tokens and more than half of the context.
  // It still fits, and the short ones after it add next to nothing, so no summary is worth a
  // request.
  for (const prompt of ['word '.repeat(3600), 'And?', 'And then?']) await ask(prompt, { contextWindow: SIZE })
  // As after a restart: nothing is known yet of how much the instructions take.
  await ask('And now?', { contextWindow: SIZE, supportsVision: false })
  expect(bodies().filter(({ tools }) => !tools)).toEqual([])
})

test('a prompt that has no room gets it, also in the very moment in which the conversation was shortened', async () => {
  // Only `Date` is faked, so timers and streams go on as usual. The clock then stands still except
  // where the server moves it by a millisecond, and what the agent does between two requests
  // shares one timestamp.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const answer = answerBriefly(['They spoke of words.', 'stop'])
  const { ask } = await start((...request) => {
    // Only the provider takes its time.
    vi.setSystemTime(Date.now() + 1)
    return answer(...request)
  })
  const told = []
  // About 1500 tokens three times and then 3500 make 8000 of 8192, before instructions and answers
  // are counted. The last prompt therefore has no room until the conversation is shortened.
  for (const words of [1200, 1200, 1200, 2800]) told.push(await ask('word '.repeat(words), { contextWindow: SIZE }))
  expect(told.map(({ text, errors }) => [text, errors])).toEqual(told.map(() => ['ok', []]))
})

test('of a long file that the agent has written the conversation keeps what fits, and the agent is told', async () => {
  // The file has 12,500 characters, and more once its line breaks are escaped in the call. The
  // summary is empty and cut off, so it can't replace the file: the long call itself has to be
  // shortened, while the next prompt stays whole.
  const { ask, bodies } = await startSmall(['', 'length'], 'line\n'.repeat(2500))
  expect((await ask('Write it')).text).toBe('ok')
  const prompt = `And now ${'word '.repeat(2000)}`
  expect(await ask(prompt)).toMatchObject({ text: 'ok', errors: [] })
  const request = JSON.stringify(bodies().at(-1))
  expect(request).toContain(prompt)
  expect(request).toContain('characters were left out here')
})

test('an agent that is stopped just when its conversation has been shortened does nothing more', async () => {
  const { world, ask } = await startSmall(['They spoke of words.', 'stop'])
  world.setVerboseLogging(true)
  world.onKernelEvent((event) => {
    // This server never calls a tool here, so a tool output can only be that of the compaction.
    // Cancelling at this chunk hits the gap between the shortening and the request that would
    // follow it.
    const isShortened = event.type === 'agent-chunk' && event.chunk.type === 'tool-output-available'
    if (isShortened) world.cancelAgentTurn(event.sessionId)
  })
  for (const topic of ['one', 'two', 'three']) await ask(`${topic} ${'word '.repeat(2600)}`)
  expect(world.ends).toContainEqual(expect.objectContaining({ outcome: 'cancelled' }))
  expect(world.lines.filter((line) => line.includes('retry'))).toEqual([])
})

test('a server at home that was started anew with more context is taken at its word', async () => {
  let size = SIZE
  const { ask, bodies } = await start((response, body) => {
    const tokens = Math.ceil(JSON.stringify(body).length / 4)
    return tokens > size ? refuse(response, 400, refusals[0]![2](tokens)) : say(response)
  })
  // Refused, since about 11,250 tokens don't fit in 8192. That leaves a learned limit which the
  // larger stated one has to override below: 32,768 tokens, of which 16,384 are for the answer.
  await ask('word '.repeat(9000), { contextWindow: SIZE })
  size *= 4
  expect(await ask('word '.repeat(9000), { contextWindow: size })).toMatchObject({ text: 'ok', errors: [] })
  expect(bodies().at(-1)?.max_tokens).toBe(size / 2)
})

test('a model that writes at most 8192 tokens is asked for no more from then on', async () => {
  const { ask, bodies } = await start((response, { max_tokens: asked = 0 }) =>
    asked > 8192
      ? refuse(response, 400, { message: 'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]' })
      : say(response),
  )
  for (const prompt of ['Hi', 'Hello']) expect((await ask(prompt)).text).toBe('ok')
  // Two prompts make three requests: the first is refused at 16,384 and repeated with 8192, and
  // the second prompt starts with 8192 right away.
  expect(bodies().map((body) => body.max_tokens)).toEqual([16_384, 8192, 8192])
})

test('a model without tools says so, where a chat would go on without them', async () => {
  const { ask } = await start((response, { tools }) =>
    tools
      ? refuse(response, 400, { message: 'registry.ollama.ai/library/gemma:2b does not support tools' })
      : say(response, 'I have written the file.'),
  )
  expect(await ask('Write a file')).toMatchObject({ text: '', errors: [ENGLISH['answer/no-tools']] })
})

test('what a server says about its failure in the middle of an answer reaches the user', async () => {
  const { ask } = await start((response) => {
    // The status is already 200 when the failure comes, so it can only be recognised in the
    // stream, after a first piece of text.
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.end(`${chunk({ content: 'Hello' })}data: {"error":{"code":500,"message":"The device was lost"}}\n\n`)
  })
  expect((await ask('Hi')).errors).toEqual(['The device was lost'])
})

test('a rate limit is waited for as the provider says, while others have the place, and a quota that is used up is not', async () => {
  const answers: Answer[] = [
    (response) =>
      refuse(
        response,
        429,
        { message: 'litellm.RateLimitError: Rate limit exceeded for api_key. Limit type: requests. Current limit: 3' },
        { 'retry-after': '60' },
      ),
    (response) => say(response),
    (response) =>
      refuse(response, 429, {
        message: 'You exceeded your current quota, please check your plan and billing details.',
        type: 'insufficient_quota',
        code: 'insufficient_quota',
      }),
  ]
  // Each request takes the next answer, so their order is the story: a limit, a success after the
  // wait, and a used-up quota for the second prompt.
  const { ask, pauses, events } = await start((response, body) => answers.shift()!(response, body))
  expect(await ask('Hi')).toMatchObject({ text: 'ok', errors: [] })
  // Taken before the second prompt, so it holds the first turn alone. "yielded" and "reclaimed"
  // show that the place in the queue was given up during the wait.
  const story = events.flatMap((event) => (event.type === 'queue-event' ? [event.action] : []))
  expect(story).toEqual(['enqueued', 'started', 'yielded', 'reclaimed', 'finished'])
  expect(await ask('Hi')).toMatchObject({ errors: [expect.stringContaining('You exceeded your current quota')] })
  // 60 seconds from the header become one pause of 60,000 milliseconds. Three requests in all mean
  // that the refusal for the quota was not tried again.
  expect([pauses, provider.requests.length]).toEqual([[60_000], 3])
})

test('the signatures of thoughts go back with the calls that they belong to', async () => {
  const extra = { google: { thought_signature: 'c2lnbmVk' } }
  const thought = { type: 'reasoning.text', format: 'anthropic-claude-v1', index: 0 }
  const call = { index: 0, id: 'call_0', function: { name: 'ls', arguments: '{}' } }
  // One stream for each request of the turn. The thought comes in two pieces with the same index,
  // and only the second has the signature, so they must be joined before they go back.
  const steps = [
    chunk({ reasoning_details: [{ ...thought, text: 'Let me ' }] }) +
      chunk({ reasoning_details: [{ ...thought, text: 'look.', signature: 'c2ln' }] }) +
      chunk({ tool_calls: [{ ...call, extra_content: extra }] }, 'tool_calls'),
    // The same id again: this call gets another one.
    chunk({ tool_calls: [call] }, 'tool_calls'),
    streamed('Empty.'),
  ]
  const { ask, bodies } = await start((response) =>
    response.writeHead(200, { 'content-type': 'text/event-stream' }).end(steps.shift()),
  )
  expect((await ask('What is there?')).text).toBe('Empty.')
  const [first, second] = bodies()
    .at(-1)!
    .messages.filter(({ role }) => role === 'assistant')
  expect(first?.reasoning_details).toEqual([{ ...thought, text: 'Let me look.', signature: 'c2ln' }])
  expect(first?.tool_calls).toEqual([expect.objectContaining({ extra_content: extra })])
  // Both calls came with the id "call_0". If signatures were looked up by that id alone, the
  // second call would carry those of the first, so it is checked to have none.
  expect([second?.reasoning_details, JSON.stringify(second?.tool_calls)]).toEqual([
    undefined,
    expect.not.stringContaining('extra_content'),
  ])
})
