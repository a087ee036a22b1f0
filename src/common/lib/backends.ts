/**
 * The programs that the application installs, starts and supervises: one entry for each, in the order in which they are
 * built and set-up lists them. A new one is its entry here, its class with its line in main/adapters/backends/services.ts,
 * and its files in a folder of its name below `backends/`.
 */
import type { ApiServiceInformation, InformationByName } from '../types/services.ts'
import type { ProductMode } from '../types/settings.ts'

export interface Backend {
  /** The program's own, the same in every language. */
  name: string
  /** Where it is installed, below the folder of the application's resources. */
  folder: string
  /**
   * Where set-up lists it: with the application's own parts, below Core Services as something that they depend on, at the
   * end for computers with the partner's drive, or else by itself.
   */
  group?: 'application' | 'core' | 'partner'
  /** Where it comes from, with its license. */
  projectPage?: string
  /** These don't offer it. */
  missingInModes?: readonly ProductMode[]
  /** Set-up never switches it on by itself. */
  isOptIn?: true
  /** Installed, it stays stopped until a feature needs it: running, it holds GPU memory. */
  startsOnDemand?: true
  /** It talks to the model hub, and learns of another address only when it starts. */
  usesModelHub?: true
  /**
   * All that it runs are the models that questions have loaded. It ends them itself when a new build takes its place, so
   * whoever stopped it for an installation would only cut an answer off.
   */
  servesWhileInstalling?: true
  /** The names by which an installation reports its steps, also of those that it skips on some systems. */
  installSteps: readonly string[]
}

const PYTHON_SERVICE = ['start', 'install dependencies']

const table = {
  'ai-backend': {
    name: 'Zembrix',
    folder: 'service',
    group: 'application',
    usesModelHub: true,
    installSteps: PYTHON_SERVICE,
  },
  // Of no use without a messenger.
  'home-agent-backend': {
    name: 'Home Agent',
    folder: 'home-agent',
    group: 'application',
    isOptIn: true,
    installSteps: PYTHON_SERVICE,
  },
  'qwen3-tts-backend': {
    name: 'Qwen3-TTS',
    folder: 'qwen3-tts',
    group: 'core',
    startsOnDemand: true,
    installSteps: PYTHON_SERVICE,
  },
  'whisper-backend': {
    name: 'Standalone Whisper',
    folder: 'whisper-backend',
    group: 'core',
    startsOnDemand: true,
    installSteps: PYTHON_SERVICE,
  },
  'llamacpp-backend': {
    name: 'Llama.cpp - GGUF',
    folder: 'LlamaCPP',
    projectPage: 'https://github.com/ggml-org/llama.cpp',
    servesWhileInstalling: true,
    installSteps: ['start', 'download', 'extract', 'configure-service'],
  },
  'karvex-backend': {
    name: 'Karvex',
    folder: 'Karvex',
    missingInModes: ['voridu'],
    servesWhileInstalling: true,
    installSteps: ['start', 'download', 'extract', 'install python'],
  },
  'comfyui-backend': {
    name: 'ComfyUI',
    folder: 'ComfyUI',
    projectPage: 'https://github.com/comfyanonymous/ComfyUI',
    usesModelHub: true,
    installSteps: [
      'linux dependencies',
      'start',
      'install comfyUI',
      'configure comfyUI',
      'install builtin custom nodes',
      'install comfyUI manager',
    ],
  },
  // It takes the place of a Windows service that came with the drive.
  'sdcpp-backend': {
    name: 'sd.cpp with Trevane Solvane Nimbrel',
    folder: 'sdcpp-trevane',
    group: 'partner',
    missingInModes: ['voridu'],
    isOptIn: true,
    installSteps: ['start', 'download', 'extract', 'configure-nmb-dit'],
  },
} satisfies Record<string, Backend>

export type BackendServiceName = keyof typeof table

export const BACKENDS: Readonly<Record<BackendServiceName, Backend>> = table

// The keys of a literal are known, but `Object.keys` doesn't say so.
export const allBackendServiceNames = Object.keys(table) as BackendServiceName[]

export function backendsWhere(test: (backend: Backend) => boolean | undefined): readonly BackendServiceName[] {
  return allBackendServiceNames.filter((name) => test(BACKENDS[name]))
}

export const HUB_SERVICES = backendsWhere(({ usesModelHub }) => usesModelHub)
const ON_DEMAND_BACKENDS = backendsWhere(({ startsOnDemand }) => startsOnDemand)

export function isOnDemandBackend(service: string): boolean {
  return ON_DEMAND_BACKENDS.some((name) => name === service)
}

/** One value for each backend; the cast says no more than the list above. */
export function perBackend<Value>(value: (name: BackendServiceName) => Value): Record<BackendServiceName, Value> {
  return Object.fromEntries(allBackendServiceNames.map((name) => [name, value(name)])) as Record<
    BackendServiceName,
    Value
  >
}

/** What a service tells of itself, among what all tell. */
export function informationOf<Name extends BackendServiceName>(
  services: readonly ApiServiceInformation[],
  name: Name | undefined,
): InformationByName[Name] | undefined {
  return services.find((service): service is InformationByName[Name] => service.serviceName === name)
}
