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

export function languageNameForLocale(locale: string): string {
  return RESPONSE_LANGUAGE_NAMES[locale] ?? locale
}

export function responseLanguageInstruction(locale: string): string {
  const language = languageNameForLocale(locale)
  return (
    `The user's interface language is ${language}. Use ${language} as the default response language. ` +
    'If the user clearly asks a question in a different language or specifically ' +
    'requests a different response language, that takes priority.'
  )
}

export function withResponseLanguage(systemPrompt: string, locale: string): string {
  const prompt = systemPrompt.trimEnd()
  const instruction = responseLanguageInstruction(locale)
  return prompt ? `${prompt}\n\n${instruction}` : instruction
}

/** Also true while the first reply is being redone. */
export function isConversationStart(messages: readonly { role: string }[]): boolean {
  return messages.filter(({ role }) => role === 'user').length <= 1
}

/** Only the opening turn says it: from then on the conversation itself shows its language. */
export function withResponseLanguageAtStart(
  systemPrompt: string,
  locale: string,
  messages: readonly { role: string }[],
): string {
  return isConversationStart(messages) ? withResponseLanguage(systemPrompt, locale) : systemPrompt
}
