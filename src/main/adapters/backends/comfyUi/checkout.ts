/**
 * ComfyUI's folder as a git checkout. A folder holds more than the code: custom nodes, workflows that the user saved,
 * pictures. So an update happens in place, and where only a fresh clone helps, the old folder stays until there is one.
 *
 * What may surprise: git looks for a repository in the folders above as well. Nothing that changes files ever runs before
 * the folder has proved to be a repository of its own.
 */
import { existsSync, readlinkSync } from 'node:fs'
import { lstat, readdir, readFile, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { JUST_UNPACKED, withPatience } from '../../../../common/lib/patience.ts'
import { succeeds } from '../../../../common/lib/succeeds.ts'
import { canWrite } from '../../../kernel/resources/resourcesRoot.ts'
import type { Log } from '../../../observability/log.ts'
import type { GitService } from '../gitService.ts'
import { move } from '../installRelease.ts'
import { extraModelPaths, MODEL_PATHS_FILE } from './modelFolders.ts'
import { renewFiles } from './renewFiles.ts'
import { linksAt, removeFilesBelow, restoreLinks } from './usersFiles.ts'

interface CheckoutOptions {
  folder: string
  remoteUrl: string
  git: Pick<GitService, 'run'>
  log: Log
  removeFolder(folder: string): Promise<void>
  signal?: AbortSignal
}

const SOURCE = 'comfyui-backend'
/** What the user and the custom nodes have in a folder that is replaced. Packages that nodes have added stand in no list. */
const KEPT = ['user', 'input', 'output', 'models', MODEL_PATHS_FILE, 'custom_nodes', '.venv']
/** What outlasts ComfyUI, beside what people have made in its page. */
const USERS_FILES = ['models', 'input', 'output']
/** Where the page keeps that, below the folder of each of its users. */
const MADE_IN_PAGE = ['workflows', 'subgraphs', 'comfy.templates.json']

/** They stand in place of the checkout's: the packages are installed by them. */
const OURS = ['pyproject.toml', 'uv.lock']
/** Older versions get a shim there. */
const PATCHED = join('comfy', 'model_management.py')

export type ComfyCheckout = ReturnType<typeof createCheckout>

export function createCheckout({ folder, remoteUrl, git, log, removeFolder, signal }: CheckoutOptions) {
  const place = placeOf(folder)
  const previous = `${place}.previous`
  const unfinished = `${place}.unfinished`
  const gitRun = (...args: string[]) => git.run(['-C', folder, ...args], folder, signal)
  /** Whoever stops an update waits for it: cut off, git leaves half of each version and a lock on its own files. */
  const gitWrite = (...args: string[]) => git.run(['-C', folder, ...args], folder)

  async function isOwnGitRepo(): Promise<boolean> {
    // Where it lies within its repository: comparing paths would fail behind a link, which git follows.
    return (await gitRun('rev-parse', '--show-prefix').catch(() => 'nowhere')).trim() === ''
  }

  async function checkoutMatchesRevision(ref: string): Promise<boolean> {
    try {
      const [wanted, head] = [await gitRun('rev-parse', `${ref}^{commit}`), await gitRun('rev-parse', 'HEAD')]
      return wanted.trim().toLowerCase() === head.trim().toLowerCase()
    } catch {
      return false
    }
  }

  /** False when only a fresh clone can help. A version that the repository doesn't have fails at once. */
  async function updateExistingCheckout(ref: string): Promise<boolean> {
    let wanted = ref
    try {
      await gitRun('fetch', '--force', '--tags', remoteUrl)
      // A branch of that name here is as old as the clone. Single commits can't be fetched everywhere.
      const fetched = await succeeds(gitRun('fetch', '--force', remoteUrl, ref))
      if (fetched) wanted = (await gitRun('rev-parse', 'FETCH_HEAD^{commit}')).trim()
    } catch (error) {
      log.warn(`in-place ComfyUI update to ${ref} failed: ${error}`, SOURCE)
      return false
    }
    if (!(await succeeds(gitRun('rev-parse', '--verify', `${wanted}^{commit}`)))) {
      throw new Error(`ComfyUI has no version "${ref}"`)
    }
    try {
      await gitWrite('checkout', '--force', wanted)
      return await checkoutMatchesRevision(wanted)
    } catch (error) {
      log.warn(`in-place ComfyUI update to ${ref} failed: ${error}`, SOURCE)
      return false
    }
  }

  /** For work that has git write files. */
  async function keepingLinks<Result>(work: () => Promise<Result>): Promise<Result> {
    const links = await linksAt(KEPT.map((name) => join(folder, name)))
    try {
      return await work()
    } finally {
      await restoreLinks(links, removeFolder)
    }
  }

  /** False when only a fresh clone can help. */
  async function renewInPlace(ref: string): Promise<boolean> {
    return ((await checkoutMatchesRevision(ref)) || (await updateExistingCheckout(ref))) && (await renew())
  }

  /** Whoever installs what is installed already has lost files, or damaged ones. */
  async function renew(): Promise<boolean> {
    try {
      await renewFiles(git, folder, OURS)
      return true
    } catch (error) {
      log.warn(`ComfyUI's files could not be written anew: ${error}`, SOURCE)
      return false
    }
  }

  async function clone(ref: string, target: string) {
    await git.run(['clone', remoteUrl, target], undefined, signal)
    await git.run(['-C', target, 'checkout', ref], target)
  }

  /** Until the new folder is complete, nothing happens to the old one. If the rest fails, it is there again, as it was. */
  async function replaceFolder(ref: string) {
    await removeFolder(unfinished)
    try {
      await clone(ref, unfinished)
    } catch (error) {
      await removeFolder(unfinished)
      throw error
    }
    await move(place, previous)
    await move(unfinished, place)
    const moved: [from: string, to: string][] = []
    try {
      await takeOver(moved)
    } catch (error) {
      for (const [from, to] of moved.toReversed()) await move(to, from)
      await removeFolder(place)
      await move(previous, place)
      throw error
    }
  }

  /** Moves what isn't ComfyUI's own into the new folder. */
  async function takeOver(moved: [from: string, to: string][] = []) {
    for (const name of KEPT) await merge(join(previous, name), join(folder, name), moved)
    await removeFolder(previous).catch((error) => log.warn(`${previous} could not be removed: ${error}`, SOURCE))
  }

  /** An earlier replacement that was cut off. People may have put models into the new folder since, so it always stays. */
  async function finishInterrupted() {
    if (existsSync(folder)) await takeOver()
    else await move(previous, place)
  }

  return {
    gitRun,
    isOwnGitRepo,

    /** Brings the folder to the revision, whatever state it is in. */
    async ensure(ref: string): Promise<void> {
      assertSafeRevision(ref)
      if (existsSync(previous)) await finishInterrupted()
      if (!existsSync(folder)) return clone(ref, folder)
      if (await isOwnGitRepo()) {
        if (await keepingLinks(() => renewInPlace(ref))) return undefined
        log.warn('In-place ComfyUI update failed; falling back to a fresh clone', SOURCE)
      } else log.warn(`${folder} is no checkout of its own and is replaced by a fresh clone`, SOURCE)
      return replaceFolder(ref)
    },

    /** Gives the way back to what is there now, for an update whose packages don't come. */
    async remember(): Promise<() => Promise<void>> {
      // Without the signal, which may be what ends the update.
      const head = () => gitWrite('rev-parse', 'HEAD')
      const commit = (await isOwnGitRepo()) && (await head().catch(() => '')).trim()
      const changed = await Promise.all(
        [...OURS, PATCHED].map(async (name) => ({
          path: join(folder, name),
          content: await readFile(join(folder, name)).catch(() => ''),
        })),
      )
      return async () => {
        if (!commit) return
        if ((await head()).trim() !== commit) await keepingLinks(() => gitWrite('checkout', '--force', commit))
        for (const { path, content } of changed) if (content) await writeFile(path, content)
      }
    },

    /** Leaves the user's models, list of model folders, pictures and workflows where the next installation finds them. */
    async remove(): Promise<void> {
      if (existsSync(previous)) await finishInterrupted()
      if (!existsSync(folder)) return
      const listed = (await isOwnGitRepo()) ? await gitRun('ls-files', '-z', ...USERS_FILES).catch(() => '') : ''
      const shipped = new Set(listed.split('\0').map((path) => join(folder, path)))
      for (const name of USERS_FILES)
        await removeFilesBelow(join(folder, name), (file) => !shipped.has(file), removeFolder)
      const isMadeInPage = (file: string) => MADE_IN_PAGE.includes(relative(join(folder, 'user'), file).split(sep)[1]!)
      await removeFilesBelow(join(folder, 'user'), isMadeInPage, removeFolder)
      const modelPaths = await readFile(join(folder, MODEL_PATHS_FILE), 'utf8').catch(() => '')
      const isOnlyOurs = extraModelPaths(modelPaths) === extraModelPaths()
      const kept = [...USERS_FILES, 'user', ...(isOnlyOurs ? [] : [MODEL_PATHS_FILE])]
      for (const name of await readdir(folder)) if (!kept.includes(name)) await removeFolder(join(folder, name))
      await rmdir(folder).catch(() => log.info(`${folder} keeps what the user has put there`, SOURCE))
    },
  }
}

/** Where a folder really lies: beside a link to another disk is no place from which anything could be moved there. */
function placeOf(folder: string): string {
  try {
    const place = resolve(dirname(folder), readlinkSync(folder))
    return canWrite(dirname(place)) ? place : folder
  } catch {
    return folder
  }
}

/** Files that both have are ComfyUI's own: the new ones stay. A link moves as it is, and may lead to nothing just now. */
async function merge(from: string, to: string, moved: [string, string][]): Promise<void> {
  const entry = await lstat(from).catch(() => undefined)
  if (!entry) return
  if (entry.isSymbolicLink()) await withPatience(() => rm(to, { recursive: true, force: true }), JUST_UNPACKED)
  if (!existsSync(to)) {
    await move(from, to)
    moved.push([from, to])
  } else if (entry.isDirectory() && (await stat(to)).isDirectory()) {
    for (const name of await readdir(from)) await merge(join(from, name), join(to, name), moved)
  }
}

/** It comes from the user or from a downloaded list, and git would take one like this for an option. */
function assertSafeRevision(ref: string): void {
  if (!/^[\w./-]+$/.test(ref.trim()) || ref.trim().startsWith('-') || ref.includes('..')) {
    throw new Error(`"${ref}" can't be a version of ComfyUI`)
  }
}
