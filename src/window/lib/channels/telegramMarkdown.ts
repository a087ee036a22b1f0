import { convertMarkdown, cut, type Dialect } from './markdown.ts'

const MAX_CHARS = 4096
const LINK = /^(https?|tg|mailto):/i

const escapeText = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;')
const escapeAttribute = (text: string) => escapeText(text).replace(/"/g, '&quot;')

const telegram: Dialect = {
  escape: escapeText,
  strong: (content) => `<b>${content}</b>`,
  emphasis: (content) => `<i>${content}</i>`,
  strike: (content) => `<s>${content}</s>`,
  code: (text) => `<code>${escapeText(text)}</code>`,
  codeBlock(text, info) {
    const language = info.trim().split(/\s+/)[0]
    const attribute = language ? ` class="language-${escapeAttribute(language)}"` : ''
    return `<pre><code${attribute}>${escapeText(text)}</code></pre>`
  },
  link: (href, content) => (LINK.test(href) ? `<a href="${escapeAttribute(href)}">${content}</a>` : undefined),
  // Telegram takes no quote inside another.
  quote: (content) => `<blockquote>${content.replace(/<\/?blockquote>/g, '')}</blockquote>`,
}

/** Telegram's HTML, as long as one message may be; what is longer loses its markup and its end. */
export function markdownToTelegramHtml(markdown: string): string {
  let html: string
  try {
    html = convertMarkdown(markdown, telegram)
  } catch (error) {
    console.warn('markdownToTelegramHtml: lexer/render failed, falling back to plain text', error)
    html = escapeText(markdown)
  }
  if (html.length <= MAX_CHARS) return html
  const plain = html
    .replace(/<[^>]*>/g, '')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&')
  return `${escapeText(cut(plain, MAX_CHARS - 1))}…`
}
