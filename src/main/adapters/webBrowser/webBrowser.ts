/**
 * The browser that models read the web with: one page, unseen until the user wants to look. It starts with the first
 * question. Chats, agents and the window share it, and whatever loads or reads waits for what did so before it; no page can
 * keep the others waiting for longer than its limits.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { z } from 'zod'
import { abortable } from '../../../common/lib/abortable.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type {
  WebBrowserInteraction,
  WebBrowserState,
  WebPageSnapshot,
  WebSearchResults,
} from '../../../common/types/webBrowser.ts'
import { openBrowserPage, PageHangsError, type BrowserPage } from '../../../shell/browser/browserPage.ts'
import type { Log } from '../../observability/log.ts'
import {
  clickScript,
  linkScript,
  pageFileScript,
  readPageScript,
  scrollScript,
  searchResultsScript,
} from './pageScripts.ts'
import { createReaders } from './readers.ts'

interface WebBrowserDeps {
  /** Keeps what pages store, apart from everything else. Nothing: it is forgotten with the page. */
  profileFolder(): string | undefined
  /** The address of a search service whose results come as a plain page; empty: none is set. */
  searchAddress(): string
  onStateChanged(state: WebBrowserState): void
  readDocumentText(file: Buffer, name: string, type: 'pdf'): Promise<string>
  log: Log
  openPage?: typeof openBrowserPage
}

export type WebBrowser = ReturnType<typeof createWebBrowser>

/** Sites answer it with what they give everybody. */
const USER_AGENT =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/126.0.0.0 Safari/537.36'
const LOAD_MS = 30_000
const AFTER_CLICK_MS = 6000
/** For whatever a page is asked once it is there. */
const REACTION_MS = 10_000
/** A page that is busy for a moment may stay. */
const SIGN_OF_LIFE_MS = 3000
/** Many pages write their text only once they have loaded. */
const FIRST_WORDS_MS = 4000
const LOOK_AGAIN_MS = 200
const LARGEST_PDF = 50 * 1024 * 1024
/** UTF-16 units, and links. */
const PAGE_LIMITS = { title: 300, text: 8000, links: 50, linkText: 200 }
const RESULT_LIMITS = { title: 300, snippet: 500 }
const USUAL_RESULTS = 8
const MOST_RESULTS = 50

const snapshotSchema = z.object({
  title: z.string(),
  url: z.string(),
  begin: z.number(),
  text: z.string(),
  isPdf: z.boolean(),
  links: z.array(z.object({ text: z.string(), href: z.string() })),
})
const resultsSchema = z.array(z.object({ title: z.string(), url: z.string(), snippet: z.string() }))

export function createWebBrowser(deps: WebBrowserDeps) {
  const { profileFolder, searchAddress, onStateChanged, readDocumentText, log, openPage = openBrowserPage } = deps
  let opened: Promise<BrowserPage> | undefined
  let page: BrowserPage | undefined
  /** The user was watching the page that had to be given up. */
  let showsNext = false
  let isEnding = false
  let lastInLine: Promise<unknown> = Promise.resolve()
  /** Where the page's text goes on after the part that was read last. */
  let nextPart = 0
  const readers = createReaders()

  function getState(): WebBrowserState {
    const live = page?.isClosed === false ? page : undefined
    return {
      isOpen: live !== undefined,
      isVisible: live?.isVisible ?? false,
      currentUrl: live?.url ?? '',
      title: live?.title ?? '',
    }
  }

  const tellState = () => onStateChanged(getState())

  async function livePage(): Promise<BrowserPage> {
    if (isEnding) throw new Error('The application is closing')
    if (page?.isClosed) opened = undefined
    if (!opened) {
      // Who comes while the next one opens must not take it for the closed one.
      page = undefined
      readers.leave()
    }
    opened ??= openPage({
      size: { width: 1280, height: 900 },
      title: 'Zembrix — Web Browser',
      userAgent: USER_AGENT,
      profileFolder: profileFolder(),
      onChanged: tellState,
    })
    try {
      page = await opened
    } catch (error) {
      opened = undefined
      throw error
    }
    if (showsNext) {
      showsNext = false
      await page.show().catch(() => {})
    }
    return page
  }

  /** A page that hangs would hold up everybody after it. */
  async function giveUp(hanging: BrowserPage) {
    showsNext = hanging.isVisible
    await hanging.close()
  }

  /** For another address. A script that never ends would hold up the next page of its site, too. */
  async function reactingPage(): Promise<BrowserPage> {
    const current = await livePage()
    try {
      await current.evaluateApart('0', SIGN_OF_LIFE_MS)
    } catch (error) {
      if (!(error instanceof PageHangsError)) return current
      await giveUp(current)
    }
    return livePage()
  }

  /** One after another, in the order of the calls; a failure concerns its caller alone. */
  function inLine<Result>(
    work: (page: BrowserPage) => Promise<Result>,
    signal?: AbortSignal,
    pageFor = livePage,
  ): Promise<Result> {
    const result = lastInLine.then(async () => {
      signal?.throwIfAborted()
      const current = await pageFor()
      const stop = () => current.stopLoading()
      signal?.addEventListener('abort', stop)
      try {
        return await work(current)
      } catch (error) {
        if (error instanceof PageHangsError) await giveUp(current)
        throw error
      } finally {
        signal?.removeEventListener('abort', stop)
      }
    })
    lastInLine = result.catch(() => {})
    return abortable(result, signal)
  }

  async function leading<Result>(
    current: BrowserPage,
    reader: string | undefined,
    work: () => Promise<Result>,
  ): Promise<Result> {
    try {
      return await work()
    } finally {
      readers.note(reader, { address: current.url, nextPart })
    }
  }

  /** Where they left it, also when others have led the page elsewhere since. */
  async function comeBack(current: BrowserPage, reader: string | undefined, signal?: AbortSignal) {
    const place = readers.placeOf(reader)
    if (!place) return
    await leading(current, reader, async () => {
      await load(current, place.address, signal)
      nextPart = place.nextPart
    })
  }

  async function goBack(current: BrowserPage, reader: string | undefined, signal?: AbortSignal) {
    const address = reader === undefined ? undefined : readers.stepBack(reader)
    if (reader !== undefined && address === undefined) return comeBack(current, reader, signal)
    const settled = current.settle(AFTER_CLICK_MS, signal)
    settled.catch(() => {})
    if (await current.goBack(address)) await settled
    else if (address !== undefined) await current.navigate(address, LOAD_MS, signal)
  }

  async function load(current: BrowserPage, url: string, signal?: AbortSignal): Promise<WebPageSnapshot> {
    log.info(`Navigating web browser to ${url}`, 'web-browser')
    nextPart = 0
    await current.navigate(url, LOAD_MS, signal)
    return readLoaded(current, signal)
  }

  async function readLoaded(current: BrowserPage, signal?: AbortSignal): Promise<WebPageSnapshot> {
    const latest = performance.now() + FIRST_WORDS_MS
    for (;;) {
      const page = await read(current, signal)
      if (page.text.trim() !== '' || performance.now() > latest) return page
      await delay(LOOK_AGAIN_MS, undefined, { signal })
    }
  }

  async function read(
    current: BrowserPage,
    signal?: AbortSignal,
    from = 0,
    element = ':target',
  ): Promise<WebPageSnapshot> {
    const answer = await current.read(readPageScript(PAGE_LIMITS, from, element), REACTION_MS, signal)
    const { links, isPdf, begin, ...snapshot } = snapshotSchema.parse(answer)
    tellState()
    const rest = isPdf ? await readDocument(current, snapshot.url, begin) : snapshot.text
    const goesOn = rest.length > PAGE_LIMITS.text
    const text = goesOn ? `${rest.slice(0, PAGE_LIMITS.text - 1)}…` : rest
    nextPart = goesOn ? begin + text.length - 1 : begin
    return { ...snapshot, text, links: links.map((link, index) => ({ index, ...link })) }
  }

  /** The browser draws a PDF document, but doesn't give its text. */
  async function readDocument(current: BrowserPage, url: string, begin: number): Promise<string> {
    try {
      const name = decodeURIComponent(new URL(url).pathname.split('/').at(-1) ?? '')
      const file = await current.evaluateApart(pageFileScript(LARGEST_PDF), LOAD_MS)
      if (typeof file !== 'string') throw new Error(`“${name}” is too large to be read.`)
      const text = await readDocumentText(Buffer.from(file.slice(file.indexOf(',') + 1), 'base64'), name, 'pdf')
      return text.slice(begin)
    } catch (error) {
      return `(A PDF document without readable text: ${extractMessage(error)})`
    }
  }

  async function click(
    current: BrowserPage,
    { linkIndex, selector }: { linkIndex?: number; selector?: string },
    signal?: AbortSignal,
  ) {
    if (selector !== undefined) {
      const settled = current.settle(AFTER_CLICK_MS, signal)
      settled.catch(() => {})
      if (!(await current.evaluateApart(clickScript(selector), REACTION_MS))) {
        throw new Error(`No element matched selector: ${selector}`)
      }
      await settled
      return readLoaded(current, signal)
    }
    if (linkIndex === undefined) throw new Error('click requires either a linkIndex or a selector')
    const address = await current.evaluateApart(linkScript(linkIndex), REACTION_MS)
    if (typeof address !== 'string') throw new Error(`No link at index ${linkIndex}`)
    return load(current, webAddress(address), signal)
  }

  async function close(): Promise<WebBrowserState> {
    const current = await opened?.catch(() => undefined)
    opened = undefined
    showsNext = false
    await current?.close()
    return getState()
  }

  /*
   * Whoever gives a signal and fires it ends the load that it waits for, so that the next one needn't wait for it, too.
   * `reader` names a conversation.
   */
  return {
    getState,

    async navigate(url: string, signal?: AbortSignal, reader?: string): Promise<WebPageSnapshot> {
      const address = webAddress(url)
      return inLine((current) => leading(current, reader, () => load(current, address, signal)), signal, reactingPage)
    },

    readPage: () => inLine((current) => read(current)),

    /** Without a service each search would fail. */
    canSearch: () => searchAddress() !== '',

    async search(query: string, maxResults?: number, signal?: AbortSignal, reader?: string): Promise<WebSearchResults> {
      const words = query.trim()
      if (words === '') throw new Error('No search query provided')
      const count = Math.min(MOST_RESULTS, Math.max(1, Math.trunc(maxResults || USUAL_RESULTS)))
      const address = resultsAddress(searchAddress(), words)
      const find = async (current: BrowserPage) => {
        log.info(`Searching web for: ${words}`, 'web-browser')
        nextPart = 0
        const { status = 200, statusText = '' } = await current.navigate(address, LOAD_MS, signal)
        // Without results nobody could tell it from a search that found nothing.
        if (status >= 400) throw new Error(`The search service refused: ${status} ${statusText}`.trim())
        const answer = await current.read(searchResultsScript(count, RESULT_LIMITS), REACTION_MS, signal)
        tellState()
        return { query: words, results: resultsSchema.parse(answer) }
      }
      return inLine((current) => leading(current, reader, () => find(current)), signal, reactingPage)
    },

    interact: (interaction: WebBrowserInteraction, signal?: AbortSignal, reader?: string): Promise<WebPageSnapshot> =>
      inLine(async (current) => {
        // The page that somebody leaves may be the one that hung.
        if (interaction.action !== 'back') await comeBack(current, reader, signal)
        return leading(current, reader, async () => {
          if (interaction.action === 'click') return click(current, interaction, signal)
          if (interaction.action === 'back') {
            await goBack(current, reader, signal)
            return readLoaded(current, signal)
          }
          await current.evaluateApart(scrollScript(interaction.selector), REACTION_MS)
          return read(current, signal, nextPart, interaction.selector)
        })
      }, signal),

    /** Base64, without a data URI's head. */
    screenshot: (signal?: AbortSignal, reader?: string) =>
      inLine(async (current) => {
        await comeBack(current, reader, signal)
        return (await current.screenshot(REACTION_MS)).toString('base64')
      }, signal),

    /* These take effect at once, whatever the page is doing. */

    async show(): Promise<WebBrowserState> {
      await (await livePage()).show()
      return getState()
    },
    async hide(): Promise<WebBrowserState> {
      showsNext = false
      await page?.hide()
      return getState()
    },
    /** A load in progress fails. */
    close,
    /** For the application's end: nothing opens it again. */
    async destroy() {
      isEnding = true
      await close()
    },
  }
}

/** Only the two schemes of the web are ever loaded. */
function webAddress(text: string): string {
  const address = text.trim()
  if (address === '') throw new Error('No URL provided')
  const { protocol, href } = new URL(/^https?:\/\//i.test(address) ? address : `https://${address}`)
  if (protocol !== 'http:' && protocol !== 'https:') throw new Error(`Unsupported URL scheme: ${protocol}`)
  return href
}

function resultsAddress(service: string, words: string): string {
  if (service === '') throw new Error('No search service is set. Its address can be entered in App Settings.')
  return `${service.replace(/\/+$/, '')}/html/?q=${encodeURIComponent(words)}`
}
