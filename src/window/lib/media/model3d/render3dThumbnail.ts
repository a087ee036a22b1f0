/** A still picture of a 3D model, for places that show no model. */
import { fileToDataUri } from '../../images/images.ts'
import { drawableModelUrl } from './drawableModel.ts'
import { createModelElement, skyUrl, type ModelElement } from './modelViewer.ts'

interface Render3dThumbnailOptions {
  width?: number
  height?: number
  timeoutMs?: number
}

export interface Render3dThumbnailResult {
  /** Without the head of a data URI. */
  base64: string
  mime: 'image/jpeg'
}

/** The sky is large, and black until it has been drawn. */
const SKY_MS = 800

export async function render3dThumbnail(
  url: string,
  { width = 768, height = 768, timeoutMs = 45_000 }: Render3dThumbnailOptions = {},
): Promise<Render3dThumbnailResult> {
  // The file is checked before a viewer exists, so a model that is refused throws here and leaves
  // nothing on the page to clear away.
  const model = await drawableModelUrl(url)
  const viewer = await createModelElement({ cameraControls: true, exposure: 1, skyboxImage: skyUrl, loading: 'eager' })
  // What lies outside the window is never drawn, so it stands in a corner, unseen.
  Object.assign(viewer.style, {
    position: 'fixed',
    left: '0',
    bottom: '0',
    width: `${width}px`,
    height: `${height}px`,
    opacity: '0.01',
    pointerEvents: 'none',
    zIndex: '-1',
    background: 'transparent',
  })
  document.body.append(viewer)
  try {
    // The time limit covers this step alone, not the reading of the file before it or the wait for
    // the sky after it.
    await loadModel(viewer, model, timeoutMs)
    await viewer.updateComplete
    await new Promise((resolve) => setTimeout(resolve, SKY_MS))
    const picture = await viewer.toBlob({ mimeType: 'image/jpeg', qualityArgument: 0.9, idealAspect: false })
    // A data URI such as "data:image/jpeg;base64,AAAA" splits into its head and "AAAA". Without
    // that mark, or with nothing behind it, the result is an error rather than an empty picture.
    const [, base64] = (await fileToDataUri(picture)).split('base64,')
    if (!base64) throw new Error('render3dThumbnail: the picture was read in an unexpected form')
    return { base64, mime: 'image/jpeg' }
  } finally {
    // This runs after a failure too. The address may be the model's ordinary one instead of an
    // object URL, and revoking that does nothing.
    URL.revokeObjectURL(model)
    viewer.remove()
  }
}

/**
 * Turns the viewer's events into one promise: whichever comes first of load, error and timeout
 * settles it, and later ones change nothing.
 */
async function loadModel(viewer: ModelElement, url: string, timeoutMs: number): Promise<void> {
  const settled = new AbortController()
  const { signal } = settled
  try {
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error('render3dThumbnail: model load timed out')), timeoutMs)
      signal.addEventListener('abort', () => clearTimeout(timer))
      viewer.addEventListener('load', () => resolve(), { signal })
      viewer.addEventListener(
        'error',
        (event) => reject(new Error(`render3dThumbnail: model failed to load (${messageOf(event)})`)),
        { signal },
      )
      // Set last, so that both listeners are in place before the viewer can report anything about
      // this model.
      viewer.src = url
    })
  } finally {
    // One abort takes off both listeners and, through the signal's own listener, stops the timer,
    // however the loading ended.
    settled.abort()
  }
}

function messageOf(event: Event): string {
  // A plain event has no detail, hence the empty object. An empty message also falls back to the
  // bare word "error" below.
  const { sourceError } = (event as CustomEvent<{ sourceError?: Error }>).detail ?? {}
  return sourceError?.message || 'error'
}
