/** Reads an answer's Markdown into tokens. */
import { Lexer, type Links, type Token } from 'marked'
import { AnswerTokenizer } from '../../../common/lib/answerMarkdown.ts'

/** Tags aren't Markdown here: they stay the text that they are. */
class TextTokenizer extends AnswerTokenizer {
  override html(): undefined {}
  override tag(): undefined {}
}

/** Reads the source into top-level tokens; `links` are definitions that stand elsewhere. */
export function readTokens(source: string, links: Links = {}): Token[] {
  const lexer = new Lexer({ gfm: true, breaks: true, tokenizer: new TextTokenizer() })
  Object.assign(lexer.tokens.links, links)
  return lexer.lex(source)
}
