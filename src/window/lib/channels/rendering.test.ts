/*
 * Renders the same message parts through the Telegram, Slack and home network adapters, and
 * compares drafts with finished answers. Further tests cover another language, pictures that
 * failed and the removal of media addresses. The adapters are the real ones, so a change in the
 * shared rendering shows up in several snapshots at once, and a change in one adapter's markup
 * only in its own.
 */
import { expect, test } from 'vitest'
import germanChannels from '../../i18n/channels/de.json'
import german from '../../i18n/de.json'
import { showLanguage } from '../texts.ts'
import type { RawPart } from './adapter.ts'
import { createLocalWebAdapter } from './lanAdapter.ts'
import { stripZmbxMediaReferences } from './rendering.ts'
import { createSlackAdapter } from './slackAdapter.ts'
import { createTelegramAdapter } from './telegramAdapter.ts'

/**
 * One part of each kind that matters: a step that shows nothing, a thought of 3500 - 1000 = 2500
 * ms, a finished picture, a search still running, and a text whose link only the window could
 * open. The angle brackets show what each channel escapes.
 */
const parts: RawPart[] = [
  { type: 'step-start' },
  {
    type: 'reasoning',
    text: 'Hm <1>',
    providerMetadata: { zmbx: { reasoningStarted: 1000, reasoningFinished: 3500 } },
  },
  { type: 'tool-comfyUI', state: 'output-available', input: { workflow: 'Fast', prompt: 'a <cat>' } },
  { type: 'tool-searchWeb', state: 'input-available' },
  { type: 'text', text: '**Done** [it](zmbx-media://a/b.png)' },
]

test('an answer that grows, and the same one when it is complete', () => {
  // Makes the page's control characters readable in the snapshots: U+0001 becomes `{1}`. Line
  // breaks lie above the limit and stay.
  const visible = (text: string) =>
    [...text].map((sign) => (sign < '\u0007' ? `{${sign.charCodeAt(0)}}` : sign)).join('')
  // The names on the left follow the order of the adapters, and each holds the draft first, then
  // the final text.
  const [telegram, slack, page] = [createTelegramAdapter(), createSlackAdapter(), createLocalWebAdapter()].map(
    (adapter) => [adapter.formatDraft(parts), adapter.formatFinal(parts)].map(visible),
  )
  expect(telegram).toMatchInlineSnapshot(`
    [
      "<blockquote>💭 Hm &lt;1&gt;</blockquote>

    ✅ Generating using preset <i>Fast</i>
    <i>a &lt;cat&gt;</i>

    🔧 Using Web search…

    <b>Done</b>",
      "<blockquote expandable>💭 <i>Thought for 2.5 seconds</i>

    Hm &lt;1&gt;</blockquote>

    ✅ Generated using preset <i>Fast</i>
    <i>a &lt;cat&gt;</i>

    🔧 Used Web search

    <b>Done</b>",
    ]
  `)
  expect(slack).toMatchInlineSnapshot(`
    [
      "> 💭 Hm <1>

    ✅ Generating using preset _Fast_
    _a <cat>_

    🔧 Using Web search…

    *Done*",
      "> 💭 _Thought for 2.5 seconds_
    >
    > Hm <1>

    ✅ Generated using preset _Fast_
    _a <cat>_

    🔧 Used Web search

    *Done*",
    ]
  `)
  // In the draft nothing stands between `{1}` and `{2}`, as the thought has no label yet; the
  // final text has its duration there.
  expect(page).toMatchInlineSnapshot(`
    [
      "{1}{2}Hm <1>{3}

    ✅ Generating using preset **Fast**
    {5}a <cat>{6}

    🔧 Using Web search…

    **Done**",
      "{1}Thought for 2.5 seconds{2}Hm <1>{3}

    ✅ Generated using preset **Fast**
    {5}a <cat>{6}

    🔧 Used Web search

    **Done**",
    ]
  `)
})

test('an answer in German has German names and figures', () => {
  showLanguage({ ...german, ...germanChannels })
  try {
    // The thought and the search by their places in `parts`, so a new entry before them would
    // shift what is tested here.
    const [thought, searched] = [parts[1]!, { ...parts[3]!, state: 'output-available' }]
    expect(createLocalWebAdapter().formatFinal([thought, searched])).toBe(
      '\u00012,5 Sekunden nachgedacht\u0002Hm <1>\u0003\n\n🔧 Websuche verwendet',
    )
  } finally {
    // The language is shared by the whole module, so it is set back even when the expectation
    // fails; later tests would read German otherwise.
    showLanguage(null)
  }
})

test('a picture that was not made is never told as one', () => {
  const input = { workflow: 'Fast', prompt: 'a cat' }
  // The two ways to fail: the call itself broke, or it ended normally and its output says
  // `success: false`. Both have to read the same, without the prompt.
  const failed: RawPart[] = [
    { type: 'tool-comfyUI', state: 'output-error', input },
    { type: 'tool-comfyUI', state: 'output-available', input, output: { success: false, message: 'Stopped' } },
  ]
  expect(createTelegramAdapter().formatFinal(failed)).toBe('⚠️ Image generation failed\n\n⚠️ Image generation failed')
})

// The rows cover a Markdown picture, a sentence leading up to an address, a lone noun before one,
// and empty brackets left behind. The ordinary link has to stay untouched, and the last two rows
// would take very long if a pattern began anew at each sign.
test.each([
  ['Here you are: ![cat](zmbx-media://out/cat.png)\n\nNice?', 'Here you are:\n\nNice?'],
  ['You can view the image here: zmbx-media://out/cat.png. Nice?', 'Nice?'],
  ['Your fox is ready. Link: zmbx-media://out/fox.png\nWant another?', 'Your fox is ready.\nWant another?'],
  ['The picture (zmbx-media://out/cat.png) is done.', 'The picture is done.'],
  ['See [the docs](https://a.b) (really)', 'See [the docs](https://a.b) (really)'],
  // Models that have lost their thread write such rows, and the window waits for this.
  [`zmbx-media://a link${' '.repeat(200_000)}x`, 'link x'],
  [`zmbx-media://a ${'['.repeat(200_000)}x`, `${'['.repeat(200_000)}x`],
])('addresses that only the window can open go: %.60j', (text, expected) => {
  expect(stripZmbxMediaReferences(text)).toBe(expected)
})
