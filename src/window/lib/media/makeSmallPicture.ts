/**
 * Makes the small pictures, each once in its life. It happens here, since only the browser reads every kind: pictures, films
 * and 3D models.
 */
import { MODEL_ENDING, SMALL_SIZE, VIDEO_ENDING } from '../../../common/lib/media/smallPictures.ts'
import { fileToDataUri } from '../images/images.ts'
import { readableUrl } from '../images/readableUrl.ts'
import { readMedia } from '../images/readMedia.ts'
import { workOnPicture } from './pictures/pictureWork.ts'
import { isInMediaFolder } from './smallPictures.ts'

interface Wish {
  url: string
  isWanted(): boolean
  settle(made: string | undefined): void
}

const FILM_MS = 20_000

/** The newest last: it is what the user looks at now. */
const wishes: Wish[] = []
let isMaking = false

/**
 * The new small picture, to be shown at once; nothing when the original can't be read, or nobody wants it any more. One is made
 * at a time: whoever scrolls through a thousand old pictures keeps a window that follows.
 */
export function makeSmallPicture(url: string, isWanted = () => true): Promise<string | undefined> {
  if (!isInMediaFolder(url)) return Promise.resolve(undefined)
  const made = new Promise<string | undefined>((settle) => wishes.push({ url, isWanted, settle }))
  if (!isMaking) void fulfil()
  return made
}

async function fulfil(): Promise<void> {
  isMaking = true
  for (let wish = wishes.pop(); wish; wish = wishes.pop()) {
    const { url, isWanted, settle } = wish
    settle(isWanted() ? await make(url) : undefined)
  }
  isMaking = false
}

async function make(url: string): Promise<string | undefined> {
  try {
    const dataUri = await fileToDataUri(await shrink(url))
    const answer = await hostApi.saveSmallPicture(url, dataUri)
    if (!answer.success) console.warn(`The small picture of ${url} wasn't stored: ${answer.error}`)
    return dataUri
  } catch (error) {
    console.warn(`There is no small picture of ${url}:`, error)
    return undefined
  }
}

async function shrink(url: string): Promise<Blob> {
  if (VIDEO_ENDING.test(url)) return firstFrame(url)
  const picture = MODEL_ENDING.test(url) ? await modelPicture(url) : await readMedia(url)
  return workOnPicture('shrink', { picture, ...SMALL_SIZE })
}

async function modelPicture(url: string): Promise<Blob> {
  const { render3dThumbnail } = await import('./model3d/render3dThumbnail.ts')
  const { base64, mime } = await render3dThumbnail(url, { width: 2 * SMALL_SIZE.width, height: 2 * SMALL_SIZE.height })
  return (await fetch(`data:${mime};base64,${base64}`)).blob()
}

/** The player reads as much of the film as it needs for it. */
async function firstFrame(url: string): Promise<Blob> {
  const video = document.createElement('video')
  Object.assign(video, { crossOrigin: 'anonymous', muted: true, preload: 'auto', src: readableUrl(url) })
  try {
    await new Promise((resolve, reject) => {
      video.addEventListener('loadeddata', resolve)
      video.addEventListener('error', () => reject(new Error(video.error?.message ?? 'The film can’t be read')))
      // One that is cut off may say nothing at all, and the others wait for it.
      setTimeout(() => reject(new Error('The film gives no picture')), FILM_MS)
    })
    const { videoWidth, videoHeight } = video
    const scale = Math.min(1, Math.max(SMALL_SIZE.width / videoWidth, SMALL_SIZE.height / videoHeight))
    const canvas = new OffscreenCanvas(Math.round(videoWidth * scale), Math.round(videoHeight * scale))
    canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height)
    return await canvas.convertToBlob({ type: 'image/webp', quality: 0.8 })
  } finally {
    // Else the browser keeps the film open.
    video.removeAttribute('src')
    video.load()
  }
}
