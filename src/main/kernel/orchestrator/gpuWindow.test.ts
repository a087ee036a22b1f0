/*
 * Exercises the GPU record of createGpuWindow against scripted backends. Each test sets how
 * stopping the chat servers, freeing image memory and reloading the chat model turn out, then
 * takes and releases the GPU and checks who owns it and what was warned. Chat work and further
 * media runs are always reported as absent, so taking doesn't poll and releasing starts the return
 * at once.
 */
import { expect, test } from 'vitest'
import { createGpuWindow } from './gpuWindow.ts'

const fail = (what: string) => async () => {
  throw new Error(what)
}
const done = async () => {}

function build(gpu: {
  stopChatForMedia(): Promise<void>
  freeComfyMemory(): Promise<void>
  restartChatBackend(unwanted: AbortSignal): Promise<void>
}) {
  const warnings: string[] = []
  const gpuWindow = createGpuWindow({
    gpu: { ...gpu, chatRequestsOpen: () => 0 },
    chatInUse: () => false,
    mediaWork: () => false,
    warn: (message) => void warnings.push(message),
    sleep: done,
  })
  return { gpuWindow, warnings, takeForMedia: () => gpuWindow.acquireForMedia(undefined, new AbortController().signal) }
}

test('when the chat servers do not stop, the run fails and the chat models keep the GPU', async () => {
  const { gpuWindow, takeForMedia } = build({
    stopChatForMedia: fail('hangs'),
    freeComfyMemory: done,
    restartChatBackend: done,
  })
  await expect(takeForMedia()).rejects.toThrow('hangs')
  expect(gpuWindow.isWithChat()).toBe(true)
})

test('a failed return is logged and keeps no chat waiting', async () => {
  const { gpuWindow, warnings, takeForMedia } = build({
    stopChatForMedia: done,
    freeComfyMemory: fail('gone'),
    restartChatBackend: fail('no memory'),
  })
  await takeForMedia()
  gpuWindow.releaseFromMedia()
  // releaseFromMedia returns before the reload has ended; this wait settles only after both
  // failures were caught and logged.
  await gpuWindow.awaitChatWindow()
  expect(warnings).toEqual([
    'Freeing image models failed: Error: gone',
    'Could not load the chat model again after generating: Error: no memory',
  ])
})

test('the next picture doesn’t wait for a chat model that nobody needs', async () => {
  const begun = Promise.withResolvers<void>()
  const { gpuWindow, warnings, takeForMedia } = build({
    stopChatForMedia: done,
    freeComfyMemory: done,
    restartChatBackend(unwanted) {
      begun.resolve()
      return new Promise((_loaded, reject) => unwanted.addEventListener('abort', () => reject(new Error('Stopped'))))
    },
  })
  await takeForMedia()
  gpuWindow.releaseFromMedia()
  // The reload frees image memory first. Without this wait the abort would fire before the stub
  // listens for it, and its promise would stay pending.
  await begun.promise
  await takeForMedia()
  expect([gpuWindow.isWithChat(), warnings]).toEqual([false, []])
})
