/**
 * What the stores of the user's data share while they write: the order in which each file is read and written, what the
 * disk hasn't taken yet, and whether anything may be written at all.
 */
import { makeWriteChains } from '../../kernel/files/jsonFiles.ts'

/** Whoever holds a file, a backup or a scanner, tells nobody when it is free again. */
const TRY_AGAIN_MS = 2000

export type DiskWrites = ReturnType<typeof createDiskWrites>

export function createDiskWrites() {
  /** Every file of every store has its chain here, under its path. */
  const chains = makeWriteChains()
  /** By path: tries again to write what the disk didn't take. */
  const unwritten = new Map<string, () => Promise<void>>()
  let nextTry: NodeJS.Timeout | undefined
  let areHeld = false

  function tryAgainLater(path: string, write: () => Promise<void>) {
    unwritten.set(path, write)
    nextTry ??= setTimeout(() => {
      nextTry = undefined
      void writeUnwritten()
    }, TRY_AGAIN_MS).unref()
  }

  /** As soon as the disk takes anything again. Never fails: what still can't be written waits on. */
  async function writeUnwritten(): Promise<void> {
    await Promise.allSettled([...unwritten.values()].map((tryAgain) => tryAgain()))
  }

  /** Settles once everything that the stores were given is on the disk, as far as it takes it. */
  async function finish(): Promise<void> {
    await writeUnwritten()
    await chains.settled(() => true)
  }

  return {
    chains,
    tryAgainLater,
    forgetUnwritten: (path: string) => void unwritten.delete(path),
    /**
     * Paths of files that could not be read when somebody asked. Whoever did has gone on without them, so what is
     * written next doesn't know what they hold, also when they can be read by then.
     */
    unknownFiles: new Set<string>(),
    writeUnwritten,
    finish,
    areHeld: () => areHeld,
    /** For a switch of the mode: lets the writes already called finish, and refuses new ones from now on. */
    async hold(): Promise<void> {
      areHeld = true
      await finish()
    },
    resume() {
      areHeld = false
    },
  }
}
