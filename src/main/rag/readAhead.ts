/**
 * Has a document read ahead by the language server, for the partner's retrieval mode. Whoever wants the place goes first, and
 * what the server has read of a group by then it still knows.
 */
import { extractMessage } from '../../common/lib/appErrors.ts'
import { trevaneKmContextPrefix, type WarmupRequest } from '../../common/types/rag.ts'
import type { Chat } from '../chat/chat.ts'
import { createSpareTime, type SpareTimeDeps } from '../kernel/orchestrator/spareTime.ts'

interface ReadAheadDeps extends Pick<Chat, 'ensureChatBackendReady' | 'prefill'>, SpareTimeDeps {}

export type ReadAhead = ReturnType<typeof createReadAhead>

const CONVERSATION = 'trevane-km-warmup'
const CANCELLED = 'Warmup cancelled'
const LONGEST_GROUP_MS = 300_000

export function createReadAhead({ ensureChatBackendReady, prefill, ...deps }: ReadAheadDeps) {
  const inSpareTime = createSpareTime(deps)
  /** The one started last: that is what a cancel means. */
  let current: AbortController | undefined

  async function warmupKmDocument({ groups, model, tools }: WarmupRequest): Promise<{ success: true }> {
    const { readiness } = model
    const cancel = new AbortController()
    const limit = Number(process.env.ZMBX_TREVANE_WARMUP_TIMEOUT_MS) || LONGEST_GROUP_MS
    current = cancel
    const left = [...groups]
    try {
      while (left.length > 0) {
        const request = { conversationKey: CONVERSATION, needsGpu: readiness !== undefined }
        await inSpareTime(request, cancel.signal, async (wanted) => {
          if (readiness) {
            await ensureChatBackendReady(readiness, { skipGpuAdmission: true, abortSignal: cancel.signal })
          }
          while (left.length > 0 && !wanted.aborted) {
            const { groupId, content } = left[0]!
            const end = AbortSignal.any([cancel.signal, wanted, AbortSignal.timeout(limit)])
            try {
              // The same beginning as a question's, letter by letter: only then has the server read it.
              await prefill({ model, tools, systemPrompt: trevaneKmContextPrefix(content) }, end)
              left.shift()
            } catch (error) {
              if (!wanted.aborted)
                throw new Error(`warming group ${groupId} failed: ${extractMessage(error)}`, { cause: error })
            }
          }
        })
      }
      return { success: true }
    } catch (error) {
      throw cancel.signal.aborted ? new Error(CANCELLED) : error
    } finally {
      if (current === cancel) current = undefined
    }
  }

  return {
    warmupKmDocument,
    /** Also one that still waits. */
    async cancelKmDocumentWarmup(): Promise<{ success: true }> {
      current?.abort()
      return { success: true }
    },
  }
}
