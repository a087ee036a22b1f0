/** Text and Markdown files. */
import { decodeText } from '../../kernel/files/decodeText.ts'

/** Colours and the like, which programs write for a terminal. */
// eslint-disable-next-line no-control-regex
const TERMINAL_CODES = /\x1b\[[\d;?]*[A-Za-z]/g

/** Pictures inside of Markdown: a page of text may carry megabytes of them. */
const EMBEDDED_FILES = /data:[\w.+/-]+;base64,[\w+/=]+/g

export function readPlainText(bytes: Buffer): string {
  const text = decodeText(bytes)
  if (text === undefined) throw new Error('Binary data')
  return text.replace(TERMINAL_CODES, '').replace(EMBEDDED_FILES, '')
}
