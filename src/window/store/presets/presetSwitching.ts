/**
 * The one way to switch preset on the user's behalf: it asks what has to be asked, then activates the preset, moves the mode
 * and loads the preset's settings. Code that must not open dialogs writes `activePresetName` itself.
 */
import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import highMemoryPresets from '../../../../modes/base/presets/_highMemory.json'
import type { Preset } from '../../../common/types/preset.ts'
import { explain } from '../../lib/codedTexts.ts'
import { isTranscriptMode, presetToMode } from '../../lib/presets/modes.ts'
import { t } from '../../lib/texts.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useBackendServices } from '../backendServices.ts'
import { backendToService } from '../chat/backends.ts'
import { HOME_AGENT_CHAT_PRESET_NAME, useConversations } from '../chat/conversations.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useCloudMode } from '../cloud/cloudMode.ts'
import { useDialogStore } from '../dialog.ts'
import { useErrors } from '../errors.ts'
import { requestVramWarning } from '../models/consent.ts'
import { usePresets } from '../presets.ts'
import { usePromptStore } from '../prompt.ts'
import { openSetup } from '../setup/openSetup.ts'
import { useDemoMode } from '../sharedUse/demoMode.ts'
import { isSettingsLocked } from '../sharedUse/lock.ts'

interface SwitchOptions {
  /** The variant's internal name. */
  variant?: string
  skipModeSwitch?: boolean
  skipLastUsedUpdate?: boolean
  skipMemoryAlert?: boolean
}

/** A switch that the user declined fails without a text. */
interface SwitchResult {
  success: boolean
  error?: string
}

export const usePresetSwitching = defineStore('presetSwitching', () => {
  const presets = usePresets()
  const isSwitching = ref(false)

  /** Never rejects. */
  async function switchPreset(name: string, options: SwitchOptions = {}): Promise<SwitchResult> {
    if (isSwitching.value) return { success: false, error: t('PRESET_SWITCH_RUNNING') }
    isSwitching.value = true
    try {
      const preset = presets.presets.find((item) => item.name === name)
      if (!preset) throw new Error(t('PRESET_NOT_FOUND', { name }))
      if (lacksBackend(preset)) return { success: false, error: t('PRESET_SWITCH_NO_BACKEND') }
      if (!options.skipMemoryAlert && !(await confirmMemoryUse(preset))) return { success: false }
      await activate(preset, options)
      return { success: true }
    } catch (failure) {
      useErrors().report(failure, { code: 'preset/switch-failed', userMessage: t('PRESET_SWITCH_ERROR') })
      return { success: false, error: explain(failure) }
    } finally {
      isSwitching.value = false
    }
  }

  async function activate(preset: Preset, options: SwitchOptions): Promise<void> {
    leaveHomeAgent(preset)
    // First: a conversation that comes on screen brings its own preset.
    if (!options.skipModeSwitch) usePromptStore().setModeOnly(presetToMode(preset))
    // A preset that has variants and no choice among them gets its first one from the presets store.
    presets.activePresetName = preset.name
    if (options.variant !== undefined) presets.setActiveVariant(preset.name, options.variant)
    await loadSettings(preset)
    // Whoever has looked at a chat with the phone goes on with what they chat with otherwise.
    if (options.skipLastUsedUpdate || preset.name === HOME_AGENT_CHAT_PRESET_NAME) return
    presets.setLastUsedPreset(preset.category ?? 'uncategorized', preset.name)
  }

  /** After a reload of the catalogue: the active preset with its settings, or another one if it is gone. */
  async function reconcileActivePresetAfterCatalogReload(): Promise<void> {
    const mode = usePromptStore().currentMode
    const active = presets.activePreset
    if (active && presetToMode(active) === mode) return loadSettings(active)
    const next = presets.firstPresetOf(mode)
    if (next !== undefined) await switchPreset(next, { skipMemoryAlert: true })
  }

  watch(
    () => presets.presets,
    (_, before) => {
      const isFirstLoad = before.length === 0
      const active = presets.activePreset
      const wasRemoved = !active && before.some(({ name }) => name === presets.activePresetName)
      if (wasRemoved || (!isFirstLoad && active && presetToMode(active) === usePromptStore().currentMode)) {
        void reconcileActivePresetAfterCatalogReload()
      }
    },
  )

  return { isSwitching, switchPreset, reconcileActivePresetAfterCatalogReload }
})

/** In its threads no other preset answers than its own: whoever chooses one goes on in another conversation. */
function leaveHomeAgent(preset: Preset): void {
  const { activeKey, getThreadKind, addNewConversation } = useConversations()
  if (preset.name === HOME_AGENT_CHAT_PRESET_NAME || !isTranscriptMode(presetToMode(preset))) return
  if (getThreadKind(activeKey) === 'homeAgent') addNewConversation()
}

async function loadSettings(preset: Preset): Promise<void> {
  if (preset.type === 'chat') useTextInference().loadSettingsForActivePreset()
  else await laterStores.imagePanel?.loadSettingsForActivePreset()
}

/** Says so, and offers set-up. Before the services are known nothing is missing. */
function lacksBackend(preset: Preset): boolean {
  if (preset.type !== 'chat' || preset.ttsPreset || preset.sttPreset || isSettingsLocked()) return false
  const { info, serviceInfoUpdateReceived } = useBackendServices()
  if (!serviceInfoUpdateReceived || useCloudMode().isFeatureEnabled) return false
  const services = preset.backends.map((backend) => backendToService[backend])
  if (info.some(({ serviceName, isSetUp }) => isSetUp && services.includes(serviceName))) return false
  useDialogStore().showWarningDialog(t('SETTINGS_MODEL_REQUIREMENTS_NOT_MET'), openSetup)
  return true
}

async function confirmMemoryUse(preset: Preset): Promise<boolean> {
  const isVideo = preset.category === 'create-videos'
  if (preset.type !== 'comfy' || !(isVideo || highMemoryPresets.includes(preset.name)) || useDemoMode().guidance)
    return true
  const message = t(isVideo ? 'PRESET_MEMORY_WARNING_VIDEO' : 'PRESET_MEMORY_WARNING')
  return requestVramWarning({ presetName: preset.name, message })
}
