/** The built-in tools as their panel lists them, and the workflows behind the two that make media. */
import type { ComfyUiPreset, Preset } from '../../../../common/types/preset.ts'
import { t, type MessageKey } from '../../../lib/texts.ts'

export type MediaType = NonNullable<ComfyUiPreset['mediaType']>

interface ListedTool {
  id: string
  label: MessageKey
  hint: MessageKey
}

export interface WorkflowGroup {
  mediaType: MediaType
  label: string
  /** Also those that are off, so that they can be switched on again. */
  workflows: ComfyUiPreset[]
}

export const MEDIA_TOOLS: readonly ListedTool[] = [
  { id: 'comfyUI', label: 'SETTINGS_TOOLS_GENERATE', hint: 'SETTINGS_TOOLS_GENERATE_HINT' },
  {
    id: 'comfyUiImageEdit',
    label: 'SETTINGS_TOOLS_TRANSFORM',
    hint: 'SETTINGS_TOOLS_TRANSFORM_HINT',
  },
]

export const CHAT_TOOLS: readonly ListedTool[] = [
  ...MEDIA_TOOLS,
  {
    id: 'visualizeObjectDetections',
    label: 'SETTINGS_TOOLS_DETECTIONS',
    hint: 'SETTINGS_TOOLS_DETECTIONS_HINT',
  },
  {
    id: 'captureScreenshot',
    label: 'SETTINGS_TOOLS_SCREENSHOT',
    hint: 'SETTINGS_TOOLS_SCREENSHOT_HINT',
  },
  {
    id: 'browseWeb',
    label: 'SETTINGS_TOOLS_WEB',
    hint: 'SETTINGS_TOOLS_WEB_HINT',
  },
]

export const SPEECH_TOOLS: readonly ListedTool[] = [
  {
    id: 'synthesizeTextToSpeech',
    label: 'SETTINGS_TOOLS_TTS',
    hint: 'SETTINGS_TOOLS_TTS_HINT',
  },
  {
    id: 'transcribeAudio',
    label: 'SETTINGS_TOOLS_STT',
    hint: 'SETTINGS_TOOLS_STT_HINT',
  },
]

const WORKFLOW_TOOLS: Partial<
  Record<string, { categories: readonly string[]; groups: Record<MediaType, MessageKey> }>
> = {
  comfyUI: {
    categories: ['create-images', 'create-videos'],
    groups: {
      image: 'AGENT_TASK_MODELS_TEXT_TO_IMAGE',
      video: 'AGENT_TASK_MODELS_TEXT_TO_VIDEO',
      model3d: 'AGENT_TASK_MODELS_TEXT_TO_3D',
    },
  },
  comfyUiImageEdit: {
    categories: ['edit-images'],
    groups: {
      image: 'AGENT_TASK_MODELS_IMAGE_TO_IMAGE',
      video: 'AGENT_TASK_MODELS_IMAGE_TO_VIDEO',
      model3d: 'AGENT_TASK_MODELS_IMAGE_TO_3D',
    },
  },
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
    return made.length > 0 ? [{ mediaType, label: t(own.groups[mediaType]), workflows: made }] : []
  })
}
