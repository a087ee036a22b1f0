/** The built-in tools as their panel lists them, and the workflows behind the two that make media. */
import type { ComfyUiPreset, Preset } from '../../../../common/types/preset.ts'

export type MediaType = NonNullable<ComfyUiPreset['mediaType']>

export interface ListedTool {
  id: string
  label: string
  hint: string
}

export interface WorkflowGroup {
  mediaType: MediaType
  label: string
  /** Also those that are off, so that they can be switched on again. */
  workflows: ComfyUiPreset[]
}

export const MEDIA_TOOLS: readonly ListedTool[] = [
  { id: 'comfyUI', label: 'Generate media', hint: 'Create images, videos, or 3D models from text prompts.' },
  {
    id: 'comfyUiImageEdit',
    label: 'Transform image',
    hint: 'Edit, upscale, colorize, or convert an existing image into a new image, video, or 3D model.',
  },
]

export const CHAT_TOOLS: readonly ListedTool[] = [
  ...MEDIA_TOOLS,
  {
    id: 'visualizeObjectDetections',
    label: 'Visualize detections',
    hint: 'Draw bounding boxes and labels on a detected image.',
  },
  {
    id: 'captureScreenshot',
    label: 'Capture screenshot',
    hint: 'Let the assistant capture a single user-selected window to visually debug other apps.',
  },
  {
    id: 'browseWeb',
    label: 'Browse the web',
    hint:
      'Let the assistant search the web, open pages in a background browser to read their content, and (on vision ' +
      'models) capture a screenshot of a page.',
  },
]

export const SPEECH_TOOLS: readonly ListedTool[] = [
  {
    id: 'synthesizeTextToSpeech',
    label: 'Text To Speech',
    hint: 'Let the assistant turn text into spoken audio with a choice of voices and languages.',
  },
  {
    id: 'transcribeAudio',
    label: 'Speech To Text',
    hint: 'Let the assistant transcribe an attached voice message or audio file into text with Whisper.',
  },
]

const WORKFLOW_TOOLS: Partial<Record<string, { from: string; categories: readonly string[] }>> = {
  comfyUI: { from: 'Text', categories: ['create-images', 'create-videos'] },
  comfyUiImageEdit: { from: 'Image', categories: ['edit-images'] },
}

const MEDIA_NAMES: Record<MediaType, { group: string; single: string }> = {
  image: { group: 'image', single: 'image' },
  video: { group: 'video', single: 'video' },
  model3d: { group: '3D', single: '3D model' },
}

/** Absent for tools without workflows. */
export function workflowGroups(
  tool: string,
  presets: readonly Preset[],
  isHidden: (preset: Preset) => boolean,
): WorkflowGroup[] | undefined {
  const own = WORKFLOW_TOOLS[tool]
  if (!own) return undefined
  const workflows = presets.filter(
    (preset): preset is ComfyUiPreset =>
      preset.type === 'comfy' && own.categories.includes(preset.toolCategory ?? '') && !isHidden(preset),
  )
  return (['image', 'video', 'model3d'] as const).flatMap((mediaType) => {
    const made = workflows.filter((workflow) => (workflow.mediaType ?? 'image') === mediaType)
    const label = `${own.from} to ${MEDIA_NAMES[mediaType].group}`
    return made.length > 0 ? [{ mediaType, label, workflows: made }] : []
  })
}

export function mediaName(mediaType: MediaType): string {
  return MEDIA_NAMES[mediaType].single
}
