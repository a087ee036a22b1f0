/**
 * Colours code by classes, a line at a time. The grammar's state after a line is kept, so code that is still being
 * written is coloured once. The engine and a language's grammar come with the first code that needs them; until then it
 * is plain.
 */
import { escapeHtml } from './html.ts'
import { loadGrammar } from './languages.ts'
import { childAt, PARTS } from './sheets.ts'

/** What the grammar remembers from one line to the next; only the engine looks inside. */
type LineState = object | undefined
export type LineHighlighter = (line: string, state: LineState) => { html: string; state: LineState }

/** Time for colouring before the window gets its turn again. */
const SLICE_MS = 8
/** No line takes a grammar so long, unless it gets lost in it. Only the first ones may, on a slow computer. */
const LOST_MS = 500
const LOST_LINES = 3

const highlighters = new Map<string, LineHighlighter>()
const loading = new Map<string, Promise<string>>()
/**
 * The code that waits for its language. No function here may hold on to an element: a highlighter is kept for good, and
 * with it everything that the function which made it has known.
 */
const waiting = new Map<string, Element[]>()
/** How far the code in an element is coloured: whole lines, and the state after them. */
const progress = new WeakMap<Element, { lines: number; state: LineState; next?: ReturnType<typeof setTimeout> }>()

/** Answers the language when there is nothing left to wait for; a language that can't be loaded stays plain. */
export function loadHighlighter(language: string): Promise<string> {
  let load = loading.get(language)
  if (!load) {
    load = Promise.all([import('./engine.ts'), loadGrammar(language)])
      .then(
        ([{ createHighlighter }, grammar]) => void highlighters.set(language, untilLost(createHighlighter(grammar))),
        (error: unknown) => console.warn(`[markdown] ${language} is shown without colours:`, error),
      )
      .then(() => language)
    loading.set(language, load)
  }
  return load
}

/** Colours the lines in a code element from where it stopped the last time. Each line is one child element. */
export function colourCode(code: Element, language: string): void {
  const highlight = highlighters.get(language)
  if (!highlight) {
    if (progress.has(code)) return
    progress.set(code, { lines: 0, state: undefined })
    waiting.set(language, [...(waiting.get(language) ?? []), code])
    void loadHighlighter(language).then(colourWaiting)
    return
  }
  let { lines, state, next } = progress.get(code) ?? { lines: 0, state: undefined }
  clearTimeout(next)
  const end = performance.now() + SLICE_MS
  for (let line = childAt(code, lines, PARTS); line;) {
    if (performance.now() > end) {
      next = setTimeout(colourCode, 0, code, language)
      break
    }
    const coloured = highlight(line.textContent.slice(0, -1), state)
    line.innerHTML = `${coloured.html}\n`
    line = childAt(code, lines + 1, PARTS)
    // The last line may still grow, so the next call begins with it again.
    if (!line) break
    state = coloured.state
    lines++
  }
  progress.set(code, { lines, state, next })
}

function colourWaiting(language: string): void {
  const codes = waiting.get(language) ?? []
  waiting.delete(language)
  if (highlighters.has(language)) for (const code of codes) colourCode(code, language)
}

/** Whoever makes a model write many such lines would make the window hang: after a few the language stays plain. */
export function untilLost(highlight: LineHighlighter): LineHighlighter {
  let lostLines = 0
  return (line, state) => {
    if (lostLines === LOST_LINES) return { html: escapeHtml(line), state: undefined }
    const startedAt = performance.now()
    const coloured = highlight(line, state)
    if (performance.now() - startedAt > LOST_MS) lostLines++
    return coloured
  }
}
