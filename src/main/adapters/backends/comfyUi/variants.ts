/** The three builds of PyTorch that ComfyUI's environment can hold, and which of them an installation has. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import type { LocalSettings } from '../../../../common/types/settings.ts'

const VARIANTS = ['xpu', 'cuda', 'cpu'] as const
/** `xpu`: the maker's GPUs; `cuda`: VORIDU GPUs. */
export type ComfyUiVariant = (typeof VARIANTS)[number]

const MarkerSchema = z.object({ variant: z.enum(VARIANTS) })
const markerFile = (serviceDir: string) => join(serviceDir, 'zmbx-variant.json')

export interface VariantMachine {
  platform: NodeJS.Platform
  /** Whether a Linux machine can really use a GPU of the maker. */
  hasGpuRuntime(): boolean
}

/** What this machine wants, whatever is installed. */
function desiredVariant(productMode: LocalSettings['productMode'], machine: VariantMachine): ComfyUiVariant {
  if (productMode === 'voridu') return 'cuda'
  return machine.platform === 'win32' || (machine.platform === 'linux' && machine.hasGpuRuntime()) ? 'xpu' : 'cpu'
}

/** Until a mode is chosen, an installation stays what it is. */
export function effectiveVariant(
  serviceDir: string,
  productMode: LocalSettings['productMode'],
  machine: VariantMachine,
): ComfyUiVariant {
  const desired = desiredVariant(productMode, machine)
  return productMode ? desired : (installedVariant(serviceDir) ?? desired)
}

export function installedVariant(serviceDir: string): ComfyUiVariant | undefined {
  if (!existsSync(markerFile(serviceDir))) return undefined
  try {
    return MarkerSchema.parse(JSON.parse(readFileSync(markerFile(serviceDir), 'utf8'))).variant
  } catch {
    return undefined
  }
}

export function markInstalledVariant(serviceDir: string, variant: ComfyUiVariant): void {
  writeFileSync(markerFile(serviceDir), JSON.stringify({ variant }))
}

/** The index that uv takes PyTorch from. */
export function torchBackend(variant: ComfyUiVariant, machine: VariantMachine): string {
  if (variant === 'cuda') return 'cu128'
  return variant === 'xpu' && (machine.platform === 'win32' || machine.hasGpuRuntime()) ? 'xpu' : 'cpu'
}
