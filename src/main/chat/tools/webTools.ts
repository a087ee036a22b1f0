/** The tools with which a model looks things up: all of them work on one page, which the user may watch. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { labelled, type TextCode } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { WebBrowserInteraction, WebBrowserState } from '../../../common/types/webBrowser.ts'
import type { WebBrowser } from '../../adapters/webBrowser/webBrowser.ts'
import type { ChatToolActivities } from './activities.ts'
import type { ChatToolBody } from './toolSet.ts'

/**
 * What they need of the browser. What a failure says is written for the model and the user alike. A signal that fires also
 * ends the load, so that the next question needn't wait for it.
 */
export interface ChatWebBrowser extends Pick<WebBrowser, 'search' | 'navigate' | 'interact' | 'screenshot'> {
  getState(): Pick<WebBrowserState, 'currentUrl'>
}

export function createWebTools(browser: ChatWebBrowser, { trackChatToolActivity }: ChatToolActivities) {
  /** Shown while it runs, with what it is about. */
  function browsing(
    code: TextCode,
    detailOf: (input: Input) => string,
    work: (input: Input, signal: AbortSignal, conversationKey?: string) => Promise<unknown>,
  ) {
    const body: ChatToolBody = (input, { abortSignal }, { request: { conversationKey } }) => {
      const read = isRecord(input) ? input : {}
      const activity = { category: 'browsing', ...labelled(code), detail: detailOf(read), conversationKey } as const
      return trackChatToolActivity(activity, () => work(read, abortSignal, conversationKey))
    }
    return body
  }

  async function screenshotWebPage(_input: Input, signal: AbortSignal, conversationKey?: string) {
    try {
      const picture = await browser.screenshot(signal, conversationKey)
      if (picture === '') return { ok: false, message: 'Could not capture the page (no image returned).' }
      return { ok: true, message: 'Captured the page.', dataUri: `data:image/png;base64,${picture}` }
    } catch (error) {
      return { ok: false, message: extractMessage(error) }
    }
  }

  return {
    searchWeb: browsing('doing/search-web', textOf('query'), (input, signal, conversationKey) =>
      browser.search(textOf('query')(input), numberIn(input, 'maxResults'), signal, conversationKey),
    ),
    browseWeb: browsing('doing/browse', textOf('url'), (input, signal, conversationKey) =>
      browser.navigate(textOf('url')(input), signal, conversationKey),
    ),
    interactWithWebPage: browsing(
      'doing/browse',
      () => browser.getState().currentUrl,
      (input, signal, conversationKey) => browser.interact(readInteraction(input), signal, conversationKey),
    ),
    screenshotWebPage: browsing('doing/capture-page', () => browser.getState().currentUrl, screenshotWebPage),
  }
}

type Input = Record<string, unknown>

function readInteraction(input: Input): WebBrowserInteraction {
  const selector = textOf('selector')(input) || undefined
  if (input.action === 'click') return { action: 'click', linkIndex: numberIn(input, 'linkIndex'), selector }
  return input.action === 'scroll' ? { action: 'scroll', selector } : { action: 'back' }
}

function textOf(name: string) {
  return (input: Input): string => {
    const value = input[name]
    return typeof value === 'string' ? value : ''
  }
}

function numberIn(input: Input, name: string): number | undefined {
  const value = input[name]
  return typeof value === 'number' ? value : undefined
}
