/*
 * Drives the download queue against a fake service whose downloads and stops end only when a test
 * says so. Each request lands in `runs` with its callbacks, and `log` keeps the order of
 * downloads, aborts and stops. A test settles a run, flushes the promises, then compares outcomes,
 * snapshots and the log. The flush is needed because the queue moves on, and `settled` is heard,
 * in promise callbacks.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test } from 'vitest'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import type { ModelDownloadCallbacks, ModelDownloadError } from './client.ts'
import {
  createModelDownloadQueue,
  type ModelDownloader,
  type ModelDownloadQueue,
  type ModelDownloadWaiter,
} from './queue.ts'

/**
 * The prefix `own/` is four characters long, which the `slice(4)` calls below cut off again.
 */
const model = (name: string, backend: DownloadModelParam['backend'] = 'llama_cpp'): DownloadModelParam => ({
  repo_id: `own/${name}`,
  type: 'ggufLLM',
  backend,
  model_path: '/m',
})
const [X, Y, Z] = ['x', 'y', 'z'].map((name) => model(name))

type Run = ModelDownloadCallbacks & { names: string; signal: AbortSignal; finish(): void; fail(error: Error): void }

let queue: ModelDownloadQueue
/**
 * The queue asks for it anew at each run and stop, so a test can take it away after the queue is
 * built.
 */
let downloader: ModelDownloader | undefined
/** What the service was asked for, in order. */
let log: string[]
let runs: Run[]
/**
 * Resolves the latest stop; until then the queue starts no further download.
 */
let stopped: () => void
let starts: string[]

beforeEach(() => {
  log = []
  runs = []
  starts = []
  downloader = {
    download: (models, options) =>
      new Promise((resolve, reject) => {
        const names = models.map(({ repo_id: id }) => id.slice(4)).join('+')
        log.push(names)
        // An abort is only logged and leaves the promise open. The queue aborts the signal of
        // every run that settles, so `x aborted` also follows a plain success.
        options.signal.addEventListener('abort', () => log.push(`${names} aborted`))
        runs.push({ ...options, names, finish: resolve, fail: reject })
      }),
    stop: () =>
      new Promise((resolve) => {
        log.push('stop')
        stopped = resolve
      }),
  }
  // A new queue counts from 1 again, which lets the tests name ids such as `w-1`.
  queue = createModelDownloadQueue({
    downloader: () => downloader,
    onStart: (label, id) => void starts.push(`${label} ${id}`),
  })
})

/** A waiter that was told yes. */
function want(group: string, ...models: DownloadModelParam[]) {
  const waiter = queue.waiter(group)
  const download = waiter.start(models, group)
  return { waiter, download, outcome: outcomeOf(waiter) }
}

/**
 * A promise can't be asked for its state, so `waits` stands until the outcome is copied over it.
 */
function outcomeOf(waiter: ModelDownloadWaiter) {
  const seen = { state: 'waits' }
  void waiter.settled.then((outcome) => Object.assign(seen, outcome))
  return seen
}

const shown = (group: string) => {
  const wait = queue.snapshot(group)
  return wait && `${wait.status} ${wait.models.map(({ repo_id: id }) => id.slice(4)).join('+')}`
}

test('downloads run one after another, and whoever waits sees how it stands', async () => {
  const [first, second] = [want('a', X), want('b', Y)]
  const report = { repoId: 'own/x', percent: 42, taskPercent: 0, completed: 0, total: 1, speed: '1M/s' }
  runs[0].onProgress?.(report)
  // Waiters and downloads share one counter, so the first waiter is `w-1` and its download `md-2`.
  expect([shown('a'), shown('b'), queue.snapshot('a')?.progress, first.waiter.id, first.download]).toEqual([
    'downloading x',
    'queued y',
    report,
    'w-1',
    'md-2',
  ])
  runs[0].finish()
  await flushPromises()
  expect([log, first.outcome, shown('a'), shown('b'), second.outcome.state]).toEqual([
    ['x', 'x aborted', 'y'],
    { state: 'done' },
    undefined,
    'downloading y',
    'waits',
  ])
})

test('a model that is on its way is waited for, and only the rest is downloaded', async () => {
  want('a', X)
  const waiter = queue.waiter('b')
  // The repeated Y is answered once. The x with another backend has another key, so the running
  // download doesn't cover it.
  expect(waiter.attach([X, Y, Y, model('x', 'karvex')])).toEqual([Y, model('x', 'karvex')])
  waiter.start([X, Y], 'b')
  const outcome = outcomeOf(waiter)
  expect([shown('b'), starts]).toEqual(['downloading x+y', ['a w-1', 'b w-3']])
  runs[0].finish()
  await flushPromises()
  expect([log.at(-1), outcome.state]).toEqual(['y', 'waits'])
  runs[1].finish()
  await flushPromises()
  expect(outcome).toEqual({ state: 'done' })
})

test('a wait whose question is open cannot be done, but can fail', async () => {
  want('a', X)
  want('a', Y)
  const [patient, unlucky] = [queue.waiter('b'), queue.waiter('b')]
  const outcomes = [patient, unlucky].map(outcomeOf)
  // Neither waiter has said yes, so both are still held. That keeps the first from being done when
  // X ends, but a failure settles a held waiter too.
  patient.attach([X])
  unlucky.attach([Y])
  runs[0].finish()
  await flushPromises()
  runs[1].fail(new Error('gone'))
  await flushPromises()
  expect(outcomes).toEqual([{ state: 'waits' }, { state: 'failed', error: new Error('gone') }])
  // A settled waiter has no record left, so its yes queues nothing and Z never reaches the log.
  expect(unlucky.start([Z], 'b')).toBeUndefined()
  patient.release()
  await flushPromises()
  expect([outcomes[0], log]).toEqual([{ state: 'done' }, ['x', 'x aborted', 'y', 'y aborted']])
})

test('only the last one to leave ends a download, and the next waits until the service has stopped', async () => {
  const [first, second] = [want('a', X), want('b', X)]
  want('c', Y)
  // X still has a waiter after this, so it runs on. The second to leave empties the list, which
  // aborts the run and asks the service to stop.
  first.waiter.detach()
  expect(log).toEqual(['x'])
  second.waiter.detach()
  // The cancelled download has already left the queue, so this late rejection changes no outcome.
  runs[0].fail(new Error('aborted'))
  await flushPromises()
  expect([log, first.outcome, second.outcome]).toEqual([
    ['x', 'x aborted', 'stop'],
    { state: 'cancelled' },
    { state: 'cancelled' },
  ])
  stopped()
  await flushPromises()
  expect(log.at(-1)).toBe('y')
})

test('cancelling ends a download for everybody; one that still waits costs the running one nothing', async () => {
  want('a', X)
  const [one, other] = [want('b', Y), want('c', Y)]
  // Both requests for Y share the download at index 1. It is still queued, so the service is
  // neither aborted nor stopped.
  queue.cancel(queue.downloads[1].id)
  await flushPromises()
  expect([one.outcome.state, other.outcome.state, log]).toEqual(['cancelled', 'cancelled', ['x']])
})

test('a failure reaches everybody with its reason, and ends what only they still needed', async () => {
  const full: ModelDownloadError = {
    errType: 'not_enough_disk_space',
    retryable: false,
    message: 'full',
    requiresSpace: '5G',
    freeSpace: '1G',
  }
  const both = queue.waiter('a')
  // Two yeses make one waiter wait for two downloads. When X fails, the waiter leaves Y as well,
  // and Y, with nobody left, is dropped before it runs.
  both.start([X], 'a')
  both.start([Y], 'a')
  const outcomes = [outcomeOf(both), want('b', X).outcome]
  // The detail comes ahead of the rejection; the queue keeps it and adds it to the outcome once
  // the promise fails.
  runs[0].onError?.(full)
  runs[0].fail(new Error('full'))
  await flushPromises()
  const failed = { state: 'failed', error: new Error('full'), detail: full }
  expect([outcomes, queue.downloads, log]).toEqual([[failed, failed], [], ['x', 'x aborted']])
})

test('without a downloader everything fails, and nothing seems done', async () => {
  downloader = undefined
  // Each download fails inside `start`, before anyone listens; `settled` keeps the outcome for
  // later.
  const outcomes = [want('a', X).outcome, want('b', Y).outcome]
  await flushPromises()
  const failed = { state: 'failed', error: new Error('No model downloader is available') }
  expect(outcomes).toEqual([failed, failed])
})

test('a group that is gone waits for nothing', async () => {
  const [gone, stays] = [want('a', X, Y), want('b', Z)]
  queue.detachGroup('a')
  // The stop was requested synchronously while the group was detached, so its resolver is already
  // set here.
  stopped()
  await flushPromises()
  expect([gone.outcome.state, stays.outcome.state, log]).toEqual([
    'cancelled',
    'waits',
    ['x+y', 'x+y aborted', 'stop', 'z'],
  ])
})

test('a follower hears of one download what happens from then on', async () => {
  const { download } = want('a', X)
  const heard: unknown[] = []
  const note = (what: string) => (detail?: unknown) => void heard.push([what, detail])
  // X began inside `want`, before this listener was added, so no start is heard.
  queue.watchDownload(download!, { onStart: note('start'), onProgress: note('progress'), onSettled: note('settled') })
  queue.watchDownload('md-9', { onStart: note('nobody') })
  runs[0].onProgress?.({ repoId: 'own/x', percent: 1, taskPercent: 0, completed: 0, total: 1 })
  runs[0].finish()
  await flushPromises()
  expect(heard).toEqual([
    ['progress', { repoId: 'own/x', percent: 1, taskPercent: 0, completed: 0, total: 1 }],
    ['settled', { state: 'done' }],
  ])
})
