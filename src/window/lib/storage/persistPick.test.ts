/*
 * Checks that store fields survive in the browser's storage, and what happens when that storage
 * holds nonsense, belongs to a Shared Use run or refuses. Each test fills or replaces the storage
 * first, because `persistPick` restores the fields during the call. It then changes a field and
 * waits for a tick, since the watcher writes only after the change.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { freshWindow } from '../../testing/freshWindow.ts'
import { persistPick } from './persistPick.ts'

beforeEach(() => void freshWindow())
afterEach(() => vi.unstubAllGlobals())

const stored = (storage: Storage) => JSON.parse(storage.getItem('store') ?? 'null')

function fields() {
  const found = { name: ref<string | null>(null), choices: ref<Record<string, string>>({}) }
  persistPick('store', found)
  return found
}

test('the fields come back, and other fields under the key stay', async () => {
  localStorage.setItem('store', JSON.stringify({ name: 'Agent', choices: { Agent: 'fast' }, notUploadedYet: 1 }))
  const { name, choices } = fields()
  expect([name.value, choices.value]).toEqual(['Agent', { Agent: 'fast' }])
  // A change inside the map, not of the ref itself: it is written only because the watcher is
  // deep.
  choices.value.Agent = 'slow'
  await nextTick()
  expect(stored(localStorage)).toEqual({ name: 'Agent', choices: { Agent: 'slow' }, notUploadedYet: 1 })
})

// The last case is a valid record whose null would replace a map; `isSameKind` turns it down.
test.each(['not JSON', '[1]', '{"choices": null}'])(
  '%s under the key: the defaults, and a sound record after the next change',
  async (text) => {
    localStorage.setItem('store', text)
    const { name, choices } = fields()
    expect([name.value, choices.value]).toEqual([null, {}])
    name.value = 'Agent'
    await nextTick()
    expect(stored(localStorage)).toEqual({ name: 'Agent', choices: {} })
  },
)

test('an ephemeral Shared Use run neither sees nor changes what the user has stored', async () => {
  localStorage.setItem('store', JSON.stringify({ name: 'Mine' }))
  // Set before the fields are made, since the storage is chosen anew at each access, the first of
  // which is the restoring.
  globalThis.__ZMBX_DEMO_MODE__ = true
  const { name } = fields()
  expect(name.value).toBeNull()
  name.value = 'Visitor'
  await nextTick()
  expect([stored(localStorage), stored(sessionStorage)]).toEqual([{ name: 'Mine' }, { name: 'Visitor', choices: {} }])
})

test('a storage that refuses everything costs the memory, not the store', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const refuse = () => {
    throw new DOMException('denied')
  }
  // Reading fails while the fields are restored, and both calls fail on the write.
  vi.stubGlobal('localStorage', { getItem: refuse, setItem: refuse })
  const { name } = fields()
  name.value = 'Agent'
  await expect(nextTick()).resolves.toBeUndefined()
})
