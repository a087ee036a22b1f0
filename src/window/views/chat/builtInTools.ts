/** What the cards of built-in tools say and show, from whatever of a call has arrived. */
import { isZmbxChatToolPart, toolPartNameOf } from '../../../common/lib/chat/toolParts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { toolInputRecord } from '../../components/chat/messageParts.ts'
import type { ToolCall } from '../../components/chat/toolCard.ts'

export interface ToolDrawing {
  /** A line of words; `name` is set in bold behind it. */
  text?: string
  name?: string
  /** What the tool was asked for, in the model's words. */
  request?: string
  image?: { url: string; alt: string }
  problem?: string
}

const OWN_CARDS = new Set([
  'comfyUI',
  'comfyUiImageEdit',
  'media',
  'visualizeObjectDetections',
  'captureScreenshot',
  'screenshotWebPage',
  'synthesizeTextToSpeech',
])

export function hasOwnCard(part: unknown): boolean {
  return isZmbxChatToolPart(part, OWN_CARDS)
}

/** Nothing for a call that ended without anything to show. */
export function drawTool(part: ToolCall): ToolDrawing {
  const input = toolInputRecord(part)
  const isRunning = part.state === 'input-streaming' || part.state === 'input-available'
  const output = part.state === 'output-available' && isRecord(part.output) ? part.output : {}
  switch (toolPartNameOf(part)) {
    case 'comfyUI':
      return drawWorkflow(part, 'Generating')
    case 'comfyUiImageEdit':
      return drawWorkflow(part, 'Editing')
    case 'media': {
      const problem = output.success === false ? words(output.message) || 'Media generation failed.' : failure(part)
      if (part.state === 'input-streaming' && !input.request) return { text: 'Creating media…' }
      return { text: 'Creating media:', request: words(input.request), problem }
    }
    case 'visualizeObjectDetections':
      if (isRunning) return { text: 'Visualizing object detections...' }
      return { image: picture(output.annotatedImageUrl, 'Annotated image with object detections') }
    case 'captureScreenshot': {
      if (isRunning) return { text: 'Capturing screenshot...' }
      const name = words(output.windowName) || 'window'
      const image = picture(output.dataUri, `Screenshot of ${name}`)
      return image ? { text: 'Captured screenshot of', name, image } : {}
    }
    case 'screenshotWebPage': {
      if (isRunning) return { text: 'Capturing web page...' }
      const image = picture(output.dataUri, 'Screenshot of the web page')
      return image ? { text: 'Captured web page', image } : {}
    }
    default:
      return isRunning ? { text: 'Synthesizing speech…' } : {}
  }
}

function drawWorkflow(part: ToolCall, doing: string): ToolDrawing {
  const { workflow, prompt } = toolInputRecord(part)
  if (part.state === 'input-streaming' && !workflow) return { text: `${doing}…` }
  return {
    text: `${doing} using the preset`,
    name: words(workflow) || 'unknown',
    request: words(prompt),
    problem: failure(part),
  }
}

function failure({ state, errorText }: ToolCall): string | undefined {
  return state === 'output-error' ? errorText || 'Media generation failed.' : undefined
}

function picture(url: unknown, alt: string): ToolDrawing['image'] {
  return typeof url === 'string' && url !== '' ? { url, alt } : undefined
}

function words(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
