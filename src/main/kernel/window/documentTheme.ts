/**
 * Lets the window begin in the theme that its store is about to choose: any other would flash. The page can't look it
 * up by itself in time, as the browser's storage isn't ready when the window opens.
 */
import { readFileSync } from 'node:fs'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { themeOf, type ThemeId } from '../../../common/lib/themes.ts'

/** For the time before there is any page. The stores, which read this file with more care, aren't loaded by then. */
export function isThemeDark(preferencesFile: string): boolean {
  try {
    const { sections } = JSON.parse(readFileSync(preferencesFile, 'utf8'))
    return storedTheme(sections.theme) !== 'light'
  } catch {
    return true
  }
}

export function beginInTheme(readPreferenceSection: (section: string) => Promise<unknown>) {
  return async (html: string): Promise<string> => {
    const theme = storedTheme(await readPreferenceSection('theme').catch(() => undefined))
    return html.replace('data-theme="dark"', `data-theme="${theme}"`)
  }
}

function storedTheme(section: unknown): ThemeId {
  return isRecord(section) && section.selected !== undefined ? themeOf(section.selected) : 'dark'
}
