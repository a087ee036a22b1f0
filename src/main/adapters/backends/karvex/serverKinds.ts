/** The kinds of model that the server program serves, each in a process of its own: what they share, and where they differ. */
import { ksrvMtpLaunchArgs } from '../../../../common/lib/chat/draftDecoding.ts'
import { npuPromptLen } from '../../../../common/lib/models/choices.ts'
import { servedModelName } from '../../../../common/lib/models/modelLibrary.ts'

export type ServerKind = 'llm' | 'embedding' | 'transcription' | 'speech' | 'image'

/** What a server was started for; how much of it must agree for the next request depends on its kind. */
export interface ServerWish {
  model: string
  device: string
  contextSize?: number
  draftModelPath?: string
  /** The model could draft, but its copy on disk lacks what that takes. */
  isStale?: boolean
  /** Only where the server makes its pictures in one size. */
  resolution?: string
  toolParser?: string
  reasoningParser?: string
  kvCachePrecision?: string
}

interface KindOfServer {
  label: string
  /** In the installation's model folders, and how the settings name it. */
  folder: { setting: string; below?: string; standard: string[] }
  /** The chat has the port of the service itself. */
  ports?: readonly [first: number, last: number]
  /** Seconds until a start counts as failed. */
  patience: number
  /** How a missing folder of a model is named; nothing where the server is started without a look. */
  missing?: string
  isSame(served: ServerWish, wished: ServerWish): boolean
  workers?: number
  isNamed?: boolean
  task: string
  taskFlags?(wish: ServerWish): string[]
  lastFlags?(wish: ServerWish): string[]
}

const onSameDevice = (served: ServerWish, wished: ServerWish) => served.device === wished.device

export const SERVER_KINDS: Record<ServerKind, KindOfServer> = {
  llm: {
    label: 'LLM server',
    folder: { setting: 'karvexLLM', standard: ['LLM', 'karvex'] },
    patience: 120,
    isSame: (served, wished) =>
      onSameDevice(served, wished) &&
      (!wished.contextSize || served.contextSize === wished.contextSize) &&
      served.draftModelPath === wished.draftModelPath &&
      served.kvCachePrecision === wished.kvCachePrecision,
    workers: 4,
    task: 'text_generation',
    taskFlags: ({ toolParser, reasoningParser }) => [
      '--tool_parser',
      toolParser ?? 'hermes3',
      '--reasoning_parser',
      reasoningParser ?? 'qwen3',
    ],
    lastFlags: ({ device, contextSize, draftModelPath, kvCachePrecision }) => [
      ...ksrvMtpLaunchArgs(draftModelPath),
      // It prepares the whole window in advance; other devices size it as they go.
      ...(device.startsWith('NPU') ? ['--max_prompt_len', String(npuPromptLen(contextSize))] : []),
      ...(kvCachePrecision ? ['--kv_cache_precision', kvCachePrecision] : []),
    ],
  },
  embedding: {
    label: 'embedding server',
    folder: { setting: 'embedding', below: 'karvex', standard: ['LLM', 'embedding'] },
    ports: [29100, 29199],
    patience: 120,
    missing: 'Embedding',
    isSame: () => true,
    workers: 4,
    task: 'embeddings',
    taskFlags: () => ['--pooling', 'CLS'],
  },
  transcription: {
    label: 'transcription server',
    folder: { setting: 'STT', standard: ['STT'] },
    ports: [29200, 29299],
    patience: 600,
    missing: 'Transcription',
    isSame: onSameDevice,
    workers: 2,
    isNamed: true,
    task: 'speech2text',
  },
  speech: {
    label: 'speech server',
    folder: { setting: 'TTS', standard: ['TTS'] },
    ports: [29400, 29499],
    patience: 600,
    missing: 'Speech',
    isSame: onSameDevice,
    workers: 2,
    isNamed: true,
    task: 'text2speech',
    taskFlags: () => ['--model_type', 'kokoro'],
  },
  image: {
    label: 'image server',
    folder: { setting: 'karvex-image', standard: ['karvex-image'] },
    ports: [29300, 29399],
    patience: 600,
    isSame: (served, wished) => served.resolution === wished.resolution,
    task: 'image_generation',
    lastFlags: ({ resolution }) => (resolution ? ['--resolution', resolution] : []),
  },
}

export function serverArguments(kind: ServerKind, wish: ServerWish, port: number, repository: string): string[] {
  const { workers, isNamed, task, taskFlags, lastFlags } = SERVER_KINDS[kind]
  const name = servedModelName(wish.model)
  return [
    ...['--rest_bind_address', '127.0.0.1', '--rest_port', String(port)],
    ...(workers ? ['--rest_workers', String(workers)] : []),
    ...['--source_model', name, '--model_repository_path', repository],
    ...(isNamed ? ['--model_name', name] : []),
    ...['--target_device', wish.device, '--task', task],
    ...(taskFlags?.(wish) ?? []),
    ...['--cache_dir', 'cache'],
    ...(lastFlags?.(wish) ?? []),
  ]
}
