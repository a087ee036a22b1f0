/** Which models the runs of a set-up would need that aren't on disk, and their download. */
import { computed, ref, shallowRef, watch } from 'vue'
import { promptHasImageAttachment } from '../../../../common/lib/agentCapabilities.ts'
import { isCancellation } from '../../../../common/lib/appErrors.ts'
import type { AgentSessionSettings, AgentTaskStep } from '../../../../common/types/agent.ts'
import {
  modelKey,
  modelsToDownload,
  taskModelNeeds,
  taskModelWarnings,
  type ModelRef,
  type TaskModelNeed,
  type TaskModelNeeds,
} from '../../../lib/agents/modelNeeds.ts'
import { AGENT_PRESET } from '../../../lib/agents/sessionRecord.ts'
import { explain } from '../../../lib/codedTexts.ts'
import { t } from '../../../lib/texts.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { useTextInference } from '../../chat/textInference.ts'
import { useErrors } from '../../errors.ts'
import { requestDownload } from '../../models/consent.ts'
import { useModels } from '../../models/models.ts'
import { usePresets } from '../../presets.ts'
import { dummyWorkflowsOnly } from '../../presets/dummiesOnly.ts'

export type ModelWarnings = ReturnType<typeof useModelWarnings>
/**
 * Derived from what the store's check resolves to, so it follows that method's return type without
 * a second declaration to keep in step.
 */
type CheckedModel = Awaited<ReturnType<ReturnType<typeof useModels>['checkModelAlreadyLoaded']>>[number]

/**
 * Shared by the start value, the case without a set-up and the failed check, so it must never be
 * changed in place.
 */
const NOTHING: TaskModelNeeds = { certain: [], maybe: [] }

/** Follows the set-up; nothing is examined without one. */
export function useModelWarnings(
  setup: () => { settings: AgentSessionSettings; steps: readonly AgentTaskStep[] } | undefined,
) {
  const chat = useTextInference()
  const presets = usePresets()
  const models = useModels()
  const needs = computed(() => needsOf(setup()))
  const warnings = shallowRef(NOTHING)
  const downloading = ref(false)
  const downloadError = ref('')
  // Kept as the check returned them, because the download request takes these entries and not the
  // needs that the warnings list.
  let missing: readonly CheckedModel[] = []
  // Number of the latest check. An answer that arrives under an older number is dropped.
  let newest = 0

  // Runs inside the computed, so whatever reactive state it reads here, presets and chat settings
  // included, leads to a new look at the needs when it changes.
  function needsOf(given: ReturnType<typeof setup>): TaskModelNeeds {
    if (!given) return NOTHING
    const { settings: template, steps } = given
    const { backend, activeModel, modelSupportsVision, activeEmbeddingModel, embeddingBackend } =
      chat.inferenceForSettings(AGENT_PRESET, template).inference
    // Both must hold: a step's prompt carries an image and the chosen model can read one. An image
    // alone asks for nothing more.
    const needsVision = modelSupportsVision && steps.some(({ prompt }) => promptHasImageAttachment(prompt))
    // A cloud backend or an unset chat model adds no chat files to the needs, and speech adds none
    // while its store isn't there yet.
    return taskModelNeeds({
      template,
      chat: backend === 'cloud' || !activeModel ? [] : chat.llmModelRefs(backend, activeModel, { needsVision }),
      embedding: activeEmbeddingModel ? { backend: embeddingBackend, model: activeEmbeddingModel } : undefined,
      workflows: dummyWorkflowsOnly() ? [] : presets.presets.filter((preset) => !presets.isPresetHidden(preset)),
      speech: laterStores.speech?.speechToolModels() ?? {},
    })
  }

  // Puts the certain and the possible needs to the backend in one question, then lets the missing
  // ones decide which warnings remain. With nothing wanted the backend isn't asked and the
  // warnings come out of an empty set.
  async function check(): Promise<void> {
    const question = ++newest
    const { certain, maybe } = needs.value
    const wanted: ModelRef[] = modelsToDownload([...certain, ...maybe])
    try {
      const checked = wanted.length > 0 ? await models.checkModelAlreadyLoaded(wanted) : []
      // The set-up can change during the wait. Without this a slow answer about the old one would
      // overwrite the newer result; the failure path checks the same.
      if (question !== newest) return
      missing = checked.filter((model) => !model.already_loaded)
      warnings.value = taskModelWarnings({ certain, maybe }, new Set(missing.map(modelKey)))
    } catch (error) {
      if (question !== newest) return
      warnings.value = NOTHING
      useErrors().report(error, {
        category: 'backend',
        code: 'agent-tasks/model-check-failed',
        userMessage: t('AGENT_TASK_MODELS_CHECK_FAILED'),
        surface: 'silent',
      })
    }
  }

  async function download(list: readonly TaskModelNeed[]): Promise<void> {
    const keys = new Set(modelsToDownload(list).map(modelKey))
    // Matches by key against the last check, so a model that was found on disk is left out, and a
    // list with nothing missing ends here without a request.
    const wanted = missing.filter((model) => keys.has(modelKey(model)))
    if (wanted.length === 0) return
    downloading.value = true
    downloadError.value = ''
    try {
      await requestDownload(wanted)
    } catch (failure) {
      // A cancelled download is the user's own choice: it leaves the error text empty and is not
      // reported.
      if (!isCancellation(failure)) {
        downloadError.value = t('AGENT_TASK_MODELS_DOWNLOAD_FAILED', { error: explain(failure) })
        useErrors().report(failure, {
          category: 'backend',
          code: 'agent-tasks/model-download-failed',
          userMessage: downloadError.value,
          surface: 'inline',
        })
      }
    }
    // Reached after success, failure and cancellation alike. The new check is needed because the
    // needs themselves haven't changed, so the watcher below wouldn't start one.
    downloading.value = false
    await check()
  }

  // Compared as text: the computed builds a new object each time, and watching that would ask the
  // backend again for equal needs.
  watch(() => JSON.stringify(needs.value), check, { immediate: true })

  return {
    warnings,
    missingCount: computed(() => modelsToDownload([...warnings.value.certain, ...warnings.value.maybe]).length),
    downloading,
    downloadError,
    download,
  }
}
