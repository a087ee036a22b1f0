import { expect, test } from 'vitest'
import { LocalSettingsSchema } from '../../common/types/settings.ts'
import { useTestUserData } from './kit/testUserData.ts'
import { wireStores } from './userData.ts'

const data = useTestUserData()

test('a station that was switched off shows nobody what its last visitor has left', async () => {
  for (const name of ['conversations-demo/100.json', 'conversations/200.json']) await data.put(name, '{}')
  const settings = LocalSettingsSchema.parse({ isDemoModeEnabled: true })
  await wireStores(settings, { tellUser() {}, cancelConversationTurn() {} })
  expect(await data.names()).toEqual(['conversations', 'conversations/200.json'])
})
