/*
 * Checks that the setup form for cloud providers and an open agent keep their providers apart. The
 * helper opens an agent window with two providers, "home" and "work", selects "work", switches to
 * an agent and then creates the form, which takes its first selection from the store and so has to
 * come last. The tests then drive the form and read the agent's session settings.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { openAgentWindow, settled } from '../../../store/agents/testing.ts'
import { useCloudMode } from '../../../store/cloud/cloudMode.ts'
import { usePresetSwitching } from '../../../store/presets/presetSwitching.ts'
import { useProviderForm } from './providerForm.ts'

/** An agent on the provider "work" is open, and has answered once if it says so. */
async function openAgentAtWork({ isSent }: { isSent: boolean }) {
  const window = await openAgentWindow({ preset: 'Assistant' })
  const { agent, chat, engine, host } = window
  host.answer({ 'cloudProvider:getKey': () => null, 'cloudProvider:deleteKey': () => ({ success: true }) })
  const cloud = useCloudMode()
  cloud.isFeatureEnabled = true
  // Two are needed: the form's removal does nothing while the store holds a single provider.
  for (const name of ['home', 'work']) {
    cloud.addProvider({ id: name, name, baseUrl: `https://${name}.example`, models: ['small'] })
  }
  cloud.selectProvider('work')
  await usePresetSwitching().switchPreset('Agent')
  chat.backend = 'cloud'
  await flushPromises()
  if (isSent) {
    // Not awaited, because the answer is given by hand below.
    void agent.generate('Sort')
    await settled()
    engine.reply(agent.openSessionId, 'Sorted.')
    await settled()
  }
  return { ...window, form: useProviderForm() }
}

test('whoever looks at another provider leaves the open agent its own', async () => {
  const { agent, form } = await openAgentAtWork({ isSent: true })
  await form.select('home')
  await flushPromises()
  expect([form.selectedId.value, agent.openSessionSettings.cloudProviderId]).toEqual(['home', 'work'])
})

// Once sent, the agent keeps naming the removed "work" and reports it as a problem. Unsent, it
// moves to "custom" without a problem, not to the remaining "home".
test.each([
  { isSent: true, provider: 'work', problems: [{ field: 'cloudProvider', value: 'work' }] },
  { isSent: false, provider: 'custom', problems: [] },
])('an agent whose provider is removed asks no other one once it was sent: $isSent', async (agentOf) => {
  const { agent, form } = await openAgentAtWork(agentOf)
  await form.remove()
  await flushPromises()
  expect([agent.openSessionSettings.cloudProviderId, agent.settingsProblems]).toEqual([
    agentOf.provider,
    agentOf.problems,
  ])
})
