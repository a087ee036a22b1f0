/**
 * The addresses that never reach a network. `zmbx-<name>://…` has a twin, `https://<name>.zembrix.localhost/…`: the
 * browser lets pictures and players use the scheme, but reads pixels and fetches only from the twin.
 */
export const DOCUMENT_ORIGIN = 'https://zembrix.localhost'

const TWIN_ENDING = '.zembrix.localhost'
const SCHEME_START = 'zmbx-'

const EMPTY_PAGE = `${DOCUMENT_ORIGIN}/.empty`

/** An empty page in the window's colours, shown until the document comes. Its number tells its window from others. */
export function emptyPageUrl(number: number): string {
  return `${EMPTY_PAGE}/${number}`
}

export function isEmptyPage(url: string): boolean {
  return url.startsWith(EMPTY_PAGE)
}

/** The scheme's form of an address, or nothing when it belongs to no scheme of ours. */
export function toSchemeUrl(url: string): string | undefined {
  if (url.startsWith(SCHEME_START)) return url
  const [, name, rest] = /^https:\/\/([^./]+)\.zembrix\.localhost\/(.*)$/s.exec(url) ?? []
  return name && `${SCHEME_START}${name}://${rest}`
}

/** The form in which an address of a scheme can be a page of its own. */
export function toPageUrl(url: string): string {
  const [, name, rest] = /^zmbx-([^:]+):\/\/(.*)$/s.exec(url) ?? []
  return name ? `https://${name}${TWIN_ENDING}/${rest}` : url
}
