/** The tools with which a model looks things up: all of them work on one page, which the user may watch. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type {
  WebBrowserInteraction,
  WebBrowserState,
  WebPageSnapshot,
  WebSearchResults,
} from '../../../common/types/webBrowser.ts'
import type { ChatToolActivities } from './activities.ts'
import type { ChatToolBody } from './toolSet.ts'

/** What they need of the browser. What a failure says is written for the model and the user alike. */
export interface ChatWebBrowser {
  search(query: string, maxResults?: number): Promise<WebSearchResults>
  navigate(url: string): Promise<WebPageSnapshot>
  interact(interaction: WebBrowserInteraction): Promise<WebPageSnapshot>
  /** A PNG in base64. */
  screenshot(): Promise<string>
  getState(): Pick<WebBrowserState, 'currentUrl'>
}

export function createWebTools(browser: ChatWebBrowser, { trackChatToolActivity }: ChatToolActivities) {
  /** Shown while it runs, with what it is about. */
  function browsing(label: string, detailOf: (input: Input) => string, work: (input: Input) => Promise<unknown>) {
    const body: ChatToolBody = (input, _call, { request: { conversationKey } }) => {
      const read = isRecord(input) ? input : {}
      const activity = { category: 'browsing', label, detail: detailOf(read), conversationKey } as const
      return trackChatToolActivity(activity, () => work(read))
    }
    return body
  }

  async function screenshotWebPage() {
    try {
      const picture = await browser.screenshot()
      if (picture === '') return { ok: false, message: 'Could not capture the page (no image returned).' }
      return { ok: true, message: 'Captured the page.', dataUri: `data:image/png;base64,${picture}` }
    } catch (error) {
      return { ok: false, message: extractMessage(error) }
    }
  }

  return {
    searchWeb: browsing('Searching the web…', textOf('query'), (input) =>
      browser.search(textOf('query')(input), numberIn(input, 'maxResults')),
    ),
    browseWeb: browsing('Browsing the web…', textOf('url'), (input) => browser.navigate(textOf('url')(input))),
    interactWithWebPage: browsing(
      'Browsing the web…',
      () => browser.getState().currentUrl,
      (input) => browser.interact(readInteraction(input)),
    ),
    screenshotWebPage: browsing('Capturing the page…', () => browser.getState().currentUrl, screenshotWebPage),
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
