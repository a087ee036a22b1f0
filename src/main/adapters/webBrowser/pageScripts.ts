/**
 * What is asked of pages, as the text of scripts that run in them. Whatever a model says reaches them as data. A page may
 * have changed what these scripts rely on, so their answers are read by `pageAnswers.ts`.
 */

/** The links that a page offers, in their order: their numbers are the same for a reader and for a click. */
const LINKS = `[...document.querySelectorAll('a[href]')]
  .map((link) => ({ href: link.href, text: (link.innerText ?? '').trim().replace(/\\s+/g, ' ') }))
  .filter(({ href, text }) => /^https?:/i.test(href) && text !== '')`

export function readPageScript({ text, links, linkText }: { text: number; links: number; linkText: number }): string {
  return `({
    title: document.title,
    url: location.protocol === 'data:' ? '' : location.href,
    text: (document.body?.innerText ?? '').slice(0, ${text}),
    links: (${LINKS}).slice(0, ${links}).map(({ href, text }) => ({ href, text: text.slice(0, ${linkText}) })),
  })`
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
      if (!url || !/^https?:/i.test(url) || title === '') continue
      const snippet = textOf(entry.querySelector('.result__snippet, .result-snippet'))
      results.push({ title: title.slice(0, ${title}), url, snippet: snippet.slice(0, ${snippet}) })
    }
    return results
  })()`
}
