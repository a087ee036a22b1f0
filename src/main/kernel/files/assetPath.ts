/** From an address under which the window shows a picture to the file behind it, never to one outside its folder. */
import { join } from 'node:path'
import { pathInside } from './folderPaths.ts'

export interface AssetFolders {
  getMediaDir(): string
  getLocalPathFromZmbxMediaUrl(url: unknown): string | undefined
  /** ComfyUI's address, once it has one: its output folder is the media folder. */
  comfyUiBaseUrl(): string | undefined
}

export function getAssetPathFromUrl(url: string, folders: AssetFolders): string | undefined {
  if (url.startsWith('zmbx-media://')) return folders.getLocalPathFromZmbxMediaUrl(url)
  const parsed = URL.parse(url)
  if (!parsed) {
    console.error('Could not find image for URL', url)
    return undefined
  }
  const comfyUi = URL.parse(folders.comfyUiBaseUrl() ?? '')
  const query = parsed.searchParams
  const name =
    comfyUi?.origin === parsed.origin
      ? join(query.get('subfolder') ?? '', query.get('filename') ?? '')
      : parsed.pathname
  const path = join(folders.getMediaDir(), name)
  return pathInside(folders.getMediaDir(), path) === undefined ? undefined : path
}
