/**
 * What the user has written and no conversation has taken yet: the text in the prompt bar, and prompts that wait for their
 * model. It outlives the bar, which goes while set-up has the window, and a page that is loaded again. It never reaches the
 * disk: the window's name is kept in memory, and ends with the window, and no field leaves its text to the browser.
 */
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'

export const useDraft = defineStore('promptDraft', () => {
  const chat = useOpenAiCompatibleChat()
  /** The prompt bar's. */
  const text = ref('')
  /** Written to a chat or an agent, while the bar shows the prompt of a picture. */
  const setAside = ref('')

  // Earlier versions left it there.
  localStorage.removeItem('promptDraft')
  // The next visitor of a Shared Use station must not find it, nor the first one what the owner was writing.
  if (sharedUseOptions() === null) {
    text.value = window.name
    watch([() => chat.unsentPrompts, setAside, text], ([unsent, ...typed]) => {
      window.name = [...unsent, ...typed].filter((part) => part.trim()).join('\n\n')
    })
  }
  return { text, setAside, isEmpty: computed(() => !text.value.trim() && !setAside.value.trim()) }
})
