/**
 * Once in the window's life: a chat preset that the user can see in the picker becomes the active one, whatever the last
 * run left behind. Part of the chat settings store.
 */
import { ref, watch } from 'vue'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import { usePresets } from '../../presets.ts'

export function settleStartPreset(loadSettings: () => void): void {
  const presets = usePresets()
  let isSettled = false
  /** The catalogue may be there before the list of what was used last. */
  const isHydrated = ref(false)
  void presets.init().then(() => (isHydrated.value = true))

  watch([() => presets.selectableChatTypePresets, isHydrated], ([selectable]) => {
    if (isSettled || !isHydrated.value || selectable.length === 0) return
    if (!selectable.some(({ name }) => name === presets.activePresetName)) {
      const name = usualPreset(presets.chatPresets)
      // Only speech presets so far; a chat preset may still come.
      if (name === undefined) return
      presets.activePresetName = name
    }
    isSettled = true
    loadSettings()
  })
}

/** The last one used for chatting, else the one that the catalogue puts first. */
export function usualPreset(candidates: readonly ChatPreset[]): string | undefined {
  const last = usePresets().getLastUsedPreset(['chat'])
  const first = candidates.reduce<ChatPreset | undefined>(
    (best, preset) => (best && best.displayPriority >= preset.displayPriority ? best : preset),
    undefined,
  )
  return (candidates.find(({ name }) => name === last) ?? first)?.name
}
