/**
 * The workspace of an agent that may touch nothing but its folder. Commands run in an emulated shell: text and file
 * utilities, no interpreter, no network, no process. The folder is the only real thing in its file system; everything
 * else there is memory, and gone with the session.
 */
import { posix } from 'node:path'
import type { IFileSystem } from 'just-bash'
import type { ShellEmulator } from '../runtime/loadRuntime.ts'
import type { AgentSkill } from '../tools/skills.ts'
import type { CommandOptions, Workspace } from './fileTools.ts'
import { globToRegExp } from './globs.ts'
import type { HeavyWork } from './heavyWork.ts'
import { assertWritableFile, reportingHostDenials, staysInside } from './refusals.ts'

export const SANDBOX_WORKDIR = '/workspace'
export const SANDBOX_SKILLS_DIR = '/skills'

export interface SandboxOptions {
  /** Its links are resolved. */
  workspaceDir: string
  skills: AgentSkill[]
  writableFiles?: string[]
}

const HOME = '/home/agent'
/** Bytes; pictures and recordings are larger than the emulator's own limit. */
const LARGEST_FILE = 512 * 1024 * 1024
/** A command that does more is a loop without an end, and holds up the application. */
const MOST_COMMANDS = 20_000
/** What the runtime passes on of a command's output; the rest is kept in a file that the agent can read. */
const SHOWN_LINES = 1500
const SHOWN_BYTES = 40_000

export function createSandbox(
  { MountableFs, ReadWriteFs, InMemoryFs, Bash }: ShellEmulator,
  { workspaceDir, skills, writableFiles }: SandboxOptions,
  heavy: HeavyWork,
): Workspace {
  const files = new MountableFs({
    mounts: [
      {
        mountPoint: SANDBOX_WORKDIR,
        // Links are allowed so that those within the folder work; the emulator refuses the ones that lead out of it.
        filesystem: new ReadWriteFs({ root: workspaceDir, allowSymlinks: true, maxFileReadSize: LARGEST_FILE }),
      },
      {
        mountPoint: SANDBOX_SKILLS_DIR,
        filesystem: new InMemoryFs(
          Object.fromEntries(skills.map(({ relativePath, content }) => [`/${relativePath}`, content])),
        ),
      },
    ],
  })
  const shell = new Bash({
    fs: files,
    cwd: SANDBOX_WORKDIR,
    env: { HOME, PWD: SANDBOX_WORKDIR },
    defenseInDepth: false,
    executionLimits: { maxCommandCount: MOST_COMMANDS },
  })
  let outputs = 0

  /** Fails for a place outside the folder: what is written there would never reach the user. */
  function inWorkspace(path: string, action: string): { path: string; relativePath: string } {
    const inside = toSandboxPath(path)
    const relativePath = posix.relative(SANDBOX_WORKDIR, posix.resolve(SANDBOX_WORKDIR, inside))
    if (staysInside(relativePath)) return { path: inside, relativePath }
    throw new Error(
      `Refusing to ${action} outside the workspace: ${inside}. Everything must stay under ${SANDBOX_WORKDIR}, which is the workspace folder.`,
    )
  }

  async function assertReadable(path: string) {
    const inside = toSandboxPath(path)
    if (!(await files.exists(inside))) throw new Error(`File not found: ${inside}`)
  }

  async function runCommand(command: string, cwd: string, { onData, signal, timeout }: CommandOptions) {
    const limit = timeout ? AbortSignal.timeout(timeout * 1000) : undefined
    const stopped = AbortSignal.any([signal, limit].filter((one) => one !== undefined))
    const { stdout, stderr, exitCode } = await shell.exec(command, { cwd: toSandboxPath(cwd), signal: stopped })
    if (signal?.aborted) throw new Error('aborted')
    if (limit?.aborted) throw new Error(`timeout:${timeout}`)
    const output = await shorten(stdout + stderr)
    if (output) onData(Buffer.from(output))
    return { exitCode }
  }

  /** The runtime would put the whole of it into a file outside the sandbox. */
  async function shorten(output: string): Promise<string> {
    const lines = output.split('\n')
    if (lines.length <= SHOWN_LINES && output.length <= SHOWN_BYTES) return output
    const file = `/tmp/output-${(outputs += 1)}.txt`
    await files.mkdir('/tmp', { recursive: true })
    await files.writeFile(file, output)
    const end = lines.slice(-SHOWN_LINES).join('\n').slice(-SHOWN_BYTES)
    return `[The beginning is left out; the whole output is in ${file}]\n${end}`
  }

  return {
    cwd: SANDBOX_WORKDIR,
    exists: (path) => files.exists(toSandboxPath(path)),
    isFolder: async (path) => (await files.stat(toSandboxPath(path))).isDirectory,
    list: (path) => files.readdir(toSandboxPath(path)),
    read: (path) => {
      const inside = toSandboxPath(path)
      return reportingHostDenials('read', inside, workspaceDir, async () =>
        Buffer.from(await files.readFileBuffer(inside)),
      )
    },
    assertReadable,
    async assertEditable(path) {
      const { relativePath } = inWorkspace(path, 'edit')
      assertWritableFile(relativePath, writableFiles, 'edit')
      await assertReadable(path)
    },
    async write(path, bytes, action) {
      const target = inWorkspace(path, action)
      assertWritableFile(target.relativePath, writableFiles, action)
      await reportingHostDenials(action, target.path, workspaceDir, async () => {
        if (action === 'write') await files.mkdir(posix.dirname(target.path), { recursive: true })
        await files.writeFile(target.path, bytes)
      })
    },
    async makeFolder(path) {
      const target = inWorkspace(path, 'create a directory')
      await reportingHostDenials('create a directory at', target.path, workspaceDir, () =>
        files.mkdir(target.path, { recursive: true }),
      )
    },
    runCommand,
    async find(pattern, folder, options) {
      const inside = toSandboxPath(folder)
      const relativePath = posix.relative(SANDBOX_WORKDIR, inside)
      if (!staysInside(relativePath)) return findInMemory(files, inside, pattern, options.limit)
      const search = { root: workspaceDir, path: relativePath, pattern, ...options }
      const found = await heavy.run('findFiles', search)
      return found.map((path) => posix.join(SANDBOX_WORKDIR, path))
    },
    placeOf: (path = SANDBOX_WORKDIR) => ({
      root: workspaceDir,
      path: inWorkspace(posix.resolve(SANDBOX_WORKDIR, toSandboxPath(path)), 'search').relativePath,
    }),
  }
}

/** The runtime resolves paths by the rules of this computer: on Windows they come back with a drive. */
export function toSandboxPath(path: string): string {
  return path.replace(/^[a-z]:/i, '').replaceAll('\\', '/')
}

/** Outside the workspace there are only the skills and what commands have left. */
async function findInMemory(files: IFileSystem, folder: string, pattern: string, limit: number): Promise<string[]> {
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
