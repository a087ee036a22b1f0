import type { ComfyUiPreset, Setting } from '../../types/preset.ts'

/** What a preset doesn't offer to change, its workflow keeps as it was exported. A resolution stands for both edges. */
export function offersSetting({ settings }: Pick<ComfyUiPreset, 'settings'>, name: Setting['settingName']): boolean {
  const names: Setting['settingName'][] = name === 'width' || name === 'height' ? [name, 'resolution'] : [name]
  return settings.some(({ settingName }) => settingName !== undefined && names.includes(settingName))
}
