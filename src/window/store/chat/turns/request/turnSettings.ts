/**
 * What one chat turn runs on, taken when it starts. Turns of several conversations are prepared side by side, and the user
 * goes on clicking meanwhile: a turn reads nothing of the live settings after this. Part of the chat settings store.
 */
import { toRaw } from 'vue'
import type { ScreenshotWindow } from '../../../../../common/types/hardware.ts'
import type { ChatPreset } from '../../../../../common/types/preset.ts'
import { usePromptStore } from '../../../prompt.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../../conversationNames.ts'
import { useConversations } from '../../conversations.ts'
import type { ChatSettings } from '../../settings/chatSettings.ts'
import type { PresetChoice, setUpCoupling } from '../../settings/coupling.ts'
import { inferChat, type ChatInference, type ChatWorld } from '../../settings/inference.ts'
import type { LiveSettings } from '../../settings/live.ts'
import type { PresetSettingsPart } from '../../settings/perPreset.ts'

/** Plain data. */
export interface ChatTurnSettings extends ChatInference {
  conversationKey: string
  /** With its variant applied. */
  preset: ChatPreset | null
  settings: ChatSettings
  /** Of the documents that this conversation searches; empty when its preset searches none. */
  documentHashes: string[]
  willUseRag: boolean
  /** The only window that the screenshot tool may look at. */
  screenshotWindow: ScreenshotWindow | null
}

export function setUpTurns(
  { settings, activePreset, world, screenshotWindow }: LiveSettings,
  { settingsForPreset }: PresetSettingsPart,
  {
    resolvePresetForConversation,
    ensureGlobalsMatchConversation,
    stampMetaForConversation,
  }: ReturnType<typeof setUpCoupling>,
  checkedHashes: (conversationKey: string) => string[],
) {
  const conversations = useConversations()

  function freeze(
    conversationKey: string,
    preset: ChatPreset | null,
    source: ChatSettings,
    from: ChatWorld = world,
  ): ChatTurnSettings {
    const copy = structuredClone(toRaw(source))
    const documentHashes = preset?.enableRAG ? checkedHashes(conversationKey) : []
    return {
      ...inferChat(copy, preset, from),
      conversationKey,
      preset,
      settings: copy,
      documentHashes,
      willUseRag: documentHashes.length > 0,
      screenshotWindow: screenshotWindow.value,
    }
  }

  /** What a turn of the conversation on screen would run on now. */
  function liveTurn(): ChatTurnSettings {
    return freeze(conversations.activeKey, activePreset.value, settings)
  }

  /**
   * What a turn runs on that was asked with this choice. Where the screen still shows that, it gets the live settings; else the
   * preset's own, and the user's stay where they are.
   */
  function turnAsked(conversationKey: string, asked: PresetChoice | undefined): ChatTurnSettings {
    const own = asked && settingsForPreset(asked.presetName, asked.variant)
    return own && own.preset !== activePreset.value
      ? freeze(conversationKey, own.preset, own.settings, world.ofChats())
      : freeze(conversationKey, activePreset.value, settings)
  }

  /** A provider's model does without them, unless documents are searched, or the Home Agent is told what there is. */
  function needsLocalModels(conversationKey: string, asked: PresetChoice | undefined): boolean {
    const { cloud, activeModel, willUseRag, preset } = turnAsked(conversationKey, asked)
    return !cloud || !activeModel || willUseRag || preset?.name === HOME_AGENT_CHAT_PRESET_NAME
  }

  /** The first step of a turn. `asked` is what the conversation ran on when the question was sent. */
  function startTurn(
    conversationKey: string,
    asked: PresetChoice | undefined = resolvePresetForConversation(conversationKey),
  ): ChatTurnSettings {
    stampMetaForConversation(conversationKey, asked)
    if (conversationKey === usePromptStore().shownConversation) ensureGlobalsMatchConversation(conversationKey)
    return turnAsked(conversationKey, asked)
  }

  return { liveTurn, needsLocalModels, startTurn }
}
