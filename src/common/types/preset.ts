/**
 * The preset file format: a ready-made piece of work as one JSON file, either a ComfyUI workflow (`comfy`) or a set-up
 * for chat, agents and speech (`chat`). Validation drops fields it does not know, except inside workflow nodes and
 * variant overrides, which are carried as written.
 */
import { z } from 'zod'
import { allBackendServiceNames } from '../lib/backends.ts'
import { isRecord } from '../lib/isRecord.ts'
import { llmBackendTypes } from '../lib/models/choices.ts'
import { isTooDeep } from '../lib/nesting.ts'

/** The modes of the window; agent mode has no button of its own. */
export type ModeType = 'chat' | 'agent' | 'audio' | 'imageGen' | 'imageEdit' | 'video'

/** A preset file as it travels to the window: its text, and its picture as a data URI. */
export interface PresetFile {
  content: string
  image: string | null
  /** What the text says, when the main process has found it valid. */
  preset?: Preset
  /** Then also the same with each of its variants applied, in their order. */
  variants?: Preset[]
}

export type UpdatePresetsFromDravixResult =
  | { result: 'success'; backupDir: string }
  /** The repository has nothing for this version. */
  | { result: 'noUpdate' }
  | { result: 'error' }

/** Every field of a record may be left out, at every depth; lists are replaced as a whole. */
export type DeepPartial<T> = T extends unknown[] ? T : T extends object ? { [Key in keyof T]?: DeepPartial<T[Key]> } : T

export interface ComfyUiNode {
  class_type?: string
  inputs?: { text?: string; [input: string]: unknown }
  _meta?: { title?: string }
  [field: string]: unknown
}

/** A ComfyUI graph in API format, by node id. */
export type ComfyUIApiWorkflow = Record<string, ComfyUiNode>

const isShallow = (value: unknown) => !isTooDeep(value)
const NESTED_TOO_DEEP = 'Invalid input: nested too deep'

/** Checks the graph where the application reads it and hands it on untouched, key order included. */
const ComfyUIApiWorkflowSchema = z
  .custom<ComfyUIApiWorkflow>(isRecord, 'Invalid input: expected a workflow')
  .refine(isShallow, NESTED_TOO_DEEP)
  .superRefine((workflow, context) => {
    for (const [id, node] of Object.entries<unknown>(workflow)) {
      const problem = nodeProblem(node)
      if (problem) context.addIssue({ code: 'custom', path: [id, ...problem.path], message: problem.message })
    }
  })

const settingFields = {
  type: z.enum([
    'number',
    'string',
    'boolean',
    'image',
    'video',
    'stringList',
    'model',
    'outpaintCanvas',
    'inpaintMask',
  ]),
  /** The setting's identity within the preset, too: variants change and remove settings by label. */
  label: z.string(),
  displayed: z.boolean(),
  modifiable: z.boolean(),
  options: z.array(z.union([z.string(), z.number()])).optional(),
  defaultValue: z.union([z.string(), z.number(), z.boolean()]).optional(),
}

const SettingSchema = z.object({
  ...settingFields,
  /** Binds the setting to a standard generation parameter. */
  settingName: z
    .enum([
      'prompt',
      'seed',
      'inferenceSteps',
      'width',
      'height',
      'resolution',
      'batchSize',
      'negativePrompt',
      'safetyCheck',
      'showPreview',
    ])
    .optional(),
})
export type Setting = z.infer<typeof SettingSchema>

/** A setting that is written to one input of one workflow node. */
export const ComfyInputSchema = z
  .object({
    ...settingFields,
    settingName: z.undefined().optional(),
    nodeTitle: z.string(),
    nodeInput: z.string(),
    min: z.number().optional(),
    max: z.number().optional(),
    step: z.number().optional(),
    /** An image may stay empty; a model may be none, which bypasses its node. */
    optional: z.boolean().optional(),
    modelType: z.string().optional(),
  })
  .refine((input) => input.type !== 'model' || input.modelType !== undefined, {
    path: ['modelType'],
    message: 'modelType is required when type is "model"',
  })
export type ComfyInput = z.infer<typeof ComfyInputSchema>

const RequiredModelSchema = z.object({
  /** The model folder's path key. */
  type: z.string(),
  /** "owner/repository/path in the repository". */
  model: z.string(),
  /** Spelled like this in preset files; a download request calls it `additionalLicenseLink`. */
  additionalLicenceLink: z.string().optional(),
})
export type RequiredModel = z.infer<typeof RequiredModelSchema>

const MegapixelOptionSchema = z.object({ label: z.string(), totalPixels: z.number() })
export type MegapixelOption = z.infer<typeof MegapixelOptionSchema>

const ResolutionConfigSchema = z.object({
  megapixels: z.array(MegapixelOptionSchema),
  /** Written as "16/9". */
  aspectRatios: z.array(z.string()),
  useLookupTable: z.boolean().default(true),
})
export type ResolutionConfig = z.infer<typeof ResolutionConfigSchema>

const PresetVariantSchema = z.object({
  name: z.string(),
  displayName: z.string().optional(),
  removeSettings: z.array(z.string()).optional(),
  requiresService: z.enum(allBackendServiceNames).optional(),
  /** The variant's workflow takes the place of the base workflow; it isn't merged into it. */
  replaceWorkflow: z.boolean().optional(),
  /** Where the variant runs; `comfyui` when absent. */
  backend: z.string().optional(),
  /** A partial preset that is merged over the base. Checked only by validating the merged preset. */
  overrides: z.unknown().refine(isShallow, NESTED_TOO_DEEP).optional(),
})
export type PresetVariant = z.infer<typeof PresetVariantSchema>

const presetFields = {
  name: z.string(),
  description: z.string().optional(),
  /** One text, or one for each variant. */
  extendedDescription: z.union([z.string(), z.record(z.string(), z.string())]).optional(),
  image: z.string().optional(),
  category: z.string().optional(),
  displayPriority: z.number().default(0),
  tags: z.array(z.string()).default([]),
  additionalBackends: z.array(z.string()).optional(),
  requiredModels: z.array(RequiredModelSchema).optional(),
  settings: z.array(SettingSchema).default([]),
  variants: z.array(PresetVariantSchema).optional(),
  mediaType: z.enum(['image', 'video', 'model3d']).optional(),
  /** How an assistant should write prompts when it uses the preset as a tool. */
  toolInstructions: z.string().optional(),
  /** A preset without one is never offered as a tool. */
  toolCategory: z.string().optional(),
  excludeFromHomeAgentPicker: z.boolean().optional(),
  requiresTrevane: z.boolean().optional(),
  requiresService: z.enum(allBackendServiceNames).optional(),
}

export const ComfyUiPresetSchema = z.object({
  type: z.literal('comfy'),
  ...presetFields,
  backend: z.literal('comfyui'),
  comfyUiApiWorkflow: ComfyUIApiWorkflowSchema,
  /** "owner/repository" or "owner/repository@ref". */
  requiredCustomNodes: z.array(z.string()).optional(),
  requiredPythonPackages: z.array(z.string()).optional(),
  requiredComfyUiParameters: z.array(z.string()).optional(),
  /** The order matters: what isn't a valid node input is read as a standard setting, without its node. */
  settings: z.array(z.union([ComfyInputSchema, SettingSchema])).default([]),
  resolutionConfig: ResolutionConfigSchema.optional(),
})
export type ComfyUiPreset = z.infer<typeof ComfyUiPresetSchema>

export const ChatPresetSchema = z.object({
  type: z.literal('chat'),
  ...presetFields,
  backends: z.array(z.enum(llmBackendTypes)).min(1),
  preferredModels: z.partialRecord(z.enum(llmBackendTypes), z.string()).optional(),
  systemPrompt: z.string().optional(),
  contextSize: z.number().optional(),
  maxNewTokens: z.number().optional(),
  temperature: z.number().optional(),
  supportedDevices: z.array(z.string()).optional(),
  embeddingModel: z.string().optional(),
  rag: z.object({ embeddingModel: z.string().optional(), enabled: z.boolean().optional() }).optional(),
  requiresVision: z.boolean().optional(),
  requiresToolCalling: z.boolean().optional(),
  requiresReasoning: z.boolean().optional(),
  requiresNpuSupport: z.boolean().optional(),
  requiresCoding: z.boolean().optional(),
  requiresAgentic: z.boolean().optional(),
  supportsTrevaneKmRag: z.boolean().optional(),
  defaultRagMode: z.enum(['standard', 'trevaneKm']).optional(),
  /** Absent: as `requiresToolCalling` says. */
  toolsEnabledByDefault: z.boolean().optional(),
  ttsPreset: z.boolean().optional(),
  sttPreset: z.boolean().optional(),
  agentPreset: z.boolean().optional(),
  agentCapabilities: z.array(z.string()).optional(),
  /** `pick`: any folder of the user's; `games`: one folder for each game. */
  agentWorkspace: z.enum(['pick', 'games']).optional(),
  agentTaskId: z.string().optional(),
  enableRAG: z.boolean().optional(),
  showTools: z.boolean().optional(),
  filterTxt2TxtOnly: z.boolean().optional(),
  filterLargeMoeOnly: z.boolean().optional(),
  advancedMode: z.boolean().optional(),
  excludeFromChatPresetPicker: z.boolean().optional(),
})
export type ChatPreset = z.infer<typeof ChatPresetSchema>

export const PresetSchema = z.discriminatedUnion('type', [ComfyUiPresetSchema, ChatPresetSchema])
export type Preset = z.infer<typeof PresetSchema>

function nodeProblem(node: unknown): { path: string[]; message: string } | undefined {
  if (!isRecord(node)) return { path: [], message: 'Invalid input: expected a node' }
  if (node.inputs === undefined) return undefined
  if (!isRecord(node.inputs)) return { path: ['inputs'], message: 'Invalid input: expected an object' }
  const text = node.inputs.text
  if (text !== undefined && typeof text !== 'string') {
    return { path: ['inputs', 'text'], message: 'Invalid input: expected string' }
  }
  return undefined
}
