/*
 * Checks how the size in use follows from the requested one as model, backend and retrieval mode
 * change. The watchers behind it are synchronous, so a size can be read right after the assignment
 * that affects it.
 */
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { chatPreset } from '../../../testing/presets.ts'
import { service } from '../../../testing/services.ts'
import { openChatWindow } from '../testing.ts'
import type { ListedModel } from './models.ts'

const models: ListedModel[] = [
  { name: 'large', type: 'llamaCPP', maxContextSize: 131072 },
  { name: 'tiny', type: 'llamaCPP', maxContextSize: 2048 },
]

/** On the partner's build, with a preset that offers its retrieval. */
async function openReader() {
  const opened = await openChatWindow({
    presets: [chatPreset('Reader', { supportsTrevaneKmRag: true })],
    models,
    services: [service('llamacpp-backend', { llamaCppTrevaneArtifactReady: true })],
  })
  opened.backends.llamaCppBuildVariant = 'ssd-offload'
  return opened.chat
}

// The request stays 8192 while 'tiny' cuts the size to 2048, so 'large' gets 8192 back. A typed
// 200000 becomes the new request and is cut to 131072.
test('a small model bounds the size only while it is chosen', async () => {
  const { chat } = await openChatWindow({ models })
  const sizes = ['tiny', 'large'].map((name) => {
    chat.selectModel('llamaCPP', name)
    return [chat.contextSize, chat.requestedContextSize]
  })
  chat.contextSize = 200_000
  expect([...sizes, [chat.contextSize, chat.requestedContextSize]]).toEqual([
    [2048, 8192],
    [8192, 8192],
    [131072, 200_000],
  ])
})

test('a size set for a cloud model is left alone', async () => {
  const { chat } = await openChatWindow({ models })
  chat.backend = 'cloud'
  chat.contextSize = 500_000
  expect(chat.contextSize).toBe(500_000)
})

test('reading whole groups needs room, and gives it back', async () => {
  const chat = await openReader()
  const sizes: number[] = []
  // The floor of 16384 applies to the size, not to the request: 8192 returns with the standard
  // mode. 20000 lies above the floor and stands; 100 is raised to 16384 but remembered, and so is
  // what the last step shows.
  for (const step of [
    { ragMode: 'trevaneKm' },
    { ragMode: 'standard' },
    { ragMode: 'trevaneKm' },
    { contextSize: 20_000 },
    { contextSize: 100 },
    { ragMode: 'standard' },
  ]) {
    Object.assign(chat, step)
    sizes.push(chat.contextSize)
  }
  expect(sizes).toEqual([16384, 8192, 16384, 20_000, 16384, 100])
})

test('a size that was stashed by an older version comes back', async () => {
  const chat = await openReader()
  chat.settingsPerPreset = { Reader: { contextSize: 16384, ragMode: 'trevaneKm', stashedStandardContextSize: 4096 } }
  chat.loadSettingsForActivePreset()
  await nextTick()
  expect([chat.contextSize, chat.stashedStandardContextSize]).toEqual([16384, 4096])
  // Leaving the mode makes the stash the new size and request, and empties it so that it can't be
  // applied twice.
  chat.ragMode = 'standard'
  expect([chat.contextSize, chat.stashedStandardContextSize]).toEqual([4096, null])
})
