/** The models behind speech, by what runs them. They are downloaded when their feature is first used. */

interface SpeechModel {
  /** On the hub. */
  repo: string
  label: string
}

/** Speech to text on the model server. */
export const WHISPER_KSRV_MODELS: readonly SpeechModel[] = [
  { repo: 'Karvex/whisper-tiny-int8-kx', label: 'Whisper tiny (int8)' },
  { repo: 'Karvex/whisper-base-int8-kx', label: 'Whisper base (int8)' },
  { repo: 'Karvex/whisper-small-int8-kx', label: 'Whisper small (int8)' },
  { repo: 'Karvex/whisper-large-v3-turbo-int8-kx', label: 'Whisper large v3 turbo (int8)' },
]

/** Speech to text in a service of its own. */
export const WHISPER_STANDALONE_MODELS: readonly SpeechModel[] = [
  { repo: 'openai/whisper-base', label: 'Whisper base' },
  { repo: 'openai/whisper-small', label: 'Whisper small' },
  { repo: 'openai/whisper-large-v3-turbo', label: 'Whisper large v3 turbo' },
]

/** Text to speech on the model server. */
export const SPEECHT5_MODEL_NAME = 'Karvex/Kokoro-82M-int8-kx'

/** Text to speech in the Qwen3 service, by mode. */
export const QWEN3_TTS_MODEL_REPOS = {
  customVoice: 'Qwen/Qwen3-TTS-12Hz-0.6B-CustomVoice',
  voiceDesign: 'Qwen/Qwen3-TTS-12Hz-1.7B-VoiceDesign',
  voiceClone: 'Qwen/Qwen3-TTS-12Hz-1.7B-Base',
} as const
