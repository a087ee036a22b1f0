/*
 * Holds readMarkdown to two promises: a reading continued from the one before gives the same HTML
 * as reading the whole text at once, and only a short tail is read again. Further cases pin single
 * rules of the dialect by the HTML they give, and the last test bounds the time for input that is
 * costly to parse.
 */
import { expect, test } from 'vitest'
import { readMarkdown, type MarkdownReading } from './blocks.ts'

/**
 * The definitions of ref and there stand below their use, so the step that brings them in makes
 * readMarkdown start over from the whole text.
 */
const ANSWER = `# Title

Intro with **bold**, a [link](https://example.org) and \`code\`
on a second line.
Setext
---

- one
- two
  with a lazy
continuation

  and a second paragraph
- three
  - nested
  - items
    1. deep
* other list

3. third
4. fourth

   \`\`\`js
   const a = 1

   \`\`\`
5. fifth

| a | b |
|---|--:|
| 1 | 2 |
| x \\| y | \`z\` |
not a row? it is

~~~python title=x
def f():

    return "\`\`\`"

~~~
text right after
\`\`\`
no language

\`\`\`
> quote
> - in it
lazy

    indented code

    goes on

***
- [ ] open
- [x] done
<div>**html**</div> and <br> stay text
See [here][ref] and [there].

[ref]: https://example.org/a "Title"
[there]: /b
- 
- a
-
`

/**
 * Joins the parts bare, without the sheets that htmlOf puts around them, so only content is
 * compared.
 */
function html({ blocks }: MarkdownReading): string[] {
  return blocks.map(({ open, parts, close }) => open + parts.join('') + close)
}

test.each([1, 2, 3, 7, 40])(
  'an answer that arrives %i characters at a time reads like the whole, at every moment',
  (step) => {
    let reading: MarkdownReading | undefined
    // The end may run past the text by less than a step; slice stops at the last character, so the
    // final round reads the whole answer.
    for (let end = step; end < ANSWER.length + step; end += step) {
      const text = ANSWER.slice(0, end)
      reading = readMarkdown(text, reading)
      expect(html(reading), JSON.stringify(text.slice(-60))).toEqual(html(readMarkdown(text)))
    }
  },
)

test.each([
  ['paragraphs', '', 'Some **words** to read.\n\n'],
  ['list', '', '- an item\n'],
  ['list with gaps', '', '1. an item\n\n   and more of it\n\n'],
  ['table', '| a | b |\n|---|---|\n', '| one | two |\n'],
  ['code', '```html\n', '<p class="a">text</p>\n'],
])('the end of a long answer is all that is read again: %s', (_kind, head, line) => {
  let reading = readMarkdown(head)
  for (let count = 1; count <= 500; count++) {
    const before = reading
    reading = readMarkdown(head + line.repeat(count), before)
    // This much is read again by the next call, besides its new text. For the table it stays at 34
    // characters: 20 of head and 14 of the last row.
    expect(reading.head.length + reading.rest.length).toBeLessThan(100)
    // What one reading calls settled must come out the same in the next.
    expect(reading.blocks.slice(0, before.settled)).toEqual(before.blocks.slice(0, before.settled))
  }
  expect(html(reading)).toEqual(html(readMarkdown(head + line.repeat(500))))
})

test.each([
  [
    'a cell breaks its lines by the tag',
    '| a |\n|---|\n| 10 €<br>`<br>` |',
    '<td>10 €<br><code>&lt;br&gt;</code></td>',
  ],
  ['no blank follows what is bold in Chinese', '**注意：**请先备份。', '<strong>注意：</strong>请先备份。'],
  [
    'nor stands one before it, or a letter behind it',
    '名著**《红楼梦》**、**《西游记》**，**价格：**100元',
    '名著<strong>《红楼梦》</strong>、<strong>《西游记》</strong>，<strong>价格：</strong>100元',
  ],
  ['code in it may hold stars', '**见`a**b`**，好', '<strong>见<code>a**b</code></strong>，好'],
  ['an address ends with the Chinese sentence', '见https://a.b/c。谢谢', '>https://a.b/c</a>。谢谢'],
  ['a wave is a range', '每次1~2片，每日2~3次, ~~old~~', '1~2片，每日2~3次, <del>old</del>'],
  [
    'a star between numbers is a product',
    '3*4=12, 5*6=30, a*b, 2*(a+b)*c, 2**3, 4**2, (*so*)',
    '3*4=12, 5*6=30, a*b, 2*(a+b)*c, 2**3, 4**2, (<em>so</em>)',
  ],
  [
    'a bar in code borders no cell',
    '| a | b |\n|---|---|\n| `||` | or |\n| ` | `c` |',
    '<td><code>||</code></td><td>or</td></tr><tr><td>`</td><td><code>c</code></td>',
  ],
  [
    'a star may stand in a word',
    'Schüler*innen, employé*es et employé*es',
    '<p>Schüler*innen, employé*es et employé*es</p>',
  ],
  ['a version is no address of mail', 'react@18.2.0', '<p>react@18.2.0</p>'],
])('%s', (_, source, expected) => {
  // A fragment is enough; the cases that include the paragraph's tags pin its whole content.
  expect(html(readMarkdown(source)).join('')).toContain(expected)
})

test.each(['1.**', '*a_'])('32 KB of %s are read in a moment', (piece) => {
  const before = process.cpuUsage()
  readMarkdown(piece.repeat(8000))
  // CPU time comes in microseconds, so the limit is two seconds; time spent waiting for other
  // programs doesn't count.
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(2000)
})
