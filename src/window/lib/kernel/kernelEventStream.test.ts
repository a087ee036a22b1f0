/*
 * Checks which events a store gets around its snapshot, in which order, and what happens when the
 * snapshot fails, comes too late or can't be asked for. `connect` joins a stream to a fake host
 * and notes events as numbers and snapshots as text in one list, `seen`, so their order can be
 * compared.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { KernelSnapshot } from '../../../common/types/kernel.ts'
import { fakeHostApi, kernelSnapshot } from '../../testing/hostApi.ts'
import { connectKernelEventStream } from './kernelEventStream.ts'

function connect(getSnapshot: () => Promise<KernelSnapshot>) {
  const host = fakeHostApi({ 'kernel:getSnapshot': getSnapshot })
  const seen: (string | number)[] = []
  const stream = connectKernelEventStream(
    ({ seq }) => {
      // Noted before the throw, so 8 appears in the list although its handler fails.
      seen.push(seq)
      if (seq === 8) throw new Error('can not digest this one')
    },
    ({ sequence }) => void seen.push(`snapshot ${sequence}`),
  )
  const emit = (seq: number) => host.emit({ type: 'stored', kind: 'media' }, seq)
  return { stream, seen, emit }
}

test('after the snapshot come exactly the events that it lacks, whatever one of them does', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const snapshot = Promise.withResolvers<KernelSnapshot>()
  const { stream, seen, emit } = connect(() => snapshot.promise)
  // These wait for the snapshot. It holds everything up to 6, so 5 and 6 are dropped and 7 is
  // applied after it.
  for (const seq of [5, 6, 7]) emit(seq)
  await flushPromises()
  expect(seen).toEqual([])
  snapshot.resolve(kernelSnapshot({}, 6))
  expect(await stream.ready).toMatchObject({ sequence: 6 })
  emit(8)
  emit(9)
  expect(seen).toEqual(['snapshot 6', 7, 8, 9])
  stream.dispose()
  emit(10)
  expect(seen).toHaveLength(4)
})

// The watermark stays at 0, so 1 and 2 are applied once the request fails, and 3 at once.
test('without a snapshot every event counts, and the failure is told', async () => {
  const { stream, seen, emit } = connect(() => Promise.reject(new Error('not yet')))
  emit(1)
  emit(2)
  await expect(stream.ready).rejects.toThrow('not yet')
  emit(3)
  expect(seen).toEqual([1, 2, 3])
})

// `ready` still resolves after `dispose`, but neither the snapshot nor the waiting event reaches
// the callbacks.
test('a stream that is ended before its snapshot says nothing', async () => {
  const { stream, seen, emit } = connect(async () => kernelSnapshot())
  emit(1)
  stream.dispose()
  await stream.ready
  expect(seen).toEqual([])
})

test('without a bridge there is an empty snapshot and nothing else', async () => {
  vi.stubGlobal('hostApi', undefined)
  await expect(connectKernelEventStream(() => {}).ready).resolves.toEqual(kernelSnapshot())
  vi.unstubAllGlobals()
})
