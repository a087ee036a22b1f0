/**
 * Which files of a workspace media tools have really made. Models name files that they were only told of as an example,
 * and some then make them with the shell.
 */
import { statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathInside } from '../../kernel/files/folderPaths.ts'

type Listener = (workspaceDir: string, paths: string[]) => void

export type GeneratedMedia = ReturnType<typeof createGeneratedMedia>

/** The folder of a workspace that media tools write into. */
export const GENERATED_DIR = 'generated'

export const SANDBOX_PREFIX = /^\/workspace\//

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
      for (const path of paths) known.add(workspacePathOf(workspaceDir, path))
      for (const listener of listeners) listener(workspaceDir, paths)
    },

    isGeneratedMedia(workspaceDir: string, path: string): boolean {
      const normal = workspacePathOf(workspaceDir, path)
      if (byWorkspace.get(resolve(workspaceDir))?.has(normal)) return true
      if (!normal.startsWith(`${GENERATED_DIR}/`)) return false
      // What was there before this start can't have been invented since.
      const file = statSync(join(workspaceDir, normal), { throwIfNoEntry: false })
      return file !== undefined && file.mtimeMs < startedAt
    },
  }
}

/** Tools also show a model whole paths: the sandbox's, or the real ones. One that leads elsewhere stays as it is. */
export function workspacePathOf(workspaceDir: string, path: string): string {
  const named = path.replaceAll('\\', '/').replace(SANDBOX_PREFIX, '')
  return pathInside(workspaceDir, resolve(workspaceDir, named))?.replaceAll('\\', '/') ?? path
}
