/** Reads an answer's Markdown into tokens. */
import { Lexer, type Links, type MarkedOptions, type Token } from 'marked'
import { AnswerTokenizer } from '../../../common/lib/answerMarkdown.ts'

/** Tags aren't Markdown here: they stay the text that they are. */
class TextTokenizer extends AnswerTokenizer {
  /** Letters that may still be searched for the end of an emphasis: every open one searches all that follows. */
  searchable = 0

  override emStrong(source: string, masked: string, before?: string) {
    this.searchable -= source.length
    return this.searchable > 0 ? super.emStrong(source, masked, before) : undefined
  }

  override html(): undefined {}
  override tag(): undefined {}
}

/** Hundreds of pages with emphasis in every line need less; some answers of 30 KB would hold up the window for seconds. */
const SEARCHABLE = 10_000_000

const tokenizer = new TextTokenizer()
const options: MarkedOptions = { gfm: true, breaks: true, tokenizer }

/** Reads the source into top-level tokens; `links` are definitions that stand elsewhere. */
export function readTokens(source: string, links: Links = {}): Token[] {
  tokenizer.searchable = SEARCHABLE
  const lexer = new Lexer(options)
  Object.assign(lexer.tokens.links, links)
  return lexer.lex(source)
}
