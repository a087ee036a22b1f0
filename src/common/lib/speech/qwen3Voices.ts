/** The preset speakers, languages and modes of the Qwen3 speech service: its models accept no others. */

/** Speaks as a preset speaker, as somebody who is described, or as somebody in a recording. */
export type Qwen3TtsSynthesisMode = 'custom_voice' | 'voice_design' | 'voice_clone'

export const QWEN3_TTS_SPEAKERS = [
  { id: 'Vivian', description: 'Bright, slightly edgy young female voice.', nativeLanguage: 'Chinese' },
  { id: 'Serena', description: 'Warm, gentle young female voice.', nativeLanguage: 'Chinese' },
  { id: 'Uncle_Fu', description: 'Seasoned male voice with a low, mellow timbre.', nativeLanguage: 'Chinese' },
  { id: 'Dylan', description: 'Youthful Beijing male voice.', nativeLanguage: 'Chinese (Beijing)' },
  { id: 'Eric', description: 'Lively Chengdu male voice.', nativeLanguage: 'Chinese (Sichuan)' },
  { id: 'Ryan', description: 'Dynamic male voice.', nativeLanguage: 'English' },
  { id: 'Aiden', description: 'Sunny American male voice.', nativeLanguage: 'English' },
  { id: 'Ono_Anna', description: 'Playful Japanese female voice.', nativeLanguage: 'Japanese' },
  { id: 'Sohee', description: 'Warm Korean female voice.', nativeLanguage: 'Korean' },
] as const

export type Qwen3TtsSpeakerId = (typeof QWEN3_TTS_SPEAKERS)[number]['id']

/** `Auto`: the model adapts to the text. */
export const QWEN3_TTS_LANGUAGES = [
  'Auto',
  'Chinese',
  'English',
  'Japanese',
  'Korean',
  'German',
  'French',
  'Russian',
  'Portuguese',
  'Spanish',
  'Italian',
] as const

export type Qwen3TtsLanguage = (typeof QWEN3_TTS_LANGUAGES)[number]
