import { expect, test } from 'vitest'
import { createChatToolActivities } from './activities.ts'

test('a tool shows what it does until it has ended, well or badly', async () => {
  const shown: string[] = []
  const { trackChatToolActivity, updateChatToolActivity } = createChatToolActivities(
    (action, { label, state, scope }) => void shown.push(`${action} ${label} ${state} ${scope.kind}`),
  )
  let first = ''
  await trackChatToolActivity({ category: 'tools', label: 'Loading…', conversationKey: 'c' }, async (id) => {
    updateChatToolActivity(id, 'Speaking…')
    first = id
  })
  updateChatToolActivity(first, 'Too late')
  const failing = trackChatToolActivity({ category: 'browsing', label: 'Searching…' }, () =>
    Promise.reject(new Error('offline')),
  )
  await expect(failing).rejects.toThrow('offline')
  expect(shown).toEqual([
    'begin Loading… active chat',
    'update Speaking… active chat',
    'end Speaking… done chat',
    'begin Searching… active global',
    'end Searching… failed global',
  ])
})
