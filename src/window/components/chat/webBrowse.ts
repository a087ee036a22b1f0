/** One visit, search or press on a page, as the trace of a message's web use lists it. */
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
  return title || url || requestedUrl || (action ? `Page interaction (${action})` : 'Web page')
}

/** Only these are handed to the system: anything else could start another program. */
export function isWebAddress(address: string): boolean {
  return /^https?:\/\//i.test(address) && URL.canParse(address)
}

export function browseLabel(entries: readonly WebBrowseEntry[]): string {
  if (entries.some(isLoading)) return 'Browsing the web…'
  const pages = entries.filter(({ state, url }) => state === 'output-available' && url).length
  return `Browsed ${pages} ${pages === 1 ? 'page' : 'pages'}`
}
