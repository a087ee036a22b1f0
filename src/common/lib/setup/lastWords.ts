import type { ErrorDetails } from '../../types/services.ts'

/** uv's failure, and below it what it came from, both at times on several lines. Hints, which explain nothing, follow. */
const FAILURE = /^(?:error: | *× )(.+)$/m
const CAUSE = /(?:Caused by:|[├╰]─▶) (.+(?:\n(?: {6}| {2}│ {3}).+)*)/g
/** A line of Python or of a command line program that names an error. Warnings may follow it. */
const ERROR = /^(?:[\w.]+(?:Error|Exception)\b|(?:[\w.-]+: )?(?:error|fatal): )/i

/** Why a program failed, as far as it says: the error that it names, else the end of what it wrote. */
export function lastWords({ stderr, stdout }: ErrorDetails): string | undefined {
  const text = (stderr || stdout || '').trim()
  const failure = FAILURE.exec(text)
  const cause = failure && [...text.slice(failure.index).matchAll(CAUSE)].at(-1)?.[1]
  if (cause) return `${failure[1]!.trim().replace(/:$/, '')}: ${cause.replace(/\s*\n[\s│]*/g, ' ')}`
  const lines = text.split('\n').map((line) => line.trim())
  return lines.findLast((line) => ERROR.test(line))?.replace(/^error: /, '') ?? (lines.at(-1) || undefined)
}
