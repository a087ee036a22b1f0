/**
 * The window as it is shipped, in a real browser, on a main process that only pretends: for measuring what the user
 * feels.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser } from 'playwright-core'
import { build, preview } from 'vite'
import { findBrowser } from '../../../src/shell/browser/findBrowser.ts'

/**
 * Builds the dev page into a temporary folder, serves it from there and lends `measure` a browser
 * and the page's address; the callback's result is returned once everything is taken down again.
 */
const root = join(import.meta.dirname, '..', '..', '..')

export async function withDevWindow<Result>(
  measure: (browser: Browser, address: string) => Promise<Result>,
): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'zembrix-bench-'))
  const configFile = join(root, 'vite.config.ts')
  const outDir = join(folder, 'window')
  const input = join(root, 'src/window/dev/index.html')
  await build({ configFile, logLevel: 'error', build: { outDir, emptyOutDir: true, rollupOptions: { input } } })
  // Port 0 lets the system choose a free one, so the address is known only from `resolvedUrls`.
  const server = await preview({ configFile, logLevel: 'error', preview: { port: 0 }, build: { outDir } })
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox'],
  })
  try {
    return await measure(browser, `${server.resolvedUrls!.local[0]}dev/index.html`)
  } finally {
    // The browser goes first so that no open connection holds up the server, and the folder last
    // because the server reads from it.
    await browser.close()
    await server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
