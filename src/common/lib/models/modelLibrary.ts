/**
 * What both processes know about models on disk: which folders are scanned and for what, and the keys that give a
 * model one identity whatever form its name takes. The downloader writes a repository "owner/repo" as the folder
 * "owner---repo", sometimes a whole path as one file name, so names are only ever compared by their key.
 */
import type { LlmBackend, Model, ModelServiceBackend, ModelType, ModelUseCase } from '../../types/models.ts'

/** Everything that may be copied from one model record to another as "what the model can do". */
export const CAPABILITY_KEYS = [
  'mmproj',
  'supportsToolCalling',
  'toolParser',
  'supportsVision',
  'supportsReasoning',
  'supportsThinkingToggle',
  'maxContextSize',
  'npuSupport',
  'supportsCoding',
  'supportsAgentic',
  'largeMoe',
] as const satisfies (keyof Model)[]

/** An absent field means "no answer", which differs from a plain false. */
export type ModelCapabilityValues = Pick<Model, (typeof CAPABILITY_KEYS)[number]>

export interface ModelScanTarget {
  pathKey: string
  /** Embedding models lie in one sub-folder for each backend. */
  subDir?: string
  useCase: ModelUseCase
  serviceBackend: ModelServiceBackend
  /** Whether one model is one file or one whole folder. */
  entryKind: 'file' | 'directory'
  extension?: string
}

const COMFYUI_PATH_KEYS = [
  'checkpoints',
  'inpaint',
  'unet',
  'diffusion_models',
  'clip',
  'clip_vision',
  'geometry_estimation',
  'background_removal',
  'vae',
  'lora',
  'controlNet',
  'upscale',
  'faceswap',
  'facerestore',
  'nsfwdetector',
]

const KARVEX_IMAGE_PATH_KEY = 'karvex-image'

/** In scan order. `loras` names the same folder as `lora` and isn't scanned again. */
export const MODEL_SCAN_TARGETS: readonly ModelScanTarget[] = [
  { pathKey: 'ggufLLM', useCase: 'llm', serviceBackend: 'llama_cpp', entryKind: 'file', extension: '.gguf' },
  { pathKey: 'karvexLLM', useCase: 'llm', serviceBackend: 'karvex', entryKind: 'directory' },
  {
    pathKey: 'embedding',
    subDir: 'llamaCPP',
    useCase: 'embedding',
    serviceBackend: 'llama_cpp',
    entryKind: 'file',
    extension: '.gguf',
  },
  { pathKey: 'embedding', subDir: 'karvex', useCase: 'embedding', serviceBackend: 'karvex', entryKind: 'directory' },
  ...COMFYUI_PATH_KEYS.map((pathKey): ModelScanTarget => ({
    pathKey,
    useCase: 'media',
    serviceBackend: 'comfyui',
    entryKind: 'file',
  })),
  { pathKey: KARVEX_IMAGE_PATH_KEY, useCase: 'media', serviceBackend: 'karvex', entryKind: 'directory' },
  { pathKey: 'STT', useCase: 'speech', serviceBackend: 'karvex', entryKind: 'directory' },
  { pathKey: 'TTS', useCase: 'speech', serviceBackend: 'karvex', entryKind: 'directory' },
]

/** Path keys whose files ComfyUI needs a second copy of, and the folder of its own model tree that holds it. */
export const COMFYUI_MIRRORED_PATH_KEYS: Readonly<Record<string, string>> = {
  faceswap: 'insightface',
  facerestore: 'facerestore_models',
}

/** Which backend loads a model that a media preset needs. */
export function mediaModelBackend(pathKey: string): 'comfyui' | 'karvex' {
  return pathKey === KARVEX_IMAGE_PATH_KEY ? 'karvex' : 'comfyui'
}

/** The key by which two names of one model are equal, be they from the catalogue or from any system's disk. */
export function normalizeModelKey(name: string): string {
  return name
    .replaceAll('\\', '/')
    .replaceAll('---', '/')
    .replace(/\/+/g, '/')
    .replace(/^\/|\/$/g, '')
    .toLowerCase()
}

/** Two path keys can hold files of one name, so the path key is part of a model's identity. */
export function modelEntryId(pathKey: string, name: string): string {
  return `${pathKey}:${normalizeModelKey(name)}`
}

export function modelLabel(name: string): string {
  return name.slice(name.lastIndexOf('/') + 1)
}

/** Providers offer one model by several roads, at different prices. */
export function llmLabel({ name, type }: { name: string; type: string }): string {
  return type === 'cloud' ? name : modelLabel(name)
}

export function readableModelName(name: string): string {
  return name.replaceAll('\\', '/').replaceAll('---', '/')
}

/** The file that lets a model see. Its makers put "mmproj" before the model's name or behind it. */
export function isProjector(fileName: string): boolean {
  return /mmproj.*\.gguf$/i.test(fileName)
}

/** Local servers offer their models under names without slashes. */
export function servedModelName(name: string): string {
  return name.replaceAll('/', '---')
}

export function canonicalPathKey(pathKey: string): string {
  if (pathKey === 'loras') return 'lora'
  return pathKey === 'checkpoint' ? 'checkpoints' : pathKey
}

export type ModelPlacement = Pick<ModelScanTarget, 'pathKey' | 'useCase' | 'serviceBackend'>

/** Where a catalogue model is downloaded to, what it is for and what serves it; a cloud model has no such place. */
export function pathKeyForCatalogModel(type: ModelType, backend?: LlmBackend): ModelPlacement | undefined {
  if (type === 'llamaCPP') return { pathKey: 'ggufLLM', useCase: 'llm', serviceBackend: 'llama_cpp' }
  if (type === 'karvex') return { pathKey: 'karvexLLM', useCase: 'llm', serviceBackend: 'karvex' }
  if (type !== 'embedding' || !backend || backend === 'cloud') return undefined
  const serviceBackend = backend === 'llamaCPP' ? 'llama_cpp' : 'karvex'
  return { pathKey: 'embedding', useCase: 'embedding', serviceBackend }
}
