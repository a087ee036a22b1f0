/** Reads ComfyUI's flags as its option parser does: names may be shortened, and what it doesn't know or allow ends it. */

const flags = {
  ...takes('0', 'cpu', 'disable-xformers', 'disable-smart-memory', 'disable-metadata', 'disable-ipex-optimize'),
  ...takes(
    '0',
    'deterministic',
    'cpu-vae',
    'auto-launch',
    'disable-auto-launch',
    'enable-manager',
    'dont-print-server',
  ),
  ...takes('0', 'disable-all-custom-nodes', 'disable-api-nodes', 'log-stdout', 'multi-user', 'disable-async-offload'),
  ...takes(
    '0',
    'disable-dynamic-vram',
    'disable-pinned-memory',
    'disable-mmap',
    'force-channels-last',
    'enable-assets',
  ),
  ...takes('1', 'port', 'max-upload-size', 'output-directory', 'input-directory', 'temp-directory', 'user-directory'),
  ...takes('1', 'base-directory', 'database-url', 'preview-method', 'preview-size', 'reserve-vram', 'cuda-device'),
  ...takes('1', 'default-device', 'cache-lru', 'tls-keyfile', 'tls-certfile', 'front-end-version', 'front-end-root'),
  ...takes('?', 'listen', 'enable-cors-header', 'verbose', 'cache-ram', 'async-offload', 'directml'),
  ...takes('*', 'extra-model-paths-config', 'whitelist-custom-nodes', 'fast'),
}

/**
 * At most one flag of each group may be given; `parseFlags` refuses the second.
 */
const exclusive = [
  ['gpu-only', 'highvram', 'normalvram', 'lowvram', 'novram', 'cpu'],
  ['split', 'quad', 'pytorch']
    .map((kind) => `use-${kind}-cross-attention`)
    .concat('use-sage-attention', 'use-flash-attention'),
  ['fp32', 'fp64', 'bf16', 'fp16', 'fp8_e4m3fn', 'fp8_e5m2', 'fp8_e8m0fnu'].map((kind) => `${kind}-unet`),
  ['fp16-vae', 'fp32-vae', 'bf16-vae'],
  ['fp8_e4m3fn', 'fp8_e5m2', 'fp16', 'fp32', 'bf16'].map((kind) => `${kind}-text-enc`),
  ['force-fp32', 'force-fp16'],
  ['cache-classic', 'cache-lru', 'cache-none', 'cache-ram'],
  ['cuda-malloc', 'disable-cuda-malloc'],
  ['force-upcast-attention', 'dont-upcast-attention'],
  ['disable-manager-ui', 'enable-manager-legacy-ui'],
]
// Names that stand only in a group take no value. `??=` leaves alone those listed above, such as
// `cache-lru` with one value and `cache-ram` with none or one.
for (const name of exclusive.flat()) flags[name] ??= '0'
const PREVIEWS = ['none', 'auto', 'latent2rgb', 'taesd']

/** How many values each of these takes: `?` none or one. */
function takes(count, ...names) {
  // This has to stay a function declaration: `flags` calls it further up, before this line is
  // reached.
  return Object.fromEntries(names.map((name) => [name, count]))
}

/**
 * Gives the flags by their full names. The first thing refused ends the reading, and the caller
 * then gets whatever `fail` returned.
 */
export function parseFlags(args, fail) {
  const refuse = (text) => fail(2, `usage: main.py [-h] [--listen [IP]] [--port PORT] …\nmain.py: error: ${text}`)
  const found = {}
  for (let at = 0; at < args.length; at += 1) {
    // Only the first `=` divides, so `--a=b=c` has the value `b=c`. A word without the two dashes
    // leaves `given` undefined, matches no name and is refused as unrecognized.
    const [, given, joined] = /^--([^=]+)(?:=(.*))?$/s.exec(args[at]) ?? []
    const names = Object.keys(flags).filter((name) => given !== undefined && name.startsWith(given))
    // An exact name wins over longer ones: `--cpu` is itself although `cpu-vae` begins alike,
    // while `--cp` fits both and is ambiguous.
    const name = names.includes(given) ? given : names[0]
    if (name === undefined) return refuse(`unrecognized arguments: ${args[at]}`)
    if (names.length > 1 && name !== given)
      return refuse(`ambiguous option: --${given} could match --${names.join(', --')}`)
    const count = flags[name]
    const values = joined === undefined ? [] : [joined]
    const room = count === '*' ? Infinity : count === '0' ? 0 : 1
    // Values are taken up to the next word with two dashes, and `at` moves along so that they
    // aren't read as flags. A joined value fills the only place: after `--port=8188 9` the 9 is
    // refused as unrecognized.
    while (values.length < room && at + 1 < args.length && !args[at + 1].startsWith('--')) values.push(args[(at += 1)])
    if (count === '1' && values.length === 0) return refuse(`argument --${name}: expected one argument`)
    // There is no room for following words here, so a value can only have come with `=`, as in
    // `--cpu=1`.
    if (count === '0' && values.length > 0) return refuse(`argument --${name}: ignored explicit argument '${joined}'`)
    if (name === 'port' && !/^\d+$/.test(values[0])) return refuse(`argument --port: invalid int value: '${values[0]}'`)
    if (name === 'preview-method' && !PREVIEWS.includes(values[0])) {
      const choices = PREVIEWS.map((method) => `'${method}'`).join(', ')
      return refuse(`argument --preview-method: invalid choice: '${values[0]}' (choose from ${choices})`)
    }
    const group = exclusive.find((each) => each.includes(name))
    // The flag itself is left out of the search, so giving it twice is allowed and the later value
    // counts. `--cpu --lowvram` is refused at `lowvram`.
    const other = group?.find((each) => each !== name && each in found)
    if (other) return refuse(`argument --${name}: not allowed with argument --${other}`)
    // Only the first value is kept, and as text: `--port 8188` gives '8188', `--fast a b` gives
    // 'a'. A bare flag is true, except for the two that have a default of their own.
    found[name] = values[0] ?? (name === 'enable-cors-header' ? '*' : name === 'listen' ? '0.0.0.0,::' : true)
  }
  return found
}
