/** Pictures and other files that tools send within their results, in base64. */
import { isRecord } from '../../isRecord.ts'

const FILE_FIELDS = new Set(['data', 'blob'])
/** Texts for people have blanks. */
const FILE = /^[\w+/=-]{500}/

const PICTURE = /^image\/[a-z0-9.-]+$/i

/** For `JSON.stringify`: written out, a file would fill a model's whole context, and say nothing to a reader either. */
export function withoutFiles(name: string, value: unknown): unknown {
  const isFile = FILE_FIELDS.has(name) && typeof value === 'string' && FILE.test(value)
  return isFile ? '(a file, not shown here)' : value
}

/**
 * As data URIs; takes the protocol's result, and what a chat or an agent keeps of it. Drawings (SVG) are no pictures: models
 * can't read them, and a few lines of one can hold up a window for ever.
 */
export function picturesIn(output: unknown): string[] {
  const result = isRecord(output) ? (output.structuredContent ?? output) : undefined
  const content = isRecord(result) && Array.isArray(result.content) ? result.content.filter(isRecord) : []
  return content.flatMap(({ type, data, mimeType }) =>
    type === 'image' && typeof data === 'string' && PICTURE.test(`${mimeType ?? 'image/png'}`)
      ? [`data:${mimeType ?? 'image/png'};base64,${data}`]
      : [],
  )
}
