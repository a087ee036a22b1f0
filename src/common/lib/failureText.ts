/** What a server says about a failure. There is no common form, so the message may stand in any of several places. */
import { isRecord } from './isRecord.ts'
import { textOf } from './textOf.ts'

export function failureTextIn(value: unknown): string | undefined {
  const body: unknown = Array.isArray(value) ? value[0] : value
  if (!isRecord(body)) return undefined
  const { error, message, detail } = body
  return (
    (isRecord(error) ? wordsOf(error) : textOf(error)) ??
    textOf(message) ??
    textOf(detail) ??
    complaintsIn(detail ?? (isRecord(message) ? message.detail : undefined))
  )
}

/** A provider that hands requests on says little itself, and puts beside it what the server behind it has said. */
function wordsOf({ message, metadata }: Record<string, unknown>): string | undefined {
  const quoted = isRecord(metadata) ? textOf(metadata.raw) : undefined
  const reason = quoted && (failureTextOf(quoted) ?? quoted)
  return textOf([textOf(message), reason].filter(Boolean).join(': '))
}

/** Servers in Python tell what they don't like about a request field by field. */
function complaintsIn(detail: unknown): string | undefined {
  if (!Array.isArray(detail)) return undefined
  const complaints = detail.filter(isRecord).flatMap(({ loc, msg }) => {
    const place = Array.isArray(loc) ? loc.join('.') : ''
    return textOf(msg) ? [place ? `${place}: ${msg}` : msg] : []
  })
  return textOf(complaints.join('; '))
}

/** Nothing as well when the text isn't JSON. */
export function failureTextOf(json: string): string | undefined {
  return failureTextIn(parseJson(json))
}

/** Nothing when it isn't JSON. */
export function parseJson(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
