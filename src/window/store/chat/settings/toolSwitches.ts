/** Which tools and media workflows chats may use, and whether answers are spoken. Part of the chat settings store. */
import { isToolEnabled } from '../../../../common/lib/chat/toolEnablement.ts'
import { readSettingsBag, type SettingsBag } from './chatSettings.ts'
import type { LiveSettings } from './live.ts'
import { defaultSpeakReplies } from './presetSettings.ts'

/** By slot: a tool's name and a media type. */
const INITIAL_WORKFLOWS = new Map([
  ['comfyUI:image', 'Draft Image'],
  ['comfyUiImageEdit:image', 'Edit By Prompt'],
])

export function setUpToolSwitches(
  { settings }: LiveSettings,
  findSettingsForPreset: (presetName: string) => SettingsBag | undefined
) {
  const isBuiltinToolEnabled = (toolName: string) => isToolEnabled(settings.builtinToolEnablement, toolName)

  /** With a name: for a preset that needn't be the live one, as the Home Agent answers on its own. */
  function speakRepliesAllowed(presetName?: string): boolean {
    if (!isBuiltinToolEnabled('synthesizeTextToSpeech')) return false
    if (presetName === undefined) return settings.zmbxToolsEnabled && settings.speakReplies
    const saved = readSettingsBag(findSettingsForPreset(presetName) ?? {})
    return (saved.zmbxToolsEnabled ?? settings.zmbxToolsEnabled) && (saved.speakReplies ?? defaultSpeakReplies(presetName))
  }

  function getDefaultWorkflow(slot: string, available: readonly string[]): string | undefined {
    const wished = [settings.builtinToolDefaultPresets[slot], INITIAL_WORKFLOWS.get(slot)]
    return wished.find((name) => name !== undefined && available.includes(name)) ?? available[0]
  }

  return {
    isBuiltinToolEnabled,
    setBuiltinToolEnabled(toolName: string, isOn: boolean): void {
      settings.builtinToolEnablement = { ...settings.builtinToolEnablement, [toolName]: isOn }
    },
    speakRepliesAllowed,
    isWorkflowPresetEnabled: (name: string) => settings.builtinToolPresetEnablement[name] ?? true,
    setWorkflowPresetEnabled(name: string, isOn: boolean): void {
      settings.builtinToolPresetEnablement = { ...settings.builtinToolPresetEnablement, [name]: isOn }
    },
    getDefaultWorkflow,
    setDefaultWorkflow(slot: string, name: string): void {
      settings.builtinToolDefaultPresets = { ...settings.builtinToolDefaultPresets, [slot]: name }
    },
  }
}
