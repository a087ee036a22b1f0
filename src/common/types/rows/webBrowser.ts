/** The browser that models read the web with. */
import { invoke, push, withOptions, type IpcRow } from '../rows.ts'
import type { WebBrowserInteraction, WebBrowserState, WebPageSnapshot, WebSearchResults } from '../webBrowser.ts'

/**
 * Drives one browser shared by all callers, as no row takes a page or session id: a navigation
 * changes what the next `webBrowser:readPage` sees. Navigating and interacting already answer with
 * a page snapshot. Showing, hiding and closing return the same state type that
 * `webBrowser:stateChanged` pushes.
 */
export const webBrowserRows = {
  'webBrowser:navigate': invoke<[url: string], WebPageSnapshot>(),
  'webBrowser:readPage': invoke<[], WebPageSnapshot>(),
  'webBrowser:search': invoke<[query: string, maxResults?: number], WebSearchResults>(),
  'webBrowser:interact': invoke<[interaction: WebBrowserInteraction], WebPageSnapshot>(),
  /** Answers a PNG in base64, without a data URI's head. */
  'webBrowser:screenshot': invoke<[], string>(),
  'webBrowser:show': invoke<[], WebBrowserState>(),
  'webBrowser:hide': invoke<[], WebBrowserState>(),
  'webBrowser:close': invoke<[], WebBrowserState>(),
  'webBrowser:getState': invoke<[], WebBrowserState>(),
  'webBrowser:stateChanged': withOptions(push<WebBrowserState>(), { raw: true }),
} satisfies Record<string, IpcRow>
