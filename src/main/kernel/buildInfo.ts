/** What the build knows about itself. A development run has no build and answers from package.json. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'

const BuildInfoSchema = z.object({
  productVersion: z.string(),
  gitCommit: z.string(),
  gitTag: z.string(),
  platformTitle: z.string(),
  debugToolsEnabled: z.boolean(),
})
export type BuildInfo = z.infer<typeof BuildInfoSchema>

let known: BuildInfo | undefined

export function buildInfo(): BuildInfo {
  // Read once and then kept; a parse that throws stores nothing, so the next call tries again. An
  // empty variable counts as unset.
  known ??= process.env.ZMBX_BUILD_INFO
    ? BuildInfoSchema.parse(JSON.parse(process.env.ZMBX_BUILD_INFO))
    : developmentInfo()
  return known
}

function developmentInfo(): BuildInfo {
  // Three steps up lead from src/main/kernel to the root, so moving this module means changing
  // their number.
  const manifest = readFileSync(join(import.meta.dirname, '..', '..', '..', 'package.json'), 'utf8')
  const { version } = z.object({ version: z.string() }).parse(JSON.parse(manifest))
  return { productVersion: version, gitCommit: '', gitTag: '', platformTitle: '', debugToolsEnabled: true }
}
