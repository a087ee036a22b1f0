/**
 * What the turns of each session run on: their folder, settings, model and language. The open session takes the live settings,
 * every other one those that it stored.
 */
import type { AgentAnswerOrigin, AgentSessionSettings } from '../../../../common/types/agent.ts'
import { AGENT_PRESET } from '../../../lib/agents/sessionRecord.ts'
import { t } from '../../../lib/texts.ts'
import type { StoredSessionInference } from '../../chat/settings/perSession.ts'
import { useTextInference } from '../../chat/textInference.ts'
import { useI18N } from '../../i18n.ts'
import { usePresets } from '../../presets.ts'
import { buildTurnConfig } from '../turns/turnConfig.ts'
import type { SessionSettings } from './settings.ts'
import type { SessionState } from './state.ts'

/** What a turn is sent with. */
export interface TurnContext {
  workspaceDir: string
  presetName: string
  capabilities: readonly string[]
  settings?: AgentSessionSettings
  planningThinkingOnly: boolean
  inference: StoredSessionInference
  /** It runs on stored settings, which saving must not replace by the live ones. */
  stored: boolean
  /** Whoever sent it records its failure. */
  quietErrors?: boolean
  answer?: AgentAnswerOrigin
}

export type TurnContexts = ReturnType<typeof setUpTurnContexts>

export function setUpTurnContexts(
  state: SessionState,
  settings: SessionSettings,
  isUnsandboxed: (folder: string) => boolean,
) {
  const { sessions, workspaceDir, agentPresetName } = state
  const chat = useTextInference()
  /** What the newest turn of each session runs with. */
  const contexts = new Map<string, TurnContext>()
  /** Each from the session's first turn. */
  const locales = new Map<string, string>()

  function liveContext(): TurnContext {
    return {
      workspaceDir: workspaceDir.value,
      // A session keeps the preset that it was held with, also when switching to it has failed.
      presetName: state.openRecord.value?.presetName ?? agentPresetName.value,
      capabilities: [...settings.members.capabilities.value],
      settings: settings.openSettings.value && { ...settings.openSettings.value },
      planningThinkingOnly: settings.members.effectivePlanningThinkingOnly.value,
      inference: chat.liveSessionInference(),
      stored: false,
    }
  }

  /** The live settings are a chat's when the user has gone on to one. */
  function isShown(id: string): boolean {
    return id === state.openSessionId.value && usePresets().activePresetName === agentPresetName.value
  }

  /** What the session would run on now. */
  function inferenceOf(id: string, { stored, presetName, settings: own = {} }: TurnContext): StoredSessionInference {
    return isShown(id) && !stored ? chat.liveSessionInference() : chat.inferenceForSettings(presetName, own)
  }

  function storedContext(id: string, given?: AgentSessionSettings): TurnContext | undefined {
    const record = sessions.value[id]
    if (!record) return undefined
    const presetName = record.presetName ?? AGENT_PRESET
    const own = given ?? record.settings ?? {}
    const defaults = settings.defaultEquipment()
    return {
      workspaceDir: record.workspaceDir,
      presetName,
      capabilities: own.capabilities ?? record.capabilities ?? defaults.capabilities,
      settings: own,
      planningThinkingOnly: own.planningThinkingOnly ?? defaults.planningThinkingOnly,
      inference: chat.inferenceForSettings(presetName, own),
      stored: true,
    }
  }

  /** Fixed with the session's first turn: its instructions mustn't change when the window's language does. */
  function responseLocaleOf(id: string): string {
    const locale = sessions.value[id]?.responseLocale ?? locales.get(id) ?? useI18N().langName
    locales.set(id, locale)
    return locale
  }

  async function turnConfigOf(id: string) {
    const context = contexts.get(id)
    if (!context) throw new Error(t('AGENT_NOTHING_TO_RUN_ON'))
    return buildTurnConfig({
      ...context,
      sessionId: id,
      responseLocale: responseLocaleOf(id),
      systemPrompt: state.chatPresetNamed(context.presetName)?.systemPrompt ?? '',
      unsandboxed: isUnsandboxed(context.workspaceDir),
    })
  }

  /** For a turn that an earlier page of this window has sent. */
  function quietSessionErrors(id: string): void {
    const context = contexts.get(id) ?? storedContext(id)
    if (context) contexts.set(id, { ...context, quietErrors: true })
  }

  return {
    contexts,
    liveContext,
    storedContext,
    isShown,
    inferenceOf,
    responseLocaleOf,
    turnConfigOf,
    quietSessionErrors,
  }
}
