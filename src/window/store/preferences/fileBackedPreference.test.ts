/*
 * Checks how a preference section is loaded from a file, merged with an older copy in browser
 * storage, and written back after changes. A fake host keeps the file's sections in memory and
 * records each call, so a test can compare the refs, the stored file and the writes that were
 * attempted. Tests set up the file and the old copy first, then bind, then await `init`, and only
 * then change refs. Time is faked, so a delayed write goes out only when a test advances the clock
 * or makes the binding write at once.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import type { IpcMutationResult } from '../../../common/types/rows.ts'
import { fakeHostApi, type FakeHostApi } from '../../testing/hostApi.ts'
import { useErrors } from '../errors.ts'
import {
  makeFileBackedPreference,
  type FileBackedPreference,
  type FileBackedPreferenceOptions,
} from './fileBackedPreference.ts'

/** The preferences file as the main process keeps it. */
let sections: Record<string, unknown>
let host: FakeHostApi
/**
 * Filled by `bind`, so that the teardown can dispose whatever a test created.
 */
let bindings: FileBackedPreference[]

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  setActivePinia(createPinia())
  localStorage.clear()
  bindings = []
  sections = {}
  // The handlers read `sections` when they are called, so a test may assign a new object after
  // this setup. The read hands out a clone; otherwise changing a nested value in a ref would
  // change the pretended file without any write.
  host = fakeHostApi({
    'preferences:read': () => ({ success: true, sections: structuredClone(sections) }),
    'preferences:migrate': (name, payload) => {
      // An existing section wins over an upload, so migrating can't overwrite what the file
      // already has.
      if (!(name in sections)) sections[name] = payload
      return { success: true }
    },
    'preferences:write': (name, value) => {
      sections[name] = value
      return { success: true }
    },
  })
})

afterEach(() => {
  // A binding that stays alive would still react to `beforeunload` and could write into the next
  // test's file.
  for (const binding of bindings) binding.dispose()
  // Global state outlives a test, and a flag left at true would make later tests run as a demo.
  delete globalThis.__ZMBX_DEMO_MODE__
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * A refusal arrives as a resolved result with `success: false`, not as a rejection; the failed
 * write test covers both ways.
 */
const refused = (): IpcMutationResult => ({ success: false, error: 'disk full' })
const codes = () => useErrors().recentErrors.map(({ code, surface }) => `${code} ${surface}`)
const pause = () => vi.advanceTimersByTimeAsync(300)
/**
 * Lists attempts in call order, including those that the host refused, so it can differ from what
 * `sections` holds.
 */
const writes = () => host.callsOf('preferences:write').map(([, value]) => value)
const legacy = (fields: object) => localStorage.setItem('voice', JSON.stringify(fields))

/** A store with two fields, as it stands after its defaults. */
function bind(options: Partial<FileBackedPreferenceOptions> = {}) {
  const speed = ref(1)
  const voices = ref<Record<string, string>>({})
  // The options are spread last, so a test can replace even `refs`; `speed` and `voices` are then
  // bound to nothing.
  const binding = makeFileBackedPreference({
    section: 'speech',
    refs: { speed, voices },
    legacyKey: 'voice',
    ...options,
  })
  bindings.push(binding)
  return { speed, voices, binding, shown: () => ({ speed: speed.value, voices: voices.value }) }
}

test('fields that the file has are taken over, and nothing is written until a change', async () => {
  sections = { speech: { speed: 2 } }
  const { speed, voices, binding, shown } = bind()
  expect(binding.hydrated.value).toBe(false)
  // Two overlapping calls must share one read, which the count of 1 below confirms.
  await Promise.all([binding.init(), binding.init()])
  expect({ shown: shown(), hydrated: binding.hydrated.value, reads: host.callsOf('preferences:read').length }).toEqual({
    shown: { speed: 2, voices: {} },
    hydrated: true,
    reads: 1,
  })
  await pause()
  // A change inside the object has to be noticed too, not only the assignment of a new one.
  voices.value.narrator = 'Ann'
  await pause()
  speed.value = 3
  await pause()
  // The same number and a new object with equal content: values are compared by content, so no
  // third write may follow.
  speed.value = 3
  voices.value = { narrator: 'Ann' }
  await pause()
  expect(writes()).toEqual([
    { speed: 2, voices: { narrator: 'Ann' } },
    { speed: 3, voices: { narrator: 'Ann' } },
  ])
})

test('a damaged field costs no other, and has its default until the next change', async () => {
  sections = { speech: { speed: 2, voices: null } }
  const { speed, voices, binding } = bind()
  await binding.init()
  expect([speed.value, voices.value]).toEqual([2, {}])
})

test.each([
  ['alone', {}, { speed: 5 }, null],
  ["beside another store's fields", { legacySlim: true }, { speed: 5, other: 1 }, '{"other":1}'],
])(
  "an old copy that lies %s is uploaded once, and then taken out of the browser's storage",
  async (_, options, stored, left) => {
    legacy(stored)
    const { binding, shown } = bind(options)
    // The old copy is taken when the binding is made, not in `init`: this later 99 must not show
    // up, and 5 is what gets uploaded.
    legacy({ ...stored, speed: 99 })
    await binding.init()
    await pause()
    expect({ shown: shown(), sections, left: localStorage.getItem('voice'), writes: writes() }).toEqual({
      shown: { speed: 5, voices: {} },
      sections: { speech: { speed: 5 } },
      left,
      writes: [],
    })
  },
)

test('a refused upload keeps the old copy until the file has taken a write', async () => {
  legacy({ speed: 5 })
  host.answer({ 'preferences:migrate': refused })
  const { speed, binding, shown } = bind()
  await binding.init()
  expect({ shown: shown(), left: localStorage.getItem('voice') }).toEqual({
    shown: { speed: 5, voices: {} },
    left: '{"speed":5}',
  })
  // The accepted write now holds the whole section, so the old copy is no longer needed and goes
  // away.
  speed.value = 6
  await pause()
  expect({ sections, left: localStorage.getItem('voice') }).toEqual({
    sections: { speech: { speed: 6, voices: {} } },
    left: null,
  })
  expect(codes()).toEqual(['preferences/migrate-failed silent'])
})

test('a field that the file lacks is filled from the old copy and written once', async () => {
  legacy({ speed: 5, voices: { old: 'Bob' } })
  sections = { speech: { speed: 2 } }
  const { binding } = bind()
  await binding.init()
  await pause()
  // The file's speed of 2 beats the old 5, while the missing voices come from the old copy. As the
  // section exists already, this goes out as a write and not as a migration.
  expect(writes()).toEqual([{ speed: 2, voices: { old: 'Bob' } }])
  expect(host.callsOf('preferences:migrate')).toEqual([])
})

test('after a failed read the first change goes over what the file has, not in its place', async () => {
  legacy({ speed: 5 })
  sections = { speech: { speed: 2, voices: { narrator: 'Ann' } } }
  const answer = host.answer
  answer({ 'preferences:read': () => refused() as never })
  const { speed, voices, binding, shown } = bind({ errorScope: 'voice-settings' })
  await binding.init()
  await pause()
  // With the file unread, the defaults stay: neither the old 5 is shown nor anything written,
  // since a write now could replace values that nobody has seen.
  expect({ shown: shown(), writes: writes(), left: localStorage.getItem('voice') }).toEqual({
    shown: { speed: 1, voices: {} },
    writes: [],
    left: '{"speed":5}',
  })
  answer({ 'preferences:read': () => ({ success: true, sections }) })
  // The change triggers another read. The changed speed wins, and the new voice joins the file's
  // narrator.
  speed.value = 7
  voices.value.mine = 'Eve'
  await pause()
  expect({ shown: shown(), sections }).toEqual({
    shown: { speed: 7, voices: { narrator: 'Ann', mine: 'Eve' } },
    sections: { speech: { speed: 7, voices: { narrator: 'Ann', mine: 'Eve' } } },
  })
  expect(codes()).toEqual(['voice-settings/read-failed silent'])
})

test('a change while the disk refuses the file waits for what the file has', async () => {
  sections = { speech: { perPreset: { Assistant: { model: 'mine', device: 'gpu' }, Painter: { model: 'other' } } } }
  // The read succeeds as a call, but `unread` says that the file's content couldn't be had, so the
  // empty sections don't mean an empty file.
  host.answer({ 'preferences:read': () => ({ success: true, sections: {}, unread: 'refused' }) })
  const perPreset = ref<Record<string, object>>({})
  const readLate = vi.fn<() => void>()
  const { binding } = bind({ refs: { perPreset }, readLate })
  await binding.init()
  perPreset.value.Assistant = { device: 'cpu' }
  await pause()
  // Even an explicit save must not write before the file's content is known.
  await binding.save()
  expect(writes()).toEqual([])

  host.answer({ 'preferences:read': () => ({ success: true, sections: structuredClone(sections) }) })
  // No further change is needed: the read is tried again as time passes. The merge goes into the
  // entries, so Assistant keeps its model from the file and takes only the device from the change.
  await vi.advanceTimersByTimeAsync(3000)
  const joined = { Assistant: { model: 'mine', device: 'cpu' }, Painter: { model: 'other' } }
  expect({ shown: perPreset.value, sections }).toEqual({ shown: joined, sections: { speech: { perPreset: joined } } })
  expect(readLate).toHaveBeenCalledOnce()
})

test('after a failed read a new entry of a list joins those that the file has', async () => {
  const entries = (...names: string[]) => names.map((name) => ({ name }))
  sections = { speech: { saved: entries('Ann', 'Bob') } }
  host.answer({ 'preferences:read': () => refused() as never })
  const saved = ref<{ name: string }[]>([])
  // `entryName` tells which list entries are the same, so the lists can be joined by name instead
  // of one replacing the other.
  const { binding } = bind({ refs: { saved }, entryName: (entry) => (entry as { name: string }).name })
  await binding.init()
  host.answer({ 'preferences:read': () => ({ success: true, sections: structuredClone(sections) }) })
  saved.value = entries('Eve')
  await pause()
  expect(sections).toEqual({ speech: { saved: entries('Ann', 'Bob', 'Eve') } })
})

test('a first change after a failed read is written in the end, also when its first write fails', async () => {
  sections = { speech: { speed: 2, voices: { a: 'A' } } }
  host.answer({ 'preferences:read': () => refused() as never })
  const { speed, binding } = bind()
  await binding.init()
  host.answer({
    'preferences:read': () => ({ success: true, sections: structuredClone(sections) }),
    'preferences:write': refused,
  })
  speed.value = 3
  await pause()
  host.answer({
    'preferences:write': (name, value) => {
      sections[name] = value
      return { success: true }
    },
  })
  // No ref changes after the refused write, so the change must still be pending when the page goes
  // away.
  window.dispatchEvent(new Event('beforeunload'))
  await pause()
  expect(sections).toEqual({ speech: { speed: 3, voices: { a: 'A' } } })
})

test('a failed write is reported, and the next change carries everything', async () => {
  const { speed, binding } = bind()
  await binding.init()
  host.answer({ 'preferences:write': refused })
  speed.value = 2
  await pause()
  // This time the call rejects instead of answering with a failure; both must end in the same
  // report.
  host.answer({ 'preferences:write': () => Promise.reject(new Error('window is going')) })
  speed.value = 3
  await pause()
  expect(codes()).toEqual(['preferences/write-failed silent', 'preferences/write-failed silent'])
  expect(writes()).toEqual([
    { speed: 2, voices: {} },
    { speed: 3, voices: {} },
  ])
})

test('when the page goes away the last change is written at once, also beside a write in flight', async () => {
  const { speed, binding } = bind()
  await binding.init()
  const { promise: gate, resolve: open } = Promise.withResolvers<IpcMutationResult>()
  host.answer({ 'preferences:write': () => gate })
  speed.value = 2
  await pause()
  speed.value = 3
  window.dispatchEvent(new Event('beforeunload'))
  // Checked without awaiting anything after the event: a closing page gives no time for a delay or
  // for the write in flight to finish.
  expect(writes()).toEqual([
    { speed: 2, voices: {} },
    { speed: 3, voices: {} },
  ])
  open({ success: true })
  await pause()
  binding.dispose()
  speed.value = 4
  window.dispatchEvent(new Event('beforeunload'))
  await pause()
  expect(writes().length).toBe(2)
})

test('whoever waits for the file gets the newest change, not only the write in flight', async () => {
  const { speed, binding } = bind()
  await binding.init()
  const { promise: gate, resolve: open } = Promise.withResolvers<IpcMutationResult>()
  host.answer({ 'preferences:write': () => gate })
  speed.value = 2
  await pause()
  speed.value = 3
  // Lets Vue's watchers see the 3 before saving. The clock isn't advanced, so `save` itself has to
  // send it once the write of 2 is through.
  await nextTick()
  const saved = binding.save().then(() => writes().map((value) => (value as { speed: number }).speed))
  open({ success: true })
  expect(await saved).toEqual([2, 3])
  // Nothing has changed since, so another save adds no write.
  await binding.save()
  expect(writes().length).toBe(2)
})

test("what doesn't belong in the file is left out of every write, and changing only that writes nothing", async () => {
  legacy({ speed: 5, voices: { picture: 'data:image/png;base64,AA', narrator: 'Ann' } })
  // `Object(voices)` turns a missing field into an empty object, so the filter also works on a
  // section without voices.
  const toFile = ({ voices, ...rest }: Record<string, unknown>) => ({
    ...rest,
    voices: Object.fromEntries(Object.entries(Object(voices)).filter(([, text]) => !String(text).startsWith('data:'))),
  })
  const { voices, binding } = bind({ toFile })
  await binding.init()
  expect(voices.value.picture).toBe('data:image/png;base64,AA')
  // The ref changes, but what `toFile` returns is the same as before, so there is nothing to
  // write.
  voices.value.picture = 'data:image/png;base64,BB'
  await pause()
  expect({ sections, writes: writes() }).toEqual({
    sections: { speech: { speed: 5, voices: { narrator: 'Ann' } } },
    writes: [],
  })
})

test.each([
  ["the file's values win over the old copy", false, 2, 2],
  ['a Shared Use run shows the old copy and changes no file', true, 5, 1],
])('a file that always has its section: %s', async (_, isDemo, speed, reads) => {
  // The flag has to be set before `bind`. In a demo run the old copy lies in `sessionStorage`,
  // otherwise in `localStorage`; in both cases it is gone afterwards.
  globalThis.__ZMBX_DEMO_MODE__ = isDemo
  const storage = isDemo ? sessionStorage : localStorage
  storage.setItem('voice', '{"speed":5}')
  sections = { speech: { speed: 2, voices: {} } }
  const { binding, shown } = bind({ alwaysMigrateLegacy: true })
  await binding.init()
  await pause()
  expect({
    speed: shown().speed,
    reads: host.callsOf('preferences:read').length,
    left: storage.getItem('voice'),
    writes: writes(),
  }).toEqual({ speed, reads, left: null, writes: [] })
})
