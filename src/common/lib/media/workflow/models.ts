/** Model files in workflows: their names, which hold the separator of the system, and loaders that nobody needs. */
import type { ComfyInput, ComfyUIApiWorkflow } from '../../../types/preset.ts'
import { findKeysByTitle, isNodeLink } from './nodes.ts'

/** The value of an optional model that isn't wanted: its node leaves the graph. */
export const OPTIONAL_MODEL_NONE = 'None'

/** Other inputs, such as "clip_name1", keep the separators that the preset gave them. */
const MODEL_PATH_INPUTS = [
  'ckpt_name',
  'lora_name',
  'text_encoder',
  'vae_name',
  'unet_name',
  'clip_name',
  'model_name',
  'control_net_name',
]

/** As ComfyUI lists the file on the computer that it runs on. */
export function modelNameForComfyApi(name: string, platform: string): string {
  return platform === 'win32' ? name.replaceAll('/', '\\') : name.replaceAll('\\', '/')
}

/** One spelling for lists in the window, so that a model that two sources name appears once. */
export function normalizeComfyUIModelName(name: string): string {
  return name.replaceAll('/', '\\')
}

/** From "owner/repository/path" to the name below the model folder. */
export function requiredModelToComfyUIName(modelPath: string): string {
  const [owner, repository, ...path] = modelPath.split('/')
  if (repository === undefined) return modelPath
  return [`${owner}---${repository}`, ...path].join('\\')
}

export function normalizeModelPathsInWorkflow(workflow: ComfyUIApiWorkflow, platform: string): void {
  for (const { inputs } of Object.values(workflow)) {
    for (const name of MODEL_PATH_INPUTS) {
      const value = inputs?.[name]
      if (inputs && typeof value === 'string') inputs[name] = modelNameForComfyApi(value, platform)
    }
  }
}

/** Takes a LoRA loader out and joins what it fed to what fed it. Any other node stays. */
function bypassNode(workflow: ComfyUIApiWorkflow, nodeId: string): void {
  const node = workflow[nodeId]
  const { model, clip } = node?.inputs ?? {}
  if (node?.class_type !== 'LoraLoader' || !model || !clip) return
  const sources = [model, clip]
  for (const { inputs = {} } of Object.values(workflow)) {
    for (const [name, value] of Object.entries(inputs)) {
      if (!isNodeLink(value) || value[0] !== nodeId) continue
      const source = sources[value[1]]
      if (source !== undefined) inputs[name] = isNodeLink(source) ? [...source] : source
    }
  }
  delete workflow[nodeId]
}

type ResolvedInput = Pick<ComfyInput, 'type' | 'optional' | 'nodeTitle'> & { current?: unknown }

export function bypassOptionalModelNodes(workflow: ComfyUIApiWorkflow, inputs: readonly ResolvedInput[]): void {
  for (const { type, optional, nodeTitle, current } of inputs) {
    if (type !== 'model' || optional !== true || current !== OPTIONAL_MODEL_NONE) continue
    for (const nodeId of findKeysByTitle(workflow, nodeTitle)) bypassNode(workflow, nodeId)
  }
}
