/**
 * Why a turn failed, for the user: with a code where we know the reason, else in the server's own words, since the user may
 * have to act on them.
 */
import { APICallError, InvalidResponseDataError, JSONParseError, TypeValidationError } from 'ai'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { codedRefusal } from '../../common/lib/chat/refusals.ts'
import { codedTextOf, inEnglish, type CodedText } from '../../common/lib/codedTexts.ts'
import { failureTextIn, failureTextOf } from '../../common/lib/failureText.ts'

export interface ChatFailure {
  text: string
  coded?: CodedText
}

const MAX_LENGTH = 1000

export function describeChatError(error: unknown): ChatFailure {
  const reason = reasonOf(error)
  if (typeof reason === 'object') return { text: inEnglish(reason), coded: reason }
  const text = reason.trim() || 'The model call failed without a reason.'
  return { text: text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}…` : text }
}

function reasonOf(error: unknown): CodedText | string {
  const coded = codedTextOf(error)
  if (coded) return coded
  if (APICallError.isInstance(error)) {
    const { responseBody, statusCode, message, cause } = error
    const said = responseBody ? (codedRefusal(responseBody) ?? serverMessage(responseBody)) : undefined
    if (said) return said
    if (statusCode && statusCode >= 400) {
      const status = [statusCode, message].join(' ').trim()
      // Some say it in plain words; anything longer is a page.
      const [words] = /^[^<{[].*$/.exec(responseBody?.trim() ?? '') ?? []
      return words
        ? { code: 'server/http-words', values: { status, words } }
        : { code: 'server/http', values: { status } }
    }
    // The stream broke: what happened stands in the cause.
    return cause ? reasonOf(cause) : message
  }
  if (TypeValidationError.isInstance(error)) return failureTextIn(error.value) ?? unreadable
  if (JSONParseError.isInstance(error) || InvalidResponseDataError.isInstance(error)) return unreadable
  const text = extractMessage(error)
  return codedRefusal(text) ?? serverMessage(text) ?? text
}

const unreadable: CodedText = { code: 'answer/unreadable' }

/** The message inside a JSON object, behind whatever plain text stands before the object. */
function serverMessage(text: string): string | undefined {
  const whole = failureTextOf(text)
  const start = text.indexOf('{')
  if (whole !== undefined || start < 0) return whole
  const message = failureTextOf(text.slice(start, text.lastIndexOf('}') + 1))
  return message && text.slice(0, start) + message
}
