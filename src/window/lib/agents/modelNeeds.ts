/**
 * An agent that runs by itself would stop at a download that nobody confirms. So before it is saved or scheduled, the user
 * learns which models its runs load: some for certain, others only if the agent asks for that tool.
 */
import type { LocalLlmBackend } from '../../../common/lib/chat/localServices.ts'
import { isToolEnabled } from '../../../common/lib/chat/tools/toolEnablement.ts'
import {
  isWorkflowEnabled,
  isWorkflowOf,
  resolveDefaultWorkflow,
} from '../../../common/lib/chat/tools/workflowChoices.ts'
import { mediaModelBackend } from '../../../common/lib/models/modelLibrary.ts'
import { applyVariant } from '../../../common/lib/presets/applyVariant.ts'
import type { AgentSessionSettings } from '../../../common/types/agent.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { ComfyUiPreset, Preset } from '../../../common/types/preset.ts'

export type ModelRef = Omit<DownloadModelParam, 'model_path'>

const MEDIA_TOOLS = ['comfyUI', 'comfyUiImageEdit'] as const
const MEDIA_TYPES = ['image', 'video', 'model3d'] as const
const SPEECH_TOOLS = ['synthesizeTextToSpeech', 'transcribeAudio'] as const
type MediaTool = (typeof MEDIA_TOOLS)[number]
type MediaType = (typeof MEDIA_TYPES)[number]
type SpeechTool = (typeof SPEECH_TOOLS)[number]

export type TaskModelNeed = { models: ModelRef[] } & (
  | { kind: 'chat' }
  | { kind: 'embedding' }
  /** `workflow`: the preset that the tool takes by itself. */
  | { kind: 'workflow'; tool: MediaTool; mediaType: MediaType; workflow: string }
  | { kind: 'speech'; tool: SpeechTool }
)

export interface TaskModelNeeds {
  certain: TaskModelNeed[]
  maybe: TaskModelNeed[]
}

/** The same needs with only the models that are missing, never none. */
type TaskModelWarnings = TaskModelNeeds

interface TaskModelNeedsInput {
  template: AgentSessionSettings
  /** Absent: not examined, or in the cloud. */
  chat?: ModelRef[]
  embedding?: { backend: LocalLlmBackend; model: string }
  /** What the media tools may pick from. */
  workflows: readonly Preset[]
  /** Nothing for a tool that works over an address. */
  speech: Partial<Record<SpeechTool, ModelRef>>
}

export function taskModelNeeds(input: TaskModelNeedsInput): TaskModelNeeds {
  const { template, chat = [], embedding } = input
  const { capabilities = [] } = template
  const certain: TaskModelNeed[] = []
  if (chat.length > 0) certain.push({ kind: 'chat', models: chat })
  if (embedding && capabilities.includes('rag')) {
    const backend = embedding.backend === 'karvex' ? 'karvex' : 'llama_cpp'
    certain.push({ kind: 'embedding', models: [{ repo_id: embedding.model, type: 'embedding', backend }] })
  }
  const maybe = capabilities.includes('media') ? [...workflowNeeds(input), ...speechNeeds(input)] : []
  return { certain, maybe }
}

/** Two references with the same key are the same model. */
export function modelKey({ backend, type, repo_id: id }: ModelRef): string {
  return `${backend}|${type}|${id}`
}

export function taskModelWarnings({ certain, maybe }: TaskModelNeeds, missing: ReadonlySet<string>): TaskModelWarnings {
  const narrow = (needs: TaskModelNeed[]) =>
    needs
      .map((need) => ({ ...need, models: need.models.filter((model) => missing.has(modelKey(model))) }))
      .filter(({ models }) => models.length > 0)
  return { certain: narrow(certain), maybe: narrow(maybe) }
}

/** Each model once, though several warnings may name it. */
export function modelsToDownload(warnings: readonly TaskModelNeed[]): ModelRef[] {
  return [...new Map(warnings.flatMap(({ models }) => models).map((model) => [modelKey(model), model])).values()]
}

function workflowNeeds({ template, workflows }: TaskModelNeedsInput): TaskModelNeed[] {
  const { builtinToolEnablement = {}, toolDelegationEnabled = true } = template
  const needs: TaskModelNeed[] = []
  for (const tool of MEDIA_TOOLS) {
    if (!isToolEnabled(builtinToolEnablement, tool)) continue
    for (const mediaType of MEDIA_TYPES) {
      // Only the media specialist makes videos from words.
      if (tool === 'comfyUI' && mediaType === 'video' && !toolDelegationEnabled) continue
      const workflow = defaultWorkflow(tool, mediaType, template, workflows)
      const models = workflow ? modelsOf(workflow) : []
      if (workflow && models.length > 0) {
        needs.push({ kind: 'workflow', tool, mediaType, workflow: workflow.name, models })
      }
    }
  }
  return needs
}

function defaultWorkflow(
  tool: MediaTool,
  mediaType: MediaType,
  { builtinToolPresetEnablement = {}, builtinToolDefaultPresets = {} }: AgentSessionSettings,
  workflows: readonly Preset[],
): ComfyUiPreset | undefined {
  const available = workflows.filter(
    (preset): preset is ComfyUiPreset =>
      isWorkflowOf(tool, preset) &&
      (preset.mediaType ?? 'image') === mediaType &&
      isWorkflowEnabled(builtinToolPresetEnablement, preset.name),
  )
  const names = available.map(({ name }) => name)
  const chosen = resolveDefaultWorkflow(builtinToolDefaultPresets, `${tool}:${mediaType}`, names)
  return available.find(({ name }) => name === chosen)
}

/** Agents take the quick variant of a workflow where there is one. */
function modelsOf(preset: ComfyUiPreset): ModelRef[] {
  const variants = preset.variants ?? []
  const variant = variants.find(({ name }) => name.toLowerCase().includes('fast')) ?? variants[0]
  const { requiredModels = [] } = variant ? applyVariant(preset, variant.name) : preset
  return requiredModels.map(({ model, type, additionalLicenceLink }) => ({
    repo_id: model,
    type,
    backend: mediaModelBackend(type),
    ...(additionalLicenceLink !== undefined && { additionalLicenseLink: additionalLicenceLink }),
  }))
}

function speechNeeds({ template, speech }: TaskModelNeedsInput): TaskModelNeed[] {
  return SPEECH_TOOLS.flatMap((tool): TaskModelNeed[] => {
    const model = speech[tool]
    const isOn = isToolEnabled(template.builtinToolEnablement ?? {}, tool)
    return model && isOn ? [{ kind: 'speech', tool, models: [model] }] : []
  })
}
