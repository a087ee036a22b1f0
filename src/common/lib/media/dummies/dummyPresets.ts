/**
 * Workflows for developers that need no model and finish in a moment, one for each kind of media, so that the whole way
 * from the panel to the gallery can be checked without paying for a real generation.
 */
import type { ComfyInput, ComfyUiNode, ComfyUiPreset, ResolutionConfig, Setting } from '../../../types/preset.ts'
import { SAFETY_NODE_TITLE } from '../../sharedUse/contentPolicy.ts'
import { DUMMY_PRESETS } from './names.ts'

/** The 3D workflow saves a file of ComfyUI's input folder again, and reads its views from there: these must lie there. */
export const GLB_FIXTURE = { subfolder: '3d', name: 'zmbx-dummy.glb' }
/**
 * The 3D graph passes only this name, and one picture serves as image, mask and normal view. The
 * mesh, in contrast, is given with its subfolder in front.
 */
export const VIEW_FIXTURE = { subfolder: '', name: 'zmbx-dummy-view.png' }

/**
 * Opens the toolInstructions of all four presets. The edit and 3D presets append a sentence about
 * their result, so this text has to end as a complete sentence.
 */
const TEST_ONLY =
  'DEV/TEST WORKFLOW: returns a placeholder result instantly and ignores the prompt. Only pick it when the user explicitly asks for a dummy, test or fast workflow — never for a genuine media request.'

/**
 * Spread first into each preset, so a field that a preset names itself wins over the one here.
 * `satisfies` checks the fields but keeps them known as present, with `type` and `backend` as
 * literals; an annotation as Partial would make them optional, and the spread would no longer fill
 * a ComfyUiPreset. The arrays are shared by reference among the presets.
 */
const shared = {
  type: 'comfy',
  backend: 'comfyui',
  displayPriority: -100,
  tags: ['dev only', 'instant', 'no model'],
  excludeFromHomeAgentPicker: true,
  requiredCustomNodes: [],
  requiredPythonPackages: [],
  requiredModels: [],
} satisfies Partial<ComfyUiPreset>

/**
 * The labels must be spelled like tiers of the resolution table, since the lookup goes by label:
 * "0.25" at 16/9 gives 672 x 384. The pixel counts, 512² and 704², matter only when the table has
 * no entry and the search takes over.
 */
const smallSizes: ResolutionConfig = {
  megapixels: [
    { label: '0.25', totalPixels: 262_144 },
    { label: '0.5', totalPixels: 495_616 },
  ],
  aspectRatios: ['16/9', '1/1', '9/16'],
  useLookupTable: true,
}

/**
 * Each of these three sets both flags at once when spread into a setting. A setting can be left
 * undisplayed and still be open to change, as prompt, seed and batch size are.
 */
const hidden = { displayed: false, modifiable: true }
const shown = { displayed: true, modifiable: true }
/**
 * Used for width and height alone, which are neither displayed nor modifiable as settings.
 */
const fixed = { displayed: false, modifiable: false }

/**
 * No node in the four graphs has an input for a prompt or a seed, so neither can alter what the
 * nodes produce.
 */
const prompt: Setting = { type: 'string', label: 'Prompt', ...hidden, defaultValue: '', settingName: 'prompt' }
/**
 * -1 is the wildcard: no particular seed is asked for.
 */
const seed: Setting = { type: 'number', label: 'Seed', ...hidden, defaultValue: -1, settingName: 'seed' }
const batchSize: Setting = {
  type: 'number',
  label: 'Batch Size',
  ...hidden,
  defaultValue: 1,
  settingName: 'batchSize',
}
/**
 * Returns a list to be spread, so the pair lands where the call stands among the settings. The
 * numbers repeat the width and height written in the same preset's graph; change both together.
 */
const size = (width: number, height: number): Setting[] => [
  { type: 'number', label: 'Width', ...fixed, defaultValue: width, settingName: 'width' },
  { type: 'number', label: 'Height', ...fixed, defaultValue: height, settingName: 'height' },
]
/**
 * Finds its node by title and input name, so both must match `loadImage` below. A preset that
 * lists this input needs that node in its graph.
 */
const referenceImage: ComfyInput = {
  type: 'image',
  label: 'Reference Image',
  ...shown,
  defaultValue: '',
  nodeTitle: 'Load Image',
  nodeInput: 'image',
}
/**
 * Addresses the unlinked node "99" by its title, and its default repeats that node's 0.5. The
 * image and edit presets have both the input and the node; the video and 3D presets have neither.
 */
const safetyStrength: ComfyInput = {
  type: 'number',
  label: 'Safety Checker Strength',
  ...shown,
  defaultValue: 0.5,
  min: 0,
  max: 1,
  step: 0.05,
  nodeTitle: SAFETY_NODE_TITLE,
  nodeInput: 'value',
}

/**
 * Puts the title under `_meta`, where searches by title look for it. An input such as ['1', 0] is
 * a link: the first output of node "1", as slots count from 0.
 */
const node = (title: string, class_type: string, inputs: Record<string, unknown>): ComfyUiNode => ({
  class_type,
  inputs,
  _meta: { title },
})
/**
 * The edit and 3D graphs hold this very object, not copies of it. Writing an uploaded name into
 * one graph in place would show in the other; the same goes for the safety node below in the image
 * and edit graphs.
 */
const loadImage = node('Load Image', 'LoadImage', { image: '', upload: 'image' })
/** Joined to nothing, so ComfyUI never runs it: it is what keeps the workflow available under a locked checker. */
const safetyPlaceholder = node(SAFETY_NODE_TITLE, 'PrimitiveFloat', { value: 0.5 })

/**
 * The colour is one number with eight bits each for red, green and blue: 0x2196f3 is 33, 150, 243,
 * and 0xffffff is the upper limit. Its default stands both in the input and in the graph. The
 * input reaches the node through the title "Empty Image", so renaming the node means changing both
 * places.
 */
const dummyImage: ComfyUiPreset = {
  ...shared,
  name: DUMMY_PRESETS.image,
  description: 'Dev only: instant solid-colour image, no model involved',
  extendedDescription:
    'Produces a single solid-colour image in a fraction of a second. Use it to verify that image generation is wired up correctly without paying for a real diffusion run.',
  category: 'create-images',
  toolCategory: 'create-images',
  mediaType: 'image',
  toolInstructions: TEST_ONLY,
  resolutionConfig: smallSizes,
  settings: [
    prompt,
    seed,
    ...size(512, 512),
    batchSize,
    {
      type: 'number',
      label: 'Colour',
      ...shown,
      defaultValue: 0x2196f3,
      min: 0,
      max: 0xffffff,
      step: 1,
      nodeTitle: 'Empty Image',
      nodeInput: 'color',
    },
    safetyStrength,
  ],
  comfyUiApiWorkflow: {
    '1': node('Empty Image', 'EmptyImage', { width: 512, height: 512, batch_size: 1, color: 0x2196f3 }),
    '2': node('Save Image', 'SaveImage', { filename_prefix: 'ZMBX_DummyImage', images: ['1', 0] }),
    '99': safetyPlaceholder,
  },
}

/**
 * A straight chain: load, invert, save. It has no resolutionConfig and no width or height, because
 * inverting keeps the size of the source picture.
 */
const dummyEdit: ComfyUiPreset = {
  ...shared,
  name: DUMMY_PRESETS.edit,
  description: 'Dev only: instantly inverts the colours of the input image',
  extendedDescription:
    'Inverts the colours of the reference image. The visible change proves the source image really reached ComfyUI, which makes it a cheap check for image-to-image chaining.',
  category: 'edit-images',
  toolCategory: 'edit-images',
  mediaType: 'image',
  toolInstructions: `${TEST_ONLY} It inverts the colours of the source image, so the result is recognisably derived from it.`,
  settings: [prompt, seed, batchSize, referenceImage, safetyStrength],
  comfyUiApiWorkflow: {
    '1': loadImage,
    '2': node('Invert Image', 'ImageInvert', { image: ['1', 0] }),
    '3': node('Save Image', 'SaveImage', { filename_prefix: 'ZMBX_DummyEdit', images: ['2', 0] }),
    '99': safetyPlaceholder,
  },
}

/**
 * Here `batch_size` of the Empty Image node counts the frames of one clip, not the results of a
 * run, and is offered as "Frames" apart from the batch size setting. The defaults, 8 frames at 8
 * per second, make a clip of one second. The frame colour is fixed in the graph, with no input for
 * it.
 */
const dummyVideo: ComfyUiPreset = {
  ...shared,
  name: DUMMY_PRESETS.video,
  description: 'Dev only: instant solid-colour clip, no model involved',
  extendedDescription:
    'Encodes a handful of identical solid-colour frames into an mp4 in a fraction of a second, so the video path can be verified without a real video model.',
  category: 'create-videos',
  toolCategory: 'create-videos',
  mediaType: 'video',
  toolInstructions: TEST_ONLY,
  resolutionConfig: smallSizes,
  settings: [
    prompt,
    seed,
    ...size(512, 288),
    batchSize,
    {
      type: 'number',
      label: 'Frames',
      ...shown,
      defaultValue: 8,
      min: 1,
      max: 64,
      step: 1,
      nodeTitle: 'Empty Image',
      nodeInput: 'batch_size',
    },
    {
      type: 'number',
      label: 'Frames Per Second',
      ...shown,
      defaultValue: 8,
      min: 1,
      max: 30,
      step: 1,
      nodeTitle: 'Create Video',
      nodeInput: 'fps',
    },
  ],
  comfyUiApiWorkflow: {
    '1': node('Empty Image', 'EmptyImage', { width: 512, height: 288, batch_size: 8, color: 0x800080 }),
    '2': node('Create Video', 'CreateVideo', { images: ['1', 0], fps: 8 }),
    '3': node('Save Video', 'SaveVideo', {
      video: ['2', 0],
      filename_prefix: 'ZMBX_DummyVideo',
      format: 'auto',
      codec: 'auto',
    }),
  },
}

/**
 * Load3D reads the mesh from "3d/zmbx-dummy.glb", and SaveGLB takes it from slot 6, the node's
 * seventh output. Another slot would hand over something else than the model.
 */
const dummy3D: ComfyUiPreset = {
  ...shared,
  name: DUMMY_PRESETS.model3d,
  description: 'Dev only: instantly returns a placeholder .glb mesh',
  extendedDescription:
    'Returns a small placeholder pyramid mesh instead of running a real image-to-3D model, so the 3D output path can be verified in a fraction of a second.',
  category: 'edit-images',
  toolCategory: 'edit-images',
  mediaType: 'model3d',
  toolInstructions: `${TEST_ONLY} The returned mesh is always the same placeholder pyramid.`,
  // The size reaches the views that "Load3D" renders: no other node takes one.
  settings: [prompt, seed, batchSize, ...size(256, 256), referenceImage],
  comfyUiApiWorkflow: {
    // Nothing reads the picture. The node makes the preset ask for one and upload it, as a real one would.
    '1': loadImage,
    '2': node('Load 3D', 'Load3D', {
      model_file: `${GLB_FIXTURE.subfolder}/${GLB_FIXTURE.name}`,
      image: {
        image: VIEW_FIXTURE.name,
        mask: VIEW_FIXTURE.name,
        normal: VIEW_FIXTURE.name,
        recording: '',
        camera_info: {},
      },
      width: 256,
      height: 256,
    }),
    '3': node('Save 3D Model', 'SaveGLB', { mesh: ['2', 6], filename_prefix: 'ZMBX_Dummy3D' }),
  },
}

/**
 * `readonly` keeps callers, at compile time only, from adding or reordering entries. The presets
 * themselves, and the nodes they share, can still be changed through it.
 */
export const devPresets: readonly ComfyUiPreset[] = [dummyImage, dummyEdit, dummyVideo, dummy3D]
