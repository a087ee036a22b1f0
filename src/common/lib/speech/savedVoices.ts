/**
 * The user's own voices. Each is invented once from a description, and from then on spoken by cloning the recording that was
 * made then: the same description draws another speaker for other words. Voices from before there were recordings are
 * drawn again, from their seed.
 */
import { textHash } from '../textHash.ts'
import { toFileSegment } from './fileSegment.ts'
import type { Qwen3TtsLanguage, Qwen3TtsSynthesisMode } from './qwen3Voices.ts'

export interface Qwen3TtsSavedVoice {
  /** Two voices never differ in their letter case alone. */
  name: string
  /** The description. */
  instruct: string
  language?: Qwen3TtsLanguage
  seed?: number
  /** The recording that is cloned. */
  previewFilePath?: string
  /** The words in it. Absent for older voices, which said only their name. */
  previewText?: string
}

export const SEED_RANGE = 2 ** 31

/** Stored voices count on it. */
export function stableVoiceSeed(name: string, instruct: string): number {
  return textHash(`${name.trim().toLowerCase()}\n${instruct.trim()}`) % SEED_RANGE
}

export function seedForVoice({ name, instruct, seed }: Pick<Qwen3TtsSavedVoice, 'name' | 'instruct' | 'seed'>): number {
  const isUsable = seed !== undefined && Number.isInteger(seed) && seed >= 0 && seed < SEED_RANGE
  return isUsable ? seed : stableVoiceSeed(name, instruct)
}

/** All that older recordings hold. */
export function voicePreviewSentence(name: string): string {
  return `Hi, I'm ${name.trim() || 'your new voice'}`
}

/** A clone needs a few seconds to learn from. */
export function voiceIntroduction(name: string): string {
  return `${voicePreviewSentence(name)}. I can read your texts aloud, tell a story, or keep you company while you work.`
}

export function voicePreviewFileName(name: string): string {
  return `voice_preview_${toFileSegment(name.toLowerCase(), 40) || 'unnamed'}.wav`
}

export interface SpokenWith {
  mode: Qwen3TtsSynthesisMode
  voiceName?: string
  instruct?: string
  speaker?: string
  defaultSpeaker: string
  savedVoices: readonly Pick<Qwen3TtsSavedVoice, 'name' | 'instruct'>[]
}

/** Whose voice it is, as results tell it. */
export function resolveTtsSpeakerLabel(spoken: SpokenWith): string {
  const name = spoken.voiceName?.trim()
  if (name) return findVoice(spoken.savedVoices, name)?.name ?? name
  if (spoken.mode !== 'voice_design') return spoken.speaker || spoken.defaultSpeaker
  const { instruct } = spoken
  return (instruct && spoken.savedVoices.find((voice) => voice.instruct === instruct)?.name) || 'custom'
}

/** Whatever its letter case. */
export function findVoice<Voice extends { name: string }>(voices: readonly Voice[], name: string): Voice | undefined {
  return voices.find((voice) => isSameName(voice.name, name))
}

export function isSameName(one: string, other: string): boolean {
  return nameKey(one) === nameKey(other)
}

/** Two voices with the same one are the same voice. */
export function nameKey(name: string): string {
  return name.trim().toLowerCase()
}
