/*
 * Starts, restarts, kills and blocks the real application to check how it gets along with a
 * browser that was started ahead of it. What one start leaves for the next lies in the headStart
 * folder of the browser profile, which the tests read and sometimes alter between two runs. The
 * callback of restart is the moment for that, as the old run has ended and the new one hasn't
 * begun. The running application is kept in one shared variable that afterEach stops, so the
 * result of each restart has to be assigned back to it. After its last restart each test types
 * into the prompt.
 */
import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'
import { requestSingleInstance } from '../../src/shell/system/singleInstance.ts'
import { temporaryFolder } from '../fakes/tree.ts'
import { browserProfile, connectToBrowser, dist, startApp, startMain, type App, type MainProcess } from './app.ts'

let app: App
afterEach(() => app.stop())

const folder = () => join(browserProfile(app.folders), 'headStart')
const command = () => readFileSync(join(folder(), 'command'), 'utf8')

/**
 * Filling waits until the prompt is there and can be edited, so this fails by itself when no
 * usable window came up.
 */
async function expectWindow() {
  await app.page.getByRole('textbox', { name: 'Prompt' }).fill('Here I am')
}

test('the second start finds its browser running, and one that should run otherwise is replaced', async () => {
  app = await startApp()
  const noted = command()
  expect(readdirSync(folder())).toEqual(['command'])

  app = await app.restart()
  // Only the second start has a browser waiting for it; after a first start the folder holds
  // nothing but the command.
  expect(readdirSync(folder()).toSorted()).toEqual(['command', 'errors', 'from', 'process', 'to'])
  await expectWindow()
  const session = await app.page.context().newCDPSession(app.page)
  // The browser dies before it can reply, so the rejected promise is expected and must not fail
  // the test.
  session.send('Browser.crash').catch(() => {})
  // The application itself ends in order although its browser crashed. The number in its output is
  // 128 plus the signal: 11, a segmentation fault, would give 139.
  expect(await app.exited).toEqual({ code: 0, signal: null })
  // As a shell tells the signal.
  expect(app.output()).toMatch(/reason=browser-ended exitCode=1[23]\d/)

  // With 800 in place of 1440 the note no longer matches what the application would run. The
  // waiting browser has to give way to a new one, which leaves the folder as after a first start
  // and the window 1440 wide.
  app = await app.restart(() => writeFileSync(join(folder(), 'command'), noted.replace('1440', '800')))
  expect(readdirSync(folder())).toEqual(['command'])
  expect(command()).toBe(noted)
  expect(await app.page.evaluate(() => innerWidth)).toBe(1440)
  await expectWindow()
})

test('a browser that only puts its update in place, and ends, is started once more', async () => {
  const folder = temporaryFolder()
  const [program, update] = [join(folder, 'browser'), join(folder, 'update')]
  // While the update file exists, rm succeeds and the script ends with 0 without opening a
  // browser. The next run finds nothing to remove and becomes the real browser through exec, under
  // the same process id.
  writeFileSync(program, `#!/bin/sh\nrm "${update}" 2>/dev/null && exit 0\nexec "${findBrowser()}" "$@"`, {
    mode: 0o755,
  })
  app = await startApp({ env: { ZMBX_BROWSER: program } })
  app = await app.restart(() => writeFileSync(update, ''))
  await expectWindow()
  // The file is gone, so the run that ended at once did take place.
  expect(existsSync(update)).toBe(false)
})

test('a browser that hangs ends with the application all the same', async () => {
  app = await startApp()
  // The process file is there only from the second start on.
  app = await app.restart()
  const browser = Number.parseInt(readFileSync(join(folder(), 'process'), 'utf8'))
  // A stopped process answers no request to close, yet SIGKILL still ends it.
  process.kill(browser, 'SIGSTOP')
  app = await app.restart(() => {
    expect(app.output()).toContain('user data stopped')
    // Signal 0 sends nothing and only asks whether the process exists; it throws once the process
    // is gone.
    expect(() => process.kill(browser, 0)).toThrow()
  })
  await expectWindow()
})

test('of two starts within a moment one opens the window, whichever had the browser', async () => {
  app = await startApp()
  app = await app.restart(async () => {
    const starts = [startMain(app.folders), startMain(app.folders)]
    const ready = starts.map((start) => start.printed('startup step: ready').then(() => start))
    // Promise.any takes whichever start is ready first, since the test can't know which one wins.
    const running = await Promise.any(ready)
    const other = starts.find((start) => start !== running)
    expect(await other?.exited).toEqual({ code: 0, signal: null })
    expect(running.output()).not.toContain('browser ended')
    // Killed outright, the winner can tidy up nothing, and the restart that follows has to cope
    // with that.
    running.process.kill('SIGKILL')
    await running.exited
  })
  await expectWindow()
})

test('a start that ends with a message has no window, and keeps none from the next start', async () => {
  app = await startApp()
  const tools = app.folders.temporary
  // The answer to --version comes at once. Any other call hangs for as long as the process that
  // started it lives, like a message that nobody closes.
  writeFileSync(join(tools, 'zenity'), '#!/bin/sh\n[ "$1" = --version ] || exec tail --pid=$PPID -f /dev/null', {
    mode: 0o755,
  })
  let refused: MainProcess
  app = await app.restart(async () => {
    // The test holds the single instance itself, so the start below is turned away. It has to be
    // released before the callback ends, or the restart would be refused as well.
    const running = await requestSingleInstance(join(browserProfile(app.folders), '..'), () => {})
    refused = startMain(app.folders, { DISPLAY: ':no-screen', PATH: `${tools}:${process.env.PATH}` })
    await refused.printed('only allows a single instance')
    running?.release()
  })
  await expectWindow()
  // Killed only now, so that the window above opened while the refused start still showed its
  // message.
  refused!.process.kill()
  await refused!.exited
})

test('a start that fails half-way says so, ends everything, and tells whoever started it', async () => {
  app = await startApp()
  app = await app.restart(async () => {
    const build = join(app.folders.temporary, 'build')
    cpSync(dist, build, { recursive: true })
    // The name of the chunk is read from main.js, so that the copy can be given a replacement that
    // fails as soon as it is called.
    const [, chunk] = /import\("\.\/(chunks\/application[^"]+)"\)/.exec(readFileSync(join(build, 'main.js'), 'utf8'))!
    const shown = join(app.folders.temporary, 'shown')
    writeFileSync(join(app.folders.temporary, 'zenity'), `#!/bin/sh\n[ "$1" = --version ] || echo "$@" > ${shown}`, {
      mode: 0o755,
    })
    // Both errors carry the same text. Without a code that text is shown; with ENOSPC the reason
    // about the disk takes its place.
    for (const [code, reason] of [
      ['', 'No such step'],
      ['ENOSPC', 'The disk is full.'],
    ]) {
      const error = `Object.assign(new Error("No such step"), { code: "${code}" })`
      writeFileSync(join(build, chunk), `export const startApplication = () => Promise.reject(${error})`)
      const failed = startMain(
        app.folders,
        { PATH: `${app.folders.temporary}:${process.env.PATH}`, DISPLAY: ':9' },
        build,
      )
      expect(await failed.exited).toEqual({ code: 1, signal: null })
      expect(failed.output()).toContain('Teardown finished')
      expect(readFileSync(shown, 'utf8')).toContain(`Zembrix could not start: ${reason}`)
    }
    // Nothing can be reached in the profile any more, so the failed starts left no browser behind.
    await expect(connectToBrowser(browserProfile(app.folders))).rejects.toThrow()
  })
  await expectWindow()
})
