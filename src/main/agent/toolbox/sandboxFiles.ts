/**
 * The thread's side of the sandbox: its file system, of which only the agent's folder is on the disk, and its shell.
 */
import { isAscii, isUtf8 } from 'node:buffer'
import { readFile, realpath, stat } from 'node:fs/promises'
import { dirname, join, posix, sep } from 'node:path'
import type { IFileSystem } from 'just-bash'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { pathInside } from '../../kernel/files/folderPaths.ts'
import { replaceContent } from '../../kernel/files/replaceContent.ts'
import { assertNameFitsSystem } from '../../kernel/files/windowsNames.ts'
import type { ShellEmulator } from '../runtime/loadRuntime.ts'
import { olderText, textOfBytes } from './bytesAsText.ts'
import { endOfOutput, shortened } from './commandOutput.ts'
import type { CommandResult } from './fileTools.ts'
import { fitsMemory } from './fitsMemory.ts'
import { globToRegExp } from './globs.ts'
import { glanceAt } from './largeText.ts'
import { notRegular, reportingHostDenials, staysInside } from './refusals.ts'
import { SANDBOX_SKILLS_DIR, SANDBOX_WORKDIR, type SandboxCall, type SandboxOptions } from './sandbox.ts'
import { teachDialect } from './shellDialect.ts'

type WriteOptions = Parameters<IFileSystem['writeFile']>[2]

const HOME = '/home/agent'
/** Bytes; pictures and recordings are larger than the emulator's own limit. */
const LARGEST_FILE = 512 * 1024 * 1024
/** Bytes in which an encoding shows itself. A loop may add line after line. */
const BEGINNING = 64 * 1024
/** What commands take of the memory, in sizes of the file that they read. */
const MEMORY_TAKEN = 5
/** A command that does more is a loop without an end. */
const MOST_COMMANDS = 200_000
const ENDED =
  'This shell lacks that. What stands before it was run, though its output is missing here. So that nothing is lost, the rest of the command was not run: do that in another way.'
/** The emulator's advice for `python3` and others is for whoever builds it in. */
const NOT_THERE = /command not available in browser environments\..*/g

export function createSandboxFiles(emulator: ShellEmulator, { workspaceDir, skills, unfinishedNotes }: SandboxOptions) {
  const { MountableFs, ReadWriteFs, InMemoryFs, Bash } = emulator
  /** Told by the command that meets it: the emulator's own words are that there is no such file. */
  const tooLarge = new Set<string>()

  /** The folder on the disk. What waits for a pipe that nobody writes to holds one of the few threads for files, for good. */
  class WorkspaceFs extends ReadWriteFs {
    override readFile = this.#ifFile(this.#readText, MEMORY_TAKEN)
    override readFileBytes = this.#ifFile(super.readFileBytes, MEMORY_TAKEN)
    override readFileBuffer = this.#ifFile(super.readFileBuffer, MEMORY_TAKEN)
    override writeFile = this.#ifFile(this.#replace)
    override appendFile = this.#ifFile(this.#append)

    override async mkdir(...[path, options]: Parameters<IFileSystem['mkdir']>) {
      assertNameFitsSystem(path)
      await super.mkdir(path, options)
    }

    override async cp(...[from, to, options]: Parameters<IFileSystem['cp']>) {
      assertNameFitsSystem(to)
      await super.cp(from, to, options)
    }

    override async mv(...[from, to]: Parameters<IFileSystem['mv']>) {
      assertNameFitsSystem(to)
      await super.mv(from, to)
    }

    /** The emulator deletes no folder but with all that is in it, so not even an empty one by `rmdir`. */
    override async rm(path: string, options?: Parameters<IFileSystem['rm']>[1]) {
      const isEmpty = (await this.lstat(path)).isDirectory && (await this.readdir(path)).length === 0
      await super.rm(path, isEmpty ? { ...options, recursive: true } : options)
    }

    /** Of a path that it reads from the disk, the emulator keeps the backslashes of Windows, and finds nothing there. */
    override async realpath(path: string) {
      return (await super.realpath(path)).replaceAll(sep, '/')
    }

    /** As `realpath`. */
    override async readlink(path: string) {
      return (await super.readlink(path)).replaceAll(sep, '/')
    }

    /**
     * Several of the emulator's commands follow every link on their way down, and would never come back. One that leads
     * back to a folder above it passes for an empty one: at a failure some of them would leave out all the rest.
     */
    override async readdirWithFileTypes(path: string) {
      return (await leadsBack(workspaceDir, path)) ? [] : super.readdirWithFileTypes(path)
    }

    /** The emulator would read, and `sed -i` write, a mark in place of each letter that isn't UTF-8. */
    async #readText(path: string, options?: Parameters<IFileSystem['readFile']>[1]): Promise<string> {
      if (!isText(options)) return super.readFile(path, options)
      return textOfBytes(Buffer.from(await super.readFileBuffer(path))).text
    }

    /** The emulator would empty the file first, and leave it so when the disk is full. */
    async #replace(path: string, content: string | Uint8Array, options?: WriteOptions) {
      const file = await realpath(join(workspaceDir, path)).catch(() => undefined)
      if (!file || !pathInside(workspaceDir, file) || !(await stat(file)).isFile()) {
        return super.writeFile(path, content, options)
      }
      const asBefore =
        typeof content === 'string' && isText(options) ? textOfBytes(await readFile(file)).bytesOf(content) : undefined
      const bytes = asBefore ?? (typeof content === 'string' ? Buffer.from(content, encodingIn(options)) : content)
      await replaceContent(file, bytes, { keepShared: false, unfinishedNotes }).catch((error) => {
        throw new Error(extractMessage(error).replaceAll(workspaceDir, SANDBOX_WORKDIR), { cause: error })
      })
    }

    /** A table of an older program would hold two encodings, of which no program reads both. */
    async #append(path: string, content: string | Uint8Array, options?: WriteOptions) {
      const bytes = typeof content === 'string' ? Buffer.from(content, encodingIn(options)) : content
      const isOther = !isAscii(bytes) && isUtf8(bytes)
      const before = isOther ? glanceAt({ root: workspaceDir, path: path.slice(1) }, BEGINNING) : undefined
      const alike = before && olderText(Buffer.from(before.start))?.bytesOf(Buffer.from(bytes).toString())
      await super.appendFile(path, alike ?? bytes)
    }

    #ifFile<Rest extends unknown[], Result>(work: (path: string, ...rest: Rest) => Promise<Result>, memoryTaken = 0) {
      return async (path: string, ...rest: Rest) => {
        const found = await this.stat(path).catch(() => undefined)
        assertNameFitsSystem(path)
        if (found && !found.isFile && !found.isDirectory) throw notRegular(path)
        if (found && !fitsMemory(found.size, memoryTaken)) {
          const reason = `${path.slice(1)} is too large for the memory that is free. Use the tools read, grep and edit on it.`
          tooLarge.add(reason)
          throw new Error(reason)
        }
        return work.call(this, path, ...rest)
      }
    }
  }
  class Files extends MountableFs {
    /** A name that ends in a slash means a folder. Without one the emulator would write each file over the one before. */
    override resolvePath(base: string, path: string): string {
      const resolved = super.resolvePath(base, path)
      return path.endsWith('/') && resolved !== '/' ? `${resolved}/` : resolved
    }

    override async mv(from: string, to: string) {
      await this.#assertTarget(from, to)
      // All else is memory: whoever moved a file there would have deleted it.
      if (isBelow(from, [SANDBOX_WORKDIR])) assertBelow(to, [SANDBOX_WORKDIR])
      await super.mv(from, to)
    }

    override async cp(...[from, to, options]: Parameters<IFileSystem['cp']>) {
      await this.#assertTarget(from, to)
      assertBelow(to, WRITABLE)
      // Of a link alone, what it leads to is copied.
      await super.cp(options?.recursive ? from : await this.realpath(from), to, options)
    }

    override async mkdir(...[path, options]: Parameters<IFileSystem['mkdir']>) {
      assertBelow(path, WRITABLE)
      await super.mkdir(path, options)
    }

    override async writeFile(...[path, ...rest]: Parameters<IFileSystem['writeFile']>) {
      assertBelow(path, WRITABLE)
      await super.writeFile(path, ...rest)
    }

    override async appendFile(...[path, ...rest]: Parameters<IFileSystem['appendFile']>) {
      assertBelow(path, WRITABLE)
      await super.appendFile(path, ...rest)
    }

    /** On the disk, the folder has another name. */
    override async symlink(target: string, path: string) {
      const isHere = target.startsWith('/') && [target, path].every((one) => isBelow(one, [SANDBOX_WORKDIR]))
      await super.symlink(isHere ? posix.relative(posix.dirname(path), target) : target, path)
    }

    async #assertTarget(from: string, to: string) {
      if (to.endsWith('/') && !(await this.stat(from)).isDirectory) throw new Error(`there is no folder ${to}`)
    }
  }
  const files = new Files({
    mounts: [
      {
        mountPoint: SANDBOX_WORKDIR,
        // Links are allowed so that those within the folder work; the emulator refuses the ones that lead out of it.
        filesystem: new WorkspaceFs({ root: workspaceDir, allowSymlinks: true, maxFileReadSize: LARGEST_FILE }),
      },
      {
        mountPoint: SANDBOX_SKILLS_DIR,
        filesystem: new InMemoryFs(
          Object.fromEntries(skills.map(({ relativePath, content }) => [`/${relativePath}`, content])),
        ),
      },
    ],
  })
  let outputs = 0

  return async function answer(call: SandboxCall, stopped: AbortSignal): Promise<unknown> {
    const guarded = <Result>(action: string, path: string, work: () => Promise<Result>) =>
      reportingHostDenials(action, path, workspaceDir, work)
    switch (call.to) {
      case 'exists':
        return files.exists(call.path)
      case 'isFolder':
        return (await files.stat(call.path)).isDirectory
      case 'list':
        return files.readdir(call.path)
      case 'read':
        return guarded('read', call.path, () => files.readFileBuffer(call.path))
      case 'assertReadable':
        if (!(await files.exists(call.path))) throw new Error(`File not found: ${call.path}`)
        return undefined
      case 'makeFolder':
        return guarded('create a directory at', call.path, () => files.mkdir(call.path, { recursive: true }))
      case 'write':
        return guarded(call.action, call.path, async () => {
          if (call.action === 'write') await files.mkdir(posix.dirname(call.path), { recursive: true })
          // New text is written as UTF-8, also where an old table was.
          await files.writeFile(call.path, typeof call.bytes === 'string' ? Buffer.from(call.bytes) : call.bytes)
        })
      case 'run':
        return run(call, stopped)
      case 'find':
        return findInMemory(files, call)
    }
  }

  async function run(
    { command, timeout }: Extract<SandboxCall, { to: 'run' }>,
    stopped: AbortSignal,
  ): Promise<CommandResult> {
    const late = AbortSignal.timeout(timeout * 1000)
    const lacks = new AbortController()
    const signal = AbortSignal.any([stopped, late, lacks.signal])
    tooLarge.clear()
    for (const folder of ['/tmp', HOME]) await files.mkdir(folder, { recursive: true })
    // One for each command: several may run at once, and what one of them lacks ends no other.
    const shell = new Bash({
      fs: files,
      cwd: SANDBOX_WORKDIR,
      env: { HOME, PWD: SANDBOX_WORKDIR, TZ: Intl.DateTimeFormat().resolvedOptions().timeZone },
      defenseInDepth: false,
      executionLimits: { maxCommandCount: MOST_COMMANDS },
    })
    teachDialect(emulator, shell, (reason) => lacks.abort(reason))
    const { stdout, stderr, exitCode } = await shell.exec(command, { signal })
    if (lacks.signal.aborted) {
      return { output: `${lacks.signal.reason}\n${ENDED}`, exitCode: 127, timedOut: false }
    }
    const errors = stderr.replace(NOT_THERE, 'command not found')
    return { output: await shorten([stdout + errors, ...tooLarge].join('\n')), exitCode, timedOut: late.aborted }
  }

  async function shorten(output: string): Promise<string> {
    if (output === endOfOutput(output)) return output
    const file = `/tmp/output-${(outputs += 1)}.txt`
    await files.mkdir('/tmp', { recursive: true })
    await files.writeFile(file, output)
    return shortened(output, `the whole output is in ${file}`)
  }
}

/** Whoever makes a backup elsewhere would believe that it is there. */
const WRITABLE = [SANDBOX_WORKDIR, '/tmp', HOME, '/dev']
const isBelow = (path: string, folders: string[]) =>
  folders.some((folder) => staysInside(posix.relative(folder, posix.resolve(path))))

function assertBelow(path: string, folders: string[]) {
  if (isBelow(path, folders)) return
  throw new Error(`${path} lies outside ${SANDBOX_WORKDIR}: nothing there is kept or reaches the user`)
}

type Encoded = BufferEncoding | { encoding?: BufferEncoding | null }
const encodingIn = (options?: Encoded) => (typeof options === 'string' ? options : options?.encoding) ?? 'utf8'
const isText = (options?: Encoded) => /^utf-?8$/i.test(encodingIn(options))

/** Whether a folder is, by way of links, one of those that its own path names before it. */
async function leadsBack(root: string, path: string): Promise<boolean> {
  const place = join(root, path)
  const real = await realpath(place).catch(() => place)
  if (real === place) return false
  for (let above = dirname(place); pathInside(dirname(root), above); above = dirname(above)) {
    if ((await realpath(above).catch(() => above)) === real) return true
  }
  return false
}

/** Outside the workspace there are only the skills and what commands have left. */
async function findInMemory(
  files: IFileSystem,
  { folder, pattern, limit }: Extract<SandboxCall, { to: 'find' }>,
): Promise<string[]> {
  const wanted = globToRegExp(pattern)
  const found: string[] = []
  const left = [folder]
  for (let next = left.pop(); next !== undefined && found.length < limit; next = left.pop()) {
    for (const name of await files.readdir(next)) {
      const path = posix.join(next, name)
      if (path === SANDBOX_WORKDIR) continue
      if (wanted.test(posix.relative(folder, path))) found.push(path)
      if ((await files.stat(path)).isDirectory) left.push(path)
    }
  }
  return found.slice(0, limit)
}
