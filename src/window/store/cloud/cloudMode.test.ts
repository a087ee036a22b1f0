/*
 * Checks the cloud store against a faked host: which address it asks, when a model list or a key
 * outlives a change, and what the user reads when a fetch fails. Each test opens a fresh window
 * and store through `open`, or through `withModels` when it needs a loaded key and a list to begin
 * with. The fake host's handlers share `keys` and `host` with the test, so a key saved through the
 * store can be read back, and calls can be looked up or answers replaced midway.
 */
import { flushPromises } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import type { CloudModelListFailure } from '../../../common/types/rows.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers, FakeHostApi } from '../../testing/hostApi.ts'
import { cloudModelNames } from '../chat/cloudProviders.ts'
import { useCloudMode } from './cloudMode.ts'

const BASE = 'https://models.example'
let host: FakeHostApi
let keys: Record<string, string>

beforeEach(() => {
  // `loadQuietly` and `refreshModels` report their failures here instead of throwing, so failing
  // answers would otherwise fill the test output.
  vi.spyOn(console, 'info').mockImplementation(() => {})
})

function open(answers: Answers = {}, stored?: object) {
  keys = { custom: 'old' }
  host = freshWindow({
    'cloudProvider:saveKey': (id, key) => {
      // Trimmed as `saveApiKey` trims its cached copy, so that host and store agree. Saving an
      // empty key leaves an empty entry, which `getKey` then answers with null, as for a provider
      // that has no key.
      keys[id] = key.trim()
      return { success: true }
    },
    'cloudProvider:getKey': (id) => keys[id] || null,
    'cloudProvider:deleteKey': () => ({ success: true }),
    'cloudProvider:listModels': () => ({
      success: true,
      data: [{ id: 'small', context_length: 4096 }, { id: '' }, { id: 'large' }],
    }),
    ...answers,
  })
  // Has to be there before `useCloudMode()` runs, because the store takes up its stored state
  // while it is set up.
  if (stored) localStorage.setItem('cloudMode', JSON.stringify(stored))
  return useCloudMode()
}

const listed = (cloud: ReturnType<typeof useCloudMode>) => cloud.selectedProvider?.models

async function withModels() {
  const cloud = open()
  cloud.updateProvider('custom', { baseUrl: `${BASE}/v1` })
  // `saveApiKey` compares with the cached key. Were 'old' not loaded yet, saving the same key
  // again would count as another one and empty the list.
  await cloud.loadApiKey('custom')
  await cloud.fetchModels('custom')
  return cloud
}

test('models are fetched from the address, however it was typed, and the feature remembers them without the key', async () => {
  const cloud = open()
  // Blanks, the slashes at the end and `/v1` all go before the host is asked, which leaves `BASE`.
  cloud.updateProvider('custom', { baseUrl: ` ${BASE}/v1// ` })
  expect(await cloud.fetchModels('custom')).toEqual(['small', 'large'])
  cloud.toggleFeature(true)
  await flushPromises()
  expect(host.callsOf('cloudProvider:listModels')).toEqual([['custom', BASE, 'bearer']])
  // 4096 comes from the fetched list. 'typed' isn't in that list, and a model that nothing is
  // known about is taken to see images.
  expect([cloud.capabilitiesFor('small').contextLength, cloud.capabilitiesFor('typed').supportsVision]).toEqual([
    4096,
    true,
  ])
  expect([cloud.activeProviderApiKey, cloud.activeProviderBaseUrl]).toEqual(['old', BASE])
  const stored = localStorage.getItem('cloudMode')
  // The model list is among the fields handed to `persistPick`, the key cache isn't.
  expect([stored?.includes('large'), stored?.includes('old')]).toEqual([true, false])
})

test('a new model at the head of the list doesn’t take the place of the one that answers, also with a new key', async () => {
  const cloud = await withModels()
  const offer = (...ids: string[]) =>
    host.answer({ 'cloudProvider:listModels': () => ({ success: true, data: ids.map((id) => ({ id })) }) })
  const offered = () => cloudModelNames(cloud.selectedProvider!)
  // 'small' became the usual model with the first fetch. It is still listed, so it stays in front,
  // and the second 'large' is dropped from the names offered, though `fetchModels` returns the
  // list as it came.
  offer('newest', 'large', 'small', 'large')
  expect(await cloud.fetchModels('custom')).toEqual(['newest', 'large', 'small', 'large'])
  expect(offered()).toEqual(['small', 'newest', 'large'])
  // Another key empties the list but hands 'small' on as the usual model, so the next fetch finds
  // it again.
  await cloud.saveApiKey('custom', 'new')
  await cloud.fetchModels('custom')
  expect(offered()).toEqual(['small', 'newest', 'large'])
  // Now 'small' is missing. The host isn't a private one and its list isn't empty, so 'small'
  // remains the usual model without being offered; on a private host 'newest' would take its
  // place.
  offer('newest', 'large')
  await cloud.fetchModels('custom')
  expect([offered(), cloud.selectedProvider?.usualModel]).toEqual([['newest', 'large'], 'small'])
})

test('a new key keeps the model that answers, also when an earlier version has stored it', async () => {
  // No `usualModel` is stored here, so the first entry of the stored list stands in for it before
  // the list is emptied.
  const cloud = open({}, { providers: [{ id: 'custom', name: 'Custom', baseUrl: BASE, models: ['small', 'large'] }] })
  await cloud.saveApiKey('custom', 'new')
  expect(cloud.selectedProvider).toMatchObject({ models: [], usualModel: 'small' })
})

test('a feature that was on comes back with its keys', async () => {
  // The watcher on the switch runs at once during setup, so the keys load without anyone toggling
  // the feature.
  const cloud = open({}, { isFeatureEnabled: true, selectedProviderId: 'custom' })
  await flushPromises()
  expect(cloud.activeProviderApiKey).toBe('old')
})

test('a visitor of a Shared Use station can’t send the owner’s key to an address of their own', async () => {
  open()
  globalThis.__ZMBX_DEMO_MODE__ = true
  // The first provider's id is chosen during setup, so the flag only counts for a store made after
  // it. That id is then a random one, under which the host has no key, though the name is still
  // 'Custom'.
  setActivePinia(createPinia())
  const cloud = useCloudMode()
  cloud.toggleFeature(true)
  await flushPromises()
  expect([cloud.selectedProvider?.name, cloud.activeProviderApiKey]).toEqual(['Custom', undefined])
})

// What counts is the address and key after tidying: `BASE/` and `BASE/v1` are the same server, and
// ' old ' is the cached 'old'. Name and login style aren't compared. No change fetches anew by
// itself, so a forgotten list is still empty when it is checked.
test.each<[string, (cloud: ReturnType<typeof useCloudMode>) => unknown, boolean]>([
  ['the same address typed otherwise', (cloud) => cloud.updateProvider('custom', { baseUrl: `${BASE}/` }), true],
  [
    'another name and way to log in',
    (cloud) => cloud.updateProvider('custom', { name: 'Mine', authStyle: 'api-key' }),
    true,
  ],
  ['the same key', (cloud) => cloud.saveApiKey('custom', ' old '), true],
  ['another host', (cloud) => cloud.updateProvider('custom', { baseUrl: 'https://other.example/v1' }), false],
  ['another key', (cloud) => cloud.saveApiKey('custom', 'new'), false],
  ['no key any more', (cloud) => cloud.saveApiKey('custom', ''), false],
])('%s: are the models kept?', async (_, change, kept) => {
  const cloud = await withModels()
  await change(cloud)
  expect(listed(cloud)).toEqual(kept ? ['small', 'large'] : [])
})

test.each([
  ['localhost:8080', 'http://localhost:8080'],
  ['192.168.1.5:8080/v1', 'http://192.168.1.5:8080'],
  ['server.local', 'http://server.local'],
  ['https://10.0.0.2', 'https://10.0.0.2'],
  ['models.example', 'models.example'],
])('"%s" is asked at %s', async (baseUrl, address) => {
  const cloud = open()
  cloud.updateProvider('custom', { baseUrl })
  await cloud.fetchModels('custom')
  expect(host.callsOf('cloudProvider:listModels')).toEqual([['custom', address, 'bearer']])
})

test('an answer that comes after the address has changed is not stored', async () => {
  const answer = Promise.withResolvers<{ success: true; data: Record<string, unknown>[] }>()
  const cloud = open({ 'cloudProvider:listModels': () => answer.promise })
  cloud.updateProvider('custom', { baseUrl: BASE })
  // Not awaited: the fetch has registered its symbol before its first wait, and the new address
  // then removes it. When the answer comes, the symbols no longer match, so the fetch rejects
  // before it stores anything.
  const fetched = cloud.fetchModels('custom')
  cloud.updateProvider('custom', { baseUrl: 'https://other.example' })
  answer.resolve({ success: true, data: [{ id: 'of the old address' }] })
  await expect(fetched).rejects.toThrow('changed meanwhile')
  expect(listed(cloud)).toEqual([])
})

test('a key that could not be stored changes nothing', async () => {
  const cloud = await withModels()
  host.answer({ 'cloudProvider:saveKey': () => ({ success: false, error: 'No keyring' }) })
  // A refusal is returned before the cache or the list is touched, so the old key and its models
  // remain together.
  expect(await cloud.saveApiKey('custom', 'new')).toEqual({ success: false, error: 'No keyring' })
  expect([cloud.activeProviderApiKey, listed(cloud)]).toEqual(['old', ['small', 'large']])
})

// With a status, the message carries the error and, if there is one, the trimmed body, or just the
// inner message when the body is a JSON error. Without one, it says that the answer wasn't JSON or
// that the provider wasn't reached, followed by the coded reason if the host gave one.
test.each<[CloudModelListFailure, string]>([
  [{ success: false, error: 'HTTP 401', status: 401, body: ' no key ' }, 'Failed to fetch models: HTTP 401 — no key'],
  [{ success: false, error: 'HTTP 500', status: 500, body: '' }, 'Failed to fetch models: HTTP 500'],
  [
    { success: false, error: 'invalid json', body: '<html>' },
    'Provider response was not valid JSON (expected an OpenAI /v1/models list).',
  ],
  [
    { success: false, error: 'refused' },
    'Could not reach the Hybrid Cloud provider. Check the base URL and try again.',
  ],
  [
    {
      success: false,
      error: '',
      coded: { code: 'server/unreachable', values: { server: BASE, reason: 'getaddrinfo ENOTFOUND models.example' } },
    },
    `Could not reach the Hybrid Cloud provider. Check the base URL and try again. — ${BASE} can't be reached (getaddrinfo ENOTFOUND models.example).`,
  ],
  [
    {
      success: false,
      error: 'HTTP 401',
      status: 401,
      body: '{"error":{"message":"Incorrect API key provided: ***.","code":"invalid_api_key"}}',
    },
    'Failed to fetch models: HTTP 401 — Incorrect API key provided: ***.',
  ],
])('%j tells the user: %s', async (answer, userMessage) => {
  const cloud = await withModels()
  host.answer({ 'cloudProvider:listModels': () => answer })
  await expect(cloud.fetchModels('custom')).rejects.toMatchObject({ userMessage, surface: 'inline' })
  // The same failure doesn't reject here: `refreshModels` catches it, and since a list is replaced
  // only after a successful answer, the old one stays.
  await cloud.refreshSelectedProviderModels()
  expect(listed(cloud)).toEqual(['small', 'large'])
})

test('a provider that goes leaves the selection to the first one left', async () => {
  const cloud = open()
  cloud.addProvider({ id: 'second', name: 'Second', baseUrl: BASE })
  // No agent session is set, so this writes the usual provider, which is the one that
  // `removeProvider` moves on to the first of the rest.
  cloud.selectProvider('second')
  await cloud.removeProvider('second')
  expect([cloud.selectedProviderId, host.callsOf('cloudProvider:deleteKey')]).toEqual(['custom', [['second']]])
  await cloud.removeProvider('custom')
  expect(cloud.selectedProviderId).toBe('')
})
