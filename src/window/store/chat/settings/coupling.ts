/**
 * A conversation remembers the preset that drove its latest turn, and brings it along when it comes on screen. Nothing else of
 * what happens to conversations reaches the active preset: it is that of what is shown. Presets are made active directly here,
 * since reading an old conversation must raise no question. Part of the chat settings store.
 */
import { watch } from 'vue'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import { presetToMode } from '../../../lib/presets/modes.ts'
import { usePresets } from '../../presets.ts'
import { usePromptStore } from '../../prompt.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../conversationNames.ts'
import { useConversations } from '../conversations.ts'
import { usualPreset } from './startPreset.ts'

export interface PresetChoice {
  presetName: string
  variant: string | null
}

export function setUpCoupling(loadSettings: () => void) {
  const presets = usePresets()
  const conversations = useConversations()
  /** What the user chats with; a conversation without a preset of its own goes back to it after a Home Agent thread. */
  let chatChoice: PresetChoice | undefined

  function liveChoice(): PresetChoice | undefined {
    const { activePreset, activeVariantName } = presets
    return activePreset
      ? { presetName: activePreset.name, variant: activeVariantName[activePreset.name] ?? null }
      : undefined
  }

  /** Home Agent threads run on their own preset, whatever the desktop shows; all others on what it shows. */
  function resolvePresetForConversation(key: string): PresetChoice | undefined {
    if (conversations.getThreadKind(key) === 'main') return liveChoice()
    return { presetName: HOME_AGENT_CHAT_PRESET_NAME, variant: conversations.getThreadMeta(key)?.variant ?? null }
  }

  function applyPresetToGlobals(presetName: string, variant: string | null): void {
    if (!presets.presets.some(({ name }) => name === presetName)) {
      console.warn(`There is no preset "${presetName}"`)
      return
    }
    const live = liveChoice()
    if (live?.presetName === presetName && live.variant === variant) return
    presets.activePresetName = presetName
    presets.setActiveVariant(presetName, variant)
    loadSettings()
  }

  function ensureGlobalsMatchConversation(key: string): PresetChoice | undefined {
    const choice = resolvePresetForConversation(key)
    if (choice) applyPresetToGlobals(choice.presetName, choice.variant)
    return choice
  }

  /** Kept in memory; the turn that runs next stores it with the thread. */
  function stampMetaForConversation(key: string, choice: PresetChoice | undefined): void {
    if (choice) conversations.setThreadMeta(key, { ...choice, kind: conversations.getThreadKind(key) })
  }

  /** It comes back with what was chosen in it since its latest turn. */
  let lastShown: string | undefined

  watch(
    () => usePromptStore().shownConversation,
    (key) => {
      // While the stored ones are read, one of them stands in for the new one that the window opens with.
      if (!key || !conversations.hydrated) return
      const isBack = key === lastShown
      lastShown = key
      if (conversations.getThreadKind(key) === 'homeAgent') return void ensureGlobalsMatchConversation(key)
      const stamp = conversations.getThreadMeta(key)
      if (stamp?.presetName) {
        const isKnown = presets.presets.some(({ name }) => name === stamp.presetName)
        if (isKnown && !isBack) applyPresetToGlobals(stamp.presetName, stamp.variant ?? null)
      } else if (presets.activePresetName === HOME_AGENT_CHAT_PRESET_NAME) leaveHomeAgent()
    },
    { immediate: true, flush: 'sync' },
  )

  /** A new conversation keeps what the picker shows; the Home Agent isn't in there. */
  function leaveHomeAgent(): void {
    const name = chatChoice?.presetName ?? usualPreset(plainChatPresets())
    if (name !== undefined) applyPresetToGlobals(name, chatChoice?.variant ?? null)
  }

  function plainChatPresets(): ChatPreset[] {
    return presets.chatPresets.filter(
      (preset) => presetToMode(preset) === 'chat' && preset.name !== HOME_AGENT_CHAT_PRESET_NAME,
    )
  }

  watch(
    liveChoice,
    (choice) => {
      if (choice && plainChatPresets().some(({ name }) => name === choice.presetName)) chatChoice = choice
    },
    { immediate: true },
  )

  return {
    resolvePresetForConversation,
    applyPresetToGlobals,
    ensureGlobalsMatchConversation,
    stampMetaForConversation,
  }
}
