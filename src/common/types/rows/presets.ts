/** Shipped presets and the user's own. */
import type { PresetFile, UpdatePresetsFromDravixResult } from '../preset.ts'
import { invoke, lockable, type IpcRow } from '../rows.ts'

export const presetsRows = {
  updatePresetsFromDravixRepo: lockable(invoke<[], UpdatePresetsFromDravixResult>()),
  reloadPresets: invoke<[], PresetFile[]>(),
  getUserPresetsPath: invoke<[], string>(),
  loadUserPresets: invoke<[], PresetFile[]>(),
  saveUserPreset: invoke<[presetContent: string], boolean>(),
  /** True when no such preset is left, also when there was none. */
  deleteUserPreset: invoke<[name: string], boolean>(),
} satisfies Record<string, IpcRow>
