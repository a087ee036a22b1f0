/*
 * Two ways lead to Slack's mrkdwn here: Markdown runs through convertMarkdown with the slack
 * dialect, while small HTML snippets are rewritten by a chain of regular expressions.
 */
import { convertMarkdown, escapeText, type Dialect } from './markdown.ts'
import { decodeEntities } from './rendering.ts'

const LINK = /^(https?|mailto|slack):/i

const slack: Dialect = {
  strong: (content) => `*${content}*`,
  emphasis: (content) => `_${content}_`,
  strike: (content) => `~${content}~`,
  code: (text) => `\`${escapeText(text)}\``,
  codeBlock: (text) => `\`\`\`\n${escapeText(text)}\n\`\`\``,
  // A | or > in the label would end it early, so each becomes a space: "a|b" reads "a b".
  link: (href, content) => (LINK.test(href) ? `<${href}|${content.replace(/[|>]/g, ' ')}>` : undefined),
  quote: quoteLines,
}

export function quoteLines(text: string): string {
  return text
    .split('\n')
    .map((line) => (line ? `> ${line}` : '>'))
    .join('\n')
}

/** Of any length: the service splits it into messages. */
export function markdownToSlackMrkdwn(markdown: string): string {
  try {
    return convertMarkdown(markdown, slack)
  } catch (error) {
    console.warn('markdownToSlackMrkdwn: lexer/render failed, falling back to plain text', error)
    return escapeText(markdown)
  }
}

/** The Home Agent's small HTML texts. */
export function htmlSnippetToSlackMrkdwn(snippet: string): string {
  // Links turn into <url|label> before the last replace strips the tags, because that one spares
  // only such forms. Entities are decoded afterwards, so an escaped bracket isn't taken for a tag.
  const text = snippet
    .replace(/<(b|strong)>(.*?)<\/\1>/gis, '*$2*')
    .replace(/<(i|em)>(.*?)<\/\1>/gis, '_$2_')
    .replace(/<code>(.*?)<\/code>/gis, '`$1`')
    .replace(/<a\s+href="([^"]*)"[^>]*>(.*?)<\/a>/gis, '<$1|$2>')
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<(?!(?:https?|mailto|slack):[^<>]*\|)[^>]+>/gi, '')
  return decodeEntities(text)
}
