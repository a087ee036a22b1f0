/**
 * ComfyUI's tools for the window. Its service is looked up at each call, since the rows are older. A custom node's name is
 * checked before anything else: it came from the window, and ends up in a path and in git commands.
 */
import { failure } from '../../common/lib/codedTexts.ts'
import { assertSafeCustomNodeRepoId } from '../../common/lib/media/customNodeSpecs.ts'
import type { comfyuiRows } from '../../common/types/rows/comfyui.ts'
import type { ComfyUiBackendService } from '../adapters/backends/comfyUi/comfyUiBackendService.ts'
import { mutation } from '../kernel/wire/answers.ts'
import { ipcFail, type InvokeHandlers } from '../kernel/wire/ipc.ts'

interface ComfyuiDeps {
  comfyUi():
    | Pick<ComfyUiBackendService, 'baseUrl' | 'currentStatus' | 'getLoopbackAuthToken' | 'customNodes'>
    | undefined
  openExternal(url: string): unknown
}

const NO_SERVICE = 'ComfyUI backend service not found'

export function buildComfyuiRegistry({ comfyUi, openExternal }: ComfyuiDeps): InvokeHandlers<typeof comfyuiRows> {
  function nodes() {
    const service = comfyUi()
    if (!service) throw new Error(NO_SERVICE)
    return service.customNodes
  }

  return {
    /** The address lets the browser in once; from then on it has a cookie. */
    async 'comfyui:openInBrowser'() {
      const service = comfyUi()
      if (!service) return ipcFail(NO_SERVICE)
      // Its port is known before anything listens there: the browser would only say that nobody answers.
      if (!service.baseUrl || service.currentStatus !== 'running') return ipcFail(failure('media/not-running'))
      const url = new URL('/zmbx/launch', service.baseUrl)
      url.searchParams.set('launch_token', service.getLoopbackAuthToken())
      return mutation(() => openExternal(url.href))
    },
    'comfyui:isGitInstalled': async () => comfyUi()?.customNodes.isGitInstalled() ?? false,
    'comfyui:isComfyUIInstalled': async () => nodes().isComfyUIInstalled(),
    'comfyui:getGitRef': async (_context, repoDir) => comfyUi()?.customNodes.getGitRef(repoDir),
    'comfyui:isPackageInstalled': async (_context, specifier) =>
      comfyUi()?.customNodes.isPackageInstalled(specifier) ?? false,
    'comfyui:installPypiPackage': async (_context, specifier) => nodes().installPypiPackage(specifier),
    async 'comfyui:isCustomNodeInstalled'(_context, id) {
      assertSafeCustomNodeRepoId(id)
      return nodes().isCustomNodeInstalled(id)
    },
    async 'comfyui:downloadCustomNode'(_context, id) {
      assertSafeCustomNodeRepoId(id)
      return nodes().downloadCustomNode(id)
    },
    async 'comfyui:uninstallCustomNode'(_context, id) {
      assertSafeCustomNodeRepoId(id)
      return nodes().uninstallCustomNode(id)
    },
    'comfyui:listInstalledCustomNodes': async () => nodes().listInstalledCustomNodes(),
  }
}
