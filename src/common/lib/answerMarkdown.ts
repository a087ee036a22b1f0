/**
 * Reads Markdown as models write it, for the eye and for the ear. Signs that the standard would take out of a sentence, and
 * that are no markup there, stay: "1~2 tablets" may not become 12. And what the standard wants beside emphasis and addresses,
 * blanks, isn't written in all languages. The page for phones loads this file too, with `marked` and nothing else beside it.
 */
import { Tokenizer } from 'marked'

/** Letters of languages that write no blanks between words, and their marks. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}\u3000-\u303F\uFF00-\uFFEF“”‘’]/u
const BOLD = /^\*\*([^\s*](?:[^*\n]*[^\s*])?)\*\*(?!\*)/
const IN_WORD = /[\p{Script=Latin}\d*)][\p{Script=Latin}\d*(]/u
/** They end a sentence there, or a part of it, and no address. */
const FULL_WIDTH_MARK = /[，。、；：！？（）《》「」『』【】“”]/
const CODE = /(`+)[^`\n]+\1(?!`)/g
const BAR = /(?<!\\)\|/g

/** For one reading. */
export class AnswerTokenizer extends Tokenizer {
  /**
   * Letters that may still be searched for the end of an emphasis: every open one searches all that follows. Hundreds of pages
   * with emphasis in every line need less; some answers of 30 KB would hold up the window for seconds.
   */
  #searchable = 10_000_000

  override emStrong(source: string, masked: string, before = '') {
    this.#searchable -= source.length
    if (this.#searchable < 0) return undefined
    // Code and links may hold stars of their own: they are masked.
    const raw = source.slice(0, BOLD.exec(masked.slice(-source.length))?.[0].length ?? 0)
    const text = raw.slice(2, -2)
    if (raw && UNSPACED.test(before + text.charAt(0) + text.slice(-1) + source.charAt(raw.length))) {
      return { type: 'strong' as const, raw, text, tokens: this.lexer.inlineTokens(text) }
    }
    const found = super.emStrong(source, masked, before)
    // 3*4 and 5*6 are products, 2**3 is a power, and Lehrer*innen a word.
    const inside = found?.type === 'em' ? IN_WORD : /\d\d/
    return found && inside.test(before + source.charAt(found.raw.length)) ? undefined : found
  }

  /** From 2~3 days to 5~6. */
  override del(source: string, masked: string, before?: string) {
    return source.startsWith('~~') ? super.del(source, masked, before) : undefined
  }

  override url(source: string) {
    const found = super.url(source)
    // A package's version, and no address of mail.
    if (found?.href.startsWith('mailto:') && /\d$/.test(found.raw)) return undefined
    const end = found?.raw.search(FULL_WIDTH_MARK) ?? -1
    return end < 0 ? found : super.url(source.slice(0, end))
  }

  /** A bar within code borders no cell, unless the row needs it. */
  override table(source: string) {
    const found = super.table(source)
    if (!found) return undefined
    const lines = found.raw.split('\n')
    const most = lines[0]!.split(BAR).length
    const escaped = lines.map((line) =>
      line.split(BAR).length > most ? line.replace(CODE, (code) => code.replace(BAR, '\\|')) : line,
    )
    return escaped.every((line, index) => line === lines[index])
      ? found
      : { ...super.table(escaped.join('\n'))!, raw: found.raw }
  }
}
