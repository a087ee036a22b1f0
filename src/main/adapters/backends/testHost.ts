/** A host for tests of backend services: a folder that goes away with the test, and a record of what was published. */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import { LocalSettingsSchema } from '../../../common/types/settings.ts'
import { openVersionCatalog } from '../install/versionCatalog.ts'
import type { BackendHost } from './apiService.ts'

export interface TestHost extends BackendHost {
  published: ApiServiceInformation[]
  /** The log, one text a line. */
  lines: string[]
}

export async function createTestHost(overrides: Partial<BackendHost> = {}): Promise<TestHost> {
  const installRoot = temporaryFolder()
  const published: ApiServiceInformation[] = []
  const lines: string[] = []
  const note = (message: string) => void lines.push(message)
  return {
    installRoot,
    toolsDir: join(installRoot, 'tools'),
    settings: LocalSettingsSchema.parse({}),
    persistSettings() {},
    versions: openVersionCatalog({ info: note, warn: note, error: note }),
    isSharedInstall: () => false,
    modelFolder: () => undefined,
    betweenTurns: (change) => change(),
    leftoversGone: async () => {},
    mediaDir: () => join(installRoot, 'media'),
    windowOrigin: 'https://window.localhost',
    askUser: async () => 0,
    warnUser: note,
    publish: (information) => void published.push(information),
    log: { info: note, warn: note, error: note },
    ...overrides,
    published,
    lines,
  }
}

/** A killed process that nobody has collected yet still has an id, but it runs no more. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
  } catch {
    return false
  }
  if (process.platform === 'win32') return true
  const state = spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout.trim()
  return state !== '' && !state.startsWith('Z')
}
