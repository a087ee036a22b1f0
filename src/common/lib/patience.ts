/**
 * Windows refuses to open, rename or remove what another program holds. A virus scanner or the search index has a new
 * file for a moment only, so whoever is refused tries again.
 */
import { hasErrorCode } from './hasErrorCode.ts'

export interface Patience {
  /** The default waits for half a second altogether. What was just unpacked is looked through for longer. */
  attempts?: number
  /** What counts as refused. A missing right looks the same where files are renamed and removed, not where they're read. */
  refusals?: string[]
}

/** Whoever gives up takes the file for a damaged one, so that comes late: after ten seconds. */
export const READING: Patience = { attempts: 16, refusals: ['EBUSY'] }
export const JUST_UNPACKED: Patience = { attempts: 16 }

const LONGEST_PAUSE_MS = 1000

const rest = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms))

export async function withPatience<Result>(
  work: () => Promise<Result>,
  patience?: Patience,
  pause: (ms: number) => Promise<unknown> = rest,
): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await work()
    } catch (error) {
      await pause(nextPause(error, attempt, patience))
    }
  }
}

/** Holds everything up while it waits. */
export function withPatienceSync<Result>(
  work: () => Result,
  patience?: Patience,
  pause: (ms: number) => unknown = restSync,
): Result {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return work()
    } catch (error) {
      pause(nextPause(error, attempt, patience))
    }
  }
}

/** Throws what is no refusal, or one too many. */
function nextPause(
  error: unknown,
  attempt: number,
  { attempts = 6, refusals = ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY'] }: Patience = {},
): number {
  if (attempt >= attempts || !hasErrorCode(error, ...refusals)) throw error
  return Math.min(LONGEST_PAUSE_MS, 10 * 2 ** attempt)
}

function restSync(ms: number) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}
