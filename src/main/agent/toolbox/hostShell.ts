/**
 * The workspace of an agent that works on the real computer, for developers who trust it with one folder. What its file
 * tools write stays in that folder, and its commands begin there; what a command does is up to the user's own rights.
 */
import { randomUUID } from 'node:crypto'
import { constants, mkdirSync, rmSync } from 'node:fs'
import { access, lstat, mkdir, readdir, readFile, realpath, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, resolve, sep } from 'node:path'
import { succeeds } from '../../../common/lib/succeeds.ts'
import { isSamePath, pathInside } from '../../kernel/files/folderPaths.ts'
import { replaceContent } from '../../kernel/files/replaceContent.ts'
import { noteUnfinished } from '../../kernel/files/unfinished.ts'
import { assertNameFitsSystem } from '../../kernel/files/windowsNames.ts'
import type { AgentRuntime } from '../runtime/loadRuntime.ts'
import { createCommandOutput } from './commandOutput.ts'
import type { Workspace } from './fileTools.ts'
import type { HeavyWork } from './heavyWork.ts'
import { runHostCommand } from './hostCommand.ts'
import type { FilePlace } from './largeText.ts'
import { assertWritableFile, notRegular, reportingHostDenials } from './refusals.ts'

interface HostShellOptions {
  /** The real path, without symbolic links. */
  workspaceDir: string
  writableFiles?: string[]
  /** See unfinished.ts. */
  unfinishedNotes: string
}

/** Brings the shell for commands where the system has none; nothing where it has. */
export type FindShell = () => Promise<string | undefined>

export function createHostWorkspace(
  { getShellConfig }: AgentRuntime,
  { workspaceDir, writableFiles, unfinishedNotes }: HostShellOptions,
  heavy: HeavyWork,
  findShell: FindShell,
): Workspace {
  let outputFolder: { path: string; forget(): void } | undefined
  let outputs = 0

  function nextOutputFile(): string {
    outputFolder ??= makeOutputFolder(unfinishedNotes)
    return join(outputFolder.path, `output-${(outputs += 1)}.txt`)
  }

  function placeOf(path = workspaceDir): FilePlace {
    const place = resolve(workspaceDir, path)
    const below = isSamePath(workspaceDir, place) ? '' : pathInside(workspaceDir, place)
    return below === undefined ? { root: place, path: '' } : { root: workspaceDir, path: below.replaceAll(sep, '/') }
  }

  function assertInside(path: string, action: string): string {
    const { root, path: below } = placeOf(path)
    if (root !== workspaceDir) throw outside(path, action)
    return below
  }

  /** The folder may hold links that somebody else has put there. */
  async function assertLeadsInside(path: string, action: string): Promise<void> {
    let existing = resolve(path)
    while (!isSamePath(existing, workspaceDir) && !(await succeeds(lstat(existing)))) existing = dirname(existing)
    const target = isSamePath(existing, workspaceDir) ? workspaceDir : await realpath(existing).catch(() => undefined)
    const isInside = target === workspaceDir || (target && pathInside(workspaceDir, target) !== undefined)
    if (!isInside) throw outside(path, action)
  }

  /** Waiting for a pipe would hold one of the few threads for files, for good. */
  async function assertRegular(path: string): Promise<void> {
    const found = await stat(path).catch(() => undefined)
    if (found && !found.isFile() && !found.isDirectory()) throw notRegular(path)
  }

  const guarded = <Result>(action: string, path: string, work: () => Promise<Result>) =>
    reportingHostDenials(action, path, workspaceDir, work)

  return {
    cwd: workspaceDir,
    exists: (path) =>
      access(path).then(
        () => true,
        () => false,
      ),
    isFolder: async (path) => (await stat(path)).isDirectory(),
    list: (path) => readdir(path),
    read: (path) =>
      guarded('read', path, async () => {
        await assertRegular(path)
        return readFile(path)
      }),
    assertReadable: (path) => access(path, constants.R_OK),
    async assertEditable(path) {
      assertWritableFile(assertInside(path, 'edit'), writableFiles, 'edit')
      await assertLeadsInside(path, 'edit')
      await access(path, constants.R_OK | constants.W_OK)
    },
    async write(path, bytes, action) {
      const below = assertInside(path, action)
      assertNameFitsSystem(below)
      assertWritableFile(below, writableFiles, action)
      await assertLeadsInside(path, action)
      await guarded(action, path, async () => {
        if (action === 'write') await mkdir(dirname(path), { recursive: true })
        await assertRegular(path)
        await replaceContent(path, typeof bytes === 'string' ? Buffer.from(bytes) : bytes, {
          keepShared: true,
          unfinishedNotes,
        })
      })
    },
    async makeFolder(path) {
      assertNameFitsSystem(assertInside(path, 'create a directory'))
      await assertLeadsInside(path, 'create a directory')
      await guarded('create a directory at', path, () => mkdir(path, { recursive: true }))
    },
    wayAroundEdit: 'Look at parts of it with read or grep, and change it with a command such as sed.',
    // An installation or a build may take its time.
    commandLimit: 600,
    async runCommand(command, { onOutput, signal, timeout }) {
      const output = createCommandOutput(nextOutputFile, onOutput)
      try {
        const { shell, args } = getShellConfig(await findShell())
        const options = { cwd: workspaceDir, env: commandEnvironment(), onData: output.add, signal, timeout }
        const end = await runHostCommand(shell, [...args, command], options)
        return { output: output.end(), ...end }
      } catch (error) {
        output.end()
        throw error
      }
    },
    async find(pattern, folder, options) {
      const found = await heavy.run('findFiles', { root: folder, path: '', pattern, ...options })
      return found.map((path) => join(folder, path))
    },
    onDisk: placeOf,
    placeOf,
    dispose() {
      if (!outputFolder) return
      try {
        rmSync(outputFolder.path, { recursive: true, force: true })
        outputFolder.forget()
      } catch {
        // Somebody holds it, such as a virus scanner: the next start clears it away.
      }
    },
  }
}

function makeOutputFolder(unfinishedNotes: string) {
  const path = join(tmpdir(), `zembrix-output-${randomUUID()}`)
  const forget = noteUnfinished(unfinishedNotes, path)
  mkdirSync(path, { mode: 0o700 })
  return { path, forget }
}

function outside(path: string, action: string): Error {
  return new Error(
    `Refusing to ${action} outside the workspace folder: ${path}. All file operations must stay inside the workspace.`,
  )
}

/** The user's own, without what steers this application and the runtime. */
function commandEnvironment(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !/^(ZMBX|PI)_/.test(name)))
}
