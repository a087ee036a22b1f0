import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createCancellation, isCancellation } from '../../../../common/lib/appErrors.ts'
import { CLASSROOM_OPTIONS } from '../../../../common/lib/sharedUse/options.ts'
import { chatPreset } from '../../../testing/presets.ts'
import { service } from '../../../testing/services.ts'
import { useActivities } from '../../activities.ts'
import { useCloudMode } from '../../cloud/cloudMode.ts'
import { useDialogStore } from '../../dialog.ts'
import type { CheckedModel, ModelReference } from '../../models/presence.ts'
import { toast } from '../../toast.ts'
import { localModels, openChatWindow, type ChatWindowOptions } from '../testing.ts'

/**
 * The shape in which a model arrives at requestDownload: the reference built for the backend plus
 * the model_path that the stubbed check adds.
 */
const EYES = { repo_id: 'own/eyes/eyes.gguf', type: 'ggufLLM', backend: 'llama_cpp', model_path: '/models' }
const PROJECTOR = { ...EYES, repo_id: 'own/eyes/mmproj.gguf' }
const EMBEDDING = { ...EYES, repo_id: 'own/embed/embed.gguf', type: 'embedding' }

/**
 * One entry for each requestDownload call, holding its arguments: the models, then the options.
 */
let requested: unknown[][]

beforeEach(() => {
  requested = []
  vi.spyOn(toast, 'error').mockReturnValue({ hide: () => {} })
})
afterEach(() => void vi.restoreAllMocks())

/** A computer on which no model lies yet; one document is chosen. */
async function open({ others, answers, ...options }: ChatWindowOptions = {}) {
  const opened = await openChatWindow({
    ...options,
    answers: { 'ragDocuments:read': () => ({ success: true, section: { ragList: [{ hash: 'a' }] } }), ...answers },
    others: {
      models: {
        models: localModels,
        // Reports whatever it is asked about as absent. The store strips already_loaded but keeps
        // model_path, so that path shows up in the expected requests.
        checkForChat: async (models: ModelReference[]): Promise<CheckedModel[]> =>
          models.map((model) => ({ ...model, model_path: '/models', already_loaded: false })),
      },
      downloads: { requestDownload: async (...request) => void requested.push(request) },
      ...others,
    },
  })
  // Comes after opening because the selection goes through the live store; the tests then start
  // from this model unless they choose another.
  opened.chat.selectModel('llamaCPP', EYES.repo_id)
  return opened
}

// Three calls lead to a request. The first has no document checked and asks for the model alone,
// the second adds the projector, and the third uses a turn taken while documents were checked, so
// it adds the embedding model.
test('a turn asks once for everything it lacks, and for a projector only when it sends a picture', async () => {
  const { chat, conversations } = await open()
  await chat.checkModelAvailability()
  await chat.checkModelAvailability({ needsVision: true, conversationKey: 'here' })
  chat.checkAllFiles()
  const turn = chat.startTurn(conversations.activeKey)
  // What the user clicks now is none of that turn's business.
  chat.selectModel('llamaCPP', 'own/small/small.gguf')
  // From here the live settings differ from the turn in both model and documents. The third
  // request still names the first model and the embedding model, which shows that the turn passed
  // in is what counts.
  chat.uncheckAllFiles()
  await chat.checkModelAvailability({ turn })
  // A cloud backend has no model files and no document is checked any more, so the list to ask for
  // is empty and no fourth request appears.
  chat.backend = 'cloud'
  await chat.checkModelAvailability()
  expect(requested).toEqual([
    [[EYES], undefined],
    [[EYES, PROJECTOR], { conversationKey: 'here' }],
    [[EYES, EMBEDDING], undefined],
  ])
})

// The rejection of requestDownload passes through the store unwrapped; the catch turns it into a
// value so that its kind can be tested.
test('a declined download reaches the caller as a cancellation', async () => {
  const { chat } = await open({
    others: {
      downloads: { requestDownload: () => Promise.reject(createCancellation()) },
    },
  })
  expect(isCancellation(await chat.checkModelAvailability().catch((error: unknown) => error))).toBe(true)
})

test('each conversation shows its own preparation, which ends with its own turn', async () => {
  const { chat, conversations } = await open()
  const first = conversations.activeKey
  const other = conversations.createConversation()
  const labels = (key: string) =>
    useActivities()
      .activeItems.filter(({ scope }) => scope.kind === 'chat' && scope.conversationKey === key)
      .map(({ label }) => label)

  chat.startBackendPreparation(chat.startTurn(first))
  conversations.activeKey = other
  chat.startBackendPreparation(chat.startTurn(other))
  chat.completeBackendPreparation(first)
  // The second call finds no entry for this conversation and returns. The other conversation's
  // activity must survive it, which also keeps isPreparingBackend true.
  chat.completeBackendPreparation(first)
  expect([labels(first), labels(other), chat.isPreparingBackend]).toEqual([
    [],
    [`Loading ${EYES.repo_id} model...`],
    true,
  ])

  // Completing records the model and context size of that turn as last used. With 4096 set
  // afterwards only the size differs, hence the adjusting message; once the live settings are
  // recorded too, no difference is left and the general message appears.
  chat.completeBackendPreparation(other)
  chat.contextSize = 4096
  const messages = [chat.preparationMessage]
  chat.updateLastUsedConfig()
  messages.push(chat.preparationMessage)
  expect([messages, chat.isPreparingBackend]).toEqual([
    ['Adjusting context size to 4096...', 'Preparing llamaCPP - GGUF backend...'],
    false,
  ])
})

test('a turn points out a copy of its model that is too old to draft, once, and the window can load one itself', async () => {
  const info = service('karvex-backend', { ksrvMtpStaleModel: 'maker/int4' })
  const { host, chat, backends, conversations } = await open({
    presets: [chatPreset('Assistant', { backends: ['karvex'], enableRAG: true })],
    services: [info],
    answers: { ensureBackendReadiness: () => ({ success: true, service: info }) },
    others: { developerSettings: { keepModelsLoaded: true } },
  })
  const notices: (string | null)[] = []
  const readNotice = () => {
    notices.push(useDialogStore().warning?.message ?? null)
    useDialogStore().closeWarningDialog()
  }
  // On a station the notice is held back without being used up, so the second pass, with null,
  // still shows it. That pass also leaves the global at null for the load below.
  for (const station of [CLASSROOM_OPTIONS, null]) {
    globalThis.__ZMBX_SHARED_USE__ = station
    chat.startBackendPreparation()
    chat.completeBackendPreparation(conversations.activeKey)
    readNotice()
  }
  // Ends a third preparation for the same model. Its notice was already claimed, so no warning is
  // expected this time.
  await chat.prepareBackendIfNeeded({ remember: false })
  readNotice()
  // In order: service, model, embedding model, context size, model arguments, whether models are
  // kept loaded, and the caller's options handed on unchanged.
  expect(host.callsOf('ensureBackendReadiness')[0]).toEqual([
    'karvex-backend',
    'maker/int4',
    undefined,
    8192,
    undefined,
    true,
    { remember: false },
  ])
  expect([
    notices[0],
    notices[1]?.includes('maker/int4'),
    notices[2],
    backends.lastUsedBackend,
    chat.isPreparingBackend,
  ]).toEqual([null, true, null, 'karvex-backend', false])
})

// The error is shown in a toast and thrown again, so the caller sees it as well. Exactly one toast
// and no remaining activity are expected.
test('a failed load is shown once and ends the preparation', async () => {
  const { chat } = await open({
    answers: { ensureBackendReadiness: () => ({ success: false, error: 'Not enough memory' }) },
  })
  await expect(chat.prepareBackendIfNeeded()).rejects.toThrow('Not enough memory')
  expect([vi.mocked(toast.error).mock.calls, chat.isPreparingBackend, useActivities().activeItems]).toEqual([
    [['Not enough memory']],
    false,
    [],
  ])
})

// The call must resolve: documents are checked but no embedding model exists, which is reported in
// a toast and does not reject.
test('without a local embedding model a cloud chat goes on without documents', async () => {
  const { chat } = await open({ others: { models: { models: [], checkForChat: async () => [] } } })
  chat.backend = 'cloud'
  chat.checkAllFiles()
  await chat.prepareBackendIfNeeded()
  expect(vi.mocked(toast.error).mock.calls).toEqual([
    ['RAG needs a local embedding model. Install one to use documents with Hybrid Cloud.'],
  ])
})

test('in place of a provider’s model that nobody picked by hand no other answers either, once it is gone', async () => {
  const { chat, host } = await open()
  const cloud = useCloudMode()
  // Swaps the provider's model list, fetches it and returns the model then in force, so each call
  // below is one change of the list.
  const offer = async (...ids: string[]) => {
    host.answer({ 'cloudProvider:listModels': () => ({ success: true, data: ids.map((id) => ({ id })) }) })
    await cloud.fetchModels('custom')
    return chat.activeModel
  }
  host.answer({ 'cloudProvider:getKey': () => null })
  cloud.toggleFeature(true)
  cloud.updateProvider('custom', { baseUrl: 'https://models.example' })
  cloud.addProvider({ id: 'second', name: 'Second', baseUrl: 'https://second.example', models: ['other'] })
  await nextTick()
  chat.backend = 'cloud'
  // “cheap” is in force without having been picked. Once the list lacks it the result is
  // undefined, even though “dear” is on offer, and a further list without it changes nothing.
  expect([await offer('cheap', 'dear'), await offer('dear'), await offer('dearest', 'dear')]).toEqual([
    'cheap',
    undefined,
    undefined,
  ])
  await expect(chat.checkModelAvailability()).rejects.toThrow("doesn't offer “cheap”")
  // Settings resolved for an agent name the same missing model, and no cloud entry is marked
  // active in its place.
  const agent = chat.inferenceForSettings('Agent', { backend: 'cloud', cloudProviderId: 'custom' })
  const marked = chat.llmModels.filter(({ type, active }) => active && type === 'cloud')
  expect([agent.inference.missingModel, marked]).toEqual(['cheap', []])
  cloud.selectProvider('second')
  expect(chat.activeModel).toBe('other')
  cloud.selectProvider('custom')
  // After a switch to the second provider and back, “cheap” is in force again as soon as it is
  // listed, although “dear” comes first. An empty list gives “default”, and the list after that
  // starts afresh with “dear”.
  expect([await offer('dear', 'cheap'), await offer(), await offer('dear')]).toEqual(['cheap', 'default', 'dear'])
  // With a base URL in a private network range the model follows the list: “loaded later” takes
  // over from “loaded” where the provider above gave undefined.
  cloud.updateProvider('custom', { baseUrl: '192.168.1.5:8080' })
  expect([await offer('loaded'), await offer('loaded later')]).toEqual(['loaded', 'loaded later'])
})

test('a new key leaves a provider’s model in force, chosen or not, until its list is there', async () => {
  const { chat, host } = await open()
  host.answer({
    'cloudProvider:getKey': () => null,
    'cloudProvider:saveKey': () => ({ success: true }),
    'cloudProvider:listModels': () => ({ success: true, data: [{ id: 'cheap' }, { id: 'dear' }] }),
  })
  const cloud = useCloudMode()
  cloud.toggleFeature(true)
  cloud.updateProvider('custom', { baseUrl: 'https://models.example' })
  await nextTick()
  chat.backend = 'cloud'
  const seen = []
  // The first pass keeps the model that nobody chose, the second one that was chosen by hand. The
  // key's text differs between the passes, so each saves a new one.
  for (const chosen of [null, 'dear']) {
    await cloud.fetchModels('custom')
    if (chosen) chat.selectModel('cloud', chosen)
    await cloud.saveApiKey('custom', `another, with ${chosen}`)
    // Saving the key has emptied the provider's list by now. Reloading the preset's settings at
    // this moment must still yield the same model, and the model list must still mark it.
    chat.loadSettingsForActivePreset()
    const marked = chat.llmModels.find(({ type, active }) => active && type === 'cloud')
    seen.push([cloud.selectedProvider?.models, chat.activeModel, marked?.name])
  }
  expect(seen).toEqual([
    [[], 'cheap', 'cheap'],
    [[], 'dear', 'dear'],
  ])
})
