/**
 * The way of every media run from its submission to the queue of runs that are ready to go. Missing models are asked
 * for at once, before the run takes anything: while the user decides, neither the GPU nor the Turn Queue's place waits.
 * A run is either a member of the Turn Queue (the panels, the Home Agent) or nested in the turn whose tool asked for it.
 */
import { abortable } from '../../../common/lib/abortable.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { CodedText } from '../../../common/lib/codedTextOf.ts'
import { GENERATION_CANCELLED } from '../../../common/lib/media/generationCancelled.ts'
import type { ArtifactRunMode, ArtifactRunOptions, ArtifactRunResult } from '../../../common/types/media.ts'
import type { ArtifactQueue } from './artifactQueue.ts'
import type { MediaRun, MediaRunReports, OpenRun } from './mediaRun.ts'
import type { TextRequests } from './textRequests.ts'
import type { TurnMember, TurnQueue } from './turnQueue.ts'

export type RunModelsOutcome =
  | { state: 'ready' }
  | { state: 'declined' }
  | { state: 'failed'; error: string; coded?: CodedText }

export interface RunModelsOptions {
  /** Called just before the user is asked. Throws when the run was cancelled, so that nobody is asked any more. */
  beforeAsking(): void
  /** The conversation whose turn pauses meanwhile; null: none. */
  conversationKey: string | null
  /** Fires when the run is cancelled and nobody needs the answer any more. */
  signal: AbortSignal
}

/** A media run as the close question names it. */
export interface OpenArtifactRun {
  mode: ArtifactRunMode
  executing: boolean
}

interface ArtifactRunsDeps<Run extends MediaRun> {
  turns: TurnQueue
  textRequests: TextRequests
  queue: ArtifactQueue<Run>
  reports: MediaRunReports<Run>
  prepareRunModels(run: Run, options: RunModelsOptions): Promise<RunModelsOutcome>
}

export function createArtifactRuns<Run extends MediaRun>({
  turns,
  textRequests,
  queue,
  reports,
  prepareRunModels,
}: ArtifactRunsDeps<Run>) {
  /** By run id, in the order of submission. */
  const runs = new Map<string, OpenRun<Run>>()
  /** The last model check of each conversation: the next one waits for it. */
  const lastChecks = new Map<string, Promise<unknown>>()

  /** Settles with the run's outcome and never rejects. */
  async function submitArtifactRun(
    run: Run,
    { queue: way = 'turn' }: ArtifactRunOptions = {},
  ): Promise<ArtifactRunResult> {
    const { runId } = run
    if (runs.has(runId)) return { state: 'failed', items: [], error: `Media run ${runId} is already open` }
    const open = { run, abort: new AbortController() }
    runs.set(runId, open)
    const models = way === 'turn' ? await prepareAsMember(open) : await prepareInTurn(open)
    const result =
      models.state === 'ready' && !open.abort.signal.aborted
        ? await queue.admit(Object.assign(open, { run: { ...run, modelsConsented: true } }))
        : endUnstarted(run, models)
    runs.delete(runId)
    return result
  }

  function endUnstarted(run: Run, models: RunModelsOutcome): ArtifactRunResult {
    turns.leave(run.runId)
    const result =
      models.state === 'failed'
        ? reports.unstarted(run, 'failed', models.error, models.coded)
        : reports.unstarted(run, 'cancelled')
    reports.queue(run, { action: 'finished', queueDepth: queue.parkedCount() })
    queue.advance()
    return result
  }

  /** Takes the run through the Turn Queue. While its user is asked for models, the run passes its place on. */
  async function prepareAsMember({ run, abort }: OpenRun<Run>): Promise<RunModelsOutcome> {
    const { runId } = run
    const { signal } = abort
    const member: TurnMember = { runId, kind: 'artifact', work: 'generation' }
    let models: RunModelsOutcome = run.modelsConsented ? { state: 'ready' } : { state: 'declined' }
    let asking = false
    let yielded = false

    async function takePlace(first: boolean) {
      const place = turns.take(member, { signal, first })
      if (turns.waits(runId)) {
        reports.phase(run, 'queued')
        reports.queue(run, {
          action: 'enqueued',
          queueDepth: first ? turns.waiting() - 1 : 0,
          ...turns.standingOf(member),
        })
        if (first) turns.announceFrom(1)
      }
      await place
    }

    function yieldPlace() {
      if (!turns.holds(runId)) return
      yielded = true
      reports.queue(run, { action: 'yielded', queueDepth: turns.waiting(), ...turns.standingOf(member) })
      turns.leave(runId)
      // The GPU was kept for this run; the next holder may be a chat.
      queue.advance()
    }

    async function askForModels() {
      models = await checkModels(run, {
        signal,
        conversationKey: null,
        beforeAsking: () => {
          signal.throwIfAborted()
          asking = true
          yieldPlace()
        },
      })
      asking = false
      if (models.state !== 'ready') abort.abort()
    }

    try {
      const place = takePlace(false)
      const asked = run.modelsConsented ? undefined : askForModels()
      await place
      if (asking) yieldPlace()
      if (asked) await abortable(asked, signal, GENERATION_CANCELLED)
      if (yielded) {
        await takePlace(true)
        reports.queue(run, { action: 'reclaimed', queueDepth: turns.waiting(), ...turns.standingOf(member) })
      }
    } catch (error) {
      if (!signal.aborted) throw error
    }
    return models
  }

  /** Asks for the models of a run that belongs to a turn. The turn pauses, and holds its place again before the run. */
  async function prepareInTurn({ run, abort: { signal } }: OpenRun<Run>): Promise<RunModelsOutcome> {
    if (run.modelsConsented) return { state: 'ready' }
    const models = await checkModelsInTurn(run, signal)
    if (models.state === 'ready' && run.conversationKey !== undefined) {
      // It fails when the run is cancelled, or when the turn has ended and holds up nothing any more.
      await textRequests.retakePlaceForMedia(run.conversationKey, signal).catch(() => {})
    }
    return models
  }

  /**
   * Runs that one turn starts together mostly need the same models. They are checked one after another, so only the
   * first has to ask. A question that a cancelled run leaves open holds up nobody.
   */
  function checkModelsInTurn(run: Run, signal: AbortSignal): Promise<RunModelsOutcome> {
    const key = run.conversationKey ?? run.runId
    const before = lastChecks.get(key)

    async function check(): Promise<RunModelsOutcome> {
      await before
      if (signal.aborted) return { state: 'declined' }
      return checkModels(run, {
        signal,
        conversationKey: run.conversationKey ?? null,
        beforeAsking: () => {
          signal.throwIfAborted()
          reports.phase(run, 'preparing-backend')
        },
      })
    }

    const models = abortable(check(), signal, GENERATION_CANCELLED).catch((): RunModelsOutcome => ({
      state: 'declined',
    }))
    const last = Promise.all([before, models]).then(() => {
      if (lastChecks.get(key) === last) lastChecks.delete(key)
    })
    lastChecks.set(key, last)
    return models
  }

  async function checkModels(run: Run, options: RunModelsOptions): Promise<RunModelsOutcome> {
    try {
      return await prepareRunModels(run, options)
    } catch (error) {
      return { state: 'failed', error: extractMessage(error) }
    }
  }

  return {
    submitArtifactRun,

    cancelArtifactRun(runId: string) {
      const open = runs.get(runId)
      if (open) queue.cancel(open)
    },

    /** The reason is told of the runs that were ready to go. */
    cancelAllArtifactRuns(reason?: string) {
      for (const open of runs.values()) queue.cancel(open, reason)
    },

    openArtifactRuns: (): OpenArtifactRun[] =>
      runs
        .values()
        .map((open) => ({ mode: open.run.mode, executing: queue.isAdmitted(open) }))
        .toArray(),
    artifactWorkOpen: () => runs.size > 0,
  }
}
