/**
 * Agent mode: every session with its folder, its settings and its turn. Any number of sessions may be at work; the open one is
 * shown, and its settings are the live ones. The parts lie in sessions/ and turns/; here they are put together.
 */
import { defineStore } from 'pinia'
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { RAG_PREPARE_EMBEDDING_MODEL, OFFER_GAME_AGENT_TOOL } from '../../../common/lib/agentCapabilities.ts'
import { AGENT_PRESET } from '../../lib/agents/sessionRecord.ts'
import { latestTurnMetadata } from '../../lib/agents/turnMessages.ts'
import { t } from '../../lib/texts.ts'
import type { AgentSessionTurn } from '../../parts/laterStores.ts'
import { useConfirmations } from '../confirmations.ts'
import { useErrors } from '../errors.ts'
import { setUpAttachments } from './attachments.ts'
import { setUpHostShell } from './hostShell.ts'
import { setUpSessionFiles } from './sessions/files.ts'
import { setUpGameHandoff } from './sessions/gameHandoff.ts'
import { setUpHeldAnswers } from './sessions/heldAnswers.ts'
import { setUpHeldPrompts } from './sessions/heldPrompts.ts'
import { setUpHydration } from './sessions/hydration.ts'
import { setUpOpening } from './sessions/opening.ts'
import { setUpSending } from './sessions/sending.ts'
import { setUpSessionSettings } from './sessions/settings.ts'
import { setUpSessionState } from './sessions/state.ts'
import { setUpTurnContexts } from './sessions/turnContexts.ts'
import type { TurnOutcome } from './turns/agentRuntime.ts'
import { createAgentRuntimes } from './turns/agentRuntimes.ts'
import { prepareEmbeddingModel } from './turns/prepareEmbeddingModel.ts'

export type { TurnOutcome } from './turns/agentRuntime.ts'
type TurnListener = (sessionId: string, outcome: TurnOutcome) => void

export const useAgentMode = defineStore('agentMode', () => {
  // First: it takes what an older version left in the browser's storage, which the next ones write to.
  const state = setUpSessionState()
  const hydration = setUpHydration(state)
  const { sessions, openSessionId, openRecord } = state
  const files = setUpSessionFiles(state, (id) => runtimes.runtimes.has(id) || sending.isBusy(id))
  const settings = setUpSessionSettings(state, files)
  const attachments = setUpAttachments()
  const hostShell = setUpHostShell(state.workspaceDir)
  const heldAnswers = setUpHeldAnswers()
  const turnContexts = setUpTurnContexts(state, settings, hostShell.isUnsandboxed)
  const { contexts } = turnContexts

  /** A turn that ended while its session wasn't open. */
  const unseenTurns = shallowRef<Readonly<Record<string, 'done' | 'failed' | undefined>>>({})
  /** The prompts that no turn was made of, by session. */
  const notRunMessages = shallowRef<Readonly<Record<string, string | undefined>>>({})
  const turnListeners = new Set<TurnListener>()

  // Turns tell the parts below how they go, and those start turns.
  const runtimes = createAgentRuntimes({
    messagesOf: (id) => sessions.value[id]?.messages,
    buildTurnConfig: turnContexts.turnConfigOf,
    tools: {
      [OFFER_GAME_AGENT_TOOL]: (input, id) => handoff.offerGameAgent(input, id),
      [RAG_PREPARE_EMBEDDING_MODEL]: prepareEmbeddingModel,
    },
    isQuiet: (id) => contexts.get(id)?.quietErrors === true,
    readWhole: files.readWhole,
    onReleased: files.fold,
    onSubmitted,
    onProgress: (id) => sending.saveSession(id),
    onPaused: (id) => prompts.tellPause(id),
    onEnded,
    // The main process keeps an answer until the session has been saved after its end.
    onStoppedInMain: (id) => files.changeRecord(id, {}),
  })
  const runtimeOf = (id: string) => runtimes.runtimes.get(id)
  const hasTurn = (id: string) => runtimeOf(id)?.processing.value === true

  const sending = setUpSending({
    state,
    files,
    settings,
    turnContexts,
    runtimes: { open: runtimes.open, find: runtimeOf },
    takeAttachments: attachments.takeAttachments,
    giveBackAttachments: attachments.giveBackAttachments,
  })
  const opening = setUpOpening({
    state,
    settings,
    files,
    runtimes,
    isBusy: sending.isBusy,
    saveSession: sending.saveSession,
    stopTurn,
  })
  const prompts = setUpHeldPrompts({
    state,
    hasTurn,
    answerOrigin: (id) => contexts.get(id)?.answer,
    openSession: opening.members.openSession,
  })
  const handoff = setUpGameHandoff({
    state,
    moving: opening.moving,
    openDraft: opening.openDraft,
    refreshCurrentGame: opening.refreshCurrentGame,
    generate: sending.members.generate,
  })

  function mark<Value>(marks: typeof unseenTurns | typeof notRunMessages, id: string, value: Value | undefined): void {
    if (marks.value[id] !== value) marks.value = { ...marks.value, [id]: value as never }
  }

  watch(openSessionId, (id) => mark(unseenTurns, id, undefined), { flush: 'sync' })

  function onSubmitted(id: string): void {
    mark(unseenTurns, id, undefined)
    mark(notRunMessages, id, undefined)
    sending.saveSession(id)
  }

  /** Whoever waits for the end finds the transcript stored, and the session free unless a listener has taken it again. */
  function onEnded(id: string, outcome: TurnOutcome): void {
    const before = sessions.value[id]
    sending.saveSession(id)
    // Until it hears of a stored session, the main process hands its turn to every window that loads.
    if (sessions.value[id] === before) files.changeRecord(id, {})
    const context = contexts.get(id)
    if (context) contexts.set(id, { ...context, stored: false, answer: undefined })
    const isOpen = id === openSessionId.value
    if (outcome.kind !== 'stopped' && !isOpen && sessions.value[id]) {
      mark(unseenTurns, id, outcome.kind === 'error' ? 'failed' : 'done')
    }
    markNotRun(id)
    useConfirmations().cancelForConversation(id, false)
    prompts.endTurn(id)
    handoff.endTurn(id, outcome)
    if (isOpen || sessions.value[id]?.workspaceDir === state.workspaceDir.value) void opening.refreshCurrentGame()
    for (const listener of [...turnListeners]) listener(id, outcome)
    heldAnswers.tellUnlessDeleting(id, outcome.kind === 'error' ? 'failed' : outcome.kind)
    if (!isOpen) runtimes.release(id)
  }

  /** A prompt that ends the transcript was never answered. Nothing starts by itself; the user may send it again. */
  function markNotRun(id: string): void {
    const last = (runtimeOf(id)?.thread.messages ?? sessions.value[id]?.messages ?? []).at(-1)
    mark(notRunMessages, id, last?.role === 'user' && !hasTurn(id) ? last.id : undefined)
  }

  async function stopTurn(id: string): Promise<void> {
    const runtime = runtimeOf(id)
    if (runtime?.processing.value) await runtime.stop()
  }

  /** By the user's wish, so a prompt that hasn't gone out yet stays here. */
  function stopSession(id: string): Promise<void> {
    sending.cancelPreparation(id)
    return stopTurn(id)
  }

  async function deleteSession(id: string): Promise<void> {
    const wasRunning = hasTurn(id)
    heldAnswers.deleting.add(id)
    try {
      await stopSession(id)
      const answer = await files.deleteSession(id)
      if (!answer.success) {
        if (wasRunning) heldAnswers.tell(id, 'stopped')
        useErrors().report(new Error(answer.error || 'Failed to delete session.'), {
          code: 'agent/delete-session-failed',
          userMessage: answer.error || t('AGENT_SESSION_DELETE_FAILED'),
          surface: 'silent',
        })
        return
      }
      contexts.delete(id)
      mark(unseenTurns, id, undefined)
      mark(notRunMessages, id, undefined)
      if (id === openSessionId.value) opening.openDraft()
      else runtimes.release(id)
      heldAnswers.tell(id, 'deleted')
    } finally {
      heldAnswers.deleting.delete(id)
    }
  }

  /** What was changed in its settings since its last turn. */
  const saveOpenSession = () => sending.saveSession(openSessionId.value)
  addEventListener('beforeunload', saveOpenSession)
  onScopeDispose(() => removeEventListener('beforeunload', saveOpenSession))

  /* The start */

  let initialising: Promise<void> | undefined

  async function hydrate(): Promise<void> {
    await hydration.hydrateSessions()
    settings.adoptOlderSettings()
    await hydration.hydrateWorkspaces()
    if (openRecord.value?.workspaceDir) state.workspaceDir.value = openRecord.value.workspaceDir
    state.sessionsHydrated.value = true
    opening.restoreOpenSession()
    // Turns that went on while the window reloaded find their sessions.
    await runtimes.connect()
    for (const id of Object.keys(sessions.value)) markNotRun(id)
    opening.followPreset()
    await opening.reconcileWorkspaceKind()
  }

  /* The open session, as the view shows it */

  const runtime = computed(() => runtimes.open(openSessionId.value))
  const messages = computed(() => runtime.value.thread.messages)
  const sessionTurns = computed(() => {
    const turns: Record<string, AgentSessionTurn> = {}
    for (const [id, { processing, turnState, queuePosition, pauseReason }] of runtimes.runtimes) {
      if (!processing.value) continue
      turns[id] = {
        state: turnState.value ?? 'running',
        queuePosition: queuePosition.value,
        ...(pauseReason.value && { pauseReason: pauseReason.value }),
      }
    }
    return turns
  })

  return {
    sessions,
    openSessionId,
    workspaceDir: state.workspaceDir,
    agentPresetName: state.agentPresetName,
    activeAgentPreset: state.activeAgentPreset,
    agentWorkspaceKind: state.agentWorkspaceKind,
    sessionScoped: state.sessionScoped,
    currentGame: state.currentGame,
    openSteps: state.openSteps,
    openTaskId: state.openTaskId,
    sessionsHydrated: state.sessionsHydrated,
    /** Once, when the chat settings have their data. Never fails. */
    init: () => (initialising ??= hydrate()),

    runtime,
    messages,
    processing: computed(() => runtime.value.processing.value || sending.isBusy(openSessionId.value)),
    turnState: computed(() => runtime.value.turnState.value),
    sessionTurns,
    unseenTurns,
    notRunMessages,
    canResendNotRun: computed(() => {
      const notRun = notRunMessages.value[openSessionId.value]
      return notRun !== undefined && !runtime.value.processing.value && messages.value.at(-1)?.id === notRun
    }),
    contextUsage: computed(() => latestTurnMetadata(messages.value, 'contextUsage')),
    lastStepUsage: computed(() => latestTurnMetadata(messages.value, 'lastStep')),
    sessionUsage: computed(() => latestTurnMetadata(messages.value, 'usage')),

    ...settings.members,
    ...opening.members,
    ...attachments.members,
    ...hostShell,
    ...heldAnswers.members,
    ...sending.members,
    quietSessionErrors: turnContexts.quietSessionErrors,
    resendNotRun: sending.resend,
    answerTool: runtimes.answerTool,
    sessionPrompts: prompts.sessionPrompts,
    deleteSession,
    stopSession,
    stop: () => stopSession(openSessionId.value),
    onTurnSettled(listener: TurnListener): () => void {
      turnListeners.add(listener)
      return () => void turnListeners.delete(listener)
    },

    setOpenSteps(steps: typeof state.openSteps.value): void {
      state.openSteps.value = steps.map(({ id, prompt }) => ({ id, prompt }))
      files.changeRecordSoon(openSessionId.value, { steps: [...state.openSteps.value] })
    },
    /** Of a preset that is gone: its instructions were those of the Agent preset. */
    takeOverSessions(presetName: string): void {
      for (const record of Object.values(sessions.value)) {
        if (record.presetName === presetName) files.changeRecord(record.id, { presetName: AGENT_PRESET })
      }
    },
    linkOpenSessionToAgent(taskId: string | undefined): void {
      state.openTaskId.value = taskId
      files.changeRecord(openSessionId.value, { taskId })
    },

    sessionInView: prompts.sessionInView,
    setViewShown: (shown: boolean) => void (prompts.viewShown.value = shown),
  }
})
