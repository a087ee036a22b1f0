/*
 * Drives the preference rows over a preferences file, with a lock that the test turns on and off
 * between writes. Each step sends one name as both voice and server and reads the section back, so
 * the result shows which of the two got through. The steps share one file and depend on their
 * order: the guest's write is expected to keep the server that the owner wrote before.
 */
import { expect, test } from 'vitest'
import type { RequestContext } from '../../shell/types.ts'
import { testDeps } from '../persist/kit/testDeps.ts'
import { useTestUserData } from '../persist/kit/testUserData.ts'
import { createPreferencesFile } from '../persist/preferencesFile.ts'
import { buildPreferencesRegistry } from './preferences.ts'

useTestUserData()
const context = {} as RequestContext

test('a visitor of a locked station chooses the voice, and never the server that hears the texts', async () => {
  let isLocked = true
  const rows = buildPreferencesRegistry({ ...createPreferencesFile(testDeps()), isLocked: () => isLocked })
  const written = async (row: 'preferences:write' | 'preferences:migrate', server: string) => {
    expect(await rows[row](context, 'textToSpeech', { voice: server, fallback: { server } })).toEqual({ success: true })
    return rows['preferences:read'](context)
  }
  const stored = (textToSpeech: object) => ({ success: true, sections: { textToSpeech } })

  // Nothing is stored yet, so the visitor's server is replaced by undefined, which toEqual treats
  // like a missing field.
  expect(await written('preferences:migrate', 'visitor')).toEqual(stored({ voice: 'visitor' }))
  isLocked = false
  expect(await written('preferences:write', 'owner')).toEqual(stored({ voice: 'owner', fallback: { server: 'owner' } }))
  isLocked = true
  expect(await written('preferences:write', 'guest')).toEqual(stored({ voice: 'guest', fallback: { server: 'owner' } }))
})
