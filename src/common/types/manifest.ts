/**
 * The manifest: every channel between the window and the main process, in one table that both build against. The main
 * process registers one handler for each row, the window reaches each through one member of `hostApi`; both follow
 * from the row alone. Only the kernel event stream stands outside it.
 */
import type { InvokeRow, IpcKind, IpcRow, PushRow, SendRow } from './rows.ts'
import { agentModeRows } from './rows/agentMode.ts'
import { agentStoresRows } from './rows/agentStores.ts'
import { artifactRows } from './rows/artifact.ts'
import { cameraCaptureRows, screenshotRows } from './rows/capture.ts'
import { chatLoadRows, chatRows } from './rows/chat.ts'
import { cloudProviderRows } from './rows/cloudProvider.ts'
import { comfyuiRows } from './rows/comfyui.ts'
import { conversationsRows } from './rows/conversations.ts'
import { demoModeRows } from './rows/demoMode.ts'
import { devicesRows } from './rows/devices.ts'
import { filesRows } from './rows/files.ts'
import { gamesRows } from './rows/games.ts'
import { hardwareRows } from './rows/hardware.ts'
import { homeAgentRows } from './rows/homeAgent.ts'
import { kernelRows } from './rows/kernel.ts'
import { lifecycleRows } from './rows/lifecycle.ts'
import { mcpRows } from './rows/mcp.ts'
import { mediaItemsRows } from './rows/mediaItems.ts'
import { modelsRows } from './rows/models.ts'
import { modelServersRows } from './rows/modelServers.ts'
import { notificationsRows } from './rows/notifications.ts'
import { permissionsRows } from './rows/permissions.ts'
import { preferencesRows } from './rows/preferences.ts'
import { presetsRows } from './rows/presets.ts'
import { questionsRows } from './rows/questions.ts'
import { ragDocumentsRows } from './rows/ragDocuments.ts'
import { retrievalRows } from './rows/retrieval.ts'
import { safeStorageRows } from './rows/safeStorage.ts'
import { servicesRows } from './rows/services.ts'
import { settingsRows } from './rows/settings.ts'
import { tracingRows } from './rows/tracing.ts'
import { uploadsRows } from './rows/uploads.ts'
import { webBrowserRows } from './rows/webBrowser.ts'
import { windowRows } from './rows/window.ts'

export const CHANNELS = {
  ...agentModeRows,
  ...agentStoresRows,
  ...artifactRows,
  ...screenshotRows,
  ...cameraCaptureRows,
  ...chatRows,
  ...chatLoadRows,
  ...cloudProviderRows,
  ...comfyuiRows,
  ...conversationsRows,
  ...demoModeRows,
  ...devicesRows,
  ...filesRows,
  ...gamesRows,
  ...hardwareRows,
  ...homeAgentRows,
  ...kernelRows,
  ...lifecycleRows,
  ...mcpRows,
  ...mediaItemsRows,
  ...modelsRows,
  ...modelServersRows,
  ...notificationsRows,
  ...permissionsRows,
  ...preferencesRows,
  ...presetsRows,
  ...questionsRows,
  ...ragDocumentsRows,
  ...retrievalRows,
  ...safeStorageRows,
  ...servicesRows,
  ...settingsRows,
  ...tracingRows,
  ...uploadsRows,
  ...webBrowserRows,
  ...windowRows,
} satisfies Record<string, IpcRow>

/** Carries every `KernelEvent`; the kernel bus sends on it directly, and `hostApi.onKernelEvent` listens to it. */
export const KERNEL_EVENT_CHANNEL = 'kernel:event'

export type ChannelManifest = typeof CHANNELS
export type ChannelName = keyof ChannelManifest

type NamesOfKind<Kind extends IpcKind> = {
  [Name in ChannelName]: ChannelManifest[Name]['kind'] extends Kind ? Name : never
}[ChannelName]

export type InvokeChannelName = NamesOfKind<'invoke'>
export type SendChannelName = NamesOfKind<'send'>
export type PushChannelName = NamesOfKind<'push'>
export type RawPushChannelName = {
  [Name in PushChannelName]: ChannelManifest[Name] extends { raw: true } ? Name : never
}[PushChannelName]

/** The arguments of an invoke or a send, in order. */
export type ChannelArgs<Name extends InvokeChannelName | SendChannelName> = ChannelManifest[Name] extends
  | InvokeRow<infer Args, unknown>
  | SendRow<infer Args>
  ? Args
  : never

/** What an invoke answers. */
export type ChannelResult<Name extends InvokeChannelName> =
  ChannelManifest[Name] extends InvokeRow<unknown[], infer Result> ? Result : never

export type PushPayload<Name extends PushChannelName> =
  ChannelManifest[Name] extends PushRow<infer Payload> ? Payload : never
