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
    async evaluateApart() {
      if (page.hangs) throw new PageHangsError()
    },
    read: async () => ({ title: '', url: '', text: 'Words', isPdf: false, links: [] }),
    async navigate(url: string) {
      page.url = url
      return {}
    },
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

test('whoever reads on after the user has closed the browser finds the page again', async () => {
  const { browser, pages } = openBrowser()
  await browser.navigate('https://example.com/long', undefined, 'chat')
  await browser.close()
  await browser.interact({ action: 'scroll' }, undefined, 'chat')
  expect(pages.map(({ url }) => url)).toEqual(['https://example.com/long', 'https://example.com/long'])
})

test('after the browser was closed, two who want it at once share the new one', async () => {
  const { browser, pages } = openBrowser()
  await browser.readPage()
  await browser.close()
  await Promise.all([browser.show(), browser.show()])
  expect([pages.length, browser.getState().isVisible]).toEqual([2, true])
})
