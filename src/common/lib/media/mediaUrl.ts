/** Addresses of pictures as both processes write and recognise them. */

/** The address of a file below the media folder; the path keeps its letter case, so it stays out of the host part. */
export function mediaUrl(relativePath: string): string {
  const segments = relativePath.replaceAll('\\', '/').replace(/^\/+/, '').split('/')
  return `zmbx-media://media/${segments.map(encodeURIComponent).join('/')}`
}

/** A picture that the main process can store. */
export function isBase64ImageDataUri(url: string | null | undefined): boolean {
  return /^data:image\/(png|jpeg|webp);base64,/.test(url ?? '')
}

export function isImageUrl(url: string | null | undefined): boolean {
  return isBase64ImageDataUri(url) || (url ?? '').startsWith('zmbx-media://')
}
