/**
 * Agents that work in a folder of the user's. A turn queues like a chat turn, runs on the agent runtime with the tools of
 * its capabilities, and streams into the window; its conversation is found again after a restart.
 */
import { rm } from 'node:fs/promises'
import { extractMessage } from '../../common/lib/appErrors.ts'
import type { CodedText } from '../../common/lib/codedTexts.ts'
import type { AgentCapabilityInfo, AgentCapabilityListingOptions } from '../../common/types/agent.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import { createVerboseSwitch, LOG_SOURCE } from './agentLog.ts'
import type { AgentState, AgentTurn } from './agentState.ts'
import { createCapabilityRegistry, type CapabilityRegistryDeps } from './capabilities/registry.ts'
import type { Preview } from './games/preview.ts'
import { agentFolder } from './runtime/loadRuntime.ts'
import { createSessionPointers } from './sessions/pointers.ts'
import { createSessions, type SessionsDeps } from './sessions/sessions.ts'
import { createTurns, type TurnsDeps } from './turns/turns.ts'

export interface AgentModeDeps
  extends Omit<SessionsDeps, 'resolveCapabilities'>, Omit<TurnsDeps, 'verboseLogging'>, CapabilityRegistryDeps {
  isPackaged: boolean
  preview: Pick<Preview, 'closeServer' | 'closeBrowser'>
  /** The session's file is gone; what else knows of it shall follow. */
  forgetDeletedSessions(agentDir: string): Promise<void>
}

/** How long a stopped turn may take to end before nobody waits for it any more. */
const TURN_ENDS_MS = 3000

export function createAgentMode(deps: AgentModeDeps) {
  const { dataFolder, log } = deps
  const state: AgentState = { turns: new Map() }
  const pointers = createSessionPointers(dataFolder, log)
  const capabilities = createCapabilityRegistry(deps)
  const verbose = createVerboseSwitch(deps.isPackaged)
  const sessions = createSessions({ ...deps, ...capabilities }, state, pointers)
  const turns = createTurns({ ...deps, ...verbose }, state, sessions)

  /** Stops the session's turn, and waits until it no longer writes into what is about to be removed. */
  async function retire(sessionId: string) {
    const turn = state.turns.get(sessionId)
    if (!turn) return
    turn.retired = true
    await stop(turn)
  }

  async function stop({ abort, ended }: AgentTurn) {
    abort.abort()
    const { promise, resolve } = Promise.withResolvers<void>()
    const timer = setTimeout(resolve, TURN_ENDS_MS)
    await Promise.race([ended.promise, promise])
    clearTimeout(timer)
  }

  /** The next turn begins a new conversation. */
  async function resetAgentSession() {
    const sessionId = state.active?.sessionId ?? state.lastSessionId
    if (sessionId !== undefined) await retire(sessionId)
    await sessions.endActiveSession()
    if (sessionId !== undefined) pointers.clear(sessionId)
    await deps.preview.closeServer()
  }

  /** Deletes what the main process keeps of a session. The record that the window shows is deleted elsewhere. */
  async function deleteAgentSession(sessionId: string): Promise<IpcMutationResult> {
    try {
      await retire(sessionId)
      if (state.active?.sessionId === sessionId) {
        await sessions.endActiveSession()
        await deps.preview.closeServer()
      }
      const stored = pointers.read()
      const file = Object.hasOwn(stored, sessionId) ? stored[sessionId].sessionFilePath : ''
      if (file) await rm(file, { force: true })
      await deps.forgetDeletedSessions(agentFolder(dataFolder()))
      pointers.clear(sessionId)
      await deps.preview.closeBrowser(sessionId)
      log.info(`deleted agent session ${sessionId}`, LOG_SOURCE)
      return { success: true }
    } catch (error) {
      const reason = extractMessage(error)
      log.warn(`failed to delete agent session ${sessionId}: ${reason}`, LOG_SOURCE)
      return { success: false, error: reason }
    }
  }

  /** Conversations go on after the next start. */
  async function shutdownAgentMode(isApplicationEnding = false) {
    for (const turn of state.turns.values()) turn.isCutOff = isApplicationEnding
    await Promise.all([...state.turns.values()].map(stop))
    await sessions.endActiveSession()
    await deps.preview.closeServer()
    await deps.preview.closeBrowser()
  }

  async function listAgentCapabilities(options: AgentCapabilityListingOptions): Promise<AgentCapabilityInfo[]> {
    const { workspaceDir = '', toolSpecs = [], mcpServerIds, embeddingModel } = options
    const host = {
      sessionId: 'capability-listing',
      workspaceDir,
      toolSpecs,
      agentDir: agentFolder(dataFolder()),
      skillsRoot: '',
      keepModelsLoaded: false,
      ...(embeddingModel && { embeddingModel }),
    }
    return capabilities.listCapabilities(host, mcpServerIds)
  }

  return {
    ...turns,
    setVerboseLogging: verbose.setVerboseLogging,
    resetAgentSession,
    deleteAgentSession,
    shutdownAgentMode,
    listAgentCapabilities,
    openAgentTurnSessionIds: () => [...state.turns.keys()],
    /** The folder in which the session's open turn works, or its next turn would go on. */
    liveWorkspaceOf(sessionId: string): string | undefined {
      const live = state.turns.get(sessionId)?.live ?? state.active
      return live?.sessionId === sessionId ? live.workspaceDir : undefined
    },
    /** What an agent's slash command answers its user, who hears no more of one that was stopped. */
    tellInTurn(sessionId: string, text: string, coded?: CodedText) {
      const turn = state.turns.get(sessionId)
      if (!turn?.abort.signal.aborted) turn?.notice?.(text, coded)
    },
    /** Shows the user a picture under the tool's card. The model doesn't get it. */
    showToolImage(sessionId: string, toolCallId: string, dataUri: string, label: string) {
      const turn = state.turns.get(sessionId)
      if (turn) deps.events.emitAgentToolImage(sessionId, turn.turnId, toolCallId, dataUri, label)
    },
  }
}
