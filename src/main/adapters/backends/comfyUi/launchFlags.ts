/**
 * ComfyUI's command line. Flags come from the application, from the user's own text and from the preset that runs; where
 * two of them exclude each other, ComfyUI would refuse to start, so the later one wins.
 */
import type { ComfyUiVariant } from './variants.ts'

/**
 * What is reserved stays free for the desktop; the chat models have left by then. ComfyUI splits models by itself where the
 * memory is short; told to, it would put every text encoder on the processor.
 */
export const COMFYUI_DEFAULT_PARAMETERS = '--reserve-vram 1.0'

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '::1', '[::1]']
const VRAM_MODES = ['--gpu-only', '--highvram', '--normalvram', '--lowvram', '--novram', '--cpu']
const ATTENTION = [
  '--use-split-cross-attention',
  '--use-quad-cross-attention',
  '--use-pytorch-cross-attention',
  '--use-sage-attention',
  '--use-flash-attention',
]
/** Of each row ComfyUI takes one flag. */
const EXCLUSIVE = [
  VRAM_MODES,
  ATTENTION,
  ['--cuda-malloc', '--disable-cuda-malloc'],
  ['--force-fp32', '--force-fp16'],
  [
    ...['--fp32-unet', '--fp64-unet', '--bf16-unet', '--fp16-unet'],
    ...['--fp8_e4m3fn-unet', '--fp8_e5m2-unet', '--fp8_e8m0fnu-unet'],
  ],
  ['--fp16-vae', '--fp32-vae', '--bf16-vae'],
  ['--fp8_e4m3fn-text-enc', '--fp8_e5m2-text-enc', '--fp16-text-enc', '--fp32-text-enc', '--bf16-text-enc'],
  ['--cache-classic', '--cache-lru', '--cache-none', '--cache-ram'],
  ['--force-upcast-attention', '--dont-upcast-attention'],
  ['--disable-manager-ui', '--enable-manager-legacy-ui'],
]

/** ComfyUI takes a flag's beginning for the whole flag, as long as no other begins like it. */
const isShortFor = (flag: string, shortest: string) => (name: string) =>
  flag.startsWith(name) && name.length >= shortest.length
const isListen = isShortFor('--listen', '--li')
const isCors = isShortFor('--enable-cors-header', '--enable-c')
const isPort = isShortFor('--port', '--po')

const leavesOutNodes = isShortFor('--disable-all-custom-nodes', '--disable-al')

/**
 * Without what would open ComfyUI to others: an address beyond this computer, another page's origin, or a start without custom
 * nodes, since the lock on its door is one. Nor with a port, as command lines that people copy name one: the application would
 * wait at its own.
 */
export function sanitizeUserComfyUiParameters(text: string, warn: (message: string) => void = () => {}): string[] {
  const tokens = text.split(/\s+/).filter(Boolean)
  const kept: string[] = []
  while (tokens.length > 0) {
    const token = tokens.shift()!
    const [name = '', joined] = splitAtEquals(token)
    const hasNext = tokens[0] !== undefined && !tokens[0].startsWith('--')
    if (isCors(name) || isPort(name)) {
      if (joined === undefined && hasNext) tokens.shift()
      warn(`Dropping user-supplied ${token}; ${isPort(name) ? 'the port' : 'CORS origin'} is forced by Zembrix`)
    } else if (leavesOutNodes(name)) {
      warn(`Dropping ${token}; without custom nodes any web page could use ComfyUI`)
    } else if (!isListen(name)) {
      kept.push(token)
    } else if (joined !== undefined) {
      if (LOOPBACK_HOSTS.includes(joined)) kept.push(token)
      else warn(`Refusing user-supplied --listen=${joined}; only loopback addresses are allowed`)
    } else if (!hasNext) {
      warn('Refusing bare --listen; only loopback addresses are allowed')
    } else {
      const host = tokens.shift()!
      if (LOOPBACK_HOSTS.includes(host)) kept.push(token, host)
      else warn(`Refusing user-supplied --listen ${host}; only loopback addresses are allowed`)
    }
  }
  return kept
}

function splitAtEquals(token: string): [string, string?] {
  const at = token.indexOf('=')
  return at < 0 ? [token] : [token.slice(0, at), token.slice(at + 1)]
}

/**
 * The user's flags and the preset's, without those that clash. On the CPU no memory mode is allowed, and PyTorch's attention
 * is several times as fast as the one that ComfyUI chooses there.
 */
export function combineFlags(user: string[], preset: string[], variant: ComfyUiVariant): string[] {
  const options = EXCLUSIVE.reduce(withoutEarlier, withValues([...user, ...preset]))
  if (variant !== 'cpu') return options.flat()
  const attention = options.some(isOneOf(ATTENTION)) ? [] : ['--use-pytorch-cross-attention']
  return [...options.filter((option) => !isOneOf([...VRAM_MODES, '--reserve-vram'])(option)).flat(), ...attention]
}

type Option = [name: string, ...values: string[]]

function withValues(tokens: string[]): Option[] {
  const options: Option[] = []
  for (const token of tokens) {
    if (token.startsWith('--') || options.length === 0) options.push([token])
    else options.at(-1)!.push(token)
  }
  return options
}

const isOneOf =
  (group: string[]) =>
  ([token]: Option) =>
    group.includes(splitAtEquals(token)[0])

function withoutEarlier(options: Option[], group: string[]): Option[] {
  const last = options.findLast(isOneOf(group))
  return options.filter((option) => option === last || !isOneOf(group)(option))
}

interface LaunchOptions {
  port: number
  mediaDir: string
  /** Folders of the user's own, where ComfyUI's folder belongs to all accounts. */
  scratch?: { user: string; temp: string; input: string; database: string }
  flags: string[]
  variant: ComfyUiVariant
  /** The one origin that pages may have. */
  windowOrigin: string
}

export function launchArguments({ port, mediaDir, scratch, flags, variant, windowOrigin }: LaunchOptions): string[] {
  return [
    'main.py',
    '--port',
    String(port),
    '--preview-method',
    'auto',
    '--output-directory',
    mediaDir,
    '--max-upload-size',
    '4096',
    ...(scratch
      ? [
          '--user-directory',
          scratch.user,
          '--temp-directory',
          scratch.temp,
          '--input-directory',
          scratch.input,
          '--database-url',
          `sqlite:///${scratch.database}`,
        ]
      : []),
    ...flags,
    ...(variant === 'cpu' ? ['--cpu'] : []),
    // Last, so that nothing before it counts.
    '--enable-cors-header',
    windowOrigin,
  ]
}
