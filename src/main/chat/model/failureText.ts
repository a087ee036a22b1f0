/** What a server says about a failure. There is no common form, so the message may stand in any of several places. */
import { isRecord } from '../../../common/lib/isRecord.ts'
import { textOf } from '../../../common/lib/textOf.ts'

export function failureTextIn(value: unknown): string | undefined {
  const body: unknown = Array.isArray(value) ? value[0] : value
  if (!isRecord(body)) return undefined
  const { error, message, detail } = body
  return textOf(isRecord(error) ? error.message : error) ?? textOf(message) ?? textOf(detail)
}

/** Nothing as well when the text isn't JSON. */
export function failureTextOf(json: string): string | undefined {
  try {
    return failureTextIn(JSON.parse(json))
  } catch {
    return undefined
  }
}
