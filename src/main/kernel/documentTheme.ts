import { isRecord } from '../../common/lib/isRecord.ts'
import { themeOf } from '../../common/lib/themes.ts'

/**
 * Lets the window's page begin in the theme that its store is about to choose: any other would flash. The page can't
 * look it up by itself in time, as the browser's storage isn't ready when the window opens.
 */
export function beginInTheme(readPreferenceSection: (section: string) => Promise<unknown>) {
  return async (html: string): Promise<string> => {
    const stored = await readPreferenceSection('theme').catch(() => undefined)
    if (!isRecord(stored) || stored.selected === undefined) return html
    return html.replace('data-theme="dark"', `data-theme="${themeOf(stored.selected)}"`)
  }
}
