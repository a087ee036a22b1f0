/*
 * Plays a reload by setting up the list of unanswered questions twice on one storage key, then
 * checks which of them the messenger is told about.
 */
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { fakeMessenger } from '../../testing/channels.ts'
import '../../testing/partTexts.ts'
import { setUpUnanswered } from './unanswered.ts'

test.each([
  [1, []],
  [2, ['post: ⏹ Stopped — Zembrix closed.']],
])('of %i questions when the page was loaded anew, one goes on, and the others are told', async (count, told) => {
  localStorage.clear()
  const { adapter, said } = fakeMessenger()
  const before = setUpUnanswered('homeAgent')
  for (let question = 0; question < count; question++) before.add('telegram')
  await nextTick()
  const next = setUpUnanswered('homeAgent')
  // Each poll waits for the end of its answer.
  for (let poll = 0; poll < 3; poll++) next.answeredAfterAll('telegram')
  // Three polls settle only the first question: with one nothing is left to tell, with two the
  // second remains.
  await next.tellLost(adapter)
  expect(said).toEqual(told)
})
