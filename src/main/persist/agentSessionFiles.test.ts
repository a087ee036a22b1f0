/*
 * Runs the session store on files in a test data folder and checks both what its calls answer and
 * what ends up on disk. A new store is made before each test, and its warnings and its
 * announcements of stored sessions go into one shared list, in the order they happen. The tests
 * save records through the store or put damaged files in place themselves, then read back through
 * the bootstrap call or as raw JSON. They cover round trips, portions, outlines, the upload of
 * older sessions, lost records and deletion.
 */
import { mkdir } from 'node:fs/promises'
import { beforeEach, expect, test } from 'vitest'
import type { AgentSessionRecordWire } from '../../common/types/agent.ts'
import { createAgentSessionFiles } from './agentSessionFiles.ts'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()
/**
 * Warnings and announcements share this list, so comparing it whole also proves that no warning
 * was logged.
 */
const events: string[] = []

let files: ReturnType<typeof createAgentSessionFiles>

beforeEach(() => {
  events.length = 0
  files = createAgentSessionFiles(
    testDeps({
      logger: { warn: (message) => void events.push(message) },
      emitStored: (kind, id) => void events.push(`stored ${kind} ${id}`),
    }),
  )
})

const session = (id: string, updatedAt = 1, rest: Partial<AgentSessionRecordWire> = {}): AgentSessionRecordWire => ({
  id,
  workspaceDir: '/work',
  title: `Title of ${id}`,
  createdAt: 1,
  updatedAt,
  messages: [],
  ...rest,
})

// Session a is saved at time 5 and again at 9, with b at 20 in between. The second save moves a
// behind b, so the index follows the order of saving, not of time.
test('a session comes back as it was saved, and its index entry copies its own time', async () => {
  expect(await files.bootstrapAgentSessions()).toEqual({ status: 'empty' })
  const full = session('a', 9, {
    capabilities: ['web'],
    presetName: 'Agent',
    responseLocale: 'de',
    settings: { backend: 'cloud', device: { id: 'GPU.0', uuid: null }, builtinToolEnablement: { media: false } },
    taskId: 'daily',
    steps: [{ id: 's', prompt: 'Go' }],
    messages: [{ id: 'u1', role: 'user', parts: [], metadata: { origin: 'slack' } }],
  })
  await files.saveAgentSession(session('a', 5))
  await files.saveAgentSession(session('b', 20))
  await files.saveAgentSession(full)
  await files.saveAgentSessionActiveId('b')
  // b is the open session, yet a comes back whole too: with a single message it is too short to be
  // outlined.
  expect(await files.bootstrapAgentSessions()).toEqual({
    status: 'ok',
    activeSessionId: 'b',
    sessions: [session('b', 20), full],
  })
  expect(await data.json('agent-sessions/index.json')).toEqual({
    schemaVersion: 1,
    activeSessionId: 'b',
    sessions: [
      { id: 'b', updatedAt: 20 },
      { id: 'a', updatedAt: 9 },
    ],
  })
  // Three saves give three announcements. Naming the open session gives none.
  expect(events).toEqual(['stored session a', 'stored session b', 'stored session a'])
  expect([await files.readAgentSessionTitle('a'), await files.readAgentSessionWorkspaceDir('a')]).toEqual([
    'Title of a',
    '/work',
  ])
  // An id that can't be a file name and an id without a file are both answered as nothing found;
  // neither throws.
  expect([await files.readAgentSessionTitle('../a'), await files.readAgentSessionWorkspaceDir('none')]).toEqual([
    '',
    null,
  ])
})

test('long sessions are read in portions, each of at least one', async () => {
  // Five characters 500,000 times make about 2.5 MB a session. After a the portion is still below
  // 4 MB, so b is added and brings it to about 5 MB; there it stops, and the next portion begins
  // at position 2.
  const words = 'word '.repeat(500_000)
  const long = (id: string, updatedAt: number) => session(id, updatedAt, { messages: [{ words }] })
  for (const [index, id] of ['a', 'b', 'c'].entries()) await files.saveAgentSession(long(id, index))
  const first = await files.bootstrapAgentSessions(0)
  expect(first).toMatchObject({ sessions: [{ id: 'a' }, { id: 'b' }], next: 2 })
  const rest = await files.bootstrapAgentSessions(2)
  expect(rest).toMatchObject({ sessions: [{ id: 'c' }] })
  expect(rest).not.toHaveProperty('next')
  // Without a starting position the size limit doesn't apply, and all three come at once.
  const all = await files.bootstrapAgentSessions()
  expect(all).toMatchObject({ sessions: [{ id: 'a' }, { id: 'b' }, { id: 'c' }] })
  expect(all).not.toHaveProperty('next')
})

test('of all but the open session only an outline is read, and saving that leaves the messages as they are', async () => {
  const drawn = {
    type: 'tool-comfyUI',
    state: 'output-available',
    output: { images: [{ type: 'image', imageUrl: 'a.png' }] },
  }
  // The id is built from the role and the number of parts, so the expected messages below can be
  // matched by it.
  const message = (role: string, ...parts: unknown[]) => ({ id: `${role} ${parts.length}`, role, parts })
  const text = (words: string) => ({ type: 'text', text: words })
  const [prompt, answer] = [message('user', text('Draw a duck')), message('assistant', text('Here'), drawn, text('!'))]
  const messages = [prompt, answer, message('assistant', text('Read')), message('user', text('More'))]
  await files.saveAgentSession(session('a', 1, { messages }))
  await files.saveAgentSession(session('b', 2, { messages }))
  await files.saveAgentSessionActiveId('b')
  // The outline keeps the prompt, of the answer only the image, and the last user message without
  // its parts; the answer that only says Read is gone. The 0 stands in as one part, so that the id
  // comes out as "user 1".
  const outline = session('a', 1, {
    messages: [prompt, { ...answer, parts: [drawn] }, { ...message('user', 0), parts: [] }],
    isOutline: true,
  })
  expect(await files.bootstrapAgentSessions()).toMatchObject({ sessions: [outline, session('b', 2, { messages })] })

  // The new title is taken from the outline, but the messages come from the stored file, and the
  // outline mark isn't written.
  await files.saveAgentSession({ ...outline, title: 'Ducks' })
  expect(await data.json('agent-sessions/a.json')).toEqual({
    ...session('a', 1, { title: 'Ducks', messages }),
    schemaVersion: 1,
  })
  expect(await files.readAgentSessionMessages('a')).toEqual(messages)
  // No file exists under this id, so there are no messages to keep and nothing is written. Reading
  // it then fails.
  await files.saveAgentSession({ ...outline, id: 'lost' })
  await expect(files.readAgentSessionMessages('lost')).rejects.toMatchObject({ coded: { code: 'session/unreadable' } })
})

test('an upload takes the usable sessions in time order and keeps the others beside the store', async () => {
  await files.saveAgentSession(session('stored', 50, { title: 'Mine' }))
  // The usable ones are late and early. Stored is already there and keeps its title and its time
  // 50 instead of 99. The last three fail: an unsafe id, a key that differs from the record's own
  // id, and a record without its fields.
  const upload = () =>
    files.migrateLegacyAgentSessions({
      sessions: {
        late: session('late', 90),
        early: session('early', 10),
        stored: session('stored', 99),
        '../escape': session('../escape'),
        other: session('its own name'),
        broken: { id: 'broken' },
      },
      activeSessionId: '../escape',
    })
  const hydrated = {
    status: 'ok',
    activeSessionId: null,
    sessions: [session('early', 10), session('stored', 50, { title: 'Mine' }), session('late', 90)],
  }
  expect(await upload()).toEqual(hydrated)
  // The second upload meets the same unusable entries again, and the file of leftovers still holds
  // each of them once.
  expect(await upload()).toEqual(hydrated)
  expect(await data.json('agent-sessions-not-uploaded.json')).toEqual([
    { id: '../escape', session: session('../escape') },
    { id: 'other', session: session('its own name') },
    { id: 'broken', session: { id: 'broken' } },
  ])
})

test('a lost record stays listed as unavailable', async () => {
  await files.saveAgentSession(session('a', 9))
  // The file exists but fails the schema. The index still knows the time 9, which then serves as
  // both times of the placeholder.
  await data.put('agent-sessions/a.json', { schemaVersion: 1, id: 'a' })
  expect(await files.bootstrapAgentSessions()).toEqual({
    status: 'ok',
    activeSessionId: null,
    sessions: [{ id: 'a', workspaceDir: '', title: 'Unavailable session', createdAt: 9, updatedAt: 9, messages: [] }],
  })
})

test('deleting answers what happened, and keeps listed what is still there', async () => {
  await Promise.all([
    files.saveAgentSession(session('a')),
    files.saveAgentSession(session('b')),
    files.saveAgentSessionActiveId('b'),
  ])
  // A folder that isn't empty stands where the record file would be, so removing it fails.
  await mkdir(data.path('agent-sessions/c.json/held'), { recursive: true })
  expect(await files.deleteAgentSessionRecord('a')).toEqual({ success: true })
  expect(await files.deleteAgentSessionRecord('c')).toEqual({ success: false, error: expect.stringMatching(/./) })
  expect(await data.names('agent-sessions')).toEqual(['b.json', 'c.json', 'c.json/held', 'index.json'])
  expect(await data.json('agent-sessions/index.json')).toMatchObject({ activeSessionId: 'b', sessions: [{ id: 'b' }] })
  // Unusable ids reject instead of being answered as a failure. The name index is refused because
  // its file would be the index itself.
  await expect(files.deleteAgentSessionRecord('../x')).rejects.toThrow('invalid agent session id: ../x')
  await expect(files.saveAgentSession(session('index'))).rejects.toThrow('invalid agent session id: index')
  await expect(files.saveAgentSessionActiveId('a/b')).rejects.toThrow('invalid agent session id: a/b')
})
