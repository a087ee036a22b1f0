/** What both processes know of small pictures: the window makes them, the main process keeps them beside the originals. */

/** In the media folder. */
export const SMALL_FOLDER = 'small'
/** Covers the largest place that shows one, on fine screens too. */
export const SMALL_SIZE = { width: 240, height: 144 }

export const VIDEO_ENDING = /\.(mp4|webm|mov|mkv)$/i
export const MODEL_ENDING = /\.(glb|gltf)$/i

const ENDING = '.webp'

/** Both paths count from the media folder. */
export function smallPicturePath(original: string): string {
  return `${SMALL_FOLDER}/${original}${ENDING}`
}

/** The other way, for a path that counts from the folder of small pictures. */
export function originalOf(smallPicture: string): string {
  return smallPicture.slice(0, -ENDING.length)
}
