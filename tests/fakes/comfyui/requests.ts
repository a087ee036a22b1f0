/** Media runs as the window sends them, for tests that have no panel to fill in. */
import { devPresets } from '../../../src/common/lib/media/dummies/dummyPresets.ts'
import { comfyInputsOf } from '../../../src/common/lib/presets/comfyInputs.ts'
import type { ArtifactRunParams, ArtifactRunRequest } from '../../../src/common/types/media.ts'
import type { ComfyUiPreset } from '../../../src/common/types/preset.ts'

/**
 * Taken by position, so a new order in `devPresets` would change which preset each name means. The
 * cast promises four entries to the compiler and checks nothing at run time.
 */
export const [dummyImage, dummyEdit, dummyVideo, dummy3D] = devPresets as [
  ComfyUiPreset,
  ComfyUiPreset,
  ComfyUiPreset,
  ComfyUiPreset,
]

/**
 * Starts with the folder of its kind, as the `models` option of `startComfyUi` needs it to place
 * the file. The loader in the preset below names the same file without `checkpoints/`.
 */
export const SAMPLER_MODEL = 'checkpoints/owner---repository/model.safetensors'

/** Loads a model and samples, with a preview at each step. */
export const samplerPreset: ComfyUiPreset = {
  ...dummyImage,
  name: 'Sampler',
  settings: [
    ...dummyImage.settings,
    { type: 'number', label: 'Steps', displayed: true, modifiable: true, settingName: 'inferenceSteps' },
  ],
  comfyUiApiWorkflow: {
    1: { class_type: 'CheckpointLoaderSimple', inputs: { ckpt_name: 'owner---repository/model.safetensors' } },
    2: { class_type: 'EmptyLatentImage', inputs: { width: 512, height: 512, batch_size: 1 } },
    3: { class_type: 'CLIPTextEncode', inputs: { text: '', clip: ['1', 1] } },
    4: {
      class_type: 'KSampler',
      inputs: {
        ...{ seed: 0, steps: 4, cfg: 1, sampler_name: 'euler', scheduler: 'simple', denoise: 1 },
        ...{ model: ['1', 0], positive: ['3', 0], negative: ['3', 0], latent_image: ['2', 0] },
      },
    },
    5: { class_type: 'VAEDecode', inputs: { samples: ['4', 0], vae: ['1', 2] } },
    6: { class_type: 'SaveImage', inputs: { filename_prefix: 'Sampled', images: ['5', 0] } },
  },
}

/**
 * Builds a whole request from an id alone; `params` replaces single values, so `{ width: 128 }`
 * gives 128 by 64.
 */
export function mediaRequest(
  runId: string,
  preset: ComfyUiPreset = dummyImage,
  params: Partial<ArtifactRunParams> = {},
): ArtifactRunRequest {
  const usual = {
    prompt: 'a lion',
    negativePrompt: '',
    seed: 1,
    inferenceSteps: 4,
    width: 96,
    height: 64,
    batchSize: 1,
  }
  // Each input is copied with its default as the current value, so the preset stays unchanged.
  // Values given in `params` are not carried over into these inputs.
  const inputs = comfyInputsOf(preset).map((input) => ({ ...input, current: input.defaultValue }))
  return { runId, mode: 'imageGen', preset, params: { ...usual, ...params }, inputs }
}
