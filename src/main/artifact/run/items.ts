/** The gallery items of a run: one for each picture, video or 3D model that it makes, from its empty slot to its file. */
import { randomUUID } from 'node:crypto'
import type { ComfyOutput } from '../../../common/lib/media/comfyMessages.ts'
import { hasDisplayableMedia, PLACEHOLDER_IMAGE_URL } from '../../../common/lib/media/mediaItems.ts'
import { mediaUrl } from '../../../common/lib/media/mediaUrl.ts'
import { getFirstVariantName } from '../../../common/lib/presets/firstVariant.ts'
import type {
  ArtifactRunPayload,
  ComfyDynamicInputWithCurrent,
  ImageMediaItem,
  MediaItem,
  Model3DMediaItem,
  VideoMediaItem,
} from '../../../common/types/media.ts'

/** Seeds that are drawn lie below. */
const SEEDS = 1_000_000

/** -1 stands for any. */
export function drawnSeed(seed: number): number {
  return seed === -1 ? Math.floor(Math.random() * SEEDS) : seed
}

/** The runs of a batch differ by their seeds alone, which count up. */
export function buildItems(payload: ArtifactRunPayload): MediaItem[] {
  const { params, mode, source, inputs } = payload
  const { width, height, batchSize, ...shared } = params
  const firstSeed = drawnSeed(params.seed)
  return Array.from({ length: batchSize }, (_, index) => ({
    id: randomUUID(),
    mode,
    sourceImageUrl: source,
    state: 'queued',
    type: 'image',
    imageUrl: PLACEHOLDER_IMAGE_URL,
    settings: {
      ...shared,
      preset: payload.preset.name,
      variant: variantName(payload),
      batchSize,
      seed: firstSeed + index,
      height,
      width,
      resolution: `${width}x${height}`,
      safetyCheck: payload.safetyCheck ?? true,
      showPreview: payload.showPreview ?? true,
    },
    // What an input holds is the workflow's business; the window shows it as it is.
    dynamicSettings: inputs as ComfyDynamicInputWithCurrent[],
    createdAt: Date.now(),
  }))
}

/** The preset keeps its whole list of variants: the first isn't always the one that was applied. */
export function variantName({ variant, preset }: ArtifactRunPayload): string | undefined {
  return variant ?? getFirstVariantName(preset)
}

export function isDoneWithMedia(item: MediaItem): boolean {
  return item.state === 'done' && hasDisplayableMedia(item)
}

type ItemMedia =
  | Pick<ImageMediaItem, 'type' | 'imageUrl'>
  | Pick<VideoMediaItem, 'type' | 'videoUrl' | 'thumbnailUrl'>
  | Pick<Model3DMediaItem, 'type' | 'model3dUrl'>

/** What a node has saved; nothing when it only shows something. */
export function mediaOfOutput(output: ComfyOutput): ItemMedia | undefined {
  if ('images' in output) {
    const index = output.images.findIndex(isSaved)
    const file = output.images[index]
    if (!file) return undefined
    const url = fileUrl(file.subfolder, file.filename)
    const isFilm = output.animated?.[index] && !isPicture(file)
    return isFilm ? { type: 'video', videoUrl: url } : { type: 'image', imageUrl: url }
  }
  if ('gifs' in output) {
    const file = output.gifs.find(isSaved)
    if (!file) return undefined
    const { subfolder, filename, workflow } = file
    if (isPicture(file)) return { type: 'image', imageUrl: fileUrl(subfolder, filename) }
    return { type: 'video', videoUrl: fileUrl(subfolder, filename), thumbnailUrl: fileUrl(subfolder, workflow) }
  }
  const file = output['3d'].find(isSaved)
  return file && { type: 'model3d', model3dUrl: fileUrl(file.subfolder, file.filename) }
}

/** ComfyUI shows previews of nodes from a folder that is emptied at its start. */
function isSaved({ type }: { type: string }): boolean {
  return type === 'output'
}

/** Moving ones too, which players of films refuse. */
function isPicture({ filename }: { filename: string }): boolean {
  return /\.(webp|png|gif)$/i.test(filename)
}

/** ComfyUI saves into the media folder, so a file needs no copy. */
function fileUrl(subfolder: string, filename: string): string {
  return mediaUrl(subfolder && filename ? `${subfolder}/${filename}` : filename)
}
