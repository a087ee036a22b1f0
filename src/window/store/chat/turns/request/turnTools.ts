/**
 * Which tools a turn may call. Only their descriptions are made here; the main process has the bodies. A tool that can't
 * serve is left out, and an MCP server that doesn't answer costs only its own tools.
 */
import { offeredMcpToolName } from '../../../../../common/lib/chat/tools/offeredToolName.ts'
import { isToolEnabled } from '../../../../../common/lib/chat/tools/toolEnablement.ts'
import { serializeToolSet, type DescribedTool } from '../../../../../common/lib/chat/tools/toolSpecs.ts'
import type { ChatToolSpec } from '../../../../../common/types/chat.ts'
import type { McpServerInfo } from '../../../../../common/types/mcp.ts'
import type { ZmbxToolName } from '../../../../../common/types/message.ts'
import { laterStores } from '../../../../parts/laterStores.ts'
import { useProductMode } from '../../../productMode.ts'
import { chatTools } from '../../chatTools.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../../conversationNames.ts'
import type { ChatTurnSettings } from './turnSettings.ts'

/** Tools of a modelling program's server that need accounts elsewhere, and would only fill the context. */
const UNWANTED_MCP_TOOLS = /hyper3d|rodin|sketchfab|hunyuan|polyhaven/i

export async function resolveTurnTools(turn: ChatTurnSettings): Promise<ChatToolSpec[]> {
  if (!takesTools(turn)) return []
  const builtIn = turn.settings.zmbxToolsEnabled ? serializeToolSet(builtInTools(turn)) : []
  const canSearch = !builtIn.some(({ name }) => name === 'searchWeb') || (await hasSearchService())
  return [
    ...builtIn.filter(({ name }) => name !== 'searchWeb' || canSearch),
    ...(turn.settings.mcpToolsEnabled ? await mcpTools() : []),
  ]
}

/** Whether the model may look at a window: then it needs its eyes, though nobody sends it a picture. */
export function mayCaptureScreenshot(turn: ChatTurnSettings): boolean {
  return takesTools(turn) && turn.settings.zmbxToolsEnabled && offeredTools(turn).captureScreenshot
}

function takesTools({ modelSupportsToolCalling }: ChatTurnSettings): boolean {
  return useProductMode().toolCallingAllowed && modelSupportsToolCalling
}

function builtInTools(turn: ChatTurnSettings): Record<string, DescribedTool> {
  const { zmbxTools, homeAgentTools } = chatTools
  const isOffered: Record<string, boolean> = offeredTools(turn)
  const tools = Object.entries(zmbxTools(turn.settings)).filter(([name]) => isOffered[name])
  return { ...Object.fromEntries(tools), ...(turn.preset?.name === HOME_AGENT_CHAT_PRESET_NAME && homeAgentTools) }
}

function offeredTools({
  settings,
  modelSupportsVision,
  screenshotWindow,
}: ChatTurnSettings): Record<ZmbxToolName, boolean> {
  const { speech } = laterStores
  const isOn = (name: ZmbxToolName) => isToolEnabled(settings.builtinToolEnablement, name)
  const creates = isOn('comfyUI') && chatTools.createToolRepairData(settings) !== undefined
  const edits = isOn('comfyUiImageEdit') && chatTools.createEditToolRepairData(settings) !== undefined
  const browses = isOn('browseWeb')
  // One specialist stands in for both media tools, and runs them itself.
  const delegates = settings.toolDelegationEnabled
  return {
    comfyUI: creates && !delegates,
    comfyUiImageEdit: edits && !delegates,
    media: delegates && (creates || edits),
    visualizeObjectDetections: isOn('visualizeObjectDetections'),
    captureScreenshot: isOn('captureScreenshot') && screenshotWindow !== null && modelSupportsVision,
    searchWeb: browses,
    browseWeb: browses,
    interactWithWebPage: browses,
    screenshotWebPage: browses && modelSupportsVision,
    synthesizeTextToSpeech: isOn('synthesizeTextToSpeech') && speech?.synthesizeToolAvailable === true,
    transcribeAudio: isOn('transcribeAudio') && speech?.transcriptionAvailable === true,
  }
}

/** Without one each search would fail, and small models take the failure for their answer. */
async function hasSearchService(): Promise<boolean> {
  const settings = await attempt('Failed to read the settings:', () => hostApi.getLocalSettings())
  return settings?.webSearchAddress !== ''
}

async function mcpTools(): Promise<ChatToolSpec[]> {
  const servers = await attempt('Failed to list MCP servers:', () => hostApi.mcp.listServers())
  const tools = await Promise.all((servers ?? []).map((server) => soon(server.id, toolsOfServer(server))))
  return tools.flat()
}

/** The turn goes on without the tools of a server that takes longer to name them. */
const LONGEST_WAIT_MS = 3000

/** Servers that a turn has waited for in vain: the next ones don't, until they are there. */
const late = new Set<string>()

function soon(id: string, tools: Promise<ChatToolSpec[]>): Promise<ChatToolSpec[]> {
  return new Promise((resolve) => {
    const giveUp = () => {
      late.add(id)
      resolve([])
    }
    const timer = setTimeout(giveUp, late.has(id) ? 0 : LONGEST_WAIT_MS)
    void tools.then(resolve).finally(() => {
      clearTimeout(timer)
      late.delete(id)
    })
  })
}

/** Servers whose tools a turn has had: one that has ended by itself since is started again. */
const used = new Set<string>()

async function toolsOfServer({ id, name: serverName }: McpServerInfo): Promise<ChatToolSpec[]> {
  const status = await attempt(`Failed to get MCP server status for ${id}:`, () => hostApi.mcp.getServerStatus(id))
  const isOnItsWay = status?.state === 'starting' || (status?.state === 'error' && used.delete(id))
  const now = isOnItsWay
    ? await attempt(`Failed to start the MCP server ${id}:`, () => hostApi.mcp.startServer(id))
    : status
  if (now?.state !== 'running') return []
  used.add(id)
  const tools = await attempt(`Failed to list MCP tools for ${id}:`, () => hostApi.mcp.listServerTools(id))
  return (tools ?? [])
    .filter(({ name }) => !UNWANTED_MCP_TOOLS.test(name))
    .map(({ name, description, inputSchema }) => ({
      name: offeredMcpToolName(id, name),
      description: description || `${serverName} tool: ${name}`,
      inputSchema: { ...inputSchema, properties: inputSchema.properties ?? {}, additionalProperties: false },
    }))
}

async function attempt<Answer>(complaint: string, ask: () => Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await ask()
  } catch (error) {
    console.error(complaint, error)
    return undefined
  }
}
