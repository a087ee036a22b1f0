/** A window in agent mode, with the presets, models and sessions that a test is about. */
import { flushPromises } from '@vue/test-utils'
import { vi } from 'vitest'
import type { Preset } from '../../../common/types/preset.ts'
import { fakeAgentEngine, type FakeAgentEngine } from '../../testing/agentEngine.ts'
import type { Answers } from '../../testing/hostApi.ts'
import { chatPreset } from '../../testing/presets.ts'
import { openChatWindow, type ChatWindowOptions } from '../chat/testing.ts'
import { usePresetSwitching } from '../presets/presetSwitching.ts'
import { useAgentMode } from './agentMode.ts'

const agentPresets: Preset[] = [
  chatPreset('Assistant'),
  chatPreset('Agent', {
    agentPreset: true,
    agentWorkspace: 'pick',
    systemPrompt: 'Work in the folder.',
    preferredModels: { llamaCPP: 'own/small/small.gguf' },
  }),
  chatPreset('Dodo Rurid', { agentPreset: true, agentWorkspace: 'games', agentCapabilities: ['game-studio'] }),
  chatPreset('Rudiv Uzovo', { agentPreset: true, agentWorkspace: 'games', agentCapabilities: ['game-studio-quick'] }),
]

export interface AgentWindowOptions extends Omit<ChatWindowOptions, 'answers'> {
  engine?: FakeAgentEngine
  answers?: Answers
  preset?: string
  folder?: string
  /** Runs when agent mode has its preset, but no sessions yet. */
  beforeInit?: () => void
}

export async function openAgentWindow({
  engine = fakeAgentEngine(),
  answers,
  preset = 'Agent',
  folder = '/work',
  beforeInit,
  ...options
}: AgentWindowOptions = {}) {
  const window = await openChatWindow({
    presets: agentPresets,
    ...options,
    answers: {
      ...engine.answers,
      showOpenDialog: () => ({ canceled: false, filePaths: [folder] }),
      ...answers,
    },
  })
  engine.connect(window.host)
  await usePresetSwitching().switchPreset(preset)
  const agent = useAgentMode()
  beforeInit?.()
  await agent.init()
  if (folder && agent.agentWorkspaceKind === 'pick' && !agent.workspaceDir) await agent.pickWorkspaceFolder()
  await flushPromises()
  return { ...window, engine, agent }
}

/** What a session shows, as `role: words`. */
export function shown(agent: ReturnType<typeof useAgentMode>): string[] {
  return agent.messages.map(
    ({ role, parts }) => `${role}: ${parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join()}`,
  )
}

/** Lets a send reach the main process, and its events come back. */
export async function settled(): Promise<void> {
  await vi.dynamicImportSettled()
  await flushPromises()
  await flushPromises()
}
