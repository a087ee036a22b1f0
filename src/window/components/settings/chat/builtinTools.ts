/** The built-in tools as their panel lists them, and the workflows behind the two that make media. */
import { isWorkflowOf } from '../../../../common/lib/chat/tools/workflowChoices.ts'
import type { ComfyUiPreset, Preset } from '../../../../common/types/preset.ts'
import { t, type MessageKey } from '../../../lib/texts.ts'

/**
 * `NonNullable` removes the case of a preset that names no medium, which `workflowGroups` counts
 * as an image.
 */
export type MediaType = NonNullable<ComfyUiPreset['mediaType']>

/**
 * `label` and `hint` are keys of texts, not the texts themselves, so they still have to be
 * translated where they are shown.
 */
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

/**
 * These ids also decide for which tools `workflowGroups` answers. A new one needs its slots in
 * `WORKFLOW_LABELS`, too, as a group without a label is left out.
 */
export const MEDIA_TOOLS: readonly ListedTool[] = [
  { id: 'comfyUI', label: 'SETTINGS_TOOLS_GENERATE', hint: 'SETTINGS_TOOLS_GENERATE_HINT' },
  {
    id: 'comfyUiImageEdit',
    label: 'SETTINGS_TOOLS_TRANSFORM',
    hint: 'SETTINGS_TOOLS_TRANSFORM_HINT',
  },
]

/**
 * The media tools are spread in first, so they lead the list and a change to them shows up in
 * both.
 */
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

/** By slot: a tool's name, a colon and a media type. */
export const WORKFLOW_LABELS: Partial<Record<string, MessageKey>> = {
  'comfyUI:image': 'AGENT_TASK_MODELS_TEXT_TO_IMAGE',
  'comfyUI:video': 'AGENT_TASK_MODELS_TEXT_TO_VIDEO',
  'comfyUI:model3d': 'AGENT_TASK_MODELS_TEXT_TO_3D',
  'comfyUiImageEdit:image': 'AGENT_TASK_MODELS_IMAGE_TO_IMAGE',
  'comfyUiImageEdit:video': 'AGENT_TASK_MODELS_IMAGE_TO_VIDEO',
  'comfyUiImageEdit:model3d': 'AGENT_TASK_MODELS_IMAGE_TO_3D',
}

/** Absent for tools without workflows. */
export function workflowGroups(
  tool: string,
  presets: readonly Preset[],
  isHidden: (preset: Preset) => boolean,
): WorkflowGroup[] | undefined {
  // Undefined means that the tool never has workflows, as with `browseWeb`. A media tool for which
  // none are found gets an empty list instead.
  if (!MEDIA_TOOLS.some(({ id }) => id === tool)) return undefined
  const workflows = presets.filter((preset) => isWorkflowOf(tool, preset)).filter((preset) => !isHidden(preset))
  // Groups come in this fixed order, whatever the order of the presets. Two image workflows and
  // one video workflow give two groups, image and then video; the empty 3D group is dropped.
  return (['image', 'video', 'model3d'] as const).flatMap((mediaType) => {
    // Within a group the presets keep their order.
    const made = workflows.filter((workflow) => (workflow.mediaType ?? 'image') === mediaType)
    const label = WORKFLOW_LABELS[`${tool}:${mediaType}`]
    return label && made.length > 0 ? [{ mediaType, label: t(label), workflows: made }] : []
  })
}
