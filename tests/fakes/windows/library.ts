/** Builds the stand-in for Windows' libraries; nothing where there is no C compiler. */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

export function buildWindowsLibrary(): string | undefined {
  if (process.platform === 'win32') return undefined
  const folder = mkdtempSync(join(tmpdir(), 'zembrix-windows-'))
  afterAll(() => rmSync(folder, { recursive: true }))
  const library = join(folder, 'windows.so')
  const source = join(import.meta.dirname, 'windows.c')
  return spawnSync('cc', ['-shared', '-fPIC', '-o', library, source]).status === 0 ? library : undefined
}
