/**
 * What agent mode knows: every session, the one that is open, the folder it works in and the preset that drives it. The
 * preset's name is kept apart from the active preset, which a media tool may borrow for a moment while a turn runs.
 */
import { computed, ref, shallowRef, watch } from 'vue'
import type { AgentTaskStep, GameLibraryEntry } from '../../../../common/types/agent.ts'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import { mintSessionId, type AgentSessionRecord } from '../../../lib/agents/sessionRecord.ts'
import { usesSessionSettings } from '../../chat/settings/perSession.ts'
import { usePresets } from '../../presets.ts'

export type SessionState = ReturnType<typeof setUpSessionState>
/** `pick`: any folder of the user's; `games`: one folder for each game. */
export type WorkspaceKind = 'pick' | 'games'

export function setUpSessionState() {
  const presets = usePresets()
  /** The sessions by id. Each change makes new objects, of records and messages too. */
  const sessions = shallowRef<Readonly<Record<string, AgentSessionRecord>>>({})
  /** Without a record it is a draft: nothing of it is stored until its first prompt is sent. */
  const openSessionId = ref(mintSessionId())
  /** Empty: none chosen. */
  const workspaceDir = ref('')
  const lastWorkspaceByKind = ref<Partial<Record<WorkspaceKind, string>>>({})
  const openSteps = shallowRef<readonly AgentTaskStep[]>([])
  /** The agent that the open session was loaded from or saved as. */
  const openTaskId = ref<string>()
  /** The game in the open session's folder. */
  const currentGame = shallowRef<GameLibraryEntry | null>(null)
  /** Until the stored sessions are here, nothing is written. */
  const sessionsHydrated = ref(false)
  const agentPresetName = ref('')

  const openRecord = computed(() => sessions.value[openSessionId.value])
  const activeAgentPreset = computed(() => chatPresetNamed(agentPresetName.value))
  const agentWorkspaceKind = computed((): WorkspaceKind => activeAgentPreset.value?.agentWorkspace ?? 'pick')
  const sessionScoped = computed(() => usesSessionSettings(activeAgentPreset.value ?? null))

  function chatPresetNamed(name: string): ChatPreset | undefined {
    return presets.presets.find((preset): preset is ChatPreset => preset.type === 'chat' && preset.name === name)
  }

  /** A preset that is no agent's changes nothing: the agent that borrowed it is still the one at work. */
  watch(
    () => presets.activePreset,
    (preset) => {
      if (preset?.type === 'chat' && preset.agentPreset) agentPresetName.value = preset.name
    },
    { immediate: true, flush: 'sync' },
  )

  return {
    sessions,
    openSessionId,
    workspaceDir,
    lastWorkspaceByKind,
    openSteps,
    openTaskId,
    currentGame,
    sessionsHydrated,
    agentPresetName,
    openRecord,
    activeAgentPreset,
    agentWorkspaceKind,
    sessionScoped,
    chatPresetNamed,
  }
}
