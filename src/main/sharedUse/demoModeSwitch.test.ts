import { expect, test } from 'vitest'
import { LocalSettingsSchema, type LocalSettings } from '../../common/types/settings.ts'
import { createDemoModeConfig } from './demoModeConfig.ts'
import { createDemoModeSwitch } from './demoModeSwitch.ts'

/** A running application that notes, with the side it happens on, what happens to its data. */
function station(own: Partial<LocalSettings> = {}) {
  const settings = LocalSettingsSchema.parse(own)
  const happened: string[] = []
  // Read when a step runs, so a test can make a step fail, or fail differently, after the station
  // is built.
  const trouble: { disk?: string; work?: string; wipe?: string } = {}
  const note = (what: string) => void happened.push(`${what} ${settings.isDemoModeEnabled ? 'shared' : 'own'}`)
  const config = createDemoModeConfig({
    settings,
    writeUserSettings() {
      if (trouble.disk) throw new Error(trouble.disk)
    },
    // The configuration changes the setting before it reports, so this note already carries the
    // new side.
    onDemoModeChanged: () => note('switched'),
    // Without an installation key there is no policy, and the values are the user's own.
    readRegistry: () => null,
  })
  // Waits a turn before it notes, so a step that the switch forgot to await would appear too late
  // in the list. It notes first and fails afterwards, so failed steps are listed too.
  const later = (what: string) => async () => {
    await Promise.resolve()
    note(what)
    if (what === 'work ended' && trouble.work) throw new Error(trouble.work)
    if (what === 'wiped' && trouble.wipe) throw new Error(trouble.wipe)
  }
  const demoMode = createDemoModeSwitch({
    settings,
    config,
    endWork: later('work ended'),
    holdUserDataWrites: later('held'),
    resumeUserDataWrites: () => note('resumed'),
    wipeDemoStores: later('wiped'),
    forgetVisitorSettings: () => note('settings back'),
  })
  // Empties the list as well, so the next comparison sees only what came later.
  const since = () => happened.splice(0)
  return { settings, demoMode, trouble, since }
}

test('whoever enters keeps their last answers, and visitors start with nothing', async () => {
  const { demoMode, since } = station({ demoModePasscode: 'open' })
  // The array is filled from left to right: the change is over before its notes are taken.
  expect([await demoMode.enterDemoMode(), since()]).toEqual([
    { success: true },
    ['work ended own', 'held own', 'switched shared', 'wiped shared'],
  ])
  // What the old document still started ends before anything can be stored again.
  await demoMode.documentGone()
  expect(since()).toEqual(['work ended shared', 'resumed shared'])
  // Writes were already resumed for this change, so another document that goes does nothing.
  await demoMode.documentGone()
  expect(since()).toEqual([])
})

test('a new visitor finds nothing of the last one, also on a full disk', async () => {
  const { demoMode, since, trouble } = station({ isDemoModeEnabled: true })
  // The side stays the same here, so the list has no switch, and the full disk can't spoil the
  // result.
  trouble.disk = 'disk full'
  expect([await demoMode.enterDemoMode(), since()]).toEqual([
    { success: true },
    ['work ended shared', 'held shared', 'settings back shared', 'wiped shared'],
  ])
})

test('leaving takes the Admin Passcode, and a wrong one disturbs nobody', async () => {
  const { demoMode, since } = station({ isDemoModeEnabled: true, demoModePasscode: 'open' })
  // No passcode, one that merely begins with the right one, and an object that has its length but
  // is no text.
  const wrong = [
    await demoMode.leaveDemoMode(),
    await demoMode.leaveDemoMode('opens'),
    await demoMode.leaveDemoMode({ length: 4 }),
  ]
  // The empty list shows that the passcode is checked before any work is ended.
  expect([new Set(wrong.map(({ success }) => success)), since()]).toEqual([new Set([false]), []])
  expect([await demoMode.leaveDemoMode('open'), since()]).toEqual([
    { success: true },
    ['work ended shared', 'held shared', 'settings back shared', 'switched own', 'wiped own'],
  ])
})

test('a rest of the visitor that can’t be wiped keeps nobody in, and their page from the owner’s data', async () => {
  const { demoMode, since, trouble } = station({ isDemoModeEnabled: true })
  // The failed wipe still counts as left. Writes stay held, as no resume is in the list.
  trouble.wipe = 'EBUSY'
  expect([await demoMode.leaveDemoMode(), since()]).toEqual([
    { success: true },
    ['work ended shared', 'held shared', 'settings back shared', 'switched own', 'wiped own'],
  ])
})

test('when Shared Use can’t be entered, everything goes on as before', async () => {
  const { settings, demoMode, since, trouble } = station()
  // Refused for want of a passcode before anything is touched.
  expect([await demoMode.enterDemoMode(), since()]).toEqual([
    { success: false, error: 'Shared Use Mode needs an Admin Passcode' },
    [],
  ])
  settings.demoModePasscode = 'open'
  // This fails later, at the write that turns the mode on. The setting is put back first, so
  // writes resume on the own side.
  trouble.disk = 'disk full'
  expect([await demoMode.enterDemoMode(), since()]).toEqual([
    { success: false, error: 'disk full' },
    ['work ended own', 'held own', 'resumed own'],
  ])
  // Work that can't be ended rejects instead of answering. Writes were not yet held, but are
  // resumed all the same.
  trouble.work = 'stuck'
  await expect(demoMode.enterDemoMode()).rejects.toThrow('stuck')
  expect(since()).toEqual(['work ended own', 'resumed own'])
})

test('a document that loads during the change learns the new side', async () => {
  const { demoMode } = station({ demoModePasscode: 'open' })
  // Deliberately not awaited: the question comes while work is still being ended, and an immediate
  // answer would give the old side.
  void demoMode.enterDemoMode()
  expect(await demoMode.currentDemoConfig()).toMatchObject({ isDemoModeEnabled: true })
})

test.each([
  ['turned on', true, ['work ended own', 'held own', 'switched shared', 'wiped shared']],
  ['only prepared', false, []],
])('a set-up that is %s', async (_, isDemoModeEnabled, expected) => {
  const { demoMode, since } = station({ demoModePasscode: 'open' })
  // No passcode is submitted, so the stored one is kept and satisfies the check. Saving with the
  // mode off ends no work.
  const saved = await demoMode.saveDemoConfig({ isDemoModeEnabled, demoModeResetInSeconds: null })
  expect([saved, since()]).toEqual([{ success: true, enteredDemoMode: isDemoModeEnabled }, expected])
})
