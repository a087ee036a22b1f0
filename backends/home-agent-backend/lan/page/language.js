/** The page speaks the language of the phone. A text that is missing shows in English. */
import { TEXTS } from './texts.js'

const language = languageOf(navigator.languages)
const texts = TEXTS[language] ?? {}

export function t(english, values = {}) {
  return (texts[english] ?? english).replace(/\{(\w+)\}/g, (_, name) => values[name])
}

/** The first wish that the page can meet. */
function languageOf(wishes) {
  for (const wish of wishes) {
    const { language: spoken, script } = new Intl.Locale(wish).maximize()
    const found = spoken === 'zh' ? (script === 'Hant' ? 'zh-TW' : 'zh-CN') : spoken
    if (found === 'en' || TEXTS[found]) return found
  }
  return 'en'
}

/** What stands in the document. */
function translateDocument() {
  document.documentElement.lang = language
  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  while (nodes.nextNode()) nodes.currentNode.data = t(nodes.currentNode.data)
  for (const name of ['aria-label', 'placeholder']) {
    for (const place of document.querySelectorAll(`[${name}]`)) place.setAttribute(name, t(place.getAttribute(name)))
  }
}
if (language !== 'en') translateDocument()
