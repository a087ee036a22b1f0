/** A media run as the orchestrator sees it, and what it tells the window of runs that the runner doesn't have yet. */
import type { CodedText } from '../../../common/lib/codedTextOf.ts'
import { GENERATION_CANCELLED } from '../../../common/lib/media/generationCancelled.ts'
import type { ArtifactRunOrigin, ArtifactRunTag, KernelQueueEvent } from '../../../common/types/kernel.ts'
import type { ArtifactPhase, ArtifactRunOwner } from '../../../common/types/lifecycle.ts'
import type { ArtifactRunMode, ArtifactRunResult } from '../../../common/types/media.ts'

/** The fields that matter here; the rest of a run is the media runner's. */
export interface MediaRun {
  runId: string
  mode: ArtifactRunMode
  modelsConsented?: boolean
  /** The user's developer setting: no GPU swap around the run. */
  keepModelsLoaded?: boolean
  /** The conversation or agent session whose tool asked for the run. */
  conversationKey?: string
  origin?: ArtifactRunOrigin
  owner?: ArtifactRunOwner
  activityId?: string
}

/** A run from its submission until it settles. Its one abort reaches whatever it waits for. */
export interface OpenRun<Run extends MediaRun> {
  run: Run
  abort: AbortController
}

interface MediaRunEvents<Run extends MediaRun> {
  artifactRunTag(run: Run): ArtifactRunTag
  emitQueueEvent(event: KernelQueueEvent): void
  emitArtifactPhase(
    tag: ArtifactRunTag,
    phase: ArtifactPhase,
    progress?: undefined,
    error?: string,
    coded?: CodedText,
  ): void
}

export type MediaRunReports<Run extends MediaRun> = ReturnType<typeof createMediaRunReports<Run>>

export function createMediaRunReports<Run extends MediaRun>(events: MediaRunEvents<Run>) {
  function phase(run: Run, name: ArtifactPhase, error?: string, coded?: CodedText) {
    events.emitArtifactPhase(events.artifactRunTag(run), name, undefined, error, coded)
  }

  return {
    phase,

    queue(
      { runId, origin, conversationKey, activityId }: Run,
      step: Pick<KernelQueueEvent, 'action' | 'queueDepth' | 'position' | 'work' | 'holder'>,
    ) {
      events.emitQueueEvent({
        runKey: runId,
        kind: 'artifact',
        ...step,
        ...(origin && { origin }),
        ...(conversationKey !== undefined && { conversationKey }),
        ...(activityId !== undefined && { activityId }),
      })
    },

    /** Ends a run that never reached the runner, which would have told its last phase. */
    unstarted(
      run: Run,
      state: 'cancelled' | 'failed',
      error = GENERATION_CANCELLED,
      coded?: CodedText,
    ): ArtifactRunResult {
      phase(run, state, error, coded)
      return { state, items: [], error, ...(coded && { coded }) }
    },
  }
}
