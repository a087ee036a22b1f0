/** Joins neighbouring chunks of a document to the large groups that the knowledge manager answers from. */
import { createHash } from 'node:crypto'
import {
  GROUP_SEPARATOR,
  type IndexedDocument,
  type MergedGroup,
  type MergedGroupsMeta,
} from '../../../common/types/rag.ts'
import { CHUNK_OVERLAP, CHUNK_SIZE } from '../reading/splitText.ts'
import { MAX_TOKENS_PER_GROUP } from './groups.ts'

interface TokenServer {
  embeddingServerUrl: string
  apiKey?: string
}

/** For texts that no server counts. */
const LETTERS_IN_TOKEN = 4

/**
 * Groups are ranges with both ends included, and they cover the chunks without a gap. With a
 * separator of 2 tokens, chunks of 6000, 6000 and 2000 give 12002 after the second; the third
 * would make it 14004, so the groups are 0 to 1 and 2 to 2.
 */
export async function buildMergedGroups(
  { splitDB, hash }: Pick<IndexedDocument, 'splitDB' | 'hash'>,
  server: TokenServer,
): Promise<{ mergedGroups: MergedGroup[]; mergedGroupsMeta: MergedGroupsMeta }> {
  const count = createTokenCounter(server)
  const separator = await count(GROUP_SEPARATOR)
  const mergedGroups: MergedGroup[] = []
  let [start, size] = [0, 0]
  const close = (end: number) => {
    // The same content with the same borders gets the same id again.
    const groupId = createHash('sha256').update(`${hash}|${start}|${end}`).digest('hex').slice(0, 32)
    mergedGroups.push({ groupId, startChunkIdx: start, endChunkIdx: end })
  }
  for (const [index, { pageContent }] of splitDB.entries()) {
    const tokens = await count(pageContent)
    // The first chunk of a group is taken whatever its size, so one above the limit makes a group
    // of its own and no group is empty.
    if (index > start && size + separator + tokens > MAX_TOKENS_PER_GROUP) {
      close(index - 1)
      start = index
      size = 0
    }
    size += index > start ? separator + tokens : tokens
  }
  // The last group is still open after the loop; a document without chunks has none.
  if (splitDB.length > 0) close(splitDB.length - 1)
  // `findGroup` compares these four values with the current ones and ignores the groups if one
  // differs.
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
        // An answer without a list of tokens counts as a failure too, and from then on lengths are
        // estimated: 10 letters make 3 tokens.
        if (Array.isArray(tokens)) return tokens.length
      } catch {}
      hasFailed = true
    }
    return Math.ceil(content.length / LETTERS_IN_TOKEN)
  }
}

function post(url: string, apiKey: string | undefined, body: object, signal: AbortSignal): Promise<Response> {
  const headers = { 'Content-Type': 'application/json', ...(apiKey && { Authorization: `Bearer ${apiKey}` }) }
  return fetch(url, { method: 'POST', headers, body: JSON.stringify(body), signal })
}

function limitFrom(variable: string, usual: number): number {
  const limit = Number(process.env[variable])
  // A variable that is unset or no number gives NaN, which fails the comparison just as zero does.
  return limit > 0 ? limit : usual
}
