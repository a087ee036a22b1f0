/**
 * The one gate for HTML that comes from Markdown. A model writes that Markdown, so only what is on the list is shown,
 * and nothing of it runs.
 */
import DOMPurify, { type Config } from 'dompurify'
import { frameOutsidePictures } from './outsidePictures.ts'

const MARKDOWN_CONFIG: Config = {
  ALLOWED_TAGS: [
    'p',
    'br',
    'strong',
    'b',
    'em',
    'i',
    'u',
    's',
    'del',
    'ins',
    'mark',
    'sub',
    'sup',
    'span',
    'div',
    'h1',
    'h2',
    'h3',
    'h4',
    'h5',
    'h6',
    'ul',
    'ol',
    'li',
    'pre',
    'code',
    'a',
    'img',
    'blockquote',
    'hr',
    'table',
    'thead',
    'tbody',
    'tfoot',
    'tr',
    'th',
    'td',
    'button',
  ],
  ALLOWED_ATTR: [
    'class',
    'id',
    'title',
    'href',
    'target',
    'rel',
    'src',
    'alt',
    'width',
    'height',
    'data-code',
    'style',
    'colspan',
    'rowspan',
  ],
  ALLOW_DATA_ATTR: true,
  ALLOW_ARIA_ATTR: false,
  // A known scheme, or no scheme at all. The sanitizer takes white space and control characters out before it asks, as
  // browsers do, so "java<tab>script:" doesn't pass.
  ALLOWED_URI_REGEXP: /^(?:(?:ftps?|https?|mailto|tel|callto|cid|xmpp|zmbx-media):|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
}

export function sanitizeMarkdown(html: string): DocumentFragment {
  const nodes =
    DOMPurify.sanitize(html, { ...MARKDOWN_CONFIG, RETURN_DOM_FRAGMENT: true }) ?? document.createDocumentFragment()
  frameOutsidePictures(nodes)
  return nodes
}
