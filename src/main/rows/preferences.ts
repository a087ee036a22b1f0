/** The user's preferences: one file, with a section for each store of the window. */
import type { preferencesRows } from '../../common/types/rows/preferences.ts'
import { demand, mutation, okWith } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { UserData } from '../persist/userData.ts'

export function buildPreferencesRegistry(deps: UserData['preferences']): InvokeHandlers<typeof preferencesRows> {
  return {
    'preferences:read': () => okWith(() => deps.readAllPreferences()),
    'preferences:migrate': (_context, section, payload) =>
      mutation(() => {
        demand(typeof section === 'string', 'preference section must be a string')
        return deps.migratePreferenceSection(section, payload)
      }),
    'preferences:write': (_context, section, value) =>
      mutation(() => {
        demand(typeof section === 'string', 'preference section must be a string')
        return deps.writePreferenceSection(section, value)
      }),
  }
}
