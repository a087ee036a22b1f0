/** Takes out of a text what gives access, before it leaves the application in a log or a trace. */

const BOT_TOKEN = /\d{6,}:[A-Za-z0-9_-]{20,}/g
/** The value behind such a flag, as typed, in quotes, or inside JSON. */
const SECRET_FLAG = /(?<![\w-])(--api-key|--hf-token|-hft)(["'\\]*[\s=,]+)(?:\\?"[^"]*"?|'[^']*'?|[^\s"']+)/g

export function redact(text: string): string {
  return String(text).replace(BOT_TOKEN, '<TOKEN_REDACTED>').replace(SECRET_FLAG, '$1$2***')
}
