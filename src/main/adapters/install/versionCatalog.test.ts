/*
 * Runs the version catalogue over shipped files in a temporary folder and a fake fetch that
 * answers by file name. `catalogue` builds both and hands back the requests and log lines, so a
 * test can tell where an answer came from and how many requests it cost. A catalogue remembers its
 * outcomes, so every test builds its own, and the tests of that memory ask the same one twice or
 * delete the files beneath it.
 */
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { VersionCatalog } from './versionCatalog.ts'

const version = (version: string) => ({ version })
/**
 * Holds the three entries that the schema requires. No other backend is named, so a lookup of
 * whisper-backend finds nothing here.
 */
const shippedVersions = {
  'comfyui-backend': version('v1'),
  'llamacpp-backend': version('b1'),
  'karvex-backend': { version: '2026.1.0', releaseTag: 'x' },
}
const shippedModel = { name: 'owner/shipped', type: 'karvex' }
const repository = { remoteRepository: 'owner/release' }

/** A catalogue over shipped files and a repository that answers by file name: JSON, a status or an error. */
function catalogue(remote: Record<string, unknown> = {}, shipped: Record<string, unknown> = {}) {
  // A file given in `shipped` replaces the default of the same name as a whole; the contents are
  // not merged.
  const files = { 'backend-versions.json': shippedVersions, 'models.json': [shippedModel], ...shipped }
  const shippedFolder = writeTree(
    temporaryFolder(),
    Object.fromEntries(Object.entries(files).map(([name, content]) => [name, JSON.stringify(content)])),
  )
  const requests: string[] = []
  // All three log levels end in this one list, so a test can tell messages apart by their text
  // alone.
  const lines: string[] = []
  const line = (message: string) => void lines.push(message)
  const catalog = new VersionCatalog({
    shippedFolder,
    version: '1.2',
    log: { info: line, warn: line, error: line },
    fetch: async (url, init) => {
      requests.push(String(url))
      const answer = remote[String(url).split('/').at(-1)!]
      // Behaves like a server that accepts a request and says nothing: it waits for the signal to
      // abort, then rejects with the signal's reason.
      if (answer === 'silence') {
        await once(init?.signal ?? new EventTarget(), 'abort')
        init?.signal?.throwIfAborted()
      }
      if (answer instanceof Error) throw answer
      // A number is a status with an empty body, and a file without an answer gives 404. Anything
      // else, an empty array included, is a successful JSON response.
      return typeof answer === 'number' || answer === undefined
        ? new Response('', { status: Number(answer ?? 404) })
        : Response.json(answer)
    },
  })
  return { catalog, requests, lines, shippedFolder }
}

test('without a repository everything comes from the shipped files, without a request or a warning', async () => {
  // Blanks are trimmed to nothing, an owner can't begin with a dot, and a colon is not allowed in
  // either part, so none of these counts as a repository.
  for (const remoteRepository of ['', '  ', '../other', 'https://example.org/a']) {
    const { catalog, requests, lines } = catalogue()
    const answers = [
      await catalog.resolveModels({ remoteRepository }),
      await catalog.resolveBackendVersion('llamacpp-backend', { remoteRepository }),
      catalog.getGitHubRepoUrl({ remoteRepository }),
    ]
    expect([answers, requests, lines.filter((line) => line.includes('ail'))]).toEqual([
      [[shippedModel], { version: 'b1' }, ''],
      [],
      [],
    ])
  }
})

test('a repository that never answers is given up, and the shipped files serve', async () => {
  // Made before the spy is in place, so it is a genuine signal that fires after 10 ms. The
  // catalogue then gets it instead of its limit of 15 seconds.
  const soon = AbortSignal.timeout(10)
  const limit = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(soon)
  onTestFinished(() => limit.mockRestore())
  const { catalog } = catalogue({ 'models.json': 'silence' })
  expect(await catalog.resolveModels(repository)).toEqual([shippedModel])
})

test("the repository's copy wins for what it names, and is asked for once", async () => {
  // The unknown key is dropped and doesn't spoil the file. The empty model list is a valid answer
  // and wins over the shipped model.
  const { catalog, requests } = catalogue({
    'backend-versions.json': { ...shippedVersions, 'llamacpp-backend': version('b2'), unheard: version('1') },
    'models.json': [],
  })
  const ids = ['llamacpp-backend', 'whisper-backend', 'karvex-backend'] as const
  const versions = await Promise.all(ids.map((id) => catalog.resolveBackendVersion(id, repository)))
  // The second repository is never asked: the outcome of the first request stands, whatever the
  // later settings say.
  const models = [
    await catalog.resolveModels(repository),
    await catalog.resolveModels({ remoteRepository: 'an/other' }),
  ]
  const base = 'https://raw.githubusercontent.com/owner/release/refs/heads/1.2/external/'
  expect([versions, models, requests]).toEqual([
    [{ version: 'b2' }, undefined, shippedVersions['karvex-backend']],
    [[], []],
    [`${base}backend-versions.json`, `${base}models.json`],
  ])
  expect(catalog.getGitHubRepoUrl(repository)).toBe('https://github.com/owner/release/blob/1.2/')
})

// The last answer lacks karvex-backend, which the schema requires, so the whole copy is refused
// and its valid b2 is not used.
test.each([
  ['can’t be reached', new Error('offline')],
  ['has nothing for this version', 404],
  ['holds one bad entry', { 'comfyui-backend': version('v2'), 'llamacpp-backend': version('b2') }],
])('a repository that %s leaves the shipped versions for the whole run', async (_, answer) => {
  const { catalog, requests } = catalogue({
    'backend-versions.json': answer,
    'models.json': [shippedModel, { name: 'x', type: 'festival' }],
  })
  const resolve = () => catalog.resolveBackendVersion('llamacpp-backend', repository)
  // The elements are evaluated from left to right, so the count is taken after both lookups: the
  // second one doesn't try again.
  expect([await resolve(), await resolve(), requests.length]).toEqual([{ version: 'b1' }, { version: 'b1' }, 1])
  expect(await catalog.resolveModels(repository)).toEqual([shippedModel])
})

test('without usable shipped files a lookup fails with its message, and ComfyUI has a version all the same', async () => {
  const { catalog, shippedFolder } = catalogue(
    {},
    { 'models.json': [{ name: 'x' }], 'backend-versions.json': { 'comfyui-backend': 1 } },
  )
  await expect(catalog.resolveModels()).rejects.toThrow('Failed to load models')
  await expect(catalog.resolveBackendVersion('comfyui-backend')).rejects.toThrow('Failed to load backend versions')
  // Unlike the lookups above, these two log the error and return: one without a version, the other
  // with its fixed fallback.
  expect([catalog.getBundledBackendVersionSync('karvex-backend'), catalog.getBundledComfyUiGitRefSync()]).toEqual([
    undefined,
    'v0.17.0',
  ])
  // A new catalogue is needed here, because the first one keeps its rejected promise and would
  // repeat the earlier message.
  rmSync(join(shippedFolder, 'models.json'))
  await expect(
    new VersionCatalog({ shippedFolder, version: '1', log: { info() {}, warn() {}, error() {} } }).resolveModels(),
  ).rejects.toThrow('Models file not found')
})

test('a shipped version is read once and then kept', () => {
  const { catalog, shippedFolder } = catalogue()
  const read = () => [catalog.getBundledBackendVersionSync('karvex-backend'), catalog.getBundledComfyUiGitRefSync()]
  const first = read()
  // With the folder gone, the second read can only be answered from memory.
  rmSync(shippedFolder, { recursive: true })
  expect([first, read()]).toEqual(Array(2).fill([shippedVersions['karvex-backend'], 'v1']))
})
