// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { sanitizeMarkdown } from './sanitize.ts'

/**
 * A fragment has no `innerHTML`, so the nodes are moved into an element to be read as text.
 */
function clean(html: string): string {
  const page = document.createElement('div')
  page.append(sanitizeMarkdown(html))
  return page.innerHTML
}

// An address passes with a listed scheme, with a first character that is no letter ("#note"), or
// when its leading letters end in something other than a colon ("images/" does, "sms:" doesn't).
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
  // Only the attribute goes when an address is refused; the link's element and text stay.
  expect(html.includes('href')).toBe(kept)
  expect(html).toContain('text')
})

test('what the parser makes stays, what runs or isn’t on the list goes', () => {
  // The style survives here because it names neither a url nor an image; one that did would be
  // removed whole.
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

// The host is judged after the URL parser has normalised it: 2130706433 is 127 × 16777216 + 1,
// hence 127.0.0.1. The parser also reads a backslash as a slash, so "/\example.org" leads out just
// as "//example.org" does.
test.each([
  ['https://example.org/a.png?chat=secret', 'button', 'Map — Show the image from example.org'],
  ['http://127.0.0.1:39101/a.png', 'span', 'Map — An image on 127.0.0.1, which is on your own network, is not loaded'],
  ['http://localhost.:39101/a.png', 'span', expect.stringContaining('own network') as string],
  ['http://2130706433/a.png', 'span', expect.stringContaining('127.0.0.1') as string],
  ['http://[::ffff:10.0.0.1]/a.png', 'span', expect.stringContaining('own network') as string],
  ['http://printer/a.png', 'span', expect.stringContaining('printer') as string],
  ['https://router.home.arpa/a.png', 'span', expect.stringContaining('router') as string],
  ['//example.org/a.png', 'button', 'Map — Show the image from example.org'],
  ['/\\example.org/a.png', 'button', 'Map — Show the image from example.org'],
  // A file that a model has made: the page has no such address.
  ['images/a.png', 'span', 'Map'],
])('a picture from elsewhere is not asked for: %s', (src, tag, text) => {
  // The address stands in a style as well, since a background would be fetched like a picture.
  const page = document.createElement('div')
  page.append(sanitizeMarkdown(`<p style="background: url(${src})"><img src="${src}" alt="Map"></p>`))
  const frame = page.querySelector('.outside-picture')
  // The leading null says that neither an image nor any style is left.
  expect([page.querySelector('img, [style]'), frame?.tagName.toLowerCase(), frame?.textContent]).toEqual([
    null,
    tag,
    text,
  ])
})

// The blank before "data:" and the capitals in "SVG" check that the parsed address is tested,
// regardless of case. The PNG stays, being neither a drawing nor fetched over HTTP.
test('a drawing within an answer, which may take the browser for ever, stays its name', () => {
  expect(clean('<img src=" data:image/SVG+xml,x" alt="Map"><img src="data:image/png;base64,AA==" alt="Photo">')).toBe(
    'Map<img src="data:image/png;base64,AA==" alt="Photo">',
  )
})
