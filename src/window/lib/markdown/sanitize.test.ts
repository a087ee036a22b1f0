// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { sanitizeMarkdown } from './sanitize.ts'

function clean(html: string): string {
  const page = document.createElement('div')
  page.append(sanitizeMarkdown(html))
  return page.innerHTML
}

test.each([
  ['javascript:alert(1)', false],
  ['java\tscript:alert(1)', false],
  [' javascript:alert(1)', false],
  ['JaVaScRiPt:alert(1)', false],
  ['vbscript:x', false],
  ['sms:+1', false],
  ['file:///etc/passwd', false],
  ['HTTPS://example.org', true],
  ['mailto:a@example.org', true],
  ['tel:+1', true],
  ['zmbx-media://media/a.png', true],
  ['#note', true],
  ['images/a.png', true],
])('a link to %j keeps its address: %j', (href, kept) => {
  const html = clean(`<a href="${href}">text</a>`)
  expect(html.includes('href')).toBe(kept)
  expect(html).toContain('text')
})

test('what the parser makes stays, what runs or isn’t on the list goes', () => {
  expect(
    clean(
      '<div class="code" style="color:red" data-any="1"><button class="copy-code hidden" data-code="YQ==" onclick="x()" aria-label="y">Copy</button></div>' +
        '<script>x()</script><iframe src="https://example.org"></iframe><form><input></form><svg onload="x()"></svg>' +
        '<img src="zmbx-media://media/a.png" onerror="x()" alt="a">',
    ),
  ).toBe(
    '<div class="code" style="color:red" data-any="1"><button class="copy-code hidden" data-code="YQ==">Copy</button></div>' +
      '<img src="zmbx-media://media/a.png" alt="a">',
  )
  expect(clean('')).toBe('')
})
