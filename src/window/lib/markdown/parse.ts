/** Markdown to HTML in one go. What it answers goes through `sanitizeMarkdown` before it is shown. */
import { Renderer, type Tokens } from 'marked'
import { bytesToBase64 } from '../../../common/lib/base64.ts'
import { highlighterOf, loadHighlighter, type LineState } from './highlight.ts'
import { BlockRenderer, codeBlock, codeLines, readTokens, renderTokens } from './html.ts'
import { languageOf } from './languages.ts'

export function parse(markdown: string): string {
  for (const renderer of [new CodeFrameRenderer(), new Renderer()]) {
    try {
      return renderTokens(readTokens(markdown, {}), renderer)
    } catch {
      // Rather without the code's frame than not at all.
    }
  }
  return markdown
}

/** The copy button carries the code's source, and the code its colours once the grammar is there. */
class CodeFrameRenderer extends BlockRenderer {
  override code(token: Tokens.Code): string {
    const { open, parts, close } = codeBlock(token)
    const lines = codeLines(token.text)
    const source = bytesToBase64(new TextEncoder().encode(lines.join('\n')))
    const language = languageOf(token.lang)
    return (
      open.replace('<button ', `<button data-code="${source}" `) + (colour(lines, language) ?? parts).join('') + close
    )
  }
}

function colour(lines: string[], language: string | null): string[] | null {
  const highlight = language && highlighterOf(language)
  if (!highlight) {
    if (language) void loadHighlighter(language)
    return null
  }
  let state: LineState
  return lines.map((line) => {
    const coloured = highlight(line, state)
    state = coloured.state
    return `<span>${coloured.html}\n</span>`
  })
}
