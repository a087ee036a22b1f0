import type { ZmbxUiMessage } from '../../../common/types/message.ts'

const LETTERS_A_LINE = 76
/** Name, actions and the air around them. */
const FRAME = 4

/** Messages are never edited in place. */
const known = new WeakMap<ZmbxUiMessage, number>()

/** About how many lines a message takes; good enough for the scroll bar until it is drawn. */
export function expectedLines(message: ZmbxUiMessage): number {
  const lines = known.get(message) ?? countLines(message)
  known.set(message, lines)
  return lines
}

/** How many of the newest messages it takes to fill so many lines. */
export function countToFill(lines: number, messages: readonly ZmbxUiMessage[]): number {
  let index = messages.length
  for (let left = lines; left > 0 && index > 0; left -= expectedLines(messages[index]!)) index--
  return messages.length - index
}

function countLines({ parts }: ZmbxUiMessage): number {
  let lines = FRAME
  for (const part of parts) {
    if (part.type !== 'text') continue
    let start = 0
    for (let end = part.text.indexOf('\n'); end >= 0; end = part.text.indexOf('\n', start)) {
      lines += Math.ceil((end - start) / LETTERS_A_LINE)
      start = end + 1
    }
    lines += Math.ceil((part.text.length - start) / LETTERS_A_LINE)
  }
  return lines
}
