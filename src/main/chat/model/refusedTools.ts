/**
 * A model server refuses a whole request for one tool that it can't use, and rarely says which. The tool is found, left out
 * of this model's requests from then on, and named to the user: a conversation can do without a tool, but not without an
 * answer.
 */
import { failure } from '../../../common/lib/codedTexts.ts'
import { parseJson } from '../../../common/lib/failureText.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { Reply, Send } from './refusal.ts'

type Body = Record<string, unknown>

interface ToolOrigin {
  tool: string
  /** As the user knows it. */
  server: string
}

export interface RefusedToolsDeps {
  /** Nothing for a tool of the application itself. */
  originOfTool(offeredName: string): Promise<ToolOrigin | undefined>
  tellRefusedTool(origin: ToolOrigin): void
}

const REFUSALS = new Set([400, 422, 500])
/** Tools that take this share of the context leave no room for a conversation. */
const FULL = 0.8

export function createToolSieve({ originOfTool, tellRefusedTool }: RefusedToolsDeps) {
  /** By model: the tools as they were described, since a server's next version may describe them otherwise. */
  const refused = new Map<string, Set<string>>()

  /** `probe`: asks the server as it is; only for one whose answers cost nothing. */
  return async function sendUsable(modelId: string, body: string, send: Send, probe?: Send): Promise<Reply> {
    const known = refused.get(modelId) ?? new Set()
    const reply = await send(known.size > 0 ? withoutTools(body, known) : body)
    if (!reply.refusal || !REFUSALS.has(reply.response.status)) return reply
    const { words, sent } = reply.refusal
    const request: Body = JSON.parse(sent)
    const tools = toolsOf(request)
    if (tools.length === 0) return reply
    if (isTooLong(words)) {
      await blameTools(tools, sent, words)
      return reply
    }
    const found = probe
      ? await findRefused(tools, request, probe)
      : tools.filter((tool, index) => isNamed(words, nameOf(tool), index))
    if (found.length === 0) return reply
    refused.set(modelId, new Set([...known, ...found.map((tool) => JSON.stringify(tool))]))
    for (const tool of found) {
      const name = nameOf(tool)
      tellRefusedTool((await originOfTool(name)) ?? { tool: name, server: 'Zembrix' })
    }
    return sendUsable(modelId, body, send, probe)
  }

  /** A new chat wouldn't help when the tools alone fill the context: the server that has most of them is to blame. */
  async function blameTools(tools: Body[], body: string, refusal: string) {
    const answer = parseJson(refusal)
    const { n_prompt_tokens: all, n_ctx: size } = isRecord(answer) && isRecord(answer.error) ? answer.error : {}
    if (typeof all !== 'number' || typeof size !== 'number') return
    const tokensIn = (letters: number) => Math.round((letters / body.length) * all)
    if (tokensIn(JSON.stringify(tools).length) < size * FULL) return
    const letters = new Map<string, number>()
    for (const tool of tools) {
      const server = (await originOfTool(nameOf(tool)))?.server
      if (server) letters.set(server, (letters.get(server) ?? 0) + JSON.stringify(tool).length)
    }
    const [largest] = [...letters].sort(([, a], [, b]) => b - a)
    if (largest) throw failure('answer/tools-too-long', { server: largest[0], needed: tokensIn(largest[1]), size })
  }
}

function toolsOf({ tools }: Body): Body[] {
  return Array.isArray(tools) ? tools.filter(isRecord) : []
}

function nameOf(tool: Body): string {
  return isRecord(tool.function) ? String(tool.function.name) : ''
}

function withoutTools(body: string, refused: ReadonlySet<string>): string {
  const request: Body = JSON.parse(body)
  const { tools: _tools, tool_choice: _choice, ...rest } = request
  const tools = toolsOf(request).filter((tool) => !refused.has(JSON.stringify(tool)))
  return JSON.stringify(tools.length > 0 ? { ...request, tools } : rest)
}

function isTooLong(refusal: string): boolean {
  return refusal.includes('exceed_context_size_error')
}

/** Providers name the tool, or its place in the list. */
function isNamed(refusal: string, name: string, index: number): boolean {
  const isAboutSchema = /schema|parameters|function_declarations/i.test(refusal)
  const place = new RegExp(`\\b(?:tools|functions|function_declarations)(?:\\[${index}\\]|\\.${index}\\b)`)
  return isAboutSchema && (new RegExp(`['"\`]${name}\\\\?['"\`]`).test(refusal) || place.test(refusal))
}

/** Halves the tools until those are left that the server doesn't take even with the shortest of questions. */
async function findRefused(tools: Body[], request: Body, probe: Send): Promise<Body[]> {
  const { tools: _tools, tool_choice: _choice, stream_options: _options, ...rest } = request
  async function takes(some: Body[]): Promise<boolean> {
    const question = { ...rest, messages: [{ role: 'user', content: 'Hi' }], max_tokens: 1, stream: false }
    const { response, refusal } = await probe(JSON.stringify({ ...question, ...(some.length > 0 && { tools: some }) }))
    await response.body?.cancel()
    return !refusal || isTooLong(refusal.words)
  }
  async function search(some: Body[]): Promise<Body[]> {
    if (await takes(some)) return []
    if (some.length === 1) return some
    const half = Math.ceil(some.length / 2)
    return [...(await search(some.slice(0, half))), ...(await search(some.slice(half)))]
  }
  const found = await search(tools)
  return found.length > 0 && (await takes([])) ? found : []
}
