/*
 * Runs MachineSettings over real files, from loading through changes to what a later start finds.
 * station() writes the files and its start() builds an instance and loads it, so two calls act as
 * two processes or as two starts one after the other. The layers are read in order and the later
 * one wins, while changes go to the writable file. Log lines and messages to the user are
 * collected for the station as a whole, over all its starts.
 */
import { mkdirSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import type { CreateAppErrorInput } from '../../../common/types/errors.ts'
import { LocalSettingsSchema, resolveProductMode, type LocalSettings } from '../../../common/types/settings.ts'
import { MachineSettings, type SettingsFiles, type SharedUseInForce } from './machineSettings.ts'

/**
 * Expected records are written as differences from this one, so a new field with a default needs
 * no change in them.
 */
const defaults = LocalSettingsSchema.parse({})

/** Settings over `machine.json` (shipped) and `user.json` (writable) of a real folder. */
function station(
  files: Record<string, string | object> = {},
  changes: Partial<SettingsFiles> & { sharedUse?: (live: LocalSettings) => SharedUseInForce } = {},
) {
  const folder = temporaryFolder()
  // Text goes to the file as it stands, which allows broken JSON; objects are turned into JSON
  // first.
  writeTree(
    folder,
    Object.fromEntries(
      Object.entries(files).map(([name, content]) => [
        name,
        typeof content === 'string' ? content : JSON.stringify(content),
      ]),
    ),
  )
  const [machine, user] = [join(folder, 'machine.json'), join(folder, 'user.json')]
  const lines: string[] = []
  const told: CreateAppErrorInput[] = []
  const log = { info: (line: string) => void lines.push(line), error: (line: string) => void lines.push(line) }
  const start = () => {
    const settings: MachineSettings = new MachineSettings({
      log,
      tellUser: (failure) => void told.push(failure),
      // The live record is looked up when the policy is asked for. During construction the
      // constant has no value yet, and a station with a policy would throw there.
      sharedUse: () => changes.sharedUse?.(settings.settings),
      files: {
        layers: [
          { path: machine, announced: 'loading packaged settings', failed: 'failed to load settings' },
          { path: user, announced: 'loading per-user settings', failed: 'failed to load per-user settings' },
        ],
        writable: user,
        ...changes,
      },
    })
    settings.loadSettings()
    return settings
  }
  // Read anew at each call, and it throws when nothing has been saved.
  const saved = () => JSON.parse(readFileSync(user, 'utf8'))
  return { folder, start, lines, told, saved, user, machine }
}

test('without any file the settings are the defaults and the product mode is studio', () => {
  const { start, told } = station()
  // Neither file exists, and that is no failure: the user is told nothing.
  const { settings } = start()
  expect([settings, resolveProductMode(settings), told]).toEqual([defaults, 'studio', []])
})

test('a file counts whole although an editor has put its mark before the text', () => {
  // JSON.parse refuses a text that begins with this mark, so it has to go before parsing.
  const { start, told } = station({ 'user.json': '\uFEFF{ "languageOverride": "de" }' })
  expect([start().settings, told]).toEqual([{ ...defaults, languageOverride: 'de' }, []])
})

test("the user's file wins over the machine's, each field as a whole", () => {
  const { settings } = station({
    'machine.json': { productMode: 'essentials', lastSelectedDevicePerBackend: { a: '1', b: '2' } },
    'user.json': { languageOverride: 'de', lastSelectedDevicePerBackend: { a: '3' }, fromAnotherVersion: true },
  }).start()
  // Device "b" of the machine's file is gone, because the user's record replaces the whole field
  // and isn't merged into it. The unknown field is dropped, and productMode stays since the user's
  // file doesn't name it.
  expect(settings).toEqual({
    ...defaults,
    productMode: 'essentials',
    languageOverride: 'de',
    lastSelectedDevicePerBackend: { a: '3' },
  })
})

test('one bad field costs no other, the user is told, and the file is kept when it is written over', () => {
  const text = '{"productMode":"festival","demoModeResetInSeconds":0,"languageOverride":"de"}'
  const { start, folder, told, user, lines } = station({ 'user.json': text })
  const settings = start()
  expect(settings.settings).toEqual({ ...defaults, languageOverride: 'de' })
  // The name comes from the file's modification time, so it has to be worked out before the update
  // below writes a new file.
  const copy = `user.json.unreadable-${Math.trunc(statSync(user).mtimeMs)}`
  // Both bad fields share one message, so the list has a single entry.
  expect(told.map((failure) => failure.userMessage)).toEqual([
    `Some settings in user.json can't be used and have their defaults: productMode, demoModeResetInSeconds. The file was kept as ${copy}.`,
  ])
  expect(lines.find((line) => line.startsWith('failed to load per-user settings: productMode: '))).toBeDefined()

  // A second start meets the same file with the same time. The tree below must still hold one
  // copy, not one for each start.
  start()
  settings.update({ productMode: 'voridu' })
  expect(readTree(folder)).toEqual({
    [copy]: text,
    'user.json': JSON.stringify({ ...defaults, productMode: 'voridu', languageOverride: 'de' }, fieldOrder, 2),
  })
})

/**
 * Given to JSON.stringify as a list, this sets the order of the keys and leaves out other names,
 * in nested objects too. Spreading alone would put a key that the defaults lack at the end. It may
 * stand below the test that uses it, as tests run after the module has been evaluated.
 */
const fieldOrder = Object.keys(LocalSettingsSchema.shape)

test.each([
  ['a half-written file', '{"languageOverride":"de","remoteRep'],
  ['an empty file', ''],
  ['a list', '[]'],
])('%s is kept beside the new one and the application starts with the defaults', (_, text) => {
  // None of these texts yields a single usable field, unlike the file above, whose good field
  // survived.
  const { start, folder, told } = station({ 'user.json': text })
  const settings = start()
  expect([settings.settings, told.length, settings.persistLocalSettingsToDisk()]).toEqual([defaults, 1, true])
  // The kept file has a time in its name, so the contents are compared, sorted because the order
  // of the names doesn't matter.
  expect(Object.values(readTree(folder)).sort()).toEqual([text, JSON.stringify(defaults, null, 2)].sort())
})

test.each([
  ['a comma too many', '{ "isDemoModeEnabled": true, "demoModePasscode": "1234", "demoModeResetInSeconds": 60, }'],
  [
    'a switch typed as text',
    '{ "isDemoModeEnabled": "true", "demoModePasscode": "1234", "demoModeResetInSeconds": "60" }',
  ],
  [
    'a passcode typed as a number',
    '{ "isDemoModeEnabled": true, "demoModePasscode": 1234, "demoModeResetInSeconds": 60 }',
  ],
])('%s in its file doesn’t change a Shared Use station', (_, text) => {
  // Falling back to the defaults would lose the passcode. So the slip is mended and the meaning
  // kept: "true" becomes true, "60" becomes 60 and the number 1234 becomes the text '1234'.
  const { settings } = station({ 'user.json': text }).start()
  expect(settings).toEqual({
    ...defaults,
    isDemoModeEnabled: true,
    demoModePasscode: '1234',
    demoModeResetInSeconds: 60,
  })
})

// The first row puts a folder in the file's place, so that reading fails although the path exists.
// The last leaves a valid file that says nothing of a station.
test.each([
  ['can’t be read', (file: string) => void (rmSync(file), mkdirSync(file))],
  ['is gone', (file: string) => rmSync(file)],
  ['was replaced by an empty one', (file: string) => writeFileSync(file, '{}')],
])('a Shared Use station whose file %s stays what it is, until it is no station any more', (_, harm) => {
  const files = temporaryFolder()
  const [user, stationCopy] = [join(files, 'user.json'), join(files, 'copy.json')]
  // The copy comes first, so the user's file wins wherever it has something to say.
  const layers = [stationCopy, user].map((path) => ({ path, announced: 'loading', failed: 'failed' }))
  const { start } = station({}, { layers, writable: user, stationCopy })
  // Written through the settings and not by hand, because this save has to make the copy that the
  // next start relies on.
  start().writeUserSettings({ ...defaults, productMode: 'voridu', isDemoModeEnabled: true, demoModePasscode: '1234' })
  harm(user)
  const settings = start()
  expect(settings.settings).toEqual({
    ...defaults,
    productMode: 'voridu',
    isDemoModeEnabled: true,
    demoModePasscode: '1234',
  })

  // Turning Shared Use off must also succeed while the file is a folder or missing. The harm that
  // follows proves that a file is back: rmSync without options throws on a folder and on nothing.
  expect(settings.update({ isDemoModeEnabled: false })).toEqual({ success: true })
  harm(user)
  // Were the old copy still in force, the station and its mode would return here.
  expect(start().settings).toEqual(defaults)
})

test('whoever has lost the passcode of a station turns Shared Use off in its file, even with a slip', () => {
  const files = { 'machine.json': { isDemoModeEnabled: true, demoModePasscode: '1234' } }
  // Two rules meet: the user's file outranks the machine's, and a comma too many doesn't cost it
  // that rank.
  const { start } = station({ ...files, 'user.json': '{ "isDemoModeEnabled": false, }' })
  expect(start().settings.isDemoModeEnabled).toBe(false)
})

test('a change that would make the settings invalid is refused and changes nothing', () => {
  const { start, folder } = station()
  const settings = start()
  // The language is valid by itself but comes with a bad value, and a change is taken whole or not
  // at all.
  const answer = settings.update({ demoModeSafetyStrength: 2, languageOverride: 'de' })
  expect(answer).toEqual({ success: false, error: expect.stringContaining('demoModeSafetyStrength') })
  // The empty folder shows that no file was begun, not even a temporary one.
  expect([settings.settings, readdirSync(folder)]).toEqual([defaults, []])
})

test('a choice can be taken back', () => {
  const { start, saved } = station({ 'user.json': { productMode: 'voridu' } })
  const settings = start()
  // JSON has no undefined, so the field vanishes from the file. The update stands first in the
  // list and is done before the file is read.
  expect([settings.update({ productMode: undefined }), saved().productMode]).toEqual([{ success: true }, undefined])
})

test('a save that fails is answered, leaves no trace, and is made up for by the next one', () => {
  const place = join(temporaryFolder(), 'config')
  const writable = join(place, 'user.json')
  const { start, lines } = station({}, { writable })
  const settings = start()
  // A file now takes the place of the folder that should hold user.json, so the save can't
  // succeed. It comes after the start, which merely found no settings.
  writeFileSync(place, 'no folder')
  const error = expect.stringContaining(`Your settings could not be saved in ${place}. `)
  expect(settings.update({ languageOverride: 'de' })).toMatchObject({ success: false, error })
  expect([
    readFileSync(place, 'utf8'),
    lines.some((line) => line.startsWith('failed to persist local settings: ')),
  ]).toEqual(['no folder', true])
  rmSync(place)
  // Saved without a new change: the language stayed in the live record when its save failed, and
  // the missing folder is made on the way.
  expect([settings.persistLocalSettingsToDisk(), JSON.parse(readFileSync(writable, 'utf8'))]).toEqual([
    true,
    { ...defaults, languageOverride: 'de' },
  ])
})

test('two processes keep what the other one changed', () => {
  const { start, saved } = station({ 'user.json': { llamaCppParameters: '--one' } })
  // Both have loaded '--one' and no language before either of them writes.
  const [one, two] = [start(), start()]
  one.update({ languageOverride: 'de' })
  // This process never saw the language 'de'. Writing its whole record would wipe that out, so
  // just the changed field may go over what the file holds.
  two.update({ lastSelectedDevicePerBackend: { 'llamacpp-backend': '1' } })
  two.update({ llamaCppParameters: null })
  // The same the other way round: the first process still remembers '--one', which the second has
  // cleared, and must not bring it back.
  one.update({ karvexKvCacheU4: true })
  expect(saved()).toEqual({
    ...defaults,
    languageOverride: 'de',
    lastSelectedDevicePerBackend: { 'llamacpp-backend': '1' },
    karvexKvCacheU4: true,
  })
})

test("a machine policy rules the live record and stays out of the user's file and the log", () => {
  const { start, saved, lines } = station(
    { 'user.json': { demoModePasscode: 'own' } },
    {
      // The policy has two sides: one writes its values into the live record, the other puts the
      // user's own values back into what is saved.
      sharedUse: (live) => ({
        applyEffectiveDemoConfig: () =>
          void Object.assign(live, { isDemoModeEnabled: true, demoModeEphemeral: false, demoModePasscode: '4711' }),
        toUserSettingsFile: (settings) => ({
          ...settings,
          isDemoModeEnabled: false,
          demoModeEphemeral: true,
          demoModePasscode: 'own',
        }),
      }),
    },
  )
  const settings = start()
  settings.update({ languageOverride: 'de' })
  // In force the station is on, while the file has the user's own passcode and no sign of the
  // policy's.
  expect([settings.settings.isDemoModeEnabled, saved()]).toEqual([
    true,
    { ...defaults, demoModePasscode: 'own', languageOverride: 'de' },
  ])
  // Neither passcode may be logged, the policy's or the user's.
  expect(lines.join()).not.toMatch(/4711|own/)
})

// The first row goes against the usual order: the user's false comes later than the machine's
// true, yet the developers' true counts.
test.each([
  [{ TrevaneSSDdetected: true }, { TrevaneSSDdetected: false }, true],
  [{}, { TrevaneSSDdetected: true }, true],
  [{}, {}, false],
])('developers’ defaults %j under a file of %j give the SSD as %s', (developers, own, expected) => {
  const folder = writeTree(temporaryFolder(), { 'settings-dev.json': JSON.stringify(developers) })
  const { start } = station(
    { 'machine.json': developers, 'user.json': own },
    { developmentDefaults: join(folder, 'settings-dev.json') },
  )
  expect(start().settings.TrevaneSSDdetected).toBe(expected)
})

test('what a visitor changes lasts only as long as the visit', () => {
  const own = { isDemoModeEnabled: true, productMode: 'studio', webSearchAddress: 'https://search.example' }
  const { start, saved } = station({ 'user.json': own })
  const machine = start()
  const { settings } = machine
  // A deep copy, because the visitor also changes a nested record, and a shallow one would change
  // along with it.
  const owners = structuredClone(settings)
  machine.update({ webSearchAddress: 'https://visitor.example', productMode: 'voridu' })
  // Changed in the record itself, past update(), and to be undone all the same.
  settings.lastSelectedDevicePerBackend['karvex-backend'] = 'CPU'
  // The save is answered with success although the file keeps the owner's values.
  expect([settings.webSearchAddress, machine.persistLocalSettingsToDisk()]).toEqual(['https://visitor.example', true])
  machine.forgetVisitor({ isDemoModeEnabled: true })
  // The constant was taken before the visit, so the live record must be restored in place and not
  // exchanged for another object.
  expect(settings).toEqual(owners)
  // Not even the defaults were added: the file still holds the three fields it began with.
  expect(saved()).toEqual(own)
})

test('a computer that a policy makes a station of is set up once, and only then has visitors', () => {
  // The file says that it is no station while the policy makes it one, so the file alone can't
  // tell whether the set-up was done.
  const policy = (live: LocalSettings) => ({
    applyEffectiveDemoConfig: () => void Object.assign(live, { isDemoModeEnabled: true }),
    toUserSettingsFile: (settings: LocalSettings) => ({ ...settings, isDemoModeEnabled: false }),
  })
  const { start } = station({}, { sharedUse: policy })
  const machine = start()
  // A page that is loaded anew before anything was chosen begins again.
  machine.pageGone()
  // The first choice doesn't end the set-up: the change after it is kept for good as well.
  machine.update({ productMode: 'essentials' })
  machine.update({ disabledBackends: ['karvex-backend'] })
  // With something chosen, the page's going ends the set-up, and what comes next is a visitor's.
  machine.pageGone()
  machine.update({ productMode: 'voridu' })
  // A new start finds 'essentials' and the disabled backend but not the visitor's 'voridu', and it
  // doesn't begin the set-up again.
  const next = start()
  expect([machine.isSettingUp, next.isSettingUp, next.settings]).toEqual([
    false,
    false,
    { ...defaults, isDemoModeEnabled: true, productMode: 'essentials', disabledBackends: ['karvex-backend'] },
  ])
})
