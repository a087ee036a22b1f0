/*
 * Checks that the command line is accepted by a fake of ComfyUI's flag parser. Unwanted user flags
 * are filtered first; then user and preset flags are combined, built into arguments and parsed
 * again.
 */
import { expect, test, vi } from 'vitest'
import { parseFlags } from '../../../../../tests/fakes/comfyui/flags.js'
import {
  combineFlags,
  COMFYUI_DEFAULT_PARAMETERS,
  launchArguments,
  sanitizeUserComfyUiParameters,
} from './launchFlags.ts'
import type { ComfyUiVariant } from './variants.ts'

// Shortened names, joined values and separate values are all covered, since a dropped flag must
// take its value along but not the flag after it.
test.each([
  ['--listen 0.0.0.0 --lowvram', ['--lowvram']],
  ['--listen=localhost --listen ::1', ['--listen=localhost', '--listen', '::1']],
  ['--listen=0.0.0.0', []],
  ['--listen --highvram', ['--highvram']],
  ['--fast --listen', ['--fast']],
  ['--lis 0.0.0.0 --li=1.2.3.4', []],
  ['--enable-cors-header https://evil --highvram', ['--highvram']],
  ['--enable-cors=*', []],
  ['--listen --port 8188 --lowvram --port=1', ['--lowvram']],
  ['--disable-all-custom-nodes --disable-al --disable-api-nodes', ['--disable-api-nodes']],
  ['  ', []],
])('of "%s" stays %j', (text, kept) => {
  expect(sanitizeUserComfyUiParameters(text)).toEqual(kept)
})

// In the fifth case --force-fp16, --cache-none, --fp16-unet and --fp32-vae remain: the last of
// each group wins, and --cache-lru goes together with its 10.
test.each<[ComfyUiVariant, string, string]>([
  ['cpu', COMFYUI_DEFAULT_PARAMETERS, ''],
  ['cpu', '--lowvram --use-split-cross-attention', ''],
  ['xpu', COMFYUI_DEFAULT_PARAMETERS, '--highvram'],
  ['cuda', '--use-split-cross-attention --port 1', '--use-pytorch-cross-attention --use-sage-attention'],
  [
    'cuda',
    '--fp16-vae --cache-lru 10 --fp8_e4m3fn-unet --force-fp16',
    '--bf16-vae --cache-none --fp16-unet --fp32-vae',
  ],
  ['cpu', '--cpu --cuda-malloc --cache-ram=4 --reserve-vram=2', '--disable-cuda-malloc --cache-classic'],
])('ComfyUI takes what %s is started with', (variant, user, preset) => {
  // Splitting an empty preset gives one empty string, which the filter removes.
  const flags = combineFlags(user.split(' '), preset.split(' ').filter(Boolean), variant)
  const refuse = vi.fn()
  const scratch = { user: '/u', temp: '/t', input: '/i', database: '/u/comfyui.db' }
  const windowOrigin = 'https://window'
  const args = launchArguments({ port: 49000, mediaDir: '/media', scratch, flags, variant, windowOrigin })
  const taken = parseFlags(args.slice(1), refuse)
  expect(refuse.mock.calls).toEqual([])
  // The fourth slash belongs to the absolute path.
  expect(taken).toMatchObject({ 'enable-cors-header': windowOrigin, 'database-url': 'sqlite:////u/comfyui.db' })
})
