/**
 * Why a turn failed, for the user: with a code where we know the reason, else in the server's own words, since the user may
 * have to act on them.
 */
import { APICallError, InvalidResponseDataError, JSONParseError, TypeValidationError } from 'ai'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { codedTextOf, inEnglish, type CodedText } from '../../common/lib/codedTexts.ts'
import { failureTextIn, failureTextOf, parseJson } from '../../common/lib/failureText.ts'
import { isRecord } from '../../common/lib/isRecord.ts'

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
    const said = responseBody ? (refusalIn(parseJson(responseBody)) ?? serverMessage(responseBody)) : undefined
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
  return refusalIn({ error: { message: text } }) ?? serverMessage(text) ?? text
}

const unreadable: CodedText = { code: 'answer/unreadable' }

/** What llama-server refuses in words that help nobody. */
function refusalIn(answer: unknown): CodedText | undefined {
  const error = isRecord(answer) && isRecord(answer.error) ? answer.error : {}
  const { type, n_prompt_tokens: needed, n_ctx: size } = error
  if (type === 'exceed_context_size_error' && typeof needed === 'number' && typeof size === 'number') {
    return { code: 'answer/too-long', values: { needed, size } }
  }
  const message = String(error.message)
  if (message.includes('image input is not supported')) return { code: 'answer/no-eyes' }
  if (message.includes('Jinja Exception')) return { code: 'answer/history-refused' }
  return /output that does not match the expected .*format/.test(message) ? { code: 'answer/format' } : undefined
}

/** The message inside a JSON object, behind whatever plain text stands before the object. */
function serverMessage(text: string): string | undefined {
  const whole = failureTextOf(text)
  const start = text.indexOf('{')
  if (whole !== undefined || start < 0) return whole
  const message = failureTextOf(text.slice(start, text.lastIndexOf('}') + 1))
  return message && text.slice(0, start) + message
}
