/** The pictures that image editing starts from on a guided Shared Use station, each made for its sample prompt. */
import type { ImageMediaItem } from '../../../common/types/media.ts'
import lowResolutionPicture from '../../assets/demo/cat_low_resolution.png'
import inputPicture from '../../assets/demo/dog_with_people.jpg'
import sketchPicture from '../../assets/demo/sketch_of_building.png'
import { useDemoMode } from './demoMode.ts'

/** The store of the image panel, as far as it is needed here. */
interface ImageInputs {
  copyImageAsInputForMode(item: ImageMediaItem, mode: 'imageEdit'): Promise<unknown>
}

/** The product mode's own picture, if it ships one. */
function getDemoModeInputImage(): string {
  return useDemoMode().profile?.inputImage ?? inputPicture
}

function getDemoModeSketchInputImage(): string {
  return sketchPicture
}

function getDemoModeUpscaleInputImage(): string {
  return lowResolutionPicture
}

/** Makes the preset's picture the one to edit. */
export async function populateImageEditHistory(images: ImageInputs, presetName?: string): Promise<void> {
  await images.copyImageAsInputForMode(
    {
      id: 'demo-source',
      type: 'image',
      state: 'done',
      mode: 'imageEdit',
      imageUrl: pictureFor(presetName),
      settings: {},
    },
    'imageEdit',
  )
}

export function pictureFor(presetName: string | undefined): string {
  if (presetName === 'Sketch to Photo') return getDemoModeSketchInputImage()
  return presetName === 'Upscale' ? getDemoModeUpscaleInputImage() : getDemoModeInputImage()
}

export function isDemoPicture(url: string | undefined): boolean {
  return [getDemoModeSketchInputImage(), getDemoModeUpscaleInputImage(), getDemoModeInputImage()].some(
    (picture) => picture === url,
  )
}
