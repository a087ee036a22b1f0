/**
 * The machine settings: one live record that everybody holds and nobody replaces. Several files make it up, each laid
 * over the one before. Another process may have written the file since, so a save changes only the fields that changed
 * here; a file that can't be used is kept aside before it is written over.
 */
import { existsSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { failure, told, type CodedText } from '../../../common/lib/codedTexts.ts'
import { isEphemeralSession } from '../../../common/lib/sharedUse/options.ts'
import type { CreateAppErrorInput } from '../../../common/types/errors.ts'
import type { IpcMutationResult } from '../../../common/types/rows.ts'
import { LocalSettingsSchema, type LocalSettings } from '../../../common/types/settings.ts'
import type { Log } from '../../observability/log.ts'
import { isPackaged } from '../build/buildInfo.ts'
import { appDataFolder } from '../files/appDataFolder.ts'
import { keepUnusableFile, setUnusableFileAside } from '../files/atomicFile.ts'
import { whyNotWritten } from '../files/whyNotWritten.ts'
import { externalResourcesDir, packagedResourcesRoot, writableConfigRoot } from '../resources/resourcesRoot.ts'
import { ipcFail } from '../wire/ipc.ts'
import { readSettingsFile, writeLocalSettingsFile } from './settingsFile.ts'

/** A machine-wide Shared Use policy, which rules some fields of the live record but never gets into a user's file. */
export interface SharedUseInForce {
  applyEffectiveDemoConfig(): void
  toUserSettingsFile(settings: LocalSettings): LocalSettings
}

interface MachineSettingsDeps {
  log: Pick<Log, 'info' | 'error'>
  tellUser(failure: CreateAppErrorInput): void
  /** Asked at each use, as it is built over this record. */
  sharedUse?(): SharedUseInForce | undefined
  files?: SettingsFiles
}

export interface SettingsFiles {
  /** In the order in which they are laid over each other. */
  layers: { path: string; announced: string; failed: string }[]
  writable: string
  /**
   * Somewhere else, a second copy of a Shared Use station's settings, which lies under the writable file: whatever
   * happens to that one, the station stays locked and its passcode leads out. Other computers have none.
   */
  stationCopy?: string
  /** The developers' defaults, whose yes to the partner's SSD no later file takes back. */
  developmentDefaults?: string
}

const SOURCE = 'host-backend'

export class MachineSettings {
  /** The live record: the defaults until the files are loaded. */
  readonly settings: LocalSettings = LocalSettingsSchema.parse({})
  /**
   * A machine's policy may turn Shared Use on before anybody has set the computer up. Whoever does so now is no visitor: all
   * settings are open to them, and last.
   */
  isSettingUp = false
  readonly #options: MachineSettingsDeps
  readonly #files: SettingsFiles
  /** The record as the file last had it from here. */
  #known: LocalSettings

  constructor(deps: MachineSettingsDeps) {
    this.#options = deps
    this.#files = deps.files ?? settingsFiles()
    this.#known = structuredClone(this.settings)
  }

  loadSettings(): LocalSettings {
    for (const layer of this.#files.layers) this.#loadLayer(layer)
    const { developmentDefaults } = this.#files
    if (developmentDefaults && readSettingsFile(developmentDefaults).values.TrevaneSSDdetected) {
      this.settings.TrevaneSSDdetected = true
    }
    this.#known = structuredClone(this.settings)
    this.#copyForStation(this.settings)
    this.#options.sharedUse?.()?.applyEffectiveDemoConfig()
    this.isSettingUp = this.settings.isDemoModeEnabled && !this.settings.productMode
    const { demoModePasscode: _, ...settings } = this.settings
    this.#options.log.info(`settings loaded: ${JSON.stringify({ settings })}`, SOURCE)
    return this.settings
  }

  /** With the page that set the computer up its set-up is over, too. */
  pageGone(): void {
    this.isSettingUp &&= !this.settings.productMode
  }

  /** Saves the live record. A failure is logged, and the change waits in memory for the next save. */
  persistLocalSettingsToDisk(): boolean {
    return this.#persist().success
  }

  /** Takes a change over when the whole record stays valid, and saves it. */
  update(changes: Partial<LocalSettings>): IpcMutationResult {
    const merged = LocalSettingsSchema.safeParse({ ...this.settings, ...changes })
    if (!merged.success) return { success: false, error: z.prettifyError(merged.error) }
    const data: Record<string, unknown> = merged.data
    const fields = Object.keys(changes).filter((field) => Object.hasOwn(LocalSettingsSchema.shape, field))
    Object.assign(this.settings, Object.fromEntries(fields.map((field) => [field, data[field]])))
    return this.#persist()
  }

  /** What a visitor has changed was never saved, and ends with the visit. `station` is what makes Shared Use. */
  forgetVisitor(station: Partial<LocalSettings>): void {
    const owners = { ...structuredClone(this.#known), ...station }
    for (const field of Object.keys(this.settings)) Reflect.deleteProperty(this.settings, field)
    Object.assign(this.settings, owners)
  }

  /** Writes a record to the user's own file; throws when it can't, and the file is as it was. */
  writeUserSettings(settings: LocalSettings) {
    const path = this.#files.writable
    const file = readSettingsFile(path)
    if (file.problem) setUnusableFileAside(path)
    const [now, known]: Record<string, unknown>[] = [settings, this.#known]
    const unchangedHere = Object.entries(file.values).filter(([field]) =>
      isDeepStrictEqual(now?.[field], known?.[field]),
    )
    const saved = { ...settings, ...Object.fromEntries(unchangedHere) }
    // The window confirms at each start what it has read.
    if (file.problem || !isDeepStrictEqual(saved, file.values)) writeLocalSettingsFile(path, saved)
    this.#known = structuredClone(settings)
    this.#copyForStation(saved)
  }

  /** Only after the file itself: a switch that couldn't be saved must not come back with the next start. */
  #copyForStation(saved: LocalSettings) {
    const { stationCopy } = this.#files
    if (!stationCopy) return
    try {
      if (saved.isDemoModeEnabled) writeLocalSettingsFile(stationCopy, saved)
      else rmSync(stationCopy, { force: true })
    } catch (error) {
      this.#options.log.error(`failed to update the second copy of the settings: ${error}`, SOURCE)
    }
  }

  #persist(): IpcMutationResult {
    if (isEphemeralSession(this.settings) && !this.isSettingUp) return { success: true }
    try {
      this.writeUserSettings(this.#options.sharedUse?.()?.toUserSettingsFile(this.settings) ?? this.settings)
      return { success: true }
    } catch (error) {
      this.#options.log.error(`failed to persist local settings: ${error}`, SOURCE)
      const folder = dirname(this.#files.writable)
      return ipcFail(failure('settings/not-saved', { folder, reason: whyNotWritten(error) }))
    }
  }

  #loadLayer({ path, announced, failed }: SettingsFiles['layers'][number]) {
    this.#options.log.info(`${announced} from ${path}`, SOURCE)
    const { values, rejected, problem } = readSettingsFile(path)
    Object.assign(this.settings, values)
    if (!problem) return
    this.#options.log.error(`${failed}: ${problem}`, SOURCE)
    this.#options.tellUser({
      code: 'settings/file-unusable',
      category: 'setup',
      severity: 'warning',
      ...unusableFileText(path, rejected, path === this.#files.writable ? this.#keep(path) : undefined),
      technicalMessage: problem,
    })
  }

  /** On a disk where nothing can be written the file itself is safe, too. */
  #keep(path: string): string | undefined {
    try {
      return keepUnusableFile(path)
    } catch {
      return undefined
    }
  }
}

/** The files of this run. A shared installation has the machine's defaults and, over them, the user's own file. */
function settingsFiles(): SettingsFiles {
  if (!isPackaged()) {
    const defaults = join(externalResourcesDir(), 'settings-dev.json')
    const writable = join(appDataFolder(), 'zembrix-local-settings.json')
    return {
      layers: [
        { path: defaults, announced: 'loading dev defaults', failed: 'failed to load dev defaults' },
        { path: writable, announced: 'loading dev user settings', failed: 'failed to load dev user settings' },
      ],
      writable,
      developmentDefaults: defaults,
    }
  }
  const shipped = join(packagedResourcesRoot(), 'settings.json')
  const writable = join(writableConfigRoot(), 'settings.json')
  const stationCopy = join(appDataFolder(), 'station-settings.json')
  const layers = [{ path: shipped, announced: 'loading packaged settings', failed: 'failed to load settings' }]
  if (writable !== shipped && existsSync(writable)) {
    layers.push({ path: writable, announced: 'loading per-user settings', failed: 'failed to load per-user settings' })
  }
  if (existsSync(stationCopy)) {
    layers.splice(writable === shipped ? 0 : 1, 0, {
      path: stationCopy,
      announced: 'loading the second copy of the settings',
      failed: 'failed to load the second copy',
    })
  }
  return { layers, writable, stationCopy }
}

function unusableFileText(path: string, rejected: string[], copy: string | undefined) {
  const reason: CodedText =
    rejected.length > 0
      ? { code: 'settings/unusable', values: { file: basename(path), names: rejected.join(', ') } }
      : { code: 'settings/unreadable', values: { path } }
  return copy ? told('settings/kept', { reason, copy: basename(copy) }) : told(reason.code, reason.values)
}
