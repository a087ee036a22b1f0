/** Tests mount components without loading their part, whose texts are there all the same, and in a window that is never idle. */
import { afterAll, vi } from 'vitest'
import { addTexts } from '../lib/texts.ts'

const files = import.meta.glob<Record<string, string>>('../i18n/*/en-US.json', { import: 'default', eager: true })
for (const texts of Object.values(files)) addTexts(texts)

globalThis.requestIdleCallback ??= () => 0
globalThis.cancelIdleCallback ??= () => {}

/** A dialog that has closed looks for the focus a moment later. By then the page of the last test must still be there. */
const LAST_TIMERS_MS = 60
afterAll(() => {
  vi.useRealTimers()
  return new Promise<void>((resolve) => void setTimeout(resolve, LAST_TIMERS_MS))
})
