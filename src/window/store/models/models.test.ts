/*
 * Runs the models store against a fake host and a fake model service. Each test calls open, which
 * puts both fakes in place, lets the test prepare storage, then creates the store and waits for
 * its first list. After that a test changes what the host answers or calls the store again, and
 * looks at the list, the requests sent or what was saved. open replaces the shared host and ai
 * variables, so they may be read only after it.
 */
import { flushPromises } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import type { Model, ModelPaths } from '../../../common/types/models.ts'
import { LocalSettingsSchema } from '../../../common/types/settings.ts'
import { fakeAiBackend, type FakeAiBackend } from '../../testing/aiBackend.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers, FakeHostApi } from '../../testing/hostApi.ts'
import { service } from '../../testing/services.ts'
import { useBackendServices } from '../backendServices.ts'
import { useErrors } from '../errors.ts'
import { useModels } from './models.ts'

const chat: Model = { name: 'own/chat/chat.gguf', type: 'llamaCPP', maxContextSize: 8192 }

let host: FakeHostApi
let ai: FakeAiBackend

/** `before` runs when the browser's storage is still empty. */
async function open(
  answers: Answers = {},
  { asked = {}, before }: { asked?: Parameters<typeof fakeAiBackend>[0]; before?: () => void } = {},
) {
  ai = fakeAiBackend(asked)
  host = freshWindow({
    loadModels: () => [chat],
    // An entry with a base address lets requests reach the fake service. The answers spread in
    // below come last, so a test can replace this one, for instance with an empty list.
    getServices: () => [service('ai-backend', { baseUrl: 'http://127.0.0.1:5001' })],
    ...answers,
  })
  // Has to come after freshWindow and before useModels, because the store takes up its saved
  // record while it is being created.
  before?.()
  const models = useModels()
  await useBackendServices().hydrateFromMain()
  await models.whenReady()
  return models
}

const names = ({ models }: ReturnType<typeof useModels>) =>
  models.map(({ name, downloaded }) => (downloaded ? `${name} *` : name))

test("the first list already holds the user's corrections", async () => {
  // The correction names one field only, so the catalogue's 8192 has to show through beside it.
  // Preferences are loaded before the first list is built.
  const stored = {
    modelPreferences: { preferences: { 'ggufLLM:own/chat/chat.gguf': { capabilities: { supportsVision: true } } } },
  }
  const models = await open({ 'preferences:read': () => ({ success: true, sections: stored }) })
  expect(models.models).toMatchObject([{ name: chat.name, supportsVision: true, maxContextSize: 8192 }])
})

test('an older reading of the disk never replaces a newer one', async () => {
  const models = await open()
  const readings: ((names: string[]) => void)[] = []
  host.answer({ getDownloadedGGUFLLMs: () => new Promise((resolve) => readings.push(resolve)) })
  const both = Promise.all([models.refreshModels(), models.refreshModels()])
  // The load in open was run 1, so these are runs 2 and 3. Run 3 is applied first and sets
  // lastApplied to 3; run 2 then finds 2 < 3 and returns, so its empty reading doesn't take the
  // star away. Both readings already wait here because refreshModels asks for the disk before its
  // first await.
  readings[1]([chat.name])
  await flushPromises()
  readings[0]([])
  await both
  expect(names(models)).toEqual([`${chat.name} *`])
})

test('a folder that cannot be read keeps its models, and is reported once', async () => {
  const models = await open({ getDownloadedKarvexLLMModels: () => ['maker/int4'] })
  host.answer({ getDownloadedKarvexLLMModels: () => Promise.reject(new Error('EACCES')) })
  await models.refreshModels()
  await models.refreshModels()
  expect({ names: names(models), errors: useErrors().recentErrors.map(({ userMessage }) => userMessage) }).toEqual({
    names: [chat.name, 'maker/int4 *'],
    errors: ['Some model folders could not be read: karvexLLM.'],
  })
})

test('without a catalogue the list stays as it is', async () => {
  const models = await open()
  // Promise.all rejects before anything is assigned, so the old list stays.
  host.answer({ loadModels: () => Promise.reject(new Error('no catalogue')) })
  await expect(models.refreshModels()).rejects.toThrow('no catalogue')
  expect(names(models)).toEqual([chat.name])
})

test('a model that the user added survives a reload, as what it was added as, until it is removed', async () => {
  const models = await open()
  await models.addModel({ name: 'own/embed', type: 'embedding', backend: 'karvex', largeMoe: false })
  // Gives the addition time to reach storage, since the next store knows only what it finds there.
  await flushPromises()
  // A new pinia drops the state of the stores, while the browser's storage and the fake host stay
  // as they are.
  setActivePinia(createPinia())
  const reloaded = useModels()
  await reloaded.whenReady()
  expect(reloaded.models[1]).toMatchObject({
    name: 'own/embed',
    type: 'embedding',
    backend: 'karvex',
    largeMoe: false,
    isCustom: true,
  })
  await reloaded.removeCustomModel('own/embed')
  // This one is not a custom model, so it is gone only until the refresh reads the catalogue
  // again.
  await reloaded.removeCustomModel(chat.name)
  expect(names(reloaded)).toEqual([chat.name])
})

const paths: ModelPaths = {
  ggufLLM: '/m/gguf',
  karvexLLM: '',
  embedding: 'C:\\models\\emb\\',
  checkpoints: '/m/sd',
  TTS: '/m/TTS',
}

// Embedding models get a subfolder for each backend, where llama_cpp becomes llamaCPP, and
// backslashes turn into slashes. A vae goes to the checkpoints folder. STT has no entry in paths
// and gives an empty string.
test.for([
  ['ggufLLM', 'llama_cpp', '/m/gguf'],
  ['karvexLLM', 'karvex', ''],
  ['embedding', 'llama_cpp', 'C:/models/emb/llamaCPP'],
  ['embedding', 'karvex', 'C:/models/emb/karvex'],
  ['vae', 'comfyui', '/m/sd'],
  ['STT', 'karvex', ''],
] as const)('a download of %s for %s goes to %s', async ([type, backend, folder]) => {
  const models = await open()
  models.initPaths(paths)
  expect(models.getModelPath(type, backend)).toBe(folder)
})

// The service is asked about one model at a time; q/b is there and drops out, and the other two
// keep their order.
test('what is missing is answered as download requests, in order', async () => {
  const models = await open(
    {},
    {
      asked: {
        '/api/checkModelAlreadyLoaded': ({ data }) => ({
          data: data.map((one) => ({ ...one, already_loaded: one.repo_id === 'q/b' })),
        }),
      },
    },
  )
  models.initPaths(paths)
  expect(await models.getMissingQwenTtsModels(['q/a', 'q/b', 'q/c'])).toEqual(
    ['q/a', 'q/c'].map((id) => ({ repo_id: id, type: 'TTS', backend: 'karvex', model_path: '/m/TTS' })),
  )
})

// An undefined header means that the request still goes out, only without authorization.
test.for([
  { token: 'hf_mine', sent: 'Bearer hf_mine' },
  { token: 'mine', sent: undefined },
])('the hub token goes along only when it looks like one: $token', async ({ token, sent }) => {
  const models = await open({}, { asked: { '/api/checkHFRepoExists': () => ({ exists: true }) } })
  models.hfToken = token
  expect(await models.checkIfHuggingFaceUrlExists('own/chat')).toBe(true)
  expect(ai.requests.map(({ headers }) => headers.authorization)).toEqual([sent])
})

test('a hub that cannot be reached is no missing repository', async () => {
  const models = await open(
    {},
    { asked: { '/api/checkHFRepoExists': () => Response.json({ message: 'timed out' }, { status: 503 }) } },
  )
  await expect(models.checkIfHuggingFaceUrlExists('own/chat')).rejects.toThrow(
    /^Could not reach Hugging Face to verify own\/chat\..*\(timed out\)$/,
  )
})

test('nothing is asked, and no token sent, while the service is unknown', async () => {
  const models = await open({ getServices: () => [] })
  models.hfToken = 'hf_mine'
  await expect(models.checkIfHuggingFaceUrlExists('own/chat')).rejects.toThrow('ZMBX Backend not running')
  expect(ai.requests).toEqual([])
})

/**
 * Reads the raw record and not the store, which shows what would outlast the window.
 */
const stored = () => JSON.parse(localStorage.getItem('models') ?? '{}')

test('the mirror in force is the one that the services use', async () => {
  const remembered = () => localStorage.setItem('models', JSON.stringify({ hfEndpoint: 'https://old.example' }))
  const settings = LocalSettingsSchema.parse({ huggingfaceEndpoint: 'https://mirror.example' })
  expect((await open({ getLocalSettings: () => settings }, { before: remembered })).hfEndpoint).toBe(
    'https://mirror.example',
  )
})

test('a token from an older version moves to where secrets are kept', async () => {
  const models = await open({}, { before: () => localStorage.setItem('models', JSON.stringify({ hfToken: 'hf_old' })) })
  await flushPromises()
  expect({ token: models.hfToken, saved: host.callsOf('cloudProvider:saveKey'), left: stored().hfToken }).toEqual({
    token: 'hf_old',
    saved: [['model-hub', 'hf_old']],
    left: undefined,
  })
})

test('the stored token is there again at the next start, and of an old record only the copy of it goes', async () => {
  const record = { customModelMetadata: { 'own/mine': { type: 'llamaCPP' } } }
  // With a token already kept, the old one is neither used nor saved over it, and the rest of the
  // record must come through unchanged.
  const models = await open(
    { 'cloudProvider:getKey': () => 'hf_kept' },
    { before: () => localStorage.setItem('models', JSON.stringify({ ...record, hfToken: 'hf_old' })) },
  )
  await flushPromises()
  expect([models.hfToken, host.callsOf('cloudProvider:saveKey'), stored()]).toEqual(['hf_kept', [], record])
})

test('the token of a visitor of a Shared Use station is not stored', async () => {
  const models = await open({}, { before: () => (globalThis.__ZMBX_DEMO_MODE__ = true) })
  models.hfToken = 'hf_visitor'
  await flushPromises()
  expect(host.callsOf('cloudProvider:saveKey')).toEqual([])
})

test('a token that cannot be stored safely is kept for this run, and the user is told', async () => {
  // The host answers with success false and doesn't reject, so the store has to look at the
  // answer. The token must not end up in the browser's storage instead.
  const models = await open({ 'cloudProvider:saveKey': () => ({ success: false, error: 'no key ring' }) })
  models.hfToken = 'hf_new'
  await flushPromises()
  expect({
    token: models.hfToken,
    left: stored().hfToken,
    errors: useErrors().recentErrors.map(({ code }) => code),
  }).toEqual({ token: 'hf_new', left: undefined, errors: ['model/token-not-saved'] })
})
