/*
 * Checks the preview of workspace pages from the pure text functions up to a real browser. One
 * temporary folder, one server and one preview are set up before the tests and shared by them, so
 * files written by one test are still there for the next. Raw HTTP requests go straight to that
 * server, while browser actions go through the preview, which starts a server of its own when a
 * workspace page is opened. Tests that need another log, limit or page factory create a separate
 * preview and close what it opened.
 */
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { commonFolder } from '../../../../tests/fakes/tree.ts'
import { openBrowserPage, type BrowserPage } from '../../../shell/browser/browserPage.ts'
import { createPreview, type Preview } from './preview.ts'
import { pathOnPreviewServer, startPreviewServer, type PreviewServer } from './previewServer.ts'
import { formatProbeReport, injectProbe, probeReportSchema } from './probe.ts'
import { PROBE_PATH } from './probeScript.ts'
import { writeScaffold } from './scaffold.ts'

const TAG = `<script src="${PROBE_PATH}"></script>`
const log = { info() {}, warn() {}, error() {} }
const folder = commonFolder()
let preview: Preview
let server: PreviewServer

beforeAll(async () => {
  // Limits left out keep their defaults, here `idle`. The 2000 for `script` comes back in an error
  // text below as "2 seconds".
  preview = createPreview({ log, limits: { load: 2000, script: 2000, alive: 1000 } })
  server = await startPreviewServer(folder, log.warn)
})
afterAll(async () => {
  server.close()
  await preview.closeServer()
  await preview.closeBrowser()
})
const put = (name: string, content: string) => writeFileSync(join(folder, name), content)

/** As it is: `fetch` would tidy the path. */
const ask = (path: string, method = 'GET', headers = {}, address = server.baseUrl) =>
  new Promise<{ status?: number; body: string; headers: NodeJS.Dict<string | string[]> }>((resolve, reject) => {
    const { host, port } = new URL(address)
    request({ host: '127.0.0.1', port, path, method, headers: { host, ...headers } }, (response) => {
      let body = ''
      response.setEncoding('utf8').on('data', (part) => (body += part))
      response.on('end', () => resolve({ status: response.statusCode, body, headers: response.headers }))
    })
      .on('error', reject)
      .end()
  })

describe('the server', () => {
  test('gives pages the probe, everything else as it is, and nothing from elsewhere', async () => {
    // The "é" is one character but two bytes, so a Content-Length counted in characters would come
    // out too small.
    const page = '<!doctype html><html><head lang="é"></head><body></body></html>'
    put('index.html', page)
    put('LOGO.SVG', '<svg/>')
    // The folder's own file under the probe's path must not win: the server answers that path
    // before it looks at the folder.
    put(PROBE_PATH.slice(1), 'mine')
    symlinkSync('/etc/passwd', join(folder, 'link.txt'))
    mkdirSync(join(folder, 'empty'), { recursive: true })
    // Both spellings of `..` resolve outside the root and are refused before any file is looked
    // up. The link has a path inside, and is refused once its real path is known. A folder without
    // index.html counts as not found, and a lone `%` makes the decoding throw, which ends as a
    // 500.
    const answers: [string, number, string?][] = [
      ['/', 200, page.replace('<head lang="é">', `<head lang="é">\n${TAG}`)],
      ['/LOGO.SVG?v=1', 200, '<svg/>'],
      ['/favicon.ico', 204, ''],
      ['/empty', 404, 'Not Found'],
      ['/../secret', 403, 'Forbidden'],
      ['/%2e%2e/secret', 403, 'Forbidden'],
      ['/link.txt', 403, 'Forbidden'],
      ['/%', 500, 'Internal Server Error'],
    ]
    const given = await Promise.all(answers.map(async ([path]) => ask(path)))
    expect(given.map(({ status, body }, at) => [answers[at][0], status, body])).toEqual(answers)
    expect((await ask(PROBE_PATH)).body).toContain('__zmbxProbe')
    const head = await ask('/', 'HEAD')
    expect([head.body, head.headers['content-length'], head.headers['cache-control']]).toEqual([
      '',
      String(Buffer.byteLength(given[0].body)),
      'no-store',
    ])
    expect((await ask('/', 'POST')).status).toBe(405)
  })

  // The port is cut off before names are compared. The last one has the right form but not the
  // random digits of this server, so the form alone isn't enough.
  test.each(['games.example', '127.0.0.1', 'localhost', 'preview-00000000000000000000000000000000.localhost'])(
    'answers nobody who does not know its name: %s',
    async (host) => expect((await ask('/', 'GET', { host })).status).toBe(403),
  )

  // An address of any preview server, whatever its digits and port, is cut down to its path, so
  // one remembered from an earlier server still works. Whatever keeps a scheme after that lies
  // elsewhere and gives undefined.
  test.each([
    ['index.html', './index.html'],
    ['/sub/a b.html', './sub/a b.html'],
    [`http://preview-${'0a'.repeat(16)}.localhost:81/game/?v=1`, './game/?v=1'],
    ['https://a.test/', undefined],
    ['http://localhost:3000/', undefined],
    ['data:text/html,x', undefined],
  ])('finds what an agent means by %s', (url, path) => expect(pathOnPreviewServer(url)).toBe(path))
})

test('a folder is served once one of its pages is opened, and no longer when another session opens one', async () => {
  put('index.html', '<title>Mine</title>')
  const served: string[] = []
  const other = createPreview({ log: { ...log, info: (line: string) => void served.push(line) } })
  // A data address has no path on the preview server, so nothing is served for it.
  await other.runBrowserAction('a', folder, { action: 'open', url: 'data:text/html,x' })
  expect(served).toEqual([])
  const { text } = await other.runBrowserAction('a', folder, { action: 'open', url: 'index.html' })
  const [address = ''] = /http:\S+/.exec(text) ?? []
  expect(text).toContain('title: Mine')
  expect((await ask('/', 'GET', {}, address)).status).toBe(200)
  // Session b passes the address of a's server. Only its path is kept and put under the new
  // server's name, so the page opens although the old address is gone.
  const again = await other.runBrowserAction('b', folder, { action: 'open', url: address })
  expect(again.text).toContain('title: Mine')
  expect(again.text).not.toContain(address)
  await expect(ask('/', 'GET', {}, address)).rejects.toThrow()
  await other.closeServer()
})

// `<header>` must not pass for `<head>`; without a head the tag follows `<html>`, and without
// either it stands at the very front. Injecting a second time changes nothing.
test.each([
  ['<html><title>x</title><header></header></html>', `<html>\n${TAG}<title>x</title><header></header></html>`],
  ['<!doctype html><HEAD class="a">', `<!doctype html><HEAD class="a">\n${TAG}`],
  ['plain', `${TAG}\nplain`],
])('the probe comes first in a page: %s', (page, injected) => {
  expect([injectProbe(page), injectProbe(injected)]).toEqual([injected, injected])
})

describe('a report', () => {
  const healthy = {
    installed: true,
    frames: 31,
    seconds: 0.5,
    canvas: { count: 1, width: 1280, height: 800, ink: 0.12 },
    listeners: ['keydown', 'pointerdown', 'resize'],
    keys: [{ key: 'ArrowLeft', delta: 0.031 }, { key: ' ' }],
    game: { state: 'playing', score: 42 },
  }
  // The spread replaces whole top-level fields, so a case that changes only `ink` has to repeat
  // the rest of the canvas.
  const told = (changes: object) => formatProbeReport(probeReportSchema.parse({ ...healthy, ...changes }))

  test('says what was seen', () => {
    // 31 frames in 0.5 seconds make 62 a second, and a delta of 0.031 becomes 3.1%. The second key
    // has no delta, so its pixels couldn't be compared.
    expect(told({})).toBe(`Errors: none
Animation: 31 frames in 0.5s (~62 fps)
Canvas: 1280x800, 12.0% of pixels drawn on
Input listeners: keydown, pointerdown
Pressed ArrowLeft: 3.1% of pixels changed
Pressed Space: could not compare pixels
Game hook: state=playing score=42
Verdict: running, drawing and listening for input.`)
  })

  // The first rows have two troubles each and fix the order: errors before animation, animation
  // before a blank canvas, a blank canvas before missing listeners. An unknown `ink` (null) is not
  // taken for a blank canvas.
  test.each([
    [{ errorCount: 1, errors: ['ReferenceError: x'], frames: 0 }, 'the page is throwing.'],
    [{ frames: 0, canvas: { ...healthy.canvas, ink: 0 } }, 'nothing is animating.'],
    [{ canvas: { ...healthy.canvas, ink: 0 }, listeners: [] }, 'the canvas is effectively blank.'],
    [{ listeners: ['resize', 'pointerdown'] }, 'nothing listens for the keyboard.'],
    [{ canvas: { ...healthy.canvas, ink: null } }, 'running'],
    [{ canvas: null, game: null }, 'running'],
  ])('ends with the one thing to mend: %j', (changes, verdict) => {
    expect(told(changes).split('\n').at(-1)).toContain(`Verdict: ${verdict}`)
  })
})

describe('the browser', () => {
  const act = (action: string, more: object = {}, signal?: AbortSignal) => {
    const input = { action, ...more }
    return preview.runBrowserAction('s', folder, input, signal).then(({ text }) => text)
  }
  const open = async (page: string) => {
    put('page.html', page)
    return act('open', { url: 'page.html' })
  }

  test('plays the starting game as a person would see it', async () => {
    writeScaffold(join(folder, 'game'))
    expect(await act('open', { url: 'game/' })).toMatch(/^Opened http:\S+\/game\/ \(title: New game\)\.$/)
    const report = await act('probe')
    expect(report).toMatch(/^Errors: none\nAnimation: [2-9]\d frames.*\nCanvas: 1280x800, 0\.\d% of pixels drawn on/)
    expect(report).toMatch(
      /Pressed ArrowLeft: 0\.[1-9]% .*\n.*\nGame hook: state=playing score=\d+ entities=0\nVerdict: run/,
    )
    const { screenshotPath = '' } = await preview.runBrowserAction('s', folder, { action: 'screenshot' })
    expect(readdirSync(join(folder, 'generated'))).toEqual([screenshotPath.replace('generated/', '')])
  })

  test('tells of errors from the first frame on', async () => {
    expect(await open('<script>console.log("hi", { a: 1 }); move(-1)</script>')).toContain('. 1 console error already')
    expect(await act('console')).toContain('[error] ReferenceError: move is not defined')
    expect(await act('probe')).toContain('Verdict: the page is throwing.')
    expect(await act('open', { url: 'none.html' })).toMatch(
      /^Failed to open \S+\/none.html: HTTP 404 Not Found. The server said: Not Found$/,
    )
  })

  test('runs a script once, as an expression or as statements, and passes its error on', async () => {
    await open('<title>Page</title>')
    // The trailing comment works because the wrapper puts a line break before its closing bracket.
    // The two with `const` don't compile as an expression and run as statements; the circular
    // object can't become JSON and falls back to String().
    const scripts = [
      '1 + 1 // two',
      'document.title',
      'const a = 2; return a * 3',
      'const a = {}; a.a = a; return a',
      'undefined',
    ]
    const values = []
    for (const script of scripts) values.push(await act('eval', { script }))
    expect(values).toEqual(['2', 'Page', '6', '[object Object]', 'undefined'])
    // This compiles, then throws a SyntaxError while running. If that were mistaken for a failed
    // compilation, the script would run again as statements and `runs` would be 2.
    const failing = 'JSON.parse("{" + (window.runs = (window.runs || 0) + 1))'
    await expect(act('eval', { script: failing })).rejects.toThrow(/The script threw: SyntaxError/)
    expect(await act('eval', { script: 'window.runs' })).toBe('1')
  })

  test('never waits for a page or a script without an end', async () => {
    await open('<title>Still here</title>')
    // Only the script waits here: the page still answers a second, trivial evaluation, so it stays
    // open with its title. The endless loop below blocks that answer too, and so costs the page.
    await expect(act('eval', { script: 'new Promise(() => {})' })).rejects.toThrow("didn't end within 2 seconds")
    expect(await act('eval', { script: 'document.title' })).toBe('Still here')
    await expect(act('eval', { script: 'while (true) {}' })).rejects.toThrow('one of its scripts never ends')
    // Nobody takes the empty page that is left for the agent's own.
    await expect(act('screenshot')).rejects.toThrow('No page is open')
    await expect(open('<script>while (true) {}</script>')).rejects.toThrow('one of its scripts never ends')
    expect(await open('<script>alert("stop"); document.title = "Went on"</script>')).toContain('Went on')
    // The signal fires long before the script limit of 2 seconds. Stopping closes the session, so
    // the next question gets a fresh page with no messages.
    const stopped = act('eval', { script: 'while (true) {}' }, AbortSignal.timeout(300))
    await expect(stopped).rejects.toThrow()
    expect(await act('console')).toBe('<no console messages>')
  })

  test('after a crash two questions at once get one new page', async () => {
    const pages: BrowserPage[] = []
    const other = createPreview({
      log,
      async openPage(options) {
        const page = await openBrowserPage(options)
        pages.push(page)
        return page
      },
    })
    const look = () => other.runBrowserAction('s', folder, { action: 'console' })
    await look()
    // Closed behind the preview's back, so its session still holds the dead page. Both looks find
    // it closed, but only the first to open a new one does so; the other joins it, which makes two
    // pages in all.
    await pages[0].close()
    await Promise.all([look(), look()])
    await Promise.all(pages.map((page) => page.close()))
    expect(pages.length).toBe(2)
  })

  test('a game rests while nobody looks at it, and goes on where it was', async () => {
    const rests = vi.fn()
    const other = createPreview({
      log,
      limits: { idle: 100 },
      async openPage(options) {
        const page = await openBrowserPage(options)
        const { pause } = page
        // Still pauses the page, and counts it. The preview reads `page.pause` after each action,
        // so it picks up this replacement.
        page.pause = () => rests(pause())
        return page
      },
    })
    const ask = async (script: string) =>
      Number((await other.runBrowserAction('s', folder, { action: 'eval', script })).text)
    // While awake the page ticks about every 20 ms. Asked once a second and paused after 100 ms,
    // it rests for roughly 900 ms, so a gap above 600 can only come from a pause. The counters
    // survive, since the page isn't loaded again.
    const url = `data:text/html,<script>let last = Date.now(), longest = 0, ticks = 0
      setInterval(() => { longest = Math.max(longest, Date.now() - last); last = Date.now(); ticks++ }, 20)</script>`
    await other.runBrowserAction('s', folder, { action: 'open', url })
    // Each question wakes it.
    await expect.poll(() => ask('longest'), { interval: 1000 }).toBeGreaterThan(600)
    const ticks = await ask('ticks')
    await expect.poll(() => ask('ticks')).toBeGreaterThan(ticks)
    // Forgets the earlier rests. From here on nobody asks the page anything, so the next rest must
    // come from the idle timer alone.
    rests.mockClear()
    await expect.poll(() => rests.mock.calls.length).toBeGreaterThan(0)
    await other.closeBrowser()
  })

  // Each has a scheme, so none is taken for a workspace file; they reach the browser unchanged and
  // are refused before it navigates.
  test.each(['file:///etc/passwd', 'view-source:file:///etc/passwd', 'chrome://version'])(
    'opens no files of the computer: %s',
    (url) => expect(act('open', { url })).rejects.toThrow('Only web addresses and files of the workspace'),
  )
})
