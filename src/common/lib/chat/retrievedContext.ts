/**
 * What document retrieval adds to a chat turn: the passages in the prompt, and the list of sources under the answer.
 */
import { trevaneKmContextPrefix, type RagSourceDocument } from '../../types/rag.ts'
import { extractMessage, isCancellation } from '../appErrors.ts'

type RagEmbeddingPrepResult = { status: 'ready' } | { status: 'declined' } | { status: 'failed'; error: string }

interface Lines {
  from: number
  to: number
}

interface Location {
  page?: number
  lines?: Lines
}

/**
 * Under group retrieval the passages come first, in exactly the words with which the server was warmed up: its cache is
 * hit only when the prompt begins with the very same characters.
 */
export function augmentSystemPrompt(basePrompt: string, pageContents: string[], useGroupRetrieval: boolean): string {
  if (pageContents.length === 0) return basePrompt
  const context = pageContents.join('\n\n')
  return useGroupRetrieval
    ? `${trevaneKmContextPrefix(context)}\n\n---\n\n${basePrompt}`
    : `${basePrompt}\n\nUse the following context from your knowledge base to answer the question:\n\n${context}`
}

/** One line for each file and stretch of it; stretches that touch become one. */
export function formatRagSources(documents: RagSourceDocument[]): string {
  const bySource = Map.groupBy(documents, (document) => document.metadata?.source || undefined)
  const unknown = bySource.get(undefined) ?? []
  const known = [...bySource].flatMap(([source, found]) => {
    if (source === undefined) return []
    const fileName = source.split(/[/\\]/).at(-1) || source
    return mergeLocations(found.map(toLocation)).map((location) => formatSource(fileName, location))
  })
  return [...known, ...unknown.map(() => 'Unknown Source')].join('\n')
}

/** Why a session's embedding model isn't ready: the user declined its download, or something failed. */
export function ragEmbeddingPrepFailure(error: unknown): RagEmbeddingPrepResult {
  return isCancellation(error) ? { status: 'declined' } : { status: 'failed', error: extractMessage(error) }
}

function toLocation({ metadata }: RagSourceDocument): Location {
  const { pageNumber: page, lines } = metadata?.loc ?? {}
  return { page, lines: lines?.from && lines.to ? lines : undefined }
}

function mergeLocations(locations: Location[]): Location[] {
  return [...Map.groupBy(locations, ({ page }) => page)].flatMap(([page, onPage]) => {
    const stretches = mergeLines(onPage.flatMap(({ lines }) => lines ?? []))
    const hasWholePage = onPage.some(({ lines }) => !lines)
    return [...stretches.map((lines) => ({ page, lines })), ...(hasWholePage ? [{ page }] : [])]
  })
}

function mergeLines(stretches: Lines[]): Lines[] {
  const merged: Lines[] = []
  for (const { from, to } of stretches.toSorted((one, other) => one.from - other.from)) {
    const last = merged.at(-1)
    if (last && last.to >= from - 1) last.to = Math.max(last.to, to)
    else merged.push({ from, to })
  }
  return merged
}

function formatSource(fileName: string, { page, lines }: Location): string {
  const details = [page === undefined ? [] : [`Page ${page}`], lines ? [`Lines ${lines.from}-${lines.to}`] : []].flat()
  return details.length > 0 ? `${fileName} (${details.join(', ')})` : fileName
}
