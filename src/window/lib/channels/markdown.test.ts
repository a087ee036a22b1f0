/*
 * Runs the same Markdown through the Telegram and the Slack converter and compares both results
 * with fixed texts. The table goes through emphasis, links, lists, quotes, tables and code, along
 * with the escaping of signs that the messengers would read as markup. Two further tests hold that
 * a long text comes through whole, and that the small HTML snippets become Slack's markup by a
 * function of their own.
 */
import { expect, test } from 'vitest'
import { htmlSnippetToSlackMrkdwn, markdownToSlackMrkdwn } from './slackMarkdown.ts'
import { markdownToTelegramHtml } from './telegramMarkdown.ts'

// Each row is the Markdown, then Telegram's HTML, then Slack's text. A change to the shared
// conversion usually shows in both columns, one to a dialect in its own column alone.
test.each([
  ['a **b** *c* ~~d~~ `e<f`', 'a <b>b</b> <i>c</i> <s>d</s> <code>e&lt;f</code>', 'a *b* _c_ ~d~ `e&lt;f`'],
  ['# Head\ntext', '<b>Head</b>\n\ntext', '*Head*\n\ntext'],
  [
    '[docs](https://a.b/?x=1&y="2") [here](notes.md) [js](javascript:alert)',
    '<a href="https://a.b/?x=1&amp;y=&quot;2&quot;">docs</a> here js',
    '<https://a.b/?x=1&y="2"|docs> here js',
  ],
  ['1 < 2 && <b>raw</b>', '1 &lt; 2 &amp;&amp; &lt;b&gt;raw&lt;/b&gt;', '1 &lt; 2 &amp;&amp; &lt;b&gt;raw&lt;/b&gt;'],
  ['```js title=x\na < b\n```', '<pre><code class="language-js">a &lt; b</code></pre>', '```\na &lt; b\n```'],
  ['3. x\n4. y\n   - z', '3. x\n4. y\n  • z', '3. x\n4. y\n  • z'],
  [
    '1. **Open** it\n\n   Turn it left.\n2. Shut it:\n   ```\n   off\n   ```',
    '1. <b>Open</b> it\nTurn it left.\n2. Shut it:\n<pre><code>off</code></pre>',
    '1. *Open* it\nTurn it left.\n2. Shut it:\n```\noff\n```',
  ],
  ['## **Leek** soup', '<b>Leek soup</b>', '*Leek soup*'],
  ['- [x] done\n- [ ] open', '☑ done\n☐ open', '☑ done\n☐ open'],
  ['> a\n>\n> b', '<blockquote>a\n\nb</blockquote>', '> a\n>\n> b'],
  ['> a\n> > b', '<blockquote>a\n\nb</blockquote>', '> a\n>\n> > b'],
  ['| a | b |\n| - | - |\n| 1 | <2 |', 'a | b\n1 | &lt;2', 'a | b\n1 | &lt;2'],
  ['one\ntwo\n\n\n\nthree', 'one\ntwo\n\nthree', 'one\ntwo\n\nthree'],
  ['```\na\n\n\nb\n```', '<pre><code>a\n\n\nb</code></pre>', '```\na\n\n\nb\n```'],
  ['**价格：**1~2元，3~4元', '<b>价格：</b>1~2元，3~4元', '*价格：*1~2元，3~4元'],
  ['5*3*2 is *not* 30.', '5*3*2 is <i>not</i> 30.', '5*3*2 is _not_ 30.'],
  ['', '', ''],
])('%j in the markup of messengers', (markdown, telegram, slack) => {
  expect([markdownToTelegramHtml(markdown), markdownToSlackMrkdwn(markdown)]).toEqual([telegram, slack])
})

test('a long answer keeps its markup and its end', () => {
  // 9000 letters after the markup: the converters themselves must not shorten anything.
  const long = `**b** & ${'x'.repeat(9000)}`
  expect(markdownToTelegramHtml(long)).toBe(`<b>b</b> &amp; ${'x'.repeat(9000)}`)
  expect(markdownToSlackMrkdwn(long)).toBe(`*b* &amp; ${'x'.repeat(9000)}`)
})

// The last piece, `&amp;lt;`, has to come out as `&lt;`: entities are decoded by one level, not
// two.
test('the small HTML of the Home Agent in Slack', () => {
  expect(
    htmlSnippetToSlackMrkdwn(
      '<b>Hi</b> <i>you</i><br><code>/new</code> <a href="https://a.b">go</a> <u>1 &lt; 2</u> &amp;lt;',
    ),
  ).toBe('*Hi* _you_\n`/new` <https://a.b|go> 1 < 2 &lt;')
})
