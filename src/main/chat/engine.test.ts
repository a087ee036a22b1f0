/*
 * Runs whole chat turns against a fake llama server and checks the events sent, the conversations
 * saved and the requests that reached the server. The prompt is the server's script: !say, !think,
 * !call and !hang tell it what to do, and !then parts one model call from the next. A turn that
 * ends by itself goes through run; one that hangs is submitted, watched until it shows a sign of
 * work, cancelled, and awaited with ended. The server is shared by nearly all tests, so they look
 * at its latest request or count from a number taken beforehand.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { startLlamaServer, type RunningLlamaServer } from '../../../tests/fakes/llama-server/start.ts'
import type { ChatToolSpec } from '../../common/types/chat.ts'
import type { ZmbxUiMessage } from '../../common/types/message.ts'
import {
  cloudModel,
  createChatWorld,
  localModel,
  textOf,
  turnRequest,
  userMessage,
  type ChatWorld,
  type WorldOptions,
} from './testWorld.ts'
import { createChatToolActivities } from './tools/activities.ts'
import { createScreenshotTool } from './tools/captureScreenshot.ts'

/**
 * The server lives as long as the file, while world is replaced by each call of start. The helper
 * heard listens to the latest world only, so start has to come before it.
 */
let server: RunningLlamaServer
let world: ChatWorld
beforeAll(async () => {
  // Any file will do as its eyes.
  server = await startLlamaServer({}, ['--ctx-size', '100000', '--mmproj', import.meta.filename])
})
afterAll(() => server.stop())

/**
 * The options are spread last, so a test can put its own server in place of the shared one. The
 * address is read through a function, when it is needed.
 */
function start(options: WorldOptions = {}) {
  world = createChatWorld({ localServer: () => server.baseUrl, ...options })
  return world
}

/** The window has got this word. */
const heard = (word: string) =>
  world.waitFor(
    (event) => event.type === 'chat-chunk' && event.chunk.type === 'text-delta' && event.chunk.delta.includes(word),
  )

/**
 * The matchers are cast because they stand inside typed objects, where their own loose type would
 * switch off checking.
 */
const anyNumber = expect.any(Number) as number
const anyText = expect.any(String) as string
/**
 * Every property listed is also required, so a call that leaves one out, or gives it the wrong
 * type, doesn't fit the schema. Without properties an empty object fits.
 */
const toolSpec = (name: string, properties: object = {}): ChatToolSpec => ({
  name,
  description: name,
  inputSchema: { type: 'object', properties, required: Object.keys(properties) },
})

// The server counts a word as a token here: three words of reasoning and two of answer make the 5
// in both usage and timings. Reasoning is part of the output, though text holds only the answer.
test('a prompt is stored, answered, and stored with its answer', async () => {
  const { run, saved } = start()
  const request = turnRequest('!think Let me see\n!say Hello there.', localModel())
  const { turnId, chunks, events, text } = await run(request)

  expect([text, events.at(-1)]).toEqual(['Hello there.', 'chat-turn-done'])
  const metadata = { model: 'maker/model.gguf', timestamp: anyNumber }
  expect(chunks[0]).toEqual({ type: 'start', messageId: `${turnId}-assistant`, messageMetadata: metadata })
  expect(chunks.at(-1)).toMatchObject({ type: 'finish' })
  const thread = { id: request.conversationKey, meta: null, ragHashes: [] }
  const answer = {
    id: `${turnId}-assistant`,
    role: 'assistant',
    metadata: {
      ...metadata,
      usage: { inputTokens: anyNumber, outputTokens: 5 },
      timings: expect.objectContaining({ predicted_n: 5 }) as object,
    },
    parts: [
      { type: 'step-start' },
      {
        type: 'reasoning',
        id: anyText,
        text: 'Let me see',
        state: 'done',
        providerMetadata: { zmbx: { reasoningStarted: anyNumber, reasoningFinished: anyNumber } },
      },
      { type: 'text', text: 'Hello there.', state: 'done' },
    ],
  }
  // Two saves, in this order: the prompt alone before there is an answer, then the prompt with it.
  // A failure in between therefore can't lose what the user wrote.
  expect(saved).toEqual([
    { ...thread, messages: request.messages },
    { ...thread, messages: [...request.messages, answer] },
  ])
})

// Both models talk to the same server and carry the same trace, so only their kind can make the
// difference. The cloud answer has neither compute nor energy, even though the fake figures would
// supply them.
test('an answer says what this computer did for it, unless another one did the work', async () => {
  const { run, saved } = start({
    figures: {
      computeWindowSince: (_, gpuName) => ({ sampleCount: 1, gpuName }),
      computeEnergyWhSince: () => 0.5,
    },
  })
  const trace = { deviceName: 'Example GPU' }
  const figures = []
  for (const model of [localModel({ trace }), cloudModel(server.baseUrl, { trace })]) {
    await run(turnRequest('!say One two', model))
    const { metadata = {} } = saved.at(-1)!.messages.at(-1) as ZmbxUiMessage
    figures.push([metadata.compute, metadata.energy])
  }
  expect(figures).toEqual([
    [
      { sampleCount: 1, gpuName: 'Example GPU' },
      { wattHours: 0.5, outputTokens: 2 },
    ],
    [undefined, undefined],
  ])
})

// Five model calls: a good call beside a tool that throws, an argument of the wrong type, a tool
// that doesn't exist, an MCP tool, and the answer. Each failure becomes an error on its own tool
// part and the turn goes on, so errors stays empty.
test('the model works with its tools until it is done, and reads what went wrong', async () => {
  const calls: unknown[] = []
  const { run, saved } = start({
    tools: {
      byName: {
        // A body may yield more than once. The last value is the one stored as output, so the
        // empty list gives way to the mammoths.
        async *searchWeb(input) {
          calls.push(input)
          yield { results: [] }
          yield { results: ['Mammoths'] }
        },
        captureScreenshot() {
          throw new Error('No window is selected.')
        },
      },
      mcp: (input, { toolName }) => ({ toolName, input }),
    },
  })
  const steps = [
    '!say Searching.\n!call searchWeb {"query":"ice age"}\n!call captureScreenshot {}',
    '!call searchWeb {"query":5}',
    '!call paint {}',
    '!call mcp__files__read {"path":"a"}',
    '!say Found it.',
  ].join('\n!then\n')
  const tools = [
    toolSpec('searchWeb', { query: { type: 'string' } }),
    toolSpec('captureScreenshot'),
    toolSpec('mcp__files__read'),
  ]
  const { text, errors } = await run(turnRequest(steps, localModel(), { tools }))

  // The text joins what was said in the first and the last step. Only one input reached the tool,
  // since the number 5 fails the schema before the body runs.
  expect([text, errors, calls]).toEqual(['Searching.Found it.', [], [{ query: 'ice age' }]])
  const parts = saved.at(-1)?.messages.at(-1) as { parts: { type: string }[] }
  expect(parts.parts.filter(({ type }) => type.includes('tool')).map((part) => ({ ...part, toolCallId: '' }))).toEqual([
    expect.objectContaining({ type: 'tool-searchWeb', state: 'output-available', output: { results: ['Mammoths'] } }),
    expect.objectContaining({
      type: 'tool-captureScreenshot',
      state: 'output-error',
      errorText: 'No window is selected.',
    }),
    expect.objectContaining({
      type: 'tool-searchWeb',
      state: 'output-error',
      errorText: expect.stringContaining('query') as string,
    }),
    expect.objectContaining({ errorText: expect.stringMatching(/^Model tried .*'paint'/) as string }),
    expect.objectContaining({ type: 'dynamic-tool', output: { toolName: 'mcp__files__read', input: { path: 'a' } } }),
  ])
})

test.each(['gemma', 'mistral'] as const)(
  'a chat goes on after a tool call with a model whose template is strict: %s',
  async (template) => {
    // Each template gets a server of its own, and the stop is registered at once, so that it also
    // runs when an expectation fails.
    const strict = await startLlamaServer({ template }, ['--ctx-size', '100000'])
    onTestFinished(() => strict.stop())
    const { run, saved } = start({
      localServer: () => strict.baseUrl,
      tools: { byName: { searchWeb: () => ({ results: ['Mammoths'] }) } },
    })
    const options = { tools: [toolSpec('searchWeb')], systemPrompt: 'Be brief.' }
    const asked = '!call searchWeb {}\n!then\n!say Found it.'
    const first = await run(turnRequest(asked, localModel(), options))
    const history = saved.at(-1)!.messages as ZmbxUiMessage[]
    // The second turn sends the stored history with a new prompt behind it. This is where a strict
    // template could refuse the order of roles that the tool call left in the conversation.
    const next = await run({
      ...turnRequest('!say Gladly.', localModel(), options),
      messages: [...history, userMessage('!say Gladly.')],
    })
    expect([first.errors, next.errors, next.text]).toEqual([[], [], 'Gladly.'])
    // One of them gets the result as if the user had told it.
    expect(first.text).toMatch(/Found it\.|Mammoths/)
  },
)

// Each page has 20,011 characters, and 17 of them come back in one turn. With the final answer
// that makes 18 model calls, which stays below the limit of 20 tested further down, so only the
// length is at stake.
test('a chat goes on after answers of tools that are each longer than its model’s context', async () => {
  const small = await startLlamaServer({}, ['--ctx-size', '8192'])
  onTestFinished(() => small.stop())
  const page = `First ${'7'.repeat(20_000)} last`
  const { run, saved } = start({ localServer: () => small.baseUrl, tools: { byName: { browseWeb: () => page } } })
  const options = { tools: [toolSpec('browseWeb')] }
  const asked = `${'!call browseWeb {}\n!then\n'.repeat(17)}!say Read it.`
  const first = await run(turnRequest(asked, localModel(), options))
  const messages = [...(saved.at(-1)!.messages as ZmbxUiMessage[]), userMessage('!say Gladly.')]
  // The prompt given here is empty because messages in the options replaces it.
  const next = await run(turnRequest('', localModel(), { ...options, messages }))
  expect([first.text, next.text, first.errors, next.errors]).toEqual(['Read it.', 'Gladly.', [], []])
  // A page that is too long loses its middle and keeps both ends, with a note in between of what
  // was left out.
  expect(JSON.stringify((await small.requests()).at(-1))).toMatch(/First 7.* characters were left out .* last/)
})

// The script asks for 25 calls. The tool runs 19 times, and the twentieth model call has to end in
// text, so the server answers from the last result instead of calling again.
test('a model that would call tools for ever has to answer in the end', async () => {
  const look = vi.fn(() => ({ results: [] }))
  const { run } = start({ tools: { byName: { searchWeb: look } } })
  const asked = Array.from({ length: 25 }, () => '!call searchWeb {}').join('\n!then\n')
  const told = await run(turnRequest(asked, localModel(), { tools: [toolSpec('searchWeb')] }))
  expect([look.mock.calls.length, told.text]).toEqual([19, 'The tool answered: {"results":[]}'])
})

// With a limit of 5 tokens, three go to the words and the call breaks off within its arguments.
// The tool must not run on half an input, and a second request would only run into the same limit,
// hence exactly one.
test('a call that is cut off at the limit is not made, nor asked for again, and the answer says that it was cut', async () => {
  const calls: unknown[] = []
  const { run, saved } = start({ tools: { byName: { searchWeb: (input) => calls.push(input) } } })
  const requestsBefore = (await server.requests()).length
  const asked = '!say Let me look\n!call searchWeb {"query":"a very long question about the ice age"}'
  const tools = [toolSpec('searchWeb', { query: { type: 'string' } })]
  await run(turnRequest(asked, localModel({ maxOutputTokens: 5 }), { tools }))
  const answer = saved.at(-1)!.messages.at(-1) as ZmbxUiMessage
  expect([calls, (await server.requests()).length - requestsBefore, answer.metadata?.cutOff]).toEqual([[], 1, 'length'])
})

// The tool message carries text only, so the picture follows in a user message of its own. If the
// capture fails, the model gets the reason as the tool's result and no picture message.
test('a captured window is shown to the model as a picture', async () => {
  const { trackChatToolActivity } = createChatToolActivities(() => {})
  const captureWindow = async ({ id }: { id: string }) => {
    if (id === 'closed') throw new Error('Window "Editor" is no longer available.')
    return 'data:image/png;base64,QUJD'
  }
  const { run } = start({
    tools: { byName: { captureScreenshot: createScreenshotTool({ captureWindow, trackChatToolActivity }) } },
  })
  const look = async (id: string) => {
    await run(
      turnRequest('!call captureScreenshot {}\n!then\n!say I see.', localModel({ supportsVision: true }), {
        tools: [toolSpec('captureScreenshot')],
        screenshotWindow: { id, name: 'Editor' },
      }),
    )
    const { messages } = (await server.requests()).at(-1)!.body as { messages: { role: string; content: unknown }[] }
    // Drops the prompt and the model's call, leaving what the tool's result was turned into.
    return messages.slice(2).map(({ role, content }) => ({ role, content }))
  }
  expect(await look('1')).toEqual([
    { role: 'tool', content: 'Captured Editor.' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Here is the captured screenshot:' },
        { type: 'image_url', image_url: { url: 'data:image/png;base64,QUJD' } },
      ],
    },
  ])
  expect(await look('closed')).toEqual([{ role: 'tool', content: 'Window "Editor" is no longer available.' }])
})

// The request names both tools, but start was given no body for either. The field is then missing
// from the request altogether, rather than being an empty list.
test('a tool that nobody can run is not offered', async () => {
  await start().run(
    turnRequest('hello', localModel(), { tools: [toolSpec('searchWeb'), toolSpec('mcp__files__read')] }),
  )
  expect((await server.requests()).at(-1)!.body.tools).toBeUndefined()
})

test('a long answer is on the disk while it is written, as one that broke off', async () => {
  // Only intervals are faked, so the periodic save can be triggered at will while the stream from
  // the server goes on in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { submitChatTurn, cancelChatTurn, ended, saved } = start()
  const request = turnRequest('!say Once upon\n!hang', localModel())
  const { turnId } = await submitChatTurn(request)
  // The word has to arrive before the clock is moved, or there would be no partial answer to save.
  await heard('upon')
  vi.advanceTimersByTime(5000)
  await expect.poll(() => saved.length).toBe(2)
  // The first save is the prompt, the second the unfinished answer. It is already marked as broken
  // off by the closing of the application, so that the disk is right if nothing more gets written.
  // The save after an ordinary stop no longer has that mark.
  const answer = saved[1]!.messages.at(-1) as ZmbxUiMessage
  expect([answer.parts.at(-1), answer.metadata?.failure?.coded]).toEqual([
    expect.objectContaining({ text: 'Once upon' }),
    { code: 'answer/app-closed' },
  ])
  cancelChatTurn(request.conversationKey, turnId)
  await ended(turnId)
  expect((saved.at(-1)!.messages.at(-1) as ZmbxUiMessage).metadata?.failure).toBeUndefined()
})

// A stop names its turn, so one meant for an older turn leaves the running stream alone. The right
// one ends with an abort chunk and no error event, and the part that had arrived is stored as
// done.
test('a stopped answer keeps what had arrived, and frees the server', async () => {
  const { submitChatTurn, cancelChatTurn, ended, toldOf, saved, models, events } = start()
  const request = turnRequest('!say Once upon\n!hang', localModel())
  const { turnId } = await submitChatTurn(request)
  await heard('upon')
  cancelChatTurn(request.conversationKey, 'an older turn')
  // Gives a wrongly accepted stop the time to take effect, as otherwise the count of 1 would prove
  // nothing.
  await new Promise(setImmediate)
  expect(models.chatInferenceStreamsActive()).toBe(1)
  cancelChatTurn(request.conversationKey, turnId)
  await ended(turnId)

  expect(toldOf(turnId).chunks.at(-1)).toEqual({ type: 'abort' })
  expect(events.filter(({ type }) => type === 'error')).toEqual([])
  expect(saved.at(-1)?.messages.at(-1)).toMatchObject({
    parts: [{ type: 'step-start' }, { type: 'text', text: 'Once upon', state: 'done' }],
  })
  expect(models.chatInferenceStreamsActive()).toBe(0)
})

// The second argument says that the application is ending and not that the user stopped the turn.
// The text is kept as after a stop, but with a failure that tells the two apart.
test('an answer that the end of the application cuts off is stored as one that broke off', async () => {
  const { submitChatTurn, cancelConversationTurn, ended, saved } = start()
  const request = turnRequest('!say Once upon\n!hang', localModel())
  const { turnId } = await submitChatTurn(request)
  await heard('upon')
  cancelConversationTurn(request.conversationKey, true)
  await ended(turnId)
  expect(saved.at(-1)?.messages.at(-1)).toMatchObject({
    parts: [{ type: 'step-start' }, { type: 'text', text: 'Once upon' }],
    metadata: { failure: { coded: { code: 'answer/app-closed' } } },
  })
})

// The first turn hangs and so holds the place that the second waits for. Stopped there, the second
// sends no chunk and stores its prompt only. Had it kept its place in the queue, the third turn
// could not run to its answer.
test('a turn that is stopped while it waits says nothing, and the next one gets its place', async () => {
  const { submitChatTurn, cancelChatTurn, waitFor, ended, toldOf, saved, run } = start()
  const first = turnRequest('!say A\n!hang', localModel())
  const waiting = turnRequest('B', localModel())
  // Submitted one after the other, since the order decides which of them runs and which waits.
  const [running, queued] = [await submitChatTurn(first), await submitChatTurn(waiting)]
  await waitFor((event) => event.type === 'chat-chunk')
  cancelChatTurn(waiting.conversationKey, queued.turnId)
  await ended(queued.turnId)
  expect([toldOf(queued.turnId).chunks, saved.at(-1)?.messages]).toEqual([[], waiting.messages])

  cancelChatTurn(first.conversationKey, running.turnId)
  expect((await run(turnRequest('!say C', localModel()))).text).toBe('C')
})

/**
 * Never settles and takes no notice of a signal, so a stop that waited for it would hang too.
 */
const never = () => new Promise<void>(() => {})

// A stop during the load comes before the first chunk, so there is no last one. During the tool
// the answer has already begun and is closed with an abort.
test.each<[string, WorldOptions, signOfWork: string, last: string | undefined]>([
  ['a load', { load: never }, 'activity', undefined],
  ['a tool', { tools: { byName: { searchWeb: never } } }, 'chat-chunk', 'abort'],
])('a stopped turn does not wait for %s that never ends', async (_, options, signOfWork, last) => {
  const { submitChatTurn, cancelConversationTurn, waitFor, ended, toldOf, queue } = start(options)
  const request = turnRequest('!call searchWeb {}', localModel(), { tools: [toolSpec('searchWeb')] })
  const { turnId } = await submitChatTurn(request)
  // Chunks come before the tool call as well. Waiting for its complete input makes sure that the
  // stop falls while the tool is at work.
  await waitFor(
    (event) =>
      event.type === signOfWork && (event.type !== 'chat-chunk' || event.chunk.type === 'tool-input-available'),
  )
  cancelConversationTurn(request.conversationKey)
  await ended(turnId)
  // The count of open text requests has to return to 0, or later turns would wait for a place that
  // nobody uses.
  expect([toldOf(turnId).chunks.at(-1)?.type, queue.textRequestsOpen()]).toEqual([last, 0])
})

// The first load succeeds, but nothing answers at the address, so the turn loads the model a
// second time. That load never ends; the stop has to get out of it and release the stream as well.
test('a stop also ends the start of a server that was gone', async () => {
  let loads = 0
  const { submitChatTurn, cancelConversationTurn, ended, models } = start({
    localServer: () => 'http://127.0.0.1:9',
    load: () => ((loads += 1) === 1 ? Promise.resolve() : never()),
  })
  const request = turnRequest('Hi', localModel())
  const { turnId } = await submitChatTurn(request)
  await expect.poll(() => loads).toBe(2)
  cancelConversationTurn(request.conversationKey)
  await ended(turnId)
  await expect.poll(models.chatInferenceStreamsActive).toBe(0)
})

// The number handed over is that of the latest event sent, so the window can tell which events its
// chunks already include. Once the turn has ended there is nothing to resume: null, and an empty
// list of open turns.
test('a reloaded window gets what was said, and the number to go on from', async () => {
  const { submitChatTurn, resumeChatTurn, cancelConversationTurn, openChatTurns, ended, events } = start()
  const request = turnRequest('!say Once upon\n!hang', localModel(), { homeAgentDiagnostics: true })
  const { conversationKey } = request
  const { turnId } = await submitChatTurn(request)
  await heard('upon')

  const resumed = resumeChatTurn(conversationKey)
  expect(resumed).toMatchObject({ turnId, sequence: events.at(-1)?.seq })
  expect(textOf(resumed?.chunks ?? [])).toBe('Once upon')
  expect(openChatTurns()).toEqual([{ conversationKey, homeAgent: true, title: '!say Once upon\n!hang' }])
  cancelConversationTurn(conversationKey)
  await ended(turnId)
  expect([resumeChatTurn(conversationKey), openChatTurns()]).toEqual([null, []])
})

// The bad trigger is sent while a turn is running and still fails because of the trigger, which
// shows that the request is checked before the conversation is found to be busy.
test('a conversation has one turn at a time, and gets the next as soon as the last has ended', async () => {
  const { submitChatTurn, cancelConversationTurn, ended, run } = start()
  const request = turnRequest('!hang', localModel())
  const { turnId } = await submitChatTurn(request)
  await expect(submitChatTurn({ ...request, trigger: 'again' })).rejects.toThrow(/trigger/)
  await expect(submitChatTurn(request)).rejects.toThrow('A chat turn is already running for this conversation')
  cancelConversationTurn(request.conversationKey)
  await ended(turnId)
  // Reuses the request for its conversation key, which has to be free as soon as ended resolves.
  expect((await run({ ...request, messages: [userMessage('!say Now')] })).text).toBe('Now')
})

test('where tools are forbidden, the model is told so and gets none', async () => {
  const { run } = start({ toolCallingAllowed: () => false })
  await run(turnRequest('hello', localModel(), { systemPrompt: 'Be kind.', tools: [toolSpec('searchWeb')] }))
  const { body } = (await server.requests()).at(-1)!
  expect(body.tools).toBeUndefined()
  expect(body.messages).toEqual([
    {
      role: 'system',
      content: expect.stringMatching(/^Be kind\.\n\nTools are not available in this session\./) as string,
    },
    { role: 'user', content: 'hello' },
  ])
})

// Shows the order in which the system prompt grows: Hi. becomes Hi. About ice. through retrieval,
// and the MCP instructions follow after a blank line. The source is announced before the first
// chunk and stored with the answer.
test('documents are searched before the answer, and named in what is stored', async () => {
  const { run, saved } = start({
    retrieveRagForTurn: async ({ query }, prompt) => ({
      systemPrompt: `${prompt} About ${query}.`,
      sourceText: 'a.txt',
    }),
    mcpInstructionsPrompt: async () => '# Servers',
  })
  const rag = {
    query: 'ice',
    documentHashes: ['a'],
    useGroupRetrieval: false,
    embeddingServiceName: 'llamacpp-backend' as const,
    embeddingModel: 'e',
    maxResults: 8,
    perDocResults: 5,
  }
  const { events } = await run(
    turnRequest('!say Yes', localModel(), { systemPrompt: 'Hi.', rag, includeMcpInstructions: true }),
  )
  expect(events.slice(0, 2)).toEqual(['chat-rag', 'chat-chunk'])
  const { messages } = (await server.requests()).at(-1)!.body as { messages: unknown[] }
  expect(messages[0]).toEqual({ role: 'system', content: 'Hi. About ice.\n\n# Servers' })
  expect(saved.at(-1)?.messages.at(-1)).toMatchObject({ metadata: { ragSource: 'a.txt' } })
})

// The failure comes before any answer has begun, so the only chunk is the error and only the
// prompt is stored, without an empty answer behind it. Two events are expected, one for the
// backend and one for the turn.
test('a model that does not load ends the turn with its reason', async () => {
  const { run, events, saved } = start({ load: () => Promise.reject(new Error('Not enough memory')) })
  const request = turnRequest('hello', localModel())
  const { chunks } = await run(request)
  expect(chunks).toEqual([{ type: 'error', errorText: 'Not enough memory' }])
  expect(events.flatMap((event) => (event.type === 'error' ? [event.error.code] : []))).toEqual([
    'backend/not-ready',
    'inference/turn-failed',
  ])
  expect(saved.map(({ messages }) => messages)).toEqual([request.messages])
})

// The model's readiness names an embedding model too, and this load fails as soon as it is asked
// for one. The answer proves that the turn left it out.
test('a turn needs only its own model, not the one that searches documents', async () => {
  const load = async (_: string, embeddingModel?: string) => {
    if (embeddingModel) throw new Error('No memory left')
  }
  const readiness = { serviceName: 'llamacpp-backend', llmModelName: 'm', embeddingModelName: 'e' }
  expect((await start({ load }).run(turnRequest('!say Hi', localModel({ readiness })))).text).toBe('Hi')
})

// The wait is begun and ended at once, which is enough to make the turn load again. The counts at
// the two loads are 0 and 1: one before the first request, the other after the tool call and
// before the second request.
test('a turn that asked its user something loads its model again before it goes on', async () => {
  const requests = async () => (await server.requests()).length
  const before = await requests()
  const requestsAtLoad: number[] = []
  const { run, queue } = start({
    async load() {
      // Whoever doesn't wait for this load asks the model meanwhile.
      await requests()
      requestsAtLoad.push((await requests()) - before)
    },
    tools: { byName: { configureHomeAgent: (_, __, { request }) => queue.beginUserWait(request.conversationKey)() } },
  })
  const steps = '!call configureHomeAgent {}\n!then\n!say Done.'
  const { text } = await run(turnRequest(steps, localModel(), { tools: [toolSpec('configureHomeAgent')] }))
  expect([text, requestsAtLoad]).toEqual(['Done.', [0, 1]])
})

// Counts the requests where the test above counts the tool runs: 19 calls that lead to a tool and
// the final one make 20. Reaching the limit is not an error.
test('a model that goes on calling tools for ever is called 20 times', async () => {
  const before = (await server.requests()).length
  const { run } = start({ tools: { byName: { searchWeb: async () => 'Nothing found.' } } })
  const steps = Array(25).fill('!call searchWeb {}').join('\n!then\n')
  const { errors } = await run(turnRequest(steps, localModel(), { tools: [toolSpec('searchWeb')] }))
  expect([errors, (await server.requests()).length - before]).toEqual([[], 20])
})

// Seven words are cut to five, and thinking is switched off though the model's own settings ask
// for it. A title that fails must give its place back too, so the queue is checked after the
// failed one.
test('a title has five words, and takes its place in the queue', async () => {
  const { summarizeConversationText, queue } = start()
  const model = localModel({ chatTemplateKwargs: { enable_thinking: true, reasoning_effort: 'low' } })
  expect(await summarizeConversationText({ messagesText: '!say  One two three four five six seven', model })).toBe(
    'One two three four five',
  )
  const { body } = (await server.requests()).at(-1)!
  expect(body).toMatchObject({ max_tokens: 24, chat_template_kwargs: { enable_thinking: false } })
  await expect(summarizeConversationText({ messagesText: '!status 500 No title', model })).rejects.toThrow('No title')
  expect(queue.textRequestsOpen()).toBe(0)
})

// One activity is begun, updated and ended. The end repeats the last share instead of going on to
// 100, because the answer starts without a further report.
test('while a long prompt is read, its conversation shows how far that is', async () => {
  const { run, events } = start()
  await run(turnRequest(`${'word '.repeat(6000)}\n!say ok`, localModel()))
  const shown = events.flatMap((event) => (event.type === 'activity' ? [[event.action, event.activity.label]] : []))
  expect(shown.filter(([, label]) => label?.startsWith('Processing'))).toEqual([
    ['begin', 'Processing prompt… 34 %'],
    ['update', 'Processing prompt… 68 %'],
    ['end', 'Processing prompt… 68 %'],
  ])
})
