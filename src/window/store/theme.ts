/**
 * The user's choice among the four themes. The page's root element carries the theme in force; everything a theme
 * changes, the Shared Use colours included, hangs on that mark in assets/tokens.css.
 */
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { availableThemes, themeOf } from '../../common/lib/themes.ts'
import { makeFileBackedPreference } from './preferences/fileBackedPreference.ts'

export const useTheme = defineStore('theme', () => {
  const selected = ref<string>('dark')
  const active = computed(() => themeOf(selected.value))
  const preference = makeFileBackedPreference({ section: 'theme', refs: { selected }, legacyKey: 'theme' })

  /** Until the choice has been read, the page keeps the colours it was painted with. */
  watch(
    [active, preference.hydrated],
    ([theme, known]) => {
      if (known) document.documentElement.dataset.theme = theme
    },
    { immediate: true, flush: 'sync' },
  )

  return { availableThemes, selected, active, init: preference.init }
})
