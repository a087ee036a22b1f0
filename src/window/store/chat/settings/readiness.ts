/**
 * What a chat needs before it can run: model files on disk, asked for when they are missing, and a backend that has
 * loaded them. Turns are loaded by the main process; the window only loads for what it does by itself. Part of the chat
 * settings store.
 */
import { computed, reactive, shallowReactive } from 'vue'
import { claimKsrvMtpStaleNotice } from '../../../../common/lib/chat/draftDecoding.ts'
import type { LocalLlmBackend } from '../../../../common/lib/chat/localServices.ts'
import { HYBRID_CLOUD_NAME } from '../../../../common/lib/chat/openAiApi.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import type { LlmBackend } from '../../../../common/types/models.ts'
import type { ReadinessOptions } from '../../../../common/types/services.ts'
import { explain } from '../../../lib/codedTexts.ts'
import { demoAwareStorage, sharedUseOptions } from '../../../lib/storage/demoAwareStorage.ts'
import { t } from '../../../lib/texts.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { useActivities } from '../../activities.ts'
import { useBackendServices } from '../../backendServices.ts'
import { useDialogStore } from '../../dialog.ts'
import { requestDownload } from '../../models/consent.ts'
import { useModels } from '../../models/models.ts'
import type { ModelReference } from '../../models/presence.ts'
import { useDeveloperSettings } from '../../settings/developerSettings.ts'
import { toast } from '../../toast.ts'
import { useUIStore } from '../../ui.ts'
import {
  backendToService,
  backendToZmbxBackendName,
  isLocalBackend,
  textInferenceBackendDisplayName,
} from '../backends.ts'
import type { ChatTurnSettings } from '../turns/request/turnSettings.ts'
import { noChoices, type ModelChoices } from './chatSettings.ts'
import type { LiveSettings } from './live.ts'
import { chatBackendLoad } from './loadMemory.ts'

interface ModelNeeds {
  /** An image is sent: a vision model then needs its projector. */
  needsVision?: boolean
}

/**
 * conversationKey and turn are taken out by checkModelAvailability; what remains is passed on as
 * the needs of the model itself.
 */
interface TurnModelNeeds extends ModelNeeds {
  /** Where the question is asked, and whose turn waits for the answer. */
  conversationKey?: string
  /**
   * Left out, the live settings are used. Pass it for a turn already started, or a selection made
   * since then decides which files are asked for.
   */
  turn?: ChatTurnSettings
}

/** What tells whether a backend has to load anew. */
type Load = Pick<ChatTurnSettings, 'settings' | 'activeModel' | 'contextSizeSettingSupported'>

/**
 * The type under which a local backend's model files are looked up. Cloud has no entry because it
 * has no files.
 */
const MODEL_FOLDER_TYPES: Record<LocalLlmBackend, string> = { karvex: 'karvexLLM', llamaCPP: 'ggufLLM' }

/**
 * Each operation takes its own snapshot through liveTurn, so settings changed during an await
 * don't alter the snapshot in hand. What the store exposes is returned as members;
 * checkWarmupModels is returned beside it for use within the settings code.
 */
export function setUpReadiness(
  { world, settings: liveSettings, inference }: LiveSettings,
  liveTurn: () => ChatTurnSettings,
) {
  const activities = useActivities()
  const backends = useBackendServices()
  /** What each backend was last made ready with. */
  const lastUsed = reactive<{ model: ModelChoices; contextSize: Record<LlmBackend, number | null> }>({
    model: noChoices(),
    contextSize: { karvex: null, llamaCPP: null, cloud: null },
  })
  /** The preparation that is under way in each conversation. */
  const preparations = shallowReactive(new Map<string, { turn: ChatTurnSettings; activityId: string }>())

  /* Model files */

  function llmModelRefs(
    backend: LocalLlmBackend,
    name: string,
    { needsVision = false }: ModelNeeds = {},
  ): ModelReference[] {
    // A model that isn't listed, or is listed without a projector, gives one reference even when
    // vision is needed. A projector is requested under the same type and backend as its model.
    const projector = world.models.find((model) => model.type === backend && model.name === name)?.mmproj
    const place = { type: MODEL_FOLDER_TYPES[backend], backend: backendToZmbxBackendName[backend] }
    return [{ repo_id: name, ...place }, ...(needsVision && projector ? [{ repo_id: projector, ...place }] : [])]
  }

  async function missing(models: ModelReference[]): Promise<DownloadModelParam[]> {
    // With nothing to look up the model store isn't asked at all.
    if (models.length === 0) return []
    const checked = await useModels().checkForChat(models)
    // Drops what is on disk and removes the already_loaded flag from the rest, which leaves the
    // form that a download request takes.
    return checked.flatMap(({ already_loaded: isThere, ...model }) => (isThere ? [] : [model]))
  }

  async function getMissingLlmModels(
    backend: LocalLlmBackend,
    name: string | undefined,
    needs: ModelNeeds = {},
  ): Promise<DownloadModelParam[]> {
    // No name means nothing to fetch. That a model must be chosen is enforced later, when the
    // backend is loaded.
    return name ? missing(llmModelRefs(backend, name, needs)) : []
  }

  function missingLlm(
    { settings: { backend }, activeModel }: ChatTurnSettings,
    needs: ModelNeeds,
  ): Promise<DownloadModelParam[]> {
    // Cloud answers with an empty list, so callers needn't tell the backends apart.
    return isLocalBackend(backend) ? getMissingLlmModels(backend, activeModel, needs) : Promise.resolve([])
  }

  function missingEmbedding({
    activeEmbeddingModel,
    embeddingBackend,
  }: ChatTurnSettings): Promise<DownloadModelParam[]> {
    if (!activeEmbeddingModel) return Promise.resolve([])
    // The embedding backend can differ from the chat's own: a cloud chat still embeds its
    // documents locally.
    return missing([
      { repo_id: activeEmbeddingModel, type: 'embedding', backend: backendToZmbxBackendName[embeddingBackend] },
    ])
  }

  /** Asks for what is missing, once for everything, and settles when it is there; a refusal rejects as a cancellation. */
  async function requestMissing(lists: DownloadModelParam[][], conversationKey?: string): Promise<void> {
    // Keeps the first entry for each repo_id. Lists of [A, B] and [A, C] become [A, B, C], so a
    // model needed in two roles is asked for once.
    const models = lists
      .flat()
      .filter(({ repo_id: id }, index, all) => all.findIndex(({ repo_id }) => repo_id === id) === index)
    // An empty list returns without asking the user. The promise settles with the request, so a
    // caller that waits here can go on to load.
    if (models.length > 0) await requestDownload(models, conversationKey ? { conversationKey } : undefined)
  }

  async function checkModelAvailability({
    conversationKey,
    turn = liveTurn(),
    ...needs
  }: TurnModelNeeds = {}): Promise<void> {
    // Comes before the file checks so that no download is offered for a turn that can't run: its
    // chosen model is no longer offered by the provider.
    if (turn.missingModel) throw new Error(t('CHAT_MODEL_GONE', { model: turn.missingModel }))
    // Both checks finish before the single request is made, so the user answers one question
    // instead of two. The embedding model counts only when the turn will use documents.
    await requestMissing(
      [await missingLlm(turn, needs), turn.willUseRag ? await missingEmbedding(turn) : []],
      conversationKey,
    )
  }

  /** For documents that are read ahead: the embedding model is needed whether or not one is checked. */
  async function checkWarmupModels(): Promise<void> {
    const turn = liveTurn()
    // Passes no needs, so a projector isn't asked for here.
    await requestMissing([await missingLlm(turn, {}), await missingEmbedding(turn)])
  }

  /* The preparation that a conversation shows */

  const liveLoad = (): Load => ({ settings: liveSettings, ...inference.value })

  // The model is compared first, so when both model and size differ the answer is 'model-change'.
  // Nothing loaded yet is null, which equals a missing active model but differs from any name.
  function reasonFor({ settings, activeModel, contextSizeSettingSupported }: Load) {
    if ((activeModel ?? null) !== lastUsed.model[settings.backend]) return 'model-change'
    // Sizes count only where the backend lets them be set. Loaded with 8192 and now set to 4096
    // gives 'context-change'; without that support the same difference is ignored.
    const isResized = contextSizeSettingSupported && settings.contextSize !== lastUsed.contextSize[settings.backend]
    return isResized ? 'context-change' : undefined
  }

  function messageFor(load: Load): string {
    const reason = reasonFor(load)
    if (reason === 'model-change') return t('CHAT_LOADING_MODEL', { model: load.activeModel ?? '' })
    if (reason === 'context-change') return t('CHAT_ADJUSTING_CONTEXT', { size: load.settings.contextSize })
    return t('CHAT_PREPARING_BACKEND', { name: textInferenceBackendDisplayName[load.settings.backend] })
  }

  // The label is worked out here, against what was last loaded, and stays as it is. Each start
  // needs a matching completeBackendPreparation for the same conversation.
  function startBackendPreparation(turn: ChatTurnSettings = liveTurn()): void {
    const { conversationKey } = turn
    const earlier = preparations.get(conversationKey)
    // The map holds one entry for each conversation. Without this the replaced activity would stay
    // on screen, as its id is lost once the entry is overwritten.
    if (earlier) activities.end(earlier.activityId)
    const activityId = activities.begin({
      category: 'backend',
      label: messageFor(turn),
      scope: { kind: 'chat', conversationKey },
    })
    preparations.set(conversationKey, { turn, activityId })
  }

  /** Harmless when there is none, or none any more. */
  function completeBackendPreparation(conversationKey: string): void {
    // Completion can be reported more than once, for instance by a turn that ends after its load;
    // later calls stop here and leave the records alone.
    const preparation = preparations.get(conversationKey)
    if (!preparation) return
    preparations.delete(conversationKey)
    activities.end(preparation.activityId)
    // Records the turn kept since the start and not the live settings. If the user picked another
    // model meanwhile, the next comparison still finds the change.
    updateLastUsedConfig(preparation.turn)
    if (preparation.turn.settings.backend === 'karvex') offerMtpNotice()
  }

  // Without an argument the live settings are recorded, after which reasonFor finds no difference
  // for them until something is changed.
  function updateLastUsedConfig({ settings, activeModel }: Load = liveLoad()): void {
    lastUsed.model[settings.backend] = activeModel ?? null
    lastUsed.contextSize[settings.backend] = settings.contextSize
  }

  /* Loading from the window */

  async function ensureBackendReadiness(options?: ReadinessOptions): Promise<void> {
    const turn = liveTurn()
    const { settings, activeModel, activeEmbeddingModel, willUseRag } = turn
    const serviceName = backendToService[settings.backend]
    // Cloud has no service to load, so there is nothing to do and the checks below don't apply.
    if (!serviceName) return
    // This check and the next run outside withToast, so their messages reach the caller as a
    // rejection without a toast.
    if (!activeModel) throw new Error(t('CHAT_NO_MODEL'))
    if (willUseRag && !activeEmbeddingModel) throw new Error(t('CHAT_NO_EMBEDDING_MODEL'))
    // Can come back empty, hence the optional access below. The arguments for the service are
    // positional, so a gap must stay undefined and not be left out.
    const load = chatBackendLoad(settings, turn, willUseRag)
    await withToast(() =>
      backends.ensureBackendReadiness(
        serviceName,
        activeModel,
        load?.embeddingModelName,
        load?.contextSize,
        load?.modelArgs,
        // Who keeps models loaded doesn't wait for the GPU either.
        useDeveloperSettings().keepModelsLoaded,
        options,
      ),
    )
    // Reached once the model has loaded; a failed load throws before this and the home agent isn't
    // started.
    await startHomeAgent()
  }

  /** A model that could answer faster if its copy were newer; said once for each, and to no visitor of a station. */
  function offerMtpNotice(): void {
    // Must stay ahead of the claim. A claim made on a station would use up the notice without
    // anyone having seen it.
    if (sharedUseOptions()) return
    const model = backends.find('karvex-backend')?.ksrvMtpStaleModel
    // Claiming has a lasting effect: it succeeds once for a model and fails from then on. It
    // therefore runs last, when the warning is sure to follow.
    if (!model || !claimKsrvMtpStaleNotice(model, demoAwareStorage)) return
    useDialogStore().showWarningDialog(t('KSRV_MTP_STALE_MODEL', { model }), () => useUIStore().openModelManager())
  }

  async function startHomeAgent(): Promise<void> {
    const service = backends.find('home-agent-backend')
    // Starts the service only if the agent is active, set up and not running yet; in other cases
    // the chat goes on without it.
    if (laterStores.homeAgent?.isHomeAgentActive && service?.isSetUp && service.status !== 'running') {
      await backends.startService('home-agent-backend')
    }
  }

  /** Under a cloud model documents are still embedded here. Without a model for it the turn goes on without them. */
  async function prepareLocalEmbedding(turn: ChatTurnSettings): Promise<void> {
    const { activeEmbeddingModel } = turn
    // Looks up the service by the embedding backend, since the chat's own backend is cloud here
    // and has none.
    const service = backendToService[turn.embeddingBackend]
    if (activeEmbeddingModel && service) {
      return showPreparation(turn, () =>
        withToast(() => backends.ensureEmbeddingServerReady(service, activeEmbeddingModel)),
      )
    }
    // Shown without throwing, so the preparation resolves and the cloud model can still answer.
    toast.error(t('CHAT_NO_LOCAL_EMBEDDING_MODEL', { name: HYBRID_CLOUD_NAME }))
  }

  async function showPreparation(turn: ChatTurnSettings, work: () => Promise<void>): Promise<void> {
    startBackendPreparation(turn)
    // Ends the preparation on failure too, or the conversation would show it forever. The key
    // comes from the turn, so switching conversations during the load doesn't end the wrong one.
    try {
      await work()
    } finally {
      completeBackendPreparation(turn.conversationKey)
    }
  }

  async function prepareBackendIfNeeded(options?: ReadinessOptions): Promise<void> {
    const turn = liveTurn()
    const service = backendToService[turn.settings.backend]
    // Without a service the chat is a cloud one: at most the local embedding model is loaded, and
    // the record of the last used local backend below isn't touched.
    if (!service) return turn.willUseRag ? prepareLocalEmbedding(turn) : undefined
    // The two steps after this depend on a successful load. If it rejects, the backend isn't
    // recorded as last used.
    await showPreparation(turn, () => ensureBackendReadiness(options))
    await backends.resetLastUsedInferenceBackend(service)
    backends.updateLastUsedBackend(service)
  }

  async function ensureReadyForInference(options?: ReadinessOptions): Promise<void> {
    // Files come first, as a backend can't load a model that isn't on disk. A declined download
    // rejects here and no load is attempted.
    await checkModelAvailability()
    await prepareBackendIfNeeded(options)
  }

  // True while any conversation prepares, not just the open one. The map is reactive at its top
  // level, so adding or deleting an entry updates this.
  const isPreparingBackend = computed(() => preparations.size > 0)

  return {
    /** What the store offers. */
    members: {
      llmModelRefs,
      getMissingLlmModels,
      checkModelAvailability,
      startBackendPreparation,
      completeBackendPreparation,
      updateLastUsedConfig,
      ensureBackendReadiness,
      prepareBackendIfNeeded,
      ensureReadyForInference,
      isPreparingBackend,
      // Only reports what is missing and asks for nothing. The embedding branch ignores needs and
      // doesn't look at whether documents will be used.
      getDownloadParamsForCurrentModelIfRequired: (kind: 'llm' | 'embedding', needs: ModelNeeds = {}) =>
        kind === 'llm' ? missingLlm(liveTurn(), needs) : missingEmbedding(liveTurn()),
      needsBackendPreparation: computed(() => reasonFor(liveLoad()) !== undefined),
      preparationReason: computed(() =>
        isPreparingBackend.value ? (reasonFor(liveLoad()) ?? 'backend-switch') : undefined,
      ),
      preparationMessage: computed(() => messageFor(liveLoad())),
    },
    checkWarmupModels,
  }
}

/**
 * Shows the failure and throws it again. For a load the error then passes through showPreparation,
 * which ends the preparation, and on to the caller.
 */
async function withToast(work: () => Promise<void>): Promise<void> {
  try {
    await work()
  } catch (error) {
    toast.error(explain(error))
    throw error
  }
}
