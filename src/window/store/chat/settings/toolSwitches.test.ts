/*
 * Checks, on the store of an opened chat window, when answers may be spoken and which workflow
 * fills a slot.
 */
import { expect, test } from 'vitest'
import { openChatWindow } from '../testing.ts'

test("spoken answers need the voice, the tools and the preset's consent", async () => {
  const { chat } = await openChatWindow()
  Object.assign(chat, { zmbxToolsEnabled: true })
  chat.settingsPerPreset = {
    ...chat.settingsPerPreset,
    'Guide:Loud': { speakReplies: true },
    Mute: { speakReplies: true, zmbxToolsEnabled: false },
  }
  const allowed = () =>
    [undefined, 'Home Agent', 'Guide', 'Mute', 'Other'].map((name) => chat.speakRepliesAllowed(name))
  // Without a name the live speakReplies counts, which is off here. Home Agent speaks by default,
  // Guide through its stored variant, and Mute's own switch overrides the live tools.
  const first = allowed()
  chat.setBuiltinToolEnabled('synthesizeTextToSpeech', false)
  expect([first, allowed()]).toEqual([
    [false, true, true, false, false],
    [false, false, false, false, false],
  ])
})

test('a slot takes the chosen workflow, else its usual one, else the first', async () => {
  const { chat } = await openChatWindow()
  // Gone isn't among the available ones, so Draft Image is taken although HD comes first.
  chat.setDefaultWorkflow('comfyUI:image', 'Gone')
  chat.setDefaultWorkflow('comfyUI:video', 'Slow')
  expect([
    chat.getDefaultWorkflow('comfyUI:image', ['HD', 'Draft Image']),
    chat.getDefaultWorkflow('comfyUI:video', ['Quick', 'Slow']),
    chat.getDefaultWorkflow('comfyUI:model3d', ['One']),
    chat.getDefaultWorkflow('comfyUI:image', []),
  ]).toEqual(['Draft Image', 'Slow', 'One', null])
})
