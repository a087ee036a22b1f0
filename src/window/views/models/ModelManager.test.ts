import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { beforeEach, afterEach, expect, test, vi } from 'vitest'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { Model, ScannedModel } from '../../../common/types/models.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { useGlobalSetup } from '../../store/globalSetup.ts'
import { modelDownloader } from '../../store/models/downloads/downloader.ts'
import { modelDownloads } from '../../store/models/downloads/modelDownloads.ts'
import { useModelLibrary } from '../../store/models/library/modelLibrary.ts'
import { useModels } from '../../store/models/models.ts'
import { layOut } from '../../testing/layout.ts'
import { comfyPreset } from '../../testing/presets.ts'
import { everyService } from '../../testing/services.ts'
import ModelManager from './ModelManager.vue'

beforeEach(() => layOut())

// The views are attached to the document and the helpers below search all of it, so one left over
// would be found by the next test.
enableAutoUnmount(afterEach)

const chat: Model = { name: 'own/chat/chat.gguf', type: 'llamaCPP' }
/**
 * The same model as chat, as the scan names it: with --- where the other name has its first slash.
 * Its 1536 bytes read as 1.5 KB, and its date as just now.
 */
const scanned: ScannedModel = {
  pathKey: 'ggufLLM',
  useCase: 'llm',
  serviceBackend: 'llama_cpp',
  name: 'own---chat/chat.gguf',
  absolutePath: '/m/chat.gguf',
  sizeBytes: 1536,
  modifiedAt: Date.now(),
  isDirectory: false,
}

interface Options {
  more?: number
  readOnly?: boolean
  /** Names of models that lie behind a link, which the library's scan leaves out. */
  linked?: string[]
  /**
   * An array is copied anew at each scan, so a test may add to it later; a promise that stays open
   * keeps the scan from ending.
   */
  onDisk?: ScannedModel[] | Promise<ScannedModel[]>
}

/**
 * Opens the library with one chat model on disk and one paint model that three presets require but
 * nobody has downloaded. The folder's state is set once the window is there and before the view is
 * mounted.
 */
async function open({ more = 0, readOnly = false, linked = [], onDisk = [scanned] }: Options = {}) {
  const painted = { type: 'vae', model: 'own/paint' }
  await openChatWindow({
    services: everyService,
    presets: ['A', 'B', 'C'].map((name) => comfyPreset(name, { requiredModels: [painted] })),
    answers: {
      loadModels: () => [
        chat,
        ...Array.from({ length: more }, (_, index): Model => ({ name: `maker/m${index}`, type: 'karvex' })),
      ],
      // A name that is listed here but missing from the scan is what makes a model count as
      // linked.
      getDownloadedGGUFLLMs: () => [chat.name, ...linked],
      scanModelLibrary: async () => ({ models: [...(await onDisk)], failedPathKeys: [] }),
    },
  })
  useGlobalSetup().state.modelFolderReadOnly = readOnly
  await useModels().whenReady()
  const wrapper = mount(ModelManager, { attachTo: document.body })
  await flushPromises()
  return wrapper
}

const named = (name: string) => document.querySelector<HTMLButtonElement>(`[aria-label="${name}"]`)
/**
 * Compares the start only, so text that follows the label doesn't matter; the first match is
 * taken.
 */
const button = (label: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent.startsWith(label))
/**
 * The texts of the cells run together without a gap, which is why the expected rows read like one
 * word.
 */
const rows = () =>
  [...document.querySelectorAll('tbody tr:not(.space)')].map(({ textContent }) =>
    textContent.replace(/\s+/g, ' ').trim(),
  )
/**
 * A missing element is passed over in silence; the expectation after it then fails.
 */
async function click(element: HTMLElement | null | undefined) {
  element?.click()
  await flushPromises()
}

// With a single chat model neither the backend nor the state could narrow the list, so both
// filters are disabled. Three presets need the paint model: two are named and the third is counted
// as +1. Nothing has been marked as a favorite, so that category shows its empty text.
test('each category shows its models, with controls for what it holds', async () => {
  await open()
  await click(button('LLM'))
  expect(rows()).toEqual(['chat.ggufown/chatLLMLlama.cpp1.5 KBjust nowOn disk'])
  expect(
    [...document.querySelectorAll<HTMLButtonElement>('[role=group] button')].map(({ textContent, disabled }) => [
      textContent.trim(),
      disabled,
    ]),
  ).toEqual([
    ['Llama.cpp', true],
    ['On disk', true],
  ])
  await click(button('Media'))
  expect(rows()).toEqual(['paintownUsed by A, B +1Media creationComfyUI——Not downloaded'])
  await click(button('Favorites'))
  expect([rows(), document.body.textContent.includes('No model matches your search and filters.')]).toEqual([[], true])
})

// What is offered depends on where the file lies: one that the scan found can be shown and
// deleted, unless the folder is read-only; one not on disk can be downloaded; a linked one gets a
// note in place of deletion.
test.for([
  {
    row: 'chat.gguf',
    readOnly: false,
    items: ['Show in folder', 'Edit capabilities', 'Add to favorites', 'Delete from disk'],
  },
  { row: 'chat.gguf', readOnly: true, items: ['Show in folder', 'Edit capabilities', 'Add to favorites'] },
  { row: 'paint', readOnly: false, items: ['Download', 'Add to favorites'] },
  {
    row: 'elsewhere.gguf',
    readOnly: false,
    items: ['Edit capabilities', 'Add to favorites', 'Only linked here: delete it where it lies'],
  },
])('$row offers $items', async ({ row, readOnly, items }) => {
  await open({ readOnly, linked: ['own/elsewhere.gguf'] })
  await click(named(`${row} actions`))
  expect([...document.querySelectorAll('[role=menuitem]')].map(({ textContent }) => textContent.trim())).toEqual(items)
})

// Until the scan ends, every model is missing from it, just as a linked one would be. Here it
// never ends, so the menu must not draw that conclusion.
test('no model counts as linked before the folders have been looked through', async () => {
  await open({ onDisk: new Promise(() => {}) })
  await click(named('chat.gguf actions'))
  expect(document.querySelector('[role=menu]')!.textContent).not.toContain('linked')
})

// The download is started from a chat, and nothing in the test asks the library to look again: it
// has to notice the end by itself.
test('what a chat downloads meanwhile shows as soon as it is there', async () => {
  const onDisk = [scanned]
  await open({ onDisk })
  const arrival = Promise.withResolvers<void>()
  vi.spyOn(modelDownloader, 'download').mockReturnValue(arrival.promise)
  const painting: DownloadModelParam = { repo_id: 'own/paint', type: 'vae', backend: 'comfyui', model_path: '/m' }
  modelDownloads().waiter('a chat').start([painting], 'a chat')
  await flushPromises()
  // The file must be in the list before the download ends, since a scan that follows the end reads
  // it.
  onDisk.push({ ...scanned, pathKey: 'vae', useCase: 'media', serviceBackend: 'comfyui', name: 'own---paint' })
  arrival.resolve()
  await flushPromises()
  expect(rows().find((row) => row.startsWith('paint'))).toContain('On disk')
})

// If the rows were sorted at once, the menu's row could move away from under it. The new order is
// held back until Escape closes the menu, and shows then.
test('the menu of a model stays open when the rows are about to move, which wait for it', async () => {
  await open()
  const before = rows()
  await click(named('chat.gguf actions'))
  // Set in the store, without a click that might close the menu.
  useModelLibrary().toggleSortKey('name')
  await flushPromises()
  const menu = document.querySelector('[role=menu]')
  expect([menu !== null, rows()]).toEqual([true, before])
  menu!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await flushPromises()
  expect(rows()).not.toEqual(before)
})

// The 2000 extra models, the chat model and the paint model make 2002 entries, of which fewer than
// 50 may become table rows.
test('of thousands of models only a screenful is drawn', async () => {
  await open({ more: 2000 })
  expect(useModelLibrary().visibleEntries.length).toBeGreaterThan(2000)
  expect(rows().length).toBeLessThan(50)
})

// One Escape does one thing, the innermost first: the search and the dialog use up theirs, and
// only the third, on the bare body, closes the library. It is emitted once and without arguments,
// hence the list with one empty list.
test('Escape empties the search or closes a dialog before it closes the library, also when nothing has the focus', async () => {
  const wrapper = await open()
  const search = document.querySelector<HTMLInputElement>('input[type=search]')!
  // It has to bubble, as a real key press does, to reach listeners further up.
  const press = (target: HTMLElement) =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  search.value = 'chat'
  search.dispatchEvent(new Event('input'))
  await flushPromises()
  press(search)
  expect(wrapper.emitted('close')).toBeUndefined()
  await click(named('Add Model'))
  press([...document.querySelectorAll<HTMLElement>('[role=dialog] input')].at(-1)!)
  expect(wrapper.emitted('close')).toBeUndefined()
  press(document.body)
  expect(wrapper.emitted('close')).toEqual([[]])
})
