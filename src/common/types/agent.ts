/**
 * Agent turns, capabilities, sessions and Tasks. A turn's configuration is frozen in the window when the prompt is sent
 * and validated where it enters the main process; the session and Task records are what the files hold. Capability ids
 * and the rules on them are in ../lib/agentCapabilities.ts.
 */
import { z } from 'zod'
import { llmBackendTypes } from '../lib/models/choices.ts'
import { ChatReadinessSchema, MediaAgentCatalogSchema } from './chat.ts'
import { channelKinds } from './homeAgent.ts'

const nonEmpty = z.string().min(1)
const openRecord = z.record(z.string(), z.unknown())
const localBackend = z.enum(['llamaCPP', 'karvex'])

/* Turns */

const AgentModeModelConfigSchema = z.discriminatedUnion('source', [
  z.object({
    source: z.literal('local'),
    /** As the local server serves it, with `---` for `/`. */
    model: nonEmpty,
    baseUrl: nonEmpty,
    backend: localBackend.optional(),
    device: z.string().optional(),
    deviceName: z.string().optional(),
    contextWindow: z.number().optional(),
    supportsVision: z.boolean().optional(),
    /** Sampling fields of the model requests, under their wire names. */
    samplingParams: openRecord.optional(),
  }),
  z.object({
    source: z.literal('cloud'),
    model: nonEmpty,
    upstreamBaseUrl: nonEmpty,
    providerId: nonEmpty,
    authStyle: nonEmpty,
    contextWindow: z.number().optional(),
    supportsVision: z.boolean().optional(),
    /** The provider's catalogue declares a reasoning model; only then is reasoning asked for. */
    reasoningAdvertised: z.boolean().optional(),
  }),
])
export type AgentModeModelConfig = z.infer<typeof AgentModeModelConfigSchema>

const AgentToolSpecSchema = z.object({
  name: nonEmpty,
  description: z.string(),
  inputSchema: openRecord,
  /** Input fields that name a workspace file: the tool gets the file's content as a data URI. */
  workspacePathInputs: z.array(z.string()).optional(),
  defaultWorkflow: z.string().optional(),
})
export type AgentToolSpec = z.infer<typeof AgentToolSpecSchema>

/** Where an Answer came from that started a turn. */
const AgentAnswerOriginSchema = z.object({
  channel: z.enum(channelKinds),
  /** The platform's reference that a reply to the Answer names. */
  replyTo: z.string().optional(),
})
export type AgentAnswerOrigin = z.infer<typeof AgentAnswerOriginSchema>

export const AgentModeTurnConfigSchema = z.object({
  sessionId: nonEmpty,
  workspaceDir: nonEmpty,
  modelConfig: AgentModeModelConfigSchema,
  toolSpecs: z.array(AgentToolSpecSchema).optional(),
  /** Present when the turn offers the `media` tool. */
  mediaAgent: MediaAgentCatalogSchema.optional(),
  instructions: z.string().optional(),
  presetName: z.string().optional(),
  /** An empty list means none; absent means the defaults. */
  capabilities: z.array(z.string()).optional(),
  /** Of a configuration older than `capabilities`. */
  mcpServerIds: z.array(z.string()).optional(),
  /** The agent's shell on the host; honoured only in developer mode. */
  unsandboxed: z.boolean().optional(),
  planningThinkingOnly: z.boolean().optional(),
  embeddingModel: z.string().optional(),
  /** Absent counts as `llamaCPP`. */
  embeddingBackend: localBackend.optional(),
  keepModelsLoaded: z.boolean().optional(),
  /** Absent for cloud models. */
  readiness: ChatReadinessSchema.optional(),
  /** Present when a channel Answer started the turn: its result is sent as a reply. */
  answer: AgentAnswerOriginSchema.optional(),
})
export type AgentModeTurnConfig = z.infer<typeof AgentModeTurnConfigSchema>

/** Asks the window to run a tool that only the window can run. */
export interface AgentToolExecuteRequest {
  requestId: string
  sessionId: string
  /** The model's id of the call, which the window's message parts carry. */
  toolCallId: string
  toolName: string
  input: Record<string, unknown>
}

/* Capabilities */

export interface AgentCapabilityInfo {
  id: string
  label: string
  summary: string
  /** Capabilities that must be enabled together with this one. */
  requires: string[]
  /** Slash commands, with their slash. */
  commands: { command: string; description: string }[]
  /** Present when the capability can't run now. */
  unavailableReason?: string
}

export interface AgentCapabilityListingOptions {
  workspaceDir?: string
  toolSpecs?: AgentToolSpec[]
  mcpServerIds?: string[]
  embeddingModel?: string
}

/* Sessions */

/** Every field is optional, so that a file from before a field existed still reads. */
const AgentSessionSettingsSchema = z.object({
  backend: z.enum(llmBackendTypes).optional(),
  cloudProviderId: z.string().optional(),
  device: z.object({ id: z.string(), uuid: z.string().nullish() }).optional(),
  model: z.string().optional(),
  contextSize: z.number().optional(),
  /** Whether the user set the context size by hand. */
  contextSizeEdited: z.boolean().optional(),
  thinkingEnabled: z.boolean().optional(),
  planningThinkingOnly: z.boolean().optional(),
  capabilities: z.array(z.string()).optional(),
  embeddingModel: z.string().optional(),
  /** Media work goes to the media specialist as one request in words. */
  toolDelegationEnabled: z.boolean().optional(),
  builtinToolEnablement: z.record(z.string(), z.boolean()).optional(),
  builtinToolPresetEnablement: z.record(z.string(), z.boolean()).optional(),
  /** By slot: the tool's name and the media type, as in `comfyUI:image`. */
  builtinToolDefaultPresets: z.record(z.string(), z.string()).optional(),
})
export type AgentSessionSettings = z.infer<typeof AgentSessionSettingsSchema>

const AgentTaskStepSchema = z.object({ id: z.string(), prompt: z.string() })
export type AgentTaskStep = z.infer<typeof AgentTaskStepSchema>

export const AgentSessionRecordSchema = z.object({
  id: z.string(),
  workspaceDir: z.string(),
  title: z.string(),
  createdAt: z.number(),
  /** When the transcript last moved, not when the file was written. */
  updatedAt: z.number(),
  capabilities: z.array(z.string()).optional(),
  presetName: z.string().optional(),
  responseLocale: z.string().optional(),
  settings: AgentSessionSettingsSchema.optional(),
  /** The Task that the session was loaded from, saved as, or run by. */
  taskId: z.string().optional(),
  steps: z.array(AgentTaskStepSchema).optional(),
  /** `ZmbxUiMessage`s, oldest first; never looked into. */
  messages: z.array(z.unknown()),
  /** `messages` are only what a list shows of them; saving such a record leaves those of the file as they are. */
  isOutline: z.literal(true).optional(),
})
export type AgentSessionRecordWire = z.infer<typeof AgentSessionRecordSchema>

/** What the window kept by itself before there were files; each session is validated on its own. */
export const LegacyAgentSessionStateSchema = z.object({
  sessions: z.record(z.string(), z.unknown()),
  activeSessionId: z.string().nullish(),
})
export type LegacyAgentSessionState = z.infer<typeof LegacyAgentSessionStateSchema>

/** `empty`: nothing was ever written. */
export type AgentSessionBootstrap =
  | { status: 'empty' }
  | {
      status: 'ok'
      activeSessionId: string | null
      /** Many long ones come in portions, so that no page has to take them in at one stroke. */
      sessions: AgentSessionRecordWire[]
      /** What to ask for next; absent with the last portion. */
      next?: number
    }

/** The workspace folder now chosen (empty: none) and the last one of each kind. */
export const AgentWorkspaceStateSchema = z.object({
  workspaceDir: z.string(),
  lastWorkspaceByKind: z.record(z.string(), z.string()),
})
export type AgentWorkspaceState = z.infer<typeof AgentWorkspaceStateSchema>

/* Tasks. Times are milliseconds since 1970; Steps count from 1. */

const AgentTaskOutcomeSchema = z.object({
  kind: z.enum(['completed', 'failed', 'stopped']),
  at: z.number(),
  /** Absent when a Scheduled Run failed before it had a session. */
  sessionId: z.string().optional(),
  stepIndex: z.number().optional(),
  stepCount: z.number(),
  message: z.string().optional(),
  /** Translated only where it is shown. */
  reason: z.enum(['app-closed', 'not-started', 'download-declined']).optional(),
})
export type AgentTaskOutcome = z.infer<typeof AgentTaskOutcomeSchema>

/** The marker of a run in flight. */
const AgentTaskActiveRunSchema = z.object({
  sessionId: z.string(),
  stepIndex: z.number(),
  stepCount: z.number(),
  scheduled: z.boolean().optional(),
})
export type AgentTaskActiveRun = z.infer<typeof AgentTaskActiveRunSchema>

export const AGENT_TASK_SCHEDULE_UNITS = ['minutes', 'hours', 'days', 'weeks'] as const
export type AgentTaskScheduleUnit = (typeof AGENT_TASK_SCHEDULE_UNITS)[number]

/** Not enforced by the schema, so that one hand-edited Task can't make the whole file unreadable. */
export const MIN_SCHEDULE_MINUTES = 5

const AgentTaskScheduleSchema = z.object({
  every: z.int().min(1),
  unit: z.enum(AGENT_TASK_SCHEDULE_UNITS),
  /** The first slot; for days and weeks it also fixes the time of day. */
  startAt: z.number(),
  enabled: z.boolean(),
})
export type AgentTaskSchedule = z.infer<typeof AgentTaskScheduleSchema>

export const AgentTaskSchema = z.object({
  id: nonEmpty,
  name: z.string(),
  workspaceDir: z.string(),
  /** The choices that each run's session starts from. */
  settingsTemplate: AgentSessionSettingsSchema,
  steps: z.array(AgentTaskStepSchema),
  createdAt: z.number(),
  updatedAt: z.number(),
  lastOutcome: AgentTaskOutcomeSchema.optional(),
  activeRun: AgentTaskActiveRunSchema.optional(),
  schedule: AgentTaskScheduleSchema.optional(),
  /** Present only while the Schedule is enabled. */
  nextRunAt: z.number().optional(),
})
export type AgentTask = z.infer<typeof AgentTaskSchema>

/* The game library */

/** A game of the library; times are milliseconds since 1970. */
export interface GameLibraryEntry {
  /** The folder's name, which never changes. */
  id: string
  name: string
  description: string
  /** The page to open, relative to the game's folder; `icon` likewise. */
  entry: string
  icon?: string
  published: boolean
  /** 0 when not recorded, as `updatedAt`. */
  createdAt: number
  updatedAt: number
  backend?: string
  startingModel?: string
  /** The request that started the game. */
  initialPrompt?: string
  /** Absolute paths; the entry page need not exist yet, the icon does. */
  dir: string
  entryPath: string
  iconPath?: string
  /** The icon as a `zmbx-media` URL. */
  iconUrl?: string
}

/** A row of the arcade manager: a game of the library, or a sample that the application ships. */
export interface ArcadeCatalogEntry {
  kind: 'user' | 'sample'
  id: string
  name: string
  description: string
  createdAt: number
  iconUrl?: string
  /** Whether the arcade page lists it. */
  shown: boolean
}
