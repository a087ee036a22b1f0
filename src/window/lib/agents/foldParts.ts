/**
 * A finished request can hold dozens of thoughts and tool calls. Runs of them fold into one line each, so that the answer
 * and what was made stay in view; while the agent works, everything shows.
 */
import { reasoningElapsedMsFromParts } from '../../../common/lib/chat/reasoningTimings.ts'
import { toolPartNameOf } from '../../../common/lib/chat/tools/toolParts.ts'
import type { ZmbxUiMessagePart } from '../../../common/types/message.ts'
import { localFigure, t } from '../texts.ts'
import { hasFailed, type EndedCall } from '../tools/callEnds.ts'

type TranscriptSegment<Part = ZmbxUiMessagePart> =
  | { kind: 'part'; key: string; part: Part }
  | { kind: 'chain'; key: string; parts: Part[]; summary: string }

interface GroupOptions<Part> {
  messageId: string
  /** The agent is producing this message now. */
  live: boolean
  /** False for parts that are shown richly. */
  foldable: (part: Part) => boolean
}

/** A single part is one line already. */
const MIN_CHAIN_LENGTH = 2

export function groupTranscriptParts<Part = ZmbxUiMessagePart>(
  parts: readonly Part[],
  { messageId, live, foldable }: GroupOptions<Part>,
): TranscriptSegment<Part>[] {
  const segments: TranscriptSegment<Part>[] = []
  let run: { part: Part; index: number }[] = []

  function single({ part, index }: { part: Part; index: number }): TranscriptSegment<Part> {
    return { kind: 'part', key: `${messageId}:${index}`, part }
  }

  function endRun(): void {
    if (run.length < MIN_CHAIN_LENGTH) segments.push(...run.map(single))
    else {
      const folded = run.map(({ part }) => part)
      const key = `${messageId}:chain:${run[0]!.index}`
      segments.push({ kind: 'chain', key, parts: folded, summary: summarize(folded) })
    }
    run = []
  }

  for (const [index, part] of parts.entries()) {
    if (!live && foldable(part)) run.push({ part, index })
    else {
      endRun()
      segments.push(single({ part, index }))
    }
  }
  endRun()
  return segments
}

/** A failed call is always named, so that a fold never hides one. */
function summarize(parts: readonly unknown[]): string {
  const elapsed = reasoningElapsedMsFromParts(parts)
  const tools = parts.filter((part) => toolPartNameOf(part) !== undefined)
  const failed = (tools as EndedCall[]).filter(hasFailed).length
  const summary = describeWork(elapsed, tools.length, parts.length)
  return failed > 0 ? t('AGENT_FOLD_FAILED', { summary, count: failed }) : summary
}

function describeWork(elapsed: number, tools: number, steps: number): string {
  const duration = formatDuration(elapsed)
  if (tools === 0) return elapsed > 0 ? t('AGENT_FOLD_REASONED', { duration }) : t('AGENT_FOLD_STEPS', { count: steps })
  if (elapsed > 0) {
    return t(tools === 1 ? 'AGENT_FOLD_REASONED_TOOL' : 'AGENT_FOLD_REASONED_TOOLS', { duration, count: tools })
  }
  return t(tools === 1 ? 'AGENT_FOLD_TOOL' : 'AGENT_FOLD_TOOLS', { count: tools })
}

function formatDuration(milliseconds: number): string {
  if (milliseconds < 60_000) {
    return t('AGENT_DURATION_SECONDS', { seconds: localFigure((milliseconds / 1000).toFixed(1)) })
  }
  const seconds = Math.round(milliseconds / 1000)
  return t('AGENT_DURATION_MINUTES', { minutes: Math.floor(seconds / 60), seconds: seconds % 60 })
}
