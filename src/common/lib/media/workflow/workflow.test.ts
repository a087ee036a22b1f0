/*
 * Checks the functions that read a workflow graph or change it: settings are written, optional
 * loaders bypassed, model paths rewritten and server addresses filled in. The tests build small
 * graphs with `node`, let the functions change them in place, and compare what is left, mostly
 * through `inputsOf`. As nothing is handed back, a second call on the same graph goes on from what
 * the first one left, and some tests rely on that.
 */
import { expect, test, vi } from 'vitest'
import type { ComfyUIApiWorkflow } from '../../../types/preset.ts'
import { injectKsrvImageUrl, injectSdCppImageUrl } from './imageServers.ts'
import { bypassOptionalModelNodes, normalizeModelPathsInWorkflow, requiredModelToComfyUIName } from './models.ts'
import { isNodeLink, loaderModelNames, nodeTitle } from './nodes.ts'
import { modifySettingInWorkflow, type ComfySetting } from './standardSettings.ts'

type Inputs = Record<string, unknown>
/**
 * An empty title leaves `_meta` out just as a missing one does, since spreading an empty string
 * adds no keys. So a caller can pass '' to give a class type alone.
 */
const node = (inputs: Inputs, title?: string, class_type?: string) => ({
  class_type,
  inputs,
  ...(title && { _meta: { title } }),
})
/**
 * Drops titles and class types, so a comparison sees inputs only. A node that was removed still
 * shows, because its id is gone.
 */
const inputsOf = (workflow: ComfyUIApiWorkflow) =>
  Object.fromEntries(Object.entries(workflow).map(([id, { inputs }]) => [id, inputs]))

/**
 * Each row holds a name, the setting, its new value, the nodes as inputs with an optional title,
 * the inputs expected afterwards, and a part of the message that must be logged. A row without
 * that last part demands silence. In the row with nodes 12 and 9, node 9 is written although it
 * stands second: JavaScript lists integer-like keys in ascending order, so `found` is 9, 12 and
 * only the first is taken.
 */
const cases: [string, ComfySetting, unknown, Record<string, [Inputs, string?]>, Record<string, Inputs>, string?][] = [
  [
    'a link stays, and so does what feeds it',
    'inferenceSteps',
    4,
    { 3: [{ steps: ['128', 0] }], 5: [{ steps: ['128', 0] }], 128: [{ value: 20 }, 'Steps'] },
    { 3: { steps: ['128', 0] }, 5: { steps: ['128', 0] }, 128: { value: 20 } },
    'Skipping write',
  ],
  [
    'of several the lowest id',
    'inferenceSteps',
    7,
    { 12: [{ steps: 10 }, 'KSampler B'], 9: [{ steps: 10 }, 'KSampler A'] },
    { 9: { steps: 7 }, 12: { steps: 10 } },
    'Multiple keys',
  ],
  ['none', 'inferenceSteps', 7, { 1: [{ clip_name: 'x' }] }, { 1: { clip_name: 'x' } }, 'No key found'],
  ['a number node', 'inferenceSteps', 9, { 1: [{ a: 5, b: 3 }, 'inferenceSteps'] }, { 1: { a: 9, b: 3 } }],
  [
    'a number node that is fed',
    'width',
    9,
    { 1: [{ a: ['2', 0] }, 'width'] },
    { 1: { a: ['2', 0] } },
    'Skipping write',
  ],
  [
    'the title wins over the input',
    'width',
    768,
    { 4: [{ width: ['16', 0], batch_size: 1 }], 16: [{ a: 1248 }, 'width'] },
    { 4: { width: ['16', 0], batch_size: 1 }, 16: { a: 768 } },
  ],
  ['an empty prompt', 'prompt', 'a lion', { 1: [{ text: '' }, 'prompt'] }, { 1: { text: 'a lion' } }],
  ['an encoder for edits', 'prompt', 'a lion', { 1: [{ prompt: '' }, 'prompt'] }, { 1: { prompt: 'a lion' } }],
  ['a prompt without its title', 'prompt', 'a lion', { 1: [{ text: 'b' }] }, { 1: { text: 'b' } }, 'No key found'],
  [
    'a film in two stages',
    'seed',
    '42',
    { 78: [{ noise_seed: 0, add_noise: 'disable' }], 81: [{ noise_seed: 7, add_noise: 'enable' }] },
    { 78: { noise_seed: '42', add_noise: 'disable' }, 81: { noise_seed: '42', add_noise: 'enable' } },
  ],
  ['a seed of 0', 'seed', '42', { 1: [{ noise_seed: 0 }] }, { 1: { noise_seed: '42' } }],
]

test.each(cases)('writes a setting: %s', (_name, setting, value, nodes, expected, told) => {
  const workflow = Object.fromEntries(Object.entries(nodes).map(([id, [inputs, title]]) => [id, node(inputs, title)]))
  const log = { warn: vi.fn(), debug: vi.fn() }
  modifySettingInWorkflow(workflow, setting, value, log)
  expect(inputsOf(workflow)).toEqual(expected)
  // Both log levels are joined, so a row needn't say which one speaks. With no calls at all this
  // is an empty string.
  const said = [...log.warn.mock.calls, ...log.debug.mock.calls].join()
  if (told) expect(said).toContain(told)
  else expect(said).toBe('')
})

test('tells links from values, and reads titles and model files', () => {
  const values = [['128', 0], 4, '128', null, [], ['128'], ['128', 0, 0], [128, 0], ['128', '0']]
  expect(values.map(isNodeLink)).toEqual([true, ...Array(8).fill(false)])
  const workflow = { 1: node({ clip_name1: 'a', clip_name2: 'b', type: 'flux', x_name: 3 }), 2: {} }
  // Node 1 gives only its two `clip_name` inputs: `type` is left out, and so is `x_name`, whose
  // value is a number. Node 2 has no inputs and node 3 doesn't exist, and both give an empty list
  // instead of throwing.
  expect([loaderModelNames(workflow, '1'), loaderModelNames(workflow, '2'), loaderModelNames(workflow, '3')]).toEqual([
    ['a', 'b'],
    [],
    [],
  ])
  expect([nodeTitle(workflow, '1'), nodeTitle(workflow, '3')]).toEqual([undefined, undefined])
})

test('an optional LoRA that is not wanted leaves the graph', () => {
  // A function, because the bypass changes the graph it is given. Each call gives a fresh one,
  // also for the comparison at the end.
  const graph = () => ({
    1: node({}, 'Load'),
    2: node({ model: ['1', 0], clip: ['1', 1], lora_name: 'x' }, 'LoRA', 'LoraLoader'),
    3: node({ model: ['2', 0], clip: ['2', 1], other: ['2', 2] }),
    4: node({ model: ['2', 0] }, 'Upscaler', 'UpscaleModelLoader'),
  })
  const input = { type: 'model' as const, optional: true, nodeTitle: 'LoRA', current: 'None' }
  const bypassed = graph()
  bypassOptionalModelNodes(bypassed, [input, { ...input, nodeTitle: 'Upscaler' }])
  // Node 2 is gone, and links to its outputs 0 and 1 now lead to what fed its `model` and `clip`.
  // Its output 2 has no such input behind it, so that link stays as written. The node titled
  // Upscaler is asked for in the same way but is kept.
  expect(inputsOf(bypassed)).toEqual({
    1: {},
    3: { model: ['1', 0], clip: ['1', 1], other: ['2', 2] },
    4: { model: ['1', 0] },
  })
  const kept = graph()
  // One input names a real model and the other isn't optional. Either is reason enough to keep the
  // node.
  bypassOptionalModelNodes(kept, [
    { ...input, current: 'x.safetensors' },
    { ...input, optional: undefined },
  ])
  expect(kept).toEqual(graph())
})

test('model names follow the system', () => {
  const workflow = { 1: node({ ckpt_name: 'a/b', lora_name: 'a\\b', clip_name1: 'a/b', vae_name: ['2', 0] }) }
  normalizeModelPathsInWorkflow(workflow, 'win32')
  expect(workflow[1].inputs).toEqual({ ckpt_name: 'a\\b', lora_name: 'a\\b', clip_name1: 'a/b', vae_name: ['2', 0] })
  // Goes on from the Windows result, so `lora_name`, which began with a backslash, now gets a
  // slash too.
  normalizeModelPathsInWorkflow(workflow, 'linux')
  expect(workflow[1].inputs).toMatchObject({ ckpt_name: 'a/b', lora_name: 'a/b' })
  expect(['owner/repo', 'owner/repo/split/vae/ae.safetensors', 'file'].map(requiredModelToComfyUIName)).toEqual([
    'owner---repo',
    'owner---repo\\split\\vae\\ae.safetensors',
    'file',
  ])
})

test('image servers are named where a node asks for them', () => {
  const workflow = {
    1: node({ base_url: '', model: 'owner/name' }, '', 'OpenAICompatibleImageGeneration'),
    2: node({ model: ['1', 0] }, '', 'OpenAICompatibleImageEdit'),
    3: node({ base_url: '', model: 'owner/name' }, '', 'ZavavivEvEvuzudImageGeneration'),
  }
  injectKsrvImageUrl(workflow, 'http://ksrv')
  // The second call must change nothing: the model stays `owner---name`. The call after it must
  // leave node 1 its address and reach node 3 only, whose model keeps its slash.
  injectKsrvImageUrl(workflow, 'http://ksrv')
  injectSdCppImageUrl(workflow, 'http://sd')
  expect(inputsOf(workflow)).toEqual({
    1: { base_url: 'http://ksrv', model: 'owner---name' },
    2: { model: ['1', 0] },
    3: { base_url: 'http://sd', model: 'owner/name' },
  })
})
