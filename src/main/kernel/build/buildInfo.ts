/**
 * What the build knows about itself. A development run has no build and answers from package.json. Both are our own
 * files and taken as they are: checking them would load a library before the browser can be started.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { BuildInfo } from '../../../common/types/bridge.ts'

/** Whether the application runs as its users get it, not from its source tree. */
export function isPackaged(): boolean {
  return process.env.ZMBX_PACKAGED === '1'
}

let known: BuildInfo | undefined

export function buildInfo(): BuildInfo {
  known ??= process.env.ZMBX_BUILD_INFO ? (JSON.parse(process.env.ZMBX_BUILD_INFO) as BuildInfo) : developmentInfo()
  return known
}

function developmentInfo(): BuildInfo {
  const manifest = readFileSync(join(import.meta.dirname, '..', '..', '..', '..', 'package.json'), 'utf8')
  const { version } = JSON.parse(manifest) as { version: string }
  return { productVersion: version, gitCommit: '', gitTag: '', debugToolsEnabled: true }
}
