/*
 * Drives the conversation store through its public methods on test user data, and compares what a
 * window would be shown with what lies on the disk. A store on new disk writes is made before each
 * test, while the helpers build threads from short message ids, so that an expected result reads
 * as one line per thread. Many tests start calls without awaiting them, break a file by hand or
 * block a write, since order and recovery are what they check. Some replace the store with one
 * that has other dependencies, such as a visitor switch or a list of open turns.
 */
import { mkdir } from 'node:fs/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ConversationSaveRequest } from '../../common/types/chat.ts'
import { createConversationFiles } from './conversationFiles.ts'
import { createDiskWrites, type DiskWrites } from './kit/diskWrites.ts'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()
/**
 * Warnings, stored events and cancelled turns share this one list, so a test that compares it also
 * checks their order, and that no warning came in between.
 */
const events: string[] = []
const logger = { warn: (message: string) => void events.push(message) }
const emitStored = (kind: string, id?: string) => void events.push(`stored ${kind} ${id}`)

/**
 * Kept outside the store so that a test can call finish() on it, as happens when the application
 * ends.
 */
let writes: DiskWrites
let files: ReturnType<typeof createConversationFiles>

beforeEach(() => {
  // The list is emptied in place, because the logger and the callbacks hold on to this very array.
  events.length = 0
  writes = createDiskWrites()
  files = createConversationFiles(
    testDeps({ writes, logger, emitStored, cancelConversationTurn: (id) => void events.push(`cancelled ${id}`) }),
  )
})

const meta = { presetName: 'Qwen', kind: 'main' as const }
/**
 * The first letter of an id decides the role: "a1" is an assistant's message, and "u1" or "b2" a
 * user's. The messages have no parts, so a test about visible content has to build its own.
 */
const said = (...ids: string[]) => ids.map((id) => ({ id, role: id.startsWith('a') ? 'assistant' : 'user', parts: [] }))
const request = (id: string, ...messages: string[]): ConversationSaveRequest => ({
  id,
  meta,
  ragHashes: [],
  messages: said(...messages),
})
/**
 * The shape that the old window data is uploaded in. Meta and selected documents are empty here,
 * so a thread taken over from it ends up with null and an empty list.
 */
const legacy = (conversationList: Record<string, unknown[]>, lastMainKey: string | null = null) => ({
  conversationList,
  conversationThreadMeta: {},
  conversationRagSelection: {},
  lastMainKey,
})

/** What the window gets: ids with their messages' ids, and the key. */
async function shown() {
  const answer = await files.bootstrapConversations()
  if (answer.status === 'empty') return answer.status
  const threads = answer.threads.map(
    ({ id, messages }) => `${id}: ${(messages as { id: string }[]).map((message) => message.id).join(' ')}`,
  )
  return { lastMainKey: answer.lastMainKey, threads }
}

test('a page that reloads finds the conversation that it began a moment ago', async () => {
  // Not awaited on purpose: the answer below has to contain the thread while its save may still be
  // on the way.
  const saved = files.saveChatTurnConversation(request('100', 'u1'))
  expect(await shown()).toMatchObject({ threads: ['100: u1'] })
  await saved
})

test('old window data is taken over whole, once, and a second upload changes nothing that is stored', async () => {
  expect(await files.bootstrapConversations()).toEqual({ status: 'empty' })
  const old = {
    conversationList: { 100: said('u1'), 200: [] },
    conversationThreadMeta: { 100: meta, 200: { presetName: 'Home Agent', kind: 'homeAgent' as const } },
    conversationRagSelection: { 100: ['hash-a'] },
    lastMainKey: '100',
  }
  const stored = {
    status: 'ok',
    lastMainKey: '100',
    threads: [
      { id: '100', meta, ragHashes: ['hash-a'], messages: said('u1') },
      { id: '200', meta: { presetName: 'Home Agent', kind: 'homeAgent' }, ragHashes: [], messages: [] },
    ],
  }
  expect(await files.migrateLegacyConversations(old)).toEqual(stored)
  // Thread 100 arrives with other messages, 300 is new, and the upload names 300 as the main key.
  // Only 300 is added: the stored messages of 100 and the stored key win.
  const again = await files.migrateLegacyConversations(legacy({ 100: said('u9'), 300: said('u3') }, '300'))
  expect(again).toEqual({
    ...stored,
    threads: [...stored.threads, { id: '300', meta: null, ragHashes: [], messages: said('u3') }],
  })
  expect(await files.bootstrapConversations()).toEqual(again)
})

test('an old thread that no file can be named after is kept beside the store', async () => {
  // A thread called "index" would land in index.json, the store's own list, so it goes to a file
  // beside the folder. "constructor" is a valid name, but one that plain objects inherit, so
  // looking it up in the empty meta table must not find that function.
  const upload = () =>
    files.migrateLegacyConversations(legacy({ index: said('u1'), __zmbx_home_agent__: said('u2'), constructor: [] }))
  await upload()
  // The second upload must not add the thread to the file beside the store again; the list below
  // still has one entry.
  await upload()
  expect(await data.names()).toEqual([
    'conversations',
    'conversations-not-uploaded.json',
    'conversations/__zmbx_home_agent__.json',
    'conversations/constructor.json',
    'conversations/index.json',
  ])
  expect(await data.json('conversations-not-uploaded.json')).toEqual([
    { id: 'index', meta: null, ragHashes: [], messages: said('u1') },
  ])
})

test('an upload that was interrupted before the index was written goes on where it stopped', async () => {
  await files.saveConversation(request('100', 'u1', 'a1'))
  // Puts back an empty index while 100.json stays, which is the state after an interruption. The
  // thread's file must then win over the uploaded copy, whose only message is "old".
  await data.put('conversations/index.json', { schemaVersion: 1, lastMainKey: null, threads: [] })
  await files.migrateLegacyConversations(legacy({ 100: said('old'), 200: said('u2') }))
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u1 a1', '200: u2'] })
})

test('a save moves its thread to the end of the index, with what the list shows', async () => {
  // Without fake timers this only fixes the date, so file access goes on as usual and updatedAt
  // can be compared exactly.
  vi.setSystemTime(5000)
  // The title comes from the metadata of a message, not from a field of the request.
  const titled = {
    ...request('100'),
    messages: [{ id: 'u1', metadata: { conversationTitle: 'Trip' } }],
    lastMainKey: '100',
  }
  await files.saveConversation(request('100', 'u1'))
  await files.saveConversation({ ...request('200', 'u2'), meta: null })
  await files.saveConversation(titled)
  vi.useRealTimers()
  // Compared as text, which also fixes the order of the keys and the line break at the end. Thread
  // 100 was saved first and last, so it follows 200. Having no meta, 200 has neither a presetName
  // nor a kind in its entry.
  expect(await data.text('conversations/index.json')).toBe(
    '{"schemaVersion":1,"lastMainKey":"100","threads":[{"id":"200","updatedAt":5000},' +
      '{"id":"100","title":"Trip","presetName":"Qwen","kind":"main","updatedAt":5000}]}\n',
  )
  expect(events).toEqual(['stored conversation 100', 'stored conversation 200', 'stored conversation 100'])
})

test('saves called together all land, and the main key is that of the latest call', async () => {
  // The first save carries 5000 messages, which gives the two later calls a chance to overtake it.
  // Its main key 100 must still not replace the 200 that was asked for last.
  await Promise.all([
    files.saveConversation({
      ...request('100', ...Array.from({ length: 5000 }, (_, index) => `u${index}`)),
      lastMainKey: '100',
    }),
    files.saveConversation(request('200', 'u2')),
    files.saveConversationLastMainKey('200'),
  ])
  const answer = await files.bootstrapConversations()
  expect(answer).toMatchObject({
    lastMainKey: '200',
    threads: expect.arrayContaining([expect.objectContaining({ id: '100' }), expect.objectContaining({ id: '200' })]),
  })
})

// An index that exists but can't be used is set aside under another name, not overwritten. A
// missing one leaves nothing to set aside.
test.each([
  ['unreadable', '{not json', ['index.json.unreadable-TIME']],
  ['of another version', { schemaVersion: 99, lastMainKey: null, threads: [] }, ['index.json.unreadable-TIME']],
  ['missing', undefined, []],
])('an index that is %s is put together again from the threads', async (_, content, aside) => {
  await data.put('conversations/100.json', {
    schemaVersion: 1,
    meta,
    ragHashes: [],
    messages: said('u1'),
    updatedAt: 9,
  })
  // The name sorts before 100.json but the thread is newer, 10 against 9. The expected order 100,
  // 050 therefore shows that updatedAt decides and not the file name.
  await data.put('conversations/050.json', {
    schemaVersion: 1,
    meta,
    ragHashes: [],
    messages: said('u5'),
    updatedAt: 10,
  })
  if (content) await data.put('conversations/index.json', content)
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u1', '050: u5'] })
  expect(await data.names('conversations')).toEqual(['050.json', '100.json', 'index.json', ...aside])
})

test('a lost thread stays listed, and one that a kill kept out of the index is listed again', async () => {
  const told: string[] = []
  files = createConversationFiles(testDeps({ logger, tellUser: ({ userMessage }) => void told.push(userMessage) }))
  // Each id stands for another kind of damage: 100 is listed but has no file, 200 has a file that
  // is cut off, and 300 has a good file that the index doesn't list.
  const entries = [
    { id: '100', updatedAt: 1 },
    { id: '200', updatedAt: 2 },
  ]
  await files.saveConversation(request('300', 'u3'))
  await data.put('conversations/200.json', '{"schemaVersion":1,"mess')
  await data.put('conversations/index.json', { schemaVersion: 1, lastMainKey: '300', threads: entries })
  expect(await shown()).toEqual({ lastMainKey: '300', threads: ['100: ', '200: ', '300: u3'] })
  // Shown a second time only to prove that the message isn't repeated. Thread 100 isn't mentioned
  // to the user at all, since no file of it could be pointed to.
  await shown()
  expect(told).toEqual([`One conversation can't be read. Its file is kept: ${data.path('conversations/200.json')}`])
  // Saving over the broken file must first move it aside, or what could still be rescued from it
  // would be lost.
  await files.saveConversation(request('200', 'u2'))
  expect(await data.names('conversations')).toEqual(['200.json', '200.json.unreadable-TIME', '300.json', 'index.json'])
})

test('the user learns once that several threads can’t be read', async () => {
  const told: string[] = []
  files = createConversationFiles(testDeps({ logger, tellUser: ({ userMessage }) => void told.push(userMessage) }))
  // Empty files are no valid JSON, so both threads are unreadable. With more than one, the message
  // names the folder instead of a single file.
  for (const id of ['100', '200']) await data.put(`conversations/${id}.json`, '')
  await shown()
  expect(told).toEqual([`2 conversations can't be read. Their files are kept in ${data.path('conversations')}`])
})

test('a thread that was unreadable for a moment survives what is written into the empty one shown for it', async () => {
  const thread = { schemaVersion: 1, meta, ragHashes: [], messages: said('u1', 'a1'), updatedAt: 1 }
  await data.put('conversations/100.json', '')
  expect(await shown()).toEqual({ lastMainKey: null, threads: [] })
  // The file is good again, but the window has only been shown that there is nothing. A save that
  // comes from that view must not replace u1 and a1, so they are moved aside first.
  await data.put('conversations/100.json', thread)
  await files.saveChatTurnConversation(request('100', 'u9'))
  // The second save builds on the first, so no further copy is set aside: the folder ends with a
  // single unreadable-TIME file.
  await files.saveChatTurnConversation(request('100', 'u9', 'a9'))
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u9 a9'] })
  expect(await data.names('conversations')).toEqual(['100.json', '100.json.unreadable-TIME', 'index.json'])
})

test('a turn adds to a thread or cuts its end, but never loses its start', async () => {
  await files.saveChatTurnConversation(request('100', 'u1', 'a1', 'u2'))
  await files.saveChatTurnConversation(request('100', 'u1', 'a1', 'u2', 'a2'))
  // A request may begin in the middle of the thread. It is joined at a2, the message both have: u1
  // a1 u2 stay in front of it and u3 follows.
  await files.saveChatTurnConversation(request('100', 'a2', 'u3'))
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u1 a1 u2 a2 u3'] })
  // Here the request begins with the first stored message, so nothing precedes it and what comes
  // after u1 is cut off.
  await files.saveChatTurnConversation(request('100', 'u1'))
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u1'] })
})

test('a prompt that is asked again keeps its old answer until the new one has something to show', async () => {
  await files.saveChatTurnConversation(request('100', 'u1', 'a1', 'u2', 'a2'))
  // The prompt u2 is sent again without its answer. Taken literally this would cut off a2, and a
  // turn that then fails would leave the user with no answer.
  await files.saveChatTurnConversation(request('100', 'u1', 'a1', 'u2'), { isAnswered: false })
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u1 a1 u2 a2'] })
  // Reasoning alone doesn't count as something to show, so a2 stays. With the first text b2 takes
  // its place.
  for (const [type, thread] of Object.entries({ reasoning: 'u1 a1 u2 a2', text: 'u1 a1 u2 b2' })) {
    const answer = { id: 'b2', role: 'assistant', parts: [{ type, text: 'Hm' }] }
    const turn = { ...request('100'), messages: [...said('u1', 'a1', 'u2'), answer] }
    await files.saveChatTurnConversation(turn, { isAnswered: true })
    expect(await shown()).toEqual({ lastMainKey: null, threads: [`100: ${thread}`] })
  }
})

test('an answer keeps what the user has changed in its thread since the prompt', async () => {
  await files.saveChatTurnConversation(request('100', 'u1', 'a1', 'u2'))
  const renamed = [{ id: 'u2', parts: [], metadata: { conversationTitle: 'Trip' } }]
  // This save replaces the thread while the turn is running: u1 and a1 are gone, u2 has a title,
  // and a document is selected.
  await files.saveConversation({ ...request('100'), ragHashes: ['hash-a'], messages: renamed })
  // The turn still carries the thread as it was at the prompt. Only a2 is taken from it: the
  // stored u2 and ragHashes stay, and u1 and a1 don't come back.
  await files.saveChatTurnConversation(request('100', 'u1', 'a1', 'u2', 'a2'), { isAnswered: true })
  expect(await files.bootstrapConversations()).toMatchObject({
    threads: [{ id: '100', ragHashes: ['hash-a'], messages: [...renamed, ...said('a2')] }],
  })
})

test('an answer that was deleted while it was written stays deleted', async () => {
  await files.saveChatTurnConversation(request('100', 'u1', 'a1', 'u2'))
  // The user removes the prompt u2. The answer that arrives next has nothing left to follow, so
  // neither of the two is added.
  await files.saveConversation(request('100', 'u1', 'a1'))
  await files.saveChatTurnConversation(request('100', 'u1', 'a1', 'u2', 'a2'), { isAnswered: true })
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u1 a1'] })
})

test('a page that reloads reads what it saved a moment ago', async () => {
  await files.saveConversation(request('100', 'u1', 'a1'))
  await files.saveConversation(request('200', 'u2'))
  // Both calls are still open when the threads are read, so the answer has to include a shortened
  // thread and a deletion that may not have reached the disk.
  const saved = [files.saveConversation(request('100', 'u1')), files.deleteConversation('200')]
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u1'] })
  await Promise.all(saved)
})

test('a deleted thread stays deleted, also when its turn still ends', async () => {
  await files.saveConversation(request('100', 'u1'))
  await files.saveConversation(request('200', 'u2'))
  events.length = 0
  // One save comes before the deletion and one after it, as when a turn reports its end late. The
  // later one must resolve without creating the file again.
  await Promise.all([
    files.saveChatTurnConversation(request('100', 'u1', 'a1')),
    files.deleteConversation('100'),
    files.saveChatTurnConversation(request('100', 'u1', 'a1')),
  ])
  await files
    .deleteConversation('never there')
    .catch((error) => expect(error.message).toBe('invalid conversation id: never there'))
  await files.deleteConversation('300')
  // The turn is cancelled before anything else is done, even for an id that is then refused.
  // Deleting 300, which never existed, succeeds and reports nothing as stored.
  expect(events).toEqual(['cancelled 100', 'stored conversation 100', 'cancelled never there', 'cancelled 300'])
  expect(await data.names('conversations')).toEqual(['200.json', 'index.json'])
  // The second round opens a new store on the same folder, which proves that the deletion is on
  // the disk and not just remembered.
  for (const opened of [files, createConversationFiles(testDeps())]) {
    files = opened
    expect(await shown()).toEqual({ lastMainKey: null, threads: ['200: u2'] })
  }
})

test("a thread that can't be deleted isn't called deleted", async () => {
  await files.saveConversation(request('200', 'u2'))
  // A folder with something in it takes the place of the thread's file, so removing that file
  // fails. The thread must stay listed, without messages because it can't be read.
  await mkdir(data.path('conversations/100.json/held'), { recursive: true })
  await data.put('conversations/index.json', {
    schemaVersion: 1,
    lastMainKey: null,
    threads: [{ id: '100', updatedAt: 1 }],
  })
  await expect(files.deleteConversation('100')).rejects.toThrow()
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: ', '200: u2'] })
})

test('a thread that is shown again, since the disk was too full to delete it, takes answers', async () => {
  vi.setSystemTime(5000)
  await files.saveConversation(request('100', 'u1'))
  // Blocks the write of the index: a folder stands where its temporary file would go. That name
  // contains the time and a random part, hence the fixed date and the mocked Math.random.
  await data.put('conversations/index.json.0.5000.tmp/in the way', '')
  const random = vi.spyOn(Math, 'random').mockReturnValue(0)
  await expect(files.deleteConversation('100')).rejects.toThrow()
  random.mockRestore()
  vi.useRealTimers()
  // The failed deletion must not leave the id marked as deleted, or this answer would be dropped
  // without a word.
  await files.saveChatTurnConversation(request('100', 'u1', 'a1'))
  expect(await shown()).toEqual({ lastMainKey: null, threads: ['100: u1 a1'] })
})

test('the user learns that a turn is not on the disk, and not again with each of its saves', async () => {
  const told: string[] = []
  files = createConversationFiles(testDeps({ logger, tellUser: ({ userMessage }) => void told.push(userMessage) }))
  // With a file where the folder should be, each write below it fails. Both saves reject, so the
  // caller learns of each failure, while the user is told once.
  await data.put('conversations', 'a file in the place of the folder')
  await expect(files.saveChatTurnConversation(request('100', 'u1'))).rejects.toThrow()
  await expect(files.saveChatTurnConversation(request('100', 'u1', 'a1'))).rejects.toThrow()
  expect(told).toEqual([expect.stringContaining(`could not be saved in ${data.path('conversations')}.`)])
})

// Two occasions for writing what was left over: another save that succeeds, and the end of the
// application.
test.each([
  ['anything else can be written', () => files.saveConversation(request('200', 'u2')), ['100: u1 a1', '200: u2']],
  ['the application ends', () => writes.finish(), ['100: u1 a1']],
])('what the disk did not take is written as soon as %s', async (_, next, threads) => {
  await data.put('conversations', 'a file in the place of the folder')
  await expect(files.saveChatTurnConversation(request('100', 'u1', 'a1'))).rejects.toThrow()
  await data.remove('conversations')
  await next()
  // Polled, because the save of thread 200 may resolve before the leftover thread 100 is written.
  await expect.poll(() => data.names('conversations')).toContain('100.json')
  expect(await shown()).toEqual({ lastMainKey: null, threads: expect.arrayContaining(threads) })
})

test('a thread that the disk took later is listed as the newest one', async () => {
  vi.setSystemTime(5000)
  for (const id of ['100', '200']) await files.saveConversation(request(id, 'u1'))
  vi.setSystemTime(6000)
  const random = vi.spyOn(Math, 'random').mockReturnValue(0)
  // Only the temporary file of 100.json is blocked, by the name it gets at time 6000 with a random
  // value of 0. Once Math.random is restored, the next attempt uses another name and gets through.
  await data.put('conversations/100.json.0.6000.tmp/in the way', '')
  await expect(files.saveConversation(request('100', 'u1', 'u2'))).rejects.toThrow()
  random.mockRestore()
  // The late write has to update the index too: 100 moves behind 200 and gets 6000 instead of
  // 5000.
  await writes.finish()
  vi.useRealTimers()
  expect(await data.json('conversations/index.json')).toMatchObject({
    threads: [
      { id: '200', updatedAt: 5000 },
      { id: '100', updatedAt: 6000 },
    ],
  })
})

test('a thread that was deleted before the disk could take it is not written any more', async () => {
  await data.put('conversations', 'a file in the place of the folder')
  await expect(files.saveConversation(request('100', 'u1'))).rejects.toThrow()
  await data.remove('conversations')
  // The deletion must also drop the content that is waiting for the disk. Otherwise finish() would
  // bring the thread back.
  await files.deleteConversation('100')
  await writes.finish()
  expect(await data.names('conversations')).toEqual(['index.json'])
})

// "index" would overwrite the store's list, and "../x" would lead out of the folder.
test.each(['index', '../x', ''])('the id "%s" is refused before anything is written', async (id) => {
  await expect(files.saveConversation(request(id))).rejects.toThrow(`invalid conversation id: ${id}`)
  expect(await data.names()).toEqual([])
})

test("a Shared Use run writes beside the user's threads and leaves nothing behind", async () => {
  let isDemo = false
  files = createConversationFiles(testDeps({ logger, isVisitor: () => isDemo }))
  const own = files.saveConversation(request('100', 'u1'))
  // The switch is flipped while the first save is still open. Each save has to keep to the side
  // that was valid when it was called, whatever holds by the time it writes.
  isDemo = true
  const visitors = files.saveConversation(request('200', 'u2'))
  isDemo = false
  await Promise.all([own, visitors])
  const ownFiles = ['conversations', 'conversations/100.json', 'conversations/index.json']
  expect(await data.names()).toEqual([
    'conversations',
    'conversations-demo',
    'conversations-demo/200.json',
    'conversations-demo/index.json',
    ...ownFiles.slice(1),
  ])
  isDemo = true
  // These 50 saves are under way when the wipe begins. They may finish without an error, but none
  // may leave a file or create the folder again afterwards.
  const late = Promise.all(
    Array.from({ length: 50 }, (_, index) => files.saveConversation(request(`${300 + index}`, 'u3'))),
  )
  await files.wipeDemo('quit')
  await late
  await expect(files.saveConversation(request('400', 'u4'))).rejects.toThrow('This Shared Use session has ended')
  expect(await data.names()).toEqual(ownFiles)
})

test('a deleted conversation takes its attached pictures along, but for those that something else shows', async () => {
  for (const name of ['own', 'shared', 'kept', 'deleted']) await data.put(`media/input/${name}.png`, 'x')
  const asks = (id: string, ...names: string[]) =>
    files.saveConversation({
      id,
      meta: null,
      ragHashes: [],
      messages: names.map((name) => ({
        id: name,
        parts: [{ type: 'file', url: `zmbx-media://media/input/${name}.png` }],
      })),
    })
  // This first save shows all four pictures. The next one leaves out "deleted", which must still
  // be remembered as belonging to the conversation and go with it.
  await asks('100', 'deleted', 'own', 'shared', 'kept')
  // The question with the first picture is deleted, and the conversation goes on.
  await asks('100', 'own', 'shared', 'kept')
  await asks('100', 'own', 'shared', 'kept', 'own')
  await asks('200', 'shared')
  // A media record refers to this picture, so it stays although no conversation shows it any more.
  await data.put('media/records/a.json', JSON.stringify({ sourceImageUrl: 'zmbx-media://media/input/kept.png' }))
  await files.deleteConversation('100')
  const pictures = async () => (await data.names()).filter((name) => name.endsWith('.png'))
  // The deletion may resolve before the pictures are removed, so the folder is polled. "own" is
  // gone although one save listed it twice, and "shared" stays because of thread 200.
  await expect.poll(pictures).toEqual(['media/input/kept.png', 'media/input/shared.png'])
})

// The second number is how many of the newest threads the first share holds: 20 when they are
// short, 2 when they are long.
test.each([
  ['', 20],
  [', but for long ones', 2],
])('the newest conversations come first, the others in shares, and each of them once%s', async (_, newest) => {
  const ids = Array.from({ length: 1250 }, (_, index) => String(1000 + index))
  const meta = (kind: 'main' | 'homeAgent') => ({ presetName: '', variant: null, kind })
  for (const id of ids) {
    // In the second case the ids 2246 to 2249 get 300,000 characters each. The first share then
    // ends after two of them, so size limits it as well as number.
    const messages = newest < 20 && Number(id) > 2245 ? ['word '.repeat(60_000)] : []
    const thread = { schemaVersion: 1, meta: meta(id === '1003' ? 'homeAgent' : 'main'), ragHashes: [], messages }
    await data.put(`conversations/${id}.json`, JSON.stringify({ ...thread, updatedAt: Number(id) }))
  }
  files = createConversationFiles(testDeps({ openChatTurns: () => [{ conversationKey: '1007' }] }))
  const shares: string[][] = []
  let next: string | null | undefined = null
  do {
    // Null asks for the newest share, and each answer's "earlier" is passed on to get the next
    // one, until there is none. Called without an argument, as at the end of this test, the method
    // answers all threads at once.
    const answer = await files.bootstrapConversations(next)
    if (answer.status !== 'ok') throw new Error(answer.status)
    shares.push(answer.threads.map(({ id }) => id))
    next = answer.earlier
  } while (next)
  // Those of the Home Agent, and those whose answers are being written, are looked up by themselves.
  expect(shares[0]).toEqual(['1003', '1007', ...ids.slice(-newest)])
  expect([shares.length, new Set(shares.flat()).size]).toEqual([3, 1250])
  expect(await files.bootstrapConversations()).toMatchObject({ threads: ids.map((id) => ({ id })) })
})

test('of older conversations only an outline is read, and saving that leaves the messages as they are', async () => {
  const message = (id: string, ...parts: unknown[]) => ({ id, role: id.startsWith('a') ? 'assistant' : 'user', parts })
  const text = (words: string) => ({ type: 'text', text: words })
  const drawn = {
    type: 'tool-comfyUI',
    state: 'output-available',
    output: { images: [{ type: 'image', imageUrl: 'a.png' }] },
  }
  const [asked, recorded] = [message('u1', text('Draw a duck')), message('u1', text('🎤 recording.wav'))]
  const [answer, thanks] = [message('a1', text('Here'), drawn, text('!')), message('u2', text('Thanks'))]
  const end = { ...thanks, parts: [] }
  // The last column is the expected outline, undefined where the thread comes whole. In case 1 the
  // first question stays, the answer keeps just its picture, and the last message loses its parts.
  // In case 2 the question is only a recording, and the answer keeps its words too. A single
  // message and a Home Agent thread are not shortened.
  const cases: [string, ConversationSaveRequest['meta'], unknown[], unknown[] | undefined][] = [
    ['1', meta, [asked, answer, thanks], [asked, { ...answer, parts: [drawn] }, end]],
    ['2', meta, [recorded, answer, thanks], [recorded, answer, end]],
    ['3', meta, [asked], undefined],
    ['4', { presetName: 'Home Agent', kind: 'homeAgent' }, [asked, answer, thanks], undefined],
  ]
  const threadOf = (id: string) => ({ id, meta, ragHashes: [], messages: said('u1', 'a1') })
  for (const [id, stamp, messages] of cases) await files.saveConversation({ ...threadOf(id), meta: stamp, messages })
  await files.saveConversation(threadOf('5'))
  // The argument is a thread's id: the answer holds the threads before 5, so thread 5 itself isn't
  // in it.
  expect(await files.bootstrapConversations('5')).toMatchObject({
    threads: cases.map(([id, stamp, messages, outline]) => ({
      ...{ id, meta: stamp, ragHashes: [], messages: outline ?? messages },
      ...(outline && { isOutline: true }),
    })),
  })

  const [, , messages, outline = []] = cases[0]!
  // What a window sends back when it only ever got the outline. The new ragHashes are stored, but
  // the shortened messages must not replace the full ones, and the isOutline mark stays out of the
  // file.
  const changed = { ...threadOf('1'), ragHashes: ['h'], messages: outline, isOutline: true as const }
  await files.saveConversation(changed)
  expect(await data.json('conversations/1.json')).toMatchObject({ ragHashes: ['h'], messages })
  expect(await data.json('conversations/1.json')).not.toHaveProperty('isOutline')
  expect(await files.readConversationMessages('1')).toEqual(messages)
  await files.deleteConversation('1')
  // Nothing is stored now that the outline could be completed from. The save resolves, but reading
  // the messages is an error, so that an outline never passes for the whole conversation.
  await files.saveConversation(changed)
  await expect(files.readConversationMessages('1')).rejects.toMatchObject({
    coded: { code: 'conversation/unreadable' },
  })
})

test('an outline is kept until its conversation changes, and its words go with those of the conversation', async () => {
  const ids = ['1', '2', '3', '4']
  for (const id of ids) await files.saveConversation(request(id, 'u1', 'a1', 'u2'))
  const history = async () => {
    const answer = await files.bootstrapConversations('4')
    return answer.status === 'ok' && answer.threads.map(({ id, messages }) => `${id}: ${JSON.stringify(messages)}`)
  }
  const before = await history()
  const outlines = async () => Object.keys((await data.json('conversation-outlines/0.json')) ?? {})
  // Polled, since the outlines may be written after the answer is given. Thread 4 has none,
  // because only the threads before it were asked for.
  await expect.poll(outlines).toEqual(['1', '2', '3'])
  const written = await data.text('conversation-outlines/0.json')
  // Nothing but its outline tells of it now.
  await data.put('conversations/1.json', '{')
  // The file of thread 1 is broken by now, so the same answer can only come from the kept outline.
  expect(await history()).toEqual(before)

  // A changed thread and a deleted one both lose their outlines. Thread 2 also becomes newer than
  // 4 by this save, which is why just thread 1 is left in the history below.
  await files.saveConversation(request('2', 'u8', 'a8'))
  await files.deleteConversation('3')
  await expect.poll(outlines).toEqual(['1'])
  expect(await history()).toEqual([(before || [])[0]])

  // As after a kill between the two.
  await data.put('conversation-outlines/0.json', written)
  // Reading the history clears out the outline of the deleted thread 3, which the restored file
  // had brought back.
  await history()
  await expect.poll(outlines).toEqual(['1', '2'])
})
