/**
 * Which ComfyUI an installation has, and how its packages got there: `locked` for the version that the application ships
 * with, `flexible` for any other, whose own list of requirements counts.
 */
import { readFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'

const COMFYUI_DEPS_MARKER_FILENAME = '.zmbx-comfyui-deps.json'

const MarkerSchema = z.object({
  mode: z.enum(['locked', 'flexible']),
  /** As it was asked for. */
  revision: z.string(),
  /** Where that led: a branch or a long hash reads back differently from the checkout. */
  commit: z.string().optional(),
})
export type ComfyUiDepsMarker = z.infer<typeof MarkerSchema>

export function normalizeComfyUiRef(ref: string): string {
  return ref.trim().toLowerCase()
}

export function useLockedComfyUiDeps(requested: string, shipped: string): boolean {
  return normalizeComfyUiRef(requested) === normalizeComfyUiRef(shipped)
}

export function readDepsMarker(serviceDir: string): ComfyUiDepsMarker | undefined {
  try {
    return MarkerSchema.parse(JSON.parse(readFileSync(join(serviceDir, COMFYUI_DEPS_MARKER_FILENAME), 'utf8')))
  } catch {
    return undefined
  }
}

export async function writeDepsMarker(serviceDir: string, marker: ComfyUiDepsMarker): Promise<void> {
  await writeFile(join(serviceDir, COMFYUI_DEPS_MARKER_FILENAME), JSON.stringify(marker, null, 2))
}
