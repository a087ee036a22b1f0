/** ComfyUI's custom nodes, packages and page. */
import type { ComfyUICustomNodeRepoId } from '../media.ts'
import { invoke, type IpcMutationResult, type IpcRow } from '../rows.ts'

export const comfyuiRows = {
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
} satisfies Record<string, IpcRow>
