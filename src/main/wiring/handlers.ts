/** Gives every channel of the wire its answer. Called once, before the window's document can ask anything. */
import type { Shell } from '../../shell/index.ts'
import { showMessageBox, showOpenDialog } from '../../shell/system/dialogs.ts'
import { startFileDrag } from '../../shell/system/open.ts'
import type { Secrets } from '../../shell/system/secrets.ts'
import { getKernelEventWindow, getKernelSnapshot } from '../kernel/events/eventBus.ts'
import type { HeldFailures } from '../kernel/events/heldFailures.ts'
import { externalResourcesDir } from '../kernel/resources/resourcesRoot.ts'
import type { MachineSettings } from '../kernel/settings/machineSettings.ts'
import { ipcErrorText } from '../kernel/wire/ipc.ts'
import { registerAll } from '../kernel/wire/registerAll.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import * as agentSessionFiles from '../persist/agentSessionFiles.ts'
import * as agentTaskFiles from '../persist/agentTaskFiles.ts'
import { saveGeneratedAudioFile } from '../persist/audioFiles.ts'
import { channelMessageOwner } from '../persist/channelMessageMap.ts'
import * as conversationFiles from '../persist/conversationFiles.ts'
import * as mediaItemFiles from '../persist/mediaItemFiles.ts'
import * as preferencesFile from '../persist/preferencesFile.ts'
import * as ragDocumentFiles from '../persist/ragDocumentFiles.ts'
import { getAudioDir, getMediaDir } from '../persist/userDataPaths.ts'
import * as workspaceStateFiles from '../persist/workspaceStateFiles.ts'
import { buildAgentStoresRegistry } from '../rows/agentStores.ts'
import { buildConversationsRegistry } from '../rows/conversations.ts'
import { buildCoreFilesRegistry } from '../rows/files.ts'
import { buildKernelRegistry } from '../rows/kernel.ts'
import { buildLifecycleSendRegistry } from '../rows/lifecycle.ts'
import { buildMediaItemsRegistry } from '../rows/mediaItems.ts'
import { buildNotificationsRegistry } from '../rows/notifications.ts'
import { buildPermissionsRegistry, buildPermissionsSendRegistry } from '../rows/permissions.ts'
import { buildPreferencesRegistry } from '../rows/preferences.ts'
import { buildRagDocumentsRegistry } from '../rows/ragDocuments.ts'
import { buildSafeStorageRegistry } from '../rows/safeStorage.ts'
import { buildSettingsRegistry } from '../rows/settings.ts'
import { buildCoreSendRegistry, buildCoreWindowRegistry } from '../rows/window.ts'
import { backendsRegistry, services } from './backends.ts'
import { chatRegistries } from './chat.ts'
import { hardwareRegistries } from './hardware.ts'
import { machineRegistries, presetCatalog } from './machine.ts'
import { zmbxMedia } from './media.ts'
import { retrievalRegistry, retrieveRagForTurn } from './retrieval.ts'
import type { SharedUse } from './sharedUse.ts'
import { closeAsk, inFlightWork, orchestrator, permissions, userWaits } from './work.ts'

/**
 * Gathers the rows of all areas into two tables, `invokes` for channels that return an answer and
 * `sends` for those that don't, and hands them to `registerAll` with the shell's ipc. Building the
 * tables also builds what stands behind them: `chatRegistries` creates the chat engine and
 * `machineRegistries` opens the model folders. The same live `settings` record goes to each area
 * that needs it, so a change is seen without registering again. Services are passed as a lookup
 * function, since the registry may be finished later. Rows are spread into one object, so a
 * channel name used twice would silently keep the later row.
 */
interface HandlerCollaborators {
  machineSettings: MachineSettings
  /**
   * Holds what fails during the start until the window first asks for its snapshot. Its `tell`
   * also serves the model folders.
   */
  startFailures: HeldFailures
  /**
   * Supplies the guarded ways out, the demo profile and rows of its own, and is spread whole into
   * what the settings rows get.
   */
  sharedUse: SharedUse
  secrets: Secrets
  requestClose(): void
  /**
   * Reaches the window through the rows of Shared Use, which take it as an argument.
   */
  relaunchApp(): void
}

/**
 * Call it once per process: a second call would build a second chat engine and open the model
 * folders again.
 */
export function registerHandlers(shell: Shell, collaborators: HandlerCollaborators) {
  const { machineSettings, startFailures, sharedUse, secrets, requestClose, relaunchApp } = collaborators
  const { settings } = machineSettings
  // These four come from `waysOut` and not straight from the shell, so that they pass the kiosk
  // check. A direct import of one of them here would go round it.
  const { openExternal, openFileWithSystem, revealFileInFolder, showSaveDialog } = sharedUse.waysOut
  // Only the save dialog is the one from `waysOut`; the open dialog and the message box are the
  // shell's own.
  const dialogs = { showOpenDialog, showSaveDialog, showMessageBox }
  const assets = {
    getMediaDir,
    getLocalPathFromZmbxMediaUrl: zmbxMedia.getLocalPathFromZmbxMediaUrl,
    // Looked up at each call, because the address is `undefined` until the registry is finished
    // and has that service.
    comfyUiBaseUrl: () => services()?.getService('comfyui-backend')?.baseUrl,
  }

  // Built once and kept, because its `invokes` and `sends` go into different tables below; two
  // calls would create two sets of remote inputs.
  const hardware = hardwareRegistries(settings)
  // The first question after it takes 10 ms, which the browser still needs for itself now.
  const { locale } = Intl.DateTimeFormat().resolvedOptions()
  // Both tables are complete before `registerAll` runs, as arguments are evaluated first. If a
  // builder throws, no channel has been registered by this call.
  registerAll(shell.ipc, {
    invokes: {
      ...buildKernelRegistry({
        // Snapshot and release follow each other without an `await`, so no other event can come
        // between them. Releasing first would send the held failures ahead of the snapshot they
        // are meant to follow.
        getKernelSnapshot() {
          const snapshot = getKernelSnapshot()
          // The window listens now, and applies what comes after this snapshot: also what went wrong before it existed.
          startFailures.release()
          return snapshot
        },
      }),
      ...buildSettingsRegistry({
        settings,
        // The arrow calls `update` on `machineSettings` itself; passed bare, the method would lose
        // its `this`.
        updateSettings: (changes) => machineSettings.update(changes),
        // Returns the value resolved above, so the locale stays the same for the whole run.
        locale: () => locale,
        commandLine: process.argv,
        ...sharedUse,
        invalidatePresetCatalog: presetCatalog.invalidatePresetCatalog,
        // Does nothing while there is no finished registry.
        setDisabledBackends: (names) => services()?.setDisabledBackends(names),
        log,
      }),
      ...machineRegistries({
        settings,
        tellUser: startFailures.tell,
        getDemoProfile: sharedUse.getDemoProfile,
        revealInFolder: revealFileInFolder,
        comfyUiModels: () => undefined,
        filterPartnerPresets: async () => {},
        // Nothing fetches them yet, and `noUpdate` would say that somebody had looked.
        updateDravixPresets: async () => ({ result: 'error' }),
      }),
      ...sharedUse.registry(relaunchApp),
      ...hardware.invokes,
      ...backendsRegistry(machineSettings),
      ...chatRegistries({
        settings,
        secrets,
        services,
        userWaits,
        retrieveRagForTurn,
        queue: orchestrator,
        readZmbxMediaAsDataUri: zmbxMedia.readZmbxMediaAsDataUri,
      }),
      ...buildSafeStorageRegistry({
        settings,
        secrets,
        updateSettings: (changes) => machineSettings.update(changes),
        warn: (message) => log.warn(message, 'host-backend', true),
      }),
      ...retrievalRegistry,
      ...buildCoreFilesRegistry({ ...assets, getAudioDir, saveGeneratedAudioFile, log }),
      ...buildCoreWindowRegistry({ dialogs, log }),
      ...buildConversationsRegistry(conversationFiles),
      ...buildAgentStoresRegistry({ ...agentSessionFiles, ...workspaceStateFiles, ...agentTaskFiles }),
      ...buildMediaItemsRegistry(mediaItemFiles),
      ...buildPreferencesRegistry(preferencesFile),
      ...buildRagDocumentsRegistry(ragDocumentFiles),
      ...buildPermissionsRegistry(permissions),
      ...buildNotificationsRegistry({ channelMessageOwner, warn: (message, source) => log.warn(message, source) }),
    },
    sends: {
      ...buildLifecycleSendRegistry({
        setRendererWork: inFlightWork.setRendererWork,
        requestClose,
        answerClose: closeAsk.handleCloseAnswer,
        closeBridgeReady: closeAsk.handleCloseBridgeReady,
      }),
      ...buildPermissionsSendRegistry(userWaits),
      ...hardware.sends,
      ...buildCoreSendRegistry({
        ...assets,
        ...shell,
        openExternal,
        revealFileInFolder,
        // This promise resolves with a text even when opening fails. `failOn` turns a text into a
        // rejection, which `inBackground` then logs; without that step the failure would pass
        // unseen. The function named here is the one from `waysOut`: it stands after `...shell`,
        // so it replaces a shell member of the same name.
        openFileWithSystem: (path) => inBackground(openFileWithSystem(path).then(failOn)),
        // The window argument isn't needed; the drag is started from the path alone.
        startFileDrag: (_window, path) => inBackground(startFileDrag(path)),
        dialogs,
        getWin: getKernelEventWindow,
        externalRes: externalResourcesDir(),
        log,
      }),
    },
  })
}

/**
 * Bridges two ways of reporting: 'No application found' becomes an `Error` with that message,
 * while an empty text lets the promise resolve.
 */
function failOn(failure: string) {
  if (failure) throw new Error(failure)
}

/** For what the window starts without waiting for an answer. */
function inBackground(work: Promise<unknown>) {
  // The `catch` also keeps a rejection from counting as unhandled, which ends a Node process by
  // default. It covers rejections only: something thrown before the promise exists goes to the
  // caller.
  work.catch((error) => log.warn(ipcErrorText(error), 'host-backend'))
}
