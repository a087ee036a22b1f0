/**
 * Media runs by their id, folded from the main process's events: so the card of a tool call finds what that call has set off,
 * whatever else is being made. A state is never changed in place.
 */
import { mediaItemUrl } from '../../../common/lib/media/mediaItems.ts'
import type { ArtifactProgress, ArtifactRunSnapshot, KernelPayloadOf } from '../../../common/types/kernel.ts'
import type { ArtifactPhase, ArtifactRunOwner } from '../../../common/types/lifecycle.ts'
import type { MediaItem } from '../../../common/types/media.ts'
import { t, type MessageKey } from '../texts.ts'

export interface ArtifactRunView {
  runId: string
  /** The first that was named. */
  owner?: ArtifactRunOwner
  phase: ArtifactPhase
  /** Only while it runs. */
  progress?: ArtifactProgress
  error?: string
  items: readonly MediaItem[]
  /** Keeps the media of a call in the order in which they were asked for. */
  order: number
}

interface ArtifactRunsState {
  runs: ReadonlyMap<string, ArtifactRunView>
  nextOrder: number
}

export type ArtifactRunEvent = KernelPayloadOf<'artifact-phase' | 'artifact-item' | 'artifact-done'>

export interface ToolMediaView {
  items: readonly MediaItem[]
  processing: boolean
  /** What the run in flight is doing. */
  phase?: ArtifactPhase
  progress?: ArtifactProgress
}

/** Settled runs are kept for the cards that still show them. */
const SETTLED_RUN_LIMIT = 50

const PHASE_KEYS: Partial<Record<ArtifactPhase, MessageKey>> = {
  queued: 'COM_GENERATION_QUEUED',
  'preparing-backend': 'COM_STARTING_BACKEND',
  'installing-components': 'COM_INSTALL_WORKFLOW_COMPONENTS',
  'waiting-for-comfyui': 'COM_WAITING_FOR_COMFYUI',
  'loading-components': 'COM_LOADING_WORKFLOW_COMPONENTS',
  'loading-model': 'COM_LOADING_MODEL',
  running: 'COM_GENERATING',
}

export function emptyArtifactRuns(): ArtifactRunsState {
  return { runs: new Map(), nextOrder: 0 }
}

export function isTerminalPhase(phase: ArtifactPhase): boolean {
  return phase === 'completed' || phase === 'failed' || phase === 'cancelled'
}

export function applyArtifactEvent(state: ArtifactRunsState, event: ArtifactRunEvent): ArtifactRunsState {
  switch (event.type) {
    case 'artifact-item':
      return change(state, event, ({ items }) => ({ items: withItem(items, event.item) }))
    case 'artifact-phase':
      return prune(
        change(state, event, ({ progress, error }) => ({
          phase: event.phase,
          progress: event.phase === 'running' ? (event.progress ?? progress) : undefined,
          error: event.error ?? error,
        })),
      )
    case 'artifact-done':
      return prune(
        change(state, event, ({ error }) => ({
          phase: event.state,
          progress: undefined,
          error: event.error ?? error,
        })),
      )
  }
}

export function applyArtifactSnapshot(state: ArtifactRunsState, run: ArtifactRunSnapshot | null): ArtifactRunsState {
  if (!run) return state
  return change(state, run, ({ items }) => ({
    phase: run.phase,
    progress: run.progress,
    error: run.error,
    items: run.items.reduce(withItem, items),
  }))
}

/** Also those that a media specialist has set off on behalf of the call. */
export function runsOwnedBy({ runs }: ArtifactRunsState, toolCallId: string): ArtifactRunView[] {
  return [...runs.values()]
    .filter(({ owner }) => owner?.kind === 'tool' && [owner.toolCallId, owner.parentToolCallId].includes(toolCallId))
    .sort((one, other) => one.order - other.order)
}

export function toolMediaView(runs: readonly ArtifactRunView[]): ToolMediaView {
  const open = runs.filter(({ phase }) => !isTerminalPhase(phase))
  const inFlight = open.find(({ phase }) => phase !== 'queued') ?? open[0]
  return {
    items: runs
      .flatMap(({ items }) => items)
      .filter((item) => item.state !== 'failed' && item.state !== 'stopped' && Boolean(mediaItemUrl(item))),
    processing: open.length > 0,
    phase: inFlight?.phase,
    progress: inFlight?.progress,
  }
}

/** Nothing for a run that has ended. */
export function artifactPhaseLabel(phase?: ArtifactPhase, progress?: ArtifactProgress): string | undefined {
  const key = phase && PHASE_KEYS[phase]
  if (!key) return undefined
  return phase === 'running' && progress ? `${t(key)} ${progress.current}/${progress.max}` : t(key)
}

function change(
  { runs, nextOrder }: ArtifactRunsState,
  { runId, owner }: { runId: string; owner?: ArtifactRunOwner },
  changed: (run: ArtifactRunView) => Partial<ArtifactRunView>,
): ArtifactRunsState {
  const known = runs.get(runId)
  const run: ArtifactRunView = known ?? { runId, phase: 'queued', items: [], order: nextOrder }
  return {
    runs: new Map(runs).set(runId, { ...run, owner: run.owner ?? owner, ...changed(run) }),
    nextOrder: known ? nextOrder : nextOrder + 1,
  }
}

function withItem(items: readonly MediaItem[], item: MediaItem): readonly MediaItem[] {
  const at = items.findIndex(({ id }) => id === item.id)
  return at < 0 ? [...items, item] : items.with(at, item)
}

function prune(state: ArtifactRunsState): ArtifactRunsState {
  const settled = [...state.runs.values()].filter(({ phase }) => isTerminalPhase(phase))
  if (settled.length <= SETTLED_RUN_LIMIT) return state
  const runs = new Map(state.runs)
  const oldest = settled.sort((one, other) => one.order - other.order).slice(0, -SETTLED_RUN_LIMIT)
  for (const { runId } of oldest) runs.delete(runId)
  return { ...state, runs }
}
