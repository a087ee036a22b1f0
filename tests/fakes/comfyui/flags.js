/** Reads ComfyUI's flags as its option parser does: names may be shortened, and what it doesn't know or allow ends it. */

/** How many values each takes: `?` none or one. */
const flags = {
  port: 1,
  listen: '?',
  'enable-cors-header': '?',
  'max-upload-size': 1,
  'output-directory': 1,
  'input-directory': 1,
  'temp-directory': 1,
  'user-directory': 1,
  'base-directory': 1,
  'database-url': 1,
  'extra-model-paths-config': '*',
  'preview-method': 1,
  'preview-size': 1,
  'reserve-vram': 1,
  'cuda-device': 1,
  'default-device': 1,
  verbose: '?',
  cpu: 0,
  'gpu-only': 0,
  highvram: 0,
  normalvram: 0,
  lowvram: 0,
  novram: 0,
  'use-split-cross-attention': 0,
  'use-quad-cross-attention': 0,
  'use-pytorch-cross-attention': 0,
  'use-sage-attention': 0,
  'use-flash-attention': 0,
  'disable-xformers': 0,
  'force-fp32': 0,
  'force-fp16': 0,
  'bf16-unet': 0,
  'fp8_e4m3fn-unet': 0,
  'disable-smart-memory': 0,
  'disable-metadata': 0,
  'disable-ipex-optimize': 0,
  deterministic: 0,
  fast: '*',
}

const exclusive = [
  ['gpu-only', 'highvram', 'normalvram', 'lowvram', 'novram', 'cpu'],
  [
    'use-split-cross-attention',
    'use-quad-cross-attention',
    'use-pytorch-cross-attention',
    'use-sage-attention',
    'use-flash-attention',
  ],
]

export function parseFlags(args, fail) {
  const refuse = (text) => fail(2, `usage: main.py [-h] [--listen [IP]] [--port PORT] …\nmain.py: error: ${text}`)
  const found = {}
  for (let at = 0; at < args.length; at += 1) {
    const [, given, joined] = /^--([^=]+)(?:=(.*))?$/s.exec(args[at]) ?? []
    const names = Object.keys(flags).filter((name) => given !== undefined && name.startsWith(given))
    const name = names.includes(given) ? given : names[0]
    if (name === undefined) return refuse(`unrecognized arguments: ${args[at]}`)
    if (names.length > 1 && name !== given)
      return refuse(`ambiguous option: --${given} could match --${names.join(', --')}`)
    const takes = flags[name]
    const values = joined === undefined ? [] : [joined]
    const room = takes === '*' ? Infinity : takes === 0 ? 0 : 1
    while (values.length < room && at + 1 < args.length && !args[at + 1].startsWith('--')) values.push(args[(at += 1)])
    if (takes === 1 && values.length === 0) return refuse(`argument --${name}: expected one argument`)
    if (takes === 0 && values.length > 0) return refuse(`argument --${name}: ignored explicit argument '${joined}'`)
    if (name === 'port' && !/^\d+$/.test(values[0])) return refuse(`argument --port: invalid int value: '${values[0]}'`)
    const group = exclusive.find((each) => each.includes(name))
    const other = group?.find((each) => each !== name && each in found)
    if (other) return refuse(`argument --${name}: not allowed with argument --${other}`)
    found[name] = values[0] ?? (name === 'enable-cors-header' ? '*' : name === 'listen' ? '0.0.0.0,::' : true)
  }
  return found
}
