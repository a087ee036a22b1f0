/** How an answer reads outside the window. Channels differ only in their markup. */
import { reasoningElapsedMsFromParts } from '../../../common/lib/chat/reasoningTimings.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { presetDisplayName } from '../presets/names.ts'
import { localFigure, t } from '../texts.ts'
import { toolLabel } from '../tools/toolLabel.ts'
import type { ImgGenPhaseInput, RawPart } from './adapter.ts'

/**
 * These get a marker with preset and prompt, unless they failed; a failed one is told in the same
 * line as any other tool.
 */
const IMAGE_TOOLS = ['tool-comfyUI', 'tool-comfyUiImageEdit']
const MEDIA_TOOLS = [...IMAGE_TOOLS, 'tool-media']

/**
 * The strings come unescaped, so each channel has to escape them itself. An empty result makes a
 * part disappear from the answer.
 */
export interface PartMarkup {
  /** `label` is absent while the model still thinks. */
  reasoning(text: string, label?: string): string
  text(markdown: string): string
  presetName(name: string): string
  prompt(text: string): string
  /**
   * Gets the one-line markers of tools. The marker of a picture is put together from `presetName`
   * and `prompt` and doesn't pass here.
   */
  marker(line: string): string
}

/**
 * Thoughts keep their place among the other parts here, each as a block of its own without a
 * label, unlike in the final text.
 */
export function renderDraft(parts: readonly RawPart[], markup: PartMarkup): string {
  return parts
    .map((part) => (part.type === 'reasoning' ? thoughts(part, markup) : renderPart(part, markup, 'using')))
    .filter(Boolean)
    .join('\n\n')
}

/** All thoughts first, as one block. */
export function renderFinal(parts: readonly RawPart[], markup: PartMarkup): string {
  const reasoning = parts.flatMap(({ type, text }) => (type === 'reasoning' && text?.trim() ? [text.trim()] : []))
  // Milliseconds to seconds with one decimal: 2500 gives `2.5`, which is shown as `2,5` in German.
  const seconds = localFigure((reasoningElapsedMsFromParts(parts) / 1000).toFixed(1))
  // The rest keeps its order. Parts with nothing to show give an empty string and are filtered out
  // below, so they leave no gap.
  const others = parts.filter(({ type }) => type !== 'reasoning').map((part) => renderPart(part, markup, 'used'))
  const thought =
    reasoning.length > 0 ? markup.reasoning(reasoning.join('\n\n'), t('CHANNEL_THOUGHT', { seconds })) : ''
  return [thought, ...others].filter(Boolean).join('\n\n')
}

function thoughts({ text = '' }: RawPart, markup: PartMarkup): string {
  return text.trim() && markup.reasoning(text.trim())
}

/**
 * `tense` comes from the caller, not from the part's state: a draft says "using" even of a tool
 * that has finished, and a final text says "used" of each that didn't fail.
 */
function renderPart(part: RawPart, markup: PartMarkup, tense: 'using' | 'used'): string {
  if (part.type === 'text') {
    // Trimmed after the removal, so that a text made of nothing but a media address vanishes with
    // its paragraph.
    const text = stripZmbxMediaReferences(part.text ?? '').trim()
    return text && markup.text(text)
  }
  if (IMAGE_TOOLS.includes(part.type) && !hasFailed(part)) {
    return imageMarker(part, markup, tense)
  }
  const marker = renderGenericToolMarker(part, tense)
  return marker ? markup.marker(marker) : ''
}

function imageMarker({ input, state }: RawPart, markup: PartMarkup, tense: 'using' | 'used'): string {
  // Input that isn't an object counts as empty, and without preset and prompt there is nothing to
  // tell yet.
  const { workflow, prompt } = isRecord(input) ? input : {}
  if (!workflow && !prompt) return ''
  // The sign follows the state, the words follow `tense`. So a draft can show ✅ beside
  // "Generating" once the picture is there.
  const sign = state === 'output-available' ? '✅' : '🎨'
  const title = workflow
    ? t(tense === 'using' ? 'CHANNEL_GENERATING_WITH' : 'CHANNEL_GENERATED_WITH', {
        name: markup.presetName(presetDisplayName(String(workflow))),
      })
    : t(tense === 'using' ? 'CHANNEL_GENERATING' : 'CHANNEL_GENERATED')
  return `${sign} ${title}${prompt ? `\n${markup.prompt(String(prompt))}` : ''}`
}

/** Tools that make media tell some failures in their output. */
function hasFailed({ type, state, output }: RawPart): boolean {
  // Only an explicit `false` counts; output without `success` is no failure.
  const isTold = MEDIA_TOOLS.includes(type) && isRecord(output) && output.success === false
  return state === 'output-error' || isTold
}

/** One line for a tool; nothing for what isn't one, and for those that have a marker of their own. */
function renderGenericToolMarker(part: RawPart, tense: 'using' | 'used'): string | null {
  const isTool = part.type.startsWith('tool-') || part.type === 'dynamic-tool'
  if (!isTool || (IMAGE_TOOLS.includes(part.type) && !hasFailed(part))) return null
  // A dynamic tool has its name in a field of its own, the others carry it in their type, as in
  // `tool-searchWeb`.
  const label = toolLabel(part.type === 'dynamic-tool' ? (part.toolName ?? 'tool') : part.type)
  if (hasFailed(part)) return t('CHANNEL_TOOL_FAILED', { tool: label })
  return t(tense === 'using' ? 'CHANNEL_TOOL_USING' : 'CHANNEL_TOOL_USED', { tool: label })
}

/* References to media that only this window can open */

const REFERENCE = String.raw`zmbx-media://[^\s)\]>»]+`
/**
 * A verb with optional words around it, from a bare `view` to `you can view the image here`.
 */
const ACTIONS = String.raw`(?:you\s+can\s+)?(?:view|see|find|open|download|access|check\s+it\s+out)(?:\s+(?:it|the\s+(?:generated\s+image|image|file|photo|result)))?(?:\s+(?:here|at|out))?`
const HERE = String.raw`here['’]?s?\s+(?:the\s+)?(?:generated\s+image|image|link|file|url|photo|result)`
const PLACES = String.raw`available(?:\s+(?:at|here))?|saved\s+(?:to|at)|stored\s+at|link|image|file|url|photo|path|location`
const LEAD_IN = new RegExp(
  String.raw`[(\[<«\s]?(?:${ACTIONS}|${HERE}|${PLACES})(?:\s*[:=])?(?:\s*[(<\[«])?\s*${REFERENCE}(?:\s*[)\]>»])?`,
  'gi',
)

export function stripZmbxMediaReferences(text: string): string {
  // Such a text is returned exactly as it is. Past this point blanks are tidied in the whole text,
  // not only around an address.
  if (!text.includes('zmbx-media://')) return text
  return (
    text
      .replace(/!?\[[^\][]*\]\(zmbx-media:\/\/[^)\s]+\)/g, '')
      .replace(LEAD_IN, '')
      .replace(/zmbx-media:\/\/[^\s)\]]+/g, '')
      .replace(/\(\s*\)|\[\s*\]|<\s*>/g, '')
      // First, since the next two would look at each blank of a long row anew.
      .replace(/[ \t]{2,}/g, ' ')
      .replace(/[ \t]+(?=[,.!?;])/g, '')
      .replace(/[ \t]+(?=\n)/g, '')
      .replace(/\n{3,}/g, '\n\n')
      .trim()
  )
}

/** What a picture's run is doing; for channels whose emphasis is a pair of signs. */
export function renderImgGenPhase(
  { presetName, state, step }: ImgGenPhaseInput,
  { emphasize, escape }: { emphasize(text: string): string; escape(text: string): string },
): string {
  switch (state) {
    case 'install_workflow_components':
      return t('CHANNEL_PHASE_INSTALL')
    case 'load_workflow_components':
      return t('CHANNEL_PHASE_COMPONENTS')
    case 'load_model':
    case 'load_model_components':
      return t('CHANNEL_PHASE_MODEL')
    case 'generating':
      // The step's name comes from outside the translated texts, so it is escaped for the channel.
      return step ? `✨ ${escape(step)}` : t('CHANNEL_PHASE_GENERATING')
    case 'image_out':
      return t('CHANNEL_PHASE_FINALIZING')
    // A state not named above also reads as preparing, the only phase that names the preset.
    default:
      return t('CHANNEL_PHASE_PREPARING', { name: emphasize(presetName) })
  }
}

/** Back from the Home Agent's small HTML texts, whose tags have gone. */
export function decodeEntities(text: string): string {
  // The ampersand comes last, so that each entity is decoded once: `&amp;lt;` gives `&lt;` and not
  // `<`.
  return text
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&#39;', "'")
    .replaceAll('&amp;', '&')
}
