/**
 * What the user is writing in the prompt bar. It outlives the bar, which goes while set-up has the window, and never reaches
 * the disk.
 */
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'

export const useDraft = defineStore('promptDraft', () => {
  // Earlier versions left it there.
  localStorage.removeItem('promptDraft')
  const text = ref('')
  /** Written to a chat or an agent, while the bar shows the prompt of a picture. */
  const setAside = ref('')
  return { text, setAside, isEmpty: computed(() => !text.value.trim() && !setAside.value.trim()) }
})
