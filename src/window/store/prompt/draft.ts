/**
 * What the user has written and no conversation has taken yet: the text in the prompt bar, and prompts that wait for their
 * model. It outlives the window, as a model's download can take hours: the next start finds it in the prompt bar.
 */
import { defineStore } from 'pinia'
import { ref, watch } from 'vue'
import { demoAwareStorage, sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'

const STORAGE_KEY = 'promptDraft'

export const useDraft = defineStore('promptDraft', () => {
  const chat = useOpenAiCompatibleChat()
  /** The prompt bar's. */
  const text = ref('')

  // The next visitor of a Shared Use station must not find it, nor the first one what the owner was writing.
  if (sharedUseOptions() === null) {
    text.value = demoAwareStorage.getItem(STORAGE_KEY) ?? ''
    watch([() => chat.unsentPrompts, text], ([unsent, typed]) => {
      demoAwareStorage.setItem(STORAGE_KEY, [...unsent, typed].filter((part) => part.trim()).join('\n\n'))
    })
  }
  return { text }
})
