/** Pictures on their way between the page, the clipboard and the media folder. */
import { isBase64ImageDataUri, mediaUrl } from '../../../common/lib/media/mediaUrl.ts'

/** Every call stores a new file; the main process takes PNG, JPEG and WebP. */
export async function saveImageToMediaInput(dataUri: string): Promise<string> {
  return mediaUrl(await hostApi.saveImageToMediaInput(dataUri))
}

/** By its path, if it has one: the window can't hold a recording of hours. */
export async function saveAudioToMediaInput(clip: File): Promise<string> {
  const path = await hostApi.getFilePath(clip)
  const stored = path
    ? hostApi.copyAudioToMediaInput(path, clip.type)
    : hostApi.saveAudioToMediaInput(await fileToDataUri(clip))
  return mediaUrl(await stored)
}

export function fileToDataUri(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('loadend', () => {
      if (typeof reader.result === 'string') resolve(reader.result)
      else reject(reader.error ?? new Error('Failed to read the file'))
    })
    reader.readAsDataURL(file)
  })
}

export async function imageUrlToDataUri(url: string): Promise<string> {
  if (isBase64ImageDataUri(url)) return url
  if (!url.startsWith('zmbx-media://')) return fileToDataUri(await (await fetch(url)).blob())
  // Read by the main process, as a page may not fetch every address that it may show.
  const answer = await hostApi.readZmbxMediaAsBase64(url)
  if (!answer.success) throw new Error(`readZmbxMediaAsBase64 failed: ${answer.error}`)
  return `data:${imageTypeOf(url)};base64,${answer.data}`
}

function imageTypeOf(url: string): string {
  const name = url.toLowerCase().replace(/[?#].*$/s, '')
  if (/\.jpe?g$/.test(name)) return 'image/jpeg'
  return name.endsWith('.webp') ? 'image/webp' : 'image/png'
}
