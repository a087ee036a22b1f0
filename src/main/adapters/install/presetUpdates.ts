/**
 * Fetches newer presets than the application came with: those of the branch that is named after its version. They are read
 * as a whole before any folder changes, and whatever breaks off afterwards puts the folders back. The user's own presets lie
 * elsewhere and are never touched.
 */
import { existsSync } from 'node:fs'
import { cp, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { withoutByteOrderMark } from '../../../common/lib/byteOrderMark.ts'
import { withPatience } from '../../../common/lib/patience.ts'
import { validatePreset } from '../../../common/lib/presets/validatePreset.ts'
import type { UpdatePresetsFromDravixResult } from '../../../common/types/preset.ts'
import type { Log } from '../../observability/log.ts'
import { runCommand } from './processes/osProcessHelper.ts'

export interface PresetUpdateOptions {
  /** Runs git in a folder and gives its output. */
  git(args: string[], folder: string): Promise<string>
  /** Where a repository named "owner/name" lies. */
  repositoryUrl(repository: string): string
  /** The branch. */
  version: string
  checkoutFolder: string
  /** A development build keeps the presets of partners. */
  isPackaged: boolean
  hasPartnerApplication?(): Promise<boolean>
  log: Log
}

interface Replacement {
  target: string
  fresh: string
}

const SOURCE = 'updateDravixPresets'
const PARTNER_PRESETS = 'Oskir'

export function createPresetUpdates(options: PresetUpdateOptions) {
  const { git, repositoryUrl, version, checkoutFolder, isPackaged, log } = options
  const hasPartnerApplication = options.hasPartnerApplication ?? isBrisoraInstalled
  const info = (message: string) => log.info(message, SOURCE, true)
  let running: Promise<UpdatePresetsFromDravixResult> | undefined

  async function update(repository: string, mode: string, variant: string, base: string, own: string) {
    if (repository === '') return { result: 'noUpdate' } as const
    const folders = { base: join('modes', 'base', variant), own: join('modes', mode, variant) }
    try {
      const patterns = [`modes/base/${variant}/*`, `modes/${mode}/${variant}/*`, `modes/${mode}/mode.json`]
      if (!(await fetchPresets(repositoryUrl(repository), patterns))) return { result: 'noUpdate' } as const
      const replacements = [
        { target: base, fresh: join(checkoutFolder, folders.base) },
        { target: own, fresh: join(checkoutFolder, folders.own) },
      ].filter(({ fresh }) => existsSync(fresh))
      for (const { fresh } of replacements) await checkPresets(fresh)
      for (const { target } of replacements) await backUp(target)
      await replaceAll(replacements)
      await filterPartnerPresets(base)
      return { result: 'success', backupDir: backupOf(base) } as const
    } catch (error) {
      log.error(`updating dravix presets failed due to ${error}`, SOURCE, true)
      return { result: 'error' } as const
    }
  }

  /** False when the repository has no such branch. */
  async function fetchPresets(url: string, patterns: string[]): Promise<boolean> {
    info(`fetching dravix presets from ${url} and ref ${version}`)
    await mkdir(checkoutFolder, { recursive: true })
    const run = (...args: string[]) => git(args, checkoutFolder)
    const branch = `refs/heads/${version}`
    if (!(await run('ls-remote', '--heads', url, branch)).includes(branch)) {
      info(`Git ref '${version}' does not exist in remote repository. Skipping preset update.`)
      return false
    }
    // Also mends what an earlier run has left half made.
    await run('init', '--quiet')
    await run('config', 'core.sparseCheckout', 'true')
    await mkdir(join(checkoutFolder, '.git', 'info'), { recursive: true })
    await writeFile(join(checkoutFolder, '.git', 'info', 'sparse-checkout'), patterns.join('\n'))
    info(`using sparse checkout config with patterns:\n${patterns.join('\n')}`)
    await run('fetch', '--quiet', '--depth', '1', '--no-tags', url, branch)
    await run('checkout', '--quiet', '--force', '--detach', 'FETCH_HEAD')
    // What an earlier version had and this one hasn't.
    await run('clean', '--quiet', '--force', '-d')
    return true
  }

  /** One file that can't be used, and none of them is. */
  async function checkPresets(folder: string) {
    const names = (await readdir(folder)).filter((name) => name.endsWith('.json'))
    if (names.length === 0) throw new Error(`${folder} holds no presets`)
    for (const name of names) {
      const content: unknown = JSON.parse(withoutByteOrderMark(await readFile(join(folder, name), 'utf8')))
      if (name.startsWith('_')) continue
      const problems: string[] = []
      const note = (...message: unknown[]) => void problems.push(message.join(' '))
      if (!validatePreset(content, { error: note, warn() {} })) throw new Error(problems.join(' '))
    }
  }

  async function backUp(folder: string) {
    if (!existsSync(folder)) return
    await cp(folder, backupOf(folder), { recursive: true, force: true })
    info(`backed up current user presets at ${backupOf(folder)}`)
  }

  /** All or none: each old folder stays beside its new one until the last is in place. */
  async function replaceAll(replacements: Replacement[]) {
    const replaced: string[] = []
    try {
      for (const { target, fresh } of replacements) {
        await clear(comingOf(target))
        await cp(fresh, comingOf(target), { recursive: true })
      }
      for (const { target } of replacements) {
        if (existsSync(target)) await clear(formerOf(target))
        replaced.push(target)
        if (existsSync(target)) await withPatience(() => rename(target, formerOf(target)))
        await withPatience(() => rename(comingOf(target), target))
        info(`repopulated preset dir with dravix presets at ${target}`)
      }
    } catch (error) {
      await Promise.allSettled(replaced.map(putBack))
      throw error
    } finally {
      await Promise.allSettled(replacements.map(({ target }) => clear(comingOf(target))))
    }
    await Promise.allSettled(replacements.map(({ target }) => clear(formerOf(target))))
  }

  async function putBack(target: string) {
    if (!existsSync(formerOf(target))) return
    info(`restoring previous presets at ${target}`)
    await clear(target)
    await withPatience(() => rename(formerOf(target), target))
  }

  /** Removes the presets of a partner whose application isn't there to run them. */
  async function filterPartnerPresets(folder: string): Promise<void> {
    // The application ended between two steps of an update.
    if (!existsSync(folder)) await putBack(folder)
    if (!isPackaged || !existsSync(folder)) return
    const names = (await readdir(folder)).filter((name) => name.startsWith(PARTNER_PRESETS))
    if (names.length === 0) return
    if (await hasPartnerApplication()) return info('Oskir Brisora detected, keeping Oskir presets')
    for (const name of names) await rm(join(folder, name))
  }

  return {
    filterPartnerPresets,
    /** Whoever asks while an update runs gets its answer. */
    updateDravixPresets(...folders: Parameters<typeof update>): Promise<UpdatePresetsFromDravixResult> {
      running ??= update(...folders).finally(() => (running = undefined))
      return running
    },
  }
}

const backupOf = (folder: string) => `${folder}_bak`
const comingOf = (folder: string) => `${folder}_new`
const formerOf = (folder: string) => `${folder}_old`

function clear(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 3 })
}

async function isBrisoraInstalled(): Promise<boolean> {
  if (process.platform !== 'win32') return false
  const script = [
    "$ErrorActionPreference = 'Stop'",
    "$value = (Get-ItemProperty -Path 'HKLM:\\SOFTWARE\\Oskir\\KLV9').KLV9Installer",
    "if ($null -eq $value) { throw 'Value not found.' }",
    'Write-Output $value',
  ].join('; ')
  try {
    const { stdout } = await runCommand('powershell.exe', ['-NoProfile', '-Command', script], { timeoutMs: 10_000 })
    return stdout.trim() !== ''
  } catch {
    return false
  }
}
