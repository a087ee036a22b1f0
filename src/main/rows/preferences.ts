/** The user's preferences: one file, with a section for each store of the window. */
import { isRecord } from '../../common/lib/isRecord.ts'
import type { preferencesRows } from '../../common/types/rows/preferences.ts'
import { demand, mutation, okWith } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { UserData } from '../persist/userData.ts'

interface PreferencesDeps extends Omit<UserData['preferences'], 'wipeDemo'> {
  /** Whether Shared Use locks the settings. */
  isLocked(): boolean
}

export function buildPreferencesRegistry(deps: PreferencesDeps): InvokeHandlers<typeof preferencesRows> {
  /** Visitors choose how a text is spoken. To what server it goes stays as the owner has left it. */
  async function withOwnersEndpoint(section: string, value: unknown): Promise<unknown> {
    if (section !== 'textToSpeech' || !deps.isLocked()) return value
    const stored = await deps.readPreferenceSection(section)
    return { ...(isRecord(value) && value), fallback: isRecord(stored) ? stored.fallback : undefined }
  }

  return {
    'preferences:read': () => okWith(() => deps.readAllPreferences()),
    'preferences:migrate': (_context, section, payload) =>
      mutation(async () => {
        demand(typeof section === 'string', 'preference section must be a string')
        return deps.migratePreferenceSection(section, await withOwnersEndpoint(section, payload))
      }),
    'preferences:write': (_context, section, value) =>
      mutation(async () => {
        demand(typeof section === 'string', 'preference section must be a string')
        return deps.writePreferenceSection(section, await withOwnersEndpoint(section, value))
      }),
  }
}
