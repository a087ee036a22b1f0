/** What a guided Shared Use station opens with, whatever the last visitor has left. */
import type { DemoProfile } from '../../../common/types/sharedUse.ts'
import { until } from '../../lib/whenever.ts'
import { useTextInference } from '../chat/textInference.ts'
import { usePresets } from '../presets.ts'
import { usePresetSwitching } from '../presets/presetSwitching.ts'
import { usePromptStore } from '../prompt.ts'

const DEMO_CHAT_PRESET = 'Assistant'
/** Small, and it reads pictures as well as text. */
const DEMO_CHAT_MODEL = 'unsloth/Qwen3-VL-4B-Instruct-GGUF/Qwen3-VL-4B-Instruct-Q5_K_S.gguf'
const DEMO_IMAGEGEN_PRESET = 'Pro Image'
const DEMO_IMAGEEDIT_PRESET = 'Edit by Prompt 2'

export async function applyDemoModeExplicitDefaults(profile: DemoProfile | null): Promise<void> {
  const presets = usePresets()
  const switching = usePresetSwitching()
  const defaults = profile?.defaults
  await until(() => presets.catalogLoaded && !switching.isSwitching)
  presets.setLastUsedPreset('create-images', defaults?.imageGenPreset ?? DEMO_IMAGEGEN_PRESET)
  presets.setLastUsedPreset('edit-images', defaults?.imageEditPreset ?? DEMO_IMAGEEDIT_PRESET)
  const chatPreset = defaults?.chatPreset ?? DEMO_CHAT_PRESET
  presets.setLastUsedPreset('chat', chatPreset)
  if (presets.activePresetName === chatPreset) usePromptStore().setModeOnly('chat')
  else usePromptStore().setCurrentMode('chat')
  // The preset brings its own settings, which must not come after these.
  await until(() => !switching.isSwitching)
  const chat = useTextInference()
  chat.backend = 'llamaCPP'
  chat.selectModel('llamaCPP', defaults?.chatModel ?? DEMO_CHAT_MODEL)
}
