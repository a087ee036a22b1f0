import { beforeEach, expect, test } from 'vitest'
import { useTestUserData } from './kit/testUserData.ts'
import {
  migratePreferenceSection,
  readAllPreferences,
  readPreferenceSection,
  resetPreferencesFile,
  setPreferencesFileDeps,
  wipeDemoPreferences,
  writePreferenceSection,
} from './preferencesFile.ts'

const data = useTestUserData()
const warnings: string[] = []
const logger = { warn: (message: string) => void warnings.push(message) }

beforeEach(() => {
  warnings.length = 0
  resetPreferencesFile()
  setPreferencesFileDeps({ logger })
})

test('sections written together all land, whatever they are called', async () => {
  expect(await readAllPreferences()).toEqual({ sections: {} })
  expect(await readPreferenceSection('constructor')).toBeUndefined()
  const sections = { theme: { selected: 'dark' }, presets: null, constructor: 1, ['__proto__']: { a: 1 } }
  await Promise.all(Object.entries(sections).map(([name, value]) => writePreferenceSection(name, value)))
  expect(await readAllPreferences()).toEqual({ sections })
  expect(await readPreferenceSection('__proto__')).toEqual({ a: 1 })
  expect(await data.text('preferences.json')).toBe(`{"schemaVersion":1,"sections":${JSON.stringify(sections)}}\n`)
})

test('an upload fills only a section that was never written', async () => {
  expect(
    await Promise.all([
      migratePreferenceSection('theme', 'dark'),
      migratePreferenceSection('theme', 'light'),
      writePreferenceSection('empty', null),
      migratePreferenceSection('empty', 1),
    ]),
  ).toEqual([true, false, undefined, false])
  expect(await readAllPreferences()).toEqual({ sections: { theme: 'dark', empty: null } })
})

test.each(['{not json', { sections: { theme: 'dark' } }])(
  'an unusable file reads as no sections and is set aside: %j',
  async (content) => {
    await data.put('preferences.json', content)
    expect(await readAllPreferences()).toEqual({ sections: {}, unread: true })
    expect(warnings.at(-1)).toBe('preferences file failed schema; treated as empty')
    await writePreferenceSection('theme', 'light')
    expect(await readAllPreferences()).toEqual({ sections: { theme: 'light' } })
    expect(await data.names()).toEqual(['preferences.json', 'preferences.json.unreadable-TIME'])
  },
)

test.each(['../escape', 'a b', '', 'x'.repeat(101)])('the section name "%s" is refused', async (name) => {
  await expect(writePreferenceSection(name, 1)).rejects.toThrow(`invalid preference section: ${name}`)
  await expect(migratePreferenceSection(name, 1)).rejects.toThrow(`invalid preference section: ${name}`)
  expect(await data.names()).toEqual([])
})

test('a Shared Use run has a file of its own, and a killed write of it goes as well', async () => {
  await writePreferenceSection('theme', 'mine')
  setPreferencesFileDeps({ logger, isDemoMode: () => true })
  await writePreferenceSection('theme', 'visitor')
  await data.put('preferences-demo.json.77.1700000000000.tmp', '{"schemaVersion":1,"sec')
  expect(await readAllPreferences()).toEqual({ sections: { theme: 'visitor' } })
  await wipeDemoPreferences()
  expect(await readAllPreferences()).toEqual({ sections: {} })
  expect(await data.names()).toEqual(['preferences.json'])
  expect(await data.json('preferences.json')).toEqual({ schemaVersion: 1, sections: { theme: 'mine' } })
})
