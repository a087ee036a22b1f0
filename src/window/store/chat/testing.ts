/** A window that can chat: presets, models and services as a test wants them, and the chat stores on top. */
import { flushPromises } from '@vue/test-utils'
import { vi } from 'vitest'
import type { ConversationSaveRequest } from '../../../common/types/chat.ts'
import type { Preset } from '../../../common/types/preset.ts'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import { LocalSettingsSchema } from '../../../common/types/settings.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers } from '../../testing/hostApi.ts'
import { asFiles, chatPreset } from '../../testing/presets.ts'
import { service } from '../../testing/services.ts'
import { standIn, type StandIns } from '../../testing/standIns.ts'
import { useBackendServices } from '../backendServices.ts'
import { usePresets } from '../presets.ts'
import { useProductMode } from '../productMode.ts'
import { useConversations } from './conversations.ts'
import type { ListedModel } from './settings/models.ts'
import { useTextInference } from './textInference.ts'
import { loadChatClient } from './turns/chatThread.ts'
import { loadTurnRequest } from './turns/runTurn.ts'

export interface ChatWindowOptions {
  presets?: Preset[]
  models?: ListedModel[]
  services?: ApiServiceInformation[]
  answers?: Answers
  others?: Partial<StandIns>
  /** Of the preferences file. */
  stored?: Record<string, unknown>
  /** Runs before the stores are made, when the browser's storage is still empty. */
  before?: () => void
}

/**
 * The first one can be chatted with as it stands. The second sees images but isn't marked as
 * downloaded; a test that wants to run it adds that to a copy.
 */
export const localModels: ListedModel[] = [
  {
    name: 'own/small/small.gguf',
    type: 'llamaCPP',
    downloaded: true,
    supportsToolCalling: true,
    maxContextSize: 32768,
  },
  { name: 'own/eyes/eyes.gguf', type: 'llamaCPP', mmproj: 'own/eyes/mmproj.gguf', supportsVision: true },
  { name: 'maker/int4', type: 'karvex', downloaded: true, maxContextSize: 65536 },
  { name: 'own/embed/embed.gguf', type: 'embedding', backend: 'llamaCPP', downloaded: true },
]

export async function openChatWindow({
  presets = [chatPreset('Assistant', { enableRAG: true })],
  models = localModels,
  services = [service('llamacpp-backend')],
  answers,
  others,
  stored = {},
  before,
}: ChatWindowOptions = {}) {
  // Requests to save, oldest first, so a test can look at the last one or count from a point on.
  const saved: ConversationSaveRequest[] = []
  const host = freshWindow({
    getServices: () => services,
    // Reading hands out a clone, so a store can't change the file by changing what it has read.
    // Writing goes into the very object that the test passed as `stored`, and the test finds it
    // there.
    reloadPresets: () => asFiles(...presets),
    'preferences:read': () => ({ success: true, sections: structuredClone(stored) }),
    'preferences:write': (section, value) => {
      stored[section] = value
      return { success: true }
    },
    'ragDocuments:read': () => ({ success: true, section: null }),
    'ragDocuments:write': () => ({ success: true }),
    'conversations:bootstrap': () => ({ status: 'empty' }),
    'conversations:save': (request) => {
      saved.push(request)
      return { success: true }
    },
    'conversations:delete': () => ({ success: true }),
    'conversations:saveLastMainKey': () => ({ success: true }),
    setLastChatBackendLoadActive: () => ({ success: true }),
    rememberChatBackendLoad: () => ({ success: true }),
    selectDevice: () => undefined,
    getLocalSettings: () => LocalSettingsSchema.parse({ productMode: 'studio' }),
    ...answers,
  })
  // `others` is spread last and wins over the defaults, also over the models.
  standIn({
    // What a turn waits for.
    speech: {},
    homeAgent: {},
    // A test with a catalogue of its own wants the real store.
    ...(!answers?.loadModels && { models: { models, checkForChat: vi.fn(async () => []) } }),
    ...others,
  })
  before?.()
  await useProductMode().hydrateFromMain()
  await useBackendServices().hydrateFromMain()
  const chat = useTextInference()
  // Otherwise the first test would wait for them, and no other.
  await Promise.all([vi.dynamicImportSettled(), loadChatClient(), loadTurnRequest()])
  // Lets what the loaded modules have set off settle before the conversations are read.
  await flushPromises()
  await useConversations().init()
  // These may run side by side: `loadDocuments` waits for the same `init` that is started here.
  await Promise.all([usePresets().init(), chat.init(), chat.loadDocuments()])
  await flushPromises()
  return {
    host,
    chat,
    conversations: useConversations(),
    presets: usePresets(),
    backends: useBackendServices(),
    saved,
    stored,
  }
}
