/*
 * Drives the download client against a fake model service, whose records the tests speak one at a
 * time, and checks what callers get back: progress reports, classified errors and the way the run
 * settles. Before each test the window, the service store and the fake are set up anew and the two
 * report lists emptied. The client's own module state isn't reset, so a stop still pending at the
 * end of one test would hold up the next download.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { fakeAiBackend, type FakeAiBackend } from '../../../testing/aiBackend.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import { service } from '../../../testing/services.ts'
import { useBackendServices } from '../../backendServices.ts'
import {
  fetchModelMeta,
  runModelDownload,
  stopModelDownload,
  type ModelDownloadError,
  type ModelDownloadProgress,
} from './client.ts'

const models = ['a', 'b', 'c'].map((name): DownloadModelParam => ({
  repo_id: `own/${name}`,
  type: 'vae',
  backend: 'comfyui',
  model_path: '/m',
}))

let ai: FakeAiBackend
let reports: ModelDownloadProgress[]
let errors: ModelDownloadError[]

beforeEach(async () => {
  reports = []
  errors = []
  freshWindow({ getServices: () => [service('ai-backend')] })
  await useBackendServices().hydrateFromMain()
  ai = fakeAiBackend()
})

/**
 * Wrapping the promise in an object matters: an async function that returned it bare would wait
 * for the download to end, and no test could speak in between.
 */
async function begin(wanted = models) {
  const run = runModelDownload(wanted, {
    onProgress: (report) => void reports.push(report),
    onError: (error) => void errors.push(error),
  })
  // A rejection becomes its message here, so a run that fails before the test awaits it is no
  // unhandled rejection.
  const ended = run.then(
    () => 'done',
    (error: Error) => error.message,
  )
  // Lets the request go out and the client start reading before the first record is spoken.
  await flushPromises()
  return { ended }
}

const completed = (repoId: string) => ({ type: 'download_model_completed', repo_id: repoId })

test('a download is done when every model is there', async () => {
  const { ended } = await begin()
  await ai.say({
    type: 'download_model_progress',
    repo_id: 'own/a',
    percent: 40,
    download_size: '4M',
    total_size: '10M',
    speed: '1M/s',
  })
  // `alive` matches no branch of the client and yields no report. The third completion ends the
  // run without `allComplete`, since 3 of 3 are there; one of three gives 33.3, rounded to a
  // tenth.
  await ai.say(completed('own/a'), { type: 'alive' }, completed('own/b'), completed('own/c'))
  expect(await ended).toBe('done')
  expect(reports).toEqual([
    {
      repoId: 'own/a',
      percent: 40,
      taskPercent: 0,
      completed: 0,
      total: 3,
      downloadSize: '4M',
      totalSize: '10M',
      speed: '1M/s',
    },
    { repoId: 'own/a', percent: 100, taskPercent: 33.3, completed: 1, total: 3 },
    { repoId: 'own/b', percent: 100, taskPercent: 66.7, completed: 2, total: 3 },
    { repoId: 'own/c', percent: 100, taskPercent: 100, completed: 3, total: 3 },
  ])
})

test('a service that has ended is started again, wherever it then listens', async () => {
  const services = [service('ai-backend', { status: 'failed' })]
  freshWindow({
    getServices: () => services,
    startService: () => {
      services[0] = service('ai-backend', { baseUrl: 'http://127.0.0.1:59001' })
      return 'running'
    },
  })
  // The store must know the failed status first, as the client starts the service only when it
  // finds it listed but not running.
  await useBackendServices().hydrateFromMain()
  const { ended } = await begin()
  await ai.say({ type: 'allComplete' })
  expect([await ended, ai.requests.map(({ address }) => address)]).toEqual([
    'done',
    ['http://127.0.0.1:59001/api/downloadModel'],
  ])
})

test('a service that has ended is not started for a stop', async () => {
  const host = freshWindow({ getServices: () => [service('ai-backend', { status: 'failed' })] })
  await useBackendServices().hydrateFromMain()
  await stopModelDownload()
  expect([host.callsOf('startService'), ai.requests]).toEqual([[], []])
})

test('a stream that ends early is no finished download', async () => {
  const { ended } = await begin()
  // Two of three models: the stream runs out, the reading loop falls through, and the client
  // throws.
  await ai.say(completed('own/a'), completed('own/b'))
  ai.end()
  expect(await ended).toBe('The download stopped before it completed.')
})

test('records arrive whole, however the network cuts them', async () => {
  const { ended } = await begin()
  // Covers a record that isn't valid JSON, `data:` inside a value, and `ö` and `ß`, which take two
  // bytes each in UTF-8 and so are split between writes.
  const bytes = new TextEncoder().encode(
    `data:{broken\0data:${JSON.stringify({ ...completed('own/data:größe') })}\0data:{"type":"allComplete"}\0`,
  )
  for (const byte of bytes) ai.write(Uint8Array.of(byte))
  expect([await ended, reports.map(({ repoId }) => repoId)]).toEqual(['done', ['own/data:größe']])
})

test.for([
  {
    record: { err_type: 'not_enough_disk_space', requires_space: '5.00G', free_space: '1.00G' },
    error: {
      errType: 'not_enough_disk_space',
      retryable: false,
      requiresSpace: '5.00G',
      freeSpace: '1.00G',
      message: 'Not enough disk space (requires 5.00G, 1.00G free).',
    },
  },
  {
    record: { err_type: 'download_exception' },
    error: { errType: 'download_exception', retryable: true, message: 'The download failed. It can be resumed.' },
  },
  {
    record: { err_type: 'runtime_error', message: 'File too large: /usb' },
    error: {
      errType: 'runtime_error',
      retryable: false,
      message: 'A runtime error occurred.',
      reason: 'File too large: /usb',
    },
  },
  {
    record: { err_type: 'new' },
    error: { errType: 'unknown_exception', retryable: false, message: 'An unknown error occurred during download.' },
  },
])('an error is told with what can be done: $record.err_type', async ({ record, error }) => {
  // An unlisted `err_type` such as `new` falls to the default case and is reported as
  // `unknown_exception`.
  const { ended } = await begin()
  await ai.say({ type: 'error', ...record })
  expect([await ended, errors]).toEqual([[error.message, error.reason].filter(Boolean).join(' '), [error]])
})

test('the stop that follows an error never hits the next download', async () => {
  const { ended } = await begin()
  const answer = Promise.withResolvers<Response>()
  const { fetch } = globalThis
  // Holds back only the answer to the stop; other addresses go on to the fetch that was in place.
  // The held stop never reaches the fake, so it is absent from the paths below.
  vi.stubGlobal('fetch', (address: string, options: RequestInit) =>
    address.endsWith('/api/stopDownloadModel') ? answer.promise : fetch(address, options),
  )
  await ai.say({ type: 'error', err_type: 'runtime_error' })
  await ended
  await begin()
  // The second download is still waiting for the stop, so only the first has asked.
  expect(ai.pathsAsked()).toEqual(['/api/downloadModel'])
  answer.resolve(new Response('{}'))
  await flushPromises()
  expect(ai.pathsAsked()).toEqual(['/api/downloadModel', '/api/downloadModel'])
})

test('sizes and access come for each model; what the hub does not know is empty', async () => {
  // Sizes are keyed by repository and type, the other two lists by repository alone. `own/b` is in
  // none of them, which gives an empty size and two times false.
  ai = fakeAiBackend({
    '/api/getModelSize': () => ({ sizeList: { 'own/a_vae': '3.20G' } }),
    '/api/isModelGated': () => ({ gatedList: { 'own/a': true } }),
    '/api/isAccessGranted': () => ({ accessList: { 'own/a': true } }),
  })
  expect(await fetchModelMeta(models.slice(0, 2), 'mine')).toEqual([
    { ...models[0], size: '3.20G', gated: true, accessGranted: true },
    { ...models[1], size: '', gated: false, accessGranted: false },
  ])
  // The three questions go out one after another, and the token accompanies only the last two.
  expect(ai.requests.map(({ path, body }) => [path, body])).toEqual([
    ['/api/getModelSize', models.slice(0, 2)],
    ['/api/isModelGated', [models.slice(0, 2), 'mine']],
    ['/api/isAccessGranted', [models.slice(0, 2), 'mine']],
  ])
})

test('a lookup fails with what the service says', async () => {
  // Without a `sizeList` member the answer's `message` becomes the error; lacking that too, it
  // would be `HTTP 503`.
  ai = fakeAiBackend({
    '/api/getModelSize': () => Response.json({ message: 'The hub does not answer' }, { status: 503 }),
  })
  await expect(fetchModelMeta(models)).rejects.toThrow('The hub does not answer')
})
