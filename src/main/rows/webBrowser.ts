/** The window's way to the browser that models read the web with. */
import type { webBrowserRows } from '../../common/types/rows/webBrowser.ts'
import type { WebBrowser } from '../adapters/webBrowser/webBrowser.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { WaysOut } from '../sharedUse/waysOut.ts'

/**
 * Hands requests on to the browser without looking at who asked, and keeps no state of its own.
 * Nothing is caught here, so a failure reaches the caller.
 */
export function buildWebBrowserRegistry(
  browser: WebBrowser & Pick<WaysOut, 'showWebBrowser'>,
): InvokeHandlers<typeof webBrowserRows> {
  return {
    'webBrowser:navigate': (_context, url) => browser.navigate(url),
    'webBrowser:readPage': () => browser.readPage(),
    'webBrowser:search': (_context, query, maxResults) => browser.search(query, maxResults),
    'webBrowser:interact': (_context, interaction) => browser.interact(interaction),
    'webBrowser:screenshot': () => browser.screenshot(),
    async 'webBrowser:show'() {
      // Showing has to finish before the state is read, so that the answer describes the browser
      // as shown. If showing fails, no state is answered.
      await browser.showWebBrowser()
      return browser.getState()
    },
    'webBrowser:hide': () => browser.hide(),
    'webBrowser:close': () => browser.close(),
    'webBrowser:getState': () => browser.getState(),
  }
}
