/** The stand-in holds to what ComfyUI 0.17.0 has answered to the same requests. That is recorded here: it can't be fetched. */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { startComfyUi, type RunningComfyUi } from './start.ts'

/**
 * This one name is the file's place below `checkpoints` and also the value of `ckpt_name`, so the
 * refusal of a missing model must list exactly this string as the only choice.
 */
const MODEL = 'owner---repository/model.safetensors'

let comfy: RunningComfyUi
// Starting comes first because its result names the models folder. The text then gives the model
// file a content: its first eight bytes, read as a number, are far more than its 28 bytes, which
// `loadModels` in nodes.js reports as a damaged header.
beforeAll(async () => {
  comfy = await startComfyUi({ models: [`checkpoints/${MODEL}`], flags: ['--max-upload-size', '1'] })
  await writeFile(join(comfy.folders.models, 'checkpoints', MODEL), 'This is a text and no model.')
})
// If the start failed, `comfy` is still undefined here, and `?.` keeps a second error from
// covering the first.
afterAll(() => comfy?.stop())

interface Node {
  class_type: string
  inputs?: object
}
type Graph = Record<string, Node>

/**
 * A change with `class_type` counts as a whole node, anything else as inputs, so an input of that
 * name can't be changed through `graph`.
 */
const isNode = (change: object): change is Node => 'class_type' in change

/** A picture is made, made smaller and saved. `changes` are inputs by node, or whole nodes. */
function graph(changes: Record<string, object> = {}): Graph {
  // The nodes form a chain from 1 over 2 to 3. A link is the other node's id and the number of its
  // output slot, as in `['1', 0]`.
  const nodes: Graph = {
    1: { class_type: 'EmptyImage', inputs: { width: 64, height: 48, batch_size: 1, color: 255 } },
    2: {
      class_type: 'ImageScale',
      inputs: { image: ['1', 0], upscale_method: 'area', width: 32, height: 24, crop: 'disabled' },
    },
    3: { class_type: 'SaveImage', inputs: { images: ['2', 0], filename_prefix: 'saved' } },
  }
  for (const [id, change] of Object.entries(changes)) {
    // Inputs are laid over those of the default node, so `{ 1: { color: 1 } }` keeps its size. An
    // input set to undefined vanishes when `post` writes the JSON, which is how the missing width
    // comes about. Inputs for an id that isn't in the chain throw; a new node has to be given
    // whole.
    nodes[id] = isNode(change) ? change : { ...nodes[id]!, inputs: { ...nodes[id]!.inputs, ...change } }
  }
  return nodes
}

/**
 * Node 3 stays as it is and saves what the new node 2 decodes. Since node 2 takes its VAE from
 * slot 2 of the loader, the model has to be loaded before there is a picture.
 */
function withModel(name: string): Graph {
  return graph({
    1: { class_type: 'CheckpointLoaderSimple', inputs: { ckpt_name: name } },
    2: { class_type: 'VAEDecode', inputs: { samples: ['4', 0], vae: ['1', 2] } },
    4: { class_type: 'EmptyLatentImage', inputs: { width: 64, height: 64, batch_size: 1 } },
  })
}

async function post(path: string, body: object) {
  const response = await fetch(comfy.baseUrl + path, { method: 'POST', body: JSON.stringify(body) })
  // The body is read as text first, since `response.json()` would throw at an empty one.
  const text = await response.text()
  return { status: response.status, body: text ? JSON.parse(text) : undefined }
}

interface Fault {
  message: string
  details: string
}
const written = ({ message, details }: Fault) => `${message}: ${details}`
const noPicture = 'Prompt outputs failed validation: '

// Each row holds a title, the graph, the error for the whole prompt and the faults by node id.
// With an unknown class or a circle the last is empty: no single node is blamed.
test.each<[string, Graph, string, Record<string, string[]>]>([
  ['nothing', {}, 'Prompt has no outputs: ', {}],
  [
    'an unknown class',
    graph({ 2: { class_type: 'Gone' } }),
    "Node 'Gone' not found. The custom node may not be installed.: Node ID '#2'",
    {},
  ],
  ['a missing input', graph({ 1: { width: undefined } }), noPicture, { 1: ['Required input is missing: width'] }],
  [
    'numbers out of bounds',
    graph({ 1: { width: 0, height: 20_000 } }),
    noPicture,
    { 1: ['Value 0 smaller than min of 1: width', 'Value 20000 bigger than max of 16384: height'] },
  ],
  [
    'a text for a number',
    graph({ 1: { width: 'wide' } }),
    noPicture,
    {
      1: [
        "Failed to convert an input value to a INT value: width, wide, invalid literal for int() with base 10: 'wide'",
      ],
    },
  ],
  [
    'a choice that is none',
    graph({ 2: { upscale_method: 'none' } }),
    noPicture,
    {
      2: [
        "Value not in list: upscale_method: 'none' not in ['nearest-exact', 'bilinear', 'area', 'bicubic', 'lanczos']",
      ],
    },
  ],
  [
    'a missing model',
    withModel('gone'),
    noPicture,
    { 1: [`Value not in list: ckpt_name: 'gone' not in ['${MODEL}']`] },
  ],
  [
    'a missing picture',
    graph({ 1: { class_type: 'LoadImage', inputs: { image: 'gone.png' } } }),
    noPicture,
    { 1: ['Custom validation failed for node: image - Invalid image file: gone.png'] },
  ],
  [
    'a link to nothing',
    graph({ 3: { images: ['9', 0] } }),
    "Prompt outputs failed validation: Exception when validating node: '9'",
    { 3: ["Exception when validating node: '9'"] },
  ],
  ['a circle', graph({ 1: { class_type: 'ImageInvert', inputs: { image: ['2', 0] } } }), noPicture, {}],
])('refuses %s', async (_, prompt, error, nodes) => {
  const { status, body } = await post('/prompt', { prompt })
  const faults = Object.entries(body.node_errors as Record<string, { errors: Fault[] }>)
  expect([
    status,
    written(body.error),
    Object.fromEntries(faults.map(([id, { errors }]) => [id, errors.map(written)])),
  ]).toEqual([400, error, nodes])
})

/** What a client reads of a run, up to its end; `interruptAt` is the node at whose beginning it is interrupted. */
async function run(prompt: Graph, interruptAt?: string): Promise<string[]> {
  const client = crypto.randomUUID()
  const socket = new WebSocket(`${comfy.baseUrl.replace('http', 'ws')}/ws?clientId=${client}`)
  // The socket must be open and its listener attached before the prompt is posted, or the first
  // messages could be missed.
  await new Promise((resolve) => socket.once('open', resolve))
  const told: string[] = []
  const ended = new Promise<void>((resolve) => {
    socket.on('message', (message, isBinary) => {
      if (isBinary) return
      const { type, data } = JSON.parse(String(message))
      if (/^(status|progress_state)$/.test(type)) return
      // The first of these that exists is told: the first line of an error, the name of the first
      // saved file, or the ids of cached nodes. An output without `images` would throw here.
      const said = data.exception_message?.split('\n')[0] ?? data.output?.images[0].filename ?? data.nodes?.join(' ')
      // Empty parts drop out, so an `executing` whose node is null becomes the bare word that ends
      // each expected list.
      told.push([type, data.node ?? data.node_id, said].filter(Boolean).join(' '))
      if (type === 'executing' && data.node === interruptAt) void post('/interrupt', {})
      // This message closes a run whether it succeeded, failed or was interrupted. Without it the
      // promise stays open until the test times out.
      if (type === 'executing' && data.node === null) resolve()
    })
  })
  await post('/prompt', { prompt, client_id: client })
  await ended
  socket.close()
  return told
}

test('tells how a run goes; what is the same as in the last one is there already', async () => {
  const first = graph({ 3: { filename_prefix: 'first' } })
  // The runs go one after the other, and each is compared with the one before. The third changes
  // only the prefix, so nodes 1 and 2 are cached and node 3 runs again. The second writes no new
  // file but still tells the name of the first.
  expect([await run(first), await run(first), await run(graph({ 3: { filename_prefix: 'next' } }))]).toEqual([
    [
      ...['execution_start', 'execution_cached', 'executing 1', 'executing 2', 'executing 3'],
      ...['executed 3 first_00001_.png', 'execution_success', 'executing'],
    ],
    ['execution_start', 'execution_cached 1 2 3', 'executed 3 first_00001_.png', 'execution_success', 'executing'],
    [
      ...['execution_start', 'execution_cached 1 2', 'executing 3'],
      ...['executed 3 next_00001_.png', 'execution_success', 'executing'],
    ],
  ])
})

test('fails at a damaged model, and at a file outside its folder', async () => {
  const ends = [await run(withModel(MODEL)), await run(graph({ 3: { filename_prefix: '../../b' } }))]
  // The last entry is the bare `executing`, so the one before it says how the run ended.
  expect(ends.map((told) => told.at(-2))).toEqual([
    'execution_error 1 Error while deserializing header: HeaderTooLarge',
    'execution_error 3 **** ERROR: Saving image outside the output folder is not allowed.',
  ])
})

test('an interrupt counts from the next node on, so in the last one it is lost', async () => {
  await comfy.behave({ holdsAt: 'ImageScale' })
  // The colour differs from the default 255 and from the next run's, so nodes 1 and 2 aren't
  // cached and node 2 does begin.
  const stopped = await run(graph({ 1: { color: 1 } }), '2')
  await comfy.behave({ holdsAt: null })
  const finished = await run(graph({ 1: { color: 2 } }), '3')
  // The interrupt sent at node 2 stops the run at node 3. The second run then saves number 00001,
  // as nothing was saved before under the default prefix; a test above that did so would change
  // this number.
  expect([stopped.slice(-3), finished.slice(-3)]).toEqual([
    ['executing 3', 'execution_interrupted 3', 'executing'],
    ['executed 3 saved_00001_.png', 'execution_success', 'executing'],
  ])
})
