import { beforeEach, expect, test } from 'vitest'
import {
  channelMessageOwner,
  forgetSessionMessages,
  recordChannelMessage,
  resetChannelMessageMap,
  setChannelMessageMapDeps,
} from './channelMessageMap.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()

beforeEach(() => {
  resetChannelMessageMap()
  setChannelMessageMapDeps({ logger: { warn() {} } })
})

test('a reply finds the session that sent the message, or learns that it is gone', async () => {
  await Promise.all([
    recordChannelMessage('telegram', '81', 'session-a'),
    recordChannelMessage('telegram', '82', 'session-a'),
    recordChannelMessage('slack', '81', 'session-a'),
    recordChannelMessage('slack', '81', 'session-b'),
    recordChannelMessage('slack', '', 'session-b'),
  ])
  await forgetSessionMessages('session-a')
  await forgetSessionMessages('session-that-sent-nothing')
  const owners = [
    ['telegram', '81'],
    ['telegram', '82'],
    ['slack', '81'],
    ['telegram', '99'],
    ['slack', ''],
  ] as const
  expect(await Promise.all(owners.map(([kind, ref]) => channelMessageOwner(kind, ref)))).toEqual([
    { deletedSession: true },
    { deletedSession: true },
    { sessionId: 'session-b' },
    null,
    null,
  ])
})

test('without a usable map replies have no owner, and the next message starts a new one', async () => {
  await forgetSessionMessages('session-a')
  await recordChannelMessage('telegram', '', 'session-a')
  expect(await data.names()).toEqual([])
  await data.put('channel-message-map.json', 'not json')
  expect(await channelMessageOwner('telegram', '1')).toBeNull()
  await recordChannelMessage('telegram', '2', 'session-a')
  expect(await data.json('channel-message-map.json')).toEqual({
    schemaVersion: 1,
    entries: [{ kind: 'telegram', ref: '2', sessionId: 'session-a' }],
  })
})
