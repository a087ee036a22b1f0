/** What the release ships must work together: presets, their models and pictures, product modes and demo profiles. */
import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isRecord } from '../../common/lib/isRecord.ts'
import { MODEL_SCAN_TARGETS } from '../../common/lib/models/modelLibrary.ts'
import { TRADE_SHOW_PRESETS } from '../../common/lib/sharedUse/options.ts'
import { ModelSchema } from '../../common/types/models.ts'
import { PresetSchema, type ChatPreset, type ComfyUiPreset } from '../../common/types/preset.ts'
import { productModes as modeNames } from '../../common/types/settings.ts'
import { ID2ARCH } from '../adapters/hardware/makerData.ts'
import { createProductModes } from '../kernel/settings/productModes.ts'
import { loadDemoProfile } from '../sharedUse/demoProfile.ts'
import { buildPresetCatalog } from './presetCatalog.ts'
import { loadPresetFiles } from './presetFiles.ts'

const root = join(import.meta.dirname, '../../..')
/**
 * A warning from the loaders becomes an exception here, where the application would only log it
 * and go on.
 */
const log = {
  warn: (line: string) => {
    throw new Error(line)
  },
}
const readJson = (path: string): unknown => JSON.parse(readFileSync(join(root, path), 'utf8'))

/**
 * This and the catalogues are loaded before any test is registered, because `test.each` needs its
 * rows by then. Broken data therefore ends the whole run of these tests.
 */
const models = ModelSchema.array().parse(readJson('external/models.json'))
const modes = createProductModes({ modesDir: join(root, 'modes'), log })
const catalogs = await Promise.all(
  modeNames.map(async (productMode) => {
    const files = await loadPresetFiles(modes.getPresetLoadConfig({ productMode }), log)
    return { productMode, files, ...buildPresetCatalog(files, log) }
  }),
)
/**
 * `Promise.all` keeps the order of the mode names, so this is the first mode listed there; moving
 * the names changes what the checks below look at.
 */
const studio = catalogs[0]!
const chats = [...studio.chat.values()]
const workflows = [...studio.comfy.values()]

test('every mode has its presets with pictures, and what other code names is there', () => {
  for (const { files, chat } of catalogs) {
    expect(files.filter(({ image }) => !image)).toEqual([])
    // Every mode must have exactly these chats. The names are sorted, so a new one goes in at its
    // alphabetical place.
    expect([...chat.keys()].sort()).toEqual([
      'Agent',
      'Assistant',
      'Dodo Rurid',
      'Home Agent',
      'Rudiv Uzovo',
      'Speech To Text',
      'Text To Speech',
    ])
  }
  // Pairs are sorted as joined text by character code, and the expected list must follow that:
  // "Edit By" comes before "Edit by", and "Pro 2 Image (Nimbrel)" before "Pro 2 Image", since a
  // space sorts before the comma.
  expect(workflows.map(({ name, category }) => [name, category]).sort()).toEqual([
    ['Draft Image', 'create-images'],
    ['Edit By Prompt', 'edit-images'],
    ['Edit by Prompt 2', 'edit-images'],
    ['HD Image', 'create-images'],
    ['Inpaint', 'edit-images'],
    ['Karvex Image', 'create-images'],
    ['Outpaint', 'edit-images'],
    ['Picture To 3D', 'edit-images'],
    ['Picture To Video', 'create-videos'],
    ['Pro 2 Image (Nimbrel)', 'create-images'],
    ['Pro 2 Image', 'create-images'],
    ['Pro Image', 'create-images'],
    ['Sketch to Photo', 'edit-images'],
    ['Upscale', 'edit-images'],
    ['Wan Video', 'create-videos'],
  ])
  const names = new Set([...studio.chat.keys(), ...studio.comfy.keys()])
  expect(TRADE_SHOW_PRESETS.filter((name) => !names.has(name))).toEqual([])
})

test('two presets speak and listen, and nothing else is in their mode', () => {
  const audio = chats.filter(({ category }) => category === 'audio')
  // Equality works both ways: no audio preset without a voice or listening role, and no such role
  // outside the category. The length keeps two empty lists from passing.
  expect(audio).toEqual(chats.filter(({ ttsPreset, sttPreset }) => ttsPreset || sttPreset))
  expect(audio).toHaveLength(2)
})

test('agents can do what they are asked, also their preferred models', () => {
  const agents = chats.filter(({ agentPreset }) => agentPreset)
  const rules = ({
    name,
    agentWorkspace,
    requiresCoding,
    requiresToolCalling,
    requiresAgentic,
    agentCapabilities,
  }: ChatPreset) => [name, agentWorkspace, requiresCoding, requiresToolCalling, requiresAgentic, agentCapabilities]
  // Undefined means that the preset leaves the field out. "Home Agent" is missing here because it
  // isn't marked as an `agentPreset`.
  expect(agents.map(rules).sort()).toEqual([
    ['Agent', 'pick', undefined, true, true, undefined],
    ['Dodo Rurid', 'games', true, true, true, ['media', 'web-debug', 'notify', 'game-studio']],
    ['Rudiv Uzovo', 'games', true, true, true, ['game-studio-quick']],
  ])
  const dodo = studio.chat.get('Dodo Rurid')?.systemPrompt ?? ''
  expect([dodo.length < 1200, dodo.includes('html-game-studio'), dodo.includes('design.md')]).toEqual([
    true,
    true,
    true,
  ])

  // Covers the chats of all modes, not only the agents. A model must match by name and backend
  // together, so one that is listed for another backend counts as missing. What is left over are
  // pairs of backend and model name, which the failure prints.
  const unfit = catalogs
    .flatMap(({ chat }) => [...chat.values()])
    .flatMap((preset) =>
      Object.entries(preset.preferredModels ?? {}).filter(([backend, name]) => {
        const model = models.find((each) => each.name === name && each.type === backend)
        return (
          !model ||
          (preset.requiresCoding && !model.supportsCoding) ||
          (preset.requiresAgentic && !model.supportsAgentic) ||
          (preset.requiresToolCalling && !model.supportsToolCalling)
        )
      }),
    )
  expect(unfit).toEqual([])
})

test('only models whose chat template reads a depth of thinking offer one', () => {
  // The expected names stand in the order of the model list, as nothing sorts them here.
  const offering = models.filter(({ inferenceDefaults }) => inferenceDefaults?.reasoningEffort).map(({ name }) => name)
  expect(offering).toEqual(['unsloth/Qwen3.8-27B-GGUF/Qwen3.8-27B-Q6_K.gguf', 'Karvex/Qwen3.8-27B-int4-kx'])
})

test('whoever adds a model of their own can chat with it', () => {
  expect(catalogs.map(({ chat }) => chat.get('Assistant')?.advancedMode)).toEqual(catalogs.map(() => true))
})

test('the assistant of a small computer is the same with a smaller model, which sees no pictures', () => {
  const small = catalogs.find(({ productMode }) => productMode === 'essentials')?.chat.get('Assistant')
  const { preferredModels, contextSize, maxNewTokens, description, extendedDescription, tags } = small!
  const itsOwn = { preferredModels, contextSize, maxNewTokens, description, extendedDescription, tags }
  // The six fields are taken from the small preset itself and laid over the studio's, so they may
  // differ freely, while a difference in any other field fails. One that the small preset lacks
  // becomes undefined, which `toEqual` treats as absent.
  expect(small).toEqual({ ...studio.chat.get('Assistant'), ...itsOwn })
})

test.each(workflows.map((preset) => [preset.name, preset] as const))(
  'the workflow "%s" is complete',
  (_, preset: ComfyUiPreset) => {
    const nodes = preset.comfyUiApiWorkflow
    const inputs = Object.values(nodes).flatMap((node) => Object.entries(node.inputs ?? {}))
    // An input whose value is an array is a link to another node, with that node's id first. The
    // id becomes text because the keys of the workflow are text.
    const links = inputs.flatMap(([, value]) => (Array.isArray(value) ? [String(value[0])] : []))
    expect(links.filter((id) => !(id in nodes))).toEqual([])
    // Exactly one node may save, so that a run has one place its result comes from.
    expect(Object.values(nodes).filter((node) => node.class_type?.startsWith('Save'))).toHaveLength(1)

    // A setting reaches the workflow by node title and input name. Renaming either in the workflow
    // alone would leave the setting without effect, so some node must have both. Settings without
    // a node title are passed over.
    const unbound = preset.settings.filter(
      (setting) =>
        'nodeTitle' in setting &&
        !Object.values(nodes).some(
          (node) =>
            node._meta?.title === setting.nodeTitle && isRecord(node.inputs) && setting.nodeInput in node.inputs,
        ),
    )
    expect(unbound).toEqual([])

    // Model files are recognised by the input's name: "clip_name1" and "unet_name" match.
    // "sampler_name" would match too, but names a method and no file.
    const files = inputs.filter(([name]) => /_name\d?$/.test(name) && name !== 'sampler_name').map(([, file]) => file)
    const required = preset.requiredModels ?? []
    // Another server loads its models by itself.
    const loaded = required.filter(({ type }) => !preset.requiresService || type === 'nsfwdetector')
    // The first slash of a model's name becomes "---" in its file name, as in "owner/file" and
    // "owner---file". Duplicates count on both sides, so the list must name a model as often as
    // the nodes load it.
    expect(files.sort()).toEqual(loaded.map(({ model }) => model.replace('/', '---')).sort())
    expect(required.filter(({ type }) => !MODEL_SCAN_TARGETS.some(({ pathKey }) => pathKey === type))).toEqual([])
  },
)

test('each known GPU belongs to one mode, and the catalogue lists three', () => {
  const catalogue = modes.loadProductModeConfigs()
  const ids = catalogue.flatMap((mode) => mode.recommendForDravixDeviceIds)
  expect(catalogue.map(({ mode }) => mode).sort()).toEqual([...modeNames].sort())
  // The ids of all modes are put together without removing duplicates, so a GPU in two modes makes
  // the list too long and one in no mode makes it too short. Numbers need the comparator, since
  // plain sorting compares them as text.
  expect(ids.map(Number).sort((a, b) => a - b)).toEqual([...ID2ARCH.keys()].sort((a, b) => a - b))
})

test.each(catalogs)('the demo profile of $productMode names what is there', ({ productMode, chat, comfy }) => {
  // The mode's own demo folder comes with the shared one as the second source.
  const profile = loadDemoProfile(join(root, 'modes', productMode, 'demo'), join(root, 'modes/base/demo'))
  const { chatPreset, chatModel, imageGenPreset, imageEditPreset } = profile!.defaults
  // One list for all checks, so a failure shows by position what is wrong. The last entry ties the
  // sketch sample to the image editing mode: it must be there exactly when that mode is enabled.
  expect([
    chat.has(chatPreset),
    models.some(({ name }) => name === chatModel),
    [imageGenPreset, imageEditPreset].every((name) => !name || comfy.has(name)),
    profile!.inputImage?.startsWith('data:image/jpeg;base64,'),
    // Its picture is a sketch, which the general example would replace.
    profile!.samplePrompts.some(({ presetName }) => presetName === 'Sketch to Photo'),
  ]).toEqual([true, true, true, true, profile!.enabledModes.includes('imageEdit')])
})

test('every preset file is valid; a broken one would be skipped in silence', () => {
  // Reads the folders directly, so that presets which a mode's configuration leaves out are
  // checked as well. A mode need not have a folder of its own.
  const folders = ['base', ...modeNames].map((mode) => join(root, 'modes', mode, 'presets')).filter(existsSync)
  const files = folders.flatMap((folder) =>
    readdirSync(folder)
      .filter((file) => file.endsWith('.json') && !file.startsWith('_'))
      .map((file) => join(folder, file)),
  )
  expect(files.filter((file) => !PresetSchema.safeParse(JSON.parse(readFileSync(file, 'utf8'))).success)).toEqual([])
})
