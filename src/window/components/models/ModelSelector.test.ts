/*
 * Drives the model picker through real DOM events and checks the model that the chat store ends up
 * with. The selector both offers a list, narrowed by search and abilities, and replaces a chosen
 * model that doesn't meet the preset's demands. Each test opens a chat window, saves a choice,
 * mounts the selector and lets it settle before it looks.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { beforeEach, afterEach, expect, test } from 'vitest'
import type { ListedModel } from '../../store/chat/settings/models.ts'
import { openChatWindow, type ChatWindowOptions } from '../../store/chat/testing.ts'
import { useCloudMode } from '../../store/cloud/cloudMode.ts'
import { layOut } from '../../testing/layout.ts'
import { chatPreset } from '../../testing/presets.ts'
import { service } from '../../testing/services.ts'
import ModelSelector from './ModelSelector.vue'

beforeEach(() => layOut())

// The selector is attached to the document, so one left over would add its picker and entries to
// the queries of the next test.
enableAutoUnmount(afterEach)

const model = (name: string, fields: Partial<ListedModel> = {}): ListedModel => ({
  name: `own/${name}`,
  type: 'llamaCPP',
  isPredefined: true,
  ...fields,
})
/**
 * Three different cases: tern is downloaded and can call tools, heron can do more but isn't there,
 * and plover can do nothing special.
 */
const models = [
  model('tern', { downloaded: true, supportsToolCalling: true }),
  model('heron', { supportsToolCalling: true, supportsVision: true }),
  model('plover'),
]

async function open({ saved = 'own/plover', ...options }: ChatWindowOptions & { saved?: string } = {}) {
  const { chat, host } = await openChatWindow({ models, ...options })
  // The choice is made before mounting, so the automatic selection finds it as a saved one.
  chat.selectModel('llamaCPP', saved)
  mount(ModelSelector, { attachTo: document.body, props: { autoSelect: true } })
  await flushPromises()
  return { chat, host }
}

async function openMenu() {
  const picker = document.querySelector('.picker')!
  picker.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, button: 0 }))
  picker.dispatchEvent(new MouseEvent('click', { bubbles: true, button: 0 }))
  await flushPromises()
}
/**
 * The menu is looked up in the whole document, and a closed menu gives an empty list.
 */
const listed = () => [...document.querySelectorAll('[role=menuitemradio]')].map(({ textContent }) => textContent.trim())
async function search(text: string) {
  const field = document.querySelector<HTMLInputElement>('[role=dialog] input')!
  field.value = text
  // Setting the value alone tells the component nothing; the event does.
  field.dispatchEvent(new Event('input', { bubbles: true }))
  await flushPromises()
}

test('favourites come first, and a picked model is the one that chats use', async () => {
  // Only heron is a favourite, so it moves ahead of tern while the others keep their order.
  const { chat } = await open({
    others: { modelPreferences: { flagsFor: (_, name) => ({ favorite: name === 'own/heron' }) } },
  })
  await openMenu()
  expect(listed()).toEqual(['heron', 'tern', 'plover'])
  document.querySelectorAll<HTMLElement>('[role=menuitemradio]')[1].click()
  await flushPromises()
  expect([chat.activeModel, listed()]).toEqual(['own/tern', []])
})

test('what is searched for and what a model must do narrow the list, and Enter chooses its first', async () => {
  const { chat } = await open()
  await openMenu()
  // “own” is the owner in every name. These entries show only the part after it, and only that
  // part is searched. An empty result must not change the choice.
  await search('own')
  expect([listed(), chat.activeModel, document.body.textContent.includes('No models match')]).toEqual([
    [],
    'own/plover',
    true,
  ])
  // Spaces around the text and its case don't count: “er” is in tern, heron and plover.
  await search(' ER ')
  expect([listed(), chat.activeModel]).toEqual([['tern', 'heron', 'plover'], 'own/plover'])
  // The ability filter works together with the search, which still holds “er”. Plover can't call
  // tools and drops out, but stays chosen.
  document.querySelector<HTMLElement>('[aria-label="Tool calling"][aria-pressed]')?.click()
  await flushPromises()
  expect([listed(), chat.activeModel]).toEqual([['tern', 'heron'], 'own/plover'])
  await search('her')
  // The highlight on the first hit is looked at one frame later. Enter relies on it, because it
  // takes the highlighted entry.
  await new Promise(requestAnimationFrame)
  const field = document.querySelector('[role=dialog] input')!
  expect(document.getElementById(field.getAttribute('aria-activedescendant')!)?.textContent.trim()).toBe('heron')
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  expect(chat.activeModel).toBe('own/heron')
})

test('a provider’s models are shown and found by their whole names, which tell the roads to them apart', async () => {
  const { chat, host } = await open()
  host.answer({ 'cloudProvider:getKey': () => null })
  const cloud = useCloudMode()
  cloud.toggleFeature(true)
  // Both names end in tern. Cut to the last part they would look alike, and a search for “south”
  // would find nothing.
  cloud.updateProvider('custom', { baseUrl: 'https://models.example', models: ['north/tern', 'south/tern'] })
  await flushPromises()
  chat.backend = 'cloud'
  await openMenu()
  const all = listed()
  await search('south')
  expect([all, listed()]).toEqual([['north/tern', 'south/tern'], ['south/tern']])
})

test('what was searched for last time takes no model from a choice made elsewhere', async () => {
  const { chat } = await open()
  await openMenu()
  await search('heron')
  document.querySelector<HTMLElement>('[role=menuitemradio]')!.click()
  await flushPromises()
  expect(chat.activeModel).toBe('own/heron')
  // The search for heron would leave tern out of the list. The automatic selection must judge the
  // new choice by what the model can do, not by what the last search showed.
  chat.selectModel('llamaCPP', 'own/tern')
  await flushPromises()
  expect(chat.activeModel).toBe('own/tern')
})

test('a screen reader hears where the keyboard is in the list, what is missing, and only what a model can do', async () => {
  await open()
  await openMenu()
  const field = document.querySelector('[role=dialog] input')!
  // Two presses lead to heron, the second entry. The focus stays in the field, which names the
  // current entry in aria-activedescendant.
  for (let presses = 0; presses < 2; presses++) {
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }))
  }
  await flushPromises()
  const entry = document.getElementById(field.getAttribute('aria-activedescendant')!)!
  // Labels hidden from screen readers are left out, so a mark for an ability that the model lacks
  // would show up here if it were read aloud.
  const heard = [...entry.querySelectorAll('[aria-label]:not([aria-hidden])')].map((part) =>
    part.getAttribute('aria-label'),
  )
  expect([entry.textContent.trim(), heard]).toEqual(['heron', ['Not downloaded', 'Vision', 'Tool calling']])
})

test('a preset that demands more gets another model', async () => {
  // The saved plover has no vision, and heron is the only one that has.
  const { chat } = await open({ presets: [chatPreset('Eyes', { requiresVision: true })] })
  expect(chat.activeModel).toBe('own/heron')
})

test('rather one that is there than the first of the list, which would have to be downloaded', async () => {
  const presets = [chatPreset('Hands', { requiresToolCalling: true })]
  // Reversed, the first model that can call tools is heron, which isn't downloaded. Gull is
  // downloaded but can't call tools. Tern is both, though it comes later.
  const { chat } = await open({ models: [...models.toReversed(), model('gull', { downloaded: true })], presets })
  expect(chat.activeModel).toBe('own/tern')
})

test('a saved model is not given up before it is known what this computer has', async () => {
  // Held open so that the test can look at the choice while the answer is still pending.
  const detection = Promise.withResolvers<{ detected: boolean }>()
  const { chat } = await open({
    saved: 'own/huge',
    models: [...models, model('huge', { requiresTrevane: true })],
    services: [service('llamacpp-backend')],
    answers: { detectTrevaneSsd: () => detection.promise },
  })
  expect(chat.activeModel).toBe('own/huge')
  detection.resolve({ detected: false })
  await flushPromises()
  // Once the answer is no, the saved model can't be used, and the downloaded tern takes its place.
  expect(chat.activeModel).toBe('own/tern')
})
