/** The grammar engine. Only ./highlight.ts loads it, with the first code that is shown. */
import { createOnigurumaEngine } from '@shikijs/engine-oniguruma'
import wasm from '@shikijs/engine-oniguruma/wasm-inlined'
import { codeToTokensBase, createShikiPrimitive, getLastGrammarStateFromMap } from '@shikijs/primitive'
import type { GrammarState, LanguageRegistration } from '@shikijs/primitive'
import type { LineHighlighter } from './highlight.ts'
import { escapeHtml } from './html.ts'

/** The engine tells a token's kind by the colour that a theme gives it, so these colours stand for classes. */
const KINDS: Record<string, { name: string; scope: string[] }> = {
  '#000001': { name: 'comment', scope: ['comment', 'punctuation.definition.comment', 'markup.quote'] },
  '#000002': {
    name: 'string',
    scope: ['string', 'punctuation.definition.string', 'constant.other.symbol', 'markup.inserted', 'markup.raw'],
  },
  '#000003': {
    name: 'keyword',
    scope: ['keyword', 'storage', 'entity.name.tag', 'support.type.property-name', 'markup.heading'],
  },
  '#000004': { name: 'value', scope: ['constant.numeric', 'constant.language', 'variable.language', 'markup.deleted'] },
  '#000005': { name: '', scope: ['keyword.operator', 'storage.type.function.arrow', 'punctuation'] },
}
const THEME = 'kinds'
/** Longer lines are data, not something to read. Some grammars need minutes for one of 2000 well-chosen letters. */
const LONGEST_LINE = 300

const engine = createShikiPrimitive({
  engine: await createOnigurumaEngine(wasm),
  langs: [],
  themes: [
    {
      name: THEME,
      type: 'dark',
      fg: '#000000',
      bg: '#ffffff',
      settings: Object.entries(KINDS).map(([foreground, { scope }]) => ({ scope, settings: { foreground } })),
    },
  ],
})

export function createHighlighter(grammar: LanguageRegistration[]): LineHighlighter {
  engine.loadLanguageSync(grammar)
  const options = { lang: grammar.at(-1)!.name, theme: THEME, tokenizeMaxLineLength: LONGEST_LINE }
  return (line, state) => {
    const tokens = codeToTokensBase(engine, line, { ...options, grammarState: state as GrammarState | undefined })
    const html = tokens[0]!.map(({ content, color }) => {
      const kind = KINDS[color?.toLowerCase() ?? '']?.name
      return kind ? `<span class="code-${kind}">${escapeHtml(content)}</span>` : escapeHtml(content)
    })
    return { html: html.join(''), state: getLastGrammarStateFromMap(tokens) }
  }
}
