import { flushPromises } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { openAgentWindow, settled } from '../../../store/agents/testing.ts'
import { useCloudMode } from '../../../store/cloud/cloudMode.ts'
import { usePresetSwitching } from '../../../store/presets/presetSwitching.ts'
import { useProviderForm } from './providerForm.ts'

test('whoever looks at another provider leaves the open agent its own', async () => {
  const { agent, chat, engine, host } = await openAgentWindow({ preset: 'Assistant' })
  host.answer({ 'cloudProvider:getKey': () => null })
  const cloud = useCloudMode()
  cloud.isFeatureEnabled = true
  for (const name of ['home', 'work']) {
    cloud.addProvider({ id: name, name, baseUrl: `https://${name}.example`, models: ['small'] })
  }
  cloud.selectProvider('work')
  await usePresetSwitching().switchPreset('Agent')
  chat.backend = 'cloud'
  await flushPromises()
  void agent.generate('Sort')
  await settled()
  engine.reply(agent.openSessionId, 'Sorted.')
  await settled()
  const form = useProviderForm()
  await form.select('home')
  await flushPromises()
  expect([form.selectedId.value, agent.openSessionSettings.cloudProviderId]).toEqual(['home', 'work'])
})
