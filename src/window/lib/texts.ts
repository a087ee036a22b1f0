/**
 * Interface texts. `t('COM_CLOSE')` works in components, stores and libraries alike; where Vue tracks it, the text
 * follows a change of language. English comes with the script that needs it, so a text is never missing.
 */
import { shallowRef, triggerRef } from 'vue'
import { fillTemplate } from '../../common/lib/fillTemplate.ts'
import firstTexts from '../i18n/en-US.json'
import type { LaterKey } from '../parts/parts.ts'

/** Every key that an English file holds; any other doesn't compile. */
export type MessageKey = keyof typeof firstTexts | LaterKey
type MessageTable = Record<string, string | undefined>

/** English texts of the first view, and of every part that has been loaded. */
const english: MessageTable = firstTexts

/** The current language laid over English; a change of language installs another table. */
export const messages = shallowRef<MessageTable>(english)

/** Something on the screen has asked for a text whose part was still on its way. */
let isAwaited = false

export function t(key: MessageKey, values?: Record<string, string | number>): string {
  const text = messages.value[key]
  if (text === undefined) {
    isAwaited = true
    return ''
  }
  return values ? fillTemplate(text, values) : text
}

/** Written figures with the decimal mark of the current language: "0.7 GB" is "0,7 GB" in German. */
export function localFigure(figure: string): string {
  return figure.replaceAll('.', t('COM_DECIMAL_MARK'))
}

/** For keys that are made at run time, such as a workflow setting's label; absent when nobody wrote a text. */
export function findText(key: string): string | undefined {
  return messages.value[key]
}

/** Entries that the language lacks show their English text; English itself needs none. */
export function showLanguage(texts: Record<string, string> | null): void {
  messages.value = texts ? { ...english, ...texts } : english
}

/** Those of a part. Mostly nothing on the screen has asked for them, and nothing is drawn again. */
export function addTexts(englishTexts: Record<string, string>, translated?: Record<string, string> | null): void {
  Object.assign(english, englishTexts)
  if (messages.value !== english) Object.assign(messages.value, englishTexts, translated)
  if (isAwaited) triggerRef(messages)
  isAwaited = false
}
