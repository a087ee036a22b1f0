/**
 * Which built-in tools a chat preset offers. Every preset has a map of its own, so that switching a tool off for one
 * doesn't take it away from the others; an older build kept a single map, which each preset inherits once.
 */
import { isRecord } from '../../isRecord.ts'

/** A tool without an entry is at its default. */
export type ToolEnablement = Record<string, boolean>

/** Where a preset's settings hold the map, and where the older build held its one map. */
export const TOOL_ENABLEMENT_KEY = 'builtinToolEnablement'

const BUILTIN_TOOL_ENABLEMENT_KEYS = [
  'comfyUI',
  'comfyUiImageEdit',
  'visualizeObjectDetections',
  'captureScreenshot',
  'browseWeb',
  'synthesizeTextToSpeech',
  'transcribeAudio',
] as const

/** Off unless switched on; every other tool is on unless switched off. */
const OPT_IN_TOOLS = new Set(['captureScreenshot'])

export function isToolEnabled(enablement: ToolEnablement, toolName: string): boolean {
  return Object.hasOwn(enablement, toolName) ? enablement[toolName]! : !OPT_IN_TOOLS.has(toolName)
}

export function allToolsOff(): ToolEnablement {
  return Object.fromEntries(BUILTIN_TOOL_ENABLEMENT_KEYS.map((key) => [key, false]))
}

/** The map to make live when a preset loads: a copy, so that editing it doesn't touch what is stored. */
export function toolEnablementForPreset(
  saved: unknown,
  legacy: ToolEnablement | undefined,
  fallback: ToolEnablement = {},
): ToolEnablement {
  return readEnablement(saved) ?? { ...(legacy ?? fallback) }
}

/** Gives the older build's map to every preset that has none; without any such preset the records stay the same. */
export function seedToolEnablementPerPreset(
  settingsPerPreset: Record<string, Record<string, unknown>>,
  legacy: ToolEnablement,
): Record<string, Record<string, unknown>> {
  const presets = Object.entries(settingsPerPreset)
  const hasMap = (settings: Record<string, unknown>) => readEnablement(settings[TOOL_ENABLEMENT_KEY]) !== undefined
  if (presets.every(([, settings]) => hasMap(settings))) return settingsPerPreset
  return Object.fromEntries(
    presets.map(([name, settings]) => [
      name,
      hasMap(settings) ? settings : { ...settings, [TOOL_ENABLEMENT_KEY]: { ...legacy } },
    ]),
  )
}

/** The one map of the older build, from the text it persisted. */
export function readLegacyToolEnablement(persisted: string | null | undefined): ToolEnablement | undefined {
  if (!persisted) return undefined
  try {
    const state: unknown = JSON.parse(persisted)
    const enablement = isRecord(state) ? readEnablement(state[TOOL_ENABLEMENT_KEY]) : undefined
    return enablement && Object.keys(enablement).length > 0 ? enablement : undefined
  } catch {
    return undefined
  }
}

/** An empty map is a choice too: every tool at its default. */
function readEnablement(value: unknown): ToolEnablement | undefined {
  if (!isRecord(value)) return undefined
  return Object.fromEntries(
    Object.entries(value).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean'),
  )
}
