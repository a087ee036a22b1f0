/*
 * Records who sent which channel message, forgets sessions and then asks for the owners, on a new
 * map object before each test. Some tests go only through the methods, others put a file in place
 * first or read the one that was written.
 */
import { beforeEach, expect, test } from 'vitest'
import { createChannelMessageMap } from './channelMessageMap.ts'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()

let files: ReturnType<typeof createChannelMessageMap>

beforeEach(() => {
  files = createChannelMessageMap(testDeps())
})

test('a reply finds the session that sent the message, or learns that it is gone', async () => {
  await Promise.all([
    files.recordChannelMessage('telegram', '81', 'session-a'),
    files.recordChannelMessage('telegram', '82', 'session-a'),
    files.recordChannelMessage('slack', '81', 'session-a'),
    files.recordChannelMessage('slack', '81', 'session-b'),
    files.recordChannelMessage('slack', '', 'session-b'),
  ])
  await files.forgetSessionMessages('session-a')
  await files.forgetSessionMessages('session-that-sent-nothing')
  const owners = [
    ['telegram', '81'],
    ['telegram', '82'],
    ['slack', '81'],
    ['telegram', '99'],
    ['slack', ''],
  ] as const
  expect(await Promise.all(owners.map(([kind, ref]) => files.channelMessageOwner(kind, ref)))).toEqual([
    { deletedSession: true },
    { deletedSession: true },
    { sessionId: 'session-b' },
    null,
    null,
  ])
})

test('only the oldest of thousands of messages are forgotten', async () => {
  // The file starts at its limit of 5000 entries, refs 0 to 4999. One more makes 5001, and the cut
  // from the front drops ref 0 but not ref 1.
  const entries = Array.from({ length: 5000 }, (_, ref) => ({ kind: 'telegram', ref: String(ref), sessionId: 'a' }))
  await data.put('channel-message-map.json', JSON.stringify({ schemaVersion: 1, entries }))
  await files.recordChannelMessage('telegram', 'new', 'a')
  const owners = ['0', '1', 'new'].map((ref) => files.channelMessageOwner('telegram', ref))
  expect(await Promise.all(owners)).toEqual([null, { sessionId: 'a' }, { sessionId: 'a' }])
})

test('without a usable map replies have no owner, and the next message starts a new one', async () => {
  // Neither call has anything to keep, so neither may create the file.
  await files.forgetSessionMessages('session-a')
  await files.recordChannelMessage('telegram', '', 'session-a')
  expect(await data.names()).toEqual([])
  // An unreadable map counts as empty, and the next record replaces it.
  await data.put('channel-message-map.json', 'not json')
  expect(await files.channelMessageOwner('telegram', '1')).toBeNull()
  await files.recordChannelMessage('telegram', '2', 'session-a')
  expect(await data.json('channel-message-map.json')).toEqual({
    schemaVersion: 1,
    entries: [{ kind: 'telegram', ref: '2', sessionId: 'session-a' }],
  })
})
