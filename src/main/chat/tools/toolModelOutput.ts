/**
 * What a model sees of the results of its tools. A picture inside a result would reach it as text, so captured screens
 * follow their results in messages of their own; generated pictures do the same (common/lib/chat/generatedImages.ts).
 */
import type { ModelMessage, ToolModelMessage, ToolResultPart } from 'ai'
import { comfyToolModelOutput } from '../../../common/lib/chat/generatedImages.ts'
import { picturesIn } from '../../../common/lib/chat/tools/filesInResults.ts'
import { slimMediaModelOutput } from '../../../common/lib/chat/tools/mediaToolOutput.ts'
import { readableResult } from '../../../common/lib/chat/tools/readableResult.ts'
import { MCP_TOOL_PREFIX } from '../../../common/lib/chat/tools/toolParts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'

const SCREENSHOT_TOOLS = new Set(['captureScreenshot', 'screenshotWebPage'])

/** The same when a result is fresh and whenever the conversation is sent again. */
export function toolModelOutput(toolName: string, output: unknown): ToolResultPart['output'] {
  if (toolName === 'comfyUI' || toolName === 'comfyUiImageEdit') return comfyToolModelOutput(output)
  if (toolName === 'media') return slimMediaModelOutput(output)
  if (SCREENSHOT_TOOLS.has(toolName) || toolName === 'visualizeObjectDetections') {
    const message = isRecord(output) && typeof output.message === 'string' ? output.message : ''
    return { type: 'text', value: message || 'Done.' }
  }
  if (typeof output === 'string') return { type: 'text', value: output }
  const value = toolName.startsWith(MCP_TOOL_PREFIX) ? readableResult(output) : output
  return { type: 'json', value: JSON.parse(JSON.stringify(value ?? null)) }
}

/** The capture in a screenshot tool's output, or the first picture that an MCP server has sent. */
export function captureOf(toolName: string | undefined, output: unknown): string | undefined {
  if (toolName === undefined || !isRecord(output)) return undefined
  if (toolName.startsWith(MCP_TOOL_PREFIX)) return picturesIn(output)[0]
  if (!SCREENSHOT_TOOLS.has(toolName)) return undefined
  return typeof output.dataUri === 'string' && output.dataUri.startsWith('data:image/') ? output.dataUri : undefined
}

/** Shows the model the captures and pictures of its calls: data URIs by call id. */
export function attachScreenshotFollowUps(
  messages: ModelMessage[],
  captures: ReadonlyMap<string, string>,
): ModelMessage[] {
  if (captures.size === 0) return messages
  return messages.flatMap((message): ModelMessage[] => {
    const content = message.role === 'tool' ? message.content.flatMap((part) => presentCapture(part, captures)) : []
    return content.length === 0 ? [message] : [message, { role: 'user', content }]
  })
}

function presentCapture(part: ToolModelMessage['content'][number], captures: ReadonlyMap<string, string>) {
  const url = part.type === 'tool-result' && captures.get(part.toolCallId)
  if (!url) return []
  const text = SCREENSHOT_TOOLS.has(part.toolName)
    ? 'Here is the captured screenshot:'
    : 'Here is the picture from the tool:'
  const mediaType = /^data:([^;]+)/.exec(url)?.[1] ?? 'image/png'
  return [
    { type: 'text' as const, text },
    { type: 'file' as const, mediaType, data: { type: 'url' as const, url: new URL(url) } },
  ]
}
