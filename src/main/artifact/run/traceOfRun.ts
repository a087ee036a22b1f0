/*
 * Turns the payload of a run into the flat parameters of its trace, keeping the name and media
 * type of the preset, the target and current value of each input, and whether there is a source
 * image.
 */
import { comfyTraceParameters, type TracedComfyRun } from '../../../common/lib/media/mediaTrace.ts'
import type { ArtifactRunPayload } from '../../../common/types/media.ts'
import { variantName } from './items.ts'

/** What a run was asked for, for its trace. */
export function traceOfRun(run: ArtifactRunPayload): TracedComfyRun {
  // The seed is that of the first item, and undefined for a run without items.
  const { preset, mode, params, items, inputs, source, keepModelsLoaded } = run
  return comfyTraceParameters({
    preset: preset.name,
    variant: variantName(run),
    mode,
    mediaType: preset.mediaType,
    settings: params,
    seed: items?.[0]?.settings.seed,
    batchSize: params.batchSize,
    keepModelsLoaded,
    inputs: inputs.map(({ nodeTitle, nodeInput, type, current }) => ({ nodeTitle, nodeInput, type, value: current })),
    hasSourceImage: source !== undefined,
  })
}
