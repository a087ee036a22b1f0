import { expect, test } from 'vitest'
import { readMarkdown, type MarkdownReading } from './blocks.ts'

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

function html({ blocks }: MarkdownReading): string[] {
  return blocks.map(({ open, parts, close }) => open + parts.join('') + close)
}

test.each([1, 2, 3, 7, 40])(
  'an answer that arrives %i characters at a time reads like the whole, at every moment',
  (step) => {
    let reading: MarkdownReading | undefined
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
    expect(reading.head.length + reading.rest.length).toBeLessThan(100)
    expect(reading.blocks.slice(0, before.settled)).toEqual(before.blocks.slice(0, before.settled))
  }
  expect(html(reading)).toEqual(html(readMarkdown(head + line.repeat(500))))
})

test.each(['1.**', '*a_'])('32 KB of %s are read in a moment', (piece) => {
  const before = process.cpuUsage()
  readMarkdown(piece.repeat(8000))
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(2000)
})
