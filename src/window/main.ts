/**
 * Starts the window, in an order that everything after relies on: what Shared Use allows is known before any store exists,
 * errors are caught before anything can fail unseen, and the root view is mounted when the stores have their data. One read
 * that fails doesn't keep the window from opening; the user is told what is missing.
 */
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { isEphemeralSession, pickSharedUseOptions } from '../common/lib/sharedUse/options.ts'
import type { AppError } from '../common/types/errors.ts'
import type { ModeType } from '../common/types/preset.ts'
import type { DemoModeSettings } from '../common/types/sharedUse.ts'
import './assets/tokens.css'
import './assets/base.css'
import './assets/markdown.css'
import './assets/toast.css'
import { setOpening } from './lib/openingReads.ts'
import { keepFocus } from './lib/page/keepFocus.ts'
import { refuseStrayDrops } from './lib/page/strayDrops.ts'
import { t, type MessageKey } from './lib/texts.ts'
import { loadAllParts } from './parts/loadParts.ts'
import { startAnswers } from './store/asks/answers.ts'
import { startCloseAskBridge } from './store/asks/closeAsk.ts'
import { useBackendServices } from './store/backendServices.ts'
import { useConversations } from './store/chat/conversations.ts'
import { useTextInference } from './store/chat/textInference.ts'
import { loadChatClient } from './store/chat/turns/chatThread.ts'
import { useOpenAiCompatibleChat } from './store/chat/turns/openAiCompatibleChat.ts'
import { loadTurnRequest } from './store/chat/turns/runTurn.ts'
import { captureErrors } from './store/errorCapture.ts'
import { useErrors } from './store/errors.ts'
import { useI18N } from './store/i18n.ts'
import { reportMainFailures, startKernelLedgerProjection } from './store/kernel/kernelLedger.ts'
import { useModels } from './store/models/models.ts'
import { useModelPreferences } from './store/models/preferences.ts'
import { usePresets } from './store/presets.ts'
import { useProductMode } from './store/productMode.ts'
import { usePromptStore } from './store/prompt.ts'
import { initDebugSettings } from './store/settings/debugSettings.ts'
import { useDeveloperSettings } from './store/settings/developerSettings.ts'
import { usePermissionGrants } from './store/settings/permissionGrants.ts'
import { useSetupWizard } from './store/setup/setupWizard.ts'
import { startDemoMode } from './store/sharedUse/startDemoMode.ts'
import { useTheme } from './store/theme.ts'
import { toast } from './store/toast.ts'
import App from './views/App.vue'
import { loadTranscript } from './views/chat/loadTranscript.ts'
import SharedUseUnknown from './views/SharedUseUnknown.vue'

const ROOT = '#app'
/** A decision that takes longer, such as one that looks for the GPU, is waited for with the window open. */
const QUICK_DECISION_MS = 300
const WARNING_MS = 10_000

const DOCUMENTS_FAILURE = 'rag-documents/read-failed'
/** What the user has to do without after a failed read, by the code that it is reported under. */
const READ_FAILURES: Record<string, MessageKey> = {
  'conversations/bootstrap-failed': 'COM_HISTORY',
  [DOCUMENTS_FAILURE]: 'RAG_DOCUMENTS',
  'preferences/read-failed': 'COM_SETTINGS',
  'backend-launch-settings/read-failed': 'COM_SETTINGS',
  'start/read-failed': 'COM_SETTINGS',
}

void openWindow()

/** Not awaited: views that are loaded later import from this script, so they would wait for its end. */
async function openWindow(): Promise<void> {
  setOpening(true)
  const [sharedUse, startPage] = await Promise.all([
    ask(() => hostApi.getDemoModeSettings()),
    ask(() => hostApi.getInitialPage()),
    // Before anything lists presets or models: developers see more of them.
    ask(initDebugSettings),
  ])
  if (sharedUse) await start(sharedUse, startPage)
  else createApp(SharedUseUnknown).mount(ROOT)
}

async function ask<Answer>(question: () => Promise<Answer>): Promise<Answer | null> {
  try {
    return await question()
  } catch (error) {
    console.error('[start] The main process gave no answer:', error)
    return null
  }
}

async function start(settings: DemoModeSettings, startPage: ModeType | null): Promise<void> {
  setSharedUse(settings)
  const app = createApp(App).use(createPinia())
  captureErrors(app)
  const language = useI18N().init()
  reportMainFailures(language)
  refuseStrayDrops()
  keepFocus()

  // The first use of the presets store starts the loading of the catalogue, which goes on beside the rest.
  const prompt = usePromptStore()
  if (startPage) prompt.setCurrentMode(startPage)
  else prompt.alignModeToActivePreset()

  // Before the stores have their data, so that a question asked meanwhile is answered.
  startCloseAskBridge()
  startAnswers()
  startDemoMode()

  // Asks for running turns before the threads are read, so that no answer falls in between.
  const chat = useOpenAiCompatibleChat()
  // The others depend on the open conversation and on the product mode.
  await Promise.all([hydrate(() => useConversations().init()), hydrate(() => useProductMode().hydrateFromMain())])
  // Each has a section or a file of its own.
  await Promise.all([
    hydrate(() => useTheme().init()),
    hydrate(() => usePresets().init()),
    hydrate(() => useBackendServices().init()),
    hydrate(() => useModelPreferences().init()),
    hydrate(() => usePermissionGrants().init()),
    hydrate(() => useDeveloperSettings().init()),
    hydrate(() => useTextInference().init()),
  ])

  startKernelLedgerProjection()
  await language
  // Else the window would open on a chat that can't answer yet, or without the messages that it has.
  const decided = Promise.all([
    useSetupWizard().initialize(),
    useModels().whenReady(),
    chat.messages?.length && loadTranscript(),
  ])
  await Promise.race([decided, new Promise((resolve) => setTimeout(resolve, QUICK_DECISION_MS))])
  app.mount(ROOT)
  performance.mark('window-open')
  setOpening(false)
  // The first prompt needs them.
  requestIdleCallback(
    () =>
      void Promise.allSettled([import('./assets/letters.css'), loadChatClient(), loadTurnRequest(), loadTranscript()]),
  )
  void useConversations().loadEarlier()
  const wentWrong = new Set(useErrors().recentErrors)
  /** With the warnings of the main process, which may still be on their way, and of what is loaded later. */
  const troubleAtStart = () =>
    useErrors().recentErrors.filter(
      (error) => wentWrong.has(error) || error.code === DOCUMENTS_FAILURE || error.severity === 'warning',
    )
  await useTextInference().loadDocuments()
  const told = troubleAtStart()
  tellWhatWentWrong(told)
  await loadAllParts()
  void import('./lib/page/leftAlone.ts').then(({ followUser }) => followUser())
  const trouble = troubleAtStart()
  // The last to speak has taken the place of what was told.
  if (trouble.length > told.length) tellWhatWentWrong(trouble)
}

/** A store starts from its defaults when it can't be read, and has reported that; one that throws all the same is caught. */
async function hydrate(read: () => Promise<void>): Promise<void> {
  try {
    await read()
  } catch (failure) {
    useErrors().report(failure, { code: 'start/read-failed', category: 'backend', surface: 'silent' })
  }
}

/** All of it at once and with time to read: a message that came before the window was there has been missed. */
function tellWhatWentWrong(errors: AppError[]): void {
  const reported = errors.toReversed()
  const shown = reported
    .filter(({ surface }) => surface !== 'silent' && surface !== 'inline')
    .map(({ userMessage }) => userMessage)
  const codes = new Set(reported.map(({ code }) => code))
  const missing = new Set(
    Object.keys(READ_FAILURES)
      .filter((code) => codes.has(code))
      .map((code) => READ_FAILURES[code]),
  )
  if (missing.size > 0) shown.push(t('WINDOW_READ_FAILED', { what: [...missing].map((key) => t(key)).join(', ') }))
  if (shown.length > 0) toast.warning(shown.join('\n'), { duration: Math.min(shown.length, 2) * WARNING_MS })
}

/** Every store reads these when it is created; they never change in a page's life. */
function setSharedUse(settings: DemoModeSettings): void {
  globalThis.__ZMBX_DEMO_MODE__ = isEphemeralSession(settings)
  globalThis.__ZMBX_SHARED_USE__ = settings.isDemoModeEnabled ? pickSharedUseOptions(settings) : null
}
