/**
 * The one live record of chat settings, which belongs to the active preset, and what it comes to. Part of the chat
 * settings store.
 */
import { computed, reactive, shallowRef, toRefs, type ComputedRef, type ShallowRef } from 'vue'
import type { ScreenshotWindow } from '../../../../common/types/hardware.ts'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import { persistPick } from '../../../lib/storage/persistPick.ts'
import { usePresets } from '../../presets.ts'
import { initialChatSettings, type ChatSettings } from './chatSettings.ts'
import { inferChat, type ChatInference } from './inference.ts'
import { setUpWorld, type LiveWorld } from './world.ts'

/** Under this key older versions kept other fields as well. */
export const STORAGE_KEY = 'textInference'

export interface LiveSettings {
  settings: ChatSettings
  /** With its variant applied; null while the active preset is none for chats. */
  activePreset: ComputedRef<ChatPreset | null>
  inference: ComputedRef<ChatInference>
  world: LiveWorld
  /** The only window that the screenshot tool may look at; one for all presets. */
  screenshotWindow: ShallowRef<ScreenshotWindow | null>
}

export function setUpLiveSettings(): LiveSettings {
  const presets = usePresets()
  const settings = reactive(initialChatSettings())
  const screenshotWindow = shallowRef<ScreenshotWindow | null>(null)
  const { backend, selectedModels, maxTokens, contextSize, requestedContextSize, temperature, temperatureFromModel } =
    toRefs(settings)
  persistPick(STORAGE_KEY, {
    backend,
    selectedModels,
    maxTokens,
    contextSize,
    requestedContextSize,
    temperature,
    screenshotWindow,
    // Without it an adopted temperature would look like the user's after a restart.
    temperatureFromModel,
  })

  const world = setUpWorld()
  const activePreset = computed(() => {
    const preset = presets.activePresetWithVariant
    return preset?.type === 'chat' ? preset : null
  })
  const inference = computed(() => inferChat(settings, activePreset.value, world))
  return { settings, activePreset, inference, world, screenshotWindow }
}
