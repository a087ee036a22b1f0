/**
 * Stands between the browser and the network: every request of every page comes by here. The application's document
 * and its schemes are answered from this process, without any open port; all else goes on to where it was sent, under
 * the rules of the policy.
 */
import type { Protocol } from 'devtools-protocol/types/protocol.js'
import type { DevToolsSession } from '../browser/devTools.ts'
import type { SchemeResponse, Shell, ShellOptions } from '../types.ts'
import { DOCUMENT_ORIGIN, isEmptyPage, toPageUrl, toSchemeUrl } from './addresses.ts'
import { answerWithFile, fileBelow, notFound, type Answer } from './files.ts'
import { signInAtProxy } from './proxySignIn.ts'

export type RequestOptions = Pick<
  ShellOptions,
  'documentFolder' | 'developmentServer' | 'proxy' | 'requests' | 'schemes' | 'log'
>

/** What the schemes serve is for every page that can name it. */
const openPreflight: Answer = {
  status: 204,
  headers: {
    'Access-Control-Allow-Origin': '*',
    'Access-Control-Allow-Methods': '*',
    'Access-Control-Allow-Headers': '*',
  },
  body: Buffer.alloc(0),
}

type Paused = Protocol.Fetch.RequestPausedEvent
type Request = Protocol.Network.Request
type Headers = Record<string, string>

/** In the colours of the window's theme, so that the document appears on its own ground. */
const emptyPage: Answer = {
  status: 200,
  headers: { 'Content-Type': 'text/html; charset=utf-8' },
  body: Buffer.from(`<!doctype html><html data-theme="dark"><title>Zembrix</title><link rel="icon" href="data:,">
    <style>:root { background: #1b2126 } [data-theme=light] { background: #e8ecee }</style>`),
}

/**
 * A history asks for hundreds of pictures at once, faster than the browser takes them. Those beyond wait as names: their bytes
 * would fill the memory of this process.
 */
const FILES_AT_ONCE = 8

interface RequestAnswers {
  /** What the frame asks for sets out at once and arrives no earlier than that. */
  hold(frameId: string, until: Promise<unknown>): void
  /** The frame gets no document but the application's own, whoever asks for another one. */
  keepHome(frameId: string): void
  prepareDocument: Shell['prepareDocument']
}

export function answerRequests(browser: DevToolsSession, options: RequestOptions): RequestAnswers {
  const { requests: policy, log } = options
  const documentOrigin = new URL(options.developmentServer ?? DOCUMENT_ORIGIN).origin
  const held = new Map<string, Promise<unknown>>()
  let prepareDocument = async (html: string) => html
  const windowFrames = new Set<string>()
  const keptHome = new Set<string>()
  const inTurn = takeTurns(FILES_AT_ONCE)
  /** Read while the browser is still starting, and each given once. */
  const firstFiles = new Map<string, Promise<Answer>>()
  if (!options.developmentServer) void readFirstFiles()

  browser.on('Fetch.requestPaused', (paused) => {
    handle(paused).catch((error) => {
      log('error', `Could not answer ${paused.request.url}: ${error}`)
      browser.tell('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Failed' })
    })
  })
  browser.on('Target.attachedToTarget', ({ targetInfo }) => void windowFrames.add(targetInfo.targetId))
  browser.on('Target.detachedFromTarget', ({ targetId = '' }) => void windowFrames.delete(targetId))
  signInAtProxy(browser, options.proxy)
  browser.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }], handleAuthRequests: true })
  browser.tell('Browser.grantPermissions', {
    origin: documentOrigin,
    permissions: policy.permissions as Protocol.Browser.PermissionType[],
  })

  return {
    hold: (frameId, until) =>
      void held.set(
        frameId,
        until.catch(() => {}).finally(() => held.delete(frameId)),
      ),
    keepHome: (frameId) => void keptHome.add(frameId),
    prepareDocument(change) {
      prepareDocument = change
    },
  }

  async function handle(paused: Paused) {
    const { requestId, request, frameId, resourceType, responseStatusCode, responseErrorReason } = paused
    await held.get(frameId)
    if (responseErrorReason !== undefined) return browser.tell('Fetch.continueRequest', { requestId })
    if (responseStatusCode !== undefined) return passResponse(paused, responseStatusCode)
    // Pages ask before they leave. The browser's own don't, such as the one that it shows after a crash, with its links.
    if (resourceType === 'Document' && keptHome.has(frameId) && !isOurDocument(request.url)) {
      return browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    }

    // Players take pieces only from web addresses: from any other they expect the whole film at once.
    if (resourceType === 'Media' && toPageUrl(request.url) !== request.url) {
      return fulfill(requestId, { status: 307, headers: { Location: toPageUrl(request.url) }, body: Buffer.alloc(0) })
    }
    if (isAskedByStranger(paused)) {
      return fulfill(requestId, { status: 403, headers: {}, body: Buffer.alloc(0) })
    }
    const schemeUrl = toSchemeUrl(request.url)
    if (schemeUrl !== undefined) {
      return inTurn(async () => fulfill(requestId, await answerScheme(schemeUrl, request, options.schemes)))
    }
    const answer = await answerOurselves(request)
    if (answer) return fulfill(requestId, answer)
    // The development server knows its own pages; other rules would only confuse it.
    if (options.developmentServer && new URL(request.url).origin === documentOrigin) {
      return browser.tell('Fetch.continueRequest', { requestId })
    }
    if (isPreflight(request)) return fulfill(requestId, answerPreflight(request))
    const headers = policy.requestHeaders?.({ url: request.url, method: request.method, headers: request.headers })
    browser.tell('Fetch.continueRequest', {
      requestId,
      ...(headers && { headers: toEntries(headers) }),
      interceptResponse: policy.responseHeaders !== undefined,
    })
  }

  function isOurDocument(url: string): boolean {
    return isEmptyPage(url) || URL.parse(url)?.origin === documentOrigin
  }

  /** A page of somebody else's that the browser shows could read the user's pictures; their addresses are easy to guess. */
  function isAskedByStranger({ request: { url, headers }, frameId, resourceType }: Paused): boolean {
    if (toSchemeUrl(url) === undefined) return false
    const origin = findHeader(headers, 'origin')
    // Pictures are asked for without one. Strangers show up in frames only, and ours has none.
    if (origin === undefined) return resourceType !== 'Document' && !windowFrames.has(frameId)
    return origin !== documentOrigin && toSchemeUrl(`${origin}/`) === undefined
  }

  async function answerOurselves(request: Request): Promise<Answer | undefined> {
    const url = URL.parse(request.url)
    if (url?.origin !== DOCUMENT_ORIGIN) return undefined
    if (isEmptyPage(request.url)) return prepared(emptyPage)
    const name = url.pathname === '/' ? '/index.html' : url.pathname
    const answer = firstFiles.get(name) ?? documentFile(name)
    firstFiles.delete(name)
    return url.pathname === '/' ? prepared(await answer) : answer
  }

  async function documentFile(name: string): Promise<Answer> {
    const file = fileBelow(options.documentFolder, name)
    return file === undefined ? notFound() : answerWithFile(file, {})
  }

  /** The document, and what it names. */
  async function readFirstFiles() {
    const document = documentFile('/index.html')
    firstFiles.set('/index.html', document)
    const html = Buffer.from((await document).body).toString()
    for (const [, name] of html.matchAll(/(?:src|href)="\.(\/[^"]+)"/g)) firstFiles.set(name, documentFile(name))
  }

  async function prepared(page: Answer): Promise<Answer> {
    return { ...page, body: Buffer.from(await prepareDocument(Buffer.from(page.body).toString())) }
  }

  function passResponse({ requestId, request, responseHeaders = [] }: Paused, responseCode: number) {
    const headers: Record<string, string[]> = {}
    for (const { name, value } of responseHeaders) (headers[name] ??= []).push(value)
    const changed = policy.responseHeaders?.({ url: request.url, headers }) ?? headers
    browser.tell('Fetch.continueResponse', {
      requestId,
      responseCode,
      responseHeaders: Object.entries(changed).flatMap(([name, values]) => values.map((value) => ({ name, value }))),
    })
  }

  /** Settles when the browser has it, or wants it no longer. */
  async function fulfill(requestId: string, { status, headers, body }: Answer) {
    const answer = {
      requestId,
      responseCode: status,
      responseHeaders: toEntries(headers),
      body: Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64'),
    }
    await browser.send('Fetch.fulfillRequest', answer).catch(() => {})
  }

  /** A question whether the real request may be sent. The services here don't know it, so it never reaches them. */
  function answerPreflight(request: Request): Answer {
    const allowed = policy.responseHeaders?.({ url: request.url, headers: {} }) ?? {}
    const headers = Object.entries(allowed).map(([name, values]) => [name, values.join(', ')])
    return { status: 204, headers: Object.fromEntries(headers), body: Buffer.alloc(0) }
  }
}

async function answerScheme(url: string, request: Request, schemes: RequestOptions['schemes']): Promise<Answer> {
  if (isPreflight(request)) return openPreflight
  const { method, headers } = request
  const name = url.slice(0, url.indexOf(':'))
  if (!Object.hasOwn(schemes, name)) return notFound()
  const response: SchemeResponse = await schemes[name]({ url, method, headers })
  if (response.body instanceof Uint8Array) return { ...response, body: response.body }
  return answerWithFile(response.body.file, response.headers, findHeader(headers, 'range'))
}

function isPreflight({ method, headers }: Request): boolean {
  return method === 'OPTIONS' && findHeader(headers, 'access-control-request-method') !== undefined
}

function findHeader(headers: Headers, name: string): string | undefined {
  return Object.entries(headers).find(([key]) => key.toLowerCase() === name)?.[1]
}

function toEntries(headers: Headers) {
  return Object.entries(headers).map(([name, value]) => ({ name, value }))
}

/** At most so many at a time; whoever waits goes on in the order of asking. */
function takeTurns(atOnce: number): (work: () => Promise<void>) => Promise<void> {
  const waiting: (() => void)[] = []
  let running = 0
  return async (work) => {
    if (running < atOnce) running += 1
    else await new Promise<void>((begin) => waiting.push(begin))
    try {
      await work()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running -= 1
    }
  }
}
