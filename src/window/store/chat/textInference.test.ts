/*
 * Opens a window with its defaults and checks that the first local model, its backend and the one
 * preset are active.
 */
import { expect, test } from 'vitest'
import { openChatWindow } from './testing.ts'

test('smoke', async () => {
  const { chat, conversations, presets } = await openChatWindow()
  expect([chat.activeModel, conversations.activeKey.length, presets.activePresetName, chat.backend]).toEqual(['own/small/small.gguf', 13, 'Assistant', 'llamaCPP'])
  console.log(Object.keys(chat).filter(k => !k.startsWith('$') && !k.startsWith('_')).length)
})
