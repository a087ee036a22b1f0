export const availableThemes = ['dark', 'vep', 'qzt', 'light'] as const
export type ThemeId = (typeof availableThemes)[number]

/** The chosen theme; the light one for a choice that is gone. */
export function themeOf(selected: unknown): ThemeId {
  return availableThemes.find((theme) => theme === selected) ?? 'light'
}
