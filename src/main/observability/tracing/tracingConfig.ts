/** The file that turns tracing on. Without a valid one nothing of it is loaded, and nothing is recorded anywhere. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { withoutByteOrderMark } from '../../../common/lib/byteOrderMark.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import type { LaminarConfig } from '../../../common/types/tracing.ts'

/** A shared instance of the tracing service, and one on this computer. */
const FILES = ['laminar.dev.json', 'laminar.localhost.json']

const positive = z.int().positive()
const LaminarConfigSchema = z.object({
  projectApiKey: z.string().min(1),
  baseUrl: z
    .string()
    .min(1)
    .default('http://localhost')
    .transform((url) => url.replace(/\/+$/, '')),
  httpPort: positive.default(8000),
  grpcPort: positive.default(8001),
  maxChars: positive.default(1_000_000),
})

/** The first file that can be used; what is wrong with another is told, never what it holds. */
export function readTracingConfig(folder: string, warn: (message: string) => void): LaminarConfig | null {
  for (const name of FILES) {
    try {
      const text = withoutByteOrderMark(readFileSync(join(folder, name), 'utf8'))
      const parsed = LaminarConfigSchema.safeParse(JSON.parse(text))
      if (parsed.success) return parsed.data
      warn(
        `ignoring ${name}: ${parsed.error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join(', ')}`,
      )
    } catch (error) {
      // The parser quotes what it can't read, which may be the key.
      if (!hasErrorCode(error, 'ENOENT')) warn(`ignoring ${name}: ${error instanceof SyntaxError ? 'not JSON' : error}`)
    }
  }
  return null
}
