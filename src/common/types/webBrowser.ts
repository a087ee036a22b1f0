/** The hidden browser that models read the web with, as the window sees it. */

export interface WebPageSnapshot {
  title: string
  url: string
  text: string
  /** Numbered from 0; an interaction names a link by this number. */
  links: { index: number; text: string; href: string }[]
}

export interface WebSearchResults {
  query: string
  results: { title: string; url: string; snippet: string }[]
}

export type WebBrowserInteraction =
  | { action: 'click'; linkIndex?: number; selector?: string }
  | { action: 'scroll'; selector?: string }
  | { action: 'back' }

export interface WebBrowserState {
  isOpen: boolean
  isVisible: boolean
  /** Empty when there is none. */
  currentUrl: string
  title: string
}
