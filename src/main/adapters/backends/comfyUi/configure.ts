/** What the application puts into ComfyUI's folder: where its models are, its own custom nodes, and the shim for the maker's GPUs. */
import { existsSync } from 'node:fs'
import { cp, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import type { Log } from '../../../observability/log.ts'
import { ProcessError } from '../../install/processes/osProcessHelper.ts'
import { patchFile } from '../hijacks.ts'
import type { ComfyUiVariant } from './variants.ts'

const SOURCE = 'comfyui-backend'
const SHIM_IMPORT = 'from torquex_to_cuda import torquex_init'
const SHIM_CALL = 'torquex_init()'
const SHIM_BELONGS_AFTER = 'from comfy.model_management import get_model'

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

export async function configureComfyUi(
  serviceDir: string,
  variant: ComfyUiVariant,
  log: Log,
  installShim: () => Promise<void>,
): Promise<void> {
  try {
    if (variant === 'xpu') await addShim(serviceDir, log, installShim)
    else await removeShim(serviceDir)
    await writeFile(join(serviceDir, 'extra_model_paths.yaml'), extraModelPaths())
  } catch (error) {
    log.error(`Failed to configure ComfyUI: ${error}`, SOURCE)
    if (error instanceof ProcessError) throw error
    throw new Error(`Failed to configure extra model paths for comfyUI: ${extractMessage(error)}`, { cause: error })
  }
}

/** Relative, so that the whole installation can be moved. */
export function extraModelPaths(): string {
  const kinds = Object.entries(MODEL_FOLDERS).map(([kind, folders]) =>
    folders.length === 1
      ? `  ${kind}: ${folders[0]}`
      : [`  ${kind}: |`, ...folders.map((name) => `    ${name}`)].join('\n'),
  )
  return ['zmbx:', `  base_path: ${['..', 'models', 'ComfyUI'].join(sep)}`, ...kinds, ''].join('\n')
}

/** Only older versions of ComfyUI need it, so only they can fail for the want of it. */
async function addShim(serviceDir: string, log: Log, installShim: () => Promise<void>) {
  const file = modelManagement(serviceDir)
  await removeShim(serviceDir)
  const code = existsSync(file) ? await readFile(file, 'utf8') : ''
  if (!code.includes(SHIM_BELONGS_AFTER)) return log.info('This version of ComfyUI needs no shim', SOURCE)
  await installShim()
  await patchFile(file, SHIM_BELONGS_AFTER, [SHIM_IMPORT, SHIM_CALL])
}

/** Tells whether there was one. */
export async function removeShim(serviceDir: string): Promise<boolean> {
  const file = modelManagement(serviceDir)
  if (!existsSync(file)) return false
  const code = await readFile(file, 'utf8')
  const without = [SHIM_IMPORT, SHIM_CALL].reduce((text, line) => {
    const found = new RegExp(`^[ \\t]*${line.replace(/[()]/g, '\\$&')}\\r?\\n`, 'm')
    return text.replace(found, '')
  }, code)
  if (without === code) return false
  await writeFile(file, without)
  return true
}

function modelManagement(serviceDir: string): string {
  return join(serviceDir, 'comfy', 'model_management.py')
}

/** They are replaced at each repair, so that an old installation gets the present ones. */
export async function installBuiltinCustomNodes(shipped: string, serviceDir: string, log: Log): Promise<void> {
  if (!existsSync(shipped)) return log.info(`No builtin custom nodes at ${shipped}`, SOURCE)
  try {
    const target = join(serviceDir, 'custom_nodes')
    await mkdir(target, { recursive: true })
    for (const entry of await readdir(shipped, { withFileTypes: true })) {
      if (entry.isDirectory()) await cp(join(shipped, entry.name), join(target, entry.name), { recursive: true })
    }
  } catch (error) {
    throw new Error(`Failed to install builtin custom nodes: ${extractMessage(error)}`, { cause: error })
  }
}
