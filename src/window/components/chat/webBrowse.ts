/** One visit, search or press on a page, as the trace of a message's web use lists it. */
import { t } from '../../lib/texts.ts'

export interface WebBrowseEntry {
  toolCallId: string
  state:
    | 'input-streaming'
    | 'input-available'
    | 'output-available'
    | 'output-error'
    | 'approval-requested'
    | 'approval-responded'
    | 'output-denied'
  title?: string
  /** Where the call ended. */
  url?: string
  /** Where the model wanted to go. */
  requestedUrl?: string
  /** The kind of press, or `search`. */
  action?: string
  errorText?: string
}

export function isLoading({ state }: WebBrowseEntry): boolean {
  return state === 'input-streaming' || state === 'input-available'
}

export function entryName({ title, url, requestedUrl, action }: WebBrowseEntry): string {
  return title || url || requestedUrl || (action ? t('CHAT_WEB_INTERACTION', { action }) : t('CHAT_WEB_PAGE'))
}

/** Only these are handed to the system: anything else could start another program. */
export function isWebAddress(address: string): boolean {
  return /^https?:\/\//i.test(address) && URL.canParse(address)
}

export function browseLabel(entries: readonly WebBrowseEntry[]): string {
  if (entries.some(isLoading)) return t('CHAT_WEB_BROWSING')
  const pages = entries.filter(({ state, url }) => state === 'output-available' && url).length
  return t(pages === 1 ? 'CHAT_WEB_BROWSED_ONE' : 'CHAT_WEB_BROWSED_MANY', { count: pages })
}
