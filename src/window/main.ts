/**
 * Starts the window, in an order that everything after relies on: what Shared Use allows is known before any store exists,
 * errors are caught before anything can fail unseen, and the root view is mounted when the stores have their data. One read
 * that fails doesn't keep the window from opening; the user is told what is missing.
 */
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { isEphemeralSession, pickSharedUseOptions } from '../common/lib/sharedUse/options.ts'
import type { DemoModeSettings } from '../common/types/sharedUse.ts'
import './assets/tokens.css'
import './assets/base.css'
import './assets/markdown.css'
import { startChatAskBridge } from './lib/chat/askBridge.ts'
import { connectChatTools } from './lib/chat/connectChatTools.ts'
import { startCloseAskBridge } from './lib/closeAsk.ts'
import { captureErrors } from './lib/errorCapture.ts'
import { startKernelLedgerProjection } from './lib/kernelLedger.ts'
import { refuseStrayDrops } from './lib/strayDrops.ts'
import { t, type MessageKey } from './lib/texts.ts'
import { useBackendServices } from './store/backendServices.ts'
import { useConversations } from './store/chat/conversations.ts'
import { startQueueActivityProjection } from './store/chat/queueActivities.ts'
import { useTextInference } from './store/chat/textInference.ts'
import { useOpenAiCompatibleChat } from './store/chat/turns/openAiCompatibleChat.ts'
import { initDebugSettings } from './store/debugSettings.ts'
import { startDemoMode } from './store/demoMode/startDemoMode.ts'
import { useDeveloperSettings } from './store/developerSettings.ts'
import { useErrors } from './store/errors.ts'
import { useI18N } from './store/i18n.ts'
import { useModels } from './store/models/models.ts'
import { useModelPreferences } from './store/models/preferences.ts'
import { startModels } from './store/models/startModels.ts'
import { usePermissionGrants } from './store/permissionGrants.ts'
import { usePresets } from './store/presets.ts'
import { useProductMode } from './store/productMode.ts'
import { usePromptStore } from './store/prompt.ts'
import { useSetupWizard } from './store/setup/setupWizard.ts'
import { startSetup } from './store/setup/startSetup.ts'
import { useTheme } from './store/theme.ts'
import { toast } from './store/toast.ts'
import App from './views/App.vue'
import SharedUseUnknown from './views/SharedUseUnknown.vue'

const ROOT = '#app'
/** A decision that takes longer, such as one that looks for the GPU, is waited for with the window open. */
const QUICK_DECISION_MS = 300

const sharedUse = await readSharedUse()
if (sharedUse) await start(sharedUse)
else createApp(SharedUseUnknown).mount(ROOT)

async function readSharedUse(): Promise<DemoModeSettings | null> {
  try {
    return await hostApi.getDemoModeSettings()
  } catch (error) {
    console.error('[start] The Shared Use settings could not be read:', error)
    return null
  }
}

async function start(settings: DemoModeSettings): Promise<void> {
  setSharedUse(settings)
  const app = createApp(App).use(createPinia())
  captureErrors(app)
  refuseStrayDrops()

  // The first use of the presets store starts the loading of the catalogue, which goes on beside the rest.
  const prompt = usePromptStore()
  const [startPage] = await Promise.all([hostApi.getInitialPage().catch(() => null), initDebugSettings()])
  if (startPage) prompt.setCurrentMode(startPage)
  else prompt.alignModeToActivePreset()

  // Before the stores have their data, so that a question asked meanwhile is answered.
  startCloseAskBridge(() => {})
  startChatAskBridge()
  connectChatTools()
  startModels()
  startSetup()
  startDemoMode()

  const language = useI18N().init()
  const missing: MessageKey[] = []
  const hydrate = async (what: MessageKey, read: () => Promise<void>) => {
    try {
      await read()
    } catch (failure) {
      missing.push(what)
      useErrors().report(failure, { code: 'start/read-failed', category: 'backend', surface: 'silent' })
    }
  }

  // Asks for running turns before the threads are read, so that no answer falls in between.
  useOpenAiCompatibleChat()
  // One after the other: what follows depends on the open conversation and on the product mode.
  await hydrate('MODE_CHAT', () => useConversations().init())
  await hydrate('SETUP_WIZARD_MODE_SECTION', () => useProductMode().hydrateFromMain())
  // Each has a section or a file of its own.
  await Promise.all([
    hydrate('SETTINGS_THEME', () => useTheme().init()),
    hydrate('SETTINGS_IMAGE_PRESET', () => usePresets().init()),
    hydrate('SETTINGS_BACKEND_STATUS', () => useBackendServices().init()),
    hydrate('MODEL_MANAGER_TITLE', () => useModelPreferences().init()),
    hydrate('SETTINGS_PERMISSIONS', () => usePermissionGrants().init()),
    hydrate('SETTINGS_DEVELOPER', () => useDeveloperSettings().init()),
    hydrate('MODE_CHAT', () => useTextInference().init()),
  ])

  startQueueActivityProjection()
  startKernelLedgerProjection()
  await language
  // Without its models the window would open on a chat that can't answer yet.
  const decided = Promise.all([useSetupWizard().initialize(), useModels().whenReady()])
  await Promise.race([decided, new Promise((resolve) => setTimeout(resolve, QUICK_DECISION_MS))])
  app.mount(ROOT)
  performance.mark('window-open')
  if (missing.length > 0) toast.warning(t('WINDOW_READ_FAILED', { what: missing.map((key) => t(key)).join(', ') }))
}

/** Every store reads these when it is created; they never change in a page's life. */
function setSharedUse(settings: DemoModeSettings): void {
  globalThis.__ZMBX_DEMO_MODE__ = isEphemeralSession(settings)
  globalThis.__ZMBX_SHARED_USE__ = settings.isDemoModeEnabled ? pickSharedUseOptions(settings) : null
}
