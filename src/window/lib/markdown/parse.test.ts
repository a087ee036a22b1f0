// @vitest-environment node
import { expect, test } from 'vitest'
import { loadHighlighter } from './highlight.ts'
import { parse } from './parse.ts'

/**
 * `atob` gives one character per byte, so "é" comes out as two; the bytes are gathered first and
 * then decoded as UTF-8. Throws when the HTML carries no `data-code`.
 */
function sourceOf(html: string): string {
  return new TextDecoder().decode(
    Uint8Array.from(atob(/data-code="([^"]*)"/.exec(html)![1]!), (byte) => byte.charCodeAt(0))
  )
}

test('tags are text, and a single line break breaks', () => {
  expect(parse('<script>x</script>\nnext <b>line</b>').trim()).toBe(
    '<p>&lt;script&gt;x&lt;/script&gt;<br>next &lt;b&gt;line&lt;/b&gt;</p>'
  )
})

test('code in an unknown language stands in a frame with its source', () => {
  const html = parse('```<i>\nprint("é 漢")\n  \n```')
  expect(html).toContain('<span>PLAINTEXT</span>')
  expect(html).toContain('copy-code hidden')
  // The last line of blanks belongs to the code and is kept.
  expect(sourceOf(html)).toBe('print("é 漢")\n  ')
})

test('code in a known language carries its name, and classes once the grammar is there', async () => {
  // Awaited first, because `parse` is synchronous: without the grammar it would only start loading
  // it and answer uncoloured code.
  await loadHighlighter('python')
  const html = parse('```Py title=a\nx = "a"  # note\n```')
  expect(html).toContain('<span>PY</span>')
  expect(html).toContain('<span class="code-comment"># note</span>')
  expect(html).toContain('<span class="code-string">&quot;a&quot;</span>')
})
