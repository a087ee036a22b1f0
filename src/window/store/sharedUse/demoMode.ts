/**
 * Shared Use as the window sees it: what is locked, whether a visitor is still there, and the ways in and out. The main
 * process keeps the configuration. Until it has answered, what the page was started with holds, so that a station is
 * never open for a moment; entering, leaving and each reset end in a new page.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { cloneForIpc } from '../../../common/lib/cloneForIpc.ts'
import { TRADE_SHOW_OPTIONS, pickSharedUseOptions } from '../../../common/lib/sharedUse/options.ts'
import { isHashedDemoPasscode } from '../../../common/lib/sharedUse/passcodeForm.ts'
import type { IpcFail, IpcMutationResult } from '../../../common/types/rows.ts'
import type { SharedUseOptions } from '../../../common/types/settings.ts'
import type {
  DemoConfigSaveResult,
  DemoConfigUpdate,
  DemoModeSettings,
  DemoProfile,
} from '../../../common/types/sharedUse.ts'
import { answerOf } from '../../lib/answers.ts'
import { sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useDialogStore } from '../dialog.ts'
import { useErrors } from '../errors.ts'
import { applyDemoModeExplicitDefaults } from './demoDefaults.ts'
import { setUpFirstTimeHelp } from './firstTimeHelp.ts'
import { FALLBACK_SAMPLE_PROMPTS, inUsersLanguage } from './samplePrompts.ts'
import { noteVisitor, watchVisitor } from './visitorWatch.ts'

const RELOAD_AFTER_MS = 1000
const ASK_AGAIN_MS = 1000

/** Shared Use as set-up shows it. */
export interface DemoModeSetup {
  enabled: boolean
  /** null: it never resets by itself. */
  resetInSeconds: number | null
  options: SharedUseOptions
}

export const useDemoMode = defineStore('demoMode', () => {
  const atStart = sharedUseOptions()
  const enabled = ref(atStart !== null)
  const options = ref<SharedUseOptions>({ ...(atStart ?? TRADE_SHOW_OPTIONS) })
  const profile = shallowRef<DemoProfile | null>(null)
  const resetInSeconds = ref<number | null>(null)
  const source = ref<DemoModeSettings['source']>('user')
  const sharedInstall = ref(false)
  /** As the main process stores it. Nobody else needs it. */
  const passcode = ref('')
  const showResetDialog = ref(false)

  const isOn = (option: keyof SharedUseOptions) => computed(() => enabled.value && options.value[option] === true)
  const guidance = isOn('demoModeGuidance')
  const ephemeral = isOn('demoModeEphemeral')
  const hasPasscode = computed(() => passcode.value !== '')
  const policyPresent = computed(() => source.value === 'policy')
  const policyPasscodeUnhashed = computed(
    () => policyPresent.value && hasPasscode.value && !isHashedDemoPasscode(passcode.value),
  )
  const help = setUpFirstTimeHelp(profile, guidance)

  /** What set-up shows as saved. On a shared installation only the policy counts there, not what the user has set. */
  const savedSetup = computed((): DemoModeSetup => {
    if (sharedInstall.value && !policyPresent.value) {
      return { enabled: false, resetInSeconds: null, options: { ...TRADE_SHOW_OPTIONS } }
    }
    return {
      enabled: policyPresent.value || enabled.value,
      resetInSeconds: resetInSeconds.value,
      options: { ...options.value },
    }
  })

  /* What the main process says */

  async function refreshFromMainConfig(): Promise<void> {
    const settings = await hostApi.getDemoModeSettings()
    enabled.value = settings.isDemoModeEnabled
    profile.value = settings.profile
    resetInSeconds.value = settings.demoModeResetInSeconds
    options.value = pickSharedUseOptions(settings)
    passcode.value = settings.demoModePasscode ?? ''
    source.value = settings.source
    sharedInstall.value = settings.sharedInstall
    help.restart()
  }

  let stopWatching = () => {}

  async function begin(): Promise<void> {
    try {
      await refreshFromMainConfig()
    } catch (failure) {
      useErrors().report(failure, { code: 'demo-mode/read-failed', category: 'setup', surface: 'silent' })
      await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS))
      return begin()
    }
    if (enabled.value && resetInSeconds.value !== null) watchForVisitor()
  }

  const begun = begin()

  function watchForVisitor(): void {
    stopWatching()
    stopWatching = watchVisitor({
      resetInSeconds: () => resetInSeconds.value,
      isTalking: () => laterStores.speech?.isTalking === true,
      isAsking: () => showResetDialog.value,
      onIdle: () => {
        showResetDialog.value = true
      },
    })
  }

  /* The ways in and out */

  /** Answers whether the main process has agreed; the user is told when it hasn't. */
  async function succeeds<Result extends IpcMutationResult | DemoConfigSaveResult>(
    ask: () => Promise<Result>,
    code: string,
    message: MessageKey,
  ): Promise<Exclude<Result, IpcFail> | null> {
    const result = await answerOf(ask())
    if (result.success) return result as Exclude<Result, IpcFail>
    useErrors().report(result.error, { code, category: 'setup', surface: 'toast', userMessage: t(message) })
    return null
  }

  const enter = () => succeeds(() => hostApi.demoMode.enter(), 'demo-mode/enter-failed', 'DEMO_MODE_ENTER_FAILED')

  /** Answers whether it worked. Leaving takes the passcode along, since the main process asks for it too. */
  async function setEnabled(enable: boolean, entered?: string): Promise<boolean> {
    const isWatched = enabled.value && resetInSeconds.value !== null
    // A reset meanwhile would enter again.
    stopWatching()
    showResetDialog.value = false
    storeNow()
    const done = enable
      ? await enter()
      : await succeeds(() => hostApi.demoMode.leave(entered), 'demo-mode/leave-failed', 'DEMO_MODE_LEAVE_FAILED')
    if (done) {
      enabled.value = enable
      setTimeout(startAnew, RELOAD_AFTER_MS)
    } else if (isWatched) watchForVisitor()
    return done !== null
  }

  async function saveConfig(
    update: DemoConfigUpdate,
  ): Promise<Extract<DemoConfigSaveResult, { success: true }> | null> {
    storeNow()
    const saved = await succeeds(
      () => hostApi.demoMode.save(cloneForIpc(update)),
      'demo-mode/save-failed',
      'DEMO_MODE_SAVE_FAILED',
    )
    if (saved && !saved.enteredDemoMode) await refreshFromMainConfig()
    return saved
  }

  /** The next visitor finds nothing of this one. */
  async function resetDemo(): Promise<void> {
    stopWatching()
    const { closeQuestion } = useDialogStore()
    // Otherwise the next page asks it again.
    if (closeQuestion) hostApi.lifecycle.answerClose({ requestId: closeQuestion.requestId, answer: 'keep' })
    // Entering anew ends what still runs and empties the visitors' stores.
    const isForgotten = !ephemeral.value || (await enter()) !== null
    startAnew()
    // Else the visitor's chats would stand there until the next one has touched them.
    if (!isForgotten) noteVisitor()
  }

  let applying: Promise<void> | undefined

  /** Once a page; after a failure the next call tries again. */
  function applyExplicitDefaults(): Promise<void> {
    return (applying ??= begun
      .then(() => applyDemoModeExplicitDefaults(profile.value))
      .catch((failure: unknown) => {
        applying = undefined
        useErrors().report(failure, { code: 'demo-mode/defaults-failed', category: 'setup', surface: 'silent' })
      }))
  }

  return {
    enabled,
    options,
    profile,
    resetInSeconds,
    source,
    sharedInstall,
    showResetDialog,
    promptLocked: isOn('demoModePromptDisabled'),
    showSamplePrompts: isOn('demoModeSamplePrompts'),
    kiosk: isOn('demoModeKiosk'),
    lockSettings: isOn('demoModeLockSettings'),
    allowAttachments: computed(() => !enabled.value || options.value.demoModeAllowAttachments),
    guidance,
    ephemeral,
    hasPasscode,
    showDemoToggle: hasPasscode,
    policyPresent,
    policyPasscodeUnhashed,
    savedSetup,
    /** Whether a save may go without a new passcode. */
    savedPasscodeKeepable: computed(
      () => hasPasscode.value && (!sharedInstall.value || (policyPresent.value && !policyPasscodeUnhashed.value)),
    ),
    samplePrompts: computed(() => profile.value?.samplePrompts.map(inUsersLanguage) ?? FALLBACK_SAMPLE_PROMPTS),
    ...help.members,
    refreshFromMainConfig,
    setEnabled,
    saveConfig,
    resetDemo,
    applyExplicitDefaults,
    async verifyPasscode(entered: string): Promise<boolean> {
      const { verifyDemoPasscode } = await import('../../../common/lib/sharedUse/passcode.ts')
      return verifyDemoPasscode(entered, passcode.value)
    },
    restartIntoDemoMode: () => hostApi.demoMode.restart(),
    cancelReset: () => {
      showResetDialog.value = false
    },
  }
})

function startAnew(): void {
  sessionStorage.clear()
  location.reload()
}

/** Every store writes what it still holds back when the page is about to go. Here only its data is about to close. */
function storeNow(): void {
  const event = new Event('beforeunload', { cancelable: true })
  // As with a close that was refused: nobody at a phone shall read that the application goes.
  event.preventDefault()
  dispatchEvent(event)
}
