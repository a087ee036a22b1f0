/** An answer as it is read aloud: its words, without what Markdown puts around them. Code isn't read at all. */
import { Lexer, type Token, type Tokens } from 'marked'
import { AnswerTokenizer } from '../answerMarkdown.ts'

/**
 * The lexer splits the text into blocks, which are spoken one by one and then tidied. If it
 * throws, cruder patterns do the work, so that there is still something to read.
 */
export function markdownToSpeechText(markdown: string): string {
  try {
    const lexer = new Lexer({ gfm: true, breaks: true, tokenizer: new AnswerTokenizer() })
    return tidy(speakBlocks(lexer.lex(markdown)))
  } catch (error) {
    console.warn('markdownToSpeechText: lexing failed, using regex fallback', error)
    return tidy(stripMarkdown(markdown))
  }
}

/**
 * Blocks that say nothing, such as code, are dropped before joining, so they leave no gap.
 */
function speakBlocks(blocks: Token[]): string {
  return blocks
    .map((block) => speakBlock(block).trim())
    .filter(Boolean)
    .join('\n\n')
}

function speakBlock(block: Token): string {
  switch (block.type) {
    case 'text':
      return block.tokens ? speakInline(block.tokens) : block.raw
    case 'blockquote':
      return speakBlocks(block.tokens ?? [])
    case 'list':
      return (block as Tokens.List).items.map((item) => speakBlocks(item.tokens)).join('\n')
    case 'table': {
      const { header, rows } = block as Tokens.Table
      return [header, ...rows].map((row) => row.map(({ tokens }) => speakInline(tokens)).join(', ')).join('\n')
    }
    case 'code':
    case 'html':
      return ''
    default:
      // Headings and paragraphs speak their inline tokens; rules and blank space have none and
      // stay silent.
      return 'tokens' in block && block.tokens ? speakInline(block.tokens) : ''
  }
}

function speakInline(tokens: Token[]): string {
  return tokens.map(speakToken).join('')
}

function speakToken(token: Token): string {
  if (token.type === 'br') return '\n'
  // Within a table it is the only way to begin a new line.
  if (token.type === 'html') return /^<br\b/i.test(token.raw) ? ' ' : ''
  // Nested tokens go first, because the text of a link or of bold words still holds the markup
  // inside it.
  if ('tokens' in token && token.tokens) return speakInline(token.tokens)
  return 'text' in token ? String(token.text) : ''
}

/**
 * Blanks at line ends go first, so that lines of nothing but blanks count as empty in the next
 * step.
 */
function tidy(text: string): string {
  return text
    .replace(/[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/**
 * The order matters: fences go before single backticks, which would pair up inside them, and
 * images before links, which would leave their "!" behind.
 */
function stripMarkdown(markdown: string): string {
  return markdown
    .replace(/```[\s\S]*?```/g, ' ')
    .replace(/`([^`]*)`/g, '$1')
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^ {0,3}#{1,6}\s+/gm, '')
    .replace(/^ {0,3}>\s?/gm, '')
    .replace(/^ {0,3}(?:[-*+]|\d+\.)\s+/gm, '')
    .replace(/[*_]|~~/g, '')
}
