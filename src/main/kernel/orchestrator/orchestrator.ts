/**
 * The one policy for everything that competes for the GPU or for the user's local model. Turns and media runs queue for
 * one place; inside the turn that holds it, the GPU goes back and forth between the chat models and the media runs.
 * Every wait here ends as soon as its turn or run is cancelled.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { ArtifactRunTag, KernelQueueEvent } from '../../../common/types/kernel.ts'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import type { ArtifactRunPayload, ArtifactRunResult } from '../../../common/types/media.ts'
import { createArtifactQueue } from './artifactQueue.ts'
import { createArtifactRuns, type RunModelsOptions, type RunModelsOutcome } from './artifactRuns.ts'
import { createGpuWindow, type GpuBackends } from './gpuWindow.ts'
import { createMediaRequestLane } from './mediaRequestLane.ts'
import { createMediaRunReports, type MediaRun } from './mediaRun.ts'
import { createTextRequests } from './textRequests.ts'
import { createTurnQueue } from './turnQueue.ts'

interface OrchestratorDeps<Run extends MediaRun> {
  gpu: GpuBackends
  runner: {
    /** Never rejects, and is never asked while another run is active. */
    startArtifactRun(run: Run): Promise<ArtifactRunResult>
    cancelActiveArtifactRun(): void
    artifactRunTag(run: Run): ArtifactRunTag
    prepareRunModels(run: Run, options: RunModelsOptions): Promise<RunModelsOutcome>
  }
  events: {
    emitQueueEvent(event: KernelQueueEvent): void
    emitArtifactPhase(tag: ArtifactRunTag, phase: ArtifactPhase, progress?: undefined, error?: string): void
  }
  warn(message: string): void
  sleep?(ms: number): Promise<void>
}

export type Orchestrator = ReturnType<typeof createOrchestrator<ArtifactRunPayload>>

export function createOrchestrator<Run extends MediaRun>({
  gpu,
  runner,
  events,
  warn,
  sleep = delay,
}: OrchestratorDeps<Run>) {
  const { emitQueueEvent } = events
  const turns = createTurnQueue(emitQueueEvent)
  const gpuWindow = createGpuWindow({
    gpu,
    warn,
    sleep,
    // A turn that waits for the media queue or lane itself calls no model. Waiting for it would be for ever.
    chatInUse: (mediaConversation) =>
      textRequests.localTextOpen(
        (conversationKey) =>
          conversationKey === mediaConversation ||
          queue.isParkedFor(conversationKey) ||
          lane.isWaitingFor(conversationKey),
      ),
    mediaWork: () => queue.isBusy() || turns.holder()?.kind === 'artifact',
  })
  const { awaitChatWindow } = gpuWindow
  const textRequests = createTextRequests({ turns, gpuWindow, emitQueueEvent, onYielded: () => lane.advance() })
  const lane = createMediaRequestLane({ ...textRequests, awaitChatWindow, emitQueueEvent })
  const reports = createMediaRunReports<Run>({ ...events, artifactRunTag: runner.artifactRunTag })
  const queue = createArtifactQueue<Run>({ ...runner, turns, gpuWindow, reports })
  const runs = createArtifactRuns<Run>({
    turns,
    textRequests,
    queue,
    reports,
    prepareRunModels: runner.prepareRunModels,
  })

  return {
    during: textRequests.during,
    submitTextRequest: textRequests.submitTextRequest,
    finishTextRequest: textRequests.finishTextRequest,
    reclaimTurnPlace: textRequests.reclaimTurnPlace,
    reclaimPlaceOf: textRequests.reclaimPlaceOf,
    yieldPlaceOf: textRequests.yieldPlaceOf,
    withoutModel: textRequests.withoutModel,
    openTextRequests: textRequests.openTextRequests,
    textRequestsOpen: textRequests.textRequestsOpen,
    beginUserWait: textRequests.beginUserWait,
    hasPausableRun: textRequests.hasPausableRun,

    /** The member that holds the place. */
    turnQueueHolder: () => turns.holder()?.runId ?? null,
    /** Its conversation; nothing for a media run. */
    turnHolderConversationKey: () => turns.holder()?.conversationKey,

    awaitChatWindow,
    isGpuWithChat: gpuWindow.isWithChat,
    ...runs,
    artifactRunsQueued: queue.parkedCount,
    runMediaRequest: lane.runMediaRequest,
    mediaRequestsQueued: lane.mediaRequestsQueued,
  }
}
