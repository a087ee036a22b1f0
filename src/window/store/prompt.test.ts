/** What goes on behind the screen changes nothing on it, and what is shown is nobody else's. */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import type { ChannelAdapter } from '../lib/channels/adapter.ts'
import { chatPreset, comfyPreset } from '../testing/presets.ts'
import { standIn } from '../testing/standIns.ts'
import { openAgentWindow, settled } from './agents/testing.ts'
import { answerChatAsk } from './asks/chatAsks.ts'
import { createThreadCommands } from './channels/threadCommands.ts'
import { setUpThreads } from './channels/threads.ts'
import { useHistorySessions } from './chat/history/historySessions.ts'
import { localModels } from './chat/testing.ts'
import { useCloudMode } from './cloud/cloudMode.ts'
import { usePresetSwitching } from './presets/presetSwitching.ts'
import { usePromptStore } from './prompt.ts'
import { useDraft } from './prompt/draft.ts'

// The code under test may log on these levels; the output is kept out of the test report.
beforeEach(() => {
  for (const level of ['warn', 'error', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

/** Somebody has asked from afar, so that chat is the open one; then the user has gone on to this preset. */
async function open(preset?: string) {
  // One preset for each kind of mode the tests visit, beside three chat presets. Only “Assistant”
  // has a raised priority, so ending on “Writer” can't come from simply taking the preferred chat
  // preset.
  const window = await openAgentWindow({
    preset: 'Assistant',
    presets: [
      chatPreset('Assistant', { displayPriority: 9 }),
      chatPreset('Writer'),
      chatPreset('Home Agent', { excludeFromChatPresetPicker: true }),
      chatPreset('Speech', { category: 'audio', ttsPreset: true }),
      chatPreset('Agent', { agentPreset: true, agentWorkspace: 'pick' }),
      comfyPreset('Draft'),
    ],
  })
  const { conversations, presets, chat } = window
  const [prompt, switching, threads] = [usePromptStore(), usePresetSwitching(), setUpThreads('homeAgent')]
  // Only the two members that the reset command needs here; the cast further down makes up for the
  // rest of the adapter.
  const adapter = { formatRichSnippet: (text: string) => text, reply: async () => ({ success: true }) }
  // Mode and preset are read together on each call, since the tests are about the two staying in
  // step.
  const now = () => [prompt.currentMode, presets.activePresetName]
  // Leaves a chat with a message behind, so there is a conversation with its own preset, “Writer”,
  // to come up when the open one is deleted.
  conversations.updateConversation(
    [{ id: 'q', role: 'user', parts: [{ type: 'text', text: 'Hello' }] }],
    conversations.createConversation({ presetName: 'Writer' }),
  )
  threads.bringForward()
  await flushPromises()
  // Makes sure of the starting point: without it, a test could pass although the Home Agent's chat
  // had never been the open one.
  expect(now()).toEqual(['chat', 'Home Agent'])
  // Without a preset the window stays in the Home Agent's chat, from which two of the tests start.
  if (preset) await switching.switchPreset(preset)
  await flushPromises()
  return {
    ...window,
    now,
    prompt,
    threads,
    switching,
    events: {
      'somebody asks from afar, and one is writing here'() {
        // The draft stands for a user in the middle of writing. bringForward returns the key of
        // the thread, and the turn starts in that one and not in what is on screen.
        useDraft().text = 'A fox'
        chat.startTurn(threads.bringForward())
      },
      'the open chat is deleted': () => conversations.deleteConversation(conversations.activeKey),
      'the Home Agent is reset from afar': () =>
        createThreadCommands(threads).reset({ adapter: adapter as Partial<ChannelAdapter> as ChannelAdapter }),
    },
  }
}

// Three events in two modes make six cases. Both modes cover the conversation, so a change of the
// active one must not reach the preset on screen.
test.each(
  (
    [
      'somebody asks from afar, and one is writing here',
      'the open chat is deleted',
      'the Home Agent is reset from afar',
    ] as const
  ).flatMap((event) => [
    { event, mode: 'imageGen', preset: 'Draft' },
    { event, mode: 'agent', preset: 'Agent' },
  ]),
)('in mode $mode the preset stays when $event', async ({ event, mode, preset }) => {
  const { events, now } = await open(preset)
  await events[event]()
  await flushPromises()
  expect(now()).toEqual([mode, preset])
})

// The deletion makes the “Writer” chat the active one while “Draft” is still shown. Entering chat
// mode must then bring that chat's preset, and not pick the first one of the mode.
test('a chat that came up behind pictures is shown with its own preset', async () => {
  const { events, now, prompt } = await open('Draft')
  events['the open chat is deleted']()
  prompt.setCurrentMode('chat')
  await flushPromises()
  expect(now()).toEqual(['chat', 'Writer'])
})

// Looking at the Home Agent's chat activates its preset, which must not stick: the new chat, and
// the return from image mode, both lead back to “Writer”.
test('whoever has looked at a chat with the phone goes on with their own preset, also after a picture', async () => {
  const { now, prompt } = await open('Writer')
  const history = useHistorySessions()
  // The entry is sure to exist, because open() has brought that thread forward.
  await history.select(history.entries.find(({ presetName }) => presetName === 'Home Agent')!)
  expect(now()).toEqual(['chat', 'Home Agent'])
  await history.startNew()
  // setCurrentMode starts the preset switch without waiting for it. Without the flush in each
  // round, the second mode could meet a running switch and be postponed.
  for (const mode of ['imageGen', 'chat'] as const) {
    prompt.setCurrentMode(mode)
    await flushPromises()
  }
  expect(now()).toEqual(['chat', 'Writer'])
})

// presetFor holds on to the Home Agent's preset in chat mode only, so audio gets “Speech”. The
// thread kind has to become main as well, or the spoken text would land in the Home Agent's
// conversation.
test('whoever goes from a chat with the phone to “Audio” has a text spoken, and not answered there', async () => {
  const { conversations, now, prompt } = await open()
  prompt.setCurrentMode('audio')
  await flushPromises()
  expect([now(), conversations.getThreadKind(conversations.activeKey)]).toEqual([['audio', 'Speech'], 'main'])
})

// Chats share one provider and the agent has its own. The Home Agent starts with custom; once
// “Assistant” has chosen home, a turn from afar uses home too, even while the agent on screen uses
// work.
test('an agent’s provider goes with its session: chats keep theirs, on screen and from afar', async () => {
  const { chat, presets, switching, threads, host } = await open()
  host.answer({ 'cloudProvider:getKey': () => null })
  const cloud = useCloudMode()
  cloud.isFeatureEnabled = true
  for (const id of ['home', 'work'])
    cloud.addProvider({ id, name: id, baseUrl: `https://${id}.example`, models: ['small'] })
  // With a provider it chooses one for the preset; without, it only switches and tells which one
  // the preset comes back with.
  const use = async (preset: string, provider?: string) => {
    await switching.switchPreset(preset)
    chat.backend = 'cloud'
    if (provider) cloud.selectProvider(provider)
    await flushPromises()
    return chat.liveSessionInference().cloud?.providerId
  }
  const seen = [await use('Home Agent'), await use('Assistant', 'home'), await use('Agent', 'work')]
  useDraft().text = 'Summarise my diary.'
  // This turn belongs to the Home Agent's thread while “Agent” is active, so its provider must
  // come from the chats' choice and not from the screen.
  seen.push(chat.startTurn(threads.bringForward()).cloud?.providerId)
  expect([presets.activePresetName, ...seen]).toEqual(['Agent', 'custom', 'home', 'work', 'home'])
  // Going back and forth without choosing shows that neither side has overwritten the other.
  expect([await use('Assistant'), await use('Agent')]).toEqual(['home', 'work'])
})

// The agent is started while no models are known, then a chat is opened and given another model.
// The turn that finally runs must still use the agent's small model, and not the one with eyes.
test('an agent that waits for the models’ disk stays with its own, whatever is opened meanwhile', async () => {
  const { agent, chat, engine, switching } = await open('Agent')
  const disk = Promise.withResolvers<void>()
  // An empty slice keeps the type of the list. whenReady stays open until the test resolves the
  // disk, which holds the agent at that point.
  const models = reactive({ models: localModels.slice(0, 0), whenReady: () => disk.promise })
  standIn({ models })
  // Not awaited: it can't end before the disk is resolved below, so waiting here would hang the
  // test.
  void agent.generate('Sort')
  await settled()
  await switching.switchPreset('Assistant')
  models.models = localModels
  await flushPromises()
  chat.selectModel('llamaCPP', 'own/eyes/eyes.gguf')
  disk.resolve()
  await settled()
  expect(engine.turns).toMatchObject([{ config: { modelConfig: { model: 'own---small---small.gguf' } } }])
})

// The change is applied while a picture preset is active, so it must be kept with the Home Agent's
// settings and not with those of “Draft”.
test('what is changed from afar in the Home Agent’s settings stays, also when a picture is being made', async () => {
  const { chat, conversations, switching, threads } = await open('Draft')
  standIn({ homeAgent: { isRemoteTurnActive: () => true, showRemoteConversation: () => void threads.show() } })
  const change = { field: 'metricsEnabled', label: '', from: '', to: '', value: true } as const
  await answerChatAsk({ kind: 'home-agent-apply', requestId: '1', targetBackend: 'llamaCPP', changes: [change] })
  await flushPromises()
  // Puts the picture preset in front again, so that the turn can't get the value just from what is
  // on screen.
  await switching.switchPreset('Draft')
  expect(chat.startTurn(conversations.activeKey).settings.metricsEnabled).toBe(true)
})
