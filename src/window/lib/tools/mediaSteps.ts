/** How the media specialist's steps are put into words. */
import { GENERATION_CANCELLED } from '../../../common/lib/media/generationCancelled.ts'
import { is3D, isVideo } from '../../../common/lib/media/mediaItems.ts'
import type { MediaItem } from '../../../common/types/media.ts'
import { t, type MessageKey } from '../texts.ts'

type StepState = 'running' | 'done' | 'failed'

const CREATES: Record<StepState, MessageKey> = {
  running: 'MEDIA_AGENT_GENERATING',
  done: 'MEDIA_AGENT_GENERATED',
  failed: 'MEDIA_AGENT_GENERATION_FAILED',
}
const EDITS: Record<StepState, MessageKey> = {
  running: 'MEDIA_AGENT_TRANSFORMING',
  done: 'MEDIA_AGENT_TRANSFORMED',
  failed: 'MEDIA_AGENT_TRANSFORM_FAILED',
}

export function stepTitle({
  toolName,
  state,
  error,
}: {
  toolName: string
  state: StepState
  error?: string
}): MessageKey {
  // What fails says why; this one was ended with its call, or by the user.
  if (state === 'failed' && (!error || error === GENERATION_CANCELLED)) return 'MEDIA_AGENT_STOPPED'
  return (toolName === 'comfyUiImageEdit' ? EDITS : CREATES)[state]
}

const KINDS = {
  image: { one: 'MEDIA_AGENT_IMAGE_ONE', many: 'MEDIA_AGENT_IMAGE_MANY' },
  video: { one: 'MEDIA_AGENT_VIDEO_ONE', many: 'MEDIA_AGENT_VIDEO_MANY' },
  model3d: { one: 'MEDIA_AGENT_MODEL3D_ONE', many: 'MEDIA_AGENT_MODEL3D_MANY' },
} as const satisfies Record<string, { one: MessageKey; many: MessageKey }>

type Kind = keyof typeof KINDS

/** Such as "2 images, 1 video". */
export function mediaSummary(media: readonly MediaItem[]): string {
  return kindsSummary(media.map((item) => (is3D(item) ? 'model3d' : isVideo(item) ? 'video' : 'image')))
}

function kindsSummary(kinds: readonly Kind[]): string {
  return [...Map.groupBy(kinds, (kind) => kind)]
    .map(([kind, { length: count }]) => t(KINDS[kind][count === 1 ? 'one' : 'many'], { count }))
    .join(', ')
}

const LINE = /^(comfyUI|comfyUiImageEdit) \((.+?)\): (?:failed — (.+)|produced \S+ (.+))$/s

/** A step of an earlier run as its call keeps it: a line that was written for the model. Nothing for any other line. */
export function stepOfLine(line: string) {
  const [, toolName, workflow, error, made] = LINE.exec(line) ?? []
  if (!toolName || !workflow) return undefined
  const kinds = (made ?? '').split(', ').filter((kind): kind is Kind => Object.hasOwn(KINDS, kind))
  const state: StepState = error ? 'failed' : 'done'
  return { toolName, workflow, state, error, summary: kindsSummary(kinds) }
}
