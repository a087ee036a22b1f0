import { isRecord } from '../../../common/lib/isRecord.ts'

const LINES = 12

/** The last lines of what a running tool says; before it runs, of the text that the model dictates to it. */
export function liveOutput(progress: string | undefined, input: unknown): string {
  const text = progress ?? dictated(input) ?? ''
  return text.split('\n').slice(-LINES).join('\n')
}

function dictated(input: unknown): string | undefined {
  if (!isRecord(input)) return undefined
  const edits = Array.isArray(input.edits) ? input.edits : []
  const places = [input, edits.findLast(isRecord)]
  return ['content', 'new_string', 'newText']
    .flatMap((field) => places.map((place) => (isRecord(place) ? place[field] : undefined)))
    .find((text) => typeof text === 'string')
}
