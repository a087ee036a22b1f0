/** Writes the settings that every workflow shares, such as steps and size, into the node that takes them. */
import type { ComfyUIApiWorkflow } from '../../../types/preset.ts'
import { findKeysByTitle, isNodeLink } from './nodes.ts'

/** The input names tried for each setting, in this order. */
const settingToComfyInputsName = {
  seed: ['seed', 'noise_seed'],
  inferenceSteps: ['steps'],
  height: ['height'],
  width: ['width'],
  prompt: ['text', 'prompt'],
  negativePrompt: ['text', 'prompt'],
  batchSize: ['batch_size'],
} as const
export type ComfySetting = keyof typeof settingToComfyInputsName

/** Too common to find a node by: the two prompts reach only nodes with their title. */
const FOUND_BY_TITLE_ONLY: readonly string[] = ['text', 'prompt']

type SettingLog = Pick<Console, 'warn' | 'debug'>

function findKeysByInputsName(workflow: ComfyUIApiWorkflow, setting: ComfySetting): string[] {
  for (const name of settingToComfyInputsName[setting]) {
    if (FOUND_BY_TITLE_ONLY.includes(name)) continue
    const keys = Object.keys(workflow).filter((id) => hasInput(workflow, id, name))
    if (keys.length > 0) return keys
  }
  return []
}

/** Empty when the node has none of them. An empty prompt and a seed of 0 are values like any other. */
function getInputNameBySettingAndKey(workflow: ComfyUIApiWorkflow, nodeId: string, setting: ComfySetting) {
  return settingToComfyInputsName[setting].find((name) => hasInput(workflow, nodeId, name)) ?? ''
}

/**
 * A node that carries the setting's name as its title wins over one that only has such an input. A link is never
 * overwritten: what feeds it serves other nodes too.
 */
export function modifySettingInWorkflow(
  workflow: ComfyUIApiWorkflow,
  setting: ComfySetting,
  value: unknown,
  log: SettingLog = console,
): void {
  const titled = findKeysByTitle(workflow, setting)
  const found = titled.length > 0 ? titled : findKeysByInputsName(workflow, setting)
  if (found.length === 0) return log.warn(`No key found for setting ${setting}. Skipping this setting.`)
  // Films are made in stages, each with a seed: if only a later stage got a new one, every film would be the same.
  const targets = setting === 'seed' ? found : found.slice(0, 1)
  if (found.length > targets.length) log.warn(`Multiple keys found for setting ${setting}. Using first one`)
  for (const nodeId of targets) writeSetting(workflow, nodeId, setting, value, log)
}

function writeSetting(
  workflow: ComfyUIApiWorkflow,
  nodeId: string,
  setting: ComfySetting,
  value: unknown,
  log: SettingLog,
): void {
  const inputs = workflow[nodeId]?.inputs
  if (!inputs) return
  // A maths node that stands for the setting takes the value as its first number.
  const names = [getInputNameBySettingAndKey(workflow, nodeId, setting), 'a']
  const name = names.find((candidate) => candidate !== '' && Object.hasOwn(inputs, candidate))
  if (name === undefined) return
  if (isNodeLink(inputs[name])) {
    log.debug(`Skipping write for setting '${setting}' on node '${nodeId}.${name}': value is a graph link.`)
  } else inputs[name] = value
}

function hasInput(workflow: ComfyUIApiWorkflow, nodeId: string, name: string): boolean {
  const inputs = workflow[nodeId]?.inputs
  return inputs !== undefined && Object.hasOwn(inputs, name)
}
