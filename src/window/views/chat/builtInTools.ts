/** What the cards of built-in tools say and show, from whatever of a call has arrived. */
import { isZmbxChatToolPart, toolPartNameOf } from '../../../common/lib/chat/tools/toolParts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { GENERATION_CANCELLED } from '../../../common/lib/media/generationCancelled.ts'
import { toolInputRecord } from '../../components/chat/messageParts.ts'
import type { ToolCall } from '../../components/chat/toolCard.ts'
import { presetDisplayName } from '../../lib/presets/names.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { asksForUnknownTool, wasStopped } from '../../lib/tools/callEnds.ts'

/**
 * All fields are optional, and an empty object means that there is nothing to draw.
 */
export interface ToolDrawing {
  /** A line of words; `name` is set in bold behind it. */
  text?: string
  name?: string
  /** What the tool was asked for, in the model's words. */
  request?: string
  image?: { url: string; alt: string }
  problem?: string
  /** What the problem is about in full, for who wants to know. */
  details?: string
}

/**
 * A name added here also needs a case in `drawTool`; without one it falls to the default there and
 * is drawn as speech.
 */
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
  // This must come before the switch: the missing tool may bear a name that has a case below, such
  // as `comfyUI`, and would then be drawn as an ordinary failed workflow.
  if (asksForUnknownTool(part)) return { problem: t('CHAT_TOOL_UNKNOWN'), details: part.errorText }
  const input = toolInputRecord(part)
  const isRunning = part.state === 'input-streaming' || part.state === 'input-available'
  // Empty unless the call has finished with a record, so the cases below can read any field in any
  // state and get undefined at worst.
  const output = part.state === 'output-available' && isRecord(part.output) ? part.output : {}
  switch (toolPartNameOf(part)) {
    case 'comfyUI':
      return drawWorkflow(part, { begun: 'CHAT_MEDIA_GENERATING', named: 'CHAT_MEDIA_GENERATING_WITH' })
    case 'comfyUiImageEdit':
      return drawWorkflow(part, { begun: 'CHAT_MEDIA_EDITING', named: 'CHAT_MEDIA_EDITING_WITH' })
    case 'media': {
      // A media call can fail in two ways: it finishes with `success: false`, or the call itself
      // ends in an error. A missing `success` doesn't count as failure. With `success: false` and
      // no message, the general text is used.
      const said = output.success === false ? words(output.message) || t('CHAT_MEDIA_FAILED') : failure(part)
      // Its step says that it was stopped.
      const problem = said === GENERATION_CANCELLED ? undefined : said
      if (part.state === 'input-streaming' && !input.request) return { text: t('CHAT_MEDIA_CREATING') }
      return { text: t('CHAT_MEDIA_CREATING_REQUEST'), request: words(input.request), problem }
    }
    case 'visualizeObjectDetections':
      if (isRunning) return { text: t('CHAT_DETECTIONS_RUNNING') }
      return { image: picture(output.annotatedImageUrl, t('CHAT_DETECTIONS_IMAGE')) }
    case 'captureScreenshot': {
      if (isRunning) return { text: t('CHAT_SCREENSHOT_RUNNING') }
      const name = words(output.windowName) || t('CHAT_SCREENSHOT_WINDOW')
      const image = picture(output.dataUri, t('CHAT_SCREENSHOT_IMAGE', { name }))
      // A call that failed, or finished without a picture, leaves `image` undefined and so draws
      // nothing, rather than claiming a capture.
      return image ? { text: t('CHAT_SCREENSHOT_DONE'), name, image } : {}
    }
    case 'screenshotWebPage': {
      if (isRunning) return { text: t('CHAT_WEB_SCREENSHOT_RUNNING') }
      const image = picture(output.dataUri, t('CHAT_WEB_SCREENSHOT_IMAGE'))
      return image ? { text: t('CHAT_WEB_SCREENSHOT_DONE'), image } : {}
    }
    default:
      return isRunning ? { text: t('CHAT_SPEECH_RUNNING') } : {}
  }
}

function drawWorkflow(part: ToolCall, doing: { begun: MessageKey; named: MessageKey }): ToolDrawing {
  const { workflow, prompt } = toolInputRecord(part)
  // While the input streams in, the preset may not have arrived yet. Once the input is complete, a
  // missing one is named as unknown: `{}` gives that name and an empty request.
  if (part.state === 'input-streaming' && !workflow) return { text: t(doing.begun) }
  return {
    text: t(doing.named),
    name: presetDisplayName(words(workflow)) || t('CHAT_MEDIA_PRESET_UNKNOWN'),
    request: words(prompt),
    problem: failure(part),
  }
}

/**
 * A call that the user stopped also ends as `output-error`, but that isn't a problem to report.
 */
function failure({ state, errorText }: ToolCall): string | undefined {
  return state === 'output-error' && !wasStopped({ state, errorText }) ? errorText || t('CHAT_MEDIA_FAILED') : undefined
}

function picture(url: unknown, alt: string): ToolDrawing['image'] {
  return typeof url === 'string' && url !== '' ? { url, alt } : undefined
}

/**
 * Model input and tool output are unchecked, so anything but a string becomes empty, which lets
 * `||` pick the fallback.
 */
function words(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
