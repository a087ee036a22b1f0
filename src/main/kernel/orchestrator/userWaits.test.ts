/*
 * Checks how open questions to the user are counted by conversation and whom a question without a
 * conversation belongs to. Each test gets a fresh object over a stubbed queue: pauses, answers and
 * listener calls all land in `told`, so one array proves their order across both sides. The stub
 * reads `holder` at each call, which lets a test move the place to another conversation midway.
 */
import { beforeEach, expect, test } from 'vitest'
import { createUserWaits } from './userWaits.ts'

let told: string[]
let holder: string | undefined
let userWaits: ReturnType<typeof createUserWaits>

beforeEach(() => {
  told = []
  holder = undefined
  userWaits = createUserWaits({
    beginUserWait: (key, reason) => {
      told.push(`${key} paused: ${reason?.summary}`)
      return () => void told.push(`${key} answered: ${reason?.summary}`)
    },
    hasPausableRun: (key) => key.startsWith('agent'),
    turnHolderConversationKey: () => holder,
  })
  userWaits.onUserWaitChange((key, waiting) => void told.push(`${key} ${waiting ? 'waits' : 'goes on'}`))
})

test('a conversation waits from its first open question to its last answer', () => {
  userWaits.setAwaitingUser('chat', true, { kind: 'confirmation', summary: 'one' })
  const answer = userWaits.pauseForUser('chat', { kind: 'download', summary: 'two' })
  // Settles the oldest card, 'one'. Question 'two' keeps the count at 1, so no listener hears of
  // it.
  userWaits.setAwaitingUser('chat', false)
  // No card is left, as `pauseForUser` doesn't add one, so this must change nothing.
  userWaits.setAwaitingUser('chat', false)
  answer()
  answer()
  expect(told).toEqual([
    'chat waits',
    'chat paused: one',
    'chat paused: two',
    'chat answered: one',
    'chat answered: two',
    'chat goes on',
  ])
})

test('the cards of a replaced window wait no longer; what the main process asks still does', async () => {
  userWaits.setAwaitingUser('a', true)
  userWaits.setAwaitingUser('b', true)
  void userWaits.awaitUser('b', () => new Promise(() => {}))
  userWaits.clearRendererWaits()
  // The card is already gone, so this late answer must not end the wait that `awaitUser` still
  // holds: the count of 'b' went from 2 to 1 and stays there.
  userWaits.setAwaitingUser('b', false)
  expect([userWaits.isWaitingOnUser('a'), userWaits.isWaitingOnUser('b')]).toEqual([false, true])
})

test('a question without a conversation belongs to a turn whose request the window is handling', async () => {
  const owners = [userWaits.userWaitOwner()]
  // Both conversations now have a request at the window. 'chat' came first, but 'agent' wins while
  // nobody holds the place, because only it has a pausable run.
  await userWaits.whileRendererAnswers('chat', () =>
    userWaits.whileRendererAnswers('agent', async () => {
      owners.push(userWaits.userWaitOwner())
      holder = 'chat'
      owners.push(userWaits.userWaitOwner())
      holder = 'elsewhere'
      owners.push(userWaits.userWaitOwner())
    }),
  )
  owners.push(userWaits.userWaitOwner())
  expect(owners).toEqual([undefined, 'agent', 'chat', 'agent', undefined])
})
