/*
 * Tests the chat settings panel against a chat window with faked host answers, and the document
 * library on its own. `open` builds the window with one local model and two services, makes the
 * first preset active, mounts the panel and returns the stores along with helpers that read or use
 * its drop-downs by their accessible name. Most tests change something through the panel and then
 * compare the chat store with what is shown. Some hold back an answer of the host to check what
 * happens when it comes late or a button is pressed twice.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TRADE_SHOW_OPTIONS } from '../../../../common/lib/sharedUse/options.ts'
import { openChatWindow, type ChatWindowOptions } from '../../../store/chat/testing.ts'
import { useCloudMode } from '../../../store/cloud/cloudMode.ts'
import { toast } from '../../../store/toast.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import { chatPreset, comfyPreset } from '../../../testing/presets.ts'
import { service } from '../../../testing/services.ts'
import DropDownNew from '../../widgets/menu/DropDownNew.vue'
import DocumentLibrary from './DocumentLibrary.vue'
import SettingsChat from './SettingsChat.vue'

beforeEach(() => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
// Panels are attached to the page, so one left mounted would be found by the document-wide
// searches of later tests.
enableAutoUnmount(afterEach)

/** Hybrid Cloud is on, with one provider. */
const withCloud: ChatWindowOptions = {
  answers: {
    'cloudProvider:getKey': () => null,
    'cloudProvider:listModels': () => ({ success: false, error: 'offline' }),
  },
  // Sets up the cloud store by hand: the feature is on and there is one provider, while its model
  // list can't be fetched.
  before() {
    const cloudMode = useCloudMode()
    cloudMode.isFeatureEnabled = true
    cloudMode.providers = [{ id: 'custom', name: 'Mine', baseUrl: 'https://example.org/v1', models: [] }]
  },
}

/**
 * Options given by a test replace the defaults whole, not entry by entry: passing `services` drops
 * both services listed here.
 */
async function open(options: ChatWindowOptions = {}) {
  const chatWindow = await openChatWindow({
    services: [service('llamacpp-backend'), service('karvex-backend', { status: 'notInstalled' })],
    models: [
      {
        name: 'own/small/small.gguf',
        type: 'llamaCPP',
        downloaded: true,
        isPredefined: true,
        supportsToolCalling: true,
        maxContextSize: 32768,
      },
    ],
    ...options,
  })
  // The preset has to be active before its settings are loaded, and both before the panel is
  // mounted, so that the first drawing already shows them.
  chatWindow.presets.activePresetName = chatWindow.presets.presets[0].name
  chatWindow.chat.loadSettingsForActivePreset()
  const panel = mount(SettingsChat, { global: { plugins: [getActivePinia()!] }, attachTo: document.body })
  await flushPromises()
  // Looks the list up anew on each call, as lists come and go with the chosen backend.
  const pick = (name: string) =>
    panel.findAllComponents(DropDownNew).find((list) => list.vm.$attrs['aria-label'] === name)
  return {
    ...chatWindow,
    panel,
    // Marks active entries with ` *`. The answer is undefined when the panel has no such list,
    // which is how tests tell a hidden list from an empty one.
    entries: (name: string) =>
      pick(name)
        ?.props('items')
        .map(({ label, active }) => `${label}${active ? ' *' : ''}`),
    choose: async (name: string, value: string) => {
      pick(name)?.vm.$emit('change', value)
      await flushPromises()
    },
    labels: () => panel.findAll('label').map((label) => label.text()),
  }
}

// The order is that of the preset, except that the cloud moves to the end: karvex, cloud, llamaCPP
// becomes Karvex, llamaCPP, Hybrid Cloud. A single backend leaves no list at all. In the last row
// the cloud is switched on, but the preset doesn't name it, so it adds no second choice.
test.each<[string, ChatWindowOptions, string[] | undefined]>([
  [
    'those of the preset',
    { presets: [chatPreset('A', { backends: ['llamaCPP', 'karvex'] })] },
    ['llamaCPP - GGUF *', 'Karvex'],
  ],
  [
    'providers last, once',
    { presets: [chatPreset('A', { backends: ['karvex', 'cloud', 'llamaCPP'] })], ...withCloud },
    ['Karvex', 'llamaCPP - GGUF *', 'Hybrid Cloud *'],
  ],
  [
    'none that this version can’t install',
    { presets: [chatPreset('A', { backends: ['llamaCPP', 'karvex'] })], services: [service('llamacpp-backend')] },
    ['llamaCPP - GGUF *'],
  ],
  [
    'no providers while they are switched off',
    { presets: [chatPreset('A', { backends: ['llamaCPP', 'cloud'] })] },
    ['llamaCPP - GGUF *'],
  ],
  ['no choice where there is one', { presets: [chatPreset('A', { backends: ['llamaCPP'] })], ...withCloud }, undefined],
])('the backends offered: %s', async (_, options, expected) => {
  expect((await open(options)).entries('Backend')).toEqual(expected)
})

test('a provider takes the place of the device, and of what only local models have', async () => {
  const { chat, panel, choose, entries } = await open({
    presets: [chatPreset('A', { backends: ['llamaCPP', 'cloud'] })],
    ...withCloud,
  })
  // Three things that change together: the context size field, the list of providers and whether
  // there is a list of devices.
  const shown = () => [panel.find('#chat-context-size').exists(), entries('Provider'), entries('Device') !== undefined]
  const before = shown()
  await choose('Backend', 'cloud')
  expect([before, chat.backend, shown()]).toEqual([[true, undefined, true], 'cloud', [false, ['Mine *'], false]])
})

// The size is held between 512 and the model's own maximum, 32768: 300 rises to the first and
// 200000 falls to the second. `12k` isn't taken for 12000 but ends at the lower bound. An empty
// field returns to 8192 and doesn't count as edited by the user.
test.each([
  ['300', 512],
  ['200000', 32768],
  ['12k', 512],
  ['', 8192],
  ['4096', 4096],
])('typing the context size %j makes it %i', async (typed, size) => {
  const { chat, panel } = await open()
  const field = panel.get<HTMLInputElement>('#chat-context-size')
  await field.setValue(typed)
  await field.trigger('blur')
  expect([chat.contextSize, field.element.value, chat.contextSizeEdited]).toEqual([size, String(size), typed !== ''])
})

test('a context size can be typed with an input method that is on', async () => {
  const { chat, panel } = await open()
  const field = panel.get<HTMLInputElement>('#chat-context-size')
  // Full-width digits, as an input method for East Asian text writes them. While the text is being
  // composed the field must keep it exactly, since rewriting it would break the composition. Only
  // leaving the field turns `４０９６` into 4096.
  for (const text of ['４', '４０９６']) {
    field.element.value = text
    await field.trigger('input', { isComposing: true })
    expect(field.element.value).toBe(text)
  }
  await field.trigger('blur')
  expect([chat.contextSize, field.element.value]).toEqual([4096, '4096'])
})

test.each(['context-size', 'max-tokens'])(
  '%s stays as typed while the user looks into another window',
  async (name) => {
    const { panel } = await open()
    const field = panel.get<HTMLInputElement>(`#chat-${name}`)
    // An emptied field shows best whether it was left alone, because leaving it in earnest would
    // put a number back.
    await field.setValue('')
    // The page then tells the field that it is left, and keeps it as the active one.
    const active = vi.spyOn(document, 'activeElement', 'get').mockReturnValue(field.element)
    await field.trigger('blur')
    active.mockRestore()
    expect(field.element.value).toBe('')
  },
)

// Draft Image is the one taken by itself although Sketch comes first in the list. Once it is
// switched off, the mark passes to Sketch, and the summary falls from 3/3 to 2/3. Film counts in
// the total but has no mark among the choices.
test('the workflows of a tool: how many are on, and which is taken by itself', async () => {
  const create = { toolCategory: 'create-images' }
  const { chat, panel } = await open({
    presets: [
      chatPreset('A', { showTools: true, toolsEnabledByDefault: true }),
      comfyPreset('Sketch', create),
      comfyPreset('Draft Image', create),
      comfyPreset('Film', { toolCategory: 'create-videos', mediaType: 'video' }),
    ],
  })
  const summary = () => panel.get('.summary')
  await summary().trigger('click')
  // The accessible name of a mark starts with the workflow's name and a colon; only the part
  // before the colon is compared.
  const defaults = () =>
    panel
      .findAll('[role=radio]')
      .map((mark) => `${mark.attributes('aria-label')?.split(':')[0]} ${mark.attributes('aria-checked')}`)
  const states = [[summary().text(), defaults()]]
  chat.setWorkflowPresetEnabled('Draft Image', false)
  await flushPromises()
  states.push([summary().text(), defaults()])
  expect(states).toEqual([
    ['3/3 enabled', ['Sketch false', 'Draft Image true']],
    ['2/3 enabled', ['Sketch true', 'Draft Image false']],
  ])

  // One switch governs both speech tools. They start enabled by the preset, so a single click
  // turns both off.
  await panel.get('#builtin-tool-speech').trigger('click')
  expect(['synthesizeTextToSpeech', 'transcribeAudio'].map(chat.isBuiltinToolEnabled)).toEqual([false, false])
})

test('a window is chosen for screenshots, which switches the tool on; a late list takes nothing back', async () => {
  vi.spyOn(toast, 'success').mockImplementation(() => ({ hide: () => {} }))
  const editor = [{ id: '7', name: 'Editor', thumbnailDataUrl: null }]
  const slow = Promise.withResolvers<typeof editor>()
  // The first request for the list hangs until the test resolves it; later ones are answered at
  // once.
  const listWindows = vi.fn(async () => editor).mockReturnValueOnce(slow.promise)
  const { chat, panel } = await open({
    presets: [chatPreset('A', { showTools: true, toolsEnabledByDefault: true })],
    answers: {
      'screenshot:getPermissionStatus': () => ({ platform: 'linux', status: 'granted' }),
      'screenshot:listWindows': listWindows,
    },
  })
  await panel
    .findAll('button')
    .find((button) => button.text() === 'Select window…')!
    .trigger('click')
  await flushPromises()
  // Searches the whole page and not just the panel, since a dialog may be drawn outside it.
  const press = (name: string) =>
    [...document.querySelectorAll('button')].find((button) => button.textContent?.trim() === name)!.click()
  press('Refresh')
  await flushPromises()
  press('Editor')
  // The first list arrives after a refresh and after the choice. It must not clear the selection,
  // or there would be no window to confirm in the next step.
  slow.resolve(editor)
  await flushPromises()
  press('Use this window')
  await flushPromises()
  // The store keeps the id and the name only, not the thumbnail.
  expect([chat.screenshotWindow, chat.isBuiltinToolEnabled('captureScreenshot'), panel.text()]).toEqual([
    { id: '7', name: 'Editor' },
    true,
    expect.stringContaining('Change window…'),
  ])
})

test('the documents panel ticks all or none, and says so when it is some', async () => {
  const file = (name: string) => ({
    filename: name,
    filepath: `/${name}`,
    type: 'txt' as const,
    splitDB: [],
    hash: name,
    isChecked: false,
  })
  const { chat, panel } = await open({
    services: [service('llamacpp-backend')],
    answers: { 'ragDocuments:read': () => ({ success: true, section: { ragList: [file('a.txt'), file('b.txt')] } }) },
    presets: [chatPreset('A', { enableRAG: true })],
  })
  // The button that unfolds the documents has no `aria-haspopup`, which sets it apart from buttons
  // that open menus.
  const button = () => panel.get('[aria-expanded]:not([aria-haspopup])')
  // One of two files is ticked, which gives the count in `Documents (1)` and puts the common box
  // into its mixed state.
  chat.updateFileCheckStatus('a.txt', true)
  await flushPromises()
  const name = button().attributes('aria-label')
  await button().trigger('click')
  const all = panel.get<HTMLInputElement>('[aria-label="Select all"]')
  const seen = [all.element.indeterminate]
  // From the mixed state the first click ticks both files and the second clears both, hence true,
  // true, false, false after the first entry.
  for (let click = 0; click < 2; click += 1) {
    await all.trigger('click')
    seen.push(...chat.ragList.map(({ isChecked }) => isChecked))
  }
  expect([name, seen]).toEqual(['Documents (1)', [true, true, true, false, false]])

  // A double click sends a second click with `detail` 2. By then a.txt is gone and b.txt has moved
  // under the pointer, so that second click must remove nothing.
  for (const detail of [1, 2]) await panel.get('.documents li .small').trigger('click', { detail })
  expect(chat.ragList.map(({ hash }) => hash)).toEqual(['b.txt'])
})

// With attachments allowed the file dialog opens once and no message is shown; otherwise the
// message takes its place. The two counts therefore add up to one.
test.each([
  [false, 0],
  [true, 1],
])('documents can be looked for on a Shared Use station that allows attachments: %s', async (allowed, questions) => {
  vi.spyOn(toast, 'show').mockReturnValue({ hide() {} })
  const host = freshWindow({ showOpenDialog: () => ({ canceled: true, filePaths: [] }) })
  globalThis.__ZMBX_SHARED_USE__ = { ...TRADE_SHOW_OPTIONS, demoModeAllowAttachments: allowed }
  const panel = mount(DocumentLibrary, { global: { plugins: [getActivePinia()!] } })
  await panel
    .findAll('button')
    .find((button) => button.text() === 'Add files')
    ?.trigger('click')
  expect([host.callsOf('showOpenDialog').length, vi.mocked(toast.show).mock.calls.length]).toEqual([
    questions,
    1 - questions,
  ])
})

test('files are looked for in one dialog, however often its button is pressed', async () => {
  const dialog = Promise.withResolvers<{ canceled: true; filePaths: [] }>()
  // The dialog stays open until the test resolves the promise, so the second press falls into that
  // time.
  const host = freshWindow({ showOpenDialog: () => dialog.promise })
  const panel = mount(DocumentLibrary, { global: { plugins: [getActivePinia()!] } })
  const press = () => panel.get('.empty button').trigger('click')
  await press()
  await press()
  const whileOpen = host.callsOf('showOpenDialog').length
  dialog.resolve({ canceled: true, filePaths: [] })
  await flushPromises()
  // After the dialog is closed, even without a choice, the button has to work again: one call
  // while it was open, two in the end.
  await press()
  expect([whileOpen, host.callsOf('showOpenDialog').length]).toEqual([1, 2])
})

test('the documents of all conversations leave the list only after a question', async () => {
  await openChatWindow({
    presets: [chatPreset('A', { enableRAG: true })],
    answers: {
      showOpenDialog: () => ({ canceled: false, filePaths: ['/home/user/lease.pdf'] }),
      addDocumentToRAGList: (document) => ({ ...document, hash: 'lease' }),
    },
  })
  const library = mount(DocumentLibrary, { global: { plugins: [getActivePinia()!] } })
  await library.get('.empty button').trigger('click')
  await flushPromises()
  await library
    .findAll('button')
    .find((button) => button.text() === 'Clear all')!
    .trigger('click')
  const confirm = () => document.querySelector<HTMLElement>('[role=alertdialog] .danger')
  // The question may take a moment to appear, so it is polled for instead of being expected at
  // once.
  await expect.poll(confirm).not.toBeNull()
  // The document is still listed while the question is open; it goes only after the confirming
  // click.
  expect(library.findAll('li')).toHaveLength(1)
  confirm()!.click()
  await flushPromises()
  expect(library.findAll('li')).toHaveLength(0)
})
