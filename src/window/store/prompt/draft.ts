/**
 * What the user has written and no conversation has taken yet: the text in the prompt bar, and prompts that wait for their
 * model. It outlives the bar, which goes while set-up has the window, and a page that is loaded again. It never reaches the
 * disk: the window's name is kept in memory, and ends with the window, and no field leaves its text to the browser.
 */
import { defineStore } from 'pinia'
import { computed, reactive, watch } from 'vue'
import { isWorkflowMode } from '../../lib/presets/modes.ts'
import { sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { usePromptStore } from '../prompt.ts'

export const useDraft = defineStore('promptDraft', () => {
  const chat = useOpenAiCompatibleChat()
  const prompt = usePromptStore()
  /** For a chat or an agent, and for the image panel. */
  const written = reactive({ chat: '', panel: '' })
  const place = computed(() => (isWorkflowMode(prompt.currentMode) ? 'panel' : 'chat'))
  /** The prompt bar's. */
  const text = computed({ get: () => written[place.value], set: (typed) => void (written[place.value] = typed) })

  const panelPrompt = computed(() => laterStores.imagePanel?.prompt ?? '')
  /** The prompt of a picture stands with it in the history. */
  const hasMadeOne = () => written.panel === panelPrompt.value

  watch(panelPrompt, (made) => void (written.panel = made), { immediate: true })
  watch(place, (now) => {
    if (now === 'panel') {
      if (prompt.promptSubmitted) written.chat = ''
      return
    }
    // That was for a picture: else the next look at it would take the chat's words for sent.
    prompt.promptSubmitted = false
    // A chat without any takes along what was typed in the wrong mode.
    if (!written.chat.trim() && !hasMadeOne()) written.chat = written.panel
    if (laterStores.imagePanel) laterStores.imagePanel.prompt = written.panel
  })

  // Earlier versions left it there.
  localStorage.removeItem('promptDraft')
  // The next visitor of a Shared Use station must not find it, nor the first one what the owner was writing.
  if (sharedUseOptions() === null) {
    text.value = window.name
    const kept = () => [...chat.unsentPrompts, written.chat, ...(hasMadeOne() ? [] : [written.panel])]
    watch(kept, (parts) => {
      window.name = parts.filter((part) => part.trim()).join('\n\n')
    })
  }
  return { text, isEmpty: computed(() => !text.value.trim() && !written.chat.trim()) }
})
