// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { beforeAll, expect, test, vi } from 'vitest'
import { loadHighlighter } from '../../lib/markdown/highlight.ts'
import MarkdownRenderer from './MarkdownRenderer.vue'

/** The grammar engine unpacks itself through a stream, which this test's page lacks. The first code that is drawn loads it. */
beforeAll(async () => {
  // Takes the Blob class of Node in place of the page's own, before any test draws code.
  vi.stubGlobal('Blob', (await vi.importActual<{ Blob: typeof Blob }>('node:buffer')).Blob)
})

test('text that grows leaves what stands there alone', async () => {
  const view = mount(MarkdownRenderer, { props: { content: 'one\n\n- a\n- b\n' } })
  const [paragraph, list] = view.element.children
  const [first] = list!.children

  await view.setProps({ content: 'one\n\n- a\n- b\n- c\n\ntwo' })
  expect(view.element.innerHTML).toBe(
    '<p dir="auto">one</p><ul dir="auto"><li>a</li><li>b</li><li>c</li></ul><p dir="auto">two</p>',
  )
  // The list was taken before the update, so it equals the present one only if the third item was
  // added to that same element.
  expect([view.element.children[0], view.element.children[1], list!.children[0]]).toEqual([paragraph, list, first])

  await view.setProps({ content: '# other' })
  expect(view.element.innerHTML).toBe('<h1 dir="auto" aria-level="2">other</h1>')
})

// Each text breaks off inside a word, after the marked one. The rest arrives in the same text node
// or behind it, and 'three' shows that it was drawn.
test.each([
  ['a paragraph', 'one **two** thr', 'ee'],
  ['a list', '- zero\n- one **two** thr', 'ee\n- four'],
])('a passage that is marked stays marked while %s grows', async (_, content, more) => {
  const view = mount(MarkdownRenderer, { props: { content }, attachTo: document.body })
  // A selection hangs on the nodes it was made in. Were the strong element replaced while the text
  // grows, the selection would be lost.
  getSelection()!.selectAllChildren(view.get('strong').element)
  await view.setProps({ content: content + more })
  expect([view.text().includes('three'), String(getSelection())]).toEqual([true, 'two'])
  view.unmount()
})

test('tags are text, a single line break breaks, and code names its language', () => {
  const view = mount(MarkdownRenderer, { props: { content: '<script>x</script>\nnext <b>line</b>' } })
  expect(view.element.innerHTML).toBe(
    '<p dir="auto">&lt;script&gt;x&lt;/script&gt;<br>next &lt;b&gt;line&lt;/b&gt;</p>',
  )
  // Only the first word after the fence counts, in capitals: 'Py title=a' gives PY. A word that
  // isn't a language name and an indented block without any both give PLAINTEXT.
  const code = mount(MarkdownRenderer, { props: { content: '```Py title=a\n1\n```\n```<i>\n2\n```\n\n    indented' } })
  expect(code.findAll('.code-head > span').map((name) => name.text())).toEqual(['PY', 'PLAINTEXT', 'PLAINTEXT'])
})

test('what may still become anything is waited for, until the text is complete', async () => {
  // A lone dash under a line may become a list item or turn that line into a heading, so it is
  // held back while the text grows.
  const view = mount(MarkdownRenderer, { props: { content: 'Steps:\n-', growing: true } })
  expect(view.element.innerHTML).toBe('<p dir="auto">Steps:</p>')
  // Now nothing can follow, and by the rules of Markdown the dash makes the line above a
  // second-level heading.
  await view.setProps({ growing: false })
  expect(view.find('h2').text()).toBe('Steps:')
})

test('code in a list keeps its coloured lines while it grows', async () => {
  // With the grammar loaded beforehand, the colours are there at the first drawing.
  await loadHighlighter('python')
  const view = mount(MarkdownRenderer, { props: { content: '1. Write:\n   ```py\n   x = "a"\n   y' } })
  const string = view.get('.code-string').element
  await view.setProps({ content: '1. Write:\n   ```py\n   x = "a"\n   y = "b"\n   z' })
  expect(view.findAll('.code-string').map(({ element }) => element.textContent)).toEqual(['"a"', '"b"'])
  // toBe compares identity: the first string keeps its very element, so finished lines aren't
  // drawn anew.
  expect(view.get('.code-string').element).toBe(string)
})

test('code is coloured while it is written, and copied as it was written', async () => {
  await loadHighlighter('python')
  // As on a busy machine: each line takes so long that colouring has to make breaks.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  let time = 0
  // Each look at the clock costs 5 ms, so any time limit is soon used up and the rest of the work
  // is put off to a timer.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (time += 5))
  const onCopy = vi.fn()
  const view = mount(MarkdownRenderer, { props: { content: '```py\nx = "é"\n', onCopy } })
  // The text grows through the awkward states: a string that is opened but not closed, the same
  // one closed two lines later, and at last the closing fence.
  for (const content of [
    '```py\nx = "é"\n"""',
    '```py\nx = "é"\n"""a\n\nb"""\ny\n',
    '```py\nx = "é"\n"""a\n\nb"""\ny\n```',
  ]) {
    await view.setProps({ content })
  }
  // Runs the colouring that was put off; until then some lines may still be plain.
  vi.runAllTimers()
  vi.useRealTimers()
  clock.mockRestore()
  // A string over several lines gets a span on each line that has text, so '"""a' and 'b"""' come
  // apart.
  expect(view.findAll('.code-comment, .code-string').map((span) => span.text())).toEqual(['"é"', '"""a', 'b"""'])
  await view.get('.copy-code').trigger('click')
  // The copy keeps the empty line inside the string but not the line break before the closing
  // fence.
  expect(onCopy).toHaveBeenCalledExactlyOnceWith('x = "é"\n"""a\n\nb"""\ny')
})

test.each([
  ['a paragraph', '', 'line', 'p'],
  ['a list', '', '- line', 'ul'],
  ['a list in a list', '- first\n', '  - line', 'ul ul'],
  ['code', '```\n', 'line', 'code'],
  ['a table', '| line |\n|---|\n', '| line', '.wide'],
  ['a table in a list', '- | line |\n  |---|\n', '  | line', '.wide'],
])('no element gets more than a few hundred children, however many lines %s has', async (_, head, line, selector) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const text = (lines: number) => head + Array.from({ length: lines }, (_, index) => `${line} ${index}`).join('\n')
  const whole = mount(MarkdownRenderer, { props: { content: text(6000) } })
  const growing = mount(MarkdownRenderer, { props: { content: text(250) } })
  // What is too much for one drawing comes with the next ones.
  expect(whole.element.textContent).not.toContain('5999')
  // Growing by small and large steps, and before the put-off drawing has run, must end in the same
  // markup as drawing all at once.
  for (const lines of [270, 700, 6000]) await growing.setProps({ content: text(lines) })
  vi.runAllTimers()
  vi.useRealTimers()
  expect(growing.element.innerHTML).toBe(whole.element.innerHTML)
  expect(whole.element.textContent.match(/\d+/g)?.map(Number)).toEqual(
    Array.from({ length: 6000 }, (_, index) => index),
  )
  // Text nodes count too, and the container is measured along with everything inside it, so lines
  // have to be grouped at every level.
  const most = Math.max(...whole.findAll(`${selector}, ${selector} *`).map(({ element }) => element.childNodes.length))
  expect(most).toBeLessThan(300)
})

test('a line in which its grammar would get lost stays plain', async () => {
  await loadHighlighter('markdown')
  // A run of 1500 backticks is more than the grammar can take in one line; the text must come out
  // whole all the same.
  const line = `a ${'`'.repeat(1500)}`
  const view = mount(MarkdownRenderer, { props: { content: `~~~md\n${line}\n~~~` } })
  expect(view.get('code').text()).toBe(line)
})

test('markup that can’t be read is shown as text, with its tags', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const view = mount(MarkdownRenderer, { props: { content: 'fine' } })
  // Nested more deeply than the parser can follow.
  const quotes = '>'.repeat(20_000)
  await view.setProps({ content: `${quotes}\n<b style="position:fixed">b</b>` })
  // The fallback has no paragraph: both lines stand as escaped text with a break between them, and
  // the style remains text instead of becoming an attribute.
  expect(view.element.innerHTML).toBe(`${'&gt;'.repeat(20_000)}<br>&lt;b style="position:fixed"&gt;b&lt;/b&gt;`)
  await view.setProps({ content: 'fine again' })
  expect(view.element.innerHTML).toBe('<p dir="auto">fine again</p>')
  // One failure gives one log entry, and the next readable text is drawn as usual.
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
})
