/** Makes a reference picture as large as its workflow will use it, before it is stored. */
import { offersSetting } from '../../../common/lib/presets/offersSetting.ts'
import type { ComfyUIApiWorkflow, ComfyUiPreset } from '../../../common/types/preset.ts'
import { resize } from '../images/drawing.ts'
import { fileToDataUri } from '../images/images.ts'
import { readableUrl } from '../images/readableUrl.ts'
import { fittedReferenceSize, type PixelSize, referencePixelBudget } from '../presets/referenceFit.ts'

const SCALERS = ['FluxKontextImageScale', 'ImageScaleToTotalPixels']

export async function fitReference(
  dataUri: string,
  preset: ComfyUiPreset | null | undefined,
  nodeTitle: string,
  panelSize: PixelSize,
): Promise<string> {
  const workflow = fittingWorkflow(preset?.comfyUiApiWorkflow, nodeTitle)
  const isPanelSize = preset && offersSetting(preset, 'width')
  const budget = isPanelSize ? referencePixelBudget(preset.category, panelSize.width, panelSize.height) : undefined
  // Nothing would shrink it, whatever its size: a large photo takes a second to unpack.
  if (!budget && !fittedReferenceSize(1, 1, workflow)) return dataUri
  try {
    const data = await resize(await (await fetch(readableUrl(dataUri))).blob(), ({ width, height }) =>
      fittedReferenceSize(width, height, workflow, budget),
    )
    return data ? await fileToDataUri(data) : dataUri
  } catch (error) {
    console.warn('Failed to fit reference image, using original', error)
    return dataUri
  }
}

/**
 * The workflow, if it is the one that decides how large the picture of that node is used. One that also takes the picture as
 * it is, such as to paint a part of it anew, must get it whole.
 */
export function fittingWorkflow(workflow: ComfyUIApiWorkflow | undefined, nodeTitle: string): unknown {
  const nodes = Object.entries(workflow ?? {})
  const loaders = new Set(nodes.filter(([, { _meta }]) => _meta?.title === nodeTitle).map(([id]) => id))
  const takers = nodes.filter(([, { inputs = {} }]) =>
    Object.values(inputs).some((value) => Array.isArray(value) && loaders.has(String(value[0]))),
  )
  const isScaled = takers.some(([, { class_type = '' }]) => SCALERS.includes(class_type))
  return isScaled && takers.some(([, { class_type = '' }]) => !SCALERS.includes(class_type)) ? undefined : workflow
}
