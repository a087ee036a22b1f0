/** Whether help mode is on, and which topic it shows where. It holds measures of the page, never its elements. */
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { t } from '../../lib/texts.ts'
import { HELP_TOPICS, type HelpTopic } from './topics.ts'

/**
 * Plain numbers copied from an element, so the element can leave the page without being held here.
 */
export interface HelpAnchor {
  top: number
  left: number
  width: number
  height: number
}

export const useContextualHelp = defineStore('contextualHelp', () => {
  const active = ref(false)
  const panelTopic = ref<HelpTopic | null>(null)
  /** In the viewport. */
  const anchor = ref<HelpAnchor | null>(null)
  // Needs both halves: an anchor set without a topic opens nothing.
  const panelOpen = computed(() => panelTopic.value !== null && anchor.value !== null)

  function openPanel(element: Element, topicId: string): void {
    // Looks at own keys only, so an id such as "toString" is not taken for a topic. An unknown id
    // leaves an open panel as it was.
    if (!Object.hasOwn(HELP_TOPICS, topicId)) return
    const { title, body } = HELP_TOPICS[topicId]
    // Translated at this moment; a panel that is already open keeps its language.
    openPanelForTopic(element, { title: t(title), body: t(body) })
  }

  function openPanelForTopic(element: Element, topic: HelpTopic): void {
    panelTopic.value = topic
    setAnchorFromElement(element)
  }

  function setAnchorFromElement(element: Element): void {
    // A snapshot: after scrolling or a change of layout it is stale until this is called again.
    const { top, left, width, height } = element.getBoundingClientRect()
    anchor.value = { top, left, width, height }
  }

  function closePanel(): void {
    panelTopic.value = null
    anchor.value = null
  }

  function deactivate(): void {
    active.value = false
    closePanel()
  }

  function toggle(): void {
    if (active.value) deactivate()
    else active.value = true
  }

  return {
    active,
    panelTopic,
    anchor,
    panelOpen,
    openPanel,
    openPanelForTopic,
    setAnchorFromElement,
    closePanel,
    deactivate,
    toggle,
  }
})
