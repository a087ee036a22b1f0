/** What a tool is called where people read it: on the cards of a transcript and in the messages of remote channels. */
import { MCP_TOOL_PREFIX } from './toolParts.ts'

const LABELS: Record<string, string> = {
  comfyUI: 'create media',
  comfyUiImageEdit: 'edit image',
  media: 'media',
  visualizeObjectDetections: 'mark objects',
  captureScreenshot: 'take screenshot',
  searchWeb: 'search the web',
  browseWeb: 'open web page',
  interactWithWebPage: 'use web page',
  screenshotWebPage: 'capture web page',
  synthesizeTextToSpeech: 'speak',
  transcribeAudio: 'transcribe audio',
  getHomeAgentSettings: 'read settings',
  listHomeAgentModels: 'list models',
  configureHomeAgent: 'change settings',
}

/** Takes a tool's name, or the type of its part, `tool-` in front. A name that isn't known is shown as it is. */
export function toolDisplayLabel(tool: string): string {
  const name = tool.replace(/^tool-/, '')
  if (Object.hasOwn(LABELS, name)) return LABELS[name]!
  const [server, ...rest] = name.startsWith(MCP_TOOL_PREFIX) ? name.slice(MCP_TOOL_PREFIX.length).split('__') : []
  return server && rest.length > 0 ? `${server}: ${rest.join('__')}` : name
}
