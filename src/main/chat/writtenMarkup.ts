/**
 * In the last step of a turn the model may call no more tools. One that wants to all the same writes its call down as if it were
 * text, in the markup that it was trained with, and nobody should have to read that.
 */
import type { TextStreamPart, ToolSet } from 'ai'

const BEGINNINGS = ['<tool_call', '<function=', '<|tool_call', '<|python_tag|>', '[TOOL_CALLS]', '<｜tool▁call']

type Part = TextStreamPart<ToolSet>

/** `isLastStep` is asked for every part. */
export function withoutWrittenCalls(isLastStep: () => boolean): TransformStream<Part, Part> {
  /** What may be the first letters of such a call. */
  let held = ''
  let hasBegun = false
  return new TransformStream<Part, Part>({
    transform(part, controller) {
      if (!isLastStep()) return controller.enqueue(part)
      if (part.type === 'text-delta') {
        if (hasBegun) return
        const text = held + part.text
        const [start, isWhole] = findCall(text)
        hasBegun = isWhole
        held = isWhole ? '' : text.slice(start)
        if (start > 0) controller.enqueue({ ...part, text: text.slice(0, start) })
        return
      }
      if (part.type === 'text-end' && held) {
        controller.enqueue({ type: 'text-delta', id: part.id, text: held })
        held = ''
      }
      controller.enqueue(part)
    },
  })
}

/** Where it begins, or may begin with what follows; else the end of the text. */
function findCall(text: string): [start: number, isWhole: boolean] {
  const found = BEGINNINGS.map((beginning) => text.indexOf(beginning)).filter((at) => at >= 0)
  if (found.length > 0) return [Math.min(...found), true]
  const longest = Math.max(...BEGINNINGS.map(({ length }) => length))
  for (let at = Math.max(0, text.length - longest); at < text.length; at += 1) {
    if (BEGINNINGS.some((beginning) => beginning.startsWith(text.slice(at)))) return [at, false]
  }
  return [text.length, false]
}
