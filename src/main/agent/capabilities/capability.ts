/**
 * A capability is what the user switches on for an agent: tools, skills that teach them, hooks and slash commands. How to
 * add one: a module here that makes an `AgentCapability`, and its place in catalog.ts.
 */
import type { ExtensionAPI } from '@mariozechner/pi-coding-agent'
import type { LocalLlmBackend } from '../../../common/lib/chat/localServices.ts'
import type { AgentToolSpec } from '../../../common/types/agent.ts'
import type { ChatModelConfig, MediaAgentCatalog } from '../../../common/types/chat.ts'
import type { AgentTool } from '../tools/agentTool.ts'
import type { SkillSource } from '../tools/skills.ts'

/** The session that a capability is built for. */
export interface CapabilityHost {
  sessionId: string
  /** The real path, without symbolic links. */
  workspaceDir: string
  /** What the window offers: media and speech tools. */
  toolSpecs: AgentToolSpec[]
  /** Present when the window offers to delegate media work. */
  mediaAgent?: MediaAgentCatalog
  chatModel?: ChatModelConfig
  /** The application's own folder for agents. */
  agentDir: string
  /** Where the agent reads its skills. */
  skillsRoot: string
  /** In tokens. */
  contextWindow?: number
  embeddingModel?: string
  embeddingBackend?: LocalLlmBackend
  /** Media runs leave the loaded models where they are. */
  keepModelsLoaded: boolean
}

/** What ends the thinking of users who want it only while the agent plans: the written plan, or the first written file. */
export type PlanningEnd = 'plan-file' | 'first-write'

interface CapabilityCommand {
  /** With its slash. */
  command: string
  description: string
}

/** Makes the session its own: the preset's instructions are the whole prompt, and only these file tools remain. */
interface OwnSession {
  baseTools: string[]
  /** Relative to the workspace; the only files that may be written. */
  writableFiles?: string[]
}

export interface AgentCapability {
  id: string
  label: string
  /** One line, for the settings and for a model that hasn't loaded the capability yet. */
  summary: string
  /** Switched on together with this one. */
  requires?: string[]
  skills?: SkillSource[]
  /** Skills that depend on the session. */
  buildSkills?(host: CapabilityHost): SkillSource[] | Promise<SkillSource[]>
  commands?: CapabilityCommand[]
  /** Nothing when their server didn't start. `signal`: the turn that builds the session has ended. */
  buildTools?(host: CapabilityHost, signal?: AbortSignal): AgentTool[] | undefined | Promise<AgentTool[] | undefined>
  /** Hooks and slash commands; called when the session's extensions load. */
  extend?(api: ExtensionAPI, host: CapabilityHost): void
  /** Its tools come from a server that doesn't run. */
  isDown?(): boolean
  /** Why it can't be used now. */
  unavailableReason?(host: CapabilityHost): string | undefined
  /** May wait until the model asks for it when a small context has no room for all tools. */
  lazyEligible?: boolean
  ownSession?: OwnSession
  planningEnd?: PlanningEnd
  /** Splits the first turn: the model is asked for a plan, then gets this text as the go-ahead. */
  planHandoff?: string
}

export interface ResolvedCapability {
  capability: AgentCapability
  tools: AgentTool[]
  skills: SkillSource[]
  /** Its server didn't start in time. */
  wasDown: boolean
}

/** The share of the context window that the descriptions of all tools may take. */
const TOOL_SHARE = 0.25
const LETTERS_IN_TOKEN = 4

/** The requested capabilities and those that they require, in the order of the catalog. */
export function expandCapabilityIds(catalog: AgentCapability[], requested: string[]): string[] {
  const byId = new Map(catalog.map((capability) => [capability.id, capability]))
  const wanted = new Set<string>()
  const left = [...requested]
  for (const id of left) {
    const capability = byId.get(id)
    if (!capability || wanted.has(id)) continue
    wanted.add(id)
    left.push(...(capability.requires ?? []))
  }
  return catalog.map(({ id }) => id).filter((id) => wanted.has(id))
}

export function estimateToolTokens(tools: Pick<AgentTool, 'name' | 'description' | 'parameters'>[]): number {
  const letters = tools.reduce((sum, tool) => sum + lettersOf(tool), 0)
  return Math.ceil(letters / LETTERS_IN_TOKEN)
}

/** Loading tools later makes a local server read the whole conversation again, so only a lack of room justifies it. */
export function shouldDeferCapabilityTools(contextWindow: number | undefined, toolTokens: number): boolean {
  return contextWindow !== undefined && contextWindow > 0 && toolTokens > contextWindow * TOOL_SHARE
}

export function shapesSession({ ownSession, planningEnd, planHandoff }: AgentCapability): boolean {
  return ownSession !== undefined || planningEnd !== undefined || planHandoff !== undefined
}

function lettersOf({ name, description, parameters }: Pick<AgentTool, 'name' | 'description' | 'parameters'>): number {
  try {
    return name.length + (description?.length ?? 0) + JSON.stringify(parameters ?? {}).length
  } catch {
    return 0
  }
}
