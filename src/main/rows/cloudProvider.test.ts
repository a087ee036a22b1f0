/*
 * Tests how provider keys are stored and how a provider's models are listed, through the same rows
 * that the window calls. Before each test a new folder, key store, registry and local model
 * endpoint are made; the endpoint answers from a table of paths and records its requests. Tests
 * switch between owner and visitor through one shared flag, then look at the folder, the answers
 * and the recorded headers. Order matters where a key must be saved before the listing that should
 * carry it.
 */
import { statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startModelEndpoint, type ModelEndpoint } from '../../../tests/fakes/modelEndpoint.ts'
import { readTree, temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import type { RequestContext } from '../../shell/types.ts'
import { fetchCloudUpstream, type CloudUpstreamRequest } from '../chat/model/cloudUpstream.ts'
import { createProviderKeys } from '../chat/model/providerKeys.ts'
import { buildCloudProviderRegistry } from './cloudProvider.ts'

// Spying keeps the real file functions at work, yet lets a test make a single call fail.
vi.mock(import('node:fs/promises'), { spy: true })

const context = {} as RequestContext
/** Good enough to see that nothing is stored in the clear. */
const secrets = {
  encrypt: async (text: string) => Buffer.from(text).toReversed(),
  // The reversed bytes are wrapped in a Buffer again because toString on a plain Uint8Array gives
  // numbers joined by commas, not text.
  decrypt: async (bytes: Uint8Array) => Buffer.from(bytes.toReversed()).toString(),
}

let provider: ModelEndpoint
let folder: string
let respond: (response: ServerResponse) => void
let isVisiting: boolean
let keys: ReturnType<typeof createProviderKeys>
let registry: ReturnType<typeof buildCloudProviderRegistry>
beforeEach(async () => {
  folder = temporaryFolder()
  isVisiting = false
  // The flag is passed as a function, so a test can turn the owner into a visitor without building
  // the store anew.
  keys = createProviderKeys(folder, secrets, () => isVisiting)
  registry = buildCloudProviderRegistry({ ...keys, fetchCloudUpstream })
  provider = await startModelEndpoint((response, { path }) => {
    // Comes before the table, since these paths are answered by whatever function the running test
    // has put into respond.
    if (path.startsWith('/endless')) return respond(response)
    const [status, body] = answers[path] ?? [404, 'no such page']
    response.writeHead(status).end(body)
  })
})
afterEach(() => provider.stop())

const models: [status: number, body: string] = [200, '{"data":[{"id":"small"}]}']
/**
 * The keys are the full paths that must be asked for; a wrongly built address falls through to the
 * 404 above and fails its test.
 */
const answers: Record<string, [status: number, body: string]> = {
  '/v1/models': models,
  '/v1beta/openai/models': models,
  '/paas/v4/models': models,
  '/closed/v1/models': [401, '{"error":"no"}'],
  '/page/v1/models': [200, '<html>'],
  '/odd/v1/models': [200, '{"models":[]}'],
  '/bare/v1/models': [200, '[{"id":"small"}]'],
  '/quotes/v1/models': [401, 'wrong key: abc'],
}
const save = (id: string, key: string) => registry['cloudProvider:saveKey'](context, id, key)
const read = (id: string) => registry['cloudProvider:getKey'](context, id)
/**
 * Looks the registry up at each call, so a test that replaces it is served by the new one.
 */
const list = (baseUrl: string, authStyle = 'bearer') =>
  registry['cloudProvider:listModels'](context, 'custom', baseUrl, authStyle)

test('a key is kept encrypted, without the blanks around it, until it is cleared', async () => {
  expect(await save('custom', ' abc\n')).toEqual({ success: true })
  expect(readTree(folder)).toEqual({ 'cloud-provider-custom.json': '{"type":"Buffer","data":[99,98,97]}' })
  // The mask drops the bits for the file type; what remains lets only the file's owner read and
  // write.
  expect(statSync(join(folder, 'cloud-provider-custom.json')).mode & 0o777).toBe(0o600)
  expect(await read('custom')).toBe('abc')
  // Saving a blank key and deleting the key must come to the same. Both are functions so that each
  // runs only after a key has been saved again.
  for (const clear of [() => save('custom', ' '), () => registry['cloudProvider:deleteKey'](context, 'custom')]) {
    await save('custom', 'abc')
    expect([await clear(), await read('custom'), readTree(folder)]).toEqual([{ success: true }, null, {}])
  }
})

test('a key that another program holds for a moment is still there', async () => {
  await save('custom', 'abc')
  // Only the next read fails, with the code for a busy file. The key can still come back only if
  // the store reads again instead of answering null.
  vi.mocked(readFile).mockRejectedValueOnce(Object.assign(new Error('held'), { code: 'EBUSY' }))
  expect(await read('custom')).toBe('abc')
})

test('the key of a Shared Use visitor reaches no file and goes with the visitor, who can delete none of the owner’s', async () => {
  await save('custom', 'abc')
  // Taken while only the owner's key exists, so the comparison below shows both that the visitor's
  // key added no file and that the visitor's deletion removed none.
  const owned = readTree(folder)
  isVisiting = true
  await save('theirs', 'xyz')
  await registry['cloudProvider:deleteKey'](context, 'custom')
  expect([await read('theirs'), readTree(folder)]).toEqual(['xyz', owned])
  keys.forgetVisitor()
  expect(await read('theirs')).toBeNull()
})

test('an id that is no file name reaches no file', async () => {
  // The first file lies exactly where the id "x/settings" would lead if it were put into the file
  // name unchecked.
  writeTree(folder, { 'cloud-provider-x/settings.json': '{}', 'cloud-provider-broken.json': 'no JSON' })
  const id = 'x/settings'
  expect(await save(id, 'abc')).toEqual({ success: false, error: `invalid cloud provider id: ${id}` })
  // Clearing under such an id succeeds because there is no key to remove; the count of two files
  // below shows that nothing was deleted.
  expect([await save(id, ''), await registry['cloudProvider:deleteKey'](context, id)]).toEqual([
    { success: true },
    { success: true },
  ])
  expect([await read(id), await read('broken'), Object.keys(readTree(folder)).length]).toEqual([null, null, 2])
})

// A base address without a version gets /v1/models, so "/bare" is asked at /bare/v1/models, while
// one that ends in a version or in /openai gets only /models. A bare array is accepted like one
// under "data", but one under "models" is not. A base address with a query is refused before
// anything is fetched.
test.each([
  ['', { success: true, data: [{ id: 'small' }] }],
  ['/v1/', { success: true, data: [{ id: 'small' }] }],
  ['/v1beta/openai', { success: true, data: [{ id: 'small' }] }],
  ['/paas/v4', { success: true, data: [{ id: 'small' }] }],
  ['/bare', { success: true, data: [{ id: 'small' }] }],
  ['/closed', { success: false, error: 'HTTP 401', status: 401, body: '{"error":"no"}' }],
  ['/page', { success: false, error: 'invalid json', body: '<html>' }],
  ['/odd', { success: false, error: 'invalid json', body: '{"models":[]}' }],
  ['?a=1', { success: false, error: 'upstream not allowed', coded: { code: 'server/address-refused' } }],
])('the models of a provider at "%s"', async (path, answer) => {
  expect(await list(`${provider.url}${path}`)).toEqual(answer)
})

test('Anthropic is asked for its models in its own way', async () => {
  const asked: unknown[] = []
  // Stands in for the network, so the test sees the request as the row made it.
  const fetchModels = async ({ url, authStyle, init }: CloudUpstreamRequest) => {
    asked.push([url, authStyle, init?.headers])
    return new Response(models[1])
  }
  registry = buildCloudProviderRegistry({ ...keys, fetchCloudUpstream: fetchModels })
  await list('https://api.anthropic.com')
  const headers = { 'anthropic-version': '2023-06-01' }
  // The listing was called with the default "bearer", so the row itself must have changed the
  // style for this host and added the version header.
  expect(asked).toEqual([['https://api.anthropic.com/v1/models', 'x-api-key', headers]])
})

test('a provider whose answer never ends is left', async () => {
  // The response is never ended here, so its close event means that the client has dropped the
  // connection.
  const left = new Promise<void>((resolve) => {
    respond = (response) => {
      const write = () => {
        // Writes until the buffer is full and write returns false; the drain event then starts it
        // again.
        while (response.write('x'.repeat(1_000_000)));
      }
      response.on('drain', write).on('close', resolve)
      write()
    }
  })
  expect(await list(`${provider.url}/endless`)).toMatchObject({
    success: false,
    error: expect.stringContaining('far more') as string,
  })
  // Without a dropped connection this would wait until the test times out, even though the row has
  // already answered.
  await left
})

test('a provider that quotes the key is not quoted with it', async () => {
  await save('custom', 'abc')
  expect(await list(`${provider.url}/quotes`)).toMatchObject({ status: 401, body: 'wrong key: ***' })
})

// The key can be tied to its address in two ways: while it is saved, or afterwards by reading it
// with the address.
test.each([
  ['with its key', (id: string, url: string) => registry['cloudProvider:saveKey'](context, id, 'abc', url)],
  [
    'later',
    async (id: string, url: string) => {
      await save(id, 'abc')
      await registry['cloudProvider:getKey'](context, id, url)
    },
  ],
])('a provider that gets the address of another server, told %s, takes no key there', async (_, keep) => {
  for (const visiting of [false, true]) {
    isVisiting = visiting
    await keep('custom', `${provider.url}/v1`)
    // Another host name for the same endpoint, so it counts as a different server while its
    // requests are still recorded here.
    const elsewhere = provider.url.replace('127.0.0.1', 'localhost')
    for (const url of [elsewhere, provider.url]) await list(url)
    // The other address was asked first and must come without a key, the right one second and with
    // it. The splice empties the record, so the visitor's round starts from nothing.
    expect(provider.requests.splice(0).map(({ headers }) => headers.authorization)).toEqual([undefined, 'Bearer abc'])
    expect(await registry['cloudProvider:getKey'](context, 'custom', elsewhere)).toBeNull()
  }
})

test('the key travels in the one header that the provider wants, and only to the provider', async () => {
  await save('custom', 'abc')
  for (const authStyle of ['bearer', 'x-api-key', 'api-key']) await list(provider.url, authStyle)
  const keyHeaders = provider.requests.map(({ headers }) => [
    headers.authorization,
    headers['x-api-key'],
    headers['api-key'],
  ])
  expect(keyHeaders).toEqual([
    ['Bearer abc', undefined, undefined],
    [undefined, 'abc', undefined],
    [undefined, undefined, 'abc'],
  ])

  // Throws if called, so a refusal with the expected message also proves that the address was
  // judged before the key was read.
  const getKey = () => {
    throw new Error('The key was read')
  }
  const request = { providerId: 'custom', authStyle: 'bearer', getKey }
  const host = provider.url.replace('http://', '')
  // Each pair breaks one rule: a scheme other than HTTP, a user name in the address, a path
  // outside the base, one that leaves it through "..", another host written out or without its
  // scheme, and a trailing blank.
  for (const [baseUrl, url] of [
    ['file:///etc', '/v1/models'],
    [`http://user@${host}`, '/v1/models'],
    [`http://${host}/api`, `http://${host}/other`],
    [`http://${host}/api`, `http://${host}/api/../other`],
    [`http://${host}`, 'http://example.org/v1/models'],
    [`http://${host}`, '//example.org/v1/models'],
    [`http://${host} `, '/v1/models'],
  ] as const) {
    await expect(fetchCloudUpstream({ ...request, baseUrl, url })).rejects.toThrow('upstream not allowed')
  }
  // The three are the listings from the start of the test; none of the refused requests reached
  // the provider.
  expect(provider.requests).toHaveLength(3)
})
