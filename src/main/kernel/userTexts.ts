/**
 * What the application says in dialogs of the desktop: before its window is there, when the window hangs or is gone, and
 * where only the desktop can ask. Everything else is said by the window, in its own texts.
 */
import { fillTemplate } from '../../common/lib/fillTemplate.ts'
import { languageFor, type Language } from '../../common/lib/languages.ts'
import type texts from './userTexts.json'

export type UserText = keyof typeof texts
type UserTexts = (key: UserText, values?: Record<string, string | number>) => string

let readChoice: () => Promise<Language | undefined> = async () => undefined

/** How to learn what the user has chosen; without it the system's language holds. */
export function followLanguage(read: typeof readChoice): void {
  readChoice = read
}

/** Read at each use: the user may have changed the language meanwhile. */
export async function userTexts(): Promise<UserTexts> {
  const choice = await readChoice().catch(() => undefined)
  const language = choice ?? languageFor(Intl.DateTimeFormat().resolvedOptions().locale) ?? 'en-US'
  const { default: all } = await import('./userTexts.json', { with: { type: 'json' } })
  const inLanguage: Record<UserText, Record<Language, string>> = all
  return (key, values = {}) => fillTemplate(inLanguage[key][language], values)
}
