/*
 * Turns Markdown into Telegram's HTML by handing convertMarkdown a dialect of tag builders, and
 * falls back to the escaped source if that throws.
 */
import { convertMarkdown, escapeText, type Dialect } from './markdown.ts'

const LINK = /^(https?|tg|mailto):/i

/**
 * Inside a quoted attribute a double quote would end the value, so it is escaped on top of what
 * escapeText does.
 */
const escapeAttribute = (text: string) => escapeText(text).replace(/"/g, '&quot;')

const telegram: Dialect = {
  strong: (content) => `<b>${content}</b>`,
  emphasis: (content) => `<i>${content}</i>`,
  strike: (content) => `<s>${content}</s>`,
  code: (text) => `<code>${escapeText(text)}</code>`,
  codeBlock(text, info) {
    // Only the first word of the fence's info counts: "ts title=x" gives language-ts. A blank info
    // gives an empty string and no class.
    const language = info.trim().split(/\s+/)[0]
    const attribute = language ? ` class="language-${escapeAttribute(language)}"` : ''
    return `<pre><code${attribute}>${escapeText(text)}</code></pre>`
  },
  link: (href, content) => (LINK.test(href) ? `<a href="${escapeAttribute(href)}">${content}</a>` : undefined),
  // Telegram takes no quote inside another.
  quote: (content) => `<blockquote>${content.replace(/<\/?blockquote>/g, '')}</blockquote>`,
}

/** Telegram's HTML, of any length: the service splits it into messages. */
export function markdownToTelegramHtml(markdown: string): string {
  try {
    return convertMarkdown(markdown, telegram)
  } catch (error) {
    console.warn('markdownToTelegramHtml: lexer/render failed, falling back to plain text', error)
    return escapeText(markdown)
  }
}
