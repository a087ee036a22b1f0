/** What the partner's image server is told, and how its answers read. */
import { join } from 'node:path'
import { isRecord } from '../../../../common/lib/isRecord.ts'
import type { RequiredModel } from '../../../../common/types/preset.ts'
import type { BackendVersionWire } from '../../../../common/types/services.ts'
import { modelFilePath } from '../llamaCpp/modelFiles.ts'

/** Files of weights, by what they do. */
export interface SdCppImageModels {
  diffusionModel: string
  vae: string
  llm: string
}

const ROLE_BY_MODEL_TYPE: Record<string, keyof SdCppImageModels | undefined> = {
  unet: 'diffusionModel',
  diffusion_models: 'diffusionModel',
  clip: 'llm',
  text_encoders: 'llm',
  vae: 'vae',
}
const ROLE_NAMES: [role: keyof SdCppImageModels, name: string][] = [
  ['diffusionModel', 'diffusion model'],
  ['llm', 'llm'],
  ['vae', 'vae'],
]

/** From the models that a preset needs; models of other types are none of its business. */
export function resolveSdCppImageModels(
  required: Pick<RequiredModel, 'type' | 'model'>[],
  folderOf: (type: string) => string | undefined,
): SdCppImageModels | { missing: string[] } {
  const found: Partial<SdCppImageModels> = {}
  for (const { type, model } of required) {
    const [role, folder] = [ROLE_BY_MODEL_TYPE[type], folderOf(type)]
    if (role && folder && model.split('/').length > 2) found[role] = modelFilePath(folder, model)
  }
  const { diffusionModel, vae, llm } = found
  if (diffusionModel && vae && llm) return { diffusionModel, vae, llm }
  return { missing: ROLE_NAMES.filter(([role]) => !found[role]).map(([, name]) => name) }
}

interface SdServerLaunch extends SdCppImageModels {
  port: number
  outputFolder: string
  /** Where it keeps weights that the GPU has no room for; it has a place of its own. */
  offloadFolder?: string
  /** Nothing leaves the choice to it. */
  device?: string
}

export function buildSdServerArgs(launch: SdServerLaunch): string[] {
  const { port, outputFolder, diffusionModel, vae, llm, offloadFolder, device } = launch
  return [
    ...['--preset', '--output-dir', outputFolder, '--listen-ip', '127.0.0.1', '--listen-port', String(port)],
    ...['--image-diffusion-model', diffusionModel, '--image-vae', vae, '--image-llm', llm],
    ...(offloadFolder ? ['--offload-path', offloadFolder] : []),
    ...(device ? ['--device', device] : []),
  ]
}

type SdServerHealth = { state: 'ok' | 'loading' } | { state: 'error'; code: string; message: string }

export function parseSdServerHealth(status: number, body: string): SdServerHealth {
  let answer: unknown
  try {
    answer = JSON.parse(body)
  } catch {
    return { state: 'loading' }
  }
  if (!isRecord(answer)) return { state: 'loading' }
  if (answer.status === 'error') {
    const { code, message } = isRecord(answer.error) ? answer.error : {}
    return {
      state: 'error',
      code: String(code ?? 'unknown'),
      message: String(message ?? 'sd-server reported a start-up problem'),
    }
  }
  return { state: status === 200 && answer.status === 'ok' ? 'ok' : 'loading' }
}

/** A line for each, its id and its name apart by a tab. */
export function parseSdServerDevices(output: string): { id: string; name: string }[] {
  return output
    .split(/\r?\n/)
    .map((line) => line.split('\t'))
    .filter(([id, ...name]) => id?.trim() && id.trim() !== 'CPU' && name.length > 0)
    .map(([id, ...name]) => ({ id: id!.trim(), name: name.join('\t').trim() }))
}

export function parseSdServerVersion(output: string): BackendVersionWire | undefined {
  const [, version, releaseTag] =
    /sd-server\s+(\d+\.\d+\.\d+(?:\.\d+|[A-Za-z][A-Za-z0-9]*))(?:[^\S\r\n]+(\S+))?/.exec(output) ?? []
  return version ? { version, ...(releaseTag && { releaseTag }) } : undefined
}

/** Windows documents its own codes in this form. */
export function describeExitCode(code: number | null): string {
  if (code === null) return 'none (killed by a signal)'
  const unsigned = code >>> 0
  return unsigned > 0xffff ? `0x${unsigned.toString(16).toUpperCase()}` : String(unsigned)
}

export function sdServerProgram(installFolder: string): string {
  return join(installFolder, 'sd-server.exe')
}
