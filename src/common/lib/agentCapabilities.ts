/** The capability ids that both processes know, and the rules on what an agent turn is equipped with. */

export const WEB_CAPABILITY_ID = 'web'
export const NOTIFY_CAPABILITY_ID = 'notify'
/** What a session has when its configuration names nothing, and what a new one starts with. */
export const DEFAULT_CAPABILITY_IDS = ['media', 'web-debug', 'rag', WEB_CAPABILITY_ID, NOTIFY_CAPABILITY_ID]
const MCP_CAPABILITY_PREFIX = 'mcp:'
export const GAME_STUDIO_ID = 'game-studio'
export const GAME_STUDIO_QUICK_ID = 'game-studio-quick'
/** The capabilities that declare the end of a planning phase. */
export const PLANNING_PHASE_CAPABILITY_IDS = [GAME_STUDIO_ID, GAME_STUDIO_QUICK_ID]

/** The window's tool with which the quick game studio offers the switch to the full one. */
export const OFFER_GAME_AGENT_TOOL = 'offerGameAgent'
/** Sent to the window before document search is first used; the model never sees it as a tool. */
export const RAG_PREPARE_EMBEDDING_MODEL = 'ragPrepareEmbeddingModel'
/** The exact text by which the window recognises a turn that ended because the user declined its model's download. */
export const MODEL_DOWNLOAD_DECLINED = 'model download declined'

export function mcpCapabilityId(serverId: string): string {
  return MCP_CAPABILITY_PREFIX + serverId
}

export function mcpServerIdOf(capabilityId: string): string | undefined {
  return capabilityId.startsWith(MCP_CAPABILITY_PREFIX) ? capabilityId.slice(MCP_CAPABILITY_PREFIX.length) : undefined
}

/** An empty `capabilities` list means none; only its absence means the defaults. */
export function enabledCapabilityIds(config: { capabilities?: string[]; mcpServerIds?: string[] }): string[] {
  const asked = config.capabilities ?? [...DEFAULT_CAPABILITY_IDS, ...(config.mcpServerIds ?? []).map(mcpCapabilityId)]
  return [...new Set(asked)].sort()
}

const IMAGE_ATTACHMENT = /@"?attachments\/[^"\n\r]*\.(png|jpe?g|webp|gif|bmp)(?!\w)/i

/** Whether the prompt hands the model an attached picture, so that it needs its vision projector. */
export function promptHasImageAttachment(prompt: string): boolean {
  return IMAGE_ATTACHMENT.test(prompt)
}
