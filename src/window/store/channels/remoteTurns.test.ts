import { expect, test } from 'vitest'
import { createChannelQuestions } from '../../lib/channels/channelQuestions.ts'
import { fakeMessenger } from '../../testing/channels.ts'
import { createRemoteTurns } from './remoteTurns.ts'

test('the newest turn is asked, and one that has ended never again', async () => {
  const [telegram, slack] = [fakeMessenger(), fakeMessenger('slack')]
  const turns = createRemoteTurns(
    createChannelQuestions(() => {}),
    () => true,
  )
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const kind = () => turns.current()?.adapter.kind
  const outer = turns.during({ adapter: telegram.adapter }, () => first.promise)
  // A voice note on another channel, whose work joins the turn that runs.
  const inner = turns.within({ adapter: slack.adapter }, () => second.promise)
  expect(kind()).toBe('telegram')
  first.resolve()
  await outer
  expect(kind()).toBe(undefined)
  const next = turns.during({ adapter: slack.adapter }, () => Promise.reject(new Error('Failed')))
  expect(kind()).toBe('slack')
  second.resolve()
  await Promise.all([inner, next.catch(() => {})])
  expect([kind(), turns.isActive()]).toEqual([undefined, false])
})
