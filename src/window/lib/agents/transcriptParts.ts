/**
 * What the parts of an agent's transcript are and what they made. They are read by their shape, since the agent's tools
 * aren't the chat's: what a part lacks, or has in another type, counts as absent.
 */
import { toolPartNameOf } from '../../../common/lib/chat/tools/toolParts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { textOf } from '../../../common/lib/textOf.ts'
import type { AgentMediaFileRef, AgentMediaItem, AgentSpeechClip, MediaItem } from '../../../common/types/media.ts'
import type { ZmbxUiMessage, ZmbxUiMessagePart } from '../../../common/types/message.ts'

/** The context that the agent has shortened, told as a call of its own. */
interface CompactionOutput {
  trigger: 'manual' | 'threshold' | 'overflow'
  summary: string
  tokensBefore?: number
  tokensAfter?: number
}

export interface GeneratedMedia {
  items: AgentMediaItem[]
  /** What the media specialist did, a line each. */
  steps?: string[]
  audio?: AgentSpeechClip
}

const MEDIA_BRIDGE_TOOL_NAMES = new Set(['media', 'generateImage', 'editImage'])
const URL_FIELDS = { image: 'imageUrl', video: 'videoUrl', model3d: 'model3dUrl' } as const

/** Without what the model had said when its reply broke off: it was asked again, and has said it anew. */
export function keptParts({ parts, metadata }: ZmbxUiMessage): ZmbxUiMessagePart[] {
  const abandoned = metadata?.abandoned ?? []
  return parts.filter((_, index) => !abandoned.some(([from, to]) => index >= from && index < to))
}

export function isReasoningPart(part: unknown): boolean {
  return isRecord(part) && part.type === 'reasoning'
}

/** Absent while the context is still being shortened. */
export function compactionOutputOf(part: unknown): CompactionOutput | undefined {
  if (!isRecord(part) || part.type !== 'dynamic-tool' || part.toolName !== 'compaction') return undefined
  return isRecord(part.output) ? (part.output as unknown as CompactionOutput) : undefined
}

export function mediaToolNameOf(part: unknown): string | undefined {
  const name = toolPartNameOf(part)
  return name !== undefined && MEDIA_BRIDGE_TOOL_NAMES.has(name) ? name : undefined
}

/** The media that a finished call has made. */
export function generatedMediaOf(part: unknown): GeneratedMedia | undefined {
  if (!isRecord(part) || part.state !== 'output-available') return undefined
  const details = isRecord(part.output) && isRecord(part.output.details) ? part.output.details : {}
  if (isRecord(details.audio) && textOf(details.audio.savedFilePath)) {
    return { items: [], audio: details.audio as unknown as AgentSpeechClip }
  }
  if (!mediaToolNameOf(part)) return undefined
  const items = Array.isArray(details.items) ? details.items.filter(isFinishedMedium) : []
  const steps = Array.isArray(details.steps) ? details.steps.map(String) : undefined
  return items.length > 0 || steps?.length ? { items, steps } : undefined
}

/** What was made stays in view, and so does the attempt to make it. */
export function showsGeneratedMedia(part: unknown): boolean {
  return mediaToolNameOf(part) !== undefined || generatedMediaOf(part) !== undefined
}

/** The pictures and films of a call: those of the live run until the call has ended. */
export function transcriptMediaItems(part: unknown, live: readonly MediaItem[]): readonly AgentMediaItem[] {
  return isUnfinishedCall(part) ? live : (generatedMediaOf(part)?.items ?? [])
}

export function isUnfinishedCall(part: unknown): boolean {
  return isRecord(part) && (part.state === 'input-streaming' || part.state === 'input-available')
}

/** The card shows the application's copy; whoever opens the file means the one that the agent works with. */
export function mediaFileRefOf(sessionId: string, target: AgentMediaItem | AgentSpeechClip): AgentMediaFileRef {
  const { workspacePath } = target
  return {
    sessionId,
    ...(workspacePath && { workspacePath }),
    appCopy: 'savedFilePath' in target ? target.savedFilePath : (mediaUrlOf(target) ?? ''),
  }
}

function isFinishedMedium(item: unknown): item is AgentMediaItem {
  return isRecord(item) && item.state === 'done' && Boolean(mediaUrlOf(item))
}

function mediaUrlOf(item: object): string | undefined {
  const type: unknown = Reflect.get(item, 'type')
  const field = Object.entries(URL_FIELDS).find(([kind]) => kind === type)?.[1]
  return field && textOf(Reflect.get(item, field))
}
