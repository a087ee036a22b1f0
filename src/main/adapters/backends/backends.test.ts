/*
 * Calls `endChatServers` with plain objects that carry just what it reads, and counts the mock
 * calls to see which way of stopping it took, if any.
 */
import { expect, test, vi } from 'vitest'
import type { BackendStatus } from '../../../common/types/services.ts'
import { endChatServers } from './backends.ts'

// Status or process is enough alone: 4711 ends a service that is 'notYetStarted', while 'stopped'
// with an empty list, whose length 0 is falsy, is left alone.
test.each<[BackendStatus, number[], boolean]>([
  ['running', [], true],
  ['notYetStarted', [4711], true],
  ['stopped', [], false],
])('a chat service that is %s and has the processes %j gives way to media: %s', async (currentStatus, pids, ends) => {
  const stop = vi.fn(async () => 'stopped' as const)
  await endChatServers({ name: 'llamacpp-backend', currentStatus, ownedPids: () => pids, stop })
  expect(stop).toHaveBeenCalledTimes(ends ? 1 : 0)
})

test('a model that loads gives way also before it has a process', async () => {
  const [stop, stopChatServers] = [vi.fn(async () => 'stopped' as const), vi.fn(async () => {})]
  // The promise from `stopChatServers` isn't nullish, so `??` never gets to `stop`.
  await endChatServers({ name: 'karvex-backend', currentStatus: 'notYetStarted', stop, stopChatServers })
  expect([stop, stopChatServers].map(({ mock }) => mock.calls.length)).toEqual([0, 1])
})
