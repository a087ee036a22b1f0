/**
 * From the command to a window with its content, beside what the same browser takes to show an empty local page, and what
 * of it remains when the window has nothing in it; then what the main process takes while nobody does anything.
 */
import { spawn } from 'node:child_process'
import { cp, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { findBrowser } from '../../../src/shell/browser/findBrowser.ts'
import {
  browserProfile,
  connectToBrowser,
  createFolders,
  dist,
  finishSetup,
  startMain,
  type AppFolders,
} from '../../../tests/e2e/app.ts'
import type { BenchRow } from '../../bench.ts'
import { amount, median } from '../measure.ts'

const ROUNDS = amount(10, 1)
/** The programs of the start before are still ending, and would take their share of the next. */
const PAUSE_MS = amount(1000, 0)
const REST_MS = amount(20_000, 200)
/** After half a minute of it the memory is tidied up, once. */
const SETTLING_MS = amount(45_000, 15_000)

export async function bench(): Promise<BenchRow[]> {
  const folders = await createFolders()
  await finishSetup(folders)
  const emptyProfile = await mkdtemp(join(tmpdir(), 'zembrix-empty-'))
  const emptyPage = join(emptyProfile, 'empty.html')
  await writeFile(emptyPage, '<!doctype html><title>Empty</title><p>Hello')
  const bareBuild = join(emptyProfile, 'build')
  await cp(dist, bareBuild, { recursive: true })
  await cp(emptyPage, join(bareBuild, 'window', 'index.html'))
  const application: number[] = []
  const bare: number[] = []
  const reference: number[] = []
  const starts = [
    async () => reference.push(await timeEmptyPage(emptyProfile, emptyPage)),
    async () => application.push(await timeApplication(folders, dist)),
    async () => bare.push(await timeApplication(folders, bareBuild)),
  ]
  for (let round = 0; round < ROUNDS; round++) {
    // What ran just before has a share in the figure, so each follows its like every other time.
    for (const start of round % 2 ? starts.toReversed() : starts) {
      await delay(PAUSE_MS)
      await start()
    }
  }
  const rest = await measureRest(folders)
  for (const folder of [folders.home, emptyProfile]) await rm(folder, { recursive: true, force: true, maxRetries: 5 })

  const [started, bareStarted, empty] = [application, bare, reference].map((times) => Math.round(median(times)))
  const beside = (time: number) => `empty page ${empty} ms, ${(time / empty).toFixed(2)} times`
  return [
    {
      name: 'From the command to a window that answers a click',
      value: `${started} ms`,
      reference: `${beside(started)} (at most 1.5)`,
    },
    { name: 'The same with an empty page in the window', value: `${bareStarted} ms`, reference: beside(bareStarted) },
    { name: 'Main process at rest, of one core', value: `${rest.cpuPercent.toFixed(2)} %`, reference: 'at most 0.5 %' },
    { name: 'Main process at rest, memory', value: `${rest.megabytes} MB`, reference: 'at most 150 MB' },
  ]
}

async function timeApplication(folders: AppFolders, build: string): Promise<number> {
  const start = Date.now()
  const main = startMain(folders, {}, build)
  const shown = await readContentTime(browserProfile(folders), (url) => url === 'https://zembrix.localhost/')
  main.process.kill()
  await main.exited
  return shown - start
}

async function timeEmptyPage(profile: string, page: string): Promise<number> {
  const start = Date.now()
  const browser = spawn(
    findBrowser() ?? '',
    [
      '--headless=new',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-background-networking',
      '--disable-gpu',
      '--disable-component-update',
      '--disable-sync',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      `--user-data-dir=${profile}`,
      '--remote-debugging-port=0',
      `--app=file://${page}`,
    ],
    { stdio: 'ignore' },
  )
  const exited = new Promise((resolve) => browser.on('exit', resolve))
  const shown = await readContentTime(profile, (url) => url.startsWith('file:'))
  browser.kill()
  await exited
  return shown - start
}

/**
 * When the page had drawn its main content and, if it is the window, answered clicks, as the page itself noted it: looking at
 * it costs the figure nothing.
 */
async function readContentTime(profile: string, isWanted: (url: string) => boolean): Promise<number> {
  const { browser, page } = await findPage(profile, isWanted)
  const time: number = await page.evaluate(`new Promise(resolve => new PerformanceObserver(list => {
    const noted = [...list.getEntries().slice(-1), ...performance.getEntriesByName('window-open')]
    resolve(performance.timeOrigin + Math.max(...noted.map(({ startTime }) => startTime)))
  }).observe({ type: 'largest-contentful-paint', buffered: true }))`)
  await browser?.close()
  return time
}

/** Looks only when the page should be there, and again where a busy machine takes longer. */
async function findPage(
  profile: string,
  isWanted: (url: string) => boolean,
): Promise<{ browser: Browser; page: Page }> {
  for (let look = 0; look < 40; look += 1) {
    await delay(1500)
    const browser = await connectToBrowser(profile).catch(() => undefined)
    const page = browser
      ?.contexts()[0]
      .pages()
      .find((open) => isWanted(open.url()))
    if (browser && page) return { browser, page }
    await browser?.close()
  }
  throw new Error('The page did not open')
}

async function measureRest(folders: AppFolders) {
  const main = startMain(folders)
  await main.printed('startup step: ready')
  await delay(SETTLING_MS)
  const before = await cpuMilliseconds(main.process.pid)
  await delay(REST_MS)
  const used = (await cpuMilliseconds(main.process.pid)) - before
  const status = await readFile(`/proc/${main.process.pid}/status`, 'utf8')
  main.process.kill()
  await main.exited
  return {
    cpuPercent: (used / REST_MS) * 100,
    megabytes: Math.round(Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024),
  }
}

/** User and system time; Linux counts them in hundredths of a second. */
async function cpuMilliseconds(pid: number | undefined): Promise<number> {
  const fields = (await readFile(`/proc/${pid}/stat`, 'utf8')).split(' ')
  return (Number(fields[13]) + Number(fields[14])) * 10
}
