/** ComfyUI's custom nodes, packages and page. */
import type { ComfyUICustomNodeRepoId } from '../media.ts'
import { invoke, lockable, type IpcMutationResult, type IpcRow } from '../rows.ts'

/**
 * The lock is set row by row: installing, downloading, uninstalling and opening the page are
 * refused while Shared Use locks the settings, the queries are not. A new row that changes the
 * installation needs its own `lockable`. Installing a package resolves to nothing, whereas the
 * node rows answer a boolean.
 */
export const comfyuiRows = {
  'comfyui:isGitInstalled': invoke<[], boolean>(),
  'comfyui:isComfyUIInstalled': invoke<[], boolean>(),
  'comfyui:getGitRef': invoke<[repoDir: string], string | undefined>(),
  'comfyui:isPackageInstalled': invoke<[packageSpecifier: string], boolean>(),
  'comfyui:installPypiPackage': lockable(invoke<[packageSpecifier: string], void>()),
  'comfyui:isCustomNodeInstalled': invoke<[nodeRepoRef: ComfyUICustomNodeRepoId], boolean>(),
  'comfyui:downloadCustomNode': lockable(invoke<[nodeRepoData: ComfyUICustomNodeRepoId], boolean>()),
  'comfyui:uninstallCustomNode': lockable(invoke<[nodeRepoData: ComfyUICustomNodeRepoId], boolean>()),
  'comfyui:listInstalledCustomNodes': invoke<[], string[]>(),
  'comfyui:openInBrowser': lockable(invoke<[], IpcMutationResult>()),
} satisfies Record<string, IpcRow>
