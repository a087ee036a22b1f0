/*
 * Sends one activity that succeeds and one that fails through the tracker, with an emitter that
 * writes each call down as a line of text. The whole list is compared at the end, so a missing,
 * extra or misplaced event fails the test.
 */
import { expect, test } from 'vitest'
import { labelled } from '../../../common/lib/codedTexts.ts'
import { createChatToolActivities } from './activities.ts'

test('a tool shows what it does until it has ended, well or badly', async () => {
  const shown: string[] = []
  const { trackChatToolActivity, updateChatToolActivity } = createChatToolActivities(
    (action, { codedLabel, state, scope }) => void shown.push(`${action} ${codedLabel.code} ${state} ${scope.kind}`),
  )
  let first = ''
  await trackChatToolActivity(
    { category: 'tools', ...labelled('doing/load-voice'), conversationKey: 'c' },
    async (id) => {
      updateChatToolActivity(id, labelled('doing/speak'))
      first = id
    },
  )
  // The first activity has ended, so this must leave no line in the list.
  updateChatToolActivity(first, labelled('doing/browse'))
  // Without a conversationKey the scope becomes global.
  const failing = trackChatToolActivity({ category: 'browsing', ...labelled('doing/search-web') }, () =>
    Promise.reject(new Error('offline')),
  )
  await expect(failing).rejects.toThrow('offline')
  expect(shown).toEqual([
    'begin doing/load-voice active chat',
    'update doing/speak active chat',
    'end doing/speak done chat',
    'begin doing/search-web active global',
    'end doing/search-web failed global',
  ])
})
