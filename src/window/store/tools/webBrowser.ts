/** Follows the browser that models read the web with, so that the user can watch it. */
import { defineStore } from 'pinia'
import { ref } from 'vue'
import type { WebBrowserInteraction, WebBrowserState } from '../../../common/types/webBrowser.ts'

/**
 * The first use of the store creates it and subscribes it to the host. State comes in two ways,
 * pushed by the host or as the answer to a call here, and both end in apply.
 */
export const useWebBrowser = defineStore('webBrowser', () => {
  const isOpen = ref(false)
  const isVisible = ref(false)
  const currentUrl = ref('')
  const title = ref('')
  /** Something that this window asked of the page is under way. */
  const isBusy = ref(false)

  function apply(state: WebBrowserState): void {
    isOpen.value = state.isOpen
    isVisible.value = state.isVisible
    currentUrl.value = state.currentUrl
    title.value = state.title
  }

  // Takes work that has already begun and hands its result on. A rejection still reaches the
  // caller, because only the flag is reset here.
  async function busy<Answer>(work: Promise<Answer>): Promise<Answer> {
    isBusy.value = true
    try {
      return await work
    } finally {
      isBusy.value = false
    }
  }

  hostApi.webBrowser.onStateChanged(apply)

  return {
    isOpen,
    isVisible,
    currentUrl,
    title,
    isBusy,
    // This call and show, hide and close apply the state they are answered with. The calls wrapped
    // in busy return their answer and leave the refs to the pushed state.
    refreshState: async () => apply(await hostApi.webBrowser.getState()),
    navigate: (url: string) => busy(hostApi.webBrowser.navigate(url)),
    readPage: () => busy(hostApi.webBrowser.readPage()),
    search: (query: string, maxResults?: number) => busy(hostApi.webBrowser.search(query, maxResults)),
    screenshot: () => busy(hostApi.webBrowser.screenshot()),
    interact: (interaction: WebBrowserInteraction) => busy(hostApi.webBrowser.interact(interaction)),
    show: async () => apply(await hostApi.webBrowser.show()),
    hide: async () => apply(await hostApi.webBrowser.hide()),
    close: async () => apply(await hostApi.webBrowser.close()),
  }
})
