/** The two speech services: what each is called, and what its server is told. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { QWEN3_TTS_MODEL_REPOS } from '../../../../common/lib/speech/speechModels.ts'
import type { PlainServiceName } from '../../../../common/types/services.ts'
import type { BackendHost } from '../apiService.ts'

export interface SpeechServiceKind {
  id: PlainServiceName
  /** In messages to the user. */
  feature: string
  engine: string
  /** What its server imports beside torch. */
  modules: string[]
  /** The variable that names the device. */
  device: string
  /** Read at every spawn, since models come and go. */
  variables(host: Pick<BackendHost, 'modelFolder'>): NodeJS.ProcessEnv
}

export const TEXT_TO_SPEECH: SpeechServiceKind = {
  id: 'qwen3-tts-backend',
  feature: 'Text To Speech',
  engine: 'Qwen3-TTS',
  modules: ['qwen_tts', 'soundfile'],
  device: 'QWEN3_TTS_DEVICE',
  variables({ modelFolder }) {
    const models = {
      QWEN3_TTS_MODEL: QWEN3_TTS_MODEL_REPOS.customVoice,
      QWEN3_TTS_VOICE_DESIGN_MODEL: QWEN3_TTS_MODEL_REPOS.voiceDesign,
      QWEN3_TTS_VOICE_CLONE_MODEL: QWEN3_TTS_MODEL_REPOS.voiceClone,
    }
    const root = modelFolder('TTS')
    const folders = Object.entries(models).map(([name, repo]) => [name, root && join(root, repo.replace('/', '---'))])
    return {
      QWEN3_TTS_ATTN: 'sdpa',
      ...Object.fromEntries(folders.filter(([, folder]) => folder && existsSync(folder))),
    }
  },
}

export const SPEECH_TO_TEXT: SpeechServiceKind = {
  id: 'whisper-backend',
  feature: 'Speech To Text',
  engine: 'Whisper',
  modules: ['transformers', 'soundfile', 'soxr'],
  device: 'WHISPER_DEVICE',
  variables({ modelFolder }) {
    const folder = modelFolder('STT')
    return folder ? { WHISPER_MODEL_DIR: folder } : {}
  },
}
