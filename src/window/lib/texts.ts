/**
 * Interface texts. `t('COM_CLOSE')` works in components, stores and libraries alike; where Vue tracks it, the text
 * follows a change of language. English is part of the window's first script, so a text is never missing.
 */
import { reactive } from 'vue'
import { fillTemplate } from '../../common/lib/fillTemplate.ts'
import english from '../i18n/en-US.json'

/** Every key that the English file holds; any other doesn't compile. */
export type MessageKey = keyof typeof english
export type MessageTable = Record<string, string | undefined>

/** The current language laid over English. It stays one record; a change of language replaces its entries. */
export const messages: MessageTable = reactive({ ...english })

export function t(key: MessageKey, values?: Record<string, string | number>): string {
  const text = messages[key] ?? english[key]
  return values ? fillTemplate(text, values) : text
}

/** For keys that are made at run time, such as a workflow setting's label; absent when nobody wrote a text. */
export function findText(key: string): string | undefined {
  return messages[key]
}

/** Entries that the language lacks show their English text. */
export function showLanguage(texts: Record<string, string>): void {
  const next: MessageTable = { ...english, ...texts }
  for (const key of Object.keys(messages)) {
    if (!Object.hasOwn(next, key)) delete messages[key]
  }
  Object.assign(messages, next)
}
