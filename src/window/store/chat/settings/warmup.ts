/**
 * Reads documents ahead for the partner's retrieval mode: the language server keeps what it has read, so that a question
 * is answered at once. One document at a time, in the order in which they came. Part of the chat settings store.
 */
import { computed, shallowRef, type ShallowRef } from 'vue'
import { isCancellation } from '../../../../common/lib/appErrors.ts'
import {
  deriveGroupContent,
  type IndexedDocument,
  type TrevaneKmIngestConfig,
  type WarmupRequest,
} from '../../../../common/types/rag.ts'
import { stopwatch } from '../../../lib/clock.ts'
import { t } from '../../../lib/texts.ts'

interface KmWarmupStatus {
  phase: 'analyzing' | 'warming'
  /** Which of the documents is being read, from 1. */
  current?: number
  total?: number
  /** Milliseconds, from `since` on; known once a document has been measured. */
  estimateMs?: number
  /** Milliseconds since 1970. */
  since: number
}

export interface WarmupDeps {
  documents: Readonly<ShallowRef<IndexedDocument[]>>
  replaceDocument(document: IndexedDocument): void
  isInEffect(): boolean
  /** Its model and its tools: only the very same prompt finds what was read. */
  nextTurn(): Promise<Omit<WarmupRequest, 'groups'>>
  activeModel(): string | undefined
  /** Asks for missing models and starts the embedding server; may end as a cancellation. */
  prepareEmbedding(): Promise<TrevaneKmIngestConfig>
  onCompleted(): void
  onFailed(error: unknown): void
}

type Index = (config?: TrevaneKmIngestConfig) => Promise<IndexedDocument>

export function setUpWarmup(deps: WarmupDeps) {
  const kmWarmupStatus = shallowRef<KmWarmupStatus | null>(null)
  let queue: string[] = []
  /** What began before a cancel reports nothing. */
  let round = 0
  let analyzing = 0
  let analyzingSince = 0
  let isWarming = false
  let charactersPerMs: number | undefined

  function showAnalyzing(): void {
    kmWarmupStatus.value = analyzing > 0 ? { phase: 'analyzing', since: analyzingSince } : null
  }

  async function indexWithKmWarmup(index: Index): Promise<IndexedDocument> {
    if (!deps.isInEffect()) return index()
    const startedIn = round
    if (analyzing++ === 0) analyzingSince = Date.now()
    if (!isWarming) showAnalyzing()
    try {
      const document = await index(await prepare())
      if (startedIn === round) enqueue(document)
      return document
    } finally {
      if (startedIn === round) {
        analyzing--
        if (!isWarming) showAnalyzing()
      }
    }
  }

  /** Without it the document is indexed all the same, and read when a question comes. */
  async function prepare(): Promise<TrevaneKmIngestConfig | undefined> {
    try {
      return await deps.prepareEmbedding()
    } catch (error) {
      if (!isCancellation(error)) deps.onFailed(error)
      return undefined
    }
  }

  function enqueue({ hash, mergedGroups, mergedGroupsMeta }: IndexedDocument): void {
    const model = deps.activeModel()
    const isWarm = model !== undefined && mergedGroupsMeta?.warmedModels?.includes(model) === true
    if (!mergedGroups?.length || isWarm || queue.includes(hash)) return
    queue.push(hash)
    const shown = kmWarmupStatus.value
    if (!isWarming) void warmQueue()
    else if (shown?.total) kmWarmupStatus.value = { ...shown, total: shown.total + 1 }
  }

  async function warmQueue(): Promise<void> {
    const startedIn = round
    isWarming = true
    let done = 0
    try {
      while (queue.length > 0) {
        if (await warm(queue[0], done + 1)) done++
        if (startedIn !== round) return
        queue.shift()
      }
      if (done > 0) deps.onCompleted()
    } catch (error) {
      if (startedIn !== round) return
      queue = []
      deps.onFailed(error)
    } finally {
      if (startedIn === round) {
        isWarming = false
        showAnalyzing()
      }
    }
  }

  /** False: the document was removed meanwhile. */
  async function warm(hash: string, current: number): Promise<boolean> {
    const document = find(hash)
    const model = deps.activeModel()
    if (!document?.mergedGroups) return false
    const groups = document.mergedGroups.map((group) => ({
      groupId: group.groupId,
      content: deriveGroupContent(document.splitDB, group),
    }))
    const size = groups.reduce((sum, { content }) => sum + content.length, 0)
    const since = Date.now()
    kmWarmupStatus.value = {
      phase: 'warming',
      current,
      total: current - 1 + queue.length,
      estimateMs: charactersPerMs && (size + charactersBehind()) / charactersPerMs,
      since,
    }
    const startedIn = round
    const turn = await deps.nextTurn()
    if (startedIn !== round) return false
    await hostApi.warmupKVCacheForDocument({ groups, ...turn })
    if (startedIn !== round) return false
    charactersPerMs = size / Math.max(1, Date.now() - since)
    const warmed = find(hash)
    if (warmed?.mergedGroupsMeta && model !== undefined) {
      const { warmedModels = [], ...meta } = warmed.mergedGroupsMeta
      deps.replaceDocument({ ...warmed, mergedGroupsMeta: { ...meta, warmedModels: [...warmedModels, model] } })
    }
    return true
  }

  function find(hash: string): IndexedDocument | undefined {
    return deps.documents.value.find((document) => document.hash === hash)
  }

  function charactersBehind(): number {
    return queue.slice(1).reduce((sum, hash) => {
      const { splitDB = [], mergedGroups = [] } = find(hash) ?? {}
      return sum + mergedGroups.reduce((size, group) => size + deriveGroupContent(splitDB, group).length, 0)
    }, 0)
  }

  function cancelKmWarmup(): void {
    const wasWarming = isWarming
    round++
    queue = []
    analyzing = 0
    isWarming = false
    kmWarmupStatus.value = null
    if (wasWarming) {
      hostApi.cancelKmWarmup().catch((error: unknown) => console.warn('The warm-up could not be stopped:', error))
    }
  }

  return {
    kmWarmupStatus,
    kmWarmupBlocking: computed(() => kmWarmupStatus.value !== null),
    indexWithKmWarmup,
    cancelKmWarmup,
  }
}

/** The line above the prompt while documents are read ahead. */
export function kmWarmupLabel(
  { phase, current = 1, total = 1, estimateMs, since }: KmWarmupStatus,
  now: number,
): string {
  const step = phase === 'analyzing' ? t('KM_WARMUP_ANALYZING') : t('KM_WARMUP_WARMING', { current, total })
  const elapsed = now - since
  // An estimate can run out: a turn of somebody else's goes first.
  const time =
    estimateMs === undefined || elapsed > estimateMs
      ? t('KM_WARMUP_ELAPSED', { time: clock(elapsed) })
      : t('KM_WARMUP_REMAINING', { time: clock(estimateMs - elapsed) })
  return `${step} · ${time}`
}

const clock = (ms: number) => stopwatch(Math.max(0, Math.floor(ms / 1000)))
