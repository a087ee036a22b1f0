/** The desktop shell with a document of the test's own, which runs what the test sends it. */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { openBrowserPage } from '../../src/shell/browser/browserPage.ts'
import {
  startShell,
  WindowClosedError,
  type Shell,
  type ShellOptions,
  type ShellWindow,
} from '../../src/shell/index.ts'
import { ask, connectX11 } from '../../src/shell/x11/display.ts'
import { hasXServer, startXServer } from '../fakes/xServer.ts'
import { connectToBrowser } from './app.ts'

const folder = mkdtempSync(join(tmpdir(), 'zembrix-shell-'))
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

/** Tells its parent what it can reach. */
const NOSY_PAGE = `<script>parent.postMessage(
  typeof hostApi + Object.getOwnPropertyNames(window).filter(name => name.startsWith('zembrix')), '*'
)</script>`

writeFileSync(
  join(folder, 'index.html'),
  `<!doctype html><title>Test</title><body><script type="module">
  const answer = value => hostApi.openUrl(value)
  const run = code => new (async () => {}).constructor(code)()
  hostApi.onShowToast(async code => answer(await run(code).catch(error => error.message)))
  answer('ready')
</script>`,
)

let shell: Shell
let window: ShellWindow
/** What the page sent last and nobody has taken yet. */
let answers: PromiseWithResolvers<unknown>

const options: ShellOptions = {
  profileFolder: join(folder, 'profile'),
  documentFolder: folder,
  bridgeScript: readFileSync(join(import.meta.dirname, '..', '..', 'dist', 'bridge.js'), 'utf8'),
  envVars: { debugToolsEnabled: false, productVersion: '1', gitCommit: '', gitTag: '' },
  requests: { permissions: ['loopbackNetwork'] },
  schemes: { 'zmbx-media': async () => ({ status: 200, headers: {}, body: Buffer.from(NOSY_PAGE) }) },
  log: () => {},
}

async function open(frame = false, changes: Partial<ShellOptions> = {}) {
  shell = await startShell({ ...options, ...changes })
  answers = Promise.withResolvers()
  shell.ipc.on('openUrl', (_context, value) => answers.resolve(value))
  window = await shell.createWindow({ title: 'Test', width: 1000, height: 700, frame, bridge: true })
  await window.load(shell.documentUrl)
  expect(await nextAnswer()).toBe('ready')
}

async function nextAnswer(): Promise<unknown> {
  const answer = await answers.promise
  answers = Promise.withResolvers()
  return answer
}

/** Runs the code in the page and gives what it returns. */
function inPage(code: string): Promise<unknown> {
  window.push('show-toast', code)
  return nextAnswer()
}

beforeEach(() => {
  vi.stubEnv('DISPLAY', undefined)
  vi.stubEnv('WAYLAND_DISPLAY', undefined)
  // A browser that is killed leaves its temporary files behind.
  vi.stubEnv('TMPDIR', folder)
})
afterEach(async () => {
  await shell.close()
  vi.unstubAllEnvs()
})

test('what every document asks first is asked before its scripts run, and answered once', async () => {
  let asked = 0
  shell = await startShell(options)
  answers = Promise.withResolvers()
  shell.ipc.on('openUrl', (_context, value) => answers.resolve(value))
  let works = 'nothing'
  shell.ipc.handle('getInitSetting', () => ++asked)
  shell.ipc.handle('getInitialPage', () => works)
  const paths: unknown[] = []
  shell.ipc.handle('existsPath', (_context, path) => paths.push(path))
  window = await shell.createWindow({
    title: 'Test',
    width: 1000,
    height: 700,
    frame: false,
    bridge: true,
    firstQuestions: [['getInitSetting'], ['existsPath', null]],
    openingQuestions: [['getInitialPage']],
  })
  await window.load(shell.documentUrl)
  expect([await nextAnswer(), asked]).toEqual(['ready', 1])
  works = 'a turn'
  const askAll =
    'return [await hostApi.getInitSetting(), await hostApi.getInitSetting(), await hostApi.getInitialPage()]'
  expect(await inPage(askAll)).toEqual([1, 2, 'nothing'])
  // Another question than the one that was answered.
  expect(await inPage(`return [await hostApi.existsPath('a'), await hostApi.existsPath(null)]`)).toEqual([2, 1])
  await window.reload()
  await nextAnswer()
  works = 'another turn'
  expect(await inPage(askAll)).toEqual([3, 4, 'another turn'])
})

test('calls are answered in order, whatever they carry, and failures name their channel', async () => {
  await open()
  shell.ipc.handle('existsPath', (_context, value) => value)
  shell.ipc.handle('getWinSize', () => {
    throw new Error('no size')
  })

  expect(
    await inPage(`
    const order = []
    await Promise.all(Array.from({ length: 5000 }, async (_, n) => order.push(await hostApi.existsPath(n))))
    return order.length === 5000 && order.every((answer, n) => answer === n)`),
  ).toBe(true)
  expect(
    await inPage(`
    const [absent, nothing, text] = [undefined, null, '\\n\\u2028🔑'].map(value => hostApi.existsPath(value))
    return [await absent, await nothing, await text]`),
  ).toEqual([undefined, null, '\n\u2028🔑'])
  // Larger than what the browser takes in one message.
  shell.ipc.handle('getPlatform', () => 'x'.repeat(110_000_000))
  expect(await inPage(`return (await hostApi.getPlatform()).length`)).toBe(110_000_000)
  expect(await inPage(`return (await hostApi.existsPath(new Uint8Array([0, 255]))) instanceof Uint8Array`)).toBe(true)

  expect(await inPage(`return hostApi.getWinSize()`)).toBe("Error invoking remote method 'getWinSize': Error: no size")
  expect(await inPage(`return hostApi.zoomIn()`)).toBe(
    "Error invoking remote method 'zoomIn': Error: No handler registered for 'zoomIn'",
  )
})

test('only the document itself has the bridge, and nothing else of it', async () => {
  await open(true)
  expect(await inPage(`return document.documentElement.dataset.systemFrame`)).toBe('')
  expect(
    await inPage(`
    return Object.getOwnPropertyNames(window).filter(name => /zembrix|hostApi|envVars/i.test(name)).sort()`),
  ).toEqual(['envVars', 'hostApi'])
  expect(
    await inPage(`
    const frame = attributes => new Promise(resolve => {
      const element = Object.assign(document.createElement('iframe'), attributes)
      addEventListener('message', event => resolve(event.data), { once: true })
      document.body.append(element)
    })
    const nosy = ${JSON.stringify(NOSY_PAGE).replaceAll('</', '<\\/')}
    return [
      await frame({ srcdoc: nosy }), await frame({ srcdoc: nosy, sandbox: 'allow-scripts' }),
      await frame({ src: 'https://media.zembrix.localhost/media/game.html' }),
    ]`),
  ).toEqual(['undefined', 'undefined', 'undefined'])
})

test('a page in a frame doesn’t learn which of the user’s pictures there are', async () => {
  const pixel = Buffer.from('R0lGODlhAQABAAAAACwAAAAAAQABAAA=', 'base64')
  await open(false, { schemes: { 'zmbx-media': async () => ({ status: 200, headers: {}, body: pixel }) } })
  expect(
    await inPage(`
    const look = \`<img src="zmbx-media://media/secret.png" onload="parent.postMessage('there', '*')" onerror="parent.postMessage('nothing', '*')">\`
    return await new Promise(resolve => {
      addEventListener('message', event => resolve(event.data), { once: true })
      document.body.append(Object.assign(document.createElement('iframe'), { srcdoc: look, sandbox: 'allow-scripts' }))
    })`),
  ).toBe('nothing')
})

test('a reloaded page never gets the answers of the one before', async () => {
  await open()
  const slow = Promise.withResolvers<string>()
  let asked = Promise.withResolvers<void>()
  shell.ipc.handle('existsPath', (_context, path) => {
    asked.resolve()
    return path === 'old' ? slow.promise : path
  })
  const destroyed = vi.fn()
  window.on('pageDestroyed', destroyed)

  window.push('show-toast', `await hostApi.existsPath('old')`)
  await asked.promise
  await window.reload()
  expect([await nextAnswer(), destroyed.mock.calls.length]).toEqual(['ready', 1])

  asked = Promise.withResolvers()
  window.push(
    'show-toast',
    `
    const first = hostApi.existsPath('new')
    return first`,
  )
  slow.resolve('old')
  expect(await nextAnswer()).toBe('new')
})

test('the user is asked before the window closes, and other addresses open elsewhere', async () => {
  await open()
  let mayClose = false
  const asked = vi.fn(() => mayClose)
  const wanted = vi.fn(({ url }: { url: string }): 'allow' | 'refuse' =>
    url === shell.documentUrl ? 'allow' : 'refuse',
  )
  window.setCloseHandler(asked)
  window.setNavigationHandler(wanted)

  expect(
    await inPage(`
    location.href = 'https://example.org/a'
    location.href = '/README.md'
    window.open('https://example.org/b')
    const link = Object.assign(document.createElement('a'), { href: 'https://example.org/c', target: '_blank' })
    document.body.append(link)
    link.click()
    return 'still here'`),
  ).toBe('still here')
  expect(wanted.mock.calls).toEqual([
    [{ url: 'https://example.org/a', newWindow: false }],
    [{ url: 'https://zembrix.localhost/README.md', newWindow: false }],
    [{ url: 'https://example.org/b', newWindow: true }],
    [{ url: 'https://example.org/c', newWindow: true }],
  ])

  window.close()
  await expect.poll(() => asked).toHaveBeenCalledOnce()
  expect(await inPage(`setTimeout(() => location.reload()); return 'kept open'`)).toBe('kept open')
  expect(await nextAnswer()).toBe('ready')
  expect(asked).toHaveBeenCalledOnce()

  mayClose = true
  const closed = new Promise<void>((resolve) => window.on('closed', resolve))
  window.close()
  await closed
  expect([window.destroyed, shell.windows()]).toEqual([true, []])
})

test('a page that has crashed leads nowhere, and comes back as itself', async () => {
  const visited = vi.fn()
  const site = createServer((request, response) => {
    visited(request.url)
    response.end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void site.close())
  await once(site, 'listening')
  await open(false, { debuggingPort: '0' })
  const browser = await connectToBrowser(options.profileFolder)
  const [page] = browser.contexts()[0].pages()
  const session = await page.context().newCDPSession(page)
  const crashed = new Promise((resolve) => window.on('crashed', resolve))
  session.send('Page.crash').catch(() => {})
  await crashed
  // As a link on the browser's own page does, which asks nobody.
  await session.send('Page.navigate', { url: `http://127.0.0.1:${(site.address() as AddressInfo).port}/help` })
  expect(window.isCrashed).toBe(true)
  await window.reload()
  expect(await nextAnswer()).toBe('ready')
  // It answers before it has loaded.
  await vi.waitUntil(() => !window.isCrashed)
  expect(visited).not.toHaveBeenCalled()
  await browser.close()
})

test('a window that is closed while it is still empty is nothing to open a document in', async () => {
  shell = await startShell({ ...options, debuggingPort: '0' })
  const browser = await vi.waitFor(() => connectToBrowser(options.profileFolder), 15_000)
  const [page] = browser.contexts()[0].pages()
  await page.close()
  const opening = shell.createWindow({ title: 'Test', width: 800, height: 600, frame: false, bridge: true })
  await expect(opening).rejects.toThrow(WindowClosedError)
})

test('a proxy gets its password from the window, and nobody can read it in the list of processes', async () => {
  const { promise: signedIn, resolve } = Promise.withResolvers<string>()
  const proxy = createServer(({ headers }, response) => {
    const given = headers['proxy-authorization']
    if (given) resolve(given)
    response.writeHead(given ? 200 : 407, { 'Proxy-Authenticate': 'Basic realm="proxy"' }).end()
  })
  await new Promise<void>((listening) => proxy.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void proxy.close())
  const { port } = proxy.address() as AddressInfo
  shell = await startShell({ ...options, proxy: { server: `http://user:s3cret@127.0.0.1:${port}` } })
  window = await shell.createWindow({ title: 'Test', width: 800, height: 600, frame: true, bridge: false })
  await window.load('http://models.example/')
  expect(await signedIn).toBe(`Basic ${btoa('user:s3cret')}`)
  expect(execFileSync('ps', ['-Awwo', 'args='], { encoding: 'utf8' })).not.toContain('s3cret')
})

test('an unseen page signs in at the proxy, too', async () => {
  const proxy = createServer(({ headers }, response) => {
    const isSignedIn = headers['proxy-authorization'] === `Basic ${btoa('user:100%')}`
    response.writeHead(isSignedIn ? 200 : 407, { 'Proxy-Authenticate': 'Basic realm="proxy"' }).end()
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void proxy.close())
  vi.stubEnv('https_proxy', `http://user:100%@127.0.0.1:${(proxy.address() as AddressInfo).port}`)
  const page = await openBrowserPage({ size: { width: 800, height: 600 } })
  onTestFinished(page.close)
  expect(await page.navigate('http://news.example/')).toMatchObject({ status: 200 })
})

test('a long path to the folder for temporary files keeps no window from opening', async () => {
  const temporary = join(folder, 'long'.repeat(20))
  mkdirSync(temporary)
  vi.stubEnv('TMPDIR', temporary)
  await open()
})

test('a home with an umlaut holds up no window, also under a language that is not installed', async () => {
  const openingTakes = async (changes?: Partial<ShellOptions>) => {
    const begun = performance.now()
    await open(true, changes)
    return performance.now() - begun
  }
  const usual = await openingTakes()
  await shell.close()
  vi.stubEnv('LANG', 'xx_XX.UTF-8')
  vi.stubEnv('LC_ALL', undefined)
  const home = join(folder, 'Jürgen')
  mkdirSync(home)
  for (const name of ['HOME', 'TMPDIR']) vi.stubEnv(name, home)
  // Such a page hung for at least five seconds.
  expect((await openingTakes({ profileFolder: join(home, 'browser') })) - usual).toBeLessThan(4500)
})

test('a file with an umlaut in its name can be attached, also under a language that is not installed', async () => {
  vi.stubEnv('LANG', 'xx_XX.UTF-8')
  vi.stubEnv('LC_ALL', undefined)
  const file = join(folder, 'Übersicht.txt')
  writeFileSync(file, 'Hallo')
  await open(true, { debuggingPort: '0' })
  await inPage(`document.body.append(Object.assign(document.createElement('input'), { type: 'file' }))`)
  const browser = await connectToBrowser(options.profileFolder)
  await browser.contexts()[0].pages()[0].setInputFiles('input', file)
  expect(await inPage(`return document.querySelector('input').files[0]?.text()`)).toBe('Hallo')
  await browser.close()
})

test('what a killed browser leaves behind keeps no window from opening, also when the computer was renamed', async () => {
  const profileFolder = join(folder, 'left')
  mkdirSync(profileFolder)
  symlinkSync('another-name-4242', join(profileFolder, 'SingletonLock'))
  await open(false, { profileFolder })
})

test('a first start on a full disk spoils none of the later ones', async () => {
  const profileFolder = join(folder, 'full')
  const preferences = join(profileFolder, 'Default', 'Preferences')
  mkdirSync(join(profileFolder, 'Default'), { recursive: true })
  writeFileSync(preferences, '')
  await open(false, { profileFolder })
  expect(readFileSync(preferences, 'utf8')).toContain('"custom_chrome_frame":false')
})

test('a browser that dies tells its windows, and dies with the process that started it', async () => {
  await open()
  const events: unknown[] = []
  window.on('crashed', (details) => events.push(details.reason))
  const closed = new Promise<void>((resolve) => window.on('closed', resolve))
  process.kill(browserProcesses(options.profileFolder, { isMain: true })[0], 'SIGKILL')
  await closed
  expect(events).toEqual(['browser-ended'])

  const profileFolder = join(folder, 'child')
  const child = spawn(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `
    const { startShell } = await import(${JSON.stringify(new URL('../../src/shell/index.ts', import.meta.url).href)})
    const shell = await startShell({
      ...${JSON.stringify({ ...options, profileFolder })}, schemes: {}, log() {},
    })
    await shell.createWindow({ title: '', width: 500, height: 500, frame: false, bridge: false })
    console.log('open')`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  )
  await once(child.stdout, 'data')
  expect(browserProcesses(profileFolder).length).toBeGreaterThan(0)
  child.kill('SIGKILL')
  await expect.poll(() => browserProcesses(profileFolder)).toEqual([])
})

test.skipIf(!hasXServer)('on an X desktop the window has no frame of the system from the start', async () => {
  const server = await startXServer()
  vi.stubEnv('DISPLAY', server.display)
  await open()
  const { root, client, property, close } = await connectX11()
  const { children } = await ask<{ children: number[] }>((done) => client.QueryTree(root, done))
  const titled = await Promise.all(children.map(async (id) => ({ id, title: String(await property(id, 'WM_NAME')) })))
  const { id } = titled.find(({ title }) => title === 'Test')!
  const hints = async () => {
    const { buffer, byteOffset } = await property(id, '_MOTIF_WM_HINTS')
    return [...new Uint32Array(buffer.slice(byteOffset, byteOffset + 20))]
  }
  await expect.poll(hints).toEqual([2, 0, 0, 0, 0])
  close()
})

test('an unseen page reads the web and gives nothing away', async () => {
  const server = createServer((request, response) => {
    response.writeHead(request.url === '/gone' ? 404 : 200, { 'Content-Type': 'text/html' })
    response.end(
      `<title>${request.url}</title><a href="/next">next</a><script>console.log('hello'); window.open('/popup')</script>`,
    )
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const lines: string[] = []
  const page = await openBrowserPage({
    size: { width: 800, height: 600 },
    userAgent: 'Reader/1',
    onConsole: ({ kind, text }) => lines.push(`${kind} ${text}`),
  })
  try {
    expect(await page.navigate(`${site}/a`)).toEqual({ status: 200, statusText: 'OK' })
    expect(
      await page.evaluate(`
      const states = ['geolocation', 'microphone', 'notifications'].map(name => navigator.permissions.query({ name }))
      Promise.all(states).then(all => [navigator.userAgent, typeof hostApi, ...all.map(({ state }) => state)])`),
    ).toEqual(['Reader/1', 'undefined', 'denied', 'denied', 'denied'])
    await page.evaluate('document.querySelector("a").click()')
    await page.settle(5000)
    expect([page.url, lines]).toEqual([`${site}/next`, ['log hello', 'log hello']])
    expect(await page.goBack()).toBe(true)
    expect(await page.navigate(`${site}/gone`)).toMatchObject({ status: 404 })
    expect((await page.screenshot()).subarray(1, 4).toString()).toBe('PNG')

    server.close()
    server.closeAllConnections()
    await expect(page.navigate(`${site}/a`)).rejects.toThrow(`Failed to load ${site}/a: ERR_CONNECTION_REFUSED (-102)`)
  } finally {
    await page.close()
  }
  expect(page.isClosed).toBe(true)
})

/** The browser's helpers have a type. Numbers begin anew at some time, so they tell nothing of who came first. */
function browserProcesses(profileFolder: string, { isMain = false } = {}): number[] {
  return execFileSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(`--user-data-dir=${profileFolder}`) && !(isMain && line.includes('--type=')))
    .map((line) => Number.parseInt(line))
}
