/** What help mode says about each control, and which control a click in help mode means. */
import type { Preset } from '../../../common/types/preset.ts'
import { extendedDescriptionText, presetText } from '../../lib/presets/texts.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { useOemBranding } from '../oemBranding.ts'

/**
 * Finished text in the user's language, ready to be shown.
 */
export interface HelpTopic {
  title: string
  /** Plain text; line breaks are kept. */
  body: string
}

/**
 * The same two fields holding message keys instead of texts, so the table below can be built once
 * and translated when a topic is opened.
 */
type FixedTopic = Record<keyof HelpTopic, MessageKey>

/**
 * These ids must match the elements on the page: `resolveHelpTarget` builds its selector from
 * them, and the tour points at the toggle.
 */
export const HELP_TOGGLE_ID = 'contextual-help-toggle'
export const HELP_PANEL_ID = 'contextual-help-panel'

/**
 * Shared by a button and the sidebar it belongs to, so both give the same help.
 */
const APP_SETTINGS: FixedTopic = { title: 'WINDOW_APP_SETTINGS', body: 'HELP_APP_SETTINGS' }
const MODE_SETTINGS: FixedTopic = { title: 'HELP_MODE_SETTINGS_TITLE', body: 'HELP_MODE_SETTINGS' }

/** What each control is for, by its id. */
export const HELP_TOPICS: Record<string, FixedTopic> = {
  'prompt-input': { title: 'INPUT_PROMPT', body: 'HELP_PROMPT' },
  'plus-icon': { title: 'HELP_ATTACH_TITLE', body: 'HELP_ATTACH' },
  'mode-buttons': { title: 'PROMPT_MODES', body: 'HELP_MODES' },
  'mode-button-chat': { title: 'MODE_CHAT', body: 'HELP_MODE_CHAT' },
  'mode-button-audio': { title: 'MODE_AUDIO', body: 'HELP_MODE_AUDIO' },
  'mode-button-imageGen': { title: 'MODE_IMAGE_GEN', body: 'HELP_MODE_IMAGE_GEN' },
  'mode-button-imageEdit': { title: 'MODE_IMAGE_EDIT', body: 'HELP_MODE_IMAGE_EDIT' },
  'mode-button-video': { title: 'MODE_VIDEO', body: 'HELP_MODE_VIDEO' },
  'send-button': { title: 'PROMPT_SEND', body: 'HELP_SEND' },
  'camera-button': { title: 'HELP_CAMERA_TITLE', body: 'HELP_CAMERA' },
  'microphone-button': { title: 'HELP_MICROPHONE_TITLE', body: 'HELP_MICROPHONE' },
  'advanced-settings-button': MODE_SETTINGS,
  'advanced-settings-sidebar': MODE_SETTINGS,
  'app-settings-button': APP_SETTINGS,
  'app-settings-sidebar': APP_SETTINGS,
  'show-history-button': { title: 'COM_HISTORY', body: 'HELP_HISTORY' },
  'preset-selector': { title: 'HELP_PRESETS_TITLE', body: 'HELP_PRESETS' },
}

/**
 * `element` is the one that carries the help, which may be an ancestor of what was clicked. `kind`
 * tells which names come with it.
 */
export type HelpTarget = { element: HTMLElement } & (
  | { kind: 'variant'; presetName: string; variantName: string }
  | { kind: 'preset'; presetName: string }
  | { kind: 'topic'; topicId: string }
)

/** The nearest element around the target that has help; null when there is none, and inside help mode's own controls. */
export function resolveHelpTarget(target: EventTarget | null): HelpTarget | null {
  // The document and the window are event targets but not elements, and have no `closest`.
  // Skipping the toggle and the panel leaves clicks there to help mode's own controls.
  if (!(target instanceof Element) || target.closest(`#${HELP_TOGGLE_ID}, #${HELP_PANEL_ID}`)) return null
  for (let element: Element | null = target; element; element = element.parentElement) {
    // An icon's SVG nodes are not HTMLElements, so they are passed over and the walk goes on to
    // the button around them.
    const help = element instanceof HTMLElement ? helpOf(element) : null
    if (help) return help
  }
  return null
}

function helpOf(element: HTMLElement): HelpTarget | null {
  const { zmbxPresetName: presetName, zmbxVariantName: variantName, zmbxHelp } = element.dataset
  // The order matters: an element with both names would otherwise be taken for the whole preset. A
  // variant name alone is not enough and falls through to the topic.
  if (presetName && variantName) return { element, kind: 'variant', presetName, variantName }
  if (presetName) return { element, kind: 'preset', presetName }
  // The explicit attribute beats the id. If it names no topic, the id is not tried and the search
  // moves on to the parent.
  const topicId = zmbxHelp ?? element.id
  return Object.hasOwn(HELP_TOPICS, topicId) ? { element, kind: 'topic', topicId } : null
}

/** A chat preset and a media preset may share a name. */
export function findPresetByName(presets: Preset[], name: string, preferredType: Preset['type']): Preset | null {
  const named = presets.filter((preset) => preset.name === name)
  // Falls back to the first preset of that name when none has the preferred type.
  return named.find(({ type }) => type === preferredType) ?? named[0] ?? null
}

/**
 * `name` is only used when the preset is null, so that the panel can still say which one was
 * meant.
 */
export function helpTopicFromPreset(preset: Preset | null, name: string): HelpTopic {
  if (!preset) return missingPreset(name)
  const description = presetText(preset.description)
  const extended = extendedDescriptionText(preset)
  const tags = preset.tags.map(presetText).join(' · ')
  // Description, longer text and tags become paragraphs, as in "Works.", "Pick a folder." and
  // "Files · Tools". Empty parts drop out, and a longer text equal to the description is not said
  // twice.
  return {
    title: useOemBranding().presetLabel(preset.name),
    body: [description, extended === description ? undefined : extended, tags].filter(Boolean).join('\n\n'),
  }
}

export function helpTopicFromPresetVariant(preset: Preset | null, name: string, variantName: string): HelpTopic {
  if (!preset) return missingPreset(name)
  const variant = preset.variants?.find((item) => item.name === variantName)
  // A variant that is not in the preset shows its raw name as the title. Without a longer text for
  // the variant, the preset's description fills the body.
  return {
    title: presetText(variant?.displayName ?? variantName),
    body: extendedDescriptionText(preset, variantName) ?? presetText(preset.description),
  }
}

function missingPreset(name: string): HelpTopic {
  return { title: useOemBranding().presetLabel(name), body: t('PRESET_NOT_AVAILABLE_NOW') }
}
