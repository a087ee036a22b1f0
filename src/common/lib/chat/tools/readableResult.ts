/** What a model reads of a tool server's result: neither files in base64, nor anything twice. */
import { isRecord } from '../../isRecord.ts'
import { withoutFiles } from './filesInResults.ts'

/** Takes the protocol's result, also within what a chat keeps of it. */
export function readableResult(output: unknown): unknown {
  return withoutRepeats(JSON.parse(JSON.stringify(output ?? null, withoutFiles)))
}

/** New servers say the same as text and as data, for clients of either kind. */
function withoutRepeats(result: unknown): unknown {
  if (!isRecord(result) || !('structuredContent' in result)) return result
  const { structuredContent: data, ...rest } = result
  const parts = Array.isArray(rest.content) ? rest.content : []
  if (parts.length === 0) return { ...rest, structuredContent: withoutRepeats(data) }
  const texts = parts.flatMap((part) => (isRecord(part) && typeof part.text === 'string' ? [part.text] : []))
  const said = new Set([...parts, ...texts, ...texts.map(parsed), texts.join('\n')].map((one) => JSON.stringify(one)))
  const isSaid = (value: unknown): boolean =>
    said.has(JSON.stringify(value)) ||
    (Array.isArray(value) ? value.every(isSaid) : isRecord(value) && Object.values(value).every(isSaid))
  return isSaid(data) ? rest : result
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
