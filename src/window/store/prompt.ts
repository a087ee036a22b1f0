/**
 * The current mode, and the road from the prompt area to the view that carries out a mode's prompts. Nothing of it outlives
 * the page: a new window opens in the mode of its active preset.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowReactive } from 'vue'
import type { ModeType } from '../../common/types/preset.ts'
import { isWorkflowMode, presetToMode } from '../lib/presets/modes.ts'
import { showsConversation } from '../lib/promptBusy.ts'
import { t } from '../lib/texts.ts'
import { whenever } from '../lib/whenever.ts'
import { useBackendServices } from './backendServices.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from './chat/conversationNames.ts'
import { useConversations } from './chat/conversations.ts'
import { useDialogStore } from './dialog.ts'
import { usePresets } from './presets.ts'
import { usePresetSwitching } from './presets/presetSwitching.ts'
import { openSetup } from './setup/openSetup.ts'
import { isSettingsLocked } from './sharedUse/lock.ts'

/** Settles when the prompt is carried out, or was refused. */
type SubmitHandler = (text: string) => unknown
type CancelHandler = () => void

export const usePromptStore = defineStore('prompt', () => {
  const presets = usePresets()
  const switching = usePresetSwitching()
  const currentMode = ref<ModeType>('chat')
  /** The open one, unless pictures or an agent cover it: then it has no say in what is on screen. */
  const shownConversation = computed(() =>
    showsConversation(currentMode.value) ? useConversations().activeKey : undefined,
  )
  /** A send was accepted; the bar waits for its target to become busy. */
  const promptSubmitted = ref(false)
  let sends = 0
  /** Takes the place of the typed text as soon as the prompt bar sees it. */
  const injectedPromptText = ref<string | null>(null)
  const submitHandlers = shallowReactive(new Map<ModeType, SubmitHandler>())
  const cancelHandlers = new Map<ModeType, CancelHandler>()
  /** Chosen before there was a catalogue to take its preset from. */
  let startMode: ModeType | null = null
  /** Chosen while a preset switch ran. */
  let postponedMode: ModeType | null = null

  /** False when the mode can't be used yet; the user has been told. */
  function setCurrentMode(mode: ModeType, { skipPresetSwitch = false } = {}): boolean {
    if (lacksComfyUi(mode)) return false
    enterMode(mode, { skipPresetSwitch })
    return true
  }

  function enterMode(mode: ModeType, { skipPresetSwitch = false } = {}): void {
    const before = presets.activePreset
    currentMode.value = mode
    const { activePreset } = presets
    // It may be another conversation by now, with a preset of its own.
    const isBrought = activePreset && activePreset !== before && presetToMode(activePreset) === mode
    if (!skipPresetSwitch && !isBrought) followWithPreset(mode)
  }

  function setModeOnly(mode: ModeType): void {
    // The preset switch under way belongs to a mode that the user has left since.
    if (postponedMode === null) currentMode.value = mode
  }

  function followWithPreset(mode: ModeType): void {
    if (!presets.catalogLoaded) {
      startMode = mode
      return
    }
    if (!switching.isSwitching) {
      const name = presetFor(mode)
      if (name !== undefined) void switchOrStay(name)
      return
    }
    const isWatching = postponedMode !== null
    postponedMode = mode
    if (isWatching) return
    whenever(
      () => !switching.isSwitching,
      () => {
        const newest = postponedMode
        postponedMode = null
        if (newest) enterMode(newest)
      },
    )
  }

  /** No other preset answers in a conversation of the Home Agent than its own. */
  function presetFor(mode: ModeType): string | undefined {
    const { activeKey, getThreadKind } = useConversations()
    const isHomeAgents = mode === 'chat' && getThreadKind(activeKey) === 'homeAgent'
    return isHomeAgents ? HOME_AGENT_CHAT_PRESET_NAME : presets.firstPresetOf(mode)
  }

  /** What a declined or impossible switch leaves is a preset of another mode, which goes on in its own. */
  async function switchOrStay(name: string): Promise<void> {
    const { success } = await switching.switchPreset(name)
    const { activePreset } = presets
    if (!success && activePreset && activePreset.name !== name) setModeOnly(presetToMode(activePreset))
  }

  /** Once the catalogue and an active preset are there: a chat or audio preset opens its own mode. */
  function alignModeToActivePreset(): void {
    whenever(
      () => presets.catalogLoaded && presets.activePresetName !== null,
      () => {
        const mode = presets.activePreset && presetToMode(presets.activePreset)
        if (mode === 'chat' || mode === 'audio') setModeOnly(mode)
      },
    )
  }

  /**
   * Each time the window starts to run. A start page wins over the active preset, once; ComfyUI hasn't been looked at by then,
   * and only seems to be missing.
   */
  function syncModeToActivePreset(): void {
    whenever(
      () => presets.catalogLoaded,
      () => {
        const wished = startMode
        startMode = null
        if (wished) enterMode(wished)
        else if (presets.activePreset?.type === 'chat') setModeOnly(presetToMode(presets.activePreset))
      },
    )
  }

  async function submitPrompt(text: string): Promise<void> {
    const submit = submitHandlers.get(currentMode.value)
    if (submit) await whileSubmitted(() => submit(text))
  }

  /** However it ends, and also when nobody saw it busy, the prompt bar is usable then. */
  async function whileSubmitted(work: () => unknown): Promise<void> {
    const send = (sends += 1)
    promptSubmitted.value = true
    try {
      await work()
    } finally {
      // The bar may have sent another prompt elsewhere.
      if (send === sends) promptSubmitted.value = false
    }
  }

  function cancelProcessing(): void {
    const cancel = cancelHandlers.get(currentMode.value)
    if (!cancel) return
    promptSubmitted.value = false
    cancel()
  }

  return {
    currentMode,
    shownConversation,
    promptSubmitted,
    injectedPromptText,
    getCurrentMode: () => currentMode.value,
    setCurrentMode,
    setModeOnly,
    alignModeToActivePreset,
    syncModeToActivePreset,
    submitPrompt,
    whileSubmitted,
    cancelProcessing,
    injectPromptText: (text: string) => void (injectedPromptText.value = text),
    /** The view of a mode comes with its part, after the window has opened. */
    takesPrompts: (mode: ModeType) => submitHandlers.has(mode),
    /** One handler a mode; a later one takes the place of the earlier. */
    registerSubmitCallback: (mode: ModeType, submit: SubmitHandler) => void submitHandlers.set(mode, submit),
    registerCancelCallback: (mode: ModeType, cancel: CancelHandler) => void cancelHandlers.set(mode, cancel),
    unregisterSubmitCallback: (mode: ModeType) => void submitHandlers.delete(mode),
    unregisterCancelCallback: (mode: ModeType) => void cancelHandlers.delete(mode),
  }
})

/** Says so, and offers set-up. Nothing is missing that hasn't been looked for yet. */
function lacksComfyUi(mode: ModeType): boolean {
  if (!isWorkflowMode(mode) || isSettingsLocked()) return false
  const comfyUi = useBackendServices().find('comfyui-backend')
  if (!comfyUi || comfyUi.isSetUp || comfyUi.status === 'uninitializedStatus') return false
  useDialogStore().showWarningDialog(t('PROMPT_NEEDS_COMFYUI'), openSetup)
  return true
}
