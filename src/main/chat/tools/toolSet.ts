/**
 * The tools of a turn. The window decides which ones a turn offers and describes them; every body runs here and is found
 * by its name. A tool without a body is left out: a model that hears of it would rely on it.
 */
import {
  dynamicTool,
  jsonSchema,
  NoSuchToolError,
  tool,
  type ModelMessage,
  type Schema,
  type ToolCallRepairFunction,
  type ToolSet,
} from 'ai'
import { abortable } from '../../../common/lib/abortable.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { awaitToolExecute } from '../../../common/lib/chat/tools/awaitToolExecute.ts'
import { MCP_TOOL_PREFIX } from '../../../common/lib/chat/tools/toolParts.ts'
import { createToolInputCheck, plainToolSchema } from '../../../common/lib/chat/tools/toolSchema.ts'
import { repairWorkflowToolInput } from '../../../common/lib/chat/tools/workflowToolInput.ts'
import type { ChatToolSpec, ChatTurnRequest } from '../../../common/types/chat.ts'
import { toolModelOutput } from './toolModelOutput.ts'

/** The turn that a tool runs for. */
export interface ChatToolContext {
  request: ChatTurnRequest
  turnId: string
  abortSignal: AbortSignal
  readMedia(url: string): Promise<string>
}

export interface ChatToolCall {
  toolName: string
  toolCallId: string
  /** The turn's messages up to the answer that made the call. */
  messages: ModelMessage[]
  abortSignal: AbortSignal
}

/** Its input has passed the schema that the window sent. What it throws, the model reads as the call's error. */
export type ChatToolBody = (input: unknown, call: ChatToolCall, context: ChatToolContext) => unknown

export interface ChatToolBodies {
  byName: Readonly<Record<string, ChatToolBody>>
  /** For the tools of all MCP servers. */
  mcp?: ChatToolBody
}

export function buildChatTools(
  bodies: ChatToolBodies,
  context: ChatToolContext,
  pending: Map<string, Promise<unknown>>,
): ToolSet {
  const { request, abortSignal } = context
  return buildToolSet(request.tools, { abortSignal, pending }, (name) => {
    const body = findBody(bodies, name)
    return body && ((input, call) => body(input, call, context))
  })
}

interface ToolSetOptions {
  abortSignal: AbortSignal
  /** Gets each call's result as soon as it runs. */
  pending: Map<string, Promise<unknown>>
}

type ToolWork = (input: unknown, call: ChatToolCall) => unknown

/** Tools that have nothing to run are left out. */
export function buildToolSet(
  specs: readonly ChatToolSpec[],
  { abortSignal: ofTurn, pending }: ToolSetOptions,
  workOf: (name: string) => ToolWork | undefined,
): ToolSet {
  const entries = specs.flatMap((spec): [string, ToolSet[string]][] => {
    const { name, description } = spec
    const work = workOf(name)
    if (!work) return []
    const definition = {
      description,
      inputSchema: checkedSchema(spec),
      toModelOutput: ({ output }: { output: unknown }) => toolModelOutput(name, output),
      execute(input: unknown, call: { toolCallId: string; messages: ModelMessage[]; abortSignal?: AbortSignal }) {
        const { toolCallId, messages, abortSignal = ofTurn } = call
        const running = execute(work, input, { toolName: name, toolCallId, messages, abortSignal })
        // A stopped turn doesn't wait for tools that take their time to end, and nobody may be left to hear of a failure.
        const result = abortable(running, abortSignal, 'The turn was stopped')
        result.catch(() => {})
        pending.set(toolCallId, result)
        return result
      },
    }
    return [[name, name.startsWith(MCP_TOOL_PREFIX) ? dynamicTool(definition) : tool(definition)]]
  })
  return Object.fromEntries(entries)
}

function findBody({ byName, mcp }: ChatToolBodies, name: string): ChatToolBody | undefined {
  if (name.startsWith(MCP_TOOL_PREFIX)) return mcp
  return Object.hasOwn(byName, name) ? byName[name] : undefined
}

async function execute(work: ToolWork, input: unknown, call: ChatToolCall): Promise<unknown> {
  try {
    return await awaitToolExecute(work(input, call))
  } catch (error) {
    throw new ToolFailure(extractMessage(error), { cause: error })
  }
}

/** Its text stands alone on the tool's card and before the model, without "Error:" in front. */
class ToolFailure extends Error {
  override name = ''
}

/** A wrong or missing workflow becomes a run of the default one, and an input of nothing an empty one. */
export function repairChatToolCall(repairData: ChatTurnRequest['repairData']): ToolCallRepairFunction<ToolSet> {
  return async ({ toolCall, error }) => {
    const { toolName } = toolCall
    if (NoSuchToolError.isInstance(error)) return null
    // So some models call a tool that needs no input.
    if (toolCall.input.trim() === 'null') return { ...toolCall, input: '{}' }
    if (toolName !== 'comfyUI' && toolName !== 'comfyUiImageEdit') return null
    const workflows = repairData?.[toolName]
    const usual = toolName === 'comfyUI' ? { batchSize: 1 } : {}
    const input = workflows && repairWorkflowToolInput(toolCall.input, workflows, usual)
    return input === undefined ? null : { ...toolCall, input }
  }
}

/** The model client itself checks nothing against a plain JSON Schema. */
function checkedSchema({ inputSchema }: ChatToolSpec): Schema {
  const check = createToolInputCheck(inputSchema)
  return jsonSchema(plainToolSchema(inputSchema), {
    validate(value) {
      const error = check(value)
      return error ? { success: false, error } : { success: true, value }
    },
  })
}
