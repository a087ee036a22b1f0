/** What the speech service calls in English, in the user's language. */
import type { QWEN3_TTS_SPEAKERS } from '../../../common/lib/speech/qwen3Voices.ts'
import { findText, t } from '../texts.ts'

const CODES: Record<string, string> = {
  Chinese: 'zh',
  English: 'en',
  Japanese: 'ja',
  Korean: 'ko',
  German: 'de',
  French: 'fr',
  Russian: 'ru',
  Portuguese: 'pt',
  Spanish: 'es',
  Italian: 'it',
}

/** A place behind the language stays as it is: "Chinese (Beijing)". */
export function languageLabel(name: string): string {
  // Asked for each time, so that the label follows a change of language.
  const auto = t('SPEECH_LANGUAGE_AUTO')
  const [language] = name.split(' ', 1)
  if (!(language in CODES)) return name === 'Auto' ? auto : name
  const locale = document.documentElement.lang || 'en-US'
  const label = new Intl.DisplayNames(locale, { type: 'language' }).of(CODES[language]) ?? language
  return label.charAt(0).toLocaleUpperCase(locale) + label.slice(1) + name.slice(language.length)
}

export function speakerDescription({ id, description }: (typeof QWEN3_TTS_SPEAKERS)[number]): string {
  return findText(`SPEECH_SPEAKER_${id.toUpperCase()}`) ?? description
}
