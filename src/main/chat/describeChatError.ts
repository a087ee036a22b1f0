/** The text with which a failed turn ends. The server's own words stay as they are: the user may have to act on them. */
import { APICallError, InvalidResponseDataError, JSONParseError, TypeValidationError } from 'ai'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { failureTextIn, failureTextOf } from './model/failureText.ts'

const MAX_LENGTH = 1000

export function describeChatError(error: unknown): string {
  const text = textOf(error).trim() || 'The model call failed without a reason.'
  return text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}…` : text
}

function textOf(error: unknown): string {
  if (APICallError.isInstance(error)) {
    const { responseBody, statusCode, message, cause } = error
    const said = responseBody ? serverMessage(responseBody) : undefined
    if (said) return said
    if (statusCode && statusCode >= 400) {
      const status = `The server answered with HTTP ${[statusCode, message].join(' ').trim()}`
      // Some say it in plain words; anything longer is a page.
      const [words] = /^[^<{[].*$/.exec(responseBody?.trim() ?? '') ?? []
      return words ? `${status}: ${words}` : `${status}.`
    }
    // The stream broke: what happened stands in the cause.
    return cause ? textOf(cause) : message
  }
  if (TypeValidationError.isInstance(error)) return failureTextIn(error.value) ?? unreadable
  if (JSONParseError.isInstance(error) || InvalidResponseDataError.isInstance(error)) return unreadable
  const text = extractMessage(error)
  return serverMessage(text) ?? text
}

const unreadable = "The server sent something that can't be read as an answer."

/** The message inside a JSON object, behind whatever plain text stands before the object. */
function serverMessage(text: string): string | undefined {
  const whole = failureTextOf(text)
  const start = text.indexOf('{')
  if (whole !== undefined || start < 0) return whole
  const message = failureTextOf(text.slice(start, text.lastIndexOf('}') + 1))
  return message && text.slice(0, start) + message
}
