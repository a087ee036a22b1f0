/**
 * Which copy of a store an operation works on: the user's own, or the one of a Shared Use run whose data isn't kept.
 * The side is chosen once, when the operation is called, and stays with it through every wait. So nothing that was
 * called on one side can land on the other, also when the mode changes meanwhile.
 */
import { readdir, rm } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { told, type CodedText } from '../../../common/lib/codedTexts.ts'
import { withPatience } from '../../../common/lib/patience.ts'
import type { CreateAppErrorInput } from '../../../common/types/errors.ts'
import type { KernelStoredKind } from '../../../common/types/kernel.ts'
import { whyNotWritten } from '../../kernel/files/whyNotWritten.ts'
import type { ShutdownCause } from '../../kernel/lifecycle/shutdown.ts'
import type { Log } from '../../observability/log.ts'
import type { DiskWrites } from './diskWrites.ts'

export interface StoreDeps {
  /** Whether this is a Shared Use run whose data isn't kept; asked anew for every operation. */
  isVisitor(): boolean
  /** Tells the window that something was written. */
  emitStored(kind: KernelStoredKind, id?: string): void
  /** Also reaches a user whose window is still on its way. */
  tellUser(failure: CreateAppErrorInput): void
  logger: Pick<Log, 'warn'>
  writes: DiskWrites
}

/** A store's folder, or its one file, on the side where an operation was called. */
export interface Place {
  path: string
  isDemo: boolean
}

export interface StoreSide {
  readonly logSource: string
  readonly deps: StoreDeps
  warn(message: string): void
  /** What a part of the user's data has come to. What was just told, by its subject, isn't told again. */
  tellUser(text: CodedText, subject?: string): void
  /** Whoever writes may be a stream that nobody watches: the user has to know that it isn't on the disk. */
  notSaved(file: Place, error: unknown): void
  placeToRead(): Place
  /** Fails while no write may begin. */
  placeToWrite(): Place
  /**
   * Deletes the Shared Use copy behind the writes already called. Never fails. With the cause of a shutdown it is the
   * last wipe: the window still lives then, and what it writes afterwards is refused.
   */
  wipeDemo(cause?: ShutdownCause): Promise<void>
}

/** Files are asked for again and again, and a stream is saved many times a minute. */
const TELL_AGAIN_MS = 60_000

interface Store {
  logSource: string
  getPath(): string
  getDemoPath(): string
  /** The warning's text, without its cause. */
  wipeFailed: string
}

export function makeStoreSide(deps: StoreDeps, store: Store): StoreSide {
  let isDemoClosed = false
  const toldAt = new Map<string, number>()

  const placeToRead = () => {
    const isDemo = deps.isVisitor()
    return { isDemo, path: isDemo ? store.getDemoPath() : store.getPath() }
  }
  function tellUser({ code: textCode, values }: CodedText, subject: string = textCode) {
    // A visitor of a station can do nothing about its disk.
    if (deps.isVisitor()) return
    const now = performance.now()
    if (now < (toldAt.get(subject) ?? -Infinity) + TELL_AGAIN_MS) return
    toldAt.set(subject, now)
    const code = `${store.logSource}/trouble`
    deps.tellUser({ code, category: 'backend', severity: 'warning', ...told(textCode, values) })
  }
  const warn = (message: string) => deps.logger.warn(message, store.logSource)

  return {
    logSource: store.logSource,
    deps,
    warn,
    tellUser,
    notSaved({ path }, error) {
      const folder = dirname(path)
      tellUser({ code: 'changes/not-saved', values: { folder, reason: whyNotWritten(error) } }, folder)
    },
    placeToRead,
    placeToWrite() {
      const place = placeToRead()
      if (deps.writes.areHeld()) throw new Error('Nothing can be saved while Shared Use is being switched')
      if (place.isDemo && isDemoClosed) throw new Error('This Shared Use session has ended')
      return place
    },
    async wipeDemo(cause) {
      if (cause) isDemoClosed = true
      const path = store.getDemoPath()
      try {
        await deps.writes.chains.settled((file) => file === path || file.startsWith(path + sep))
        await withPatience(() => rm(path, { recursive: true, force: true }))
        await removeTemporaryFiles(path)
      } catch (error) {
        warn(`${store.wipeFailed}: ${error}`)
      }
    },
  }
}

/** A killed write of a single file leaves its temporary file beside it, with a visitor's data inside. */
async function removeTemporaryFiles(path: string): Promise<void> {
  const names = await readdir(dirname(path)).catch(() => [])
  const temporary = names.filter((name) => name.startsWith(`${basename(path)}.`) && name.endsWith('.tmp'))
  await Promise.all(temporary.map((name) => rm(join(dirname(path), name), { force: true })))
}
