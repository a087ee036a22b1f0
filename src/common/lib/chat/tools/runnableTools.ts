/**
 * The built-in tools that the main process can run. Models are offered no other, and the settings show no other. A name that
 * is added here doesn't compile until the tool has its body in main/chat/chat.ts.
 */
import type { ZmbxToolName } from '../../../types/message.ts'

export type RunnableTool = (typeof RUNNABLE_TOOLS)[number]

export const RUNNABLE_TOOLS = [
  'comfyUI',
  'comfyUiImageEdit',
  'media',
  'visualizeObjectDetections',
  'captureScreenshot',
  'searchWeb',
  'browseWeb',
  'interactWithWebPage',
  'screenshotWebPage',
  'synthesizeTextToSpeech',
  'transcribeAudio',
] as const satisfies readonly ZmbxToolName[]

export function canRunTool(name: string): boolean {
  return RUNNABLE_TOOLS.some((tool) => tool === name)
}
