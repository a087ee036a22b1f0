/*
 * Runs hand-made message parts through the functions that display an agent's transcript: folding,
 * the busy label, generated media and the settling of a stopped turn. Small builders make a text,
 * a thought or a tool call that is finished unless told otherwise, and each case overrides only
 * what it is about. Tables of cases pair such parts with what the user should see. The builders
 * hold no state, so the cases don't depend on their order.
 */
import { expect, test } from 'vitest'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { busyLabelOf } from './busyLabel.ts'
import { groupTranscriptParts } from './foldParts.ts'
import { settleStreamingParts } from './settleParts.ts'
import { generatedMediaOf, mediaFileRefOf, showsGeneratedMedia, transcriptMediaItems } from './transcriptParts.ts'

const text = { type: 'text', text: 'Done.', state: 'done' }
/**
 * `ms` is the distance between the two stamps: `thought(4000)` runs from 1000 to 5000. A streaming
 * one made here still carries its finish stamp; only its state differs.
 */
const thought = (ms: number, state = 'done') => ({
  type: 'reasoning',
  text: 'Hm',
  state,
  providerMetadata: { zmbx: { reasoningStarted: 1000, reasoningFinished: 1000 + ms } },
})
/**
 * `fields` come last, so they replace the defaults of a finished call. The id is the tool's name,
 * so two calls of the same tool share one.
 */
const call = (toolName: string, fields: object = {}) => ({
  type: 'dynamic-tool',
  toolCallId: toolName,
  toolName,
  state: 'output-available',
  input: {},
  output: {},
  ...fields,
})
/**
 * `output` has to be named here: the undefined value overwrites the empty object that `call` would
 * otherwise leave in place.
 */
const running = { state: 'input-available', output: undefined }

/** Chains as their summary, other parts as their type. */
function fold(parts: { type: string }[], live = false): string[] {
  return groupTranscriptParts(parts, { messageId: 'm', live, foldable: ({ type }) => type !== 'text' }).map((segment) =>
    segment.kind === 'chain' ? segment.summary : segment.part.type,
  )
}

// Durations in a chain add up: 4000 and 2300 ms give 6.3 seconds, and 134 000 ms give 2m 14s. Text
// splits chains, and a part that stands alone between texts keeps its own type. A failure can also
// be told by `details.failed` in a call that ended normally, and not every `output-error` is
// counted: the case with two of them expects one.
test.each([
  {
    parts: [thought(4000), call('bash'), thought(2300), call('read'), call('write'), text],
    shown: ['Reasoned for 6.3 seconds, used 3 tools', 'text'],
  },
  {
    parts: [thought(1000), call('bash'), text, thought(500), call('read')],
    shown: ['Reasoned for 1.0 seconds, used 1 tool', 'text', 'Reasoned for 0.5 seconds, used 1 tool'],
  },
  { parts: [thought(1000), text, call('bash')], shown: ['reasoning', 'text', 'dynamic-tool'] },
  {
    parts: [
      call('write', { state: 'output-error' }),
      call('write'),
      call('bash', { state: 'output-error', errorText: 'Command aborted' }),
    ],
    shown: ['Used 3 tools (1 failed)'],
  },
  {
    parts: [call('web_fetch', { output: { content: [], details: { failed: true } } }), call('bash')],
    shown: ['Used 2 tools (1 failed)'],
  },
  { parts: [thought(134_000), call('bash')], shown: ['Reasoned for 2m 14s, used 1 tool'] },
  {
    parts: [{ type: 'reasoning' }, { type: 'reasoning' }],
    shown: ['2 reasoning steps'],
  },
  // A turn that was given up left both open.
  { parts: [thought(1000), call('bash', running)], shown: ['Reasoned for 1.0 seconds, used 1 tool'] },
])('a settled run folds into: $shown', ({ parts, shown }) => {
  expect(fold(parts)).toEqual(shown)
})

test('while the agent works, everything shows', () => {
  // Settled, these three neighbours would fold into one chain; `live` alone keeps them apart.
  expect(fold([thought(1000), call('bash'), thought(0, 'streaming')], true)).toEqual([
    'reasoning',
    'dynamic-tool',
    'reasoning',
  ])
})

// While input streams in, its last field may be cut short: the path `no` isn't shown, but `a.md`
// is, since `content` already follows it. A finished call as the last part means that the agent is
// thinking again. `constructor` is a name that plain objects inherit, so a careless lookup by tool
// name would find a function instead of nothing.
test.each([
  { parts: [], label: 'Agent is working…' },
  { parts: [thought(0, 'streaming')], label: 'Thinking…' },
  { parts: [{ ...text, state: 'streaming' }], label: 'Writing response…' },
  { parts: [call('read', { ...running, input: { file_path: 'notes.md' } })], label: 'Reading notes.md…' },
  { parts: [call('bash', { ...running, input: { command: 'ls' } })], label: 'Running a command…' },
  { parts: [call('read', { state: 'input-streaming', input: { path: 'no' } })], label: 'Reading …' },
  {
    parts: [call('write', { state: 'input-streaming', input: { path: 'a.md', content: 'A' } })],
    label: 'Writing a.md…',
  },
  { parts: [call('bash')], label: 'Thinking…' },
  { parts: [call('media', running)], label: 'Creating media…' },
  { parts: [call('constructor', running)], label: 'Running constructor…' },
])('it says "$label"', ({ parts, label }) => {
  expect(busyLabelOf(parts)).toBe(label)
})

const image = { type: 'image', state: 'done', imageUrl: 'zmbx-media://boat.png', workspacePath: 'generated/boat.png' }
const clip = { savedFilePath: '/audio/hello.wav', workspacePath: 'generated/hello.wav' }
const withDetails = (tool: string, details: object) => call(tool, { output: { content: [], details } })

// A medium counts only when it is done and has the URL field of its type, which drops the
// generating one, null and the bare audio item. A clip needs `savedFilePath`; without it, `speak`
// isn't a media tool and yields nothing. The old result has no `details`, so neither items nor
// steps are found.
test.each([
  {
    what: 'pictures, without those that never came',
    part: withDetails('generateImage', { items: [image, { ...image, state: 'generating' }, null, { type: 'audio' }] }),
    media: { items: [image], steps: undefined },
  },
  {
    what: 'only the steps of a specialist that made nothing',
    part: withDetails('media', { items: [], steps: ['Tried'] }),
    media: { items: [], steps: ['Tried'] },
  },
  { what: 'a clip', part: withDetails('speak', { audio: clip }), media: { items: [], audio: clip } },
  {
    what: 'no clip that the application has no copy of',
    part: withDetails('speak', { audio: { workspacePath: 'generated/hello.wav' } }),
    media: undefined,
  },
  { what: 'nothing from another tool', part: withDetails('bash', { items: [image] }), media: undefined },
  { what: 'nothing from an old result', part: call('media', { output: { images: [image] } }), media: undefined },
])('a finished call shows $what', ({ part, media }) => {
  expect(generatedMediaOf(part)).toEqual(media)
})

test('a media call stays in view, and shows its live pictures until it has ended', () => {
  const live = [{ ...image, id: '1', mode: 'imageGen', settings: {} }] as Parameters<typeof transcriptMediaItems>[1]
  const calls = [call('media', running), call('media', { state: 'output-error' }), call('speak', running)]
  // The media tool is recognised by name in whatever state; `speak` counts only once its finished
  // output holds a clip.
  expect(calls.map(showsGeneratedMedia)).toEqual([true, true, false])
  // The failed call has ended, so the live pictures no longer belong to it, and it has no output
  // to take their place.
  expect(calls.slice(0, 2).map((part) => transcriptMediaItems(part, live))).toEqual([live, []])
  expect(mediaFileRefOf('s', clip)).toEqual({
    sessionId: 's',
    workspacePath: clip.workspacePath,
    appCopy: '/audio/hello.wav',
  })
})

test('a stop ends what was open, and invents no time', () => {
  const open = (zmbx: object) => ({ type: 'reasoning', text: '', state: 'streaming', providerMetadata: { zmbx } })
  const answer = (...parts: object[]) => ({ id: 'a', role: 'assistant', parts }) as unknown as ZmbxUiMessage
  // One thought without an end, one that already has its end, and a call that is open but not in
  // the state `streaming`.
  const message = answer(
    open({ reasoningStarted: 1000 }),
    open({ reasoningStarted: 1000, reasoningFinished: 2000 }),
    call('bash', running),
  )
  const stamps = (messages: ZmbxUiMessage[]) =>
    messages[0]!.parts.map((part) => [
      'state' in part && part.state,
      'providerMetadata' in part && part.providerMetadata?.zmbx?.reasoningFinished,
    ])
  // The stop time fills only the missing end; 2000 stays. The call is left as it was, and its
  // false comes from having no `providerMetadata` at all.
  expect(stamps(settleStreamingParts([message], 4000))).toEqual([
    ['done', 4000],
    ['done', 2000],
    ['input-available', false],
  ])
  expect(stamps(settleStreamingParts([message]))[0]).toEqual(['done', undefined])
  const settled = answer(text)
  // Identity, not equality: a message with nothing streaming must come back as the same object.
  expect(settleStreamingParts([settled], 4000)[0]).toBe(settled)
})
