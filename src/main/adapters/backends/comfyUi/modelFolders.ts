/** Where ComfyUI finds the application's models. */
import { readFile, realpath, writeFile } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'

/** ComfyUI's kinds of models with their folders, where these have other names too. */
const MODEL_FOLDERS: Record<string, string[]> = {
  checkpoints: ['checkpoints'],
  loras: ['loras', 'lora'],
  vae: ['vae'],
  text_encoders: ['text_encoders', 'clip'],
  clip_vision: ['clip_vision'],
  geometry_estimation: ['geometry_estimation'],
  background_removal: ['background_removal'],
  style_models: ['style_models'],
  embeddings: ['embeddings'],
  diffusers: ['diffusers'],
  vae_approx: ['vae_approx'],
  controlnet: ['controlnet', 't2i_adapter'],
  gligen: ['gligen'],
  upscale_models: ['upscale_models'],
  latent_upscale_models: ['latent_upscale_models'],
  hypernetworks: ['hypernetworks'],
  photomaker: ['photomaker'],
  classifiers: ['classifiers'],
  model_patches: ['model_patches'],
  audio_encoders: ['audio_encoders'],
  diffusion_models: ['diffusion_models', 'unet'],
  insightface: ['insightface'],
  facerestore_models: ['facerestore_models'],
  nsfw_detector: ['nsfw_detector'],
  inpaint: ['inpaint'],
}

export const MODEL_PATHS_FILE = 'extra_model_paths.yaml'
const OWN_BASE = /^(zmbx:\r?\n +base_path: ).*/m

/** A section of that file which isn't ours. A comment in it may begin at the margin. */
const OTHER_SECTION = /^(?!zmbx:)[^\s#][^\n]*:[^\n]*\n(?:[ \t#][^\n]*\n|\r?\n)*/gm

/**
 * Relative, so that the whole installation can be moved. Behind it stands what people have added to the file before, for
 * models that they share with other programs.
 */
export function extraModelPaths(before = ''): string {
  const kinds = Object.entries(MODEL_FOLDERS).map(([kind, folders]) =>
    folders.length === 1
      ? `  ${kind}: ${folders[0]}`
      : [`  ${kind}: |`, ...folders.map((name) => `    ${name}`)].join('\n'),
  )
  const own = ['zmbx:', `  base_path: ${['..', 'models', 'ComfyUI'].join(sep)}`, ...kinds, ''].join('\n')
  const others = `${before}\n`.match(OTHER_SECTION) ?? []
  return [own, ...others.map((section) => `${section.trimEnd()}\n`)].join('')
}

/**
 * Changes the list, and names the models as they are seen from where ComfyUI's folder really lies: when that is a link to
 * another disk, ComfyUI follows it before it reads the list.
 */
export async function updateModelPaths(comfyUi: string, change = (before: string) => before): Promise<void> {
  const file = join(comfyUi, MODEL_PATHS_FILE)
  const before = await readFile(file, 'utf8').catch(() => '')
  const models = join(await realpath(dirname(comfyUi)), 'models', 'ComfyUI')
  const base = relative(await realpath(comfyUi), models)
  const after = change(before).replace(OWN_BASE, (_, name: string) => name + base)
  if (after !== before) await writeFile(file, after)
}
