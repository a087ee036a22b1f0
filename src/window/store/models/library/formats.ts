/** How the model library writes figures, ages and publishers' settings. */
import type { InferenceDefaults, ModelUseCase, SamplingProfile } from '../../../../common/types/models.ts'
import { t, type MessageKey } from '../../../lib/texts.ts'

const NOTHING = '—'

export const USE_CASE_LABEL_KEYS = {
  llm: 'MODEL_MANAGER_USE_CASE_LLM',
  embedding: 'MODEL_MANAGER_USE_CASE_EMBEDDING',
  media: 'MODEL_MANAGER_USE_CASE_MEDIA',
  speech: 'MODEL_MANAGER_USE_CASE_SPEECH',
} as const satisfies Record<ModelUseCase, MessageKey>

/** The names by which model cards and requests know these settings. */
const SAMPLING_LABELS: Record<keyof SamplingProfile, string> = {
  temperature: 'temperature',
  topP: 'top_p',
  topK: 'top_k',
  minP: 'min_p',
  presencePenalty: 'presence_penalty',
  frequencyPenalty: 'frequency_penalty',
  repetitionPenalty: 'repetition_penalty',
}

/** An age for a month, then the date as the chosen language writes it. */
export function formatModifiedAt(time: number | undefined, language: string, now = Date.now()): string {
  if (time === undefined) return NOTHING
  const seconds = Math.max(0, Math.round((now - time) / 1000))
  if (seconds < 60) return t('MODEL_MANAGER_TIME_JUST_NOW')
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return t('MODEL_MANAGER_TIME_MINUTES', { count: minutes })
  const hours = Math.round(minutes / 60)
  if (hours < 24) return t('MODEL_MANAGER_TIME_HOURS', { count: hours })
  const days = Math.round(hours / 24)
  return days < 31 ? t('MODEL_MANAGER_TIME_DAYS', { count: days }) : new Date(time).toLocaleDateString(language)
}

/** One line; empty when the publisher recommends nothing. */
export function describeInferenceDefaults(defaults: InferenceDefaults = {}): string {
  const { thinking, instruct, reasoningEffort } = defaults
  const parts: [string, string | undefined][] = [
    ['', describeSampling(defaults)],
    ['thinking: ', describeSampling(thinking)],
    ['instruct: ', describeSampling(instruct)],
    ['reasoning_effort ', reasoningEffort],
  ]
  return parts.flatMap(([name, text]) => (text ? [name + text] : [])).join(' · ')
}

function describeSampling(profile: SamplingProfile = {}): string {
  return (Object.keys(SAMPLING_LABELS) as (keyof SamplingProfile)[])
    .flatMap((key) => (profile[key] === undefined ? [] : [`${SAMPLING_LABELS[key]} ${profile[key]}`]))
    .join(', ')
}
