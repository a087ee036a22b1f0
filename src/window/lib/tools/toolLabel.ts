/** What a tool is called where people read it: on the cards of a transcript and in the messages of remote channels. */
import { MCP_TOOL_PREFIX } from '../../../common/lib/chat/tools/toolParts.ts'
import { t, type MessageKey } from '../texts.ts'

const LABELS: Record<string, MessageKey> = {
  comfyUI: 'CLOSE_ITEM_IMAGE_GEN',
  comfyUiImageEdit: 'CLOSE_ITEM_IMAGE_EDIT',
  visualizeObjectDetections: 'CHAT_DETECTIONS_IMAGE',
  captureScreenshot: 'SETTINGS_TOOLS_SCREENSHOT',
  searchWeb: 'CHAT_WEB_SEARCH',
  browseWeb: 'CHAT_WEB_PAGE',
  interactWithWebPage: 'CHAT_WEB_PAGE',
  screenshotWebPage: 'CHAT_WEB_SCREENSHOT_IMAGE',
  synthesizeTextToSpeech: 'SETTINGS_TOOLS_TTS',
  transcribeAudio: 'CHAT_TOOL_TRANSCRIBE_AUDIO',
  getHomeAgentSettings: 'CHAT_TOOL_READ_SETTINGS',
  listHomeAgentModels: 'CHAT_TOOL_LIST_MODELS',
  configureHomeAgent: 'CHAT_TOOL_CHANGE_SETTINGS',
}

/** Takes a tool's name, or the type of its part, `tool-` in front. A name that isn't known is shown as it is. */
export function toolLabel(tool: string): string {
  const name = tool.replace(/^tool-/, '')
  if (Object.hasOwn(LABELS, name)) return t(LABELS[name]!)
  const [server, ...rest] = name.startsWith(MCP_TOOL_PREFIX) ? name.slice(MCP_TOOL_PREFIX.length).split('__') : []
  return server && rest.length > 0 ? `${server}: ${rest.join('__')}` : name
}
