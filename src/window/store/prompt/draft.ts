/**
 * What the user has written and no conversation has taken yet: the text in the prompt bar, and prompts that wait for their
 * model. It outlives the bar, which goes while set-up has the window, and a page that is loaded again. It never reaches the
 * disk: the window's name is kept in memory, and ends with the window, and no field leaves its text to the browser.
 */
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { isWorkflowMode } from '../../lib/presets/modes.ts'
import { sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { usePromptStore } from '../prompt.ts'

export const useDraft = defineStore('promptDraft', () => {
  const chat = useOpenAiCompatibleChat()
  const prompt = usePromptStore()
  /** The prompt bar's. */
  const text = ref('')
  /** Written to a chat or an agent, while the bar shows the prompt of a picture. */
  const setAside = ref('')

  /** The prompt of a picture stands with it in the history. */
  const hasMadeOne = () => isWorkflowMode(prompt.currentMode) && text.value === laterStores.imagePanel?.prompt

  // Earlier versions left it there.
  localStorage.removeItem('promptDraft')
  // The next visitor of a Shared Use station must not find it, nor the first one what the owner was writing.
  if (sharedUseOptions() === null) {
    text.value = window.name
    const kept = () => [...chat.unsentPrompts, setAside.value, ...(hasMadeOne() ? [] : [text.value])]
    watch(kept, (parts) => {
      window.name = parts.filter((part) => part.trim()).join('\n\n')
    })
  }
  return { text, setAside, isEmpty: computed(() => !text.value.trim() && !setAside.value.trim()) }
})
