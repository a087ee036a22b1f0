/** Stores as a test wants them that is about others. */
import { vi } from 'vitest'
import { computed, toRaw } from 'vue'
import { extractMessage, isCancellation } from '../../common/lib/appErrors.ts'
import type { DownloadModelParam } from '../../common/types/media.ts'
import type { ModeType } from '../../common/types/preset.ts'
import { laterStores, type LaterStores } from '../parts/laterStores.ts'
import { parts, type PartName } from '../parts/parts.ts'
import { chatTools } from '../store/chat/chatTools.ts'
import type { ListedModel } from '../store/chat/settings/models.ts'
import { useCloudMode } from '../store/cloud/cloudMode.ts'
import type { requestDownload } from '../store/models/consent.ts'
import { modelDownloader } from '../store/models/downloads/downloader.ts'
import { modelDownloads, type turnDownload } from '../store/models/downloads/modelDownloads.ts'
import type { ModelDownloader } from '../store/models/downloads/queue.ts'
import { useModels } from '../store/models/models.ts'
import { useModelPreferences } from '../store/models/preferences.ts'
import { useDeveloperSettings } from '../store/settings/developerSettings.ts'

/**
 * Each member is optional, so a test names just what it needs; `standIn` fills the rest from
 * `quietStores`.
 */
type Later = { [Name in keyof LaterStores]: Partial<LaterStores[Name]> }

export interface StandIns extends Later {
  models: Partial<Pick<ReturnType<typeof useModels>, 'checkForChat' | 'whenReady'>> & {
    models?: readonly ListedModel[]
  }
  modelPreferences: Partial<ReturnType<typeof useModelPreferences>>
  cloudMode: Partial<ReturnType<typeof useCloudMode>>
  developerSettings: Partial<ReturnType<typeof useDeveloperSettings>>
  modelDownloader: ModelDownloader
  chatTools: Partial<Record<keyof typeof chatTools, unknown>>
  downloads: {
    requestDownload?: typeof requestDownload
    detachGroup?(key: string): void
    downloadOf?: typeof turnDownload
  }
}

/**
 * Puts other members in the place of an object's own, for whoever uses it from now on. A record that changes, or has getters,
 * is read each time.
 */
export function pretend<Target extends object>(target: Target, members: Partial<Target>): void {
  // A Pinia store is a reactive proxy and so differs from its raw object; a plain object is its
  // own raw form. Just stores can unwrap a computed value, so plain targets get the bare value.
  const isStore = toRaw(target) !== target
  // Descriptors are read instead of values so that getters don't run yet. A getter has no `value`
  // here, which is not a function, so on a store it becomes a live member.
  for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(members))) {
    const isLive = isStore && typeof value !== 'function'
    // An assignment to the store's member is written through to the record, so a test can look
    // there for what the code under test has set.
    const live = () =>
      computed({ get: () => Reflect.get(members, name), set: (next) => void Reflect.set(members, name, next) })
    Reflect.set(target, name, isLive ? live() : value)
  }
}

/**
 * Taken as the module loads, before a test can have replaced anything. `endStandIns` copies these
 * members back onto the shared objects, which keep their identity for those who have imported
 * them.
 */
const ownTools = { ...chatTools }
const ownDownloader = { ...modelDownloader }

/** Until the next fresh window. */
export function standIn(others: Partial<StandIns>): void {
  const { models, modelPreferences, cloudMode, developerSettings, chatTools: tools, downloads, ...rest } = others
  // What remains after both steps is keyed by the names of later stores, which the loop below
  // relies on.
  const { modelDownloader: downloader, ...later } = rest
  if (models) pretend(useModels(), models as Partial<ReturnType<typeof useModels>>)
  if (modelPreferences) pretend(useModelPreferences(), modelPreferences)
  if (cloudMode) pretend(useCloudMode(), cloudMode)
  if (developerSettings) pretend(useDeveloperSettings(), developerSettings)
  if (tools) Object.assign(chatTools, tools)
  if (downloader) Object.assign(modelDownloader, downloader)
  if (downloads) standInForDownloads(downloads)
  for (const [name, store] of Object.entries(later)) {
    const quiet = quietStores()[name as keyof LaterStores]
    // Gaps are filled in the caller's own object. The `in` check also finds getters without
    // running them, and a member that was set to `undefined` on purpose stays so.
    for (const [member, answer] of Object.entries(quiet)) if (!(member in store)) Reflect.set(store, member, answer)
    // The object itself is registered, not a copy, so what the test changes in it later is seen
    // and its getters keep working.
    Object.assign(laterStores, { [name]: store })
  }
}

/**
 * Which part of the window brings which modes. Chat is in none of them, so naming it in
 * `showModes` changes nothing.
 */
const EVERY_VIEW = { agents: ['agent'], media: ['imageGen', 'imageEdit', 'video'], speech: ['audio'] } as const

/** Which modes the window can show, beside the chat. */
export function showModes(...modes: ModeType[]): void {
  // Every part in the table is set anew, also those that get nothing: `showModes('imageGen')`
  // leaves media with `['imageGen']`, and agents and speech with empty lists.
  for (const [name, views] of Object.entries(EVERY_VIEW)) {
    Object.assign(parts[name as PartName], { modes: views.filter((mode) => modes.includes(mode)) })
  }
}

/**
 * Replaces downloads at two places: the request at the host's bridge, and the state and detaching
 * at the download store. A function that isn't given leaves its place as it was.
 */
function standInForDownloads({ requestDownload, detachGroup, downloadOf }: StandIns['downloads']): void {
  if (requestDownload) {
    pretend(hostApi.permissions, {
      async requestDownload(wanted, options) {
        try {
          await requestDownload(wanted as DownloadModelParam[], options)
          return { success: true }
        } catch (failure) {
          return { success: false, error: extractMessage(failure), cancelled: isCancellation(failure) }
        }
      },
    })
  }
  if (detachGroup) vi.spyOn(modelDownloads(), 'detachGroup').mockImplementation(detachGroup)
  if (downloadOf) {
    vi.spyOn(modelDownloads(), 'snapshot').mockImplementation((key) => {
      const download = downloadOf(key)
      // No download passes through as it is. Otherwise just `queued` decides the status; the
      // models and ids stay empty, so a test can't learn from them what is being loaded.
      return download && { status: download.queued ? 'queued' : 'downloading', models: [], downloadIds: [] }
    })
  }
}

/**
 * Undoes what `standIn` left on objects that outlive a test. Members replaced on stores aren't
 * restored here; they go when `freshWindow` makes a new Pinia.
 */
export function endStandIns(): void {
  Object.assign(chatTools, ownTools)
  Object.assign(modelDownloader, ownDownloader)
  // All modes of the table together give each part its full list again.
  showModes(...Object.values(EVERY_VIEW).flat())
  // `Object.keys` makes its list first, so deleting during the loop skips nothing. The record
  // itself must stay, since others hold it.
  for (const name of Object.keys(laterStores)) Reflect.deleteProperty(laterStores, name)
}

/** Later stores in which nothing goes on. */
export function quietStores(): LaterStores {
  const nothing = () => {}
  return {
    agentMode: {
      sessions: {},
      sessionTurns: {},
      unseenTurns: {},
      heldAnswers: {},
      agentPresetName: null,
      sessionScoped: false,
      openSessionId: null,
      processing: false,
      settingsProblems: [],
      hasSteps: false,
      attachments: [],
      attachFiles: nothing,
      removeAttachment: nothing,
      switchSession: async () => {},
      deleteSession: async () => {},
      startNew: nothing,
      discardHeldAnswer: nothing,
      answerTool: async () => {},
    },
    agentTasks: {
      tasks: [],
      taskLockingSession: () => undefined,
      promptRunOf: () => undefined,
      sessionLabel: (id) => id,
      stopTask: nothing,
      stopPromptRun: nothing,
      runSteps: nothing,
    },
    sessionSettings: { load: () => null, save: nothing, pinned: () => false, loaded: nothing },
    sessionPrompts: {
      isAgentTurn: () => false,
      answerOrigin: () => undefined,
      whenInView: async () => {},
      // A promise that doesn't settle: no turn ends here, so whoever waits for one goes on
      // waiting. A test that needs the end must bring its own member.
      whenTurnEnds: () => new Promise(nothing),
    },
    answerSessions: {
      lookup: async () => null,
      label: (id) => id,
      usesRealShell: () => false,
      send: async () => ({ ok: false, reason: 'no-session', message: '' }),
      pause: () => null,
      held: nothing,
      // Returns a function that does nothing, where `nothing` itself would return `undefined` and
      // break a caller that calls the result.
      onTurnEnd: () => nothing,
    },
    artifactRuns: { isAtWork: false, viewFor: () => ({ items: [] }), labelFor: () => undefined },
    imagePanel: {
      processing: false,
      stopping: false,
      prompt: '',
      requiresUserPrompt: true,
      isModifiable: () => true,
      width: 0,
      height: 0,
      comfyInputs: [],
      addReferenceImage: nothing,
      loadSettingsForActivePreset: nothing,
      generatedImages: [],
      selectedGeneratedImageId: null,
      selectedEditedImageId: null,
      selectedVideoId: null,
      syncSelectedReferenceImage: nothing,
      setBlocked: nothing,
      copyImageAsInputForMode: async () => {},
      deleteImage: nothing,
      deleteAllImagesForMode: nothing,
    },
    homeAgent: {
      isHomeAgentActive: false,
      notificationRoute: { homeAgentEnabled: false, notificationChannel: null },
      notificationsReady: false,
      autoNotify: false,
      masterEnabled: false,
      isAvailable: false,
      ensureActiveRemoteConversation: () => '',
      channelPrefs: {},
      hasConfiguredChannel: false,
      clearChannelConfig: async () => {},
      requestSettingsConfirmation: async () => false,
      sayGoodbye: async () => {},
      isRemoteTurnActive: () => false,
      showRemoteConversation: nothing,
      remoteTurnPort: {
        isActive: () => false,
        // Rejects instead of resolving, so code that gets here by mistake fails visibly and
        // doesn't take the download as done.
        downloadModels: () => Promise.reject(new Error('No remote turn')),
        canAskChannelQuestion: () => false,
        // The answer stays open for good, while `follow` and `retire` can be called without
        // effect.
        askDownloadQuestion: () => ({ answer: new Promise(nothing), follow: nothing, retire: nothing }),
      },
    },
    mediaModels: { getMissingComfyuiBackendModels: async () => [] },
    models3d: { render3dThumbnail: () => Promise.reject(new Error('Not drawn')) },
    speech: {
      synthesizeToolAvailable: false,
      isTalking: false,
      isRecording: false,
      turns: [],
      speakRepliesAvailable: false,
      transcriptionAvailable: false,
      // The last eight characters: `session-12345678` becomes `chat_12345678`, and a shorter key
      // is kept whole.
      conversationLabelForTtsFile: (key) => `chat_${key.slice(-8)}`,
      synthesizeClip: () => Promise.reject(new Error('No voice')),
      readyTranscriptionForInput: async () => {},
      transcribe: async () => ({ text: '' }),
      speechToolModels: () => ({}),
    },
    speechSetup: {
      hasExternalTranscription: false,
      speakingService: undefined,
      textToSpeechEndpointOn: false,
      speechToTextEndpointOn: false,
      initialize: nothing,
    },
    directSpeech: { answerAloud: async () => false },
  }
}
