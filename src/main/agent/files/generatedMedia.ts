/**
 * Which files of a workspace media tools have really made. Models name files that they were only told of as an example,
 * and some then make them with the shell.
 */
import { statSync } from 'node:fs'
import { join, posix, resolve } from 'node:path'

type Listener = (workspaceDir: string, paths: string[]) => void

export type GeneratedMedia = ReturnType<typeof createGeneratedMedia>

/** The folder of a workspace that media tools write into. */
export const GENERATED_DIR = 'generated'

export function createGeneratedMedia() {
  const byWorkspace = new Map<string, Set<string>>()
  const listeners = new Set<Listener>()
  const startedAt = Date.now()

  return {
    onGeneratedMedia(listener: Listener): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },

    /** `paths` are relative to the workspace. */
    noteGeneratedMedia(workspaceDir: string, paths: string[]) {
      const known = byWorkspace.get(resolve(workspaceDir)) ?? new Set()
      byWorkspace.set(resolve(workspaceDir), known)
      for (const path of paths) known.add(normalizeWorkspacePath(path))
      for (const listener of listeners) listener(workspaceDir, paths)
    },

    isGeneratedMedia(workspaceDir: string, path: string): boolean {
      const normal = normalizeWorkspacePath(path)
      if (byWorkspace.get(resolve(workspaceDir))?.has(normal)) return true
      if (!normal.startsWith(`${GENERATED_DIR}/`)) return false
      // What was there before this start can't have been invented since.
      const file = statSync(join(workspaceDir, normal), { throwIfNoEntry: false })
      return file !== undefined && file.mtimeMs < startedAt
    },
  }
}

export function normalizeWorkspacePath(path: string): string {
  return posix.normalize(path.replaceAll('\\', '/').replace(/^\.\//, ''))
}
