/** Which tools and media workflows chats may use, and whether answers are spoken. Part of the chat settings store. */
import { isToolEnabled } from '../../../../common/lib/chat/tools/toolEnablement.ts'
import { isWorkflowEnabled, resolveDefaultWorkflow } from '../../../../common/lib/chat/tools/workflowChoices.ts'
import type { SettingsBag } from './chatSettings.ts'
import type { LiveSettings } from './live.ts'
import { defaultSpeakReplies } from './startValues.ts'
import { readSettingsBag } from './storedValues.ts'

export function setUpToolSwitches(
  { settings }: LiveSettings,
  findSettingsForPreset: (presetName: string) => SettingsBag | undefined,
) {
  const isBuiltinToolEnabled = (toolName: string) => isToolEnabled(settings.builtinToolEnablement, toolName)

  /** With a name: for a preset that needn't be the live one, as the Home Agent answers on its own. */
  function speakRepliesAllowed(presetName?: string): boolean {
    if (!isBuiltinToolEnabled('synthesizeTextToSpeech')) return false
    if (presetName === undefined) return settings.zmbxToolsEnabled && settings.speakReplies
    const saved = readSettingsBag(findSettingsForPreset(presetName) ?? {})
    return (
      (saved.zmbxToolsEnabled ?? settings.zmbxToolsEnabled) && (saved.speakReplies ?? defaultSpeakReplies(presetName))
    )
  }

  return {
    isBuiltinToolEnabled,
    setBuiltinToolEnabled(toolName: string, isOn: boolean): void {
      settings.builtinToolEnablement = { ...settings.builtinToolEnablement, [toolName]: isOn }
    },
    speakRepliesAllowed,
    isWorkflowPresetEnabled: (name: string) => isWorkflowEnabled(settings.builtinToolPresetEnablement, name),
    setWorkflowPresetEnabled(name: string, isOn: boolean): void {
      settings.builtinToolPresetEnablement = { ...settings.builtinToolPresetEnablement, [name]: isOn }
    },
    getDefaultWorkflow: (slot: string, available: readonly string[]) =>
      resolveDefaultWorkflow(settings.builtinToolDefaultPresets, slot, available),
    setDefaultWorkflow(slot: string, name: string): void {
      settings.builtinToolDefaultPresets = { ...settings.builtinToolDefaultPresets, [slot]: name }
    },
  }
}
