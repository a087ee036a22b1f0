/** ComfyUI's tools, screenshots, key storage, Shared Use and cloud providers. */
import type { ScreenCapturePermission, ScreenshotWindow, ScreenshotWindowSource } from '../hardware.ts'
import type { ComfyUICustomNodeRepoId } from '../media.ts'
import { invoke, send, type CloudModelListResult, type IpcMutationResult, type IpcOk, type IpcRow } from '../rows.ts'
import type { DemoConfigSaveResult, DemoConfigUpdate, SharedUsePresetEntry } from '../sharedUse.ts'

/**
 * Each row fixes a channel's argument tuple and answer type, and `satisfies` checks the rows
 * without widening them: `ChannelArgs<'cloudProvider:saveKey'>` stays `[providerId: string, key:
 * string]`. An annotation with `Record<string, IpcRow>` would turn the channel names into plain
 * `string` and lose that. Absence is spelled differently from row to row: `getGitRef` may answer
 * undefined, `getKey` null. `deleteKey` promises `IpcOk` alone, so its type leaves a caller no
 * failed result to handle, while `saveKey` does. `openPermissionSettings` is a send and brings
 * nothing back; whoever needs the outcome has to ask `getPermissionStatus` afterwards.
 */
export const comfyuiChannels = {
  'comfyui:isGitInstalled': invoke<[], boolean>(),
  'comfyui:isComfyUIInstalled': invoke<[], boolean>(),
  'comfyui:getGitRef': invoke<[repoDir: string], string | undefined>(),
  'comfyui:isPackageInstalled': invoke<[packageSpecifier: string], boolean>(),
  'comfyui:installPypiPackage': invoke<[packageSpecifier: string], void>(),
  'comfyui:isCustomNodeInstalled': invoke<[nodeRepoRef: ComfyUICustomNodeRepoId], boolean>(),
  'comfyui:downloadCustomNode': invoke<[nodeRepoData: ComfyUICustomNodeRepoId], boolean>(),
  'comfyui:uninstallCustomNode': invoke<[nodeRepoData: ComfyUICustomNodeRepoId], boolean>(),
  'comfyui:listInstalledCustomNodes': invoke<[], string[]>(),
  'comfyui:openInBrowser': invoke<[], IpcMutationResult>(),

  'screenshot:listWindows': invoke<[], ScreenshotWindowSource[]>(),
  /** Answers a PNG data URI. */
  'screenshot:captureWindow': invoke<[target: ScreenshotWindow], string>(),
  'screenshot:getPermissionStatus': invoke<[], ScreenCapturePermission>(),
  'screenshot:openPermissionSettings': send<[]>(),

  'safeStorage:isEncryptionAvailable': invoke<[], boolean>(),
  'safeStorage:enablePlainTextEncryption': invoke<[], IpcMutationResult>(),

  'demoMode:leave': invoke<[passcode?: string], IpcMutationResult>(),
  'demoMode:enter': invoke<[], IpcMutationResult>(),
  'demoMode:save': invoke<[update: DemoConfigUpdate], DemoConfigSaveResult>(),
  'demoMode:listPresets': invoke<[], SharedUsePresetEntry[]>(),
  'demoMode:restart': invoke<[], void>(),

  /** An empty key deletes the stored one. */
  'cloudProvider:saveKey': invoke<[providerId: string, key: string], IpcMutationResult>(),
  'cloudProvider:getKey': invoke<[providerId: string], string | null>(),
  'cloudProvider:deleteKey': invoke<[providerId: string], IpcOk>(),
  'cloudProvider:listModels': invoke<[providerId: string, baseUrl: string, authStyle: string], CloudModelListResult>(),
} satisfies Record<string, IpcRow>
