/**
 * The flags of a llama-server: what the user typed, what the catalogue recommends for a model, and what the
 * application insists on. For a flag given twice the later one counts, so the order is a rule: the user overrides the
 * catalogue, and nothing can make the server listen beyond this computer.
 */
import { MIB } from '../../../../common/lib/vram/units.ts'
import { isCpuDevice, type ListedDevice } from './probes.ts'

/** In MiB: larger than the server's own default, so that a long conversation survives a nested request. */
const DEFAULT_PROMPT_CACHE = 16384

/** Flash attention is on because without it the Vulkan build makes some GPUs reset in the middle of an answer. */
export const LLAMACPP_DEFAULT_PARAMETERS = `--gpu-layers 999 --log-prefix --jinja --no-mmap -fa on --cache-ram ${DEFAULT_PROMPT_CACHE}`

const loopbackHosts = ['127.0.0.1', 'localhost', '::1', '[::1]']
const gpuLayerFlags = ['--gpu-layers', '-ngl', '--n-gpu-layers']

/** Splits like a shell, so that a value can be a sentence in quotes; there is no escape character. */
export function splitParameterString(text: string): string[] {
  const tokens = text.match(/(?:[^\s"']|"[^"]*(?:"|$)|'[^']*(?:'|$))+/g) ?? []
  return tokens.map((token) =>
    token.replace(/"([^"]*)(?:"|$)|'([^']*)(?:'|$)/g, (_, double, single) => double ?? single),
  )
}

export function sanitizeUserLlamaCppParameters(parameters: string, warn: (message: string) => void): string[] {
  const tokens = splitParameterString(parameters)
  const kept: string[] = []
  for (let index = 0; index < tokens.length; index++) {
    const token = tokens[index]!
    const next = tokens[index + 1]
    if (token.startsWith('--host=')) {
      if (loopbackHosts.includes(token.slice('--host='.length))) kept.push(token)
      else warn(`Refusing user-supplied ${token}; only loopback addresses are allowed`)
    } else if (token === '--host' && (next === undefined || next.startsWith('--'))) {
      warn('Refusing bare --host; only loopback addresses are allowed')
    } else if (token === '--host') {
      index++
      if (loopbackHosts.includes(next!)) kept.push(token, next!)
      else warn(`Refusing user-supplied --host ${next}; only loopback addresses are allowed`)
    } else if (token === '0.0.0.0') warn(`Refusing user-supplied non-loopback bind value: ${token}`)
    else kept.push(token)
  }
  return kept
}

/** Command lines that people copy name a port, and the application would look for the server on its own until it gives up. */
export function withoutPort(tokens: string[]): string[] {
  return tokens.filter((token, index) => !/^--port(=|$)/.test(token) && tokens[index - 1] !== '--port')
}

/**
 * What a model of the catalogue may ask for: how it drafts, reasons, samples and formats, and how it lies in memory. The catalogue
 * comes from the network, and other flags open files and addresses or run programs.
 */
const modelFlags = new Set(
  [
    '--spec-default --spec-type --spec-draft-n-max --spec-draft-n-min --spec-draft-p-min --spec-draft-p-split',
    '--jinja --no-jinja --reasoning -rea --reasoning-format --reasoning-effort --reasoning-budget',
    '--reasoning-budget-message --reasoning-preserve --no-reasoning-preserve --chat-template --chat-template-kwargs',
    '--prefill-assistant --no-prefill-assistant --skip-chat-parsing --no-skip-chat-parsing --special -sp',
    '--samplers --temp --temperature --top-k --top-p --min-p --top-n-sigma --typical --xtc-probability --xtc-threshold',
    '--repeat-last-n --repeat-penalty --presence-penalty --frequency-penalty --dry-multiplier --dry-base',
    '--dry-allowed-length --dry-penalty-last-n --dry-sequence-breaker --logit-bias -l',
    '--flash-attn -fa --cache-type-k -ctk --cache-type-v -ctv --swa-full --kv-unified -kvu --kv-offload --no-kv-offload',
    '--override-tensor -ot --cpu-moe -cmoe --n-cpu-moe -ncmoe --gpu-layers -ngl --n-gpu-layers --split-mode -sm',
    '--batch-size -b --ubatch-size -ub --mmap --no-mmap --mlock --load-mode -lm --context-shift --no-context-shift',
    '--rope-scaling --rope-scale --rope-freq-base --rope-freq-scale --yarn-orig-ctx --yarn-ext-factor',
    '--yarn-attn-factor --yarn-beta-slow --yarn-beta-fast --override-kv --image-min-tokens --image-max-tokens',
  ].flatMap((flags) => flags.split(' ')),
)

export function onlyModelFlags(tokens: string[], warn: (message: string) => void): string[] {
  return tokens.filter((token, index) => {
    const flag = isFlag(token) ? token : tokens[index - 1]
    if (flag !== undefined && modelFlags.has(flag)) return true
    if (isFlag(token)) warn(`Refusing the flag ${token} of a model's catalogue entry`)
    return false
  })
}

/** Of our own flags: the prompt cache suits a computer with much memory, and others lend it an eighth. */
export function withFittingPromptCache(tokens: string[], memoryBytes: number): string[] {
  const fitting = Math.min(DEFAULT_PROMPT_CACHE, Math.floor(memoryBytes / MIB / 8))
  return tokens.map((token, index) =>
    tokens[index - 1] === '--cache-ram' && token === String(DEFAULT_PROMPT_CACHE) ? String(fitting) : token,
  )
}

/** The same without a parameter that the server doesn't know; nothing when the user has typed it, who then wants to know. */
export function withoutOurs(args: string[], parameter: string | undefined, typed: string): string[] | undefined {
  const [own, ours] = [typed, LLAMACPP_DEFAULT_PARAMETERS].map(splitParameterString)
  const isUsers = parameter !== undefined && own!.includes(parameter) && !ours!.includes(parameter)
  return isUsers ? undefined : withoutParameter(args, parameter)
}

/** The same command line without a parameter; nothing when it isn't in there. */
export function withoutParameter(args: string[], parameter: string | undefined): string[] | undefined {
  const at = parameter === undefined ? -1 : args.indexOf(parameter)
  if (at < 0) return undefined
  const next = args[at + 1]
  return args.toSpliced(at, next === undefined || isFlag(next) ? 1 : 2)
}

/** The same without all that lets a model draft ahead; nothing when it wasn't asked to. */
export function withoutDrafting(args: string[]): string[] | undefined {
  const flag = args.find((arg) => arg.startsWith('--spec-'))
  const rest = withoutParameter(args, flag)
  return rest && (withoutDrafting(rest) ?? rest)
}

/** A negative number begins with a dash, too. */
function isFlag(token: string): boolean {
  return /^-\D/.test(token)
}

/** A model's flags name its projector as the hub does. The server wants a path, which the model folder tells. */
export function takeOutProjector(tokens: string[]): { flags: string[]; projector: string | undefined } {
  const at = tokens.indexOf('--mmproj')
  return at < 0
    ? { flags: tokens, projector: undefined }
    : { flags: tokens.toSpliced(at, 2), projector: tokens[at + 1] }
}

/** For the CPU the offload flags are taken out, not overridden, whatever the server does with a repeated flag. */
export function withCpuDeviceParameters(tokens: string[], device: ListedDevice | undefined): string[] {
  if (!device || !isCpuDevice(device)) return tokens
  const rest = tokens.filter(
    (token, index) => !isGpuLayerFlag(token) && !gpuLayerFlags.includes(tokens[index - 1] ?? ''),
  )
  return [...rest, '--gpu-layers', '0']
}

export function isGpuLayerFlag(token: string): boolean {
  return gpuLayerFlags.includes(token.split('=', 1)[0]!)
}

export function buildLlmServerArgs(
  modelPath: string,
  port: number,
  contextSize: number,
  modelFlags: string[],
  userFlags: string[],
): string[] {
  return [
    '--model',
    modelPath,
    '--port',
    String(port),
    '--ctx-size',
    String(contextSize),
    ...modelFlags,
    ...userFlags,
    '--host',
    '127.0.0.1',
  ]
}

export function buildEmbeddingServerArgs(modelPath: string, port: number, userFlags: string[]): string[] {
  return [
    '--embedding',
    '--model',
    modelPath,
    '--port',
    String(port),
    // The model's own window would take ten times the memory, and no passage is as long.
    '--ctx-size',
    '2048',
    '--log-prefix',
    '-b',
    '2048',
    '-ub',
    '2048',
    ...userFlags,
    '--host',
    '127.0.0.1',
  ]
}
