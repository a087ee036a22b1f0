/**
 * How the application's JSON files are written and read. A write that has answered survives a power cut: the text is
 * flushed before it takes the file's name, and the folder after it. A crash leaves the old file or the new one, never a
 * part. Two writes of one file must not overlap, so each file has one write chain that all of its writes go through.
 */
import { closeSync, open as openCallback, readFileSync, type Stats } from 'node:fs'
import { mkdir, open, readdir, rename, rm, type FileHandle } from 'node:fs/promises'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { withoutByteOrderMark } from '../../../common/lib/byteOrderMark.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { isTooDeep } from '../../../common/lib/nesting.ts'
import { READING, withPatience } from '../../../common/lib/patience.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'
import type { Log } from '../../observability/log.ts'
import { nameOfCopy } from './atomicFile.ts'

/** `refusal`: the disk didn't give it just now, which says nothing about what it holds. */
type JsonRead = { status: 'missing' } | { status: 'corrupt'; refusal?: Error } | { status: 'ok'; value: unknown }

/** Jobs of one key run one after another, in the order of their calls; jobs of different keys side by side. */
interface WriteChains {
  /** Each caller sees only the outcome of its own job; a failed job doesn't keep the next one from running. */
  serialize<Result>(key: string, job: () => Promise<Result>): Promise<Result>
  /** Waits until no job of these keys is queued or running, including those that their callers queue next. */
  settled(belongs: (key: string) => boolean): Promise<void>
  /** Forgets the order: jobs already queued still run, a new one starts at once. */
  clear(): void
  /** How many keys have work in flight. */
  readonly size: number
}

const openDescriptor = promisify(openCallback)

const folderFlushes = makeWriteChains()
const waitingFlushes = new Map<string, Promise<void>>()

export function atomicWriteJson(file: string, value: unknown): Promise<void> {
  return atomicWrite(file, `${JSON.stringify(value)}\n`)
}

/**
 * For tens of megabytes, whose text made at once would hold everybody up: a list is written entry by entry, and must stay as it
 * is meanwhile.
 */
export function atomicWriteLargeJson(file: string, document: object): Promise<void> {
  return atomicWrite(file, jsonParts(document))
}

function* jsonParts(document: object): Generator<string> {
  let separator = '{'
  for (const [name, value] of Object.entries(document)) {
    yield `${separator}${JSON.stringify(name)}:`
    separator = ','
    if (!Array.isArray(value)) yield JSON.stringify(value)
    else {
      for (const [index, entry] of value.entries()) yield (index === 0 ? '[' : ',') + JSON.stringify(entry)
      yield value.length === 0 ? '[]' : ']'
    }
  }
  yield '}\n'
}

interface AtomicWriteOptions {
  /** The file whose rights and owner the new one takes over. */
  former?: Stats
  /** Where the content lies until it is whole. */
  temporary?: string
}

export async function atomicWrite(
  file: string,
  content: string | Uint8Array | Iterable<string>,
  { former, temporary = temporaryName(file) }: AtomicWriteOptions = {},
): Promise<void> {
  await makeFolder(dirname(file))
  try {
    await writeAndFlush(temporary, content, former)
    await withPatience(() => rename(temporary, file))
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  await flushFolder(dirname(file))
}

/** What such a name ends in, with the time. */
export const TEMPORARY = /\.\d+\.(\d+)\.tmp$/

/** Two writes may begin in one moment. By the time, whoever finds it later can tell how old it is. */
export function temporaryName(file: string): string {
  return `${file}.${Math.trunc(Math.random() * 1e9)}.${Date.now()}.tmp`
}

/**
 * Never rejects. What exists but can't be read or parsed is `corrupt`, which is logged, and must not pass for missing.
 */
export async function readJson(
  file: string,
  scope: string,
  logger: Pick<Log, 'warn'> = appLoggerInstance,
): Promise<JsonRead> {
  try {
    const value: unknown = JSON.parse(withoutByteOrderMark(await readText(file)))
    // It could neither be sent to the window nor written again, and would take along what is sent with it.
    if (isTooDeep(value)) throw new Error('nested too deep')
    return { status: 'ok', value }
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return { status: 'missing' }
    logger.warn(`${scope} file unreadable (${file}): ${error}`, scope)
    // With a folder in its place, or a file in that of its folder, there is nothing to wait for.
    const isRefused = error instanceof Error && 'errno' in error && !hasErrorCode(error, 'EISDIR', 'ENOTDIR')
    return { status: 'corrupt', refusal: isRefused ? error : undefined }
  }
}

/** Removes a file for good, also across a power cut. A missing one is fine. */
export async function removeFile(file: string): Promise<void> {
  try {
    await withPatience(() => rm(file))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return
    throw error
  }
  await flushFolder(dirname(file))
}

/**
 * Makes way for the first write over a file that exists but can't be used: whatever it holds may still be mended by
 * hand. The new name doesn't end in `.json`, so no store lists it.
 */
export async function setFileAside(file: string): Promise<void> {
  const copy = nameOfCopy(file)
  await withPatience(() => rename(file, copy))
}

/** Keeps an id that came from outside from ever becoming a path. */
export function isSafeFileId(id: string): boolean {
  return /^[\w.-]{1,200}$/.test(id) && id.toLowerCase() !== 'index'
}

export function assertSafeFileId(id: string, what: string): void {
  if (!isSafeFileId(id)) throw new Error(`invalid ${what} id: ${id}`)
}

/** The ids of a folder's record files, in the order of their characters' codes. */
export async function listFileIds(folder: string, isId: (id: string) => boolean = isSafeFileId): Promise<string[]> {
  try {
    const names = await readdir(folder)
    return names
      .filter((name) => name.endsWith('.json') && name !== 'index.json')
      .map((name) => name.slice(0, -'.json'.length))
      .filter(isId)
      .sort()
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  }
}

export function makeWriteChains(): WriteChains {
  const tails = new Map<string, Promise<unknown>>()
  return {
    serialize(key, job) {
      const previous = tails.get(key) ?? Promise.resolve()
      const result = previous.then(
        () => job(),
        () => job(),
      )
      const forget = () => {
        if (tails.get(key) === result) tails.delete(key)
      }
      tails.set(key, result)
      result.then(forget, forget)
      return result
    },
    async settled(belongs) {
      for (;;) {
        const running = [...tails].filter(([key]) => belongs(key)).map(([, tail]) => tail)
        if (running.length === 0) return
        await Promise.allSettled(running)
        // Whoever waited for these jobs gets its turn to queue the next step first.
        await new Promise((resolve) => setImmediate(resolve))
      }
    },
    clear: () => tails.clear(),
    get size() {
      return tails.size
    },
  }
}

/**
 * Only opening can take long (a disk that wakes up, a virus scanner), so only that is done in the background. Handing
 * the rest around as well would more than double the time of a start, which reads thousands of files.
 */
async function readText(file: string): Promise<string> {
  const descriptor = await withPatience(() => openDescriptor(file, 'r'), READING)
  try {
    return readFileSync(descriptor, 'utf8')
  } finally {
    closeSync(descriptor)
  }
}

async function writeAndFlush(
  file: string,
  content: string | Uint8Array | Iterable<string>,
  former?: Stats,
): Promise<void> {
  const handle = await open(file, 'w', former && former.mode & 0o700)
  try {
    if (former) await takeOverRights(handle, former)
    await handle.writeFile(content)
    await handle.datasync()
  } finally {
    await handle.close()
  }
}

/** Also where the system would refuse a change that isn't one. The owner comes first: a new one takes special rights away. */
async function takeOverRights(handle: FileHandle, { uid, gid, mode }: Stats): Promise<void> {
  const made = await handle.stat()
  if (made.uid !== uid || made.gid !== gid) await handle.chown(uid, gid)
  if (made.mode !== mode) await handle.chmod(mode & 0o7777)
}

/** A new folder lasts only once the folder that lists it is flushed. */
async function makeFolder(folder: string): Promise<void> {
  const firstMade = await mkdir(folder, { recursive: true })
  if (firstMade === undefined) return
  for (let made = folder; made.length >= firstMade.length; made = dirname(made)) await flushFolder(dirname(made))
}

/** Calls that come while a flush of the folder is running share the next one. */
function flushFolder(folder: string): Promise<void> {
  const waiting = waitingFlushes.get(folder)
  if (waiting) return waiting
  const flush = folderFlushes.serialize(folder, async () => {
    waitingFlushes.delete(folder)
    await flushNow(folder)
  })
  waitingFlushes.set(folder, flush)
  return flush
}

async function flushNow(folder: string): Promise<void> {
  // Windows opens no folders as files, and its file system keeps a log of renames by itself.
  if (process.platform === 'win32') return
  const handle = await open(folder, 'r')
  try {
    await handle.sync()
  } catch (error) {
    // Some network and foreign file systems flush files only.
    if (!hasErrorCode(error, 'EINVAL', 'ENOTSUP')) throw error
  } finally {
    await handle.close()
  }
}
