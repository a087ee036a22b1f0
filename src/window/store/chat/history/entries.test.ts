/*
 * Checks the rules of the history over plain records, with no store or window behind them. Small
 * builders make messages and rows that are valid by default, and each test overrides just the
 * fields its rule reads. Most rules are tables of input and expected result, so a new case is
 * usually one more line. Titles are compared with English texts, fallbacks included.
 */
import { expect, test } from 'vitest'
import type { ImageMediaItem } from '../../../../common/types/media.ts'
import type { ZmbxUiMessage } from '../../../../common/types/message.ts'
import {
  agentSessionStatus,
  collectToolMediaUrls,
  conversationTimes,
  conversationTitle,
  entryHaystack,
  matchesFilter,
  mediaTimes,
  mediaTitle,
  searchEntries,
  sortEntries,
  type AgentEntry,
  type ConversationEntry,
  type FilterContext,
  type HistoryEntry,
  type MediaEntry,
} from './entries.ts'

/**
 * The text serves as the id too, so two messages with the same words share an id.
 */
const said = (text: string, metadata: ZmbxUiMessage['metadata'] = {}): ZmbxUiMessage => ({
  id: text,
  role: 'user',
  parts: [{ type: 'text', text }],
  metadata,
})
const times = { createdAt: 1, updatedAt: 1 }

/**
 * Holds one message by default, because a conversation without any counts as an empty draft and is
 * listed only while it is active. The fields are spread last, so a test can override even the id
 * and the times.
 */
const conversation = (id: string, fields: Partial<ConversationEntry> = {}): ConversationEntry => ({
  kind: 'conversation',
  id,
  title: id,
  mode: 'chat',
  threadKind: 'main',
  messages: [said('Hi')],
  ...times,
  ...fields,
})
/**
 * Has no preset unless a test gives one, and such a session is listed under every agent preset.
 */
const session = (id: string, fields: Partial<AgentEntry> = {}): AgentEntry => ({
  kind: 'agent',
  id,
  title: id,
  mode: 'agent',
  workspaceDir: '/work/Ships',
  messages: [],
  ...times,
  ...fields,
})
const image = (fields: Partial<ImageMediaItem> = {}): ImageMediaItem => ({
  id: 'i',
  type: 'image',
  state: 'done',
  mode: 'imageGen',
  imageUrl: 'a.png',
  settings: {},
  ...fields,
})
/**
 * The origin is the canvas by default; with `tool` the filter drops the row before it looks at
 * anything else.
 */
const picture = (id: string, fields: Partial<MediaEntry> = {}): MediaEntry => ({
  kind: 'media',
  id,
  title: id,
  mode: 'imageGen',
  origin: 'canvas',
  media: image(),
  ...times,
  ...fields,
})

/**
 * One row for each way through matchesFilter. The ids say what a row stands for, so a failing case
 * names the rows that are wrong. The order matters, as the expected lists below follow it.
 */
const everything: HistoryEntry[] = [
  conversation('chat'),
  conversation('spoken', { mode: 'audio' }),
  conversation('remote', { threadKind: 'homeAgent' }),
  conversation('draft', { messages: [] }),
  conversation('empty remote', { messages: [], threadKind: 'homeAgent' }),
  session('folder', { presetName: 'Agent' }),
  session('game', { presetName: 'Dodo Rurid' }),
  session('quick', { presetName: 'Rudiv Uzovo' }),
  session('old'),
  picture('image'),
  picture('shown in a chat', { origin: 'tool' }),
  picture('film', { mode: 'video' }),
]

// Each case gives a name, the changes to a plain chat context, and the ids listed. `old` has no
// preset and so appears under both agents. `Game Maker` isn't in GAME_PRESETS itself: its case
// holds only because currentPresetName turns it into one of the two names there. Even `all` lists
// 10 of the 12 rows, without the picture that a chat shows and the empty thread that isn't active.
test.each<[string, Partial<FilterContext>, string[]]>([
  ['chat', {}, ['chat']],
  ['chat on its draft', { activeConversationId: 'draft' }, ['chat', 'draft']],
  ['audio', { currentMode: 'audio' }, ['spoken']],
  [
    'a Home Agent thread',
    { threadScope: 'homeAgent', activeConversationId: 'empty remote' },
    ['remote', 'empty remote'],
  ],
  [
    'the game makers, who share a library',
    { currentMode: 'agent', agentPresetName: 'Game Maker' },
    ['game', 'quick', 'old'],
  ],
  ['the folder agent', { currentMode: 'agent', agentPresetName: 'Agent' }, ['folder', 'old']],
  ['images', { currentMode: 'imageGen' }, ['image']],
  [
    'everything',
    { filter: 'all', activeConversationId: 'draft' },
    ['chat', 'spoken', 'remote', 'draft', 'folder', 'game', 'quick', 'old', 'image', 'film'],
  ],
])('the list of %s', (_, context, listed) => {
  // The context comes last, so a case can replace the filter and the mode as well.
  const found = everything.filter((entry) =>
    matchesFilter(entry, { filter: 'current', currentMode: 'chat', ...context }),
  )
  expect(found.map(({ id }) => id)).toEqual(listed)
})

// A given name wins over the first words. 70 letters are cut to 50 without an ellipsis, the label
// of a recording is passed over for the next message, and a message with only a file leaves the
// fallback.
test.each<[ZmbxUiMessage[], string]>([
  [[], 'New Conversation'],
  [[said('Hello', { conversationTitle: 'Holiday' })], 'Holiday'],
  [[said('x'.repeat(70))], 'x'.repeat(50)],
  [[said('🎤 Recording'), said('Remind me')], 'Remind me'],
  [[{ id: 'f', role: 'user', parts: [{ type: 'file', mediaType: 'image/png', url: 'a' }] }], 'New Conversation'],
])('a conversation is titled by its name or its first words', (messages, title) => {
  expect(conversationTitle(messages)).toBe(title)
})

// A numeric key is the time of creation, and the last message can only move the update later:
// 1,800,000 is less than 1700000000000, so both times stay at the key. A key that is no number
// takes its first message's time, or 0 when there is none.
test.each([
  ['1700000000000', [1_800_000], 1700000000000, 1700000000000],
  ['1000', [2000, 5000], 1000, 5000],
  ['__zmbx_home_agent__', [], 0, 0],
  ['__zmbx_home_agent__', [7, 9], 7, 9],
])('the thread %s with messages at %j', (key, stamps, createdAt, updatedAt) => {
  expect(
    conversationTimes(
      key,
      stamps.map((timestamp) => said('Hi', { timestamp })),
    ),
  ).toEqual({ createdAt, updatedAt })
})

test('media are titled by prompt, then by preset; one without a time is being made now', () => {
  // The builder always sets `settings`, so they are removed afterwards to get an item that has
  // none, for which mediaSettings returns an empty object.
  const old: ImageMediaItem = image()
  Reflect.deleteProperty(old, 'settings')
  // The space is trimmed before the length is measured: 61 letters remain, one over the limit, so
  // 60 and an ellipsis are kept. A prompt of blanks counts as none and gives way to the preset.
  expect(
    [{ prompt: ` ${'y'.repeat(61)}`, preset: 'Draft' }, { prompt: ' ', preset: 'Draft ' }, {}]
      .map((settings) => mediaTitle(image({ settings })))
      .concat(mediaTitle(old)),
  ).toEqual([`${'y'.repeat(60)}…`, 'Draft', 'Untitled', 'Untitled'])
  // 9000 plays the present moment. It is used only where the item has no `createdAt`, and the
  // update time always equals the creation time.
  expect([mediaTimes(image(), 9000), mediaTimes(image({ createdAt: 5 }), 9000)]).toEqual([
    { createdAt: 9000, updatedAt: 9000 },
    { createdAt: 5, updatedAt: 5 },
  ])
})

test('a search finds titles, first questions, presets, folders and prompts', () => {
  const entries: HistoryEntry[] = [
    conversation('Holiday', { messages: [said('Where is it WARM?')] }),
    session('s', { presetName: 'Dodo Rurid' }),
    picture('p', { media: image({ settings: { prompt: 'A warm lake', variant: 'Fine' } }) }),
  ]
  const find = (query: string) => searchEntries(entries, query).map(({ id }) => id)
  // Hits keep the order of the entries. `ships` is found through the session's folder and `fine`
  // through the picture's variant. A blank query filters nothing, hence 3. The last value shows
  // that absent fields add only spaces to the searched text, not the word "undefined".
  expect([
    find(' warm '),
    find('DODO rurid'),
    find('ships'),
    find('fine'),
    find('  ').length,
    entryHaystack(picture('untitled')).trim(),
  ]).toEqual([['Holiday', 'p'], ['s'], ['s'], ['p'], 3, 'untitled'])
})

test.each([
  ['istanbul', 'İstanbul’da üç gün'],
  ['ışık', 'Işık hızı'],
  ['analisis', 'Análisis de ventas'],
  ['ha noi', 'Ba ngày ở Hà Nội'],
])('"%s" finds "%s"', (query, title) => {
  expect(searchEntries([conversation('x', { title })], query)).toHaveLength(1)
})

test('the newest comes first', () => {
  const list = [
    conversation('b', { updatedAt: 2 }),
    session('c', { updatedAt: 3 }),
    conversation('a', { updatedAt: 2 }),
  ]
  // `a` and `b` are equally new, so the id decides between them. The first item of the input is
  // still `b`, which shows that sorting makes a copy and leaves the caller's list alone.
  expect([sortEntries<HistoryEntry>(list).map(({ id }) => id), list[0].id]).toEqual([['c', 'a', 'b'], 'b'])
})

test('media of finished calls are known by their addresses', () => {
  const made: ZmbxUiMessage = {
    id: 'm',
    role: 'assistant',
    parts: [
      {
        type: 'tool-media',
        toolCallId: 't',
        state: 'output-available',
        input: { request: '' },
        output: { steps: [], summary: '', images: [{ id: 'i', type: 'image', imageUrl: 'a.png' }] },
      },
    ],
  }
  // The result is one set over all transcripts, and one without media adds nothing to it.
  expect(collectToolMediaUrls([[made], [said('Hi')]])).toEqual(new Set(['a.png']))
})

const download = { percent: 3, queued: false }
const reason = { kind: 'question' as const }

// The order of precedence: a turn beats an unseen result, and a download beats running or queued
// but not paused. A pause reason on a running turn is dropped, and so is a queue position of null.
// Without a turn the download is ignored.
test.each([
  [{ state: 'running' as const, pauseReason: reason }, 'failed' as const, undefined, { status: 'running' }],
  [{ state: 'queued' as const, queuePosition: 2 }, undefined, undefined, { status: 'queued', queuePosition: 2 }],
  [{ state: 'queued' as const, queuePosition: null }, undefined, undefined, { status: 'queued' }],
  [{ state: 'running' as const }, undefined, download, { status: 'downloading', download }],
  [{ state: 'paused' as const, pauseReason: reason }, undefined, download, { status: 'paused', pauseReason: reason }],
  [undefined, 'failed' as const, undefined, { status: 'unseenFailed' }],
  [undefined, 'done' as const, download, { status: 'unseen' }],
  [undefined, undefined, undefined, {}],
])('a session with the turn %j is %o', (turn, unseen, waitsFor, status) => {
  expect(agentSessionStatus(turn, unseen, waitsFor)).toEqual(status)
})
