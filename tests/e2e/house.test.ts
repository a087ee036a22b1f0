/*
 * Starts the real application anew for every test, keeps it in the shared `app`, and stops it
 * after each one. The tests act on it through its page, through `hostApi` or with signals to its
 * processes. They then judge it from outside: by exit code, printed output, remaining processes
 * and files on the disk. Most steps depend on order, since a listener or a check has to be in
 * place before the event that it is meant to catch.
 */
import { cp, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import type { HostApi } from '../../src/common/types/hostApi.ts'
import { temporaryFolder } from '../fakes/tree.ts'
import { hasXServer, startXServer } from '../fakes/xServer.ts'
import { findPageAnew, startApp, startMain, type App, type AppFolders } from './app.ts'
import { processesOf, waitUntilGone } from './leftovers.ts'
import { promptField } from './prompt.ts'

let app: App
// This also runs after tests in which the application has already ended, so `stop` has to cope
// with a process that is gone.
afterEach(() => app.stop())

/** One red and one blue pixel. */
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAIAAAB7QOjdAAAADUlEQVR42mP4zwAE/wEHAAH/PX2MSQAAAABJRU5ErkJggg=='

/**
 * Runs before the application starts. The secret goes into `userData` and not into `media`, so
 * that the test can try to reach it from the media address.
 */
async function fillMediaFolder({ media, userData }: AppFolders) {
  await mkdir(media, { recursive: true })
  await writeFile(join(media, 'two pixels.png'), Buffer.from(PICTURE, 'base64'))
  await cp(join(import.meta.dirname, 'fixtures', 'film.webm'), join(media, 'film.webm'))
  await writeFile(join(userData, 'secret.txt'), 'secret')
}

test('the window opens with the whole bridge, and shows pictures and films of the media folder', async () => {
  app = await startApp({ prepare: fillMediaFolder })
  const { page } = app

  expect(
    await page.evaluate(() => {
      // Counts functions at any depth. Members have to be functions or objects: `Object.values`
      // throws on null or undefined, and a non-empty string would recurse without end.
      const count = (group: object): number =>
        Object.values(group).reduce((sum, member) => sum + (typeof member === 'function' ? 1 : count(member)), 0)
      const { hostApi } = globalThis as unknown as { hostApi: HostApi }
      // The functions in groups are counted in `all` too. The groups below add up to 145, so 107
      // of the 252 lie directly on `hostApi`. A function added to or removed from the bridge needs
      // its number changed here.
      const groups = Object.entries(hostApi).filter(([, member]) => typeof member === 'object')
      return { all: count(hostApi), ...Object.fromEntries(groups.map(([name, group]) => [name, count(group)])) }
    }),
  ).toEqual({
    all: 252,
    agentMode: 21,
    artifact: 4,
    cameraCapture: 4,
    chat: 6,
    cloudProvider: 4,
    comfyui: 10,
    conversations: 6,
    demoMode: 5,
    games: 9,
    homeAgent: 14,
    lifecycle: 5,
    mcp: 14,
    mediaItems: 4,
    notifications: 3,
    permissions: 10,
    preferences: 3,
    questions: 1,
    ragDocuments: 3,
    safeStorage: 2,
    screenshot: 4,
    uploads: 3,
    webBrowser: 10,
  })

  // The inner function runs in the page and can't see this scope, so the address is passed as an
  // argument.
  const pixelsOf = (url: string) =>
    page.evaluate(async (source) => {
      // `crossOrigin` is set before `src`, so that the load already uses it. A picture from
      // another origin loaded without it would taint the canvas, and `getImageData` would throw.
      const image = Object.assign(new Image(), { crossOrigin: 'anonymous', src: source })
      await image.decode()
      const canvas = new OffscreenCanvas(image.width, image.height)
      const context = canvas.getContext('2d')!
      context.drawImage(image, 0, 0)
      return [...context.getImageData(0, 0, image.width, image.height).data]
    }, url)
  const twoPixels = await pixelsOf('https://media.zembrix.localhost/media/two%20pixels.png')
  // Four values a pixel, as red, green, blue and alpha: 255, 0, 0, 255 is the red one and 0, 0,
  // 255, 255 the blue one.
  expect(twoPixels).toEqual([255, 0, 0, 255, 0, 0, 255, 255])

  expect(
    await page.evaluate(async () => {
      const image = Object.assign(new Image(), { src: 'zmbx-media://media/two%20pixels.png' })
      await image.decode()
      return [image.width, image.height]
    }),
  ).toEqual([2, 1])

  // The film is red, green, blue and white for a second each.
  expect(
    await page.evaluate(async () => {
      const video = Object.assign(document.createElement('video'), { muted: true, src: 'zmbx-media://media/film.webm' })
      // Rejects on a media error, so that a film that can't be played fails with the player's
      // message instead of running into the time limit.
      const happened = (event: string) =>
        new Promise((resolve, reject) => {
          video.addEventListener(event, resolve, { once: true })
          video.addEventListener('error', () => reject(new Error(video.error?.message)), { once: true })
        })
      await happened('loadeddata')
      // 2.5 seconds lies in the third of the four seconds, so the player has to jump past the
      // start.
      video.currentTime = 2.5
      await happened('seeked')
      return [Math.round(video.duration), video.currentTime]
    }),
  ).toEqual([4, 2.5])

  const statusOf = (url: string) => page.evaluate(async (address) => (await fetch(address)).status, url)
  // The slash is encoded because the browser resolves a plain `../` itself, and the server would
  // never see it.
  expect(await statusOf('https://media.zembrix.localhost/media/..%2Fsecret.txt')).toBe(404)
  // Shows that the 404 above isn't simply the answer to every request.
  expect(await statusOf('https://media.zembrix.localhost/media/film.webm')).toBe(200)
})

test('a second start brings the first window back and ends', async () => {
  app = await startApp()
  const browser = await app.page.context().newCDPSession(app.page)
  // Asks the browser anew at each call, which is what lets `expect.poll` see the state change.
  const windowState = async () => (await browser.send('Browser.getWindowForTarget')).bounds.windowState
  app.hostApi.miniWindow()
  await expect.poll(windowState).toBe('minimized')
  const second = app.startAgain()

  expect(await second.exited).toEqual({ code: 0, signal: null })
  expect(second.output()).toContain('only allows a single instance')
  await expect.poll(windowState).toBe('normal')
})

test('an application that starts itself again, as for a Shared Use station, opens a new window', async () => {
  app = await startApp()
  // Nobody else would end it when this test fails.
  onTestFinished(() => processesOf(app.folders).forEach((line) => process.kill(Number.parseInt(line))))
  // Not awaited, because the process that would answer the call is the one that ends.
  void app.hostApi.demoMode.restart()
  expect(await app.exited).toEqual({ code: 0, signal: null })

  // `app` still stands for the first process, so the new window has to be found by way of the
  // folders they share.
  const page = await findPageAnew(app.folders)
  await page.getByRole('textbox', { name: 'Prompt' }).waitFor()
  await (await page.context().newCDPSession(page)).send('Page.close')
  // Gives the processes 300 rounds of 50 ms, about 15 seconds, and returns those still there, so a
  // failure names them.
  expect(await waitUntilGone(app.folders)).toEqual([])
})

test('closing the window quits in good order, and leaves no temporary file', async () => {
  app = await startApp()
  await app.closeWindow()

  expect(await app.exited).toEqual({ code: 0, signal: null })
  expect(app.output()).toContain('Teardown finished')
  expect(await readdir(app.folders.temporary)).toEqual([])
})

test('the window hears what happens in the main process', async () => {
  app = await startApp()
  const heard = await app.page.evaluate(async () => {
    const { hostApi } = globalThis as unknown as { hostApi: HostApi }
    // The listener is registered before the grant below. The other way round, the event could pass
    // before anybody listens.
    const heard = new Promise((resolve) =>
      hostApi.onKernelEvent((event) => {
        if (event.type === 'stored' && event.kind === 'grants') resolve(event)
      }),
    )
    await hostApi.permissions.grant('test', 'pre-grant')
    return heard
  })

  expect(heard).toMatchObject({ scope: { kind: 'global' } })
})

test('SIGTERM stops everything the application started, and what the window still saves is kept', async () => {
  app = await startApp()
  // Without this, the empty list after the end would prove nothing, as it could have been empty
  // all along.
  expect(processesOf(app.folders)).not.toEqual([])
  await app.page.evaluate(() => {
    const { hostApi } = globalThis as unknown as { hostApi: HostApi }
    // The write starts only when the window is already closing, so it is kept only if the shutdown
    // waits for it.
    addEventListener('beforeunload', () => void hostApi.preferences.write('last', 'change'))
  })
  app.process.kill('SIGTERM')

  expect(await app.exited).toEqual({ code: 0, signal: null })
  // `[^]*` also matches line breaks, so this checks that the two messages come in this order.
  expect(app.output()).toMatch(/Received SIGTERM, stopping backends[^]*Teardown finished/)
  expect(await waitUntilGone(app.folders)).toEqual([])
  const { sections } = JSON.parse(await readFile(join(app.folders.userData, 'preferences.json'), 'utf8'))
  expect(sections.last).toBe('change')

  // Uses the same folders again, and gets its signal as soon as the first start-up message is
  // printed.
  const halfStarted = startMain(app.folders)
  await halfStarted.printed('startup:')
  halfStarted.process.kill('SIGTERM')
  expect(await halfStarted.exited).toEqual({ code: 0, signal: null })
  expect(await waitUntilGone(app.folders)).toEqual([])
})

test('a main process that is killed takes its browser with it', async () => {
  app = await startApp()
  // SIGKILL can't be caught, so no teardown of the main process runs and the browser has to end
  // without it.
  app.process.kill('SIGKILL')
  await app.exited

  expect(await waitUntilGone(app.folders)).toEqual([])
})

/**
 * Picks the browser's main process: Chromium marks its helper processes with `--type=`. If none is
 * found the id becomes NaN and `process.kill` throws, so the test can't go on as if it had killed
 * something.
 */
function killBrowser() {
  const browser = processesOf(app.folders).find(
    (line) => line.includes('--user-data-dir=') && !line.includes('--type='),
  )
  process.kill(Number(browser?.split(' ')[0]), 'SIGKILL')
}

test('a page that crashes comes back', async () => {
  app = await startApp()
  const session = await app.page.context().newCDPSession(app.page)
  // Nobody is left to answer it.
  session.send('Page.crash').catch(() => {})
  await app.printed('render-process-gone')
  const page = await findPageAnew(app.folders)
  await promptField(page).fill('Still here')
  await page.context().browser()?.close()
})

test('a browser that dies is reported, and the application ends', async () => {
  app = await startApp()
  killBrowser()

  expect(await app.exited).toEqual({ code: 0, signal: null })
  expect(app.output()).toContain('render-process-gone: reason=')
})

test.skipIf(!hasXServer)('who loses the window with its browser can read why', async () => {
  const { display } = await startXServer()
  const tools = temporaryFolder()
  const shown = join(tools, 'shown')
  const read = join(tools, 'read')
  // Stands in for the dialog program. It answers `--version` at once; otherwise it writes its
  // arguments to `shown` and stays open until the file `read` exists.
  const dialog = `#!/bin/sh
[ "$1" = --version ] && exit
echo "$*" > '${shown}'
until [ -e '${read}' ]; do sleep 0.05; done`
  await writeFile(join(tools, 'zenity'), dialog, { mode: 0o755 })
  // The folder comes first in PATH, so that this `zenity` is found before an installed one.
  app = await startApp({ env: { DISPLAY: display, PATH: `${tools}:${process.env.PATH}` } })
  killBrowser()

  await expect.poll(() => readFile(shown, 'utf8').catch(() => '')).toContain('Reason: browser-ended')
  await app.printed('Teardown finished')
  // Teardown is over, yet the process still runs, because the dialog hasn't been closed.
  expect(app.process.exitCode).toBe(null)
  await writeFile(read, '')
  expect(await app.exited).toEqual({ code: 0, signal: null })
})
