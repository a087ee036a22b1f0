/** What an outside checker finds fault with in a page, for people who can't see well or use no mouse. */
import axe, { type RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'

/** How full a model's context is: a figure that nobody asks for by its digits, so its name says it in words. */
const EXCEPT = ['.context']
/** Each answer in a chat is a region with the same name. */
const OPTIONS: RunOptions = { rules: { 'landmark-unique': { enabled: false } } }

/** Each as its rule and its element. */
export async function findFaults(page: Page): Promise<string[]> {
  await page.evaluate(axe.source)
  return page.evaluate(
    async ([exclude, options]) => {
      const checker = (globalThis as unknown as { axe: typeof axe }).axe
      // What is still fading in has little contrast.
      const fading = document.getAnimations().filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity)
      await Promise.allSettled(fading.map(({ finished }) => finished))
      const { violations } = await checker.run({ exclude }, options)
      return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`))
    },
    [EXCEPT, OPTIONS] as const,
  )
}
