/** Tests mount components without loading their part, whose texts are there all the same, and in a window that is never idle. */
import { addTexts } from '../lib/texts.ts'

const files = import.meta.glob<Record<string, string>>('../i18n/*/en-US.json', { import: 'default', eager: true })
for (const texts of Object.values(files)) addTexts(texts)

globalThis.requestIdleCallback ??= () => 0
globalThis.cancelIdleCallback ??= () => {}
