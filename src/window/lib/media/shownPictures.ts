/** What is done with a picture that the window shows: looking whether it was blocked, and copying it. */
import { drawn, encode, loadImage, measureImage } from '../images/drawing.ts'
import { smallPictureUrl } from './smallPictures.ts'

/** The safety checker's stand-in for a blocked picture: black, and exactly this large. */
const PLACEHOLDER_EDGE = 512
/** Enough to see that a picture isn't black. */
const GLANCE_EDGE = 16
const PLACEHOLDER_SAMPLES = [
  [0, 0],
  [255, 0],
  [511, 0],
  [0, 255],
  [255, 255],
  [511, 255],
  [0, 511],
  [255, 511],
  [511, 511],
  [128, 128],
  [384, 384],
  [64, 448],
  [448, 64],
]
const ALMOST_BLACK = 5

/** Copies the picture behind an address. Settles when the clipboard has it, which takes pictures only as PNG. */
export async function copyImage(url: string): Promise<void> {
  const image = await loadImage(url)
  const picture = await encode(drawn(image, image), 'image/png')
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })])
}

/** Whether the picture is the safety checker's black stand-in. Never fails; what can't be read isn't blocked. */
export async function checkIfNsfwBlocked(url: string): Promise<boolean> {
  try {
    // Hardly any picture is black, and the small one tells: else a look at the history reads every large one.
    const small = await measureImage(smallPictureUrl(url)).catch(() => undefined)
    if (small && !isBlack(small, GLANCE_EDGE)) return false
    const image = await measureImage(url)
    return image.width === PLACEHOLDER_EDGE && image.height === PLACEHOLDER_EDGE && isBlack(image, PLACEHOLDER_EDGE)
  } catch {
    return false
  }
}

/** `edge`: how large it is drawn for that. */
function isBlack(image: HTMLImageElement, edge: number): boolean {
  const context = drawn(image, { width: edge, height: edge }, { willReadFrequently: true }).getContext('2d')
  return PLACEHOLDER_SAMPLES.every((sample) => {
    const [x, y] = sample.map((at) => Math.floor((at * edge) / PLACEHOLDER_EDGE))
    return context
      ?.getImageData(x!, y!, 1, 1)
      .data.slice(0, 3)
      .every((channel) => channel <= ALMOST_BLACK)
  })
}
