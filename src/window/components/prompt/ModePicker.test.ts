/*
 * Mounts the mode picker in a chat window with six presets and plays pointer, touch and keyboard
 * against a faked clock. `open` loads everything first and returns the stores with helpers: `rest`
 * puts the mouse on a mode, and `after` lets time pass and reads which presets are on show. The
 * waits pin the limits down to the millisecond: 80 ms of rest until presets appear, 150 ms after
 * leaving until they go.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../../store/chat/conversations.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { usePresets } from '../../store/presets.ts'
import { usePromptStore } from '../../store/prompt.ts'
import { useDemoMode } from '../../store/sharedUse/demoMode.ts'
import { toast } from '../../store/toast.ts'
import { chatPreset, comfyPreset } from '../../testing/presets.ts'
import { showModes, standIn } from '../../testing/standIns.ts'
import ModePicker from './ModePicker.vue'

/**
 * The texts of all toasts in the order they came. The mocks write to this one array, so it is
 * emptied before each test, not replaced.
 */
const told: string[] = []

beforeEach(() => {
  told.length = 0
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  for (const kind of ['success', 'error', 'warning'] as const) {
    vi.spyOn(toast, kind).mockImplementation((text: string) => {
      told.push(text)
      return { hide: () => {} }
    })
  }
})
enableAutoUnmount(afterEach)
// `open` loads in real time, so the faked clock of one test must not last into the next.
afterEach(() => {
  vi.useRealTimers()
})

async function open() {
  const chatWindow = await openChatWindow({
    presets: [
      chatPreset('Assistant', { displayPriority: 9 }),
      chatPreset(HOME_AGENT_CHAT_PRESET_NAME, { displayPriority: 5 }),
      chatPreset('Poet'),
      chatPreset('Agent', { agentPreset: true }),
      comfyPreset('Draft Image'),
      comfyPreset('Film', { category: 'create-videos' }),
    ],
  })
  showModes('imageGen')
  await usePresets().loadPresetsFromFiles()
  await flushPromises()
  // Only now, when loading is done; the picker is mounted afterwards, so its delays run on the
  // faked clock.
  vi.useFakeTimers()
  const picker = mount(ModePicker, {
    global: { plugins: [getActivePinia()!] },
    attachTo: document.body,
  })
  const button = (mode: string) => picker.get(`#mode-button-${mode}`)
  return {
    ...chatWindow,
    picker,
    button,
    prompt: usePromptStore(),
    rest: (mode: string) => button(mode).trigger('pointerover', { pointerType: 'mouse' }),
    /** The presets on show, after so many milliseconds. */
    async after(ms: number) {
      // The async form lets promises settle too, so `after(0)` serves as a flush while the clock
      // is faked.
      await vi.advanceTimersByTimeAsync(ms)
      return picker.findAll('[role=toolbar] button').map((tile) => tile.attributes('aria-label'))
    },
  }
}

// Agent is missing from the chat presets, and Film gets no mode button. The rest are sorted by
// priority, 9 before 5 before none.
test('modes and presets without a view are left out', async () => {
  const { picker, rest, after } = await open()
  expect(picker.findAll('[id^=mode-button-]').map((button) => button.text())).toEqual(['Chat', 'Image Gen'])
  await rest('chat')
  expect(await after(80)).toEqual(['Assistant', 'Home Agent', 'Poet'])
})

test('presets come when the pointer rests on a mode, and stay while it travels to them', async () => {
  const { picker, rest, after, button } = await open()
  await rest('chat')
  expect(await after(79)).toEqual([])
  // Moving on to another mode starts the wait anew: the 79 ms spent on Chat don't count towards
  // these 80.
  await rest('imageGen')
  expect(await after(80)).toEqual(['Draft Image'])
  await picker.get('#mode-buttons').trigger('pointerleave')
  await after(149)
  // Arriving 1 ms before the 150 are over calls off the hiding, and the presets then stay for as
  // long as the pointer does.
  await picker.get('.place').trigger('pointerenter')
  expect(await after(500)).toEqual(['Draft Image'])
  await picker.get('.place').trigger('pointerleave')
  expect(await after(150)).toEqual([])

  // A finger can't rest on a button, so a tap shows the presets without delay. An open tour takes
  // them away again.
  await button('chat').trigger('pointerdown', { pointerType: 'touch' })
  await button('chat').trigger('click')
  expect(await after(0)).toEqual(['Assistant', 'Home Agent', 'Poet'])
  useDemoMode().setTourOpen(true)
  expect(await after(0)).toEqual([])
})

test('a button that has moved under the still pointer shows no presets before the pointer moves', async () => {
  const { button, after } = await open()
  const at = { pointerType: 'mouse', screenX: 300, screenY: 700 }
  // Elsewhere, such as on what closes a panel.
  document.body.dispatchEvent(Object.assign(new Event('pointermove', { bubbles: true }), at))
  // The pointer comes over the button at the very screen position where it was last seen, so it
  // was the button that moved. One pixel of real movement, from 300 to 301, starts the usual 80
  // ms.
  await button('chat').trigger('pointerover', at)
  await button('chat').trigger('pointermove', at)
  expect(await after(500)).toEqual([])
  await button('chat').trigger('pointermove', { ...at, screenX: 301 })
  expect(await after(80)).toHaveLength(3)
})

test('presets that lie over what somebody types go with the next key, though the pointer still rests there', async () => {
  const { rest, after } = await open()
  await rest('chat')
  expect(await after(80)).toHaveLength(3)
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
  expect(await after(500)).toEqual([])
})

test('presets that the keyboard has come to are still there when another window has had it', async () => {
  const { picker, button, after } = await open()
  await button('chat').trigger('keydown', { key: 'ArrowUp' })
  await after(0)
  const tile = picker.get<HTMLElement>('[aria-label="Poet"]')
  tile.element.focus()
  // The event is fired while the tile is still the document's active element, which is what
  // happens when the whole window loses focus. The real blur below does start the 150 ms.
  await tile.trigger('focusout')
  expect(await after(500)).toHaveLength(3)
  tile.element.blur()
  expect(await after(150)).toEqual([])
})

test('a preset that can’t be used says why, and no other writes into a thread of the Home Agent', async () => {
  const { picker, rest, after, conversations, presets } = await open()
  const remote = conversations.createConversation({ kind: 'homeAgent' })
  // Returns what is still on show after the click: a refused preset leaves the list open, an
  // accepted one closes it.
  const pick = async (name: string) => {
    await rest('chat')
    await after(80)
    await picker.get(`[aria-label="${name}"]`).trigger('click')
    return after(0)
  }
  expect(await pick('Home Agent')).toHaveLength(3)
  expect(told).toEqual(['Enable the Home Agent in settings to use this preset.'])

  standIn({
    homeAgent: { masterEnabled: true, isAvailable: true, ensureActiveRemoteConversation: () => remote },
  })
  expect(await pick('Home Agent')).toEqual([])
  expect([conversations.activeKey, presets.activePresetName]).toEqual([remote, 'Home Agent'])
  await picker.get('#mode-buttons').trigger('pointerleave')
  await pick('Poet')
  // The thread of the Home Agent was active, so picking Poet must first move to a main one.
  expect(conversations.getThreadKind(conversations.activeKey)).toBe('main')
  expect(told.slice(1)).toEqual(['Switched to Home Agent', 'Switched to Poet'])
})

test('the mode “Chat” stays with the Home Agent while its conversation is open', async () => {
  const { button, conversations, presets } = await open()
  const pick = async (mode: string) => {
    await button(mode).trigger('click')
    await vi.runAllTimersAsync()
    return presets.activePresetName
  }
  expect(await pick('chat')).toBe('Assistant')
  const main = conversations.activeKey
  conversations.activeKey = conversations.createConversation({ kind: 'homeAgent' })
  // The elements are evaluated from left to right, so these are three picks in a row. The detour
  // to images leaves the conversation open, and Chat therefore returns to the Home Agent, not to
  // Assistant.
  expect([await pick('chat'), await pick('imageGen'), await pick('chat')]).toEqual([
    'Home Agent',
    'Draft Image',
    'Home Agent',
  ])
  conversations.activeKey = main
  expect(await pick('chat')).toBe('Assistant')
})
