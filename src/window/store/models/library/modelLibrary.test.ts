/*
 * Runs the library store together with the real models, chat, error and setup stores, and only the
 * host's answers are made up. Each test opens a window, acts on the library and then looks at
 * rows, ticks, reported messages or the calls that reached the host. To change what lies on disk,
 * a test gives the host new answers, which count from the next refresh on; deleting and
 * downloading start one themselves.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import type { Model, ScannedModel } from '../../../../common/types/models.ts'
import type { Answers } from '../../../testing/hostApi.ts'
import { asFiles, comfyPreset } from '../../../testing/presets.ts'
import { everyService, service } from '../../../testing/services.ts'
import { openChatWindow } from '../../chat/testing.ts'
import { useErrors } from '../../errors.ts'
import { useGlobalSetup } from '../../globalSetup.ts'
import { useProductMode } from '../../productMode.ts'
import { useModels } from '../models.ts'
import { useModelLibrary } from './modelLibrary.ts'

const chatModel: Model = { name: 'own/chat/chat.gguf', type: 'llamaCPP' }
const onDisk = (pathKey: string, name: string, fields: Partial<ScannedModel> = {}): ScannedModel => ({
  pathKey,
  name,
  useCase: 'media',
  serviceBackend: 'comfyui',
  absolutePath: `/m/${name}`,
  sizeBytes: 5,
  modifiedAt: 7,
  isDirectory: false,
  ...fields,
})
/**
 * On disk the owner and the model are joined by "---". The scan has to meet the catalogue's
 * "own/chat/chat.gguf" in one row, with the id in chatId.
 */
const chatOnDisk = onDisk('ggufLLM', 'own---chat/chat.gguf', { useCase: 'llm', serviceBackend: 'llama_cpp' })

afterEach(() => void vi.restoreAllMocks())

/**
 * Leaves three rows by default: the chat model and "mine", both on disk, and "own/v", which is
 * missing and known only because the preset needs it. A test's own answers are spread last and so
 * replace the defaults.
 */
async function open(answers: Answers = {}, services = everyService) {
  const { host, chat } = await openChatWindow({
    services,
    presets: [comfyPreset('Paint', { requiredModels: [{ type: 'vae', model: 'own/v' }] })],
    answers: {
      loadModels: () => [chatModel],
      getDownloadedGGUFLLMs: () => [chatModel.name],
      scanModelLibrary: () => ({ models: [chatOnDisk, onDisk('vae', 'mine')], failedPathKeys: [] }),
      'permissions:requestDownload': () => ({ success: true }),
      deleteModelPath: () => ({ success: true }),
      ...answers,
    },
  })
  await useModels().whenReady()
  const library = useModelLibrary()
  // The scan is empty until the first refresh, so without this no row would have a path.
  await library.refresh()
  return { host, chat, library }
}

const media = 'vae:mine'
const chatId = `ggufLLM:${chatModel.name}`
/**
 * Silent reports are among these too, so a message here need not have been shown to the user.
 */
const reported = () => useErrors().recentErrors.map(({ userMessage }) => userMessage)

test('a category resets the filters that it cannot offer, and no action reaches a hidden row', async () => {
  const { library } = await open()
  library.toggleSelectAllVisible()
  library.setFilters({ useCase: 'media', backend: 'comfyui', downloadState: 'downloaded' })
  expect([library.filters.backend, library.filters.downloadState, [...library.selection]]).toEqual([
    'comfyui',
    'downloaded',
    [media],
  ])
  // No llm row belongs to ComfyUI, so the backend falls back to "all", while "downloaded" still
  // has a row and stays. The tick on "mine" goes because its row is now hidden.
  library.setFilters({ useCase: 'llm', fitsOnly: true })
  expect([library.filters, [...library.selection], library.fitFilterAvailable]).toMatchObject([
    { backend: 'all', downloadState: 'downloaded', fitsOnly: true },
    [],
    true,
  ])
  // Speech has no rows at all, so every filter falls back. The counts are taken from all entries
  // and still find the chat model.
  library.setFilters({ useCase: 'speech' })
  expect([library.filters.fitsOnly, library.filters.downloadState, library.useCaseCounts.llm]).toEqual([
    false,
    'all',
    1,
  ])
})

test('a filter ends with the last row that it showed, since its control is locked then', async () => {
  const { host, library } = await open({}, [service('llamacpp-backend')])
  library.setFilters({ downloadState: 'downloaded' })
  // Set before the deletion, because deleteFromDisk refreshes before it resolves. The chat model
  // remains as a catalogue row that isn't on disk, and "downloaded" would hide it.
  host.answer({ scanModelLibrary: () => ({ models: [], failedPathKeys: [] }), getDownloadedGGUFLLMs: () => [] })
  await library.deleteFromDisk(library.visibleEntries.map(({ id }) => id))
  expect([library.filters.downloadState, library.visibleEntries.map(({ id }) => id)]).toEqual(['all', [chatId]])
})

test('ticking all ticks what is visible, and then nothing', async () => {
  const { library } = await open()
  library.setFilters({ search: 'chat' })
  library.toggleSelectAllVisible()
  expect([[...library.selection], library.allVisibleSelected, library.selectedDeletable.length]).toEqual([
    [chatId],
    true,
    1,
  ])
  library.toggleSelectAllVisible()
  expect(library.selection.size).toBe(0)
})

test('a folder that cannot be read is reported, and the others are shown', async () => {
  const { library } = await open({
    scanModelLibrary: () => ({ models: [onDisk('vae', 'mine')], failedPathKeys: ['TTS', 'STT'] }),
  })
  expect([library.byId(media)?.downloaded, reported()]).toEqual([
    true,
    ['Some model folders could not be read: TTS, STT.'],
  ])
})

test('a scan that fails leaves what was known', async () => {
  const { host, library } = await open()
  // The failure comes before anything is assigned, so the size of 5 from the first scan remains,
  // and scanning still ends.
  host.answer({ scanModelLibrary: () => Promise.reject(new Error('gone')) })
  await library.refresh()
  expect([library.byId(media)?.sizeBytes, reported(), library.scanning]).toEqual([
    5,
    ['Could not read the model folders.'],
    false,
  ])
})

test('models are deleted one by one; one that is in use does not keep the others', async () => {
  const { host, chat, library } = await open({
    deleteModelPath: (path) =>
      path.endsWith('mine') ? { success: false, error: 'EBUSY: resource busy' } : { success: true },
  })
  chat.selectModel('llamaCPP', chatModel.name)
  host.answer({
    scanModelLibrary: () => ({ models: [onDisk('vae', 'mine')], failedPathKeys: [] }),
    getDownloadedGGUFLLMs: () => [],
  })
  // "own/v" has no path and is skipped, so it counts neither as deleted nor as failed. "mine"
  // fails as busy, and the chat model after it is still deleted and loses its selection in the
  // chat.
  expect(await library.deleteFromDisk([media, 'vae:own/v', chatId])).toEqual({ deleted: 1, failed: 1 })
  expect([reported(), chat.selectedModels.llamaCPP, library.byId(chatId)?.downloaded, library.deleting]).toEqual([
    ['Could not delete mine. It looks like the model is still loaded — stop the backend and try again.'],
    null,
    false,
    false,
  ])
})

test('what is ticked while others are deleted stays ticked', async () => {
  const { library } = await open()
  library.toggleSelected(media)
  // Not awaited yet: the ticks to clear are noted before the first await, so the one set on the
  // next line isn't among them. "mine" loses its tick although the scan still lists it.
  const deletion = library.deleteFromDisk([media])
  library.toggleSelected(chatId)
  await deletion
  expect([...library.selection]).toEqual([chatId])
})

test('nothing is deleted from a read-only folder', async () => {
  const { host, library } = await open()
  useGlobalSetup().state.modelFolderReadOnly = true
  // Both count as failed without a single call to the host.
  expect([await library.deleteFromDisk([media, chatId]), host.callsOf('deleteModelPath')]).toEqual([
    { deleted: 0, failed: 2 },
    [],
  ])
})

test('ticked models that are missing are asked for; a refusal keeps them ticked', async () => {
  const { host, library } = await open({
    'permissions:requestDownload': () => ({ success: false, error: 'No', cancelled: true }),
  })
  library.setFilters({ useCase: 'media' })
  library.toggleSelectAllVisible()
  await library.downloadSelected()
  // Two rows are ticked, but only the missing one is asked for. The path is empty because no
  // folder is configured for its type.
  const request = { repo_id: 'own/v', type: 'vae', backend: 'comfyui', model_path: '' }
  expect([host.callsOf('permissions:requestDownload'), library.selection.size, reported()]).toEqual([
    [[[request], undefined]],
    2,
    ['Cancelled'],
  ])
  host.answer({ 'permissions:requestDownload': () => ({ success: true }) })
  await library.downloadSelected()
  // The refresh after a download isn't awaited by it, so it gets time to run here. Success clears
  // every tick, even that of "mine", which needed no download.
  await flushPromises()
  expect(library.selection.size).toBe(0)
})

test('only a model that the user added can be taken off the list', async () => {
  const { library } = await open()
  await useModels().addModel({ name: 'own/new/new.gguf', type: 'llamaCPP' })
  const id = 'ggufLLM:own/new/new.gguf'
  library.setFavorite(id, true)
  // The chat model doesn't have the source "custom", so this call does nothing.
  await library.removeFromList(chatId)
  await library.removeFromList(id)
  expect([library.byId(chatId)?.label, library.byId(id)]).toEqual(['chat.gguf', undefined])
})

test('corrected capabilities reach the chat at once', async () => {
  const { library } = await open()
  await library.saveCapabilities(chatId, { supportsVision: true })
  expect([useModels().models[0].supportsVision, library.byId(chatId)?.hasCapabilityOverrides]).toEqual([true, true])
  await library.resetCapabilities(chatId)
  // Back to undefined and not false: the catalogue's own record says nothing about vision.
  expect([useModels().models[0].supportsVision, library.byId(chatId)?.hasCapabilityOverrides]).toEqual([
    undefined,
    false,
  ])
})

test('a folder that cannot be opened is said', async () => {
  const { library } = await open({ showModelInFolder: () => Promise.reject(new Error('gone')) })
  await library.revealInFolder(media)
  // Without a path the host isn't asked, so this adds no second message.
  await library.revealInFolder('vae:own/v')
  expect(reported()).toEqual(['Could not open the folder for mine.'])
})

test('a model that nothing here can run is listed only while it lies on disk', async () => {
  const { library } = await open({}, [service('llamacpp-backend')])
  // ComfyUI can't be had here: "own/v" is dropped, while "mine" stays so that it can be deleted.
  expect(library.entries.map(({ id }) => id)).toEqual([chatId, media])
})

test('models of the Karvex server are offered where it can be had, and can be deleted everywhere', async () => {
  // The id is in lower case, while the row keeps the name as the preset writes it.
  const [name, id] = ['Karvex/flux', 'karvex-image:karvex/flux']
  const { host, library } = await open({
    reloadPresets: () =>
      asFiles(
        comfyPreset('Karvex Image', {
          requiresService: 'karvex-backend',
          requiredModels: [{ type: 'karvex-image', model: name }],
        }),
      ),
  })
  expect(library.byId(id)).toMatchObject({ serviceBackend: 'karvex', requiredBy: ['Karvex Image'] })
  useProductMode().productMode = 'voridu'
  // Nothing is on disk yet, so no row is left to show in this mode.
  expect(library.byId(id)).toBe(undefined)
  const files = onDisk('karvex-image', 'Karvex---flux', { serviceBackend: 'karvex', isDirectory: true })
  host.answer({ scanModelLibrary: () => ({ models: [files], failedPathKeys: [] }) })
  await library.refresh()
  // Files on disk bring the row back under its proper name, with the path that deleting needs. No
  // preset that is visible in this mode asks for it, so requiredBy is empty.
  expect(library.byId(id)).toMatchObject({ name, absolutePath: files.absolutePath, requiredBy: [] })
})
