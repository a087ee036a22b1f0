/*
 * Checks what a Shared Use station locks, when it asks an idle visitor whether to start over, and
 * what survives entering, leaving or resetting it. Most tests call `open`, which builds a window
 * from a set of settings and a table of main process answers, then drive the store and look at its
 * flags, the calls the host received and the reload mock. The clock is fake, so idle times are
 * stepped through by hand. What one page hands to the next travels through `sessionStorage`, which
 * `openNextPage` carries over.
 */
import { flushPromises } from '@vue/test-utils'
import { disposePinia, getActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { CLASSROOM_OPTIONS, TRADE_SHOW_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import { LocalSettingsSchema } from '../../../common/types/settings.ts'
import type { DemoModeSettings, DemoProfile } from '../../../common/types/sharedUse.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers } from '../../testing/hostApi.ts'
import { asFiles, chatPreset, comfyPreset } from '../../testing/presets.ts'
import { standIn } from '../../testing/standIns.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useDialogStore } from '../dialog.ts'
import { makeFileBackedPreference } from '../preferences/fileBackedPreference.ts'
import { usePresets } from '../presets.ts'
import { useDraft } from '../prompt/draft.ts'
import { toast } from '../toast.ts'
import { useUIStore } from '../ui.ts'
import { lockBrowserTools } from './browserTools.ts'
import { useDemoMode } from './demoMode.ts'
import { populateImageEditHistory } from './demoPictures.ts'
import { FALLBACK_SAMPLE_PROMPTS, isSamplePrompt, sampleFor } from './samplePrompts.ts'

/**
 * A passcode in stored form, in contrast to plain ones such as 'typed'. Under a policy on a shared
 * computer, this one may be kept and the plain one may not.
 */
const HASHED = 'pbkdf2$1$YQ==$YQ=='
/**
 * One mock for the whole run, put behind `location.reload` anew before each test. It is reset by
 * hand afterwards, so that the counts of one test don't reach the next.
 */
const reload = vi.fn()

beforeEach(() => {
  // Has to come before a store is created, or its timers would run on the real clock and advancing
  // the fake one would not move them.
  vi.useFakeTimers()
  Object.assign(navigator, { userActivation: { isActive: false } })
  vi.spyOn(location, 'reload').mockImplementation(reload)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(toast, 'error').mockReturnValue({ hide() {} })
})
// The store goes first, while the clock is still fake, so that its watchers don't react to the
// clean-up that follows.
afterEach(() => {
  const pinia = getActivePinia()
  if (pinia) disposePinia(pinia)
  vi.useRealTimers()
  vi.restoreAllMocks()
  reload.mockReset()
})

const settingsOf = (changes: Partial<DemoModeSettings>): DemoModeSettings => ({
  ...LocalSettingsSchema.parse({}),
  source: 'user',
  sharedInstall: false,
  profile: null,
  ...changes,
})

/** A window that was started with these settings, as main.ts starts it. */
async function open(changes: Partial<DemoModeSettings> = {}, answers: Answers = {}) {
  // The same object answers the host call and fills the globals below, so both sources agree
  // unless a test passes its own `getDemoModeSettings`, which wins because `answers` is spread
  // last.
  const settings = settingsOf(changes)
  const host = freshWindow({ getDemoModeSettings: () => settings, ...answers })
  // The globals must be there before the store is created: its locks hold from them alone while
  // the main process has no answer yet. Outside Shared Use this one is null, whatever the options
  // say.
  globalThis.__ZMBX_SHARED_USE__ = settings.isDemoModeEnabled ? settings : null
  globalThis.__ZMBX_DEMO_MODE__ = settings.isDemoModeEnabled && settings.demoModeEphemeral
  const demoMode = useDemoMode()
  await flushPromises()
  return { host, demoMode }
}

/** With what the last one has left in the session. */
function openNextPage(changes: Partial<DemoModeSettings>) {
  // Read before the new window is built and put back after it. `open` runs without a pause up to
  // its first `await`, so the store exists by then, but what it does later, once promises and
  // timers run, finds the old entries.
  const left = Object.entries(sessionStorage)
  const opening = open(changes)
  for (const [name, text] of left) sessionStorage.setItem(name, text)
  return opening
}

/**
 * What a station with the default options shows. The classroom case overrides four of these flags
 * and keeps the rest.
 */
const locked = {
  promptLocked: false,
  guidance: true,
  showSamplePrompts: true,
  kiosk: true,
  lockSettings: true,
  ephemeral: true,
  allowAttachments: false,
}

// `allowAttachments` is a permission while the others restrict or guide, so with Shared Use off it
// is true and they are false. The last case sets `demoModePromptDisabled` and still expects an
// unlocked prompt, since an option counts for nothing while the mode is off.
test.each<[string, Partial<DemoModeSettings>, typeof locked]>([
  ['trade show', { isDemoModeEnabled: true }, locked],
  [
    'classroom',
    { isDemoModeEnabled: true, ...CLASSROOM_OPTIONS },
    {
      ...locked,
      guidance: false,
      showSamplePrompts: false,
      kiosk: false,
      allowAttachments: true,
    },
  ],
  [
    'off, whatever the options say',
    { demoModePromptDisabled: true },
    {
      promptLocked: false,
      guidance: false,
      showSamplePrompts: false,
      kiosk: false,
      lockSettings: false,
      ephemeral: false,
      allowAttachments: true,
    },
  ],
])('what is locked: %s', async (_, changes, flags) => {
  expect((await open(changes)).demoMode).toMatchObject(flags)
})

// The globals already carry the passcode, yet `hasPasscode` stays false until the main process
// confirms it. The first question fails; the next one comes within 1000 ms and succeeds, while the
// locks hold all along.
test('a station is locked before the main process has answered, and asks until it does', async () => {
  let isUp = false
  const { demoMode } = await open(
    { isDemoModeEnabled: true, demoModePasscode: 'open' },
    {
      getDemoModeSettings() {
        if (!isUp) throw new Error('busy')
        return settingsOf({ isDemoModeEnabled: true, demoModePasscode: 'open' })
      },
    },
  )
  expect(demoMode).toMatchObject({ ...locked, hasPasscode: false })
  isUp = true
  await vi.advanceTimersByTimeAsync(1000)
  expect(demoMode).toMatchObject({ ...locked, hasPasscode: true })
})

// The two booleans are the expected `enabled` and `savedPasscodeKeepable`. On a shared computer
// without a policy both are false although the settings say enabled and hold a stored passcode;
// under a policy `enabled` is true without being set here.
test.each<[string, Partial<DemoModeSettings>, boolean, boolean]>([
  ['one’s own', { demoModePasscode: 'typed' }, false, true],
  [
    'a shared computer without a policy',
    { demoModePasscode: HASHED, isDemoModeEnabled: true, sharedInstall: true },
    false,
    false,
  ],
  ['a policy that was left for now', { demoModePasscode: HASHED, sharedInstall: true, source: 'policy' }, true, true],
  [
    'a policy with a passcode typed by hand',
    { demoModePasscode: 'typed', sharedInstall: true, source: 'policy' },
    true,
    false,
  ],
])('set-up starts from %s', async (_, changes, enabled, keepable) => {
  const { demoMode } = await open({ demoModeResetInSeconds: 60, ...changes })
  // True in the second case alone: there the saved 60 seconds are dropped and null is expected.
  // The other three keep 60.
  const isOwnMatter = changes.sharedInstall && changes.source !== 'policy'
  expect([demoMode.savedSetup, demoMode.savedPasscodeKeepable]).toEqual([
    { enabled, resetInSeconds: isOwnMatter ? null : 60, options: TRADE_SHOW_OPTIONS },
    keepable,
  ])
})

/**
 * The position on the screen is what tells a real movement from a page that scrolls below a
 * resting mouse.
 */
const moveMouse = (screenX: number) => dispatchEvent(new MouseEvent('mousemove', { screenX }))

test('a visitor who walks away is asked, and one who moves is not', async () => {
  const { demoMode } = await open({ isDemoModeEnabled: true, demoModeResetInSeconds: 30 })
  const wait = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
  await wait(120)
  // Four times the limit has passed, but nobody has used the station yet, so there is no visitor
  // to ask.
  expect(demoMode.showResetDialog).toBe(false)

  // The page can't press keys itself.
  dispatchEvent(Object.defineProperty(new KeyboardEvent('keydown'), 'isTrusted', { value: true }))
  // Forty seconds of mouse movement, then forty of touch and wheel, both longer than the limit of
  // 30. The steps of 4 seconds stay well below it, so activity has to keep putting the question
  // off.
  for (let move = 0; move < 20; move += 1) {
    if (move < 10) moveMouse(move)
    else dispatchEvent(new Event(move % 2 ? 'wheel' : 'touchmove'))
    await wait(4)
  }
  expect(demoMode.showResetDialog).toBe(false)
  await wait(30)
  expect(demoMode.showResetDialog).toBe(false)
  // The page moves below a mouse that lies still.
  moveMouse(9)
  // The mouse was last at 9 too, so this is no movement. If it counted, only 7 of the 30 seconds
  // would have passed and the dialog would not show.
  await wait(7)
  expect(demoMode.showResetDialog).toBe(true)

  demoMode.cancelReset()
  // A plain object, so changing it sets off no watcher: the store has to look again by itself.
  const speech = { isTalking: true }
  standIn({ speech })
  await wait(60)
  expect(demoMode.showResetDialog).toBe(false)
  speech.isTalking = false
  // The silence counts from the end of the talking. The 60 seconds before don't matter: at 29
  // nobody is asked, at 32 the dialog is there.
  await wait(29)
  expect(demoMode.showResetDialog).toBe(false)
  await wait(3)
  expect(demoMode.showResetDialog).toBe(true)
})

// Nobody touches the second page. On a fresh station that would mean no question at all, so the
// dialog proves that the use of the first page was remembered in the session.
test('a visitor who walked away from a page that has crashed since is asked on the next one', async () => {
  const station = { isDemoModeEnabled: true, demoModeResetInSeconds: 30 }
  await open(station)
  await vi.advanceTimersByTimeAsync(2000)
  dispatchEvent(Object.defineProperty(new KeyboardEvent('keydown'), 'isTrusted', { value: true }))
  const { demoMode } = await openNextPage(station)
  await vi.advanceTimersByTimeAsync(32_000)
  expect(demoMode.showResetDialog).toBe(true)
})

test('a visitor is not asked at once where the time is longer than a timer runs', async () => {
  // In milliseconds this is far above 2147483647, the longest delay a timer takes; beyond that it
  // fires at once, and the dialog would appear right after the key.
  const { demoMode } = await open({ isDemoModeEnabled: true, demoModeResetInSeconds: 99_999_999 })
  await vi.advanceTimersByTimeAsync(2000)
  dispatchEvent(Object.defineProperty(new KeyboardEvent('keydown'), 'isTrusted', { value: true }))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(demoMode.showResetDialog).toBe(false)
})

test('whoever enters after the owner was back finds nothing of the last visitor', async () => {
  const { demoMode } = await open({ isDemoModeEnabled: true }, { 'demoMode:leave': () => ({ success: true }) })
  sessionStorage.setItem('cloudMode', '{}')
  await demoMode.setEnabled(false, 'open')
  await vi.advanceTimersByTimeAsync(2000)
  expect([reload.mock.calls.length, sessionStorage.length]).toEqual([1, 0])
})

test('a reset clears what the visitor left before the page starts again', async () => {
  const emptied = Promise.withResolvers<{ success: true }>()
  const { demoMode } = await open({ isDemoModeEnabled: true }, { 'demoMode:enter': () => emptied.promise })
  sessionStorage.setItem('locale', 'de')
  const done = demoMode.resetDemo()
  // Lets the reset run as far as it can, so the check below shows that it really waits for the
  // main process.
  await flushPromises()
  expect(reload).not.toHaveBeenCalled()
  emptied.resolve({ success: true })
  await done
  expect([reload.mock.calls.length, sessionStorage.length]).toEqual([1, 0])
})

// The page reloads even though the clearing failed. The next one then has to treat the station as
// used, without any key pressed, so that the question and with it another reset come round.
test('a reset that could not clear what the visitor left is tried again, though nobody touches the station', async () => {
  const station = { isDemoModeEnabled: true, demoModeResetInSeconds: 30 }
  const { demoMode } = await open(station, { 'demoMode:enter': () => ({ success: false, error: 'An agent goes on' }) })
  await demoMode.resetDemo()
  expect(reload).toHaveBeenCalledOnce()
  const next = await openNextPage(station)
  await vi.advanceTimersByTimeAsync(32_000)
  expect(next.demoMode.showResetDialog).toBe(true)
})

test('a station that keeps its data keeps no half-written prompt', async () => {
  await open({ isDemoModeEnabled: true, demoModeEphemeral: false })
  // The name of a window outlives a reload, so a prompt kept there would reach the next visitor.
  // Here it must be neither read into the draft nor overwritten by it.
  window.name = 'Dear'
  const draft = useDraft()
  expect(draft.text).toBe('')
  draft.text = 'Hello'
  await flushPromises()
  expect(window.name).toBe('Dear')
})

test('a reset answers the question whether to close, which would wait for the next visitor', async () => {
  const { host, demoMode } = await open({ isDemoModeEnabled: true }, { 'demoMode:enter': () => ({ success: true }) })
  useDialogStore().closeQuestion = { requestId: 'close-1', items: [], more: 0 }
  await demoMode.resetDemo()
  expect(host.callsOf('lifecycle:answerClose')).toEqual([[{ requestId: 'close-1', answer: 'keep' }]])
})

test('visitors don’t get at the models, which could be deleted', async () => {
  const explained = vi.spyOn(toast, 'show').mockReturnValue({ hide() {} })
  const opens = async (changes: Partial<DemoModeSettings>) => {
    await open({ isDemoModeEnabled: true, ...changes })
    useUIStore().openModelManager()
    return useUIStore().showModelManager
  }
  // The entries are evaluated from left to right, so the count belongs to the first, refused
  // opening.
  expect([await opens({}), explained.mock.calls.length, await opens({ demoModeLockSettings: false })]).toEqual([
    false,
    1,
    true,
  ])
})

test('on a locked station a key reaches the browser only when it serves whoever writes', () => {
  lockBrowserTools()
  // `dispatchEvent` answers false once a listener has prevented a cancelable event. The key is the
  // last part of the text: 'Ctrl+Shift+V' becomes V with Ctrl and Shift held.
  const passes = (keys: string, code = '') => {
    const [key = '', ...held] = keys.split('+').reverse()
    const event = new KeyboardEvent('keydown', {
      key,
      code,
      cancelable: true,
      ctrlKey: held.includes('Ctrl'),
      altKey: held.includes('Alt'),
      shiftKey: held.includes('Shift'),
    })
    return dispatchEvent(event)
  }
  const writing = [
    'a',
    'F',
    'Shift+F',
    'Ctrl+c',
    'Ctrl+v',
    'Ctrl+Shift+V',
    'Ctrl+Shift+Z',
    'Ctrl+ArrowLeft',
    'Ctrl+Backspace',
    'Ctrl+Delete',
    'Alt+Ctrl+ś',
    'Escape',
  ]
  // Some differ from an allowed combination by Shift alone: Ctrl+C copies, but with Shift only V
  // and Z get through.
  const tools = [
    'F3',
    'F5',
    'F7',
    'F12',
    'Ctrl+f',
    'Ctrl+r',
    'Ctrl+p',
    'Ctrl+Shift+I',
    'Ctrl+Shift+C',
    'Ctrl+Shift+Delete',
    'Ctrl+-',
    'Shift+Escape',
  ]
  // Both lists collect the offenders, so a failure names the keys that were judged wrongly.
  expect([writing.filter((keys) => !passes(keys)), tools.filter((keys) => passes(keys))]).toEqual([[], []])
  // A keyboard with other letters: the browser goes by the place of the key.
  expect([passes('Ctrl+с', 'KeyC'), passes('Ctrl+а', 'KeyF')]).toEqual([true, false])
  const refuses = (type: string, fields: object) =>
    !dispatchEvent(Object.assign(new Event(type, { cancelable: true }), fields))
  expect([
    refuses('contextmenu', {}),
    refuses('wheel', { ctrlKey: true }),
    refuses('wheel', { ctrlKey: false }),
  ]).toEqual([true, true, false])
})

test('what the user has just changed is stored before Shared Use begins', async () => {
  const { host, demoMode } = await open({}, { 'demoMode:enter': () => ({ success: true }) })
  const theme = ref('dark')
  const preference = makeFileBackedPreference({ section: 'look', refs: { theme } })
  await preference.init()
  theme.value = 'light'
  await flushPromises()
  expect(await demoMode.setEnabled(true)).toBe(true)
  // The order matters: the write must reach the main process before Shared Use is entered.
  expect(host.calls.slice(-2)).toEqual([['preferences:write', 'look', { theme: 'light' }], ['demoMode:enter']])
  expect(reload).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect(reload).toHaveBeenCalledOnce()
  preference.dispose()
})

test('leaving takes the passcode along; when it is refused the station stays locked, says so and watches on', async () => {
  const { host, demoMode } = await open(
    { isDemoModeEnabled: true, demoModePasscode: 'open', demoModeResetInSeconds: 30 },
    {
      'demoMode:leave': () => ({ success: false, error: 'The disk is full.' }),
    },
  )
  expect([await demoMode.verifyPasscode('opens'), await demoMode.verifyPasscode('open')]).toEqual([false, true])
  expect(await demoMode.setEnabled(false, 'open')).toBe(false)
  await vi.advanceTimersByTimeAsync(2000)
  expect([
    host.callsOf('demoMode:leave'),
    demoMode.enabled,
    reload.mock.calls,
    vi.mocked(toast.error).mock.calls,
  ]).toEqual([[['open']], true, [], [['Shared Use Mode could not be turned off.']]])
  dispatchEvent(Object.defineProperty(new KeyboardEvent('keydown'), 'isTrusted', { value: true }))
  await vi.advanceTimersByTimeAsync(40_000)
  expect(demoMode.showResetDialog).toBe(true)
})

test('a saved set-up arrives as plain data, and is read again unless Shared Use begins', async () => {
  let enteredDemoMode = false
  const { host, demoMode } = await open({}, { 'demoMode:save': () => ({ success: true, enteredDemoMode }) })
  const list = ref(['Draft Image'])
  const update = {
    isDemoModeEnabled: false,
    demoModeResetInSeconds: null,
    ...CLASSROOM_OPTIONS,
    demoModeDisabledPresets: list.value,
  }
  // Has to listen before the save, or it could miss the event and the `await` below would hang. It
  // reports whether an earlier listener had already prevented it.
  const isRefused = new Promise((resolve) =>
    addEventListener('beforeunload', (event) => resolve(event.defaultPrevented), { once: true }),
  )
  expect(await demoMode.saveConfig(update)).toEqual({ success: true, enteredDemoMode })
  expect(await isRefused).toBe(true)
  enteredDemoMode = true
  await demoMode.saveConfig(update)
  const [sent] = host.callsOf('demoMode:save')[0]
  // A reactive array is a proxy, which `structuredClone` refuses with an error, as sending it to
  // another process would. Passing means that the list was unwrapped.
  expect(structuredClone(sent)).toEqual({ ...update, demoModeDisabledPresets: ['Draft Image'] })
  // Once when the window opened and once after the first save. The second save enters Shared Use
  // and adds none.
  expect(host.callsOf('getDemoModeSettings')).toHaveLength(2)
})

/**
 * Names no preset for editing images, so the built-in default has to fill that gap. It offers the
 * chat mode alone, although a button of the video mode is listed for a dot.
 */
const profile: DemoProfile = {
  defaults: { chatPreset: 'Guide', chatModel: 'own/small.gguf', imageGenPreset: 'Draft' },
  inputImage: null,
  samplePrompts: [],
  enabledModes: ['chat'],
  presetOverrides: {},
  notificationDotButtons: ['mode-button-chat', 'mode-button-video', 'plus-icon'],
}

test('the first click shows help, the second acts; a mode that isn’t offered has no help', async () => {
  const { demoMode } = await open({ isDemoModeEnabled: true, profile })
  const shown: string[] = []
  demoMode.registerTourOverlay({ triggerFirstTimeHelp: (id) => void shown.push(id) })
  // The plus icon helps once and then acts. The video button gets no help because its mode isn't
  // offered, and the camera button gets it without being listed for a dot.
  const clicks = (['plus-icon', 'plus-icon', 'mode-button-video', 'camera-button'] as const).map(
    demoMode.triggerFirstTimeHelp,
  )
  expect([clicks, shown, demoMode.isVisited('mode-button-chat')]).toEqual([
    [true, false, false, true],
    ['plus-icon', 'camera-button'],
    false,
  ])
  await demoMode.refreshFromMainConfig()
  expect(demoMode.isVisited('plus-icon')).toBe(false)
})

test('a guided station opens with what its profile names, whatever was chosen before', async () => {
  const { demoMode } = await open(
    { isDemoModeEnabled: true, profile },
    {
      reloadPresets: () =>
        asFiles(chatPreset('Assistant'), chatPreset('Guide'), comfyPreset('Draft'), comfyPreset('Fine')),
    },
  )
  usePresets().setLastUsedPreset('create-images', 'Fine')
  // Two runs at once must not disturb each other, and the end has to be the same as after one.
  await Promise.all([demoMode.applyExplicitDefaults(), demoMode.applyExplicitDefaults()])
  const { backend, selectedModels } = useTextInference()
  const { activePresetName, lastUsedPresetName } = usePresets()
  expect({ activePresetName, lastUsedPresetName, backend, model: selectedModels.llamaCPP }).toEqual({
    activePresetName: 'Guide',
    backend: 'llamaCPP',
    model: 'own/small.gguf',
    lastUsedPresetName: { chat: 'Guide', 'create-images': 'Draft', 'edit-images': 'Edit by Prompt 2' },
  })
})

test('each sample of image editing has its picture, and a profile may bring its own', async () => {
  await open({ isDemoModeEnabled: true, profile: { ...profile, inputImage: 'data:image/png;base64,AA==' } })
  const pictures: string[] = []
  const images = { copyImageAsInputForMode: async ({ imageUrl }: { imageUrl: string }) => pictures.push(imageUrl) }
  // One after the other, so that the pictures arrive in the order of the presets. The first two
  // have their own; 'Inpaint' takes the one of the profile.
  for (const preset of ['Sketch to Photo', 'Upscale', 'Inpaint']) await populateImageEditHistory(images, preset)
  expect(pictures).toEqual([
    expect.stringContaining('sketch_of_building'),
    expect.stringContaining('cat_low'),
    'data:image/png;base64,AA==',
  ])
})

test('a locked prompt sends the samples of its mode and nothing else', () => {
  // Goes by position: the first sample belongs to chat, the third is the general one for editing,
  // the fourth that of 'Sketch to Photo'. Reordering the list breaks this test.
  const [chat, , edit, sketch] = FALLBACK_SAMPLE_PROMPTS
  const offered = [
    sampleFor(FALLBACK_SAMPLE_PROMPTS, 'imageEdit', 'Sketch to Photo'),
    sampleFor(FALLBACK_SAMPLE_PROMPTS, 'imageEdit', 'Inpaint'),
    sampleFor(FALLBACK_SAMPLE_PROMPTS, 'audio'),
  ]
  expect(offered).toEqual([sketch, edit, undefined])
  // Spaces around a sample are forgiven, added words are not. Blank text is no sample, and one of
  // image editing doesn't count in chat.
  const texts = [` ${chat?.prompt}\n`, `${chat?.prompt} Really?`, '  ', edit?.prompt ?? '']
  expect(texts.map((text) => isSamplePrompt(FALLBACK_SAMPLE_PROMPTS, 'chat', text))).toEqual([
    true,
    false,
    false,
    false,
  ])
})
