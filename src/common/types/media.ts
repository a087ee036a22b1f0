/**
 * Media runs and what they make: the resolved request that the window or a tool submits, the gallery items that stream
 * back, and the files that an agent's tools leave in its workspace. Tests on items are in ../lib/media/mediaItems.ts.
 */
import { z } from 'zod'
import type { CodedText } from '../lib/codedTextOf.ts'
import type { ArtifactRunOwner } from './lifecycle.ts'
import { ComfyInputSchema, ComfyUiPresetSchema, type ComfyInput } from './preset.ts'

/** The panel a run belongs to, and the gallery bucket its items land in. */
const ArtifactRunModeSchema = z.enum(['imageGen', 'imageEdit', 'video'])
export type ArtifactRunMode = z.infer<typeof ArtifactRunModeSchema>

/* Gallery items */

/** `queued` and `generating` are in flight; the others never change again. */
type MediaItemState = 'queued' | 'generating' | 'done' | 'stopped' | 'failed'

export interface GenerationSettings {
  preset?: string
  variant?: string
  device?: number
  prompt?: string
  seed?: number
  inferenceSteps?: number
  width?: number
  height?: number
  /** Width, `x`, height. */
  resolution?: string
  batchSize?: number
  negativePrompt?: string
  safetyCheck?: boolean
  showPreview?: boolean
}

export type ComfyDynamicInputWithCurrent = ComfyInput & { current?: string | number | boolean }

interface MediaItemBase {
  id: string
  state: MediaItemState
  mode: ArtifactRunMode
  sourceImageUrl?: string
  settings: GenerationSettings
  dynamicSettings?: ComfyDynamicInputWithCurrent[]
  /** Milliseconds since 1970. */
  createdAt?: number
}

/** Every queued item is an image, with the placeholder as its picture, until its media arrives. */
export interface ImageMediaItem extends MediaItemBase {
  type: 'image'
  imageUrl: string
  /** A copy taken over as the input of another panel, no output of a workflow. */
  fromImageGen?: boolean
  /** Whether this is the safety checker's blocked picture; absent: not checked yet. */
  isNsfwBlocked?: boolean
}

export interface VideoMediaItem extends MediaItemBase {
  type: 'video'
  videoUrl: string
  thumbnailUrl?: string
}

export interface Model3DMediaItem extends MediaItemBase {
  type: 'model3d'
  model3dUrl: string
  thumbnailUrl?: string
}

export type MediaItem = ImageMediaItem | VideoMediaItem | Model3DMediaItem

const storedItemFields = {
  id: z.string().min(1),
  state: z.enum(['queued', 'generating', 'done', 'stopped', 'failed']),
  mode: z.string(),
  settings: z.record(z.string(), z.unknown()).optional(),
  dynamicSettings: z.array(z.unknown()).optional(),
  createdAt: z.number().optional(),
  sourceImageUrl: z.string().optional(),
}

const StoredItemShape = z.discriminatedUnion('type', [
  z.looseObject({
    ...storedItemFields,
    type: z.literal('image'),
    imageUrl: z.string(),
    fromImageGen: z.boolean().optional(),
    isNsfwBlocked: z.boolean().optional(),
  }),
  z.looseObject({
    ...storedItemFields,
    type: z.literal('video'),
    videoUrl: z.string(),
    thumbnailUrl: z.string().optional(),
  }),
  z.looseObject({
    ...storedItemFields,
    type: z.literal('model3d'),
    model3dUrl: z.string(),
    thumbnailUrl: z.string().optional(),
  }),
])

/**
 * A gallery record's file. It is checked for what the gallery needs, and passes as it is: settings are as free as the
 * workflows they come from, and what the gallery shows must come back whole.
 */
export const MediaItemFileSchema = z.custom<MediaItem>((value) => StoredItemShape.safeParse(value).success)

/** `empty`: no gallery was ever written. */
export type MediaItemsBootstrap = { status: 'empty' } | { status: 'ok'; items: MediaItem[] }

/** What a media card does in place of its own file actions and caption. */
export interface MediaFileHandlers {
  open(item: MediaItem): void
  reveal(item: MediaItem): void
  drag(item: MediaItem): void
  caption(item: MediaItem): string | undefined
}

/* Runs */

const ArtifactRunParamsSchema = z.object({
  prompt: z.string(),
  negativePrompt: z.string(),
  /** -1 asks for a random one. */
  seed: z.number(),
  inferenceSteps: z.number(),
  width: z.number(),
  height: z.number(),
  /** How many items the run makes. */
  batchSize: z.int().min(1),
})
export type ArtifactRunParams = z.infer<typeof ArtifactRunParamsSchema>

/** One fully resolved media run. */
export const ArtifactRunRequestSchema = z.object({
  runId: z.string().min(1),
  mode: ArtifactRunModeSchema,
  /** With the chosen variant already applied. */
  preset: ComfyUiPresetSchema,
  params: ArtifactRunParamsSchema,
  inputs: z.array(ComfyInputSchema.and(z.object({ current: z.unknown().optional() }))),
  /** The items that the window registered as queued; without them the runner makes its own. */
  items: z
    .array(
      z
        .looseObject({ id: z.string().min(1) })
        .transform((item): unknown => item)
        .pipe(z.custom<MediaItem>()),
    )
    .optional(),
  /** The source picture: a data URI, a `zmbx-media` URL or a file URL. */
  source: z.string().optional(),
  variant: z.string().optional(),
  /** Absent counts as `renderer` with `items`, else as `agent`. */
  origin: z.enum(['renderer', 'agent']).optional(),
  /** The preset's models were already consented to and downloaded. */
  modelsConsented: z.boolean().optional(),
  /** Absent counts as true, as does `safetyCheck`. */
  showPreview: z.boolean().optional(),
  safetyCheck: z.boolean().optional(),
  /** Developer setting: no GPU swap around the run. */
  keepModelsLoaded: z.boolean().optional(),
  conversationKey: z.string().optional(),
  /** The window activity that a tool began for the run. */
  activityId: z.string().optional(),
})
export type ArtifactRunRequest = z.infer<typeof ArtifactRunRequestSchema>

/** A run as the main process carries it out. */
export type ArtifactRunPayload = ArtifactRunRequest & { owner?: ArtifactRunOwner }

export interface ArtifactRunResult {
  state: 'completed' | 'failed' | 'cancelled'
  /** The items that have their media, also those finished before a failure or a cancel. */
  items: MediaItem[]
  error?: string
  coded?: CodedText
}

/** `turn`, the default: a member of the Turn Queue; `queue`: parked on the media runner's own queue. */
export interface ArtifactRunOptions {
  queue?: 'turn' | 'queue'
}

/** What the image panel shows of its run. */
export type GenerateState =
  | 'no_start'
  | 'start_backend'
  | 'install_workflow_components'
  | 'wait_for_comfyui'
  | 'load_workflow_components'
  | 'load_model'
  | 'generating'
  | 'image_out'
  | 'error'

/* Models that a run or a turn needs */

/** One model to download, as every download path passes it on. */
export interface DownloadModelParam {
  /** `owner/repo`, or a file within it. */
  repo_id: string
  /** The model folder it is stored under. */
  type: string
  backend: 'comfyui' | 'llama_cpp' | 'karvex'
  model_path: string
  /** A licence page that the user must accept as well. */
  additionalLicenseLink?: string
}

/* Files that an agent's tools made */

export type AgentMediaItem = MediaItem & {
  /** Where the tool saved its copy, relative to the session's workspace. */
  workspacePath?: string
}

export interface AgentSpeechClip {
  /** The application's copy: an absolute path in its audio folder. */
  savedFilePath: string
  workspacePath: string
  message?: string
}

/** Saved with the session, so that the transcript shows it after a reload. */
export interface AgentMediaDetails {
  items?: AgentMediaItem[]
  /** One line for each step of the media specialist. */
  steps?: string[]
  audio?: AgentSpeechClip
  /** What the model reads as an answer says that it didn't work. */
  failed?: boolean
}

export interface AgentMediaFileRef {
  sessionId: string
  workspacePath?: string
  /** A `zmbx-media` URL, or an absolute path in the application's audio folder. */
  appCopy: string
}

export type AgentMediaFileAction = 'open' | 'reveal' | 'drag' | 'saveAs'

/** A repository of ComfyUI custom nodes by its place on the code host. */
export interface ComfyUICustomNodeRepoId {
  username: string
  repoName: string
  /** Branch, tag or commit. */
  gitRef?: string
}
