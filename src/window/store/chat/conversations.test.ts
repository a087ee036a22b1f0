/*
 * Runs the conversations store against a pretended host and checks what the window holds, what it
 * sends to be written and what it reports. Each test goes through open, which sets up the host's
 * answers, starts the store and collects the save requests in saved. The clock stands still, so
 * the keys of new threads are known beforehand. Deletes and failed saves settle only after
 * flushPromises, while the list itself changes at once.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TRADE_SHOW_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import type { ConversationSaveRequest } from '../../../common/types/chat.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers } from '../../testing/hostApi.ts'
import { pretend } from '../../testing/standIns.ts'
import { useErrors } from '../errors.ts'
import { useConversations } from './conversations.ts'
import { useOpenChats } from './openChats.ts'

const NOW = 1_800_000_000_000
/**
 * The first key that is minted, since a key is the time in milliseconds. Keys this large are no
 * array indices to JavaScript, so objects list them in the order of insertion, on which the
 * expected lists of keys rely.
 */
const DRAFT = String(NOW)
const hello: ZmbxUiMessage = {
  id: 'm1',
  role: 'user',
  parts: [{ type: 'text', text: 'Hello' }],
  metadata: { timestamp: 5 },
}
const thread = (id: string, fields: object = {}) => ({ id, meta: null, ragHashes: [], messages: [hello], ...fields })

let saved: ConversationSaveRequest[]

beforeEach(() => {
  // Only Date is replaced. Real timers and promises go on, as flushPromises needs them.
  vi.useFakeTimers({ toFake: ['Date'], now: NOW })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * A test's answers come last and so replace the defaults of the same channel. The old state has to
 * be in localStorage before init, which reads it. Calling init twice must share one hydration; the
 * first test counts the reads.
 */
async function open(answers: Answers = {}, legacy?: object) {
  saved = []
  const host = freshWindow({
    'conversations:bootstrap': () => ({
      status: 'ok',
      lastMainKey: 'old',
      threads: [thread('100000000001', { ragHashes: ['h'] })],
    }),
    'conversations:save': (request) => {
      saved.push(request)
      return { success: true }
    },
    'conversations:delete': () => ({ success: true }),
    'conversations:saveLastMainKey': () => ({ success: true }),
    ...answers,
  })
  if (legacy) localStorage.setItem('conversations', JSON.stringify(legacy))
  const conversations = useConversations()
  await Promise.all([conversations.init(), conversations.init()])
  await flushPromises()
  return { host, conversations, keys: () => Object.keys(conversations.conversationList) }
}

test("the window opens on an empty thread, which isn't written", async () => {
  const { host, conversations, keys } = await open()
  expect([keys(), conversations.activeKey, conversations.getThreadRagHashes('100000000001'), saved]).toEqual([
    ['100000000001', DRAFT],
    DRAFT,
    ['h'],
    [],
  ])
  // Hydration moves the active key from the stored thread to the draft without a pause between, so
  // the watcher runs once and writes the draft alone.
  expect([host.callsOf('conversations:bootstrap').length, host.callsOf('conversations:saveLastMainKey')]).toEqual([
    1,
    [[DRAFT]],
  ])
  // The draft is still empty, so asking again returns it instead of minting another.
  expect([conversations.addNewConversation(), saved]).toEqual([DRAFT, []])
})

const legacy = { conversationList: { 100000000002: [hello] }, lastMainKey: '100000000002' }

// The upload needs both an old list with threads in it and an answer without any. The old state is
// forgotten after every answer but an error, even when nothing was uploaded; after a failure it
// stays for another start.
test.each<[string, Answers, object, { migrated: number; keys: string[]; keepsLegacy?: boolean }]>([
  [
    'nothing was ever stored',
    { 'conversations:bootstrap': () => ({ status: 'empty' }) },
    legacy,
    { migrated: 1, keys: ['100000000002', DRAFT] },
  ],
  [
    'a failed start left an empty index',
    { 'conversations:bootstrap': () => ({ status: 'ok', lastMainKey: null, threads: [] }) },
    legacy,
    { migrated: 1, keys: ['100000000002', DRAFT] },
  ],
  ['the files have threads', {}, legacy, { migrated: 0, keys: ['100000000001', DRAFT] }],
  [
    'the old state is unusable',
    { 'conversations:bootstrap': () => ({ status: 'empty' }) },
    { conversationList: [] },
    { migrated: 0, keys: [DRAFT] },
  ],
  [
    'the store fails',
    { 'conversations:bootstrap': () => Promise.reject(new Error('no disk')) },
    legacy,
    { migrated: 0, keys: [DRAFT], keepsLegacy: true },
  ],
  [
    'the store refuses',
    { 'conversations:bootstrap': () => ({ status: 'error', error: 'no disk' }) },
    legacy,
    { migrated: 0, keys: [DRAFT], keepsLegacy: true },
  ],
])(
  'threads of older versions are uploaded once: %s',
  async (_, answers, old, { migrated, keys: expected, keepsLegacy = false }) => {
    const { host, keys } = await open(
      {
        'conversations:migrate': () => ({ status: 'ok', lastMainKey: null, threads: [thread('100000000002')] }),
        ...answers,
      },
      old,
    )
    expect([
      host.callsOf('conversations:migrate').length,
      keys(),
      localStorage.getItem('conversations') !== null,
    ]).toEqual([migrated, expected, keepsLegacy])
    // A rejected call and an answer with the status 'error' take different paths but end in the
    // same report.
    expect(useErrors().recentErrors.map(({ code }) => code)).toEqual(
      keepsLegacy ? ['conversations/bootstrap-failed'] : [],
    )
  },
)

test('an odd message costs neither its thread nor the others', async () => {
  const messages = [
    null,
    'text',
    { id: 'm0', role: 'user', content: 'old' },
    { ...hello, parts: [null, ...hello.parts] },
  ]
  const { conversations } = await open({
    'conversations:bootstrap': () => ({ status: 'ok', lastMainKey: null, threads: [thread('1', { messages })] }),
  })
  // Each message is read by itself, so four go in and four come out. Those that aren't objects
  // become messages without parts, and the last one loses just its null part: toMatchObject
  // compares the lengths of arrays.
  expect(conversations.conversationList['1']).toMatchObject([
    { parts: [] },
    { parts: [] },
    { id: 'm0', parts: [] },
    hello,
  ])
})

test("an old Home Agent thread and former preset names become today's", async () => {
  const { conversations } = await open({
    'conversations:bootstrap': () => ({
      status: 'ok',
      lastMainKey: null,
      threads: [
        thread('100000000003', { meta: { presetName: 'Game Maker' } }),
        thread('__zmbx_home_agent__', { messages: [] }),
      ],
    }),
  })
  // The old thread has no meta and would count as a main one. Being empty and the latest, it would
  // then be taken for the free draft, so it has to be stamped as homeAgent before the draft is
  // chosen.
  expect([
    conversations.getThreadMeta('100000000003'),
    conversations.getThreadMeta('__zmbx_home_agent__'),
    conversations.activeKey,
  ]).toEqual([{ presetName: 'Dodo Rurid' }, { presetName: 'Home Agent', variant: null, kind: 'homeAgent' }, DRAFT])
})

test('what the user does is written, what a turn does is not', async () => {
  const { conversations } = await open()
  const key = '100000000001'
  conversations.applyConversationMessages([hello], key)
  conversations.setThreadMeta(key, { presetName: 'Assistant' })
  expect(saved).toEqual([])

  // Renaming is async, but awaits nothing for a thread that was read whole, so the three saves
  // arrive in the order of the calls. The draft has no message to carry a title and isn't saved.
  conversations.renameConversationTitle(key, 'Greeting')
  conversations.renameConversationTitle(DRAFT, 'Nothing to name')
  conversations.setThreadRagHashes(key, ['b', 'a', 'b'])
  conversations.clearConversation(key)
  const fields = { id: key, meta: { presetName: 'Assistant' }, lastMainKey: DRAFT }
  const named = { ...hello, metadata: { timestamp: 5, conversationTitle: 'Greeting' } }
  // The meta set earlier travels with the next save. Of the hashes 'b', 'a', 'b' the first of each
  // stays, in order. Clearing keeps meta and hashes, but the title goes with the first message.
  expect(saved).toEqual([
    { ...fields, ragHashes: ['h'], messages: [named] },
    { ...fields, ragHashes: ['b', 'a'], messages: [named] },
    { ...fields, ragHashes: ['b', 'a'], messages: [] },
  ])
})

test('a deleted thread stays deleted, though a turn of it still ends', async () => {
  const { host, conversations, keys } = await open()
  const drop = vi.fn()
  pretend(useOpenChats(), { drop })
  conversations.activeKey = '100000000001'
  await flushPromises()
  conversations.deleteConversation('100000000001')
  // Three ways in which a late turn could bring the thread back. All of them stop at the store's
  // set of deleted keys.
  conversations.applyConversationMessages([hello], '100000000001')
  conversations.updateConversation([hello], '100000000001')
  conversations.ensureConversationBucket('100000000001')
  await flushPromises()
  expect([keys(), conversations.activeKey, saved, host.callsOf('conversations:delete'), drop.mock.calls]).toEqual([
    [DRAFT],
    DRAFT,
    [],
    [['100000000001']],
    [['100000000001']],
  ])
})

test('when the only thread is deleted the next question gets a new one', async () => {
  const { conversations } = await open({ 'conversations:bootstrap': () => ({ status: 'empty' }) })
  conversations.deleteConversation(conversations.activeKey)
  // The clock hasn't moved, but a deleted key is never minted again, so the new thread gets
  // 1800000000001. Under the old key this update would be dropped.
  conversations.updateConversation([hello], conversations.activeKey)
  expect(conversations.activeConversation).toEqual([hello])
})

test("a thread that can't be deleted comes back, and the user learns why", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { conversations, keys } = await open({
    'conversations:delete': () => ({ success: false, error: 'the disk is read-only' }),
  })
  conversations.deleteConversation('100000000001')
  expect(keys()).toEqual([DRAFT])
  await flushPromises()
  // The thread is gone at once and returns when the refusal arrives. It is inserted anew, hence
  // behind the draft, and its hashes return with it.
  expect([keys(), conversations.getThreadRagHashes('100000000001')]).toEqual([[DRAFT, '100000000001'], ['h']])
  expect(useErrors().lastError?.userMessage).toBe('The conversation could not be deleted: the disk is read-only')
  // This is saved only because the failed deletion has also taken the key off the deleted ones.
  conversations.renameConversationTitle('100000000001', 'Still here')
  expect(saved[0]?.messages).toMatchObject([{ metadata: { conversationTitle: 'Still here' } }])
})

test('threads of the same moment get keys of their own', async () => {
  const { conversations } = await open()
  const keys = [
    conversations.createConversation({ kind: 'homeAgent', presetName: 'Home Agent' }),
    conversations.createConversation(),
  ]
  // With the clock standing still, mintKey counts up past taken keys: the draft has 1800000000000,
  // and these get the next two.
  expect(new Set([DRAFT, ...keys]).size).toBe(3)
  // A Home Agent thread is written while still empty, so that it can be listed and loaded. The
  // plain one waits for its first message.
  expect(saved.map(({ id, meta }) => [id, meta])).toEqual([
    [keys[0], { presetName: 'Home Agent', variant: null, kind: 'homeAgent' }],
  ])
})

test('a Home Agent thread is shown by itself only when there is no other', async () => {
  const { conversations } = await open()
  const remote = conversations.createConversation({ kind: 'homeAgent' })
  // The draft was on screen. The latest main thread replaces it, although the Home Agent thread is
  // newer.
  conversations.deleteConversation(DRAFT)
  await flushPromises()
  const first = conversations.activeKey
  conversations.deleteConversation('100000000001')
  await flushPromises()
  expect([first, conversations.activeKey]).toEqual(['100000000001', remote])
})

test.each([
  ['is refused', () => ({ success: false as const, error: 'disk full' })],
  ['fails', () => Promise.reject(new Error('disk full'))],
])('a save that %s costs nothing in the window', async (_, answer) => {
  const { conversations } = await open({ 'conversations:save': answer })
  // The list changes before the save is sent, so a failed save takes nothing back and is only
  // reported, silently.
  conversations.updateConversation([hello], DRAFT)
  await flushPromises()
  expect(conversations.activeConversation).toEqual([hello])
  expect(useErrors().recentErrors.map(({ code, surface, userMessage }) => [code, surface, userMessage])).toEqual([
    ['conversations/persist-failed', 'silent', 'disk full'],
  ])
})

test('visitors of a station find nothing of what the owner has said from a phone', async () => {
  const fromPhone = { presetName: 'Home Agent', variant: null, kind: 'homeAgent' }
  const { keys } = await open({
    'conversations:bootstrap'() {
      // Set while the host answers, which is before the store filters the threads that it was
      // given.
      globalThis.__ZMBX_SHARED_USE__ = { ...TRADE_SHOW_OPTIONS, demoModeEphemeral: false }
      const threads = [thread('1'), thread('2', { meta: fromPhone }), thread('__zmbx_home_agent__')]
      return { status: 'ok', lastMainKey: null, threads }
    },
  })
  // Thread '2' is held back by the kind in its meta, the old Home Agent thread by its key, since
  // it has no meta.
  expect(keys()).toEqual(['1', DRAFT])
})
