export const availableThemes = ['dark', 'vep', 'qzt', 'light'] as const
export type ThemeId = (typeof availableThemes)[number]

/** Of a choice that is gone, the light one. */
export function themeOf(selected: unknown): ThemeId {
  return availableThemes.find((theme) => theme === selected) ?? 'light'
}
