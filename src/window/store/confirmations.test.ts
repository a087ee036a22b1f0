/*
 * Opens two cards for one conversation and checks both promises, then the calls that reached the
 * main process.
 */
import { expect, test } from 'vitest'
import { freshWindow } from '../testing/freshWindow.ts'
import { useConfirmations } from './confirmations.ts'

const card = (title: string) => ({ conversationKey: 'c1', title, summaryMarkdown: '', origin: 'desktop' as const })

test('a conversation has one card: a new one declines the old, and the first answer counts', async () => {
  const host = freshWindow()
  const confirmations = useConfirmations()
  const first = confirmations.request(card('Delete the file?'))
  const second = confirmations.request(card('Send the mail?'))
  expect(await first).toBe(false)

  // request returns only the promise, so the id has to be looked up in the store.
  const id = confirmations.forConversation('c1')?.id ?? ''
  confirmations.resolve(id, true)
  confirmations.resolve(id, false)
  expect([await second, confirmations.forConversation('c1')]).toEqual([true, undefined])
  // The old card's false precedes the new card's true, and the repeated answer adds no call.
  expect(host.callsOf('permissions:awaitingUser')).toEqual([
    ['c1', true, { kind: 'confirmation', summary: 'Delete the file?' }],
    ['c1', false],
    ['c1', true, { kind: 'confirmation', summary: 'Send the mail?' }],
    ['c1', false],
  ])
})
