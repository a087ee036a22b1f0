/** Events of media runs, and the state of the one that is executing. Events of other runs leave that state alone. */
import type { CodedText } from '../../../common/lib/codedTexts.ts'
import type {
  ArtifactOutcome,
  ArtifactProgress,
  ArtifactRunSnapshot,
  ArtifactRunTag,
  KernelEventScope,
} from '../../../common/types/kernel.ts'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import type { MediaItem } from '../../../common/types/media.ts'
import type { EventStream } from './stream.ts'

export function createArtifactRunEvents({ emitKernelEvent }: EventStream) {
  // Holds one run at a time: beginning another replaces it, whether or not the earlier one was
  // done.
  let activeRun: ArtifactRunSnapshot | null = null

  function beginArtifactRunSnapshot(run: Omit<ArtifactRunSnapshot, 'items'>) {
    activeRun = { ...run, items: [] }
  }

  function emitArtifactPhase(
    tag: ArtifactRunTag,
    phase: ArtifactPhase,
    progress?: ArtifactProgress,
    error?: string,
    coded?: CodedText,
  ) {
    // A detail that was not given adds no key to the event or the remembered run. The error is
    // compared with undefined, so an empty string still counts as given.
    const details = { ...(progress && { progress }), ...(error !== undefined && { error }), ...(coded && { coded }) }
    if (activeRun?.runId === tag.runId) {
      // Progress belongs to the phase report that brought it. After 'running' at 3 of 20, a
      // 'loading-model' without progress must not leave 3 of 20 standing. An earlier error or
      // coded text stays until a later report replaces it.
      delete activeRun.progress
      Object.assign(activeRun, { phase }, details)
    }
    emitKernelEvent({ type: 'artifact-phase', ...runTag(tag), phase, ...details }, runScope(tag))
  }

  function emitArtifactItem(tag: ArtifactRunTag, item: MediaItem) {
    if (activeRun?.runId === tag.runId) {
      // A known id is replaced where it stands, so items keep the order in which they first
      // appeared and a repeated report adds no duplicate.
      const index = activeRun.items.findIndex((known) => known.id === item.id)
      if (index < 0) activeRun.items.push(item)
      else activeRun.items[index] = item
    }
    emitKernelEvent({ type: 'artifact-item', ...runTag(tag), item }, runScope(tag))
  }

  function emitArtifactDone(tag: ArtifactRunTag, state: ArtifactOutcome, error?: string) {
    emitKernelEvent(
      { type: 'artifact-done', ...runTag(tag), state, ...(error !== undefined && { error }) },
      runScope(tag),
    )
    if (activeRun?.runId === tag.runId) activeRun = null
  }

  function getActiveArtifactRun(): ArtifactRunSnapshot | null {
    // The list is copied, so items that arrive later don't grow a snapshot already handed out; the
    // items themselves are shared.
    return activeRun && { ...activeRun, items: [...activeRun.items] }
  }

  return {
    beginArtifactRunSnapshot,
    emitArtifactPhase,
    emitArtifactItem,
    emitArtifactDone,
    getActiveArtifactRun,
  }
}

/** Callers hand in their whole request; only the tag's own fields may ride on the event. */
function runTag({ runId, origin, owner }: ArtifactRunTag): ArtifactRunTag {
  return { runId, ...(origin && { origin }), ...(owner && { owner }) }
}

function runScope({ runId }: ArtifactRunTag): KernelEventScope {
  return { kind: 'run', runId }
}
