/**
 * Joins neighbouring chunks of a document to the large groups that the knowledge manager answers from, and has a language
 * server read such groups ahead, so that it knows the beginning of every later question.
 */
import { createHash } from 'node:crypto'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { openAiApiBase } from '../../../common/lib/chat/openAiApi.ts'
import {
  GROUP_SEPARATOR,
  trevaneKmContextPrefix,
  type IndexedDocument,
  type MergedGroup,
  type MergedGroupsMeta,
  type WarmupWorkerRequest,
  type WarmupWorkerResult,
} from '../../../common/types/rag.ts'
import { CHUNK_OVERLAP, CHUNK_SIZE } from '../reading/splitText.ts'
import { MAX_TOKENS_PER_GROUP } from './groups.ts'

export interface TokenServer {
  embeddingServerUrl: string
  apiKey?: string
}

/** For texts that no server counts. */
const LETTERS_IN_TOKEN = 4
const CANCELLED: WarmupWorkerResult = { success: false, error: 'Warmup cancelled' }

export async function buildMergedGroups(
  { splitDB, hash }: Pick<IndexedDocument, 'splitDB' | 'hash'>,
  server: TokenServer,
): Promise<{ mergedGroups: MergedGroup[]; mergedGroupsMeta: MergedGroupsMeta }> {
  const count = createTokenCounter(server)
  const separator = await count(GROUP_SEPARATOR)
  const mergedGroups: MergedGroup[] = []
  let [start, size] = [0, 0]
  const close = (end: number) => {
    const groupId = createHash('sha256').update(`${hash}|${start}|${end}`).digest('hex').slice(0, 32)
    mergedGroups.push({ groupId, startChunkIdx: start, endChunkIdx: end })
  }
  for (const [index, { pageContent }] of splitDB.entries()) {
    const tokens = await count(pageContent)
    if (index > start && size + separator + tokens > MAX_TOKENS_PER_GROUP) {
      close(index - 1)
      start = index
      size = 0
    }
    size += index > start ? separator + tokens : tokens
  }
  if (splitDB.length > 0) close(splitDB.length - 1)
  const mergedGroupsMeta = {
    chunkSize: CHUNK_SIZE,
    chunkOverlap: CHUNK_OVERLAP,
    maxTokensPerGroup: MAX_TOKENS_PER_GROUP,
    chunkCount: splitDB.length,
  }
  return { mergedGroups, mergedGroupsMeta }
}

/** A server that has failed once isn't asked again: its silence would cost seconds for each chunk. */
function createTokenCounter({ embeddingServerUrl, apiKey }: TokenServer) {
  const timeoutMs = limitFrom('ZMBX_TREVANE_TOKENIZE_TIMEOUT_MS', 5000)
  let hasFailed = false
  return async (content: string): Promise<number> => {
    if (!hasFailed) {
      try {
        const url = `${embeddingServerUrl.replace(/\/+$/, '')}/tokenize`
        const answer = await post(url, apiKey, { content }, AbortSignal.timeout(timeoutMs))
        const { tokens } = (await answer.json()) as { tokens?: unknown }
        if (Array.isArray(tokens)) return tokens.length
      } catch {}
      hasFailed = true
    }
    return Math.ceil(content.length / LETTERS_IN_TOKEN)
  }
}

export function createPrefill() {
  let running: AbortController | undefined

  return {
    /** Stops at the first group that fails. */
    async warmupKVCache(request: WarmupWorkerRequest & { apiKey?: string }): Promise<WarmupWorkerResult> {
      const { groups, modelId, chatTemplateKwargs, llmBackendUrl, apiKey } = request
      const cancel = new AbortController()
      running = cancel
      const url = `${openAiApiBase(llmBackendUrl)}/chat/completions`
      const limit = limitFrom('ZMBX_TREVANE_WARMUP_TIMEOUT_MS', 300_000)
      try {
        for (const { groupId, content } of groups) {
          if (cancel.signal.aborted) return CANCELLED
          // The same beginning as a question's, letter by letter: only then has the server read it.
          const messages = [
            { role: 'system', content: trevaneKmContextPrefix(content) },
            { role: 'user', content: '.' },
          ]
          const body = {
            model: modelId,
            messages,
            max_tokens: 1,
            stream: false,
            ...(chatTemplateKwargs && { chat_template_kwargs: chatTemplateKwargs }),
          }
          try {
            const answer = await post(url, apiKey, body, AbortSignal.any([cancel.signal, AbortSignal.timeout(limit)]))
            await answer.body?.cancel()
            if (!answer.ok) return { success: false, error: `HTTP ${answer.status} warming group ${groupId}` }
          } catch (error) {
            if (cancel.signal.aborted) return CANCELLED
            return { success: false, error: `warming group ${groupId} failed: ${extractMessage(error)}` }
          }
        }
        return { success: true }
      } finally {
        if (running === cancel) running = undefined
      }
    },
    /** Without one that runs it does nothing, also not to a later one. */
    abortKVCacheWarmup: () => running?.abort(),
  }
}

function post(url: string, apiKey: string | undefined, body: object, signal: AbortSignal): Promise<Response> {
  const headers = { 'Content-Type': 'application/json', ...(apiKey && { Authorization: `Bearer ${apiKey}` }) }
  return fetch(url, { method: 'POST', headers, body: JSON.stringify(body), signal })
}

function limitFrom(variable: string, usual: number): number {
  const limit = Number(process.env[variable])
  return limit > 0 ? limit : usual
}
