/*
 * Runs the preferences store over a folder of test data and checks both its answers and what it
 * leaves in preferences.json. Before each test the warnings are emptied and a store is made for
 * the user's own run. Tests put files into the folder through `data`, so the store can meet
 * damaged content or a folder that isn't there. Where a test needs other deps, it replaces `files`
 * with a second store over the same folder.
 */
import { readFileSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'
import { createPreferencesFile } from './preferencesFile.ts'

// With `spy: true` the module keeps its real behaviour, so reads reach the disk until a test
// queues a failure.
vi.mock(import('node:fs'), { spy: true })

const data = useTestUserData()
const warnings: string[] = []
const logger = { warn: (message: string) => void warnings.push(message) }

let files: ReturnType<typeof createPreferencesFile>

beforeEach(() => {
  warnings.length = 0
  files = createPreferencesFile(testDeps({ logger }))
})

test('sections written together all land, whatever they are called', async () => {
  expect(await files.readAllPreferences()).toEqual({ sections: {} })
  // An inherited member of a plain object must not pass for a section.
  expect(await files.readPreferenceSection('constructor')).toBeUndefined()
  // The computed key makes `__proto__` an own property. Written plainly it would set the
  // prototype, and Object.entries would not list it.
  const sections = { theme: { selected: 'dark' }, presets: null, constructor: 1, ['__proto__']: { a: 1 } }
  // The writes start without waiting for each other. Each builds on the sections it finds, so one
  // that missed its predecessor would drop that section.
  await Promise.all(Object.entries(sections).map(([name, value]) => files.writePreferenceSection(name, value)))
  expect(await files.readAllPreferences()).toEqual({ sections })
  expect(await files.readPreferenceSection('__proto__')).toEqual({ a: 1 })
  expect(await data.text('preferences.json')).toBe(`{"schemaVersion":1,"sections":${JSON.stringify(sections)}}\n`)
})

test('a choice that the disk did not take is written as soon as it does', async () => {
  await data.put('', 'a file in the place of the folder')
  await expect(files.writePreferenceSection('theme', 'dark')).rejects.toThrow()
  await data.remove('')
  // `theme` isn't passed again: the store is made with `keepsUnwritten`, so the refused value goes
  // along with this write.
  await files.writePreferenceSection('language', 'de')
  expect(await data.json('preferences.json')).toMatchObject({ sections: { theme: 'dark', language: 'de' } })
})

test('an upload fills only a section that was never written', async () => {
  // The answers follow the order of the calls. `empty` holds null, but the upload looks for the
  // key and not for a value, so 1 is dropped.
  expect(
    await Promise.all([
      files.migratePreferenceSection('theme', 'dark'),
      files.migratePreferenceSection('theme', 'light'),
      files.writePreferenceSection('empty', null),
      files.migratePreferenceSection('empty', 1),
    ]),
  ).toEqual([true, false, undefined, false])
  expect(await files.readAllPreferences()).toEqual({ sections: { theme: 'dark', empty: null } })
})

// The first content is no JSON; the second parses but lacks `schemaVersion`, so the schema refuses
// it.
test.each(['{not json', { sections: { theme: 'dark' } }])(
  'an unusable file reads as no sections and is set aside: %j',
  async (content) => {
    await data.put('preferences.json', content)
    expect(await files.readAllPreferences()).toEqual({ sections: {}, unread: 'damaged' })
    expect(warnings.at(-1)).toBe('preferences file failed schema; treated as empty')
    await files.writePreferenceSection('theme', 'light')
    expect(await files.readAllPreferences()).toEqual({ sections: { theme: 'light' } })
    expect(await data.names()).toEqual(['preferences.json', 'preferences.json.unreadable-TIME'])
  },
)

test('what the disk refuses is told once, and comes when the disk gives it', async () => {
  await data.put('preferences.json', { schemaVersion: 1, sections: { theme: 'dark' } })
  const told: unknown[] = []
  files = createPreferencesFile(testDeps({ logger, tellUser: (failure) => void told.push(failure) }))
  const refuse = () => {
    throw Object.assign(new Error('The drive is away'), { code: 'EIO', errno: -5 })
  }
  // Two queued failures serve the first two reads, and the third gets the real file.
  vi.mocked(readFileSync).mockImplementationOnce(refuse).mockImplementationOnce(refuse)
  const answers = [1, 2, 3].map(() => files.readAllPreferences())
  expect(await Promise.all(answers)).toEqual([
    { sections: {}, unread: 'refused' },
    { sections: {}, unread: 'refused' },
    { sections: { theme: 'dark' } },
  ])
  // The second refusal stays silent because the first has set `isTold`; a successful read clears
  // it again.
  expect(told).toHaveLength(1)
})

// A slash, a space, no character at all, and 101 characters where 100 are allowed.
test.each(['../escape', 'a b', '', 'x'.repeat(101)])('the section name "%s" is refused', async (name) => {
  await expect(files.writePreferenceSection(name, 1)).rejects.toThrow(`invalid preference section: ${name}`)
  await expect(files.migratePreferenceSection(name, 1)).rejects.toThrow(`invalid preference section: ${name}`)
  // The name is checked before the file is touched, so a refused call creates nothing.
  expect(await data.names()).toEqual([])
})

test('a Shared Use run has a file of its own, and a killed write of it goes as well', async () => {
  await files.writePreferenceSection('theme', 'mine')
  files = createPreferencesFile(testDeps({ logger, isVisitor: () => true }))
  await files.writePreferenceSection('theme', 'visitor')
  // A half-written temporary file beside the demo file, put there by hand as a killed write would
  // leave it.
  await data.put('preferences-demo.json.77.1700000000000.tmp', '{"schemaVersion":1,"sec')
  expect(await files.readAllPreferences()).toEqual({ sections: { theme: 'visitor' } })
  await files.wipeDemo()
  expect(await files.readAllPreferences()).toEqual({ sections: {} })
  expect(await data.names()).toEqual(['preferences.json'])
  expect(await data.json('preferences.json')).toEqual({ schemaVersion: 1, sections: { theme: 'mine' } })
})
