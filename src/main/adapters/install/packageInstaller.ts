/**
 * Installs the system packages that a backend needs on Linux, with the user's consent and password. Where there is no apt,
 * the later steps tell what is missing.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { MessageBoxOptions } from '../../../common/types/rows.ts'
import { userTexts, type UserText } from '../../kernel/userTexts.ts'
import type { Log } from '../../observability/log.ts'
import {
  getMissingPackages,
  hasAptGet,
  hasPkexec,
  parseAptMissingPackages,
  resolvePackageList,
  runPkexecInstall,
  waitForTerminalInstall,
} from './linuxPackages.ts'

/** What this does to the system; tests replace it. */
export interface LinuxPackages {
  hasAptGet: typeof hasAptGet
  hasPkexec: typeof hasPkexec
  getMissingPackages: typeof getMissingPackages
  resolvePackageList: typeof resolvePackageList
  runPkexecInstall: typeof runPkexecInstall
  waitForTerminalInstall: typeof waitForTerminalInstall
}

export const realPackages: LinuxPackages = {
  hasAptGet,
  hasPkexec,
  getMissingPackages,
  resolvePackageList,
  runPkexecInstall,
  waitForTerminalInstall,
}

interface PackageInstallerOptions {
  /** Whose packages they are, as the user knows it. */
  product: string
  source: string
  log: Log
  platform?: NodeJS.Platform
  /** Answers the position of the button that was chosen. */
  ask(question: MessageBoxOptions): Promise<number>
  packages?: LinuxPackages
  pause?(ms: number): Promise<unknown>
}

interface ConsentTexts {
  title: UserText
  message: UserText
  /** Behind what is the same for all packages. */
  more?: UserText[]
}

const APT_SETTLES_MS = 3000
const CHECKS = 5

export function createPackageInstaller({
  product,
  source,
  log,
  platform = process.platform,
  ask,
  packages = realPackages,
  pause = delay,
}: PackageInstallerOptions) {
  async function consent(texts: ConsentTexts, missing: string[]): Promise<boolean> {
    const say = await userTexts()
    const [title, message] = [say(texts.title, { product }), say(texts.message, { product })]
    const closing = ['packagesConsent' as const, ...(texts.more ?? [])].map((key) => say(key)).join(' ')
    const detail = [say('packagesMissing'), ...missing.map((name) => `- ${name}`), '', closing].join('\n')
    const buttons = [say('installNow'), say('cancelSetup')]
    return (await ask({ type: 'warning', title, message, detail, buttons, defaultId: 0 })) === 0
  }

  /** Tells whether an installer ran to its end. */
  async function install(missing: string[], preInstall: (sudo: string) => string): Promise<boolean> {
    if (await packages.hasPkexec()) {
      const { success, output } = await packages.runPkexecInstall(missing, preInstall(''))
      const unknown = parseAptMissingPackages(output)
      if (!success) log.warn(`Installing ${missing.join(', ')} failed: ${unknown.join(', ') || output}`, source)
      return success
    }
    log.info('pkexec unavailable, falling back to terminal installer', source)
    if (!(await packages.waitForTerminalInstall(missing, preInstall('sudo ')))) {
      throw new Error(`Could not open installer automatically. Please install: ${missing.join(', ')}`)
    }
    await pause(APT_SETTLES_MS)
    return true
  }

  /** Fails when the user refuses, or the packages are still missing afterwards. */
  async function ensure(wanted: () => Promise<string[]>, refusal: string): Promise<void> {
    if (platform !== 'linux') return
    if (!(await packages.hasAptGet())) return log.warn(`No apt-get: ${product} goes without its Linux packages`, source)
    const names = await wanted()
    let missing = await packages.getMissingPackages(names)
    if (missing.length === 0) return
    if (!(await consent({ title: 'packagesTitle', message: 'packagesNeeded' }, missing))) throw new Error(refusal)
    log.info(`Installing Ubuntu dependencies for ${product}`, source)
    await install(missing, (sudo) => `${sudo}apt-get update`)
    for (let check = 1; ; check += 1) {
      missing = await packages.getMissingPackages(names)
      if (missing.length === 0) return
      if (check === CHECKS) throw new Error(`Dependencies still missing after installer: ${missing.join(', ')}`)
      await pause(1000)
    }
  }

  return { consent, install, ensure }
}
