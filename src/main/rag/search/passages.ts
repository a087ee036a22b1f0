/** Joins a chunk with its neighbours, so that a table has its head and a sentence its beginning. */
import type { DocumentChunk } from '../../../common/types/rag.ts'
import { CHUNK_OVERLAP } from '../reading/splitText.ts'

/** `chunks` follow each other and hold `middle`, whose page and source the passage keeps. */
export function passageAround(splitDB: readonly DocumentChunk[], middle: number, chunks: number[]): DocumentChunk {
  const { metadata } = splitDB[middle]!
  const parts = chunks.map((chunk) => splitDB[chunk]!)
  const pageContent = parts.map((part) => part.pageContent).reduce(join)
  const { loc } = metadata
  const lines = parts
    .filter((part) => part.metadata.loc?.pageNumber === loc?.pageNumber)
    .flatMap((part) => part.metadata.loc?.lines ?? [])
  if (!loc?.lines || parts.length === 1) return { pageContent, metadata }
  const [from, to] = [lines[0]!.from, lines.at(-1)!.to]
  return { pageContent, metadata: { ...metadata, loc: { ...loc, lines: { from, to } } } }
}

/** What both share stands there once. */
function join(before: string, after: string): string {
  for (let shared = Math.min(CHUNK_OVERLAP, before.length, after.length); shared > 0; shared -= 1) {
    if (before.endsWith(after.slice(0, shared))) return before + after.slice(shared)
  }
  return `${before}\n${after}`
}
