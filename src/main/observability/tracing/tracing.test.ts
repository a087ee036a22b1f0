/*
 * Each test writes a configuration file into a fresh folder, opens the real tracing on it, lets
 * some work run and compares the spans that reached a local collector with what is expected. Chats
 * and agent turns get their answers from a local model server, whose prompts are scripts: a line
 * that begins with an exclamation mark tells it what to do, and `!then` divides one answer from
 * the next. The configuration has to be written before tracing is first asked for it, since the
 * result of that read is kept. Spans are compared only after `stop()`, which sends what hasn't
 * left yet.
 */
import { writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { dummyEdit, mediaRequest } from '../../../../tests/fakes/comfyui/requests.ts'
import { startLlamaServer, type RunningLlamaServer } from '../../../../tests/fakes/llama-server/start.ts'
import { startTraceCollector, type TraceCollector } from '../../../../tests/fakes/traceCollector.ts'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { answers, call, createAgentWorld } from '../../agent/testing/agentWorld.ts'
import { textResult, type AgentTool } from '../../agent/tools/agentTool.ts'
import { traceOfRun } from '../../artifact/run/traceOfRun.ts'
import { cloudModel, createChatWorld, localModel, turnRequest } from '../../chat/testWorld.ts'
import { createChatToolActivities } from '../../chat/tools/activities.ts'
import { createMediaTools } from '../../chat/tools/mediaTools.ts'
import { callStats, createRunSpeeds, type ServerFacts } from './traceFacts.ts'
import { createTracing } from './tracing.ts'

/**
 * New for each test, so a configuration file that one test writes can't turn tracing on in the
 * next.
 */
let folder: string
let collector: TraceCollector
let server: RunningLlamaServer
const warn = vi.fn()
beforeEach(async () => {
  folder = temporaryFolder()
  // The mock is shared by all tests of the file. Without this, the checks for no warning and for
  // exactly one would count those of earlier tests.
  warn.mockClear()
  ;[collector, server] = await Promise.all([startTraceCollector(), startLlamaServer()])
})
afterEach(() => Promise.all([collector.stop(), server.stop()]))

/**
 * A string goes to the file as it is, which lets a test write broken JSON. Anything else is
 * serialized first.
 */
const put = (name: string, content: unknown) =>
  writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content))

/**
 * The facts are passed as a function, so a test can change what the server says of itself while a
 * run is open.
 */
const open = (serverFacts: () => ServerFacts = () => ({ backendVersion: 'b10666' })) =>
  createTracing({
    configFolder: () => folder,
    version: '1.2',
    serverFacts,
    computeWindowSince: () => undefined,
    computeAttributes: () => ({}),
    computeMetadata: () => ({}),
    log: { info() {}, warn },
  })

// A missing file is the normal case and gives no warning: the reader skips `ENOENT`. `traces()`
// stays undefined because `start()` returns before it loads anything.
test('without a valid file there is no tracing', async () => {
  const tracing = open()
  await tracing.start()
  expect([tracing.laminarConfig(), tracing.traces(), warn.mock.calls]).toEqual([null, undefined, []])
  // The file is valid but comes too late. The first read has stored `null`, which differs from the
  // `undefined` of a configuration not read yet, so the folder isn't looked at again.
  put('laminar.localhost.json', { projectApiKey: 'k' })
  expect(tracing.laminarConfig()).toBeNull()
})

test('the first file that can be used counts, and no warning tells a key', () => {
  // The JSON breaks right behind the key, where a parser's own message could quote the text around
  // it. The warning therefore says just that it is not JSON.
  put('laminar.dev.json', '{"projectApiKey": "secret-key",,')
  // The second file is reached because the first fails. Both trailing slashes are cut from the
  // address, and the ports and the limit come from the schema's defaults.
  put('laminar.localhost.json', { projectApiKey: 'k', baseUrl: 'http://127.0.0.1//' })
  expect(open().laminarConfig()).toEqual({
    projectApiKey: 'k',
    baseUrl: 'http://127.0.0.1',
    httpPort: 8000,
    grpcPort: 8001,
    maxChars: 1_000_000,
  })
  // A port of 0.5 is no integer, so the schema refuses the file. Its warning is built from the
  // paths and messages of the issues, and the check below makes sure that the key isn't among
  // them.
  put('laminar.localhost.json', { projectApiKey: 'other-secret', httpPort: 0.5 })
  // A second `open()` has a configuration of its own and reads both files again. That is why the
  // broken first file is warned of twice and the other once.
  expect(open().laminarConfig()).toBeNull()
  const warnings = warn.mock.calls.map(([message]) => message as string)
  // Thirty characters reach just past the file name, as 9 for the first word and its space, 16 for
  // the name, 2 for the colon and space, and 3 for what follows. The wording of the schema library
  // behind that stays out of the comparison.
  expect(warnings.map((message) => message.slice(0, 30))).toEqual([
    'ignoring laminar.dev.json: not',
    'ignoring laminar.dev.json: not',
    'ignoring laminar.localhost.jso',
  ])
  expect(warnings.join()).not.toMatch(/secret/)
})

test('a trace names the server that answered, not the one that ran before', async () => {
  put('laminar.dev.json', { projectApiKey: 'k', baseUrl: 'http://127.0.0.1', httpPort: collector.port })
  let serverArgs = '--model old'
  const tracing = open(() => ({ serverArgs }))
  await tracing.start()
  const run = tracing.traces()!.startRun('turn', { describe: () => ({ context: { backend: 'llamaCPP' } }) })
  // The arguments change while the run is already open, as when loading a model restarts the
  // server. Facts taken at the start of the run would still name the old model.
  await run.step('model.load', async () => void (serverArgs = '--model new'))
  run.modelCall('call').end({ stats: {} })
  run.end()
  await tracing.stop()
  const root = collector.spans.find(({ name }) => name === 'turn')
  expect(root?.attributes).toMatchObject({ 'lmnr.association.properties.metadata.serverArgs': '--model new' })
})

test('one trace holds a whole turn: calls with their speeds, tools, and what they set off', async () => {
  put('laminar.dev.json', { projectApiKey: 'k', baseUrl: 'http://127.0.0.1', httpPort: collector.port })
  const tracing = open()
  await tracing.start()
  // The traces are looked up with each run, not once, so the same object would also serve a world
  // made before tracing has started.
  const traced = { chatRun: (start: object) => tracing.traces()?.chatRun(start) }
  // A function because the tools need `world`, which is declared further down and itself needs the
  // tools. They are built when the model calls one, and by then `world` exists.
  const tools = () =>
    createMediaTools({
      ...world.queue,
      models: world.models,
      // The id of the calling tool is what ties the run to its place in the tree: `media.run` is
      // expected beneath the `comfyUI` call, although no span is handed over here.
      runMediaTool: ({ owner }) =>
        tracing.during('media.run', { toolCallId: owner?.kind === 'tool' ? owner.toolCallId : '' }, async () => {
          // This work names no tool call. It is expected beneath the outer `media` tool and not
          // beneath `media.run`, in which it is started.
          await tracing.during('models.download', {}, async () => {})
          return { images: [{ id: 'a', type: 'image', imageUrl: 'zmbx-media://a.png' }] }
        }),
      tracing: traced,
      activities: createChatToolActivities(() => {}),
      events: { emitMediaAgentEvent() {}, endMediaAgentRun() {} },
      warn() {},
    })
  const world = createChatWorld({
    localServer: () => server.baseUrl,
    tracing: traced,
    tools: { byName: { media: (...call) => tools().byName.media(...call) } },
  })
  // The script of the media agent, carried inside the outer script: its first answer calls
  // `comfyUI`, its second says a sentence. So it accounts for two model calls.
  const wish = JSON.stringify({ request: '!call comfyUI {"prompt":"a cat"}\n!then\n!say One cat.' })
  const spec = (name: string) => ({ name, description: name, inputSchema: { type: 'object' } })
  const model = localModel({ trace: { preset: 'Assistant', backend: 'llamaCPP', thinking: true } })
  // Three answers are scripted for the chat: a call of `media`, a call of `paint`, and a closing
  // sentence. `paint` isn't among the tools offered, so its span has to end with an error while
  // the turn goes on to the last answer.
  await world.run(
    turnRequest(`!call media ${wish}\n!then\n!call paint {}\n!then\n!say There it is.`, model, {
      tools: [spec('media')],
      mediaAgent: { system: 'Make media.', toolSpecs: [spec('comfyUI')] },
    }),
  )
  // Has to come before the collector is read, since spans may still be waiting to be sent.
  await tracing.stop()

  expect(collector.tree()).toEqual([
    'ai.streamText',
    '  queue',
    '  model.load',
    '  ai.streamText.doStream',
    '  ai.tool media',
    '    ai.streamText',
    '      ai.streamText.doStream',
    '      ai.tool comfyUI',
    '        media.run',
    '      ai.streamText.doStream',
    '    models.download',
    '  ai.streamText.doStream',
    "  ai.tool paint (Model tried to call unavailable tool 'paint'. Available tools: media.)",
    '  ai.streamText.doStream',
  ])
  expect(collector.keys).toEqual(new Set(['Bearer k']))
  // A span without a parent is the root. The figures of the whole run are expected on it: three
  // calls of the chat and two of the media agent make `llmCalls` 5.
  const [root] = collector.spans.filter(({ parentId }) => parentId === '')
  expect(root.attributes).toMatchObject({
    'lmnr.association.properties.metadata.preset': 'Assistant',
    'lmnr.association.properties.metadata.backendVersion': 'b10666',
    'lmnr.association.properties.metadata.llmCalls': 5,
    'lmnr.association.properties.metadata.genTps': expect.any(Number),
  })
  const call = collector.spans.find(({ name }) => name.endsWith('doStream'))
  expect(call?.attributes).toMatchObject({
    'lmnr.span.type': 'LLM',
    'zmbx.thinking': true,
    'zmbx.generation_tokens_per_second': expect.any(Number),
    'lmnr.span.input': expect.stringContaining('!call media'),
    'gen_ai.input.messages': expect.stringMatching(/"role":"user","parts":\[{"type":"text","content":"!call media/),
    'gen_ai.tool.definitions': expect.stringContaining('"name":"media"'),
  })
  // The input of the root is the text of the newest user message and its output the final answer,
  // both as plain text and not as a list of messages.
  expect(root.attributes).toMatchObject({
    'gen_ai.conversation.id': expect.any(String),
    'input.value': expect.stringMatching(/^!call media/),
    'output.value': 'There it is.',
  })
})

test('a turn that is stopped or fails ends its trace, and a reloaded window leaves nothing open', async () => {
  put('laminar.dev.json', { projectApiKey: 'k', baseUrl: 'http://127.0.0.1', httpPort: collector.port })
  const tracing = open()
  await tracing.start()
  const world = createChatWorld({
    localServer: () => server.baseUrl,
    // The same key is part of the error that the server sends back below. The tree must show it as
    // `***`, in the span of the call and in the root.
    readKey: () => 'sk-secret',
    tracing: { chatRun: (start) => tracing.traces()?.chatRun(start) },
  })
  await world.run(turnRequest('!status 401 No such key: sk-secret', cloudModel(server.baseUrl)))
  // One word arrives and then the server says nothing more, so the turn can end only by being
  // stopped.
  const stopped = turnRequest('!say Well\n!hang', localModel())
  const { turnId } = await world.submitChatTurn(stopped)
  // The stop must fall after the first text. Cancelled any earlier, the turn could have no partial
  // answer, and the check for `Well` further down would depend on timing.
  await world.waitFor((event) => event.type === 'chat-chunk' && event.chunk.type === 'text-delta')
  world.cancelChatTurn(stopped.conversationKey, turnId)
  await world.ended(turnId)

  // Attributes that aren't text, numbers or booleans are dropped on the way in: `a` stays and the
  // object in `b` goes, without the event being refused.
  tracing.handleWindowEvent('zmbxSpanStart', '{"id":"r1","name":"models.download","attributes":{"a":1,"b":{}}}')
  // A reloaded window may use an id again whose span is still open. The earlier span has to be
  // ended then, or it would be missing from the tree.
  tracing.handleWindowEvent('zmbxSpanStart', '{"id":"r1","name":"after the reload"}')
  tracing.handleWindowEvent('zmbxSpanEnd', '{"id":"r1","output":{"images":2},"error":"Offline"}')
  // This id has been closed by the event before. The end is expected to pass without a warning and
  // without another span.
  tracing.handleWindowEvent('zmbxSpanEnd', '{"id":"r1"}')
  // Not JSON, so parsing throws and the event is dropped. It causes the single warning that is
  // checked at the end, which also shows that the odd events above caused none.
  tracing.handleWindowEvent('zmbxSpanStart', '{')
  await tracing.stop()
  expect(collector.tree()).toEqual([
    'ai.streamText (No such key: ***)',
    '  queue',
    '  model.load',
    '  ai.streamText.doStream (No such key: ***)',
    'ai.streamText (Stopped)',
    '  queue',
    '  model.load',
    '  ai.streamText.doStream (Stopped)',
    'models.download',
    'after the reload (Offline)',
  ])
  expect(collector.spans.find(({ name }) => name === 'models.download')?.attributes).toMatchObject({ a: 1 })
  const stoppedRun = collector.spans.find(({ name, error }) => name === 'ai.streamText' && error === 'Stopped')
  // What the model had written before the stop is kept as the output of the run.
  expect(stoppedRun?.attributes['output.value']).toContain('Well')
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^dropped span event 'zmbxSpanStart'/), 'laminar')
})

test('the turn of an agent is a trace like any other', async () => {
  put('laminar.dev.json', { projectApiKey: 'k', baseUrl: 'http://127.0.0.1', httpPort: collector.port })
  const tracing = open()
  await tracing.start()
  const paint: AgentTool = {
    ...{ name: 'media', label: 'media', description: 'Makes media.', parameters: { type: 'object' } },
    // The agent's tool hands its own call id on, which places `media.run` beneath `media` in the
    // tree.
    execute: (toolCallId) => tracing.during('media.run', { toolCallId }, async () => textResult('a cat')),
  }
  const world = createAgentWorld({
    builtIn: [{ id: 'media', label: 'Media', summary: '', buildTools: () => [paint] }],
    server: () => server.baseUrl,
    tracing: tracing.forAgents(() => ({ id: 'neon', name: 'Neon' })),
  })
  // One entry is one answer of the model, which makes four model calls. The file for `read`
  // doesn't exist, so that tool fails and its span carries the error, while the turn continues.
  const steps = [
    call('write', { path: 'a.txt', content: 'A' }),
    call('read', { path: 'missing.txt' }),
    call('media', {}),
    '!say Done.',
  ]
  await world.run(answers(...steps), { presetName: 'Coder', capabilities: ['media'] })
  await tracing.stop()
  expect(collector.tree()).toEqual([
    'Coder · Neon',
    '  queue',
    '  model.load',
    '  agent.model_call',
    '  write',
    '  agent.model_call',
    expect.stringMatching(/^ {2}read \(.*missing.txt/),
    '  agent.model_call',
    '  media',
    '    media.run',
    '  agent.model_call',
  ])
  const [root] = collector.spans.filter(({ parentId }) => parentId === '')
  expect(root.attributes).toMatchObject({
    'lmnr.association.properties.metadata.llmCalls': 4,
    'lmnr.association.properties.metadata.genTps': expect.any(Number),
    'lmnr.association.properties.metadata.preset': 'Coder',
    'lmnr.association.properties.metadata.game': 'Neon',
    'output.value': 'Done.',
  })
  // The second call has to show the conversation so far: the system prompt first and then the
  // result of `write` from the step before.
  const [, second] = collector.spans.filter(({ name }) => name === 'agent.model_call')
  expect(second?.attributes).toMatchObject({
    'gen_ai.request.model': expect.any(String),
    'lmnr.span.input': expect.stringMatching(/"role":"system".*"role":"tool"/),
  })
})

test('a service that never answers costs no turn any time, and the end of the application little', async () => {
  // Accepts connections and sends nothing back, so each export to it stays open until the sender
  // gives up.
  const silent = createServer(() => {})
  await new Promise<void>((resolve) => void silent.listen(0, '127.0.0.1', resolve))
  const { port } = silent.address() as AddressInfo
  put('laminar.dev.json', { projectApiKey: 'k', baseUrl: 'http://127.0.0.1', httpPort: port })
  const tracing = open()
  await tracing.start()
  // Runs the same hundred short turns with or without tracing, one after another, on a world of
  // its own.
  const timeTurns = async (traced: boolean) => {
    const chatRun = (start: object) => (traced ? tracing.traces()?.chatRun(start) : undefined)
    const world = createChatWorld({ localServer: () => server.baseUrl, tracing: { chatRun } })
    const startedAt = performance.now()
    for (let turn = 0; turn < 100; turn += 1) await world.run(turnRequest('Hello', localModel()))
    return performance.now() - startedAt
  }
  // The untraced time is the measure for the traced one, so a slow machine raises the limit too.
  // With 2 seconds here the limit is 9 seconds, while a wait of ten seconds for each of the
  // hundred turns would take 1000.
  const without = await timeTurns(false)
  // Who waited for the service would wait ten seconds with each turn.
  expect(await timeTurns(true)).toBeLessThan(3 * without + 3000)
  // The service still hasn't answered. If `stop()` waited for it without a limit, the test would
  // run out of its own time here.
  await tracing.stop()
  silent.close()
})

test('the speed of a run is its tokens over its time, not the mean of its calls', () => {
  const speeds = createRunSpeeds()
  expect(speeds.facts()).toEqual({})
  // Writing: 10 tokens in the first second and 60 in the next three make 70 in 4 seconds, or 17.5,
  // where the mean of the speeds would be 15. Reading: 50 and 450 tokens in 2 seconds make 250,
  // not 200.
  speeds.add({ generationTokensPerSecond: 10, predictedMs: 1000, prefillTokensPerSecond: 100, promptMs: 500 })
  speeds.add({ generationTokensPerSecond: 20, predictedMs: 3000, prefillTokensPerSecond: 300, promptMs: 1500 })
  expect(speeds.facts()).toEqual({
    'lmnr.association.properties.metadata.llmCalls': 2,
    'lmnr.association.properties.metadata.genTps': 17.5,
    'lmnr.association.properties.metadata.prefillTps': 250,
  })
})

test('without figures of the server a call is measured from outside', () => {
  // The time of writing is the whole response less the wait for its first output: 1200 - 200 =
  // 1000. No speed of reading was measured, so that field stays undefined and is not guessed from
  // the other figures.
  expect(callStats(undefined, { timeToFirstOutputMs: 200, responseTimeMs: 1200, outputTokensPerSecond: 30 })).toEqual({
    prefillTokensPerSecond: undefined,
    generationTokensPerSecond: 30,
    promptMs: 200,
    predictedMs: 1000,
  })
})

test('a media run tells what it was asked for, without its pictures', async () => {
  put('laminar.dev.json', { projectApiKey: 'k', baseUrl: 'http://127.0.0.1', httpPort: collector.port })
  const tracing = open()
  await tracing.start()
  const run = mediaRequest('run', dummyEdit, { prompt: 'a cat', seed: 7, batchSize: 2 })
  // 4096 characters of base64 hold 3072 bytes, which is the `3 KB` that the trace shows in place
  // of the picture.
  const inputs = run.inputs.map((input) => ({ ...input, current: `data:image/png;base64,${'A'.repeat(4096)}` }))
  await tracing.during('media.run', traceOfRun({ ...run, inputs, source: 'a.png' }), async () => {})
  // Spans of the window take another way in than `during`, so the same pictures are sent through
  // it too, first as input and then inside an output object.
  tracing.handleWindowEvent('zmbxSpanStart', JSON.stringify({ id: 'r1', name: 'a run of the window', input: inputs }))
  tracing.handleWindowEvent('zmbxSpanEnd', JSON.stringify({ id: 'r1', output: { picture: inputs[0]!.current } }))
  await tracing.stop()
  // Looks through the attributes of all spans, since a picture left in any of them would show as a
  // row of these letters.
  expect(JSON.stringify(collector.spans.map(({ attributes: all }) => all))).not.toContain('AAAA')
  const { attributes } = collector.spans.find(({ name }) => name === 'media.run')!
  expect(attributes).toMatchObject({
    'zmbx.preset': dummyEdit.name,
    'zmbx.seed': 7,
    'zmbx.batch_size': 2,
    'zmbx.source_image': true,
    'lmnr.span.input': expect.stringMatching(/"prompt":"a cat".*<image\/png, 3 KB>/),
  })
})
