/**
 * The document stays in its window: whatever would lead elsewhere or open a window of its own is told to the shell
 * instead, which decides where it opens. Closing the window raises the browser's question before it unloads; the shell
 * answers that question, the user never sees it.
 */
import type { FromPage } from './messages.ts'

/** Shortcuts with Ctrl that are about web pages: new windows, history, downloads, bookmarks, saving, the source. */
const BROWSER_KEYS = new Set(['n', 't', 'h', 'j', 'o', 'd', 's', 'u'])

export function guardLeaving(tell: (message: FromPage) => void): void {
  let reloading = false
  const openElsewhere = (url: string) => tell(['leave', url, true])

  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null) return
    if (isThisDocument(new URL(event.destination.url))) {
      reloading = true
    } else if (event.cancelable) {
      event.preventDefault()
      tell(['leave', event.destination.url, false])
    }
  })
  addEventListener('beforeunload', (event) => {
    if (!reloading) event.preventDefault()
    reloading = false
  })

  window.open = (url) => {
    if (url) openElsewhere(new URL(url, location.href).href)
    return null
  }
  const openLink = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button === 2) return
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== '')
    if (!(link instanceof HTMLAnchorElement) || link.download !== '') return
    const ownWindow = event.button === 1 || event.ctrlKey || event.shiftKey || event.metaKey
    if (!ownWindow && ['', '_self', '_top', '_parent'].includes(link.target)) return
    event.preventDefault()
    openElsewhere(link.href)
  }
  addEventListener('click', openLink)
  addEventListener('auxclick', openLink)

  addEventListener('keydown', (event) => {
    if ((event.ctrlKey || event.metaKey) && BROWSER_KEYS.has(event.key.toLowerCase())) event.preventDefault()
  })
  addEventListener('contextmenu', (event) => {
    if (!offersText(event.target)) event.preventDefault()
  })
}

/** With another query, too. Any other address of its origin is no page: the window would be left with an error. */
function isThisDocument({ origin, pathname }: URL): boolean {
  return origin === location.origin && pathname === location.pathname
}

/** The browser's menu is of use where there is text to copy or to correct; elsewhere it talks about web pages. */
function offersText(target: EventTarget | null): boolean {
  const editable =
    target instanceof HTMLElement &&
    (target.isContentEditable || target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement)
  return editable || getSelection()?.isCollapsed === false
}
