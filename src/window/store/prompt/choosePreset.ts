/**
 * Choosing a preset by hand, wherever it is offered: whether it can be used now, and what becomes of the conversation.
 */
import type { Preset } from '../../../common/types/preset.ts'
import { mapServiceNameToDisplayName } from '../../lib/labels.ts'
import { requiredServiceGate, type PresetGate } from '../../lib/presets/gates.ts'
import { t } from '../../lib/texts.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { useBackendServices } from '../backendServices.ts'
import { HOME_AGENT_CHAT_PRESET_NAME, useConversations } from '../chat/conversations.ts'
import { useOemBranding } from '../oemBranding.ts'
import { usePresetSwitching } from '../presets/presetSwitching.ts'
import { toast } from '../toast.ts'

/** Whether a preset that this computer lists can be used now. */
export function presetGate(preset: Preset): PresetGate {
  const { info, isTrevaneBuildUsable } = useBackendServices()
  const { homeAgent } = laterStores
  if (preset.requiresService) return requiredServiceGate(preset.requiresService, info, mapServiceNameToDisplayName)
  if (preset.type === 'chat' && preset.requiresTrevane) {
    return gate(isTrevaneBuildUsable, t('PRESET_NEEDS_TREVANE'))
  }
  if (preset.name !== HOME_AGENT_CHAT_PRESET_NAME) return { enabled: true }
  if (!homeAgent?.masterEnabled) return gate(false, t('PRESET_NEEDS_HOME_AGENT'))
  return gate(homeAgent.isAvailable, t('PRESET_HOME_AGENT_NOT_RUNNING'))
}

function gate(enabled: boolean, reason: string): PresetGate {
  return enabled ? { enabled } : { enabled, reason }
}

export async function choosePreset(name: string): Promise<void> {
  const { success, error } = await usePresetSwitching().switchPreset(name)
  if (!success) {
    // Without a text the user has declined.
    if (error) toast.error(t('PRESET_SWITCH_FAILED', { reason: error }))
    return
  }
  if (name === HOME_AGENT_CHAT_PRESET_NAME) {
    const homeAgent = await whenThere('homeAgent')
    useConversations().activeKey = homeAgent.ensureActiveRemoteConversation()
  }
  // It stands where one goes on at once.
  toast.success(t('PRESET_SWITCHED', { name: useOemBranding().presetLabel(name) }), { duration: 1500 })
}

export async function choosePresetVariant(preset: string, variant: string): Promise<void> {
  if (!variant) return
  const { error } = await usePresetSwitching().switchPreset(preset, { variant, skipModeSwitch: true })
  if (error) toast.error(t('PRESET_VARIANT_FAILED', { reason: error }))
}
