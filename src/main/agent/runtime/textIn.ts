import { isRecord } from '../../../common/lib/isRecord.ts'

/** What the content of a message or of a tool's result says, without pictures, thoughts and calls. */
export function textIn(content: unknown, between = ''): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : ''
  return content
    .flatMap((part) => (isRecord(part) && part.type === 'text' && typeof part.text === 'string' ? [part.text] : []))
    .join(between)
}
