/**
 * The viewer of 3D models, loaded with its first use. Models stay in memory only while something shows them, and nothing is
 * ever fetched from outside: a model in a packing that would need that says that it can't be shown.
 */
import type { ModelViewerElement } from '@google/model-viewer'
import sky from '../../../assets/media/sky.webp'

export type ModelElement = ModelViewerElement

let loading: Promise<typeof ModelViewerElement> | undefined

export async function createModelElement(options: Partial<ModelElement>): Promise<ModelElement> {
  const Viewer = await (loading ??= load())
  return Object.assign(new Viewer(), options)
}

async function load() {
  const { ModelViewerElement: Viewer } = await import('@google/model-viewer')
  Viewer.modelCacheSize = 0
  Object.assign(Viewer, { dracoDecoderLocation: 'about:blank', ktx2TranscoderLocation: 'about:blank' })
  return Viewer
}

/** The picture all around that lights a model. */
export const skyUrl = sky
