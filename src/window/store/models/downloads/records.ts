/** Reads the records of a streamed answer: each is "data:", JSON, and a NUL. */
import { isRecord } from '../../../../common/lib/isRecord.ts'

const END = '\0'
const PREFIX = 'data:'

/** Skips what isn't a record; what follows the last NUL never was one. */
export async function* readRecords({ body }: Response): AsyncGenerator<Record<string, unknown>> {
  if (!body) return
  let open = ''
  const reader = body.pipeThrough(new TextDecoderStream()).getReader()
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return
      const pieces = (open + value).split(END)
      open = pieces.pop() ?? ''
      for (const piece of pieces) {
        const record = parse(piece)
        if (record) yield record
      }
    }
  } finally {
    await reader.cancel().catch(() => {})
  }
}

function parse(piece: string): Record<string, unknown> | undefined {
  if (!piece.startsWith(PREFIX)) return undefined
  try {
    const record: unknown = JSON.parse(piece.slice(PREFIX.length))
    return isRecord(record) ? record : undefined
  } catch {
    return undefined
  }
}
