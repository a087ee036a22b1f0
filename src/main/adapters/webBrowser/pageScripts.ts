/**
 * What is asked of pages, as the text of scripts that run beside their own. Whatever a model says reaches them as data.
 * A page can make each of its texts as long as it likes, so every one is cut there.
 */

/** A longer one is no address that anybody follows, and would fill a model's context. */
const LONGEST_ADDRESS = 2000

/** The links that a page offers, in their order: their numbers are the same for a reader and for a click. */
const LINKS = `[...document.querySelectorAll('a[href]')]
  .map((link) => ({ href: link.href, text: (link.innerText ?? '').trim().replace(/\\s+/g, ' ') }))
  .filter(({ href, text }) => /^https?:/i.test(href) && href.length <= ${LONGEST_ADDRESS} && text !== '')`

interface PageLimits {
  title: number
  text: number
  links: number
  linkText: number
}

/** No page has it in its text. */
const BEGIN_MARK = '\\uffff'

/**
 * The text begins after `from` letters, or at the element if that comes later; a short one is whole. Where the user has led on
 * meanwhile, it begins anew. Raised numbers get a sign and pictures of formulas their words, for the moment of reading only: a
 * million would be "106".
 */
export function readPageScript({ title, text, links, linkText }: PageLimits, from: number, element: string): string {
  return `(() => {
    const added = []
    const add = (words, place, element) => {
      const node = new Text(words)
      element?.[place](node)
      added.push(node)
    }
    for (const raised of document.querySelectorAll('sup')) {
      if (/^\\s*[-−–+]?\\d/.test(raised.textContent)) add('^', 'prepend', raised)
    }
    for (const formula of document.querySelectorAll('img:is([class*="math"], .latex, .tex)')) {
      add(formula.alt, 'after', formula)
    }
    add('${BEGIN_MARK}', 'prepend', document.querySelector(${JSON.stringify(element)}))
    const marked = document.body?.innerText ?? ''
    for (const node of added) node.remove()
    const whole = marked.replace('${BEGIN_MARK}', '')
    const isPdf = document.contentType === 'application/pdf'
    const from = globalThis.wasRead && (isPdf || whole.length > ${from}) ? ${from} : 0
    globalThis.wasRead = true
    const begin = Math.max(from, whole.length > ${text} ? marked.indexOf('${BEGIN_MARK}') : 0)
    return {
      title: document.title.slice(0, ${title}),
      url: location.protocol === 'data:' ? '' : location.href.slice(0, ${LONGEST_ADDRESS}),
      begin,
      text: whole.slice(begin, begin + ${text} + 1),
      isPdf,
      links: (${LINKS}).slice(0, ${links}).map(({ href, text }) => ({ href, text: text.slice(0, ${linkText}) })),
    }
  })()`
}

/** The page's own file, as a data URI; nothing when it is larger. */
export function pageFileScript(mostBytes: number): string {
  return `(async () => {
    const file = await (await fetch(location.href)).blob()
    if (file.size > ${mostBytes}) return null
    const reader = new FileReader()
    await new Promise((done) => {
      reader.onloadend = done
      reader.readAsDataURL(file)
    })
    return reader.result
  })()`
}

/** Nothing when the page has no such link. */
export function linkScript(index: number): string {
  return `(${LINKS})[${JSON.stringify(index)}]?.href`
}

/** Whether there was such an element. */
export function clickScript(selector: string): string {
  return `(() => {
    const element = document.querySelector(${JSON.stringify(selector)})
    element?.click()
    return element !== null
  })()`
}

export function scrollScript(selector: string | undefined): string {
  return selector === undefined
    ? 'scrollBy(0, innerHeight)'
    : `document.querySelector(${JSON.stringify(selector)})?.scrollIntoView({ block: 'center' })`
}

export function searchResultsScript(count: number, { title, snippet }: { title: number; snippet: number }): string {
  return `(() => {
    const textOf = (element) => (element?.innerText ?? '').trim().replace(/\\s+/g, ' ')
    const targetOf = (href) => {
      try {
        return new URL(href).searchParams.get('uddg') ?? href
      } catch {
        return href
      }
    }
    const results = []
    for (const entry of document.querySelectorAll('.result, .web-result, .results_links')) {
      if (results.length >= ${count}) break
      if (entry.classList.contains('result--ad')) continue
      const link = entry.querySelector('a.result__a') ?? entry.querySelector('h2 a') ?? entry.querySelector('a.result__url')
      const url = link && targetOf(link.href)
      const title = textOf(link)
      if (!url || !/^https?:/i.test(url) || url.length > ${LONGEST_ADDRESS} || title === '') continue
      const snippet = textOf(entry.querySelector('.result__snippet, .result-snippet'))
      results.push({ title: title.slice(0, ${title}), url, snippet: snippet.slice(0, ${snippet}) })
    }
    return results
  })()`
}
