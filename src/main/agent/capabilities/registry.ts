/**
 * What the capabilities of one session add up to. The settings list is made from the same catalog, so a tick there always
 * stands for what a session gets.
 */
import type { ExtensionFactory } from '@mariozechner/pi-coding-agent'
import { abortable } from '../../../common/lib/abortable.ts'
import { mcpCapabilityId, mcpServerIdOf } from '../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { offeredMcpToolName } from '../../../common/lib/chat/tools/offeredToolName.ts'
import type { AgentCapabilityInfo } from '../../../common/types/agent.ts'
import type { Log } from '../../observability/log.ts'
import { FILE_TOOL_NAMES } from '../toolbox/fileTools.ts'
import { stoppable } from '../tools/agentTool.ts'
import type { SkillSource } from '../tools/skills.ts'
import {
  estimateToolTokens,
  expandCapabilityIds,
  shapesSession,
  shouldDeferCapabilityTools,
  type AgentCapability,
  type CapabilityHost,
  type ResolvedCapability,
} from './capability.ts'
import { CAPABILITIES_TOOL_NAME, createCapabilitiesExtension, dormantPromptSection } from './dormantCapabilities.ts'

export interface CapabilityRegistryDeps {
  /** In the order in which their tools are registered: of two tools of one name the later one wins. */
  builtIn: AgentCapability[]
  mcpCapability(serverId: string): AgentCapability
  log: Log
}

export interface CapabilityResolution extends Pick<AgentCapability, 'ownSession' | 'planningEnd' | 'planHandoff'> {
  resolved: ResolvedCapability[]
  extensionFactories: ExtensionFactory[]
  /** All are written; announced are only those of `announcedSkillNames`. */
  skillSources: SkillSource[]
  announcedSkillNames: string[]
  dormantToolNames: string[]
  dormantIds: string[]
  dormantPromptSection: string
}

const SOURCE = 'capabilities'

export function createCapabilityRegistry({ builtIn, mcpCapability, log }: CapabilityRegistryDeps) {
  /** Servers come first, so that none can take the name of a built-in tool. */
  function capabilityCatalog(requested: string[] = []): AgentCapability[] {
    const servers = new Set(requested.map(mcpServerIdOf).filter((id) => id))
    return [...[...servers].map((id) => mcpCapability(id!)), ...builtIn]
  }

  /** Fails only for two capabilities that both want to shape the session. */
  async function resolveCapabilities(
    host: CapabilityHost,
    enabled: string[],
    signal?: AbortSignal,
  ): Promise<CapabilityResolution> {
    const catalog = capabilityCatalog(enabled)
    const wanted = expandCapabilityIds(catalog, enabled)
    // Together: MCP servers take seconds to start.
    const built = await Promise.all(
      catalog.filter(({ id }) => wanted.includes(id)).map((capability) => build(capability, host, signal)),
    )
    const resolved = withOwnNames(built.filter((entry) => entry !== undefined))
    const tokens = estimateToolTokens(resolved.flatMap(({ tools }) => tools))
    const dormant = shouldDeferCapabilityTools(host.contextWindow, tokens)
      ? resolved.filter(({ capability, tools }) => capability.lazyEligible && tools.length > 0)
      : []
    const dormantIds = dormant.map(({ capability }) => capability.id)
    const extensionFactories = resolved.map((entry) => extensionOf(entry, host))
    if (dormant.length > 0) {
      extensionFactories.push(createCapabilitiesExtension(resolved, dormant, host, log))
      const kept = dormantIds.join(', ')
      log.info(`capability tools (~${tokens} tokens) exceed the context budget; keeping ${kept} dormant`, SOURCE)
    }
    const shapers = resolved.map(({ capability }) => capability).filter(shapesSession)
    if (shapers.length > 1) {
      const ids = shapers.map(({ id }) => id).join(', ')
      throw new Error(`Capabilities ${ids} all shape the session; enable only one of them.`)
    }
    const [shape] = shapers
    return {
      resolved,
      extensionFactories,
      skillSources: resolved.flatMap(({ skills }) => skills),
      announcedSkillNames: resolved
        .filter((entry) => !dormant.includes(entry))
        .flatMap(({ skills }) => skills.map(({ name }) => name)),
      dormantToolNames: [...new Set(dormant.flatMap(({ tools }) => tools.map(({ name }) => name)))],
      dormantIds,
      dormantPromptSection: dormantPromptSection(dormant),
      ...(shape?.ownSession && { ownSession: shape.ownSession }),
      ...(shape?.planningEnd && { planningEnd: shape.planningEnd }),
      ...(shape?.planHandoff && { planHandoff: shape.planHandoff }),
    }
  }

  /** Nothing for one that can't be used: a broken capability never costs the user the whole turn. */
  async function build(
    capability: AgentCapability,
    host: CapabilityHost,
    signal?: AbortSignal,
  ): Promise<ResolvedCapability | undefined> {
    const { id } = capability
    const reason = capability.unavailableReason?.(host)
    if (reason) {
      log.info(`capability '${id}' unavailable: ${reason}`, SOURCE)
      return undefined
    }
    try {
      const building = Promise.resolve(capability.buildTools?.(host, signal))
      const tools = await abortable(building, signal, 'The turn has ended.')
      const skills = [...(capability.skills ?? []), ...((await capability.buildSkills?.(host)) ?? [])]
      const wasDown = capability.isDown !== undefined && tools === undefined
      return { capability, tools: tools ?? [], skills, wasDown }
    } catch (error) {
      log.warn(`capability '${id}' failed to build: ${extractMessage(error)}`, SOURCE)
      return undefined
    }
  }

  function listCapabilities(host: CapabilityHost, mcpServerIds: string[] = []): AgentCapabilityInfo[] {
    return capabilityCatalog(mcpServerIds.map(mcpCapabilityId))
      .filter((capability) => !shapesSession(capability))
      .map((capability) => {
        const { id, label, summary, requires = [], commands = [] } = capability
        const unavailableReason = capability.unavailableReason?.(host)
        return { id, label, summary, requires, commands, ...(unavailableReason && { unavailableReason }) }
      })
  }

  return { capabilityCatalog, resolveCapabilities, listCapabilities }
}

/**
 * A server's tool has its server's id in front when another one has the same name: two servers may both write tables, and one
 * that names its tool `bash` would get the commands that are meant for the sandbox.
 */
function withOwnNames(resolved: ResolvedCapability[]): ResolvedCapability[] {
  const names = [...FILE_TOOL_NAMES, CAPABILITIES_TOOL_NAME, ...resolved.flatMap(({ tools }) => tools.map(nameOf))]
  const isShared = (name: string) => names.indexOf(name) !== names.lastIndexOf(name)
  return resolved.map((entry) => {
    const server = mcpServerIdOf(entry.capability.id)
    if (server === undefined) return entry
    const tools = entry.tools.map((tool) =>
      isShared(tool.name) ? { ...tool, name: offeredMcpToolName(server, tool.name) } : tool,
    )
    return { ...entry, tools }
  })
}

function nameOf({ name }: { name: string }): string {
  return name
}

function extensionOf({ capability, tools }: ResolvedCapability, host: CapabilityHost): ExtensionFactory {
  return (api) => {
    for (const tool of tools) api.registerTool(stoppable(tool))
    capability.extend?.(api, host)
  }
}
