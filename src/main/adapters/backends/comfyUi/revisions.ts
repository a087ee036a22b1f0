/**
 * Which ComfyUI an installation has, and how its packages got there: `locked` for the version that the application ships
 * with, `flexible` for any other, whose own list of requirements counts.
 */
import { readFileSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'

const COMFYUI_DEPS_MARKER_FILENAME = '.zmbx-comfyui-deps.json'

const MarkerSchema = z.object({
  mode: z.enum(['locked', 'flexible']),
  /** As it was asked for. */
  revision: z.string(),
  /** While its packages come: cut off there, they look whole, or are still those of the version before. */
  isUnfinished: z.boolean().optional(),
})
export type ComfyUiDepsMarker = z.infer<typeof MarkerSchema>

export function normalizeComfyUiRef(ref: string): string {
  return ref.trim().toLowerCase()
}

/** What an installation of this revision has in the end. */
export function depsMarkerOf(requested: string, shipped: string): ComfyUiDepsMarker {
  const revision = normalizeComfyUiRef(requested)
  return { mode: revision === normalizeComfyUiRef(shipped) ? 'locked' : 'flexible', revision }
}

export function readDepsMarker(serviceDir: string): ComfyUiDepsMarker | undefined {
  try {
    return MarkerSchema.parse(JSON.parse(readFileSync(join(serviceDir, COMFYUI_DEPS_MARKER_FILENAME), 'utf8')))
  } catch {
    return undefined
  }
}

/** The oldest installations have none. */
export async function writeDepsMarker(serviceDir: string, marker: ComfyUiDepsMarker | undefined): Promise<void> {
  const file = join(serviceDir, COMFYUI_DEPS_MARKER_FILENAME)
  await (marker ? writeFile(file, JSON.stringify(marker, null, 2)) : rm(file, { force: true }))
}
