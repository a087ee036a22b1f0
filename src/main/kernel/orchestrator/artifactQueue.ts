/**
 * Media runs that are ready to go, one at a time. A run counts as busy from its admission on, which is before it has
 * the GPU. The GPU returns to the chat models when the last run has left, so a burst of runs costs one swap.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { ArtifactRunResult } from '../../../common/types/media.ts'
import type { GpuWindow } from './gpuWindow.ts'
import type { MediaRun, MediaRunReports, OpenRun } from './mediaRun.ts'
import type { TurnQueue } from './turnQueue.ts'

interface ArtifactQueueDeps<Run extends MediaRun> {
  turns: TurnQueue
  gpuWindow: GpuWindow
  reports: MediaRunReports<Run>
  /** Never rejects, and is never asked while another run is active. */
  startArtifactRun(run: Run): Promise<ArtifactRunResult>
  cancelActiveArtifactRun(): void
}

export type ArtifactQueue<Run extends MediaRun> = ReturnType<typeof createArtifactQueue<Run>>

export function createArtifactQueue<Run extends MediaRun>({
  turns,
  gpuWindow,
  reports,
  startArtifactRun,
  cancelActiveArtifactRun,
}: ArtifactQueueDeps<Run>) {
  const parked: { open: OpenRun<Run>; settle(result: ArtifactRunResult | Promise<ArtifactRunResult>): void }[] = []
  let admitted: OpenRun<Run> | null = null
  /** The admitted run has reached the runner, which ends it from then on. */
  let started = false

  /** Runs it now, or after those that came before it. */
  function admit(open: OpenRun<Run>): Promise<ArtifactRunResult> {
    if (!admitted) return execute(open)
    const { promise, resolve } = Promise.withResolvers<ArtifactRunResult>()
    reports.phase(open.run, 'queued')
    reports.queue(open.run, { action: 'enqueued', queueDepth: parked.length })
    parked.push({ open, settle: resolve })
    return promise
  }

  async function execute(open: OpenRun<Run>): Promise<ArtifactRunResult> {
    admitted = open
    reports.queue(open.run, { action: 'started', queueDepth: parked.length })
    const result = await runOnGpu(open)
    admitted = null
    started = false
    reports.queue(open.run, { action: 'finished', queueDepth: parked.length })
    // First the place: a media run that gets it now keeps the GPU.
    turns.leave(open.run.runId)
    advance()
    return result
  }

  async function runOnGpu({ run, abort: { signal } }: OpenRun<Run>): Promise<ArtifactRunResult> {
    try {
      if (!run.keepModelsLoaded) await gpuWindow.acquireForMedia(run.conversationKey, signal)
      if (signal.aborted) return reports.unstarted(run, 'cancelled')
      started = true
      return await startArtifactRun(run)
    } catch (error) {
      return signal.aborted
        ? reports.unstarted(run, 'cancelled')
        : reports.unstarted(run, 'failed', extractMessage(error))
    }
  }

  /** Starts the next run, or gives the GPU back when there is none. */
  function advance() {
    if (admitted) return
    const next = parked.shift()
    if (next) next.settle(execute(next.open))
    else gpuWindow.releaseFromMedia()
  }

  /** Cancels a run wherever it stands; the reason is told of one that is parked. */
  function cancel(open: OpenRun<Run>, reason?: string) {
    open.abort.abort()
    if (open === admitted && started) cancelActiveArtifactRun()
    const index = parked.findIndex((waiting) => waiting.open === open)
    if (index < 0) return
    const [dropped] = parked.splice(index, 1)
    dropped?.settle(reports.unstarted(open.run, 'cancelled', reason))
    reports.queue(open.run, { action: 'finished', queueDepth: parked.length })
    turns.leave(open.run.runId)
  }

  return {
    admit,
    advance,
    cancel,
    isAdmitted: (open: OpenRun<Run>) => open === admitted,
    isBusy: () => admitted !== null,
    isParkedFor: (conversationKey: string) => parked.some(({ open }) => open.run.conversationKey === conversationKey),
    parkedCount: () => parked.length,
  }
}
