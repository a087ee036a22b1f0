/*
 * Tests the real web browser against fake pages, without a window or a network. Each test gets the
 * browser together with the list of pages it has opened, in order. It then makes a page hang or
 * die and checks how many pages there are, what the next one visited and whether it shows.
 */
import { expect, test } from 'vitest'
import { PageHangsError, type BrowserPage } from '../../../shell/browser/browserPage.ts'
import { createWebBrowser } from './webBrowser.ts'

/** A page that the user can watch. `hangs` once somebody says so. */
function openPage() {
  const page = {
    url: '',
    title: '',
    hangs: false,
    isVisible: false,
    isClosed: false,
    // Asked for a sign of life before another address is loaded. Another kind of error would count
    // as a reaction, and the page would stay.
    async evaluateApart() {
      if (page.hangs) throw new PageHangsError()
    },
    // Blank text would make each load look again for four seconds.
    read: async () => ({ title: '', url: '', begin: 0, text: 'Words', isPdf: false, links: [] }),
    visited: [] as string[],
    async navigate(url: string) {
      page.url = url
      page.visited.push(url)
      return {}
    },
    settle: async () => {},
    goBack: async () => false,
    show: async () => void (page.isVisible = true),
    hide: async () => void (page.isVisible = false),
    close: async () => void Object.assign(page, { isClosed: true, isVisible: false }),
  }
  return page
}

function openBrowser() {
  const pages: ReturnType<typeof openPage>[] = []
  const browser = createWebBrowser({
    profileFolder: () => undefined,
    searchAddress: () => '',
    onStateChanged() {},
    readDocumentText: async () => '',
    log: { info() {}, warn() {}, error() {} },
    // push returns the new length, so the first call hands out pages[0].
    openPage: async () => pages[pages.push(openPage()) - 1] as unknown as BrowserPage,
  })
  return { browser, pages }
}

test.each([true, false])('the page after one that hung is shown if the user was watching (%s)', async (watches) => {
  const { browser, pages } = openBrowser()
  await browser.navigate('https://example.com/busy')
  if (watches) await browser.show()
  pages[0]!.hangs = true
  await browser.navigate('https://example.com/next')
  expect([pages.length, browser.getState().isVisible]).toEqual([2, watches])
})

test.each([
  ['the user has closed the browser', 'scroll', 'long'],
  ['the browser has died', 'scroll', 'long'],
  ['the browser has died', 'back', 'short'],
] as const)('whoever reads on after %s finds the page again (%s)', async (end, action, next) => {
  const { browser, pages } = openBrowser()
  await browser.navigate('https://example.com/short', undefined, 'chat')
  await browser.navigate('https://example.com/long', undefined, 'chat')
  // Nobody calls close here, so the browser still holds the dead page and has to notice it by
  // itself.
  if (end === 'the browser has died') pages[0]!.isClosed = true
  else await browser.close()
  await browser.interact({ action }, undefined, 'chat')
  // The trail is short, long. Scrolling loads its end, long; back drops long first and loads only
  // short.
  expect(pages[1]!.visited).toEqual([`https://example.com/${next}`])
})

test('after the browser was closed, two who want it at once share the new one', async () => {
  const { browser, pages } = openBrowser()
  await browser.readPage()
  await browser.close()
  await Promise.all([browser.show(), browser.show()])
  expect([pages.length, browser.getState().isVisible]).toEqual([2, true])
})
