/**
 * How chats run: backend, models, sampling, context size, tools, documents. There is one live record of settings, and it
 * belongs to the active chat preset; a turn takes its own copy with `startTurn`. The store opens no dialog for consent, it
 * asks the permissions for it. Its parts lie in settings/ and turns/request/, one for each concern.
 */
import { defineStore } from 'pinia'
import { computed, toRefs, watch } from 'vue'
import { formatRagSources } from '../../../common/lib/chat/retrievedContext.ts'
import type { LlmBackend } from '../../../common/types/models.ts'
import { t } from '../../lib/texts.ts'
import { useBackendServices } from '../backendServices.ts'
import { useErrors } from '../errors.ts'
import { toast } from '../toast.ts'
import { backendToService } from './backends.ts'
import { keepContextSizeInBounds } from './settings/contextSize.ts'
import { setUpCoupling } from './settings/coupling.ts'
import { setUpDocuments, type DocumentToIndex } from './settings/documents.ts'
import { serviceOf, type ChatInference } from './settings/inference.ts'
import { setUpLiveSettings } from './settings/live.ts'
import { setUpLoadMemory } from './settings/loadMemory.ts'
import { choicesWith, markChosen } from './settings/models.ts'
import { setUpPresetSettings } from './settings/perPreset.ts'
import { setUpReadiness } from './settings/readiness.ts'
import { settleStartPreset } from './settings/startPreset.ts'
import { adoptedRecommendations } from './settings/startValues.ts'
import { setUpTextSize } from './settings/textSize.ts'
import { setUpToolSwitches } from './settings/toolSwitches.ts'
import { setUpWarmup } from './settings/warmup.ts'
import { buildChatModelConfig } from './turns/request/modelConfig.ts'
import { setUpTurns } from './turns/request/turnSettings.ts'

/**
 * The parts are made in the order of what they need from each other: `live` first, then the
 * settings per preset, whose loader the coupling takes, then the turns, which need all of these
 * and the ticked documents. The warm-up comes late, since it calls into documents, turns and
 * readiness.
 */
export const useTextInference = defineStore('textInference', () => {
  const live = setUpLiveSettings()
  const { settings, activePreset, inference, world } = live
  const presetSettings = setUpPresetSettings(live)
  const { loadSettingsForActivePreset } = presetSettings.members
  const documents = setUpDocuments(live)
  const coupling = setUpCoupling(loadSettingsForActivePreset)
  const turns = setUpTurns(live, presetSettings, coupling, documents.checkedHashes)
  const readiness = setUpReadiness(live, turns.liveTurn)

  keepContextSizeInBounds(live, presetSettings.isLoading)
  settleStartPreset(loadSettingsForActivePreset)

  // Needs both: a preset that allows documents and at least one that is ticked. Two documents in
  // the list with neither ticked give false.
  const willUseRag = computed(
    () => activePreset.value?.enableRAG === true && documents.members.ragList.value.some(({ isChecked }) => isChecked),
  )
  const loadMemory = setUpLoadMemory(live, () => willUseRag.value)

  // Everything about the model is passed as a function and read when it is called. The queue can
  // run for long, so a model that is chosen meanwhile counts from the next document on.
  const warmup = setUpWarmup({
    documents: documents.documents,
    replaceDocument: documents.replaceDocument,
    isInEffect: () => inference.value.isTrevaneKmRag,
    activeModel: () => inference.value.activeModel,
    async nextTurn() {
      // One turn serves for both model and tools, so the two fit together even if the settings
      // change while the import or the tools are awaited.
      const turn = turns.liveTurn()
      const { resolveTurnTools } = await import('./turns/request/turnTools.ts')
      return { model: buildChatModelConfig(turn), tools: await resolveTurnTools(turn) }
    },
    // Whatever is thrown here is caught by the warm-up, which reports it unless it is a
    // cancellation, and then indexes the document without this configuration.
    async prepareEmbedding() {
      await readiness.checkWarmupModels()
      // Read after the check and not before, because the user may have chosen another embedding
      // model while it was waiting.
      const { embeddingBackend, activeEmbeddingModel } = inference.value
      const service = backendToService[embeddingBackend]
      // Stops also for a backend that has no service in the table, not just where no model is
      // chosen.
      if (!service || !activeEmbeddingModel) throw new Error('No embedding model selected')
      await useBackendServices().ensureEmbeddingServerReady(service, activeEmbeddingModel)
      // Comes after the server is ready, as its address is asked for the running service.
      const server = await hostApi.getEmbeddingServerUrl(service)
      // The host tells of a failure in its answer; throwing turns it into the same path as the
      // other failures.
      if (!server.success) throw new Error(server.error)
      return { embeddingServerUrl: server.url }
    },
    onCompleted: () => toast.success(t('KM_WARMUP_DONE')),
    // A warning and no error, since the document is indexed all the same and can be read when a
    // question comes.
    onFailed: (error) =>
      void useErrors().report(error, {
        category: 'inference',
        code: 'inference/km-warmup-failed',
        severity: 'warning',
        userMessage: t('KM_WARMUP_FAILED'),
      }),
  })

  /** Another model, or another way of thinking, may recommend other numbers. */
  watch([() => inference.value.activeModel, () => inference.value.thinkingActive], () => {
    // Writes into the live record instead of replacing it: the refs that the store hands out hang
    // on this very object. Fields that the recommendations don't name keep their values.
    Object.assign(settings, adoptedRecommendations(settings, activePreset.value, inference.value))
  })

  // Goes through chat and embedding models for all backends, as the same name can be chosen in
  // several places. Null takes the place of the name, so the backend keeps its entry.
  function clearSelectionOfModel(name: string): void {
    for (const choices of [settings.selectedModels, settings.selectedEmbeddingModels]) {
      for (const backend of Object.keys(choices) as LlmBackend[]) {
        if (choices[backend] === name) choices[backend] = null
      }
    }
  }

  // The promise is kept, not a flag, so a second caller waits for the first run instead of going
  // ahead half-way through it. A run that failed is kept too and isn't tried again.
  let initialising: Promise<void> | undefined
  const init = () => (initialising ??= presetSettings.init())

  /** Their whole text comes along, so the window opens without them. Never fails; later calls share the first. */
  async function loadDocuments(): Promise<void> {
    // Both clean up under the same old key, so one after the other.
    await Promise.allSettled([init()])
    // Reached also when `init` has failed, since `allSettled` doesn't reject: documents don't
    // depend on the presets having loaded.
    await documents.init()
  }

  // Makes one field of `inference` a computed of its own, which follows the settings and can't be
  // written to from outside.
  const derived = <Value>(read: (now: ChatInference) => Value) => computed(() => read(inference.value))

  // The settings are spread as refs, so `chat.backend = 'cloud'` changes the live record. Of two
  // entries with the same name the later one wins, so a part that is spread further down would
  // replace a name from above.
  return {
    ...toRefs(settings),
    screenshotWindow: live.screenshotWindow,
    activePreset,
    presetRequiresToolCalling: computed(() => activePreset.value?.requiresToolCalling === true),
    willUseRag,
    init,
    loadDocuments,

    llmModels: computed(() => markChosen(world.models, choicesWith(world.cloudProvider, settings.selectedModels))),
    llmEmbeddingModels: computed(() => markChosen(world.embeddingModels, settings.selectedEmbeddingModels)),
    activeLlmModel: derived((now) => now.activeLlmModel),
    activeModel: derived((now) => now.activeModel),
    embeddingBackend: derived((now) => now.embeddingBackend),
    activeEmbeddingModel: derived((now) => now.activeEmbeddingModel),
    modelSupportsToolCalling: derived((now) => now.modelSupportsToolCalling),
    modelSupportsVision: derived((now) => now.modelSupportsVision),
    modelSupportsThinkingToggle: derived((now) => now.modelSupportsThinkingToggle),
    modelSupportsMtp: derived((now) => now.modelSupportsMtp),
    modelSupportsReasoningEffort: derived((now) => now.modelSupportsReasoningEffort),
    thinkingActive: derived((now) => now.thinkingActive),
    recommendedSampling: derived((now) => now.recommendedSampling),
    samplingRequestBody: derived((now) => now.samplingRequestBody),
    effectiveReasoningEffort: derived((now) => now.effectiveReasoningEffort),
    // Changes the choice for this backend and leaves those of the others; it doesn't switch to the
    // backend. `void` keeps the assigned name from being returned.
    selectModel: (backend: LlmBackend, name: string) => void (settings.selectedModels[backend] = name),
    selectEmbeddingModel: (backend: LlmBackend, name: string) =>
      void (settings.selectedEmbeddingModels[backend] = name),
    clearSelectionOfModel,

    maxContextSizeFromModel: derived((now) => now.maxContextSizeFromModel),
    effectiveContextWindow: derived((now) => now.effectiveContextWindow),
    effectiveMaxTokens: derived((now) => now.effectiveMaxTokens),
    contextSizeSettingSupported: derived((now) => now.contextSizeSettingSupported),
    /** The loaded model may have been trained for less than the catalogue says. */
    canRaiseContextSize: derived(
      (now) =>
        now.contextSizeSettingSupported &&
        now.effectiveContextWindow >= settings.contextSize &&
        settings.contextSize < (now.maxContextSizeFromModel ?? Infinity),
    ),
    contextSizeIsDynamic: derived((now) => now.contextSizeIsDynamic),
    runningOnKarvexNpu: derived((now) => now.runningOnKarvexNpu),
    markContextSizeEdited: () => void (settings.contextSizeEdited = true),

    trevaneSsdPresent: computed(() => useBackendServices().trevaneSsdDetected),
    kmContextFloorReachable: derived((now) => now.kmContextFloorReachable),
    trevaneKmAvailable: derived((now) => now.trevaneKmAvailable),
    isTrevaneKmRag: derived((now) => now.isTrevaneKmRag),
    enforceKmContextFloor: derived((now) => now.enforceKmContextFloor),
    kmWarmupStatus: warmup.kmWarmupStatus,
    kmWarmupBlocking: warmup.kmWarmupBlocking,
    cancelKmWarmup: warmup.cancelKmWarmup,

    // Undefined as long as there is no device, here and in the next two. They are functions, so
    // they look when they are called.
    getCurrentDeviceId: () => inference.value.device?.id,
    getCurrentDeviceName: () => inference.value.device?.name,
    getDeviceNameForBackend: (backend: LlmBackend) =>
      serviceOf(backend, world)?.devices.find(({ selected }) => selected)?.name,
    localBackendUrl: derived((now) => now.localBackendUrl),
    currentBackendUrl: derived((now) => now.currentBackendUrl),
    homeAgentUpstreamUrl: derived((now) => now.homeAgentUpstreamUrl),

    toggleMetrics: () => void (settings.metricsEnabled = !settings.metricsEnabled),
    formatRagSources,
    // The warm-up's indexing is passed in, so a document that is added here is queued for reading
    // ahead once it has been indexed, provided that mode is in effect.
    addDocumentToRagList: (document: DocumentToIndex, conversationKey?: string) =>
      documents.addDocument(document, warmup.indexWithKmWarmup, conversationKey),
    ...turns,
    ...setUpToolSwitches(live, presetSettings.findSettingsForPreset),
    ...setUpTextSize(),
    ...presetSettings.members,
    mergeSettingsOfPreset: presetSettings.mergeIntoPreset,
    ...documents.members,
    saveDocuments: documents.save,
    ...readiness.members,
    ...coupling,
    ...loadMemory,
  }
})
