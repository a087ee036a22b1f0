import { openBrowserPage } from '../../../shell/browser/browserPage.ts'

const LONGEST_MS = 20_000

/** Runs a script in an empty page of its own, which ends with it. */
export async function runInPage(script: string): Promise<unknown> {
  const page = await openBrowserPage({ size: { width: 800, height: 600 } })
  try {
    return await page.evaluate(script, LONGEST_MS)
  } finally {
    await page.close()
  }
}
