/**
 * Reads what is stored for a preset. Every preset's settings pass here before the window shows, so the checks are plain
 * functions: a schema library would take longer to load than they take to run.
 */
import { isRecord } from '../../../../common/lib/isRecord.ts'
import { llmBackendTypes, reasoningEfforts } from '../../../../common/lib/models/choices.ts'
import type { ModelChoices, SettingsBag } from './chatSettings.ts'

type Check<Value> = (value: unknown) => value is Value

const isText: Check<string> = (value) => typeof value === 'string'
const isNumber: Check<number> = (value): value is number => typeof value === 'number' && Number.isFinite(value)
const isSwitch: Check<boolean> = (value) => typeof value === 'boolean'
const oneOf =
  <Value extends string>(...values: readonly Value[]): Check<Value> =>
  (value): value is Value =>
    values.some((one) => one === value)
const orNull =
  <Value>(isValid: Check<Value>): Check<Value | null> =>
  (value): value is Value | null =>
    value === null || isValid(value)
const recordOf =
  <Value>(isValid: Check<Value>): Check<Record<string, Value>> =>
  (value): value is Record<string, Value> =>
    isRecord(value) && Object.values(value).every(isValid)

const isBackend = oneOf(...llmBackendTypes)
const isChoices: Check<Partial<ModelChoices>> = (value): value is Partial<ModelChoices> =>
  recordOf(orNull(isText))(value) && Object.keys(value).every(isBackend)

const fields = {
  backend: isBackend,
  selectedModels: isChoices,
  selectedEmbeddingModels: isChoices,
  selectedDeviceId: orNull(isText),
  selectedDeviceUuid: orNull(isText),
  systemPrompt: isText,
  maxTokens: isNumber,
  contextSize: isNumber,
  requestedContextSize: isNumber,
  contextSizeEdited: isSwitch,
  temperature: isNumber,
  temperatureFromModel: isNumber,
  reasoningEffort: oneOf(...reasoningEfforts),
  reasoningEffortFromModel: oneOf(...reasoningEfforts),
  thinkingEnabled: isSwitch,
  numAssistantTokens: isNumber,
  metricsEnabled: isSwitch,
  zmbxToolsEnabled: isSwitch,
  mcpToolsEnabled: isSwitch,
  toolDelegationEnabled: isSwitch,
  /** Read by the rules of tool enablement, which keep a damaged map's good entries. */
  builtinToolEnablement: (value): value is unknown => value !== undefined,
  speakReplies: isSwitch,
  builtinToolPresetEnablement: recordOf(isSwitch),
  builtinToolDefaultPresets: recordOf(isText),
  ragMode: oneOf('standard', 'trevaneKm'),
  stashedStandardContextSize: orNull(isNumber),
  /** Only the settings of a session hold a provider. */
  cloudProviderId: isText,
} satisfies Record<string, Check<unknown>>

type Fields = typeof fields
export type SavedSettings = { [Name in keyof Fields]?: Fields[Name] extends Check<infer Value> ? Value : never }

/** A damaged value counts as never stored, and costs only itself. */
export function readSettingsBag(bag: SettingsBag): SavedSettings {
  return Object.fromEntries(
    Object.entries(fields).flatMap(([name, isValid]) => (isValid(bag[name]) ? [[name, bag[name]]] : [])),
  )
}
