/*
 * Runs the media tools and their specialist against a fake model server, with the workflow runner
 * replaced by a mock that returns one picture. The specialist's model follows the script in its
 * request: lines with `!call` or `!say` give its answers, and `!then` starts the next one. What it
 * reports collects in `told`, and the world's own events show how a turn moves through the queue.
 * The mock, `told` and the world are shared by the tests, so those that count calls or events
 * clear them first.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startLlamaServer, type RunningLlamaServer } from '../../../../tests/fakes/llama-server/start.ts'
import { startModelEndpoint, streamed } from '../../../../tests/fakes/modelEndpoint.ts'
import type { ChatTurnRequest, MediaAgentRunRequest } from '../../../common/types/chat.ts'
import type { MediaAgentEvent } from '../../../common/types/kernel.ts'
import type { ComfyToolOutput } from '../../../common/types/message.ts'
import { cloudModel, createChatWorld, localModel, turnRequest, userMessage } from '../testWorld.ts'
import { createChatToolActivities } from './activities.ts'
import { createMediaTools, type RunMediaTool } from './mediaTools.ts'

const PNG = 'data:image/png;base64,iVBORw0KGgo='
const picture = (imageUrl: string): ComfyToolOutput => ({
  images: [{ id: 'a', mode: 'imageGen', type: 'image', imageUrl, settings: { preset: 'Draft Image' } }],
})

let server: RunningLlamaServer
beforeAll(async () => {
  server = await startLlamaServer()
})
afterAll(() => server.stop())

/**
 * The picture is an address and not a data URI, so an edit of it has to go through `readMedia`
 * before the runner gets it.
 */
const runMediaTool = vi.fn<RunMediaTool>(async () => picture('zmbx-media://media/a.png'))
/**
 * An entry without an event marks the end of a run.
 */
const told: { runKey: string; event?: MediaAgentEvent }[] = []
/**
 * The address is read through a function because the world is made while the module loads, before
 * `beforeAll` has started the server.
 */
const world = createChatWorld({ localServer: () => server.baseUrl })
const { byName, ...specialist } = createMediaTools({
  ...world.queue,
  models: world.models,
  runMediaTool,
  activities: createChatToolActivities(() => {}),
  events: {
    emitMediaAgentEvent: (runKey, event) => void told.push({ runKey, event }),
    endMediaAgentRun: (runKey) => void told.push({ runKey }),
  },
  warn() {},
})

const spec = (name: string) => ({ name, description: name, inputSchema: { type: 'object' } })
/**
 * `dance` is offered to the model although the specialist can't run it, so a call of it gets as
 * far as the specialist's own check.
 */
const catalogue: Pick<MediaAgentRunRequest, 'system' | 'toolSpecs' | 'repairData'> = {
  system: 'Make media.',
  toolSpecs: ['comfyUI', 'comfyUiImageEdit', 'dance'].map(spec),
  repairData: { comfyUI: { names: ['Draft Image'], defaultWorkflow: 'Draft Image' } },
}
const model = localModel()
const call = (toolName: string) => ({
  toolName,
  toolCallId: 'call',
  messages: [],
  abortSignal: new AbortController().signal,
})
const context = (changes: Partial<ChatTurnRequest> = {}) => ({
  request: turnRequest('Hello', model, { conversationKey: 'c', ...changes }),
  turnId: 't',
  abortSignal: new AbortController().signal,
  // Whatever the address, this gives `PNG`, so `PNG` as a source proves that a picture was read.
  readMedia: async () => PNG,
})

test('an edit works on the newest picture, and submits nothing without one', async () => {
  runMediaTool.mockClear()
  // The refusal is a result that the model can read, and the runner isn't reached.
  expect(await byName.comfyUiImageEdit({ prompt: 'red' }, call('comfyUiImageEdit'), context())).toEqual({
    success: false,
    message: 'No image found in conversation. Please upload an image or generate one first.',
    images: [],
  })
  expect(runMediaTool).not.toHaveBeenCalled()
  const file = { type: 'file', mediaType: 'image/png', url: 'zmbx-media://media/cat.png' } as const
  const messages = [{ ...userMessage('Look'), parts: [file] }]
  await byName.comfyUiImageEdit({ prompt: 'red' }, call('comfyUiImageEdit'), context({ messages }))
  // The source is the content that `readMedia` returned, not the address in the message. The owner
  // has no parent call, since the chat itself asked for this edit.
  expect(runMediaTool).toHaveBeenCalledExactlyOnceWith({
    kind: 'edit',
    args: { prompt: 'red', defaultWorkflow: undefined },
    source: PNG,
    origin: 'renderer',
    owner: { kind: 'tool', toolCallId: 'call' },
    conversationKey: 'c',
    activityId: expect.any(String),
    keepModelsLoaded: false,
    signal: expect.any(AbortSignal),
  })
})

test('the specialist chains its tools, an edit of its own picture among them, and reports', async () => {
  runMediaTool.mockClear()
  told.length = 0
  // Three answers of the model: one call, then two calls at once, then the closing text. The edit
  // names no picture, so it must find the cat made in the answer before.
  const request = [
    '!think First a cat.',
    '!call comfyUI {"prompt":"a cat","batchSize":1}',
    '!then',
    '!call comfyUiImageEdit {"prompt":"as a knight"}',
    '!call dance {}',
    '!then',
    '!say One knight.',
  ].join('\n')
  const output = await byName.media({ request }, call('media'), context({ mediaAgent: catalogue }))
  // The failure of `dance` is a step among the others: it neither ends the run nor takes away the
  // two pictures.
  expect(output).toMatchObject({
    summary: 'One knight.',
    steps: [
      'comfyUI (default workflow): produced 1 image',
      'comfyUiImageEdit (default workflow): produced 1 image',
      'dance (default workflow): failed — dance is not a media specialist tool',
    ],
    images: [{ type: 'image' }, { type: 'image' }],
  })
  // Two calls only, as `dance` is turned down before the runner. `parentToolCallId` ties the inner
  // calls to the card of the `media` call.
  expect(runMediaTool.mock.calls.map(([{ kind, source, owner }]) => ({ kind, source, owner }))).toEqual([
    { kind: 'create', source: undefined, owner: expect.objectContaining({ parentToolCallId: 'call' }) },
    { kind: 'edit', source: PNG, owner: expect.objectContaining({ parentToolCallId: 'call' }) },
  ])
  // Phases are listed by their name, other events by their type, and the entry without an event as
  // `end`.
  const kinds = told.map(({ event }) => (event?.type === 'phase' ? event.phase : (event?.type ?? 'end')))
  // Each answer begins with `planning`. The two calls of the second answer both start before
  // either finishes.
  expect(kinds.filter((kind) => kind !== 'narration-delta')).toEqual([
    'planning',
    ...['running-tool', 'tool-start', 'tool-finish', 'planning'],
    ...['running-tool', 'tool-start', 'running-tool', 'tool-start', 'tool-finish', 'tool-finish', 'planning'],
    'end',
  ])
  // The run key is the id of the `media` call, which is how events find their card.
  expect(told).toContainEqual({
    runKey: 'call',
    event: expect.objectContaining({ type: 'tool-finish', error: 'dance is not a media specialist tool' }),
  })
})

test("a specialist whose model fails says so on the tool's card", async () => {
  const request = '!error context overflow'
  // The call resolves even though the model failed, because `media` turns errors other than a stop
  // into a result.
  expect(await byName.media({ request }, call('media'), context({ mediaAgent: catalogue }))).toEqual({
    success: false,
    message: expect.stringContaining('context overflow'),
    summary: expect.stringContaining('context overflow'),
    steps: [],
    images: [],
  })
})

test('while the specialist waits for a rate limit, others have the place of its turn', async () => {
  let asked = 0
  const provider = await startModelEndpoint((response) => {
    // The first request is refused with a rate limit and the next one succeeds, so the run has one
    // wait in it.
    if ((asked += 1) === 1) return response.writeHead(429, { 'retry-after': '60' }).end('{}')
    return response.writeHead(200, { 'content-type': 'text/event-stream' }).end(streamed('Done.'))
  })
  const pause = { onUserWait() {}, onRequeued() {}, readyAgain: async () => {} }
  const turn = { runId: 'limited', conversationKey: 'limited', needsGpu: false, joinsTurnQueue: true, pause }
  // The specialist runs inside a turn that already holds the place, under the same conversation
  // key, so it is this turn's place that is given up and taken back.
  await world.queue.during(turn, undefined, () =>
    specialist.runMediaAgentInMain({
      ...catalogue,
      runKey: 'r',
      conversationKey: 'limited',
      request: 'A cat',
      model: cloudModel(provider.url),
    }),
  )
  // The world has collected events of other tests too, so the story is narrowed to this turn.
  const story = world.events.flatMap((event) =>
    event.type === 'queue-event' && event.runKey === 'limited' ? [event.action] : [],
  )
  expect(story).toEqual(['enqueued', 'started', 'yielded', 'reclaimed', 'finished'])
  await provider.stop()
})

test('a run that is stopped ends with what it has asked for, which has not failed', async () => {
  told.length = 0
  const asked = Promise.withResolvers<AbortSignal | undefined>()
  // The tool call never settles. It hands out its signal, which tells the test that the run has
  // got as far as the tool.
  runMediaTool.mockImplementationOnce(({ signal }) => {
    asked.resolve(signal)
    return new Promise(() => {})
  })
  const request = '!call comfyUI {"prompt":"a cat","batchSize":1}'
  const run = specialist.runMediaAgentInMain({ ...catalogue, runKey: 'r', conversationKey: 'c', request, model })
  // Marks the rejection as handled, in case it comes before the expectation below is attached.
  run.catch(() => {})
  const signal = await asked.promise
  expect(specialist.activeMediaAgentRunKeys()).toEqual(['r'])
  specialist.cancelMediaAgentRun('r')
  await expect(run).rejects.toMatchObject({ name: 'AbortError', message: 'Media specialist run aborted.' })
  // Cancelling reached the signal that the tool was given, and the run has left the list.
  expect([signal?.aborted, specialist.activeMediaAgentRunKeys()]).toEqual([true, []])
  // One turn of the event loop lets late events arrive, without which the next check could pass
  // too early.
  await new Promise((resolve) => setTimeout(resolve))
  expect(told.map(({ event }) => event?.type)).not.toContain('tool-finish')
})

test('what was made is not lost when the model fails afterwards', async () => {
  const wish = (...steps: string[]) =>
    byName.media({ request: steps.join('\n!then\n') }, call('media'), context({ mediaAgent: catalogue }))
  // The picture is made in the first answer and the model fails in the second: the result keeps
  // the picture and tells of the failure in its summary. With nothing made, the same failure is a
  // plain `success: false`.
  expect(await wish('!call comfyUI {"prompt":"a cat","batchSize":1}', '!status 400 no eyes')).toMatchObject({
    images: [{ type: 'image' }],
    summary: expect.stringContaining('no eyes'),
  })
  expect(await wish('!status 400 no eyes')).toMatchObject({ success: false, images: [] })
})
