/** Which mode a preset opens, and which presets a mode lists. Nothing else tells chat, agent and speech presets apart. */
import type { ModeType, Preset } from '../../../common/types/preset.ts'
import { currentPresetName } from './names.ts'

export const AUDIO_CATEGORY = 'audio'

export type WorkflowModeType = 'imageGen' | 'imageEdit' | 'video'

/** Chat and agent share one list; the preset picked from it decides which of the two opens. */
export const MODE_TO_CATEGORIES: Record<ModeType, string[]> = {
  chat: ['chat'],
  agent: ['chat'],
  audio: [AUDIO_CATEGORY],
  imageGen: ['create-images'],
  imageEdit: ['edit-images'],
  video: ['create-videos'],
}

export const MODE_TO_PRESET_TYPE: Record<ModeType, Preset['type']> = {
  chat: 'chat',
  agent: 'chat',
  audio: 'chat',
  imageGen: 'comfy',
  imageEdit: 'comfy',
  video: 'comfy',
}

export function isWorkflowMode(mode: ModeType): mode is WorkflowModeType {
  return MODE_TO_PRESET_TYPE[mode] === 'comfy'
}

/** They show the same conversations. */
export const TRANSCRIPT_MODES = ['chat', 'audio'] as const satisfies ModeType[]

export function isTranscriptMode(mode: ModeType): boolean {
  return TRANSCRIPT_MODES.some((shown) => shown === mode)
}

export function presetToMode(preset: Preset): ModeType {
  if (preset.type === 'chat') {
    if (preset.agentPreset) return 'agent'
    return preset.category === AUDIO_CATEGORY ? 'audio' : 'chat'
  }
  if (preset.category === 'edit-images') return 'imageEdit'
  return preset.category === 'create-videos' ? 'video' : 'imageGen'
}

/** The mode whose button leads to this one: agent mode is entered from the chat button's list. */
export function buttonModeFor(mode: ModeType): ModeType {
  return mode === 'agent' ? 'chat' : mode
}

type AgentEmptyStateKind = 'folder' | 'game-agent' | 'quick-coder'

export function agentEmptyStateKind(presetName?: string | null): AgentEmptyStateKind {
  const name = currentPresetName(presetName ?? '')
  if (name === 'Rudiv Uzovo') return 'quick-coder'
  return name === 'Dodo Rurid' ? 'game-agent' : 'folder'
}
