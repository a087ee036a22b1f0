/**
 * Drags a generated file out of the window. The desktop shell goes on with the drag, with the file in place of the picture;
 * where it can't, the browser's own drag offers the file as a download.
 */
import { mediaItemUrl } from '../../../common/lib/media/mediaItems.ts'
import type { MediaItem } from '../../../common/types/media.ts'
import { readableUrl } from '../images/readableUrl.ts'

/** The player's buttons and its slider lie on the film, and the browser doesn't tell them from it. */
const PLAYER_HEIGHT = 80

export function dragOut(event: DragEvent, item: MediaItem, dragFile = hostApi.startDrag): void {
  const film = event.currentTarget instanceof Element && event.currentTarget.querySelector('video')
  if (film && event.clientY > film.getBoundingClientRect().bottom - PLAYER_HEIGHT) return event.preventDefault()
  const url = mediaItemUrl(item)
  if (envVars.dragsFiles) {
    event.preventDefault()
    if (url) dragFile(url)
  } else if (url) {
    const name = decodeURIComponent(url.split('/').at(-1)!)
    event.dataTransfer?.setData('DownloadURL', `application/octet-stream:${name}:${readableUrl(url)}`)
  }
}
