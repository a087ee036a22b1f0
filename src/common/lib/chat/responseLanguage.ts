/** Makes the language of the user interface the default language of the answers. */

/** One row for each language of the interface. */
export const RESPONSE_LANGUAGE_NAMES: Readonly<Record<string, string>> = {
  de: 'German',
  'en-US': 'English',
  es: 'Spanish',
  id: 'Indonesian',
  it: 'Italian',
  ja: 'Japanese',
  ko: 'Korean',
  pl: 'Polish',
  th: 'Thai',
  tr: 'Turkish',
  vi: 'Vietnamese',
  'zh-CN': 'Simplified Chinese',
  'zh-TW': 'Traditional Chinese',
}

function languageNameForLocale(locale: string): string {
  return RESPONSE_LANGUAGE_NAMES[locale] ?? locale
}

function responseLanguageInstruction(locale: string): string {
  const language = languageNameForLocale(locale)
  return (
    `The user's interface language is ${language}. Use ${language} as the default response language. ` +
    'If the user clearly asks a question in a different language or specifically ' +
    'requests a different response language, that takes priority.'
  )
}

/**
 * In every turn of a conversation: a model server keeps what it has read, and a prompt that begins otherwise than the one before
 * costs it all of that.
 */
export function withResponseLanguage(systemPrompt: string, locale: string): string {
  const prompt = systemPrompt.trimEnd()
  const instruction = responseLanguageInstruction(locale)
  return prompt ? `${prompt}\n\n${instruction}` : instruction
}
