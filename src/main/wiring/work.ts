/**
 * What the application is working on for the user: the queue for the GPU, the questions that hold a turn up, and the
 * question that a close asks while any of it is unfinished.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import type { ShellWindow } from '../../shell/types.ts'
import {
  emitArtifactPhase,
  emitQueueEvent,
  getKernelEventWindow,
  setKernelEventWindow,
} from '../kernel/events/eventBus.ts'
import { createCloseAsk } from '../kernel/lifecycle/closeAsk.ts'
import { createCloseCoordinator } from '../kernel/lifecycle/closeCoordinator.ts'
import { createInFlightWork } from '../kernel/lifecycle/inFlightWork.ts'
import { createOrchestrator } from '../kernel/orchestrator/orchestrator.ts'
import { createUserWaits } from '../kernel/orchestrator/userWaits.ts'
import { appLoggerInstance } from '../observability/appLogger.ts'
import { createPermissions } from '../permissions/permissions.ts'
import { createPermissionPrompts } from '../permissions/prompts.ts'
import { readAgentSessionTitle } from '../persist/agentSessionFiles.ts'
import { readAgentTasks } from '../persist/agentTaskFiles.ts'
import * as grants from '../persist/grantsStore.ts'
import { stopChatServicesForMedia } from './backends.ts'
import {
  cancelConversationTurn,
  chatInferenceStreamsActive,
  openChatTurns,
  rejectAllChatAsks,
  reloadLastChatBackend,
} from './chat.ts'

const WINDOW_REPLACED = 'The app window was replaced'
const warn = (message: string) => appLoggerInstance.warn(message, 'host-backend')

export const orchestrator = createOrchestrator({
  gpu: {
    stopChatForMedia: stopChatServicesForMedia,
    freeComfyMemory: async () => {},
    restartChatBackend: reloadLastChatBackend,
    chatRequestsOpen: chatInferenceStreamsActive,
  },
  // There is no media runner yet, and no row that submits a run.
  runner: {
    startArtifactRun: async () => ({ state: 'failed', items: [] }),
    cancelActiveArtifactRun: () => {},
    artifactRunTag: ({ runId, origin, owner }) => ({ runId, origin, owner }),
    prepareRunModels: async () => ({ state: 'ready' }),
  },
  events: { emitQueueEvent, emitArtifactPhase },
  warn,
})

export const userWaits = createUserWaits(orchestrator)

export const permissions = createPermissions({
  userWaits,
  prompts: createPermissionPrompts(getKernelEventWindow),
  grants,
  warn,
})

export const inFlightWork = createInFlightWork({
  openAgentTurnSessionIds: () => [],
  readAgentSessionTitle,
  openChatTurns,
  openTextRequests: orchestrator.openTextRequests,
  openArtifactRuns: orchestrator.openArtifactRuns,
  readAgentTasks,
})

export const closeAsk = createCloseAsk(inFlightWork.setRendererWork)

export function createClose(quit: () => void) {
  return createCloseCoordinator({ listInFlightWork: inFlightWork.list, closeAsk, quit })
}

/** For changes to the programs that run local models: a turn of its own, after those that wait already. */
export async function betweenTurns(change: () => Promise<void>, stopped?: AbortSignal) {
  const runId = `change-${randomUUID()}`
  try {
    await orchestrator.submitTextRequest(
      { runId, conversationKey: 'backend-change', needsGpu: false, joinsTurnQueue: true },
      stopped,
    )
    await change()
  } finally {
    orchestrator.finishTextRequest(runId)
  }
}

/** The new window hears what happens. A page that is gone can't answer any more, nor can a closed window show a run. */
export function followWindow(window: ShellWindow) {
  setKernelEventWindow(window)
  settleQuestions()
  cancelMediaRuns()
  closeAsk.attachWindow(window)
  window.on('pageDestroyed', settleQuestions)
  window.on('closed', cancelMediaRuns)
}

/** Cancels everything that outlives a page, and waits until its last results are handed to the stores. */
export async function endWork(reason: string, limitMs = 5000) {
  for (const { conversationKey } of openChatTurns()) cancelConversationTurn(conversationKey)
  orchestrator.cancelAllArtifactRuns(reason)
  const giveUpAt = performance.now() + limitMs
  while (openChatTurns().length + orchestrator.openArtifactRuns().length > 0) {
    if (performance.now() > giveUpAt) return warn(`${reason}, but some work did not end`)
    await delay(20)
  }
}

function settleQuestions() {
  permissions.rejectAllPermissionPrompts(WINDOW_REPLACED)
  rejectAllChatAsks(WINDOW_REPLACED)
  userWaits.clearRendererWaits()
}

function cancelMediaRuns() {
  orchestrator.cancelAllArtifactRuns(WINDOW_REPLACED)
}
