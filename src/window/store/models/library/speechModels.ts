/*
 * Lists the speech models for buildEntries, pairing each repository with its folder key and the
 * service that runs it; the usedBy text ends up in the row's requiredBy.
 */
import {
  QWEN3_TTS_MODEL_REPOS,
  SPEECHT5_MODEL_NAME,
  WHISPER_KSRV_MODELS,
  WHISPER_STANDALONE_MODELS,
} from '../../../../common/lib/speech/speechModels.ts'
import { t } from '../../../lib/texts.ts'
import type { SpeechModelInput } from './rows.ts'

/**
 * Every model that a speech feature may load, not only the chosen ones, so that any can be fetched ahead or removed.
 */
export function speechModels(): SpeechModelInput[] {
  const onModelServer: SpeechModelInput[] = [
    ...WHISPER_KSRV_MODELS.map(({ repo, label }): SpeechModelInput => ({
      name: repo,
      pathKey: 'STT',
      usedBy: t('MODEL_MANAGER_SPEECH_KARVEX', { label }),
      serviceBackend: 'karvex',
    })),
    { name: SPEECHT5_MODEL_NAME, pathKey: 'TTS', usedBy: t('SETTINGS_TOOLS_TTS'), serviceBackend: 'karvex' },
  ]
  // Without as const the path key would widen to string, which SpeechModelInput doesn't accept.
  const qwen = { pathKey: 'TTS', serviceBackend: 'qwen3_tts' } as const
  // Order counts: for a repository listed twice under one path key, buildEntries keeps the first
  // entry's backend but credits both features.
  return [
    ...onModelServer,
    { ...qwen, name: QWEN3_TTS_MODEL_REPOS.customVoice, usedBy: t('MODEL_MANAGER_SPEECH_CUSTOM_VOICE') },
    { ...qwen, name: QWEN3_TTS_MODEL_REPOS.voiceDesign, usedBy: t('MODEL_MANAGER_SPEECH_VOICE_DESIGN') },
    ...WHISPER_STANDALONE_MODELS.map(({ repo, label }): SpeechModelInput => ({
      name: repo,
      pathKey: 'STT',
      usedBy: t('MODEL_MANAGER_SPEECH_STANDALONE', { label }),
      serviceBackend: 'whisper',
    })),
  ]
}
