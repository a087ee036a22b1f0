/**
 * Executes media runs, one at a time: the orchestrator starts the next when the last has settled. A run settles the moment
 * it is cancelled or fails. What it leaves behind, an installation that goes on or prompts that ComfyUI must drop, is
 * waited for by the next run.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { ArtifactRunPayload, ArtifactRunResult } from '../../../common/types/media.ts'
import { createActiveRun, type ActiveRun, type RunReports } from './activeRun.ts'
import { driveRun, type DriveDeps } from './drivePass.ts'
import type { Prompts } from './prompts.ts'

interface RunnerDeps extends DriveDeps {
  reports: RunReports
}

const FAILED = 'The ComfyUI backend could not generate the image.'

export function createRunner({ reports, ...deps }: RunnerDeps) {
  let active: ActiveRun | undefined
  /** The end of everything that the last run had under way. */
  let idle: Promise<unknown> = Promise.resolve()
  /** The end of what all runs until now had with ComfyUI. */
  let gpuFree: Promise<unknown> = Promise.resolve()

  function startArtifactRun(payload: ArtifactRunPayload): Promise<ArtifactRunResult> {
    const run = createActiveRun({ ...payload }, reports, deps.clock)
    const before = idle
    active = run
    run.begin()
    let prompts: Prompts | undefined
    async function drive() {
      // Nodes that are half installed, and a queue that is being cleared, are no ground to work on.
      await before
      if (!run.hasEnded()) await driveRun(run, deps, (posting) => (prompts = posting))
    }
    const driven = drive().catch((error) =>
      run.fail(error instanceof Error && error.message ? error : extractMessage(error) || FAILED),
    )
    const freed = run.result.then(async () => {
      if (active === run) active = undefined
      if (!run.hasCompleted()) await prompts?.empty()
    })
    const cleared = freed.catch((error) =>
      deps.log.warn(`ComfyUI's queue could not be cleared: ${error}`, 'host-backend'),
    )
    // The run before may still be at it.
    gpuFree = Promise.all([gpuFree, cleared])
    idle = Promise.all([driven, gpuFree])
    return run.result
  }

  return {
    startArtifactRun,
    cancelActiveArtifactRun: () => active?.cancel(),
    /** Settles when ComfyUI works on nothing of a run that is over. */
    gpuFree: () => gpuFree,
  }
}
