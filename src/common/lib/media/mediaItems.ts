/** Tests on gallery items that the window, the event stream and the media runner must answer alike. */
import type { ImageMediaItem, MediaItem, Model3DMediaItem, VideoMediaItem } from '../../types/media.ts'

/** The picture of a queued item, so that its slot exists before there is any output. */
export const PLACEHOLDER_IMAGE_URL =
  'data:image/svg+xml,%3Csvg xmlns="http://www.w3.org/2000/svg" width="1" height="1"%3E%3C/svg%3E'

/** Of one run. Each is prepared before the first is made, and a model may ask for millions. */
export const MOST_ITEMS = 20

export function isInFlight(item: MediaItem): boolean {
  return item.state === 'queued' || item.state === 'generating'
}

export function isImage(item: MediaItem): item is ImageMediaItem {
  return item.type === 'image'
}

export function isVideo(item: MediaItem): item is VideoMediaItem {
  return item.type === 'video'
}

export function is3D(item: MediaItem): item is Model3DMediaItem {
  return item.type === 'model3d'
}

export function mediaItemUrl(item: MediaItem): string {
  if (isVideo(item)) return item.videoUrl
  return is3D(item) ? item.model3dUrl : item.imageUrl
}

/** False for the slots that a cancelled batch leaves; galleries hide those. */
export function hasDisplayableMedia(item: MediaItem): boolean {
  return !['', PLACEHOLDER_IMAGE_URL].includes(mediaItemUrl(item).trim())
}
