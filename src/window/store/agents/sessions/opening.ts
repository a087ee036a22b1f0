/**
 * Which session is open, and what becomes of the one before. Opening only changes what is shown: turns go on out of sight,
 * except under the game presets, which have one game at a time.
 */
import { ref, watch } from 'vue'
import { cloneForIpc } from '../../../../common/lib/cloneForIpc.ts'
import type { AgentSessionSettings, AgentTask, AgentTaskStep } from '../../../../common/types/agent.ts'
import { AGENT_PRESET, mintSessionId } from '../../../lib/agents/sessionRecord.ts'
import { settleStreamingParts } from '../../../lib/agents/settleParts.ts'
import { pickFiles } from '../../../lib/page/pickFiles.ts'
import { t } from '../../../lib/texts.ts'
import { sessionListedUnderPreset } from '../../chat/history/entries.ts'
import { usesSessionSettings } from '../../chat/settings/perSession.ts'
import { usePresetSwitching } from '../../presets/presetSwitching.ts'
import { usePromptStore } from '../../prompt.ts'
import { useAgentTasks } from '../agentTasks.ts'
import type { AgentRuntime } from '../turns/agentRuntime.ts'
import type { SessionFiles } from './files.ts'
import type { SessionSettings } from './settings.ts'
import type { SessionState, WorkspaceKind } from './state.ts'

interface OpeningDeps {
  state: SessionState
  settings: SessionSettings
  files: SessionFiles
  runtimes: { open(id: string): AgentRuntime; release(id: string): void }
  isBusy(id: string): boolean
  /** Saves what the session's runtime holds, under the preset that it was held with. */
  saveSession(id: string, presetName?: string): void
  stopTurn(id: string): Promise<void>
}

interface Draft {
  id?: string
  settings?: AgentSessionSettings
  steps?: readonly AgentTaskStep[]
  taskId?: string
}

export function setUpOpening({ state, settings, files, runtimes, isBusy, saveSession, stopTurn }: OpeningDeps) {
  const { sessions, openSessionId, workspaceDir, lastWorkspaceByKind, agentPresetName, agentWorkspaceKind } = state
  /** Moving a session to its preset isn't choosing that preset anew. */
  const movingSession = ref(false)
  /** The session that was asked for last, while it is read. */
  let wanted: string | undefined

  /** Whatever is open has a runtime; the one that was is let go when it has no turn. */
  watch(
    openSessionId,
    (id, before) => {
      wanted = undefined
      runtimes.open(id)
      if (before !== undefined) runtimes.release(before)
    },
    { immediate: true, flush: 'sync' },
  )

  /* Leaving */

  function leaveOpenSession(presetName = agentPresetName.value): void {
    const id = openSessionId.value
    // What was changed in its settings since the last turn goes with it.
    saveSession(id, presetName)
    if (!usesSessionSettings(state.chatPresetNamed(presetName) ?? null)) void stopTurn(id)
  }

  function rememberFolder(kind: WorkspaceKind, folder: string): void {
    lastWorkspaceByKind.value = { ...lastWorkspaceByKind.value, [kind]: folder }
  }

  /* Opening */

  /** Of a preset that was saved from an agent, a session begins as that agent. */
  function presetDraft(): Draft {
    const task = useAgentTasks().presetAgent
    return task ? { settings: cloneForIpc(task.settingsTemplate), steps: task.steps, taskId: task.id } : {}
  }

  function openDraft({ id = mintSessionId(), settings: own, steps = [], taskId }: Draft = presetDraft()): void {
    openSessionId.value = id
    state.openSteps.value = steps.map((step) => ({ ...step }))
    state.openTaskId.value = taskId
    settings.applySettings(own)
    void refreshCurrentGame()
  }

  /** Shows what is stored. A turn that runs keeps its live words. */
  function restoreOpenSession(): void {
    const record = state.openRecord.value
    const runtime = runtimes.open(openSessionId.value)
    if (!runtime.processing.value) runtime.thread.messages = settleStreamingParts(record?.messages ?? [])
    state.openSteps.value = (record?.steps ?? []).map((step) => ({ ...step }))
    state.openTaskId.value = record?.taskId
    const isScoped = usesSessionSettings(state.chatPresetNamed(record?.presetName ?? AGENT_PRESET) ?? null)
    // An old session without any is filled from the defaults as they are now.
    settings.applySettings(record?.settings ?? (record?.messages.length && isScoped ? {} : undefined))
    void refreshCurrentGame()
  }

  /** False when somebody has opened something else meanwhile, too. */
  async function readToOpen(id: string): Promise<boolean> {
    wanted = id
    return (await files.readWhole(id)) && wanted === id
  }

  async function switchSession(id: string): Promise<void> {
    if (id === openSessionId.value || !(await readToOpen(id))) return
    const record = sessions.value[id]
    if (!record) return
    leaveOpenSession()
    const { presetName } = record
    if (presetName !== undefined && presetName !== agentPresetName.value) {
      await moving(() => usePresetSwitching().switchPreset(presetName))
    }
    // Its turn may have ended meanwhile, and nobody needed it.
    if (!(await files.readWhole(id))) return
    openSessionId.value = id
    // The stand-in for a file that can't be read has none.
    if (record.workspaceDir) {
      workspaceDir.value = record.workspaceDir
      rememberFolder(agentWorkspaceKind.value, record.workspaceDir)
    }
    restoreOpenSession()
  }

  async function moving<Result>(work: () => Promise<Result>): Promise<Result> {
    movingSession.value = true
    try {
      return await work()
    } finally {
      movingSession.value = false
    }
  }

  /** Opens a session from anywhere in the window. */
  async function openSession(id: string): Promise<void> {
    const presetName = sessions.value[id]?.presetName ?? agentPresetName.value
    if (usePromptStore().currentMode !== 'agent' && presetName === agentPresetName.value) {
      await moving(() => usePresetSwitching().switchPreset(presetName))
    }
    await switchSession(id)
  }

  function newSession(): void {
    leaveOpenSession()
    if (!useAgentTasks().startPresetSession(agentPresetName.value)) openDraft()
  }

  function startSessionFrom(task: Pick<AgentTask, 'id' | 'workspaceDir' | 'settingsTemplate' | 'steps'>): void {
    leaveOpenSession()
    if (task.workspaceDir) {
      workspaceDir.value = task.workspaceDir
      rememberFolder('pick', task.workspaceDir)
    }
    openDraft({ settings: task.settingsTemplate, steps: task.steps, taskId: task.id })
  }

  /* Folders */

  /** Goes on where the user left off in that folder; what was prepared for a new session comes along. */
  async function adoptWorkspace(folder: string): Promise<void> {
    const [latest] = Object.values(sessions.value)
      .filter((record) => folder !== '' && record.workspaceDir === folder)
      .filter(({ presetName }) => sessionListedUnderPreset(presetName, agentPresetName.value))
      .sort((a, b) => b.updatedAt - a.updatedAt)
    if (latest && !(await readToOpen(latest.id))) return
    leaveOpenSession()
    const draft: Draft | undefined =
      state.sessionScoped.value && !state.openRecord.value
        ? {
            // It is the same one still, unless its first prompt is on its way to the folder before.
            id: isBusy(openSessionId.value) ? undefined : openSessionId.value,
            settings: settings.openSettings.value,
            steps: state.openSteps.value,
            taskId: state.openTaskId.value,
          }
        : undefined
    workspaceDir.value = folder
    if (!latest) return openDraft(draft)
    openSessionId.value = latest.id
    restoreOpenSession()
  }

  async function pickWorkspaceFolder(): Promise<void> {
    const [folder] = await pickFiles({
      title: t('AGENT_WORKSPACE_DIALOG'),
      properties: ['openDirectory', 'createDirectory'],
    })
    if (!folder || folder === workspaceDir.value) return
    rememberFolder(agentWorkspaceKind.value, folder)
    await adoptWorkspace(folder)
  }

  /* Games */

  async function refreshCurrentGame(): Promise<void> {
    const folder = workspaceDir.value
    const game = folder ? await hostApi.games.read(folder).catch(() => null) : null
    if (workspaceDir.value === folder) state.currentGame.value = game
  }

  function blankGame(): void {
    workspaceDir.value = ''
    openDraft()
  }

  function newGame(): void {
    leaveOpenSession()
    blankGame()
  }

  /** A folder that the user picked isn't a game's, so a games preset hands it back. */
  async function reconcileWorkspaceKind(): Promise<void> {
    const folder = workspaceDir.value
    if (agentWorkspaceKind.value !== 'games' || !folder || movingSession.value) return
    if (await hostApi.games.read(folder).catch(() => null)) return
    if (workspaceDir.value !== folder || agentWorkspaceKind.value !== 'games') return
    rememberFolder('pick', folder)
    await adoptWorkspace(lastWorkspaceByKind.value.games ?? '')
  }

  /* The preset */

  /** After a start with nothing to open. Only a game that has yet to be made has no folder. */
  function kindOfFolder(): WorkspaceKind {
    const folder = workspaceDir.value
    return folder === '' || folder === lastWorkspaceByKind.value.games ? 'games' : 'pick'
  }

  /**
   * A session's tools are its own, but its instructions are the preset's: so whoever chooses another agent preset gets a
   * new session. After a start the stored session tells which preset it was.
   */
  function followPreset(before?: string): void {
    const name = agentPresetName.value
    const earlier = before || state.openRecord.value?.presetName
    const kind = earlier === undefined ? kindOfFolder() : (state.chatPresetNamed(earlier)?.agentWorkspace ?? 'pick')
    if (movingSession.value || !name || name === earlier) return
    // There is nothing to leave, and the folder fits.
    if (earlier === undefined && kind === agentWorkspaceKind.value) return void useAgentTasks().startPresetSession(name)
    leaveOpenSession(earlier)
    rememberFolder(kind, workspaceDir.value)
    if (agentWorkspaceKind.value === 'games') return blankGame()
    if (useAgentTasks().startPresetSession(name)) return
    workspaceDir.value = lastWorkspaceByKind.value.pick ?? ''
    openDraft()
  }
  watch(agentPresetName, (_, before) => followPreset(before), { flush: 'sync' })

  return {
    moving,
    openDraft,
    followPreset,
    restoreOpenSession,
    reconcileWorkspaceKind,
    refreshCurrentGame,
    rememberFolder,
    /** What the store offers. */
    members: {
      newSession,
      switchSession,
      openSession,
      startSessionFrom,
      pickWorkspaceFolder,
      refreshCurrentGame,
      newGame,
      startNew: () => (agentWorkspaceKind.value === 'games' ? newGame() : newSession()),
    },
  }
}
