/*
 * Opens a chat window for each case and reads which preset ended up active. What the last run left
 * behind comes in by two routes: the active name through localStorage, the last used names through
 * the stored values. Later tests add conversations from the host, which must not change the
 * choice, and a catalogue that arrives in steps.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { asFiles, chatPreset, comfyPreset } from '../../../testing/presets.ts'
import { openChatWindow } from '../testing.ts'

/**
 * Home Agent outranks First by 99 to 9 but is kept out of the picker, so First wins only while
 * such presets are no candidates.
 */
const presets = [
  comfyPreset('Draft Image'),
  chatPreset('Plain'),
  chatPreset('First', { displayPriority: 9, maxNewTokens: 99 }),
  chatPreset('Listen', { category: 'audio', sttPreset: true }),
  chatPreset('Home Agent', { excludeFromChatPresetPicker: true, displayPriority: 99 }),
]

// The active name survives if it is selectable, as Listen does although Plain was used last.
// Otherwise the last used chat preset is taken, and when that is missing too, as Gone is, the
// highest priority decides.
test.each([
  ['nothing was active', null, {}, 'First'],
  ['another one was used last', null, { chat: 'Plain' }, 'Plain'],
  ['an image preset was active', 'Draft Image', {}, 'First'],
  ['the Home Agent was active', 'Home Agent', {}, 'First'],
  ['the active preset is gone', 'Gone', { chat: 'Gone' }, 'First'],
  ['a speech preset was active', 'Listen', { chat: 'Plain' }, 'Listen'],
])(
  'the window starts with a preset of the pickers when %s',
  async (_, activePresetName, lastUsedPresetName, started) => {
    const opened = await openChatWindow({
      presets,
      stored: { presets: { lastUsedPresetName } },
      before: () => localStorage.setItem('presets', JSON.stringify({ activePresetName })),
    })
    expect(opened.presets.activePresetName).toBe(started)
  },
)

test('the preset that was chosen last stays, whatever an old question without an answer was asked with', async () => {
  const thread = {
    id: '100',
    meta: { presetName: 'Plain', variant: null },
    ragHashes: [],
    messages: [{ role: 'user' }],
  }
  const opened = await openChatWindow({
    presets,
    answers: { 'conversations:bootstrap': () => ({ status: 'ok', lastMainKey: '100', threads: [thread] }) },
    before: () => localStorage.setItem('presets', JSON.stringify({ activePresetName: 'First' })),
  })
  expect(opened.presets.activePresetName).toBe('First')
})

test('an agent that was on screen is there again, whatever the latest chat was about', async () => {
  const meta = { presetName: 'Plain', variant: null, kind: 'main' as const }
  const hello = { id: 'hello', role: 'user' as const, parts: [{ type: 'text' as const, text: 'Hello' }] }
  const thread = { id: '1', meta, ragHashes: [], messages: [hello], updatedAt: 1 }
  const opened = await openChatWindow({
    presets: [...presets, chatPreset('Agent', { agentPreset: true })],
    answers: { 'conversations:bootstrap': () => ({ status: 'ok', threads: [thread], lastMainKey: '1' }) },
    before: () => localStorage.setItem('presets', JSON.stringify({ activePresetName: 'Agent' })),
  })
  expect(opened.presets.activePresetName).toBe('Agent')
})

test('it waits for a chat preset, and decides once', async () => {
  // Listen alone is selectable but no chat preset, so nothing is chosen and the decision stays
  // open for the next catalogue.
  const { host, chat, presets: store } = await openChatWindow({ presets: presets.slice(3, 4) })
  expect(store.activePresetName).toBe(null)
  host.answer({ reloadPresets: () => asFiles(...presets) })
  await store.loadPresetsFromFiles()
  await flushPromises()
  expect([store.activePresetName, chat.maxTokens]).toEqual(['First', 99])
  // An empty name would bring First back if the decision were still open.
  store.activePresetName = null
  host.answer({ reloadPresets: () => asFiles(...presets.slice(1)) })
  await store.loadPresetsFromFiles()
  await flushPromises()
  expect(store.activePresetName).toBe(null)
})
