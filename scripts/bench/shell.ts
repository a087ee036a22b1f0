/** The road between the window and the main process, in the real browser. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startShell, type ShellWindow } from '../../src/shell/index.ts'
import type { BenchRow } from '../bench.ts'
import { amount } from './measure.ts'

/**
 * Timers wait at least a millisecond between turns, so 20 pushes a turn allow up to about 20,000 a
 * second.
 */
const PUSHES_PER_TURN = 20
const PUSH_MS = amount(3000, 300)

/** Measures in the page, where the user is. */
const PAGE = `<!doctype html><title>Bench</title><p id="moving">Hello<script type="module">
  const rate = async (count, run) => {
    const start = performance.now()
    await run()
    return Math.round(count / (performance.now() - start) * 1000)
  }
  const ask = n => hostApi.existsPath(n)
  const oneByOne = await rate(2000, async () => { for (let n = 0; n < 2000; n++) await ask(n) })
  const sideBySide = await rate(50000, () => Promise.all(Array.from({ length: 50000 }, (_, n) => ask(n))))
  let frames = 0, pushes = 0, inOrder = true, isDrawing = true
  hostApi.onComputeMetricsUpdate(n => { inOrder &&= n === pushes++ })
  const draw = () => {
    moving.style.opacity = ++frames % 2 ? .9 : 1
    if (isDrawing) requestAnimationFrame(draw)
  }
  draw()
  const start = performance.now()
  await hostApi.getPlatform()
  isDrawing = false
  const seconds = (performance.now() - start) / 1000
  hostApi.openUrl({ oneByOne, sideBySide, pushes: Math.round(pushes / seconds), frames: Math.round(frames / seconds), inOrder })
</script>`

/**
 * What the page hands to `openUrl` at its end. The names must agree with those in its script, as
 * the result is cast and not checked.
 */
interface Figures {
  oneByOne: number
  sideBySide: number
  pushes: number
  frames: number
  inOrder: boolean
}

export async function bench(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'zembrix-bench-'))
  writeFileSync(join(folder, 'index.html'), PAGE)
  const shell = await startShell({
    profileFolder: join(folder, 'profile'),
    documentFolder: folder,
    requests: { permissions: [] },
    schemes: {},
    log() {},
    bridgeScript: readFileSync(join(import.meta.dirname, '..', '..', 'dist', 'bridge.js'), 'utf8'),
    envVars: { debugToolsEnabled: false, productVersion: '', gitCommit: '', gitTag: '' },
  })
  // Listening starts before the window exists, so the page can't report too early. `openUrl` is
  // merely the carrier for the figures; no address is opened here.
  const figures = new Promise<Figures>((resolve) =>
    shell.ipc.on('openUrl', (_context, result) => resolve(result as Figures)),
  )
  // Returns what it was given, so a call costs little more than the way there and back.
  shell.ipc.handle('existsPath', (_context, value) => value)
  // The answer comes when the last push has been sent. The page counts pushes and frames until
  // then, so this call sets the length of the measurement.
  shell.ipc.handle('getPlatform', ({ sender }) => pushFor(PUSH_MS, sender))
  const window = await shell.createWindow({ title: 'Bench', width: 1440, height: 951, frame: false, bridge: true })
  await window.load(shell.documentUrl)
  const { oneByOne, sideBySide, pushes, frames, inOrder } = await figures
  // The browser's profile lies in the folder, so the shell is closed before it is removed. The
  // retries are for files that are still held for a moment.
  await shell.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  // The page compares each number with its own count, so a lost or repeated push fails as well:
  // after 0 and 1 it expects 2, and a 3 ends the benchmark. Thrown after the clean-up, so nothing
  // stays behind.
  if (!inOrder) throw new Error('Pushes arrived out of order')
  return [
    { name: 'calls a second, one after another', value: String(oneByOne), reference: 'each waits for the one before' },
    { name: 'calls a second, side by side', value: String(sideBySide), reference: 'at least 15000' },
    { name: 'pushes a second', value: String(pushes), reference: 'at least 10000' },
    { name: 'frames a second meanwhile', value: String(frames), reference: 'at least 50' },
  ]
}

/**
 * Sends rising numbers for the given time and resolves after the last group. The first group goes
 * out at once, so even a very short duration sends 20.
 */
function pushFor(duration: number, window: ShellWindow): Promise<void> {
  const end = performance.now() + duration
  // Starts at 0 and runs on through all turns, just like the counter in the page.
  let count = 0
  return new Promise((resolve) => {
    const turn = () => {
      for (let n = 0; n < PUSHES_PER_TURN; n++) window.push('computeMetricsUpdate', count++)
      // The timer gives the event loop back between groups. A plain loop would keep this process
      // from doing anything else until the time is up.
      if (performance.now() < end) setTimeout(turn, 1)
      else resolve()
    }
    turn()
  })
}
