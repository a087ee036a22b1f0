/**
 * The run that has the GPU: what of it the window sees, and how it ends. It ends once; whatever comes later changes
 * nothing, and everything that works for it listens to `ended`.
 */
import { randomUUID } from 'node:crypto'
import { codedTextOf, failure, type CodedText } from '../../../common/lib/codedTexts.ts'
import { summarizeComfyExecutionError, type ComfyExecutionErrorData } from '../../../common/lib/media/comfyMessages.ts'
import type { ArtifactOutcome, ArtifactProgress, ArtifactRunTag } from '../../../common/types/kernel.ts'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import type { ArtifactRunPayload, ArtifactRunResult, MediaItem } from '../../../common/types/media.ts'
import type { EventBus } from '../../kernel/events/eventBus.ts'
import type { Log } from '../../observability/log.ts'
import { later, realClock, type Clock } from '../clock.ts'
import { buildItems, isDoneWithMedia, variantName } from './items.ts'

export interface RunReports extends Pick<
  EventBus,
  'beginArtifactRunSnapshot' | 'emitArtifactItem' | 'emitArtifactPhase' | 'emitArtifactDone' | 'emitFailure'
> {
  saveMediaItems(items: MediaItem[]): Promise<void>
  log: Pick<Log, 'info' | 'warn' | 'error'>
}

export type ActiveRun = ReturnType<typeof createActiveRun>

/** Without any sign of progress for this long a run counts as stalled. */
const GENERATION_IDLE_TIMEOUT_MS = 300_000
const CANCELLED = 'Generation cancelled.'
const SOURCE = 'host-backend'

export function artifactRunTag({ runId, origin, items, owner }: ArtifactRunPayload): ArtifactRunTag {
  return { runId, origin: origin ?? (items ? 'renderer' : 'agent'), owner }
}

export function createActiveRun(payload: ArtifactRunPayload, reports: RunReports, clock: Clock = realClock) {
  const tag = artifactRunTag(payload)
  const items = payload.items ? [...payload.items] : buildItems(payload)
  const ending = new AbortController()
  const { promise: result, resolve } = Promise.withResolvers<ArtifactRunResult>()
  /** The item of each prompt. One that gives more than a single file gets further items. */
  const places = items.map(({ id }) => id)
  /** What ComfyUI works on. */
  let place = places[0]
  let stopWaiting: (() => void) | undefined
  let sparedFromStall: (() => Promise<boolean>) | undefined
  let completed = false

  const hasEnded = () => ending.signal.aborted
  const itemAt = (id: string | undefined) => items.find((item) => item.id === id)

  function emitItem(item: MediaItem) {
    const index = items.findIndex(({ id }) => id === item.id)
    items[index] = item
    reports.emitArtifactItem(tag, item)
  }

  function setPhase(phase: ArtifactPhase, progress?: ArtifactProgress) {
    if (hasEnded()) return
    reports.emitArtifactPhase(tag, phase, progress)
    const current = itemAt(place)
    if (phase === 'running' && current?.state === 'queued') emitItem({ ...current, state: 'generating' })
    if (stopWaiting) awaitProgress()
  }

  /** From now on each phase has to follow the last in time. What comes before ComfyUI's own part has limits of its own. */
  function awaitProgress() {
    stopWaiting?.()
    if (!hasEnded()) stopWaiting = later(clock, GENERATION_IDLE_TIMEOUT_MS, () => void stall())
  }

  async function stall() {
    if (await sparedFromStall?.().catch(() => false)) return awaitProgress()
    if (hasEnded()) return
    const stalled = failure('media/stalled')
    reports.log.warn(stalled.message, SOURCE)
    fail(stalled)
  }

  function finish(state: ArtifactOutcome, error?: string, coded?: CodedText) {
    completed = state === 'completed'
    stopWaiting?.()
    ending.abort()
    reports.emitArtifactPhase(tag, state, undefined, error, coded)
    reports.emitArtifactDone(tag, state, error)
    const reason = { ...(error !== undefined && { error }), ...(coded && { coded }) }
    resolve({ state, items: items.filter(isDoneWithMedia), ...reason })
  }

  /** At once: a batch may take an hour, in which the application can end and the user delete what is there already. */
  function keep(item: MediaItem) {
    if (tag.origin !== 'renderer') return
    reports
      .saveMediaItems([item])
      .catch((failure) => reports.log.warn(`Media record persist failed: ${failure.message}`, SOURCE))
  }

  function endUnfinished(state: 'stopped' | 'failed') {
    for (const item of items) if (item.state === 'queued' || item.state === 'generating') emitItem({ ...item, state })
  }

  function fail(cause: string | Error) {
    if (hasEnded()) return
    const message = typeof cause === 'string' ? cause : cause.message
    const coded = codedTextOf(cause)
    const { runId } = payload
    reports.emitFailure({
      code: 'generation/failed',
      category: 'generation',
      surface: 'silent',
      userMessage: message,
      coded,
      context: { runId },
    })
    endUnfinished('failed')
    finish('failed', message, coded)
  }

  function hasAllMedia(): boolean {
    return places.every((id) => itemAt(id)?.state === 'done')
  }

  function begin() {
    const { runId, mode, preset } = payload
    const { origin, owner } = tag
    const workflow = preset.name
    reports.beginArtifactRunSnapshot({
      runId,
      mode,
      workflow,
      variant: variantName(payload),
      origin,
      owner,
      phase: 'queued',
    })
    for (const item of items) reports.emitArtifactItem(tag, item)
    setPhase('queued')
  }

  return {
    /** What is to be made. The pass replaces parts of it by what Shared Use allows. */
    payload,
    /** Fires when the run has settled. */
    ended: ending.signal,
    result,
    hasEnded,
    hasCompleted: () => completed,
    items: (): readonly MediaItem[] => items,

    begin,
    setPhase,
    awaitProgress,
    fail,

    /** Asked before the run counts as stalled; true gives it as much time again. */
    beforeStall(isAlive: () => Promise<boolean>) {
      sparedFromStall = isAlive
    },

    cancel() {
      if (hasEnded()) return
      endUnfinished('stopped')
      finish('cancelled', CANCELLED)
    },

    /** ComfyUI's own words go to the log; the user reads one sentence. */
    failExecution(error: ComfyExecutionErrorData) {
      reports.log.error(`ComfyUI execution error: ${error.exception_type}: ${error.exception_message}`, SOURCE)
      fail(summarizeComfyExecutionError(error))
    },

    /** ComfyUI has turned to the prompt at this position. */
    turnTo(position: number) {
      place = places[position]
    },

    /** A part of the workflow isn't done, and the rest goes on. */
    tellRefusal(reason: string) {
      const refusal = failure('media/partly-refused', { reason })
      reports.log.warn(refusal.message, SOURCE)
      reports.emitFailure({
        code: 'generation/partly-refused',
        category: 'generation',
        severity: 'warning',
        userMessage: refusal.message,
        coded: codedTextOf(refusal),
        context: { runId: payload.runId },
      })
    },

    showPreview(mime: string, picture: Uint8Array) {
      const current = itemAt(place)
      if (hasEnded() || !current || current.state === 'done') return
      const { buffer, byteOffset, byteLength } = picture
      const text = Buffer.from(buffer, byteOffset, byteLength).toString('base64')
      items[items.indexOf(current)] = { ...current, state: 'generating' }
      // Many come each second: the run's own pictures don't travel with each of them.
      const light = withoutSources(current)
      reports.emitArtifactItem(tag, {
        ...light,
        state: 'generating',
        type: 'image',
        imageUrl: `data:${mime};base64,${text}`,
      })
    },

    /** What the prompt at this position has made. */
    addMedia(position: number, media: Pick<MediaItem, 'type'>) {
      const own = itemAt(places[position])
      if (hasEnded() || !own) return
      const done = { ...withoutPicture(own), ...media, state: 'done', createdAt: Date.now() } as MediaItem
      if (own.state === 'done') {
        done.id = randomUUID()
        items.splice(items.indexOf(own) + 1, 0, done)
      }
      keep(done)
      emitItem(done)
    },

    hasAllMedia,

    /** No output will come any more. */
    complete() {
      if (hasEnded()) return
      if (hasAllMedia()) finish('completed')
      else fail(failure('media/no-result'))
    },
  }
}

/** An item that was a picture until now, or showed a preview, may become a film. */
function withoutPicture(item: MediaItem): Partial<MediaItem> {
  const { imageUrl: _, ...kept } = { imageUrl: undefined, ...item }
  return kept
}

function withoutSources({ dynamicSettings, ...item }: MediaItem): MediaItem {
  const isPixels = (value: unknown) => typeof value === 'string' && value.startsWith('data:')
  return {
    ...item,
    ...(isPixels(item.sourceImageUrl) && { sourceImageUrl: undefined }),
    dynamicSettings: dynamicSettings?.map((input) => (isPixels(input.current) ? { ...input, current: '' } : input)),
  }
}
