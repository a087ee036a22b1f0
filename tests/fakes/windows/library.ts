/** Builds the stand-in for Windows' libraries; nothing where there is no C compiler. */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { commonFolder } from '../tree.ts'

export function buildWindowsLibrary(): string | undefined {
  if (process.platform === 'win32') return undefined
  const library = join(commonFolder(), 'windows.so')
  const source = join(import.meta.dirname, 'windows.c')
  return spawnSync('cc', ['-shared', '-fPIC', '-o', library, source]).status === 0 ? library : undefined
}
