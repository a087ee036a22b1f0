/**
 * How long a model thought. Whoever makes a reply stamps the start and the end of each reasoning block into the part
 * itself, so a reloaded window, a transcript and a remote channel all come to the same duration.
 */
import { isRecord } from '../isRecord.ts'

/** Milliseconds since 1970. */
interface ReasoningTiming {
  startedAt?: number
  finishedAt?: number
}

export function reasoningTimingOf(part: unknown): ReasoningTiming {
  const metadata = isRecord(part) && isRecord(part.providerMetadata) ? part.providerMetadata.zmbx : undefined
  const stamps = isRecord(metadata) ? metadata : {}
  return { startedAt: readStamp(stamps.reasoningStarted), finishedAt: readStamp(stamps.reasoningFinished) }
}

/** Block by block: tools run between the blocks, and their time isn't thinking. */
export function reasoningElapsedMsFromParts(parts: readonly unknown[]): number {
  return parts
    .filter((part) => isRecord(part) && part.type === 'reasoning')
    .map(reasoningTimingOf)
    .reduce(
      (sum, { startedAt, finishedAt }) => (startedAt && finishedAt ? sum + Math.max(0, finishedAt - startedAt) : sum),
      0,
    )
}

function readStamp(value: unknown): number | undefined {
  return typeof value === 'number' && value > 0 ? value : undefined
}
