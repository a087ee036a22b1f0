/*
 * Puts an agent with a local backend on screen, lets something happen to a conversation behind it,
 * and checks which backend the agent's next turn gets. The window has one live settings record, so
 * a preset that was made active for another conversation would change the agent's backend as well.
 * The Assistant and Home Agent presets are therefore set to 'cloud', which makes such a leak
 * visible in the engine's turn.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ChannelAdapter } from '../../../lib/channels/adapter.ts'
import { chatPreset } from '../../../testing/presets.ts'
import { openAgentWindow, settled } from '../../agents/testing.ts'
import { createThreadCommands } from '../../channels/threadCommands.ts'
import { setUpThreads } from '../../channels/threads.ts'
import { useCloudMode } from '../../cloud/cloudMode.ts'
import { usePresetSwitching } from '../../presets/presetSwitching.ts'
import { useDraft } from '../../prompt/draft.ts'

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

/** An agent on a model of this computer is on screen; the chat behind it, and what a phone asks, go to a provider. */
async function openAgent() {
  const window = await openAgentWindow({
    preset: 'Assistant',
    presets: [
      chatPreset('Assistant'),
      chatPreset('Home Agent', { excludeFromChatPresetPicker: true }),
      chatPreset('Agent', { agentPreset: true, agentWorkspace: 'pick' }),
    ],
  })
  const { chat, conversations, host } = window
  host.answer({ 'cloudProvider:getKey': () => null })
  const cloud = useCloudMode()
  cloud.isFeatureEnabled = true
  cloud.updateProvider('custom', { baseUrl: 'https://models.example', models: ['large'] })
  const [threads, mainKey] = [setUpThreads('homeAgent'), conversations.activeKey]
  // The order matters: each backend is written to the live record while its own preset is meant to
  // be active, and the agent comes last so that 'llamaCPP' is live when a test starts. The flushes
  // let pending watchers finish before the next switch.
  for (const [show, backend] of [
    [() => chat.startTurn(mainKey), 'cloud'],
    [threads.show, 'cloud'],
    [() => usePresetSwitching().switchPreset('Agent'), 'llamaCPP'],
  ] as const) {
    await show()
    await flushPromises()
    chat.backend = backend
    await flushPromises()
  }
  return { ...window, threads, mainKey }
}

type Opened = Awaited<ReturnType<typeof openAgent>>

test.each<[event: string, happens: (window: Opened) => unknown]>([
  [
    'a phone has asked something',
    ({ chat, threads }) => {
      useDraft().text = 'Summarise'
      const { cloud } = chat.startTurn(threads.bringForward())
      expect(cloud?.providerId).toBe('custom')
    },
  ],
  [
    'the question of a chat behind it has got its model',
    ({ chat, mainKey }) => {
      // The preset is passed along because a main conversation resolves to the live one, which is
      // the agent's here.
      const { cloud } = chat.startTurn(mainKey, { presetName: 'Assistant', variant: null })
      expect(cloud?.providerId).toBe('custom')
    },
  ],
  ['the chat behind it was deleted', ({ conversations }) => conversations.deleteConversation(conversations.activeKey)],
  [
    'the Home Agent was reset from afar',
    ({ threads }) => {
      const adapter: Partial<ChannelAdapter> = {
        formatRichSnippet: (text) => text,
        reply: async () => ({ success: true }),
      }
      return createThreadCommands(threads).reset({ adapter: adapter as ChannelAdapter })
    },
  ],
])('what an agent is asked stays on this computer, also when %s', async (_event, happens) => {
  const opened = await openAgent()
  await happens(opened)
  await flushPromises()
  void opened.agent.generate('Summarise my diary')
  await settled()
  // The array has to match in length too, so the turns started for other conversations must not
  // have reached the engine.
  expect(opened.engine.turns).toMatchObject([{ config: { modelConfig: { backend: 'llamaCPP' } } }])
})
