/** Takes out of a text what gives access, before it leaves the application in a log or a trace. */

/** From the first digit on: tried from each one, a line of nothing else would take minutes. */
const BOT_TOKEN = /(?<!\d)\d{6,}:[A-Za-z0-9_-]{20,}/g
/** The value behind such a flag, as typed, in quotes, or inside JSON. */
const SECRET_FLAG = /(?<![\w-])(--api-key|--hf-token|-hft)(["'\\]*[\s=,]+)(?:\\?"[^"]*"?|'[^']*'?|[^\s"']+)/g

export function redact(text: string): string {
  return String(text).replace(BOT_TOKEN, '<TOKEN_REDACTED>').replace(SECRET_FLAG, '$1$2***')
}
