/**
 * Answers the browser's question whether a page may be unloaded. It raises the same one for a closing window and for a
 * page that goes elsewhere; only the events before it tell which it is.
 */
import type { DevToolsSession } from '../browser/devTools.ts'

interface LeavingRules {
  mayClose(): boolean
  mayLeaveTo(url: string): boolean
}

export function answerLeaving(page: DevToolsSession, frameId: string, rules: LeavingRules): void {
  let target: string | undefined

  const setOff = (frame: string, url: string) => {
    if (frame === frameId) target = url
  }
  const arrive = () => {
    target = undefined
  }

  page.on('Page.frameStartedNavigating', ({ frameId: frame, url }) => setOff(frame, url))
  page.on('Page.frameRequestedNavigation', ({ frameId: frame, url, disposition }) => {
    if (disposition === 'currentTab') setOff(frame, url)
  })
  page.on('Page.frameStoppedLoading', ({ frameId: frame }) => {
    if (frame === frameId) arrive()
  })
  page.on('Page.javascriptDialogClosed', arrive)
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return
    const accept = target === undefined ? rules.mayClose() : rules.mayLeaveTo(target)
    page.tell('Page.handleJavaScriptDialog', { accept })
  })
}
