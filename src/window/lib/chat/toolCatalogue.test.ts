/*
 * Builds one catalogue over a fixed list of workflows and checks what models read from it:
 * descriptions, workflow names, defaults and the specialist's tools. The choices helper supplies
 * empty settings, in which everything counts as on, and each test switches off only what it is
 * about. The last test sends the same catalogue through getAgentToolSpecs.
 */
import { expect, test } from 'vitest'
import { ComfyUiPresetSchema, type ComfyUiPreset, type Preset } from '../../../common/types/preset.ts'
import { getAgentToolSpecs } from './agentToolSpecs.ts'
import { createToolCatalogue, type MediaToolChoices } from './toolCatalogue.ts'

const workflow = (name: string, toolCategory: string | undefined, more: Partial<ComfyUiPreset> = {}): Preset =>
  ComfyUiPresetSchema.parse({ type: 'comfy', backend: 'comfyui', name, toolCategory, comfyUiApiWorkflow: {}, ...more })

/**
 * The order matters: expected lists and the fallback default follow it. Sketch has no tool
 * category and Hidden is dropped by isHidden, so neither may turn up in a result. Repaint is the
 * only workflow that edits.
 */
const presets = [
  workflow('Film', 'create-videos', { mediaType: 'video' }),
  workflow('Photo', 'create-images', { description: 'Real life.', toolInstructions: 'Name the lens.' }),
  workflow('Draft Image', 'create-images', { variants: [{ name: 'Fast' }] }),
  workflow('Sketch', undefined),
  workflow('Hidden', 'create-images'),
  workflow('Repaint', 'edit-images'),
]
const catalogue = createToolCatalogue({
  presets: () => presets,
  isHidden: ({ name }) => name === 'Hidden',
  sizesOf: () => [{ width: 512, height: 512 }],
})
const choices = (changes: Partial<MediaToolChoices> = {}): MediaToolChoices => ({
  builtinToolEnablement: {},
  builtinToolPresetEnablement: {},
  builtinToolDefaultPresets: {},
  ...changes,
})
/**
 * With Repaint off no edit workflow is left, so comfyUiImageEdit must vanish from the tool set
 * altogether.
 */
const noEdits = choices({ builtinToolPresetEnablement: { Repaint: false } })

test('a model is told the workflows that are left on, with all it needs to choose and use them', () => {
  const { comfyUI, ...others } = catalogue.zmbxTools(noEdits)
  // The first line of the description is the general sentence; what follows is one line for each
  // workflow.
  expect(comfyUI?.description.split('\n').slice(1)).toEqual([
    '- Film (video): Sizes: 512x512.',
    '- Photo (image): Real life. Sizes: 512x512. Name the lens.',
    '- Draft Image (image): Variants: Fast. Sizes: 512x512.',
  ])
  expect(comfyUI?.inputSchema.properties.workflow).toMatchObject({ enum: ['Film', 'Photo', 'Draft Image'] })
  expect(Object.keys(others)).toEqual([
    'media',
    'visualizeObjectDetections',
    'captureScreenshot',
    'searchWeb',
    'browseWeb',
    'interactWithWebPage',
    'screenshotWebPage',
    'synthesizeTextToSpeech',
    'transcribeAudio',
  ])
})

// Draft Image wins without a choice of the user, though Photo stands before it in the list. In the
// last case Photo and Draft Image are both off, so no image workflow remains and the first one
// left, the video Film, is taken.
test.each([
  ['the shipped one', {}, {}, 'Draft Image'],
  ["the user's", { 'comfyUI:image': 'Photo' }, {}, 'Photo'],
  ['another image when his is off', { 'comfyUI:image': 'Photo' }, { Photo: false, 'Draft Image': false }, 'Film'],
])('the default workflow is %s', (_, builtinToolDefaultPresets, builtinToolPresetEnablement, name) => {
  const data = catalogue.createToolRepairData(choices({ builtinToolDefaultPresets, builtinToolPresetEnablement }))
  expect(data?.defaultWorkflow).toBe(name)
})

test('the specialist gets the media tools that are on and have a workflow', () => {
  expect(catalogue.createEditToolRepairData(noEdits)).toBeUndefined()
  const inner = catalogue.serializeMediaAgentInner(noEdits)
  expect([inner?.toolSpecs.map(({ name }) => name), Object.keys(inner?.repairData ?? {})]).toEqual([
    ['comfyUI'],
    ['comfyUI'],
  ])
  // Repaint is off already; with comfyUI switched off as a tool, nothing remains, and the result
  // is undefined, not an empty catalogue.
  expect(catalogue.serializeMediaAgentInner({ ...noEdits, builtinToolEnablement: { comfyUI: false } })).toBeUndefined()
})

test.each([
  [true, {}, ['media', 'synthesizeTextToSpeech', 'transcribeAudio']],
  [false, { transcribeAudio: false }, ['generateImage', 'editImage', 'synthesizeTextToSpeech']],
])('an agent gets files instead of pictures (delegation %s)', (toolDelegationEnabled, builtinToolEnablement, names) => {
  const specs = getAgentToolSpecs(catalogue, { ...choices({ builtinToolEnablement }), toolDelegationEnabled })
  expect(specs.map(({ name }) => name)).toEqual(names)
  const [first] = specs
  // Without delegation the first tool is generateImage, whose enum leaves out the video Film that
  // comfyUI would list.
  expect(first).toMatchObject(
    toolDelegationEnabled
      ? { workspacePathInputs: ['sourceImagePath'], inputSchema: { required: ['request'] } }
      : {
          defaultWorkflow: 'Draft Image',
          inputSchema: { properties: { workflow: { enum: ['Photo', 'Draft Image'] } } },
        },
  )
})
