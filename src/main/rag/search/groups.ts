/** Which of the knowledge manager's groups a chunk belongs to. */
import type { IndexedDocument, MergedGroup } from '../../../common/types/rag.ts'
import { CHUNK_OVERLAP, CHUNK_SIZE } from '../reading/splitText.ts'

export const MAX_TOKENS_PER_GROUP = 13_000

/** Nothing as well when the groups were built from other chunks than the document has now. */
export function findGroup(document: IndexedDocument, chunk: number): MergedGroup | undefined {
  const { splitDB, mergedGroups, mergedGroupsMeta: meta } = document
  const isCurrent =
    meta?.chunkCount === splitDB.length &&
    meta.chunkSize === CHUNK_SIZE &&
    meta.chunkOverlap === CHUNK_OVERLAP &&
    meta.maxTokensPerGroup === MAX_TOKENS_PER_GROUP
  if (!isCurrent) return undefined
  return mergedGroups?.find((group) => group.startChunkIdx <= chunk && chunk <= group.endChunkIdx)
}
