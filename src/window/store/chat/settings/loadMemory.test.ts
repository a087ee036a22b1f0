/*
 * Changes the chat store in an opened chat window and compares the calls that its host recorded
 * with what the main process should hear. The calls come from Vue watchers, so the tests await a
 * tick between a change and the look at the calls.
 */
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { openChatWindow } from '../testing.ts'

const small = { serviceName: 'llamacpp-backend', llmModelName: 'own/small/small.gguf', contextSize: 8192 }

test('the main process knows the last local choice, and when it rests', async () => {
  const { host, chat } = await openChatWindow()
  const heard = async (change: object) => {
    host.calls.length = 0
    Object.assign(chat, change)
    await nextTick()
    return host.calls.map(([channel, value]) => [channel, value])
  }
  // A cloud backend yields no load, so the middle step sends just the flag. On the way back the
  // flag precedes the load because its watcher is set up first.
  expect([
    await heard({ contextSize: 4096 }),
    await heard({ backend: 'cloud' }),
    await heard({ backend: 'llamaCPP' }),
  ]).toEqual([
    [['rememberChatBackendLoad', { ...small, contextSize: 4096 }]],
    [['setLastChatBackendLoadActive', false]],
    [
      ['setLastChatBackendLoadActive', true],
      ['rememberChatBackendLoad', { ...small, contextSize: 4096 }],
    ],
  ])
})

test("a choice that is taken back isn't remembered", async () => {
  const { host, chat } = await openChatWindow()
  host.calls.length = 0
  const releases = [chat.pauseChatBackendSelectionMemory(), chat.pauseChatBackendSelectionMemory()]
  chat.backend = 'karvex'
  await nextTick()
  releases[0]()
  // A second call of the same release finds isHeld false, so the pauses go from 2 to 1 and stay
  // there instead of reaching 0 under the other holder.
  releases[0]()
  await nextTick()
  expect(host.callsOf('rememberChatBackendLoad')).toEqual([])
  chat.backend = 'llamaCPP'
  releases[1]()
  await nextTick()
  expect(host.callsOf('rememberChatBackendLoad')).toEqual([[small]])
})

test('without a model there is nothing to remember', async () => {
  const { host, chat } = await openChatWindow({ models: [] })
  // Without an active model llmModelName is an empty string, at which the watcher returns.
  chat.contextSize = 2048
  await nextTick()
  expect(host.callsOf('rememberChatBackendLoad')).toEqual([])
})

// The folder of own/eyes/eyes.gguf gives the prefix own/eyes/mmproj: the first path starts with it
// and adds no flag, the other two don't.
test.each([
  ['beside its model', 'own/eyes/mmproj-F16.gguf', '--jinja'],
  ['from another repository', 'maker/eyes/mmproj-F16.gguf', '--jinja --mmproj "maker/eyes/mmproj-F16.gguf"'],
  ['by a name of its own', 'own/eyes/eyes.mmproj.gguf', '--jinja --mmproj "own/eyes/eyes.mmproj.gguf"'],
])('the server is told of a projector that it would not find: one %s', async (_, mmproj, modelArgs) => {
  const { host, chat } = await openChatWindow({
    models: [{ name: 'own/eyes/eyes.gguf', type: 'llamaCPP', mmproj, llamaCppArgs: '--jinja' }],
  })
  host.calls.length = 0
  chat.contextSize = 2048
  await nextTick()
  expect(host.callsOf('rememberChatBackendLoad')).toEqual([[expect.objectContaining({ modelArgs })]])
})
