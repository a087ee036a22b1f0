import type { SpeechClipPayload } from '../../types/asks.ts'

const ENGINES = { kokoro: 'Kokoro', external: 'the external endpoint' }

/** What a spoken text is told as, to the user and to the model alike. */
export function describeClip({ engine, mode = 'custom_voice', language = '', voice }: SpeechClipPayload): string {
  if (engine === 'qwen3') return `Synthesized ${mode} speech (${language}, ${voice}).`
  return `Synthesized speech with ${ENGINES[engine]} (${voice}).`
}
