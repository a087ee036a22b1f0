/*
 * Pins down how launch flags are split, cleaned and put in order, and how the output of
 * llama-server is read. The functions work on plain strings and token lists and report what they
 * drop through a callback, so no server is started. Typed flags are split first; the later steps
 * work on the tokens.
 */
import { expect, test } from 'vitest'
import {
  LLAMACPP_DEFAULT_PARAMETERS,
  onlyModelFlags,
  buildLlmServerArgs,
  sanitizeUserLlamaCppParameters,
  splitParameterString,
  withCpuDeviceParameters,
  withFittingPromptCache,
} from './parameters.ts'
import { parseDeviceList, parseLlamaCppBuildNumber, withCpuDevice } from './probes.ts'

const cpu = { id: 'cpu', name: 'CPU' }

// Quotes group words and vanish, even in the middle of a token, while the other kind of quote
// inside them stays. An empty pair still yields a token, and an unclosed quote runs to the end.
test.each([
  [`-c 4 --msg 'two words' --jinja`, ['-c', '4', '--msg', 'two words', '--jinja']],
  ['  a   b ', ['a', 'b']],
  ['--msg ""', ['--msg', '']],
  [`--tpl="it's here" x`, [`--tpl=it's here`, 'x']],
  ['--msg "never closed', ['--msg', 'never closed']],
  ['', []],
])('splits %s', (text, tokens) => {
  expect(splitParameterString(text)).toEqual(tokens)
})

// The last column counts warnings. A `--host` without a value must not swallow the flag behind it:
// `--host --jinja` keeps `--jinja`.
test.each([
  ['--host 0.0.0.0 --spec-default', ['--spec-default'], 1],
  ['--host=localhost', ['--host=localhost'], 0],
  ['--host [::1]', ['--host', '[::1]'], 0],
  ['--host=0.0.0.0', [], 1],
  ['--host --jinja', ['--jinja'], 1],
  ['--jinja --host', ['--jinja'], 1],
  ['--bind 0.0.0.0', ['--bind'], 1],
])('lets %s listen on this computer only', (text, tokens, warnings) => {
  const warned: string[] = []
  expect(sanitizeUserLlamaCppParameters(text, (message) => warned.push(message))).toEqual(tokens)
  expect(warned).toHaveLength(warnings)
})

test('on the CPU no layer is offloaded, however the flag was spelled', () => {
  expect(withCpuDeviceParameters(splitParameterString(LLAMACPP_DEFAULT_PARAMETERS), cpu)).toEqual([
    '--log-prefix',
    '--jinja',
    '--no-mmap',
    '-fa',
    'on',
    '--cache-ram',
    '16384',
    '--gpu-layers',
    '0',
  ])
  // Each spelling goes together with its value, whether separate or joined by `=`, and a single
  // zero is appended. The id `CPU0` counts as the CPU too.
  expect(
    withCpuDeviceParameters(['--gpu-layers', '999', '-ngl', '20', '--n-gpu-layers=12', '--gpu-layers=7', '--jinja'], {
      id: 'CPU0',
      name: 'CPU',
    }),
  ).toEqual(['--jinja', '--gpu-layers', '0'])
  expect(withCpuDeviceParameters(['-ngl', '20'], { id: '0', name: 'GPU' })).toEqual(['-ngl', '20'])
})

test('the user overrides the catalogue, and the address comes last', () => {
  // Both `--spec-type` flags stay in the list; llama-server goes by the later one, so the user's
  // `none` wins over the model's `draft`. For the same reason nothing may follow `--host`.
  expect(buildLlmServerArgs('/m.gguf', 39100, 8192, ['--spec-type', 'draft'], ['--spec-type', 'none'])).toEqual([
    '--model',
    '/m.gguf',
    '--port',
    '39100',
    '--ctx-size',
    '8192',
    '--spec-type',
    'draft',
    '--spec-type',
    'none',
    '--host',
    '127.0.0.1',
  ])
})

// The number after `build` goes before the version: 0.1.1-dev with build 10472 gives b10472.
// Without one, the version number itself is taken.
test.each([
  ['version: 0.1.1-dev (build 10472, commit 1234567)', 'b10472'],
  ['version: 9590 (1234567)\nbuilt with cc', 'b9590'],
  ['llama-server: command not found', undefined],
  ['', undefined],
])('reads the build of "%s"', (output, build) => {
  expect(parseLlamaCppBuildNumber(output)).toBe(build)
})

test('reads device rows and nothing else', () => {
  // Vulkan0 and CUDA1 shrink to their digits, while BLAS, having none, keeps its whole name. The
  // memory sizes are cut off, but the `(R)` within a name must survive.
  const output = `load_backend: loaded: (8 MiB)
Available devices:
  Vulkan0: Example GPU (R) (8192 MiB, 7900 MiB free)
  CUDA1: Other GPU (4 GiB, 1 GiB free)
  BLAS: Some library (0 MiB, 0 MiB free)
ggml: found a device (fast)
`
  expect(parseDeviceList(output)).toEqual([
    { id: '0', name: 'Example GPU (R)' },
    { id: '1', name: 'Other GPU' },
    { id: 'BLAS', name: 'Some library' },
  ])
})

// An empty list gains an automatic choice besides the CPU. A CPU that was reported itself, here
// with id 7, takes the fixed id in its place and isn't added twice.
test.each([
  [[], [{ id: '0', name: 'Auto select device' }, cpu]],
  [[{ id: '0', name: 'GPU' }], [{ id: '0', name: 'GPU' }, cpu]],
  [
    [
      { id: '7', name: 'CPU' },
      { id: '0', name: 'GPU' },
    ],
    [cpu, { id: '0', name: 'GPU' }],
  ],
])('the CPU can always be chosen', (devices, choices) => {
  expect(withCpuDevice(devices)).toEqual(choices)
})

test.each([
  [8, '1024'],
  [512, '16384'],
])('on a computer with %d GB the prompt cache fits', (gigabytes, expected) => {
  const tokens = splitParameterString(LLAMACPP_DEFAULT_PARAMETERS)
  // The cache size is the last default token. With 8 GB it drops from 16384 to 1024; 512 GB leaves
  // it as it is.
  expect(withFittingPromptCache(tokens, gigabytes * 1024 ** 3).at(-1)).toBe(expected)
})

test('a catalogue entry sets what its model needs, and runs no program', () => {
  // The `-1` after `--top-k` is a value despite its dash and has to stay with its flag.
  const wanted =
    '--spec-type draft-mtp --spec-draft-n-max 6 --reasoning-format deepseek -ot exps=CPU --top-k -1 --spec-default'
  const flags = `--tools exec --host 0.0.0.0 --chat-template-file /etc/passwd ${wanted}`
  const warnings: string[] = []
  const kept = onlyModelFlags(splitParameterString(flags), (message) => warnings.push(message))
  // Three flags are refused with their values, one warning for each; the rest keeps its order.
  expect([kept.join(' '), warnings.length]).toEqual([wanted, 3])
})
