/** The languages that the application speaks. */
export const languages = [
  'de',
  'en-US',
  'es',
  'id',
  'it',
  'ja',
  'ko',
  'pl',
  'th',
  'tr',
  'vi',
  'zh-CN',
  'zh-TW',
] as const
export type Language = (typeof languages)[number]

export function isOffered(language: unknown): language is Language {
  return languages.some((offered) => offered === language)
}

/** For a locale of the system, such as "es-MX" or "zh-HK"; absent when nobody has translated into its language. */
export function languageFor(locale: string): Language | undefined {
  const { language, script } = parse(locale)
  const found = language === 'en' ? 'en-US' : language === 'zh' ? (script === 'Hant' ? 'zh-TW' : 'zh-CN') : language
  return isOffered(found) ? found : undefined
}

function parse(locale: string): Partial<Intl.Locale> {
  try {
    return new Intl.Locale(locale).maximize()
  } catch {
    return {}
  }
}
