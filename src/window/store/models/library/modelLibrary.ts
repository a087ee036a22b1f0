/**
 * The model library: every model that the application knows, narrowed and sorted as the user likes, and what can be
 * done with them. The rules are in the files beside it; this joins them with the other stores and the disk.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { createAppError } from '../../../../common/lib/appErrors.ts'
import { normalizeModelKey, type ModelCapabilityValues } from '../../../../common/lib/models/modelLibrary.ts'
import type { ScannedModel } from '../../../../common/types/models.ts'
import { answerOf } from '../../../lib/answers.ts'
import { t } from '../../../lib/texts.ts'
import { canHave } from '../../backends/canHave.ts'
import { useTextInference } from '../../chat/textInference.ts'
import { useErrors } from '../../errors.ts'
import { useGlobalSetup } from '../../globalSetup.ts'
import { usePresets } from '../../presets.ts'
import { useVramFitLevels, type VramFitTarget } from '../../vram/vramFit.ts'
import { requestDownload } from '../consent.ts'
import { modelDownloads } from '../downloads/modelDownloads.ts'
import { useModels } from '../models.ts'
import { useModelPreferences } from '../preferences.ts'
import { entriesToDownloadParams } from './downloadRequests.ts'
import { countByUseCase, entriesWithService } from './filters.ts'
import { buildEntries, type ModelEntry, type RequiredModelInput } from './rows.ts'
import { setUpShownRows } from './shownRows.ts'
import { speechModels } from './speechModels.ts'

function isDownloading(name: string): boolean {
  return modelDownloads().downloads.some(({ models }) => models.some(({ repo_id: repoId }) => repoId === name))
}

export const useModelLibrary = defineStore('modelLibrary', () => {
  const models = useModels()
  const preferences = useModelPreferences()
  const presets = usePresets()
  const chat = useTextInference()
  const errors = useErrors()
  const { levelOf } = useVramFitLevels()

  const scanned = shallowRef<readonly ScannedModel[]>([])
  const failedPathKeys = shallowRef<readonly string[]>([])
  const refreshes = ref(0)
  const deleting = ref(false)
  let lastStarted = 0
  let lastApplied = 0

  /* What there is */

  const requiredModels = computed(() =>
    presets.presets
      .filter((preset) => !presets.isPresetHidden(preset))
      .flatMap(({ name: presetName, requiredModels: needed = [] }) =>
        needed.map(({ type, model, additionalLicenceLink }): RequiredModelInput => ({
          presetName,
          type,
          model,
          additionalLicenceLink,
        })),
      ),
  )
  const entries = computed(() => {
    const known = buildEntries({
      catalogModels: models.models,
      // What just grows is no leftover.
      scanned: scanned.value.filter(({ isUnfinished, name }) => !isUnfinished || !isDownloading(name)),
      requiredModels: requiredModels.value,
      speechModels: speechModels(),
      preferences: preferences.preferences,
    })
    return entriesWithService(known, canHave)
  })
  const entriesById = computed(() => new Map(entries.value.map((entry) => [entry.id, entry])))
  const byId = (id: string): ModelEntry | undefined => entriesById.value.get(id)

  /** The chat's own record of a model, so that its header is read once for the whole window. */
  const chatModels = computed(
    () =>
      new Map(
        chat.llmModels.filter(({ type }) => type === 'llamaCPP').map((model) => [normalizeModelKey(model.name), model]),
      ),
  )

  /** Only models of llama.cpp can be judged. */
  function fitTargetFor({
    useCase,
    serviceBackend,
    name,
    downloaded,
    llamaCppArgs,
  }: ModelEntry): VramFitTarget | undefined {
    if (useCase !== 'llm' || serviceBackend !== 'llama_cpp') return undefined
    const known = chatModels.value.get(normalizeModelKey(name))
    return {
      name: known?.name ?? name,
      downloaded,
      mmproj: known?.mmproj,
      llamaCppArgs: known?.llamaCppArgs ?? llamaCppArgs,
      maxContextSize: known?.maxContextSize,
    }
  }

  const shown = setUpShownRows(entries, { vramLevel: (entry) => levelOf(fitTargetFor(entry)) })

  /* What can be done */

  /** Never rejects: what can't be read is reported, and keeps its last state. */
  async function refresh(): Promise<void> {
    const run = (lastStarted += 1)
    refreshes.value += 1
    void useGlobalSetup().checkModelFolder()
    try {
      const scan = await hostApi.scanModelLibrary()
      // One that started later has seen more.
      if (run > lastApplied) {
        lastApplied = run
        scanned.value = scan.models
        failedPathKeys.value = scan.failedPathKeys
        if (scan.failedPathKeys.length > 0) {
          errors.report(
            createAppError({
              category: 'model',
              code: 'model/scan-failed',
              severity: 'warning',
              userMessage: t('MODEL_MANAGER_SCAN_FAILED_FOLDERS', { folders: scan.failedPathKeys.join(', ') }),
            }),
          )
        }
      }
      await models.refreshModels()
    } catch (failure) {
      errors.report(failure, {
        category: 'model',
        code: 'model/scan-failed',
        userMessage: t('MODEL_MANAGER_SCAN_FAILED'),
      })
    } finally {
      refreshes.value -= 1
    }
  }

  /** The chat reads the catalogue, not the library. */
  async function saveCapabilities(id: string, values: ModelCapabilityValues): Promise<void> {
    preferences.setCapabilities(id, values)
    await models.refreshModels()
  }

  async function resetCapabilities(id: string): Promise<void> {
    preferences.resetCapabilities(id)
    await models.refreshModels()
  }

  async function revealInFolder(id: string): Promise<void> {
    const entry = byId(id)
    if (!entry?.absolutePath) return
    const answer = await answerOf(hostApi.showModelInFolder(entry.absolutePath))
    if (!answer.success) {
      reportFailure('model/reveal-failed', t('MODEL_MANAGER_REVEAL_FAILED', { label: entry.label }), answer.error)
    }
  }

  /** Its files stay where they are. */
  async function removeFromList(id: string): Promise<void> {
    const entry = byId(id)
    if (entry?.source !== 'custom') return
    await models.removeCustomModel(entry.name)
    preferences.reset(id)
    if (shown.selection.value.has(id)) shown.toggleSelected(id)
  }

  /** For good. Whoever calls it has asked the user. */
  async function deleteFromDisk(ids: readonly string[]): Promise<{ deleted: number; failed: number }> {
    const count = { deleted: 0, failed: 0 }
    if (useGlobalSetup().state.modelFolderReadOnly) return { ...count, failed: ids.length }
    deleting.value = true
    // What is ticked while this goes on is for the next action.
    const ticked = shown.selection.value
    try {
      for (const id of ids) {
        const entry = byId(id)
        if (!entry?.absolutePath) continue
        // One bad model never ends the work on the others.
        const answer = await answerOf(hostApi.deleteModelPath(entry.absolutePath))
        if (answer.success) {
          count.deleted += 1
          if (entry.downloaded) chat.clearSelectionOfModel(entry.name)
        } else {
          count.failed += 1
          const isBusy = /EBUSY|resource busy/.test(answer.error)
          const message = isBusy ? 'MODEL_MANAGER_DELETE_FAILED_IN_USE' : 'MODEL_MANAGER_DELETE_FAILED'
          reportFailure('model/delete-failed', t(message, { label: entry.label }), answer.error)
        }
      }
    } finally {
      deleting.value = false
      await refresh()
      shown.clearSelection(ticked)
    }
    return count
  }

  /** The dialog that asks also shows what goes wrong; whatever comes of it, the disk may hold something new. */
  async function download(wanted: readonly ModelEntry[]): Promise<void> {
    const requests = entriesToDownloadParams(wanted, models.getModelPath)
    if (requests.length === 0) return
    try {
      await requestDownload(requests)
      shown.clearSelection()
    } catch (failure) {
      errors.report(failure, { category: 'model', code: 'model/download-failed', surface: 'silent' })
    } finally {
      void refresh()
    }
  }

  function reportFailure(code: string, userMessage: string, technicalMessage: string): void {
    errors.report(createAppError({ category: 'model', code, userMessage, technicalMessage }))
  }

  return {
    ...shown,
    entries,
    useCaseCounts: computed(() => countByUseCase(entries.value)),
    scanning: computed(() => refreshes.value > 0),
    deleting,
    failedPathKeys,
    readOnly: computed(() => useGlobalSetup().state.modelFolderReadOnly),
    byId,
    fitTargetFor,
    refresh,
    setFavorite: preferences.setFavorite,
    saveCapabilities,
    resetCapabilities,
    revealInFolder,
    removeFromList,
    deleteFromDisk,
    download,
    downloadOne: (id: string) => download([byId(id)].filter((entry) => entry !== undefined)),
    downloadSelected: () => download(shown.selectedDownloadable.value),
  }
})
