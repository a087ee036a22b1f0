/**
 * The user's choice among the four themes. The page's root element carries the theme in force; everything a theme
 * changes, the Shared Use colours included, hangs on that mark in assets/tokens.css.
 */
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { demoAwareStorage } from '../lib/demoAwareStorage.ts'
import { makeFileBackedPreference } from './fileBackedPreference.ts'

/** index.html reads it to paint the first frame in the right colours, long before any store exists. */
const LAST_THEME_KEY = 'zmbx.lastTheme'

const availableThemes = ['dark', 'vep', 'qzt', 'light'] as const
export type ThemeId = (typeof availableThemes)[number]

export const useTheme = defineStore('theme', () => {
  const selected = ref<string>('dark')
  const active = computed<ThemeId>(() => availableThemes.find((theme) => theme === selected.value) ?? 'light')
  const preference = makeFileBackedPreference({ section: 'theme', refs: { selected }, legacyKey: 'theme' })

  /** Until the choice has been read, the page keeps the colours it was painted with. */
  watch(
    [active, preference.hydrated],
    ([theme, known]) => {
      if (!known) return
      document.documentElement.dataset.theme = theme
      demoAwareStorage.setItem(LAST_THEME_KEY, theme)
    },
    { immediate: true, flush: 'sync' },
  )

  return { availableThemes, selected, active, init: preference.init }
})
