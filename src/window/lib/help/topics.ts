/** What help mode says about each control, and which control a click in help mode means. */
import type { Preset } from '../../../common/types/preset.ts'
import { useOemBranding } from '../../store/oemBranding.ts'
import { extendedDescriptionText } from '../presets/texts.ts'

export interface HelpTopic {
  title: string
  /** Plain text; line breaks are kept. */
  body: string
}

/**
 * Both ids are matched in `resolveHelpTarget`, so that clicks on help mode's own controls explain
 * nothing; the first step of the tour points at the toggle, too.
 */
export const HELP_TOGGLE_ID = 'contextual-help-toggle'
export const HELP_PANEL_ID = 'contextual-help-panel'

/**
 * One object for the button and the sidebar that it belongs to, so both show the same text.
 */
const APP_SETTINGS: HelpTopic = {
  title: 'App Settings',
  body: 'Settings for the whole app: language, theme, backends and remembered permissions.',
}
const MODE_SETTINGS: HelpTopic = {
  title: 'Mode settings',
  body: 'Settings for the current mode and its preset, such as the model, the device or the picture size. Each preset keeps its own.',
}

/** By the id of the control. */
export const HELP_TOPICS: Record<string, HelpTopic> = {
  'prompt-input': {
    title: 'Prompt',
    body: 'Write what you want here, attach pictures or documents if you like, and press Enter to send. The same box serves every mode.',
  },
  'plus-icon': {
    title: 'Attach files',
    body: 'Adds pictures or documents to your prompt. You can also drop files on the prompt, or paste a picture.',
  },
  'mode-buttons': {
    title: 'Modes',
    body: 'Choose what you want to make. Rest the pointer on a mode to see its presets.',
  },
  'mode-button-chat': {
    title: 'Chat',
    body: 'Ask questions, work with your documents, and let the assistant use tools. The agents are in the list of presets, too.',
  },
  'mode-button-audio': {
    title: 'Audio',
    body: 'Turns text into speech, and recordings into text.',
  },
  'mode-button-imageGen': {
    title: 'Image Gen',
    body: 'Makes pictures from your description. Say what the picture should show, and in which style.',
  },
  'mode-button-imageEdit': {
    title: 'Image Edit',
    body: 'Changes a picture that you have. Attach it and describe the change, or choose a preset that enlarges or repairs it.',
  },
  'mode-button-video': {
    title: 'Video',
    body: 'Makes short videos from your description or from a picture. This takes longer than a picture.',
  },
  'send-button': {
    title: 'Send',
    body: 'Sends your prompt. While Zembrix works on it, the same button stops the work.',
  },
  'camera-button': {
    title: 'Camera',
    body: 'Takes a picture with your camera and adds it to the prompt.',
  },
  'microphone-button': {
    title: 'Microphone',
    body: 'Speak instead of typing. Your words appear in the prompt when you have finished.',
  },
  'advanced-settings-button': MODE_SETTINGS,
  'advanced-settings-sidebar': MODE_SETTINGS,
  'app-settings-button': APP_SETTINGS,
  'app-settings-sidebar': APP_SETTINGS,
  'show-history-button': {
    title: 'History',
    body: 'Your earlier chats, agent sessions and everything you have made. Select an entry to go on with it.',
  },
  'preset-selector': {
    title: 'Presets',
    body: 'A preset is a ready-made set-up: a model with settings that suit one kind of work. Pick one, then change what you like.',
  },
}

/**
 * `element` is the one that carried the help, which may be an ancestor of the one clicked. `kind`
 * tells which names come with it.
 */
export type HelpTarget = { element: HTMLElement } & (
  | { kind: 'variant'; presetName: string; variantName: string }
  | { kind: 'preset'; presetName: string }
  | { kind: 'topic'; topicId: string }
)

/** The nearest element around the target that has help; null when there is none, and inside help mode's own controls. */
export function resolveHelpTarget(target: EventTarget | null): HelpTarget | null {
  // `closest` begins with the target itself, so a click on the toggle or the panel counts as
  // inside. The test is for `Element`, as a click can land on an SVG icon within a button.
  if (!(target instanceof Element) || target.closest(`#${HELP_TOGGLE_ID}, #${HELP_PANEL_ID}`)) return null
  // Goes outwards from the target, so the innermost help wins: a preset inside a larger control is
  // explained before that control. At the root `parentElement` is null, which ends the loop.
  for (let element: Element | null = target; element; element = element.parentElement) {
    // Parts of an SVG are passed over, and the search goes on with their parent.
    const help = element instanceof HTMLElement ? helpOf(element) : null
    if (help) return help
  }
  return null
}

function helpOf(element: HTMLElement): HelpTarget | null {
  // These are the attributes `data-zmbx-preset-name`, `data-zmbx-variant-name` and
  // `data-zmbx-help`. An empty preset or variant name counts as none.
  const { zmbxPresetName: presetName, zmbxVariantName: variantName, zmbxHelp } = element.dataset
  // Has to come before the test for the preset alone, which would also match an element with both
  // names. A variant name without a preset name is ignored.
  if (presetName && variantName) return { element, kind: 'variant', presetName, variantName }
  if (presetName) return { element, kind: 'preset', presetName }
  // The attribute goes before the id, so an element can borrow the topic of another control. Only
  // a missing attribute falls back to the id; an empty one doesn't.
  const topicId = zmbxHelp ?? element.id
  // `hasOwn` keeps an id such as "constructor" from matching what every object inherits. An
  // element without an id has an empty one, which is no key here.
  return Object.hasOwn(HELP_TOPICS, topicId) ? { element, kind: 'topic', topicId } : null
}

/** A chat preset and a media preset may share a name. */
export function findPresetByName(presets: Preset[], name: string, preferredType: Preset['type']): Preset | null {
  const named = presets.filter((preset) => preset.name === name)
  // The preferred type wins; otherwise the first of that name in the list is taken, and null means
  // that none has it.
  return named.find(({ type }) => type === preferredType) ?? named[0] ?? null
}

/**
 * `name` is needed only when the preset wasn't found, so that the help can still say which one was
 * meant.
 */
export function helpTopicFromPreset(preset: Preset | null, name: string): HelpTopic {
  if (!preset) return missingPreset(name)
  const { description } = preset
  const extended = extendedDescriptionText(preset)
  const tags = preset.tags.join(' · ')
  // Paragraphs are parted by a blank line, and `filter` drops the absent or empty ones. With the
  // description "Fast", the same extended text and the tags "a" and "b", the body is "Fast", a
  // blank line and "a · b".
  return {
    title: useOemBranding().presetLabel(preset.name),
    body: [description, extended === description ? undefined : extended, tags].filter(Boolean).join('\n\n'),
  }
}

export function helpTopicFromPresetVariant(preset: Preset | null, name: string, variantName: string): HelpTopic {
  if (!preset) return missingPreset(name)
  // Undefined for an unknown variant or a preset without variants; the title is then the name as
  // it was given.
  const variant = preset.variants?.find((item) => item.name === variantName)
  return {
    title: variant?.displayName ?? variantName,
    body: extendedDescriptionText(preset, variantName) ?? preset.description ?? '',
  }
}

/**
 * The title goes through the same `presetLabel` as that of a preset that was found, so the name
 * reads alike in both cases.
 */
function missingPreset(name: string): HelpTopic {
  return { title: useOemBranding().presetLabel(name), body: 'This preset is not available at the moment.' }
}
