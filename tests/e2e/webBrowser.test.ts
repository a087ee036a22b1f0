/** The browser that models read the web with, against a small web of our own. */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect, onTestFinished, test } from 'vitest'
import type { WebBrowserState } from '../../src/common/types/webBrowser.ts'
import { createWebBrowser } from '../../src/main/adapters/webBrowser/webBrowser.ts'
import { openBrowserPage } from '../../src/shell/browser/browserPage.ts'

/**
 * Runs the real browser adapter against a local server and checks what a model gets to read, how
 * its requests wait for each other, and what happens when a page hangs, leads away or is given up.
 * One `browser` serves nearly all tests and keeps its history and cookies between them. The server
 * answers from `pages`, to which tests add their own entries, some of them functions that answer
 * late or never. The first test also sets the search address that a later one needs, so the order
 * of the tests matters.
 */
const result = (title: string, href: string, more = '') =>
  `<div class="result ${more}"><h2><a class="result__a" href="${href}">${title}</a></h2>
  <a class="result__snippet">About   ${title}</a></div>`

/**
 * The key is the address exactly as the request carries it, with its query and its percent signs.
 * Of the five search results, the first is marked as an advertisement and the third has no title,
 * so a search for two has to give Cats and Knights. The address of Cats is wrapped in a redirect
 * and has to be unpacked.
 */
const pages: Record<string, string | ((response: ServerResponse) => void)> = {
  '/html/?q=knights%20%26%20cats': [
    result('An offer', 'https://shop.example/', 'result--ad'),
    result('Cats', `/l/?uddg=${encodeURIComponent('https://cats.example/a?b=1')}`),
    result('', 'https://empty.example/'),
    result('Knights', 'https://knights.example/'),
    result('More', 'https://more.example/'),
  ].join(''),
  '/news': `<title>News</title><p>Headline one</p><a href="#x"></a><a href="mailto:a@b">Mail</a>
    <a href="/story">A  story</a><a href="javascript:alert(1)">Script</a><a href="/asks">Asks</a>
    <button id="more" onclick="location.href='/story'">More</button>`,
  '/story': '<title>Story</title>Once upon a time',
  '/asks': '<title>Asks</title><script>alert("Hello"); document.write(confirm("Sure?") ? "yes" : "no")</script>',
  '/floods': `<title>Flood</title>Water<a href="/${'a'.repeat(3000)}">Far</a><a href="/story">Near</a><script>
    document.title = 'T'.repeat(5e6)
    history.replaceState(0, '', '?' + 'q'.repeat(5000))
    String.prototype.slice = () => 'S'.repeat(5e6)
    Array.prototype.slice = Array.prototype.filter = () => Array(1e6).fill({ text: 'A', href: 'B' })
  </script>`,
  '/hangs': '<button onclick="for (;;);">Hang</button>',
  '/file': (response) => {
    response.writeHead(200, { 'Content-Type': 'application/zip', 'Content-Disposition': 'attachment' }).end('zip')
  },
}
const site = createServer((request, response) => {
  const page = pages[request.url ?? '']
  // A function answers by itself, or not at all. A string is sent as HTML, and an address without
  // an entry gets 404.
  if (typeof page === 'function') return page(response)
  response
    .writeHead(page === undefined ? 404 : 200, { 'Content-Type': 'text/html; charset=utf-8' })
    .end(page ?? 'Nothing here')
})
// Awaited here at the top, because `address` needs the port, and tests use it in the pages they
// make.
await once(site.listen(0, '127.0.0.1'), 'listening')
const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`

const states: WebBrowserState[] = []
let service = ''
const browser = createWebBrowser({
  profileFolder: () => undefined,
  // Asked anew for a search, so the first test can see the error for an empty address and then set
  // one.
  searchAddress: () => service,
  onStateChanged: (state) => void states.push(state),
  // Gives back the name and the bytes as text, so a test can recognise in the result what was
  // handed over.
  readDocumentText: async (file, name) => `${name}: ${file}`,
  log: { info() {}, warn() {}, error() {} },
})

afterAll(async () => {
  await browser.destroy()
  // Some requests are never answered on purpose, and `close` would wait for them.
  site.closeAllConnections()
  site.close()
})

test('a search gives results without advertisements, with their real addresses', async () => {
  await expect(browser.search('x')).rejects.toThrow('No search service is set')
  service = `${address}/`
  await expect(browser.search('  ')).rejects.toThrow('No search query provided')
  expect(await browser.search(' knights & cats ', 2)).toEqual({
    query: 'knights & cats',
    results: [
      { title: 'Cats', url: 'https://cats.example/a?b=1', snippet: 'About Cats' },
      { title: 'Knights', url: 'https://knights.example/', snippet: 'About Knights' },
    ],
  })
  await expect(browser.search('nothing there')).rejects.toThrow('The search service refused: 404 Not Found')
})

test('pages are read one after another, and their links can be followed', async () => {
  // Both are asked for at once but must not disturb each other. They run in this order, so the
  // history afterwards is News, then Story, and `back` leads to News.
  const [news, story] = await Promise.all([browser.navigate(`${address}/news`), browser.navigate(`${address}/story`)])
  // The page has five links. The one without text, the mail address and the script are left out,
  // and the numbers run over what is left: "Asks" is 1, and that number is what a click has to
  // name.
  expect(news).toEqual({
    title: 'News',
    url: `${address}/news`,
    text: expect.stringContaining('Headline one'),
    links: [
      { index: 0, text: 'A story', href: `${address}/story` },
      { index: 1, text: 'Asks', href: `${address}/asks` },
    ],
  })
  expect(story.text).toBe('Once upon a time')
  expect((await browser.interact({ action: 'back' })).title).toBe('News')
  expect((await browser.interact({ action: 'click', linkIndex: 0 })).title).toBe('Story')
  expect((await browser.interact({ action: 'back' })).title).toBe('News')
  expect((await browser.interact({ action: 'click', selector: '#more' })).title).toBe('Story')
  await expect(browser.interact({ action: 'click', linkIndex: 7 })).rejects.toThrow('No link at index 7')
  await expect(browser.interact({ action: 'click', selector: '"]' })).rejects.toThrow()
  // The two clicks that failed have changed nothing: the page is still the one that the button led
  // to.
  expect(browser.getState()).toEqual({ isOpen: true, isVisible: false, currentUrl: `${address}/story`, title: 'Story' })
  expect(
    Buffer.from(await browser.screenshot(), 'base64')
      .subarray(1, 4)
      .toString(),
  ).toBe('PNG')
})

test('two who look things up at once each find the page where they left it', async () => {
  const [one, other] = ['one', 'other']
  // The link appears after 300 ms, so when the reader's page is brought back later, the click has
  // to wait for it.
  pages['/bank'] = `<title>Bank</title><script>
    setTimeout(() => document.body.innerHTML = '<a href="/account">Account</a>', 300)
  </script>`
  pages['/account'] = '<title>Account</title>Money'
  await browser.navigate(`${address}/bank`, undefined, one)
  await browser.navigate(`${address}/story`, undefined, other)
  await browser.navigate(`${address}/news`, undefined, other)
  const click = { action: 'click', linkIndex: 0 } as const
  const back = { action: 'back' } as const
  const titles = []
  // Traced: `one` left off at Bank although `other` has opened two pages since, so its click leads
  // to Account. `other` goes back from News to Story. `one` goes back to Bank and, with nothing of
  // its own before that, stays there and doesn't land on a page of the other reader. Its link
  // still works after that.
  for (const [interaction, reader] of [
    [click, one],
    [back, other],
    [back, one],
    [back, one],
    [click, one],
  ] as const) {
    titles.push((await browser.interact(interaction, undefined, reader)).title)
  }
  expect(titles).toEqual(['Account', 'Story', 'Bank', 'Bank', 'Account'])
})

/** Each of its lines is known by its number. */
const long = (lines: number) => Array.from({ length: lines }, (_, line) => `Line ${line}`)

test.each(['a page', 'a PDF document'])('%s with a long text is read on by scrolling', async (kind) => {
  const lines = long(2500)
  pages['/long'] = (response) => {
    const type = kind === 'a page' ? 'text/html' : 'application/pdf'
    response.writeHead(200, { 'Content-Type': type }).end(lines.join(kind === 'a page' ? '<br>' : '\n'))
  }
  const [one, other] = ['one', 'other']
  const parts = [(await browser.navigate(`${address}/long`, undefined, one)).text]
  while (parts.at(-1)!.endsWith('…')) {
    // The other reader takes the browser elsewhere between any two parts, so the place in the text
    // has to be remembered for each reader.
    await browser.navigate(`${address}/story`, undefined, other)
    parts.push((await browser.interact({ action: 'scroll' }, undefined, one)).text)
  }
  // The lines have 21,390 characters and 2,499 breaks between them, 23,889 in all. Two parts of
  // 8000, each with its closing mark, leave a shorter third.
  expect(parts.map(({ length }) => length)).toEqual([8000, 8000, expect.any(Number)])
  // Joined without the marks, the parts have to give the text with nothing lost or doubled. `long:
  // ` is what `readDocumentText` puts before a PDF document.
  expect(parts.join('').replaceAll('…', '')).toMatch(new RegExp(`^(long: )?${lines.join('\n')}$`))
  // At the end there is nothing to read on to, so the last part is given again.
  expect((await browser.interact({ action: 'scroll' }, undefined, one)).text).toBe(parts.at(-1))
})

test.each([
  ['a long page', 'location.href = "/chosen"'],
  ['a short page', 'location.href = "/chosen?short"'],
  ['a short view of the same page', 'document.body.textContent = "It begins"; history.pushState(0, "", "/chosen")'],
])('%s to which the user led on from a long one is read from its beginning', async (_where, leadOn) => {
  // The page moves on after a second, when its first part has long been read. The reader's place
  // in the old text must not be carried over to the new one, or `scroll` would begin in the
  // middle. In the third case no new document is loaded: only text and address change.
  pages['/list'] = `${long(2500).join(' ')}<script>setTimeout(() => { ${leadOn} }, 1000)</script>`
  pages['/chosen'] = `It begins ${long(2500).join(' ')}`
  pages['/chosen?short'] = 'It begins'
  await browser.navigate(`${address}/list`, undefined, 'one')
  await expect.poll(() => browser.getState().currentUrl).toContain('/chosen')
  expect((await browser.interact({ action: 'scroll' }, undefined, 'one')).text).toMatch(/^It begins/)
})

test('a section of a long page is read from its beginning, and so is an element that was scrolled to', async () => {
  const [early, late, last] = ['early', 'late', 'last'].map((id) => `<h2 id="${id}">The ${id} one</h2>`)
  const text = long(1000).join(' ')
  pages['/sections'] = [early, text, late, text, last, text].join('')
  pages['/short'] = `Words ${late}`
  const read = async (path: string) => (await browser.navigate(address + path)).text
  expect(await read('/sections#late')).toMatch(/^The late one\nLine 0 /)
  const scroll = async (selector: string) => (await browser.interact({ action: 'scroll', selector })).text
  expect(await scroll('#last')).toMatch(/^The last one\nLine 0 /)
  expect(await scroll('#early')).not.toMatch(/^The/)
  expect(await read('/sections')).toMatch(/^The early one\n/)
  // The whole page fits into one part, so it is given completely and the section changes nothing.
  expect(await read('/short#late')).toBe('Words\nThe late one')
})

test('raised numbers and formulas keep their meaning, and the page stays as it is', async () => {
  // The backslash is doubled for this file, and the page gets one. A raised number gets a `^`, the
  // footnote in brackets stays as it is, and an image counts just when it is a formula: the cat is
  // left out.
  pages['/science'] =
    'In 10<sup>−6</sup> m<sup>2</sup><sup>[3]</sup>, <img class="math" alt="\\pi r"><img alt="A cat">.'
  const { text } = await browser.navigate(`${address}/science`)
  expect(text).toBe('In 10^−6 m^2[3], \\pi r.')
  // Reading the same page a second time gives the same text, so the signs weren't written into the
  // page itself.
  expect((await browser.interact({ action: 'scroll' })).text).toBe(text)
})

test('a page can neither ask the user, nor load files, nor hold up who comes next', async () => {
  // The script's `confirm` is answered with no, and neither that nor the `alert` before it stops
  // the page from loading.
  expect((await browser.navigate(`${address}/asks`)).text).toBe('no')
  await expect(browser.navigate(`${address}/file`)).rejects.toThrow('it is a file to download, not a page')
  await expect(browser.navigate('file:///etc/passwd')).rejects.toThrow()
  await browser.navigate(`${address}/hangs`)
  const stuck = browser.interact({ action: 'click', selector: 'button' })
  // Asked for while the click still hangs, so it stands in line behind it. It has to get a page
  // that works once the click has been given up.
  const next = browser.navigate(`${address}/story`)
  await expect(stuck).rejects.toThrow("The page didn't react within 10 seconds")
  expect((await next).title).toBe('Story')
})

test('a page whose script never ends is left behind when the next one of its site is opened', async () => {
  const hasBegun = Promise.withResolvers<void>()
  const isRead = Promise.withResolvers<void>()
  // Held back until `navigate` has returned. The page would otherwise be busy before it could be
  // read at all.
  pages['/read'] = (response) => void isRead.promise.then(() => response.end())
  // The callback runs when the answer has been handed over, which is the moment the page goes into
  // its endless loop.
  pages['/begins'] = (response) => response.end('', hasBegun.resolve)
  // Its script asks without going on meanwhile: from then on the page never answers.
  pages['/ends-never'] = `<title>Busy</title>Words<script>fetch("/read").then(() => {
    const begins = new XMLHttpRequest()
    begins.open('GET', '/begins', false)
    begins.send()
    for (;;);
  })</script>`
  expect((await browser.navigate(`${address}/ends-never`)).title).toBe('Busy')
  isRead.resolve()
  await hasBegun.promise
  const askedAt = performance.now()
  expect((await browser.navigate(`${address}/story`)).title).toBe('Story')
  // Ten seconds is what a hanging page is given in the test above. Staying below shows that this
  // wait isn't sat out before the next page opens.
  expect(performance.now() - askedAt).toBeLessThan(10_000)
})

test('no page makes its answer long, whatever it does to the language', async () => {
  const { title, url, text, links } = await browser.navigate(`${address}/floods`)
  // The page gives itself a title of five million letters and replaces `slice` and `filter`, so
  // shortening with the page's own functions would fail. The limits still have to hold: 300
  // characters for the title and 2000 for the address.
  expect([title, url.length, text]).toEqual(['T'.repeat(300), 2000, expect.stringMatching(/^Water/)])
  // The link with an address of 3000 letters is left out, and the one after it gets the number 0.
  expect(links).toEqual([{ index: 0, text: 'Near', href: `${address}/story` }])
  expect(browser.getState().title.length).toBeLessThan(5000)
})

test('a load that nobody waits for any more ends at once, and so does one that still stands in line', async () => {
  pages['/never'] = () => {}
  const stop = new AbortController()
  // The first is loading, the second still waits its turn. Both have to fail with the very error
  // given to `abort`.
  const stopped = [browser.navigate(`${address}/never`, stop.signal), browser.search('x', 1, stop.signal)]
  const next = browser.navigate(`${address}/story`)
  stop.abort(new Error('Stopped'))
  await Promise.all(stopped.map((load) => expect(load).rejects.toThrow('Stopped')))
  expect((await next).title).toBe('Story')
})

test.each(['by its address', 'by a form'])('a page asked for %s that is given up costs nobody a login', async (how) => {
  const isAsked = Promise.withResolvers<void>()
  // Counts how often the server was asked. A form sent a second time could order something twice,
  // so giving up must not repeat the request.
  let asked = 0
  pages['/never'] = () => {
    asked += 1
    isAsked.resolve()
  }
  pages['/login'] = '<script>document.cookie = "user=me"</script><form action="/never" method="post"><button>Go'
  // The cookie has no end date, so it lasts as long as the browser's session. Had the browser been
  // replaced to get rid of the load, the page would say "Nobody".
  pages['/account'] = '<script>document.write(document.cookie || "Nobody")</script>'
  await browser.navigate(`${address}/login`)
  const stop = new AbortController()
  const stopped =
    how === 'by a form'
      ? browser.interact({ action: 'click', selector: 'button' }, stop.signal)
      : browser.navigate(`${address}/never`, stop.signal)
  // Giving up before the request is out would test nothing but the line of waiting loads.
  await isAsked.promise
  stop.abort(new Error('Stopped'))
  await expect(stopped).rejects.toThrow('Stopped')
  expect((await browser.navigate(`${address}/account`)).text).toBe('user=me')
  expect(asked).toBe(1)
})

test('a page that waits for its successor isn’t taken for one that hangs', async () => {
  pages['/booking'] = '<form action="/booked" method="post"></form>'
  // Answers after a second, which is longer than the 200 given below to `settle` and `read`. The
  // page can't answer in between, and that silence must not count as hanging.
  pages['/booked'] = (response) => void setTimeout(() => response.end('Booked'), 1000)
  const page = await openBrowserPage({ size: { width: 800, height: 600 } })
  // Closes the page also when an expectation fails. This one doesn't belong to `browser`, so
  // `afterAll` wouldn't end it.
  onTestFinished(page.close)
  await page.navigate(`${address}/booking`)
  await page.evaluate('document.forms[0].submit()')
  await page.settle(200)
  expect(await page.read('document.body.innerText', 200)).toBe('Booked')
})

test('a page that writes its text late is read when it has some, and a PDF document as its text', async () => {
  // The text comes 700 ms after the script runs, when the document itself has loaded long ago and
  // is still empty.
  pages['/late'] = '<p id="p"></p><script>setTimeout(() => (p.textContent = "Late words"), 700)</script>'
  expect((await browser.navigate(`${address}/late`)).text).toBe('Late words')
  // The key has `%20` because the server sees the address in that form, while the reader is to get
  // the name with a real blank.
  pages['/a%20b.pdf'] = (response) => {
    response.writeHead(200, { 'Content-Type': 'application/pdf' }).end('%PDF-1.7')
  }
  expect((await browser.navigate(`${address}/a%20b.pdf`)).text).toBe('a b.pdf: %PDF-1.7')
})

test.each([
  ['before it has loaded', '<script>location.replace("/story")</script><img src="/never">'],
  ['by itself', '<meta http-equiv="refresh" content="0;url=/story">'],
  [
    'by a form',
    '<form id="f" action="/story" method="post"></form><script>onload = () => setTimeout(() => f.submit())</script>',
  ],
  ['by a script', '<script>onload = () => setTimeout(() => (location.href = "/story"))</script>'],
])('a page that leads on %s is read where it leads', async (_how, page) => {
  // The page has text of its own, so one that is read too early would pass for a proper answer.
  pages['/leads-on'] = `You are being redirected ${page}`
  const titles: string[] = []
  // Five times, because it depends on timing whether the old page or the new one is met.
  for (let count = 0; count < 5; count += 1) titles.push((await browser.navigate(`${address}/leads-on`)).title)
  expect(titles).toEqual(Array(5).fill('Story'))
})

test('a page that leads away while the next one is asked for keeps nobody from that one', async () => {
  const isAsked = Promise.withResolvers<void>()
  pages['/leads-away'] = 'Words<script>fetch("/asked").then(() => (location.href = "/story"))</script>'
  pages['/asked'] = (response) => void isAsked.promise.then(() => response.end())
  // The first request gets no answer. It makes the old page go to `/story` instead, which cuts off
  // the load of `/slow`. The entry has replaced itself by then, so "Slow words" comes just when
  // the browser asks for the page a second time.
  pages['/slow'] = () => {
    pages['/slow'] = 'Slow words'
    isAsked.resolve()
  }
  await browser.navigate(`${address}/leads-away`)
  expect((await browser.navigate(`${address}/slow`)).text).toBe('Slow words')
})

test('a page that opens a window goes on without it', async () => {
  pages['/opens'] = `<button onclick="window.open('/news'); location.href = '/story'">Open</button>`
  await browser.navigate(`${address}/opens`)
  // The script opens `/news` in a window and then leads its own page to `/story`. The reader has
  // to stay with its own page.
  expect((await browser.interact({ action: 'click', selector: 'button' })).title).toBe('Story')
})

test('closing ends a load in progress, and the next question opens it again', async () => {
  const asked = Promise.withResolvers<void>()
  pages['/slow'] = () => asked.resolve()
  const slow = browser.navigate(`${address}/slow`)
  // `close` makes this load fail before the expectation below looks at it. Without a handler by
  // then, the test run would report an unhandled rejection.
  slow.catch(() => {})
  await asked.promise
  expect(await browser.close()).toEqual({ isOpen: false, isVisible: false, currentUrl: '', title: '' })
  await expect(slow).rejects.toThrow()
  expect(states.at(-1)).toMatchObject({ isOpen: false })
  expect((await browser.navigate(`${address}/story`)).title).toBe('Story')
})

test('a browser that hangs is ended with its page, and the next question opens another', async () => {
  await browser.navigate(`${address}/story`)
  // Finds the child of this process whose command line holds that text. There has to be exactly
  // one: `Number` copes with the line break after a single number, but two lines would give `NaN`.
  const own = execFileSync('pgrep', ['--parent', String(process.pid), '--full', 'zembrix-page-'], { encoding: 'utf8' })
  // The process is frozen but still there, so it can't react to a request to close. `close` has to
  // return all the same.
  process.kill(Number(own), 'SIGSTOP')
  await browser.close()
  expect(await browser.navigate(`${address}/news`)).toMatchObject({ title: 'News' })
})
