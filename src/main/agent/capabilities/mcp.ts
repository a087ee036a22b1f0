/** The tools of one MCP server, over the connection that chat and settings use as well. */
import { z } from 'zod'
import { mcpCapabilityId } from '../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { picturesIn } from '../../../common/lib/chat/tools/filesInResults.ts'
import { offeredToolName } from '../../../common/lib/chat/tools/offeredToolName.ts'
import { readableResult } from '../../../common/lib/chat/tools/readableResult.ts'
import { createToolInputCheck, plainToolSchema } from '../../../common/lib/chat/tools/toolSchema.ts'
import { codedTextOf, labelled, told } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { Mcp } from '../../adapters/mcp/mcp.ts'
import type { EventBus } from '../../kernel/events/eventBus.ts'
import type { Orchestrator } from '../../kernel/orchestrator/orchestrator.ts'
import type { Log } from '../../observability/log.ts'
import { failedResult, jsonResult, textResult, type AgentTool, type AgentToolResult } from '../tools/agentTool.ts'
import type { SkillSource } from '../tools/skills.ts'
import type { AgentCapability, CapabilityHost } from './capability.ts'
import { whileShown, type ShownWorkDeps } from './shownWork.ts'

/**
 * A tool as the connection hands it over. Its answer is `unknown` because a server may return
 * anything; `toResult` sorts that out.
 */
export interface McpTool {
  name: string
  description?: string
  inputSchema: Record<string, unknown>
  execute(
    input: Record<string, unknown>,
    options?: { signal?: AbortSignal; onProgress?(text: string): void },
  ): Promise<unknown>
}

interface McpCapabilityDeps
  extends
    ShownWorkDeps,
    Pick<Mcp, 'getMcpServerTools' | 'getMcpServerStatus' | 'listMcpServers' | 'instructionsOf'>,
    Pick<EventBus, 'emitFailure'>,
    Pick<Orchestrator, 'withoutModel'> {
  log: Log
}

const SOURCE = 'capabilities/mcp'

/**
 * Binds the dependencies once and returns a function that makes the capability of one server.
 * Status, name and instructions are asked for when needed and not kept, so a later change to the
 * server shows.
 */
export function createMcpCapability(deps: McpCapabilityDeps) {
  const { log } = deps

  const isRunning = (serverId: string) => deps.getMcpServerStatus(serverId).state === 'running'

  /** A server that can't be reached costs its tools, never the turn. */
  async function buildTools(
    serverId: string,
    { sessionId, workspaceDir }: CapabilityHost,
    signal?: AbortSignal,
  ): Promise<AgentTool[] | undefined> {
    const server = nameOf(serverId)
    try {
      // Kept as a function so that the start begins only once `whileShown` has taken it over.
      const start = () => deps.getMcpServerTools(serverId, { signal, folder: workspaceDir })
      // A start may take a minute.
      const starting = labelled('doing/start-server', { server })
      // A running server answers without a notice. The `await` has to stay inside the `try`, or a
      // failed start would slip past the `catch`.
      const tools = await (isRunning(serverId) ? start() : whileShown(deps, sessionId, starting, start))
      log.info(`attached ${tools.length} MCP tool(s) from '${serverId}'`, SOURCE)
      return tools.map((tool) => {
        // Each later call of the tool goes through the orchestrator under this session's id, with
        // input and options passed on unchanged.
        const execute: McpTool['execute'] = (...call) => deps.withoutModel(sessionId, () => tool.execute(...call))
        // `execute` comes after the spread so that the wrapped version replaces the server's own.
        return toAgentTool(serverId, { ...tool, execute })
      })
    } catch (error) {
      const reason = extractMessage(error)
      log.warn(`failed to attach MCP server '${serverId}': ${reason}`, SOURCE)
      // When the turn was stopped, a failed start is no news to the user, so it only goes to the
      // log.
      if (!signal?.aborted) {
        deps.emitFailure({
          category: 'backend',
          code: 'backend/mcp-server-missing',
          severity: 'warning',
          ...told('mcp/missing', { server, reason: codedTextOf(error) ?? reason }),
        })
      }
      return undefined
    }
  }

  // A server without instructions gets no skill at all rather than an empty one.
  function skillsOf(serverId: string): SkillSource[] {
    const body = deps.instructionsOf(serverId)
    const description = `How to use the tools of ${nameOf(serverId)}`
    return body ? [{ name: offeredToolName(`mcp-${serverId}`), description, body }] : []
  }

  // Falls back to the id, both when the server isn't listed and when listing throws. `buildTools`
  // calls this outside its `try`, so it must not throw.
  function nameOf(serverId: string): string {
    try {
      return deps.listMcpServers().find(({ id }) => id === serverId)?.name ?? serverId
    } catch {
      return serverId
    }
  }

  return (serverId: string): AgentCapability => ({
    id: mcpCapabilityId(serverId),
    label: `MCP: ${serverId}`,
    summary: `Tools from the '${serverId}' MCP server.`,
    lazyEligible: true,
    isDown: () => !isRunning(serverId),
    // After the tools: the server runs by then.
    buildSkills: () => skillsOf(serverId),
    buildTools: (host, signal) => buildTools(serverId, host, signal),
  })
}

/**
 * Joins two views of one schema: the model sees the simplified one, while the check uses the
 * original. A `maxItems: 3` may be missing from what the model sees, yet four items are still
 * turned down.
 */
function toAgentTool(serverId: string, { name, description, inputSchema, execute }: McpTool): AgentTool {
  const check = createToolInputCheck(inputSchema)
  return {
    name: offeredToolName(name),
    label: name,
    description: description ?? `MCP tool ${name} from ${serverId}`,
    parameters: onlyShown(plainToolSchema(inputSchema)),
    async execute(_id, input, signal, onUpdate) {
      // Checks before the server hears of the call. The thrown message lists what doesn't fit, so
      // that the model can correct its arguments.
      const problem = check(input)
      if (problem) throw new Error(`These arguments don't fit the tool, so nothing ran:\n${z.prettifyError(problem)}`)
      return toResult(await execute(input, { signal, onProgress: (text) => onUpdate?.(textResult(text)) }))
    },
  }
}

/**
 * The runtime bends arguments until they fit a tool's schema: the 3 of a cell that may hold texts becomes "3", and `null`
 * an empty text. So the schema is there for the model only, as JSON, and the tool checks by itself.
 */
function onlyShown(schema: Record<string, unknown>): Record<string, unknown> {
  // `defineProperty` makes `toJSON` non-enumerable, so a validator finds an empty schema, which
  // accepts everything and converts nothing. `JSON.stringify` calls `toJSON` and gets the real
  // one. A copy made by spreading would lose it and leave the model with `{}`.
  return Object.defineProperty({}, 'toJSON', { value: () => schema })
}

/** Pictures go as pictures: written out, one would fill the model's whole context. */
function toResult(answer: unknown): AgentToolResult {
  const read = readableResult(answer)
  // Without a list of content there are no parts to sort, so the whole answer goes out as JSON.
  if (!isRecord(read) || !Array.isArray(read.content)) return jsonResult(read)
  const resultOf = read.isError === true ? failedResult : jsonResult
  // Asks the same function that collects the pictures below, one part at a time, so what is cut
  // from the text is what gets added as a picture.
  const isPicture = (part: unknown) => picturesIn({ content: [part] }).length > 0
  // Only the pictures leave the record. Other fields, such as `structuredContent`, stay in the
  // text.
  const { content, details } = resultOf({ ...read, content: read.content.filter((part) => !isPicture(part)) })
  return { content: [...content, ...picturesIn(answer).map(pictureOf)], details }
}

/**
 * Splits 'data:image/png;base64,AAAA' into the type 'image/png' and the data 'AAAA'. The `s` flag
 * lets the data contain line breaks, and a text of another form gives two empty strings instead of
 * an error.
 */
function pictureOf(dataUri: string): AgentToolResult['content'][number] {
  const [, mimeType = '', data = ''] = /^data:([^;]+);base64,(.*)$/s.exec(dataUri) ?? []
  return { type: 'image', data, mimeType }
}
