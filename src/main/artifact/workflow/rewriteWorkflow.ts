/**
 * Turns a preset's workflow into the graph of one run: settings and inputs go in, pictures and videos are uploaded under
 * names that come from their content, and what nobody needs leaves.
 */
import { failure } from '../../../common/lib/codedTexts.ts'
import { isImageUrl } from '../../../common/lib/media/mediaUrl.ts'
import { injectKsrvImageUrl, injectSdCppImageUrl } from '../../../common/lib/media/workflow/imageServers.ts'
import {
  bypassOptionalModelNodes,
  modelNameForComfyApi,
  normalizeModelPathsInWorkflow,
  OPTIONAL_MODEL_NONE,
} from '../../../common/lib/media/workflow/models.ts'
import { findKeysByTitle } from '../../../common/lib/media/workflow/nodes.ts'
import { modifySettingInWorkflow } from '../../../common/lib/media/workflow/standardSettings.ts'
import { offersSetting } from '../../../common/lib/presets/offersSetting.ts'
import type { ArtifactRunParams, ArtifactRunRequest } from '../../../common/types/media.ts'
import type { ComfyUIApiWorkflow, ComfyUiPreset } from '../../../common/types/preset.ts'
import { runInputName } from '../../kernel/files/runInputs.ts'
import type { ComfyUpload } from '../comfy/comfyClient.ts'
import { bytesOf, mimeOf, reencodeImageTo8BitPng } from './reencodeImage.ts'

export type ArtifactRunInput = ArtifactRunRequest['inputs'][number]

type WorkflowRunParams = Pick<ArtifactRunParams, 'prompt' | 'negativePrompt' | 'inferenceSteps' | 'width' | 'height'>

/** Addresses of the picture servers that the workflow needs and that are ready. */
export interface ImageServerUrls {
  ksrv?: string
  sdcpp?: string
}

interface WorkflowRewriteDeps {
  /** Nothing when the file can't be read. */
  readMediaAsDataUri(url: string): Promise<string | undefined>
  uploadInputFile(file: ComfyUpload): Promise<void>
}

/** A 1 x 1 picture without any colour, for optional inputs that stay empty. */
const EMPTY_PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNgYAAAAAMAASsJTYQAAAAASUVORK5CYII='

const PICTURE_TYPES: readonly string[] = ['image', 'inpaintMask', 'outpaintCanvas']

export async function rewriteWorkflowForRun(
  preset: Pick<ComfyUiPreset, 'comfyUiApiWorkflow'>,
  params: Partial<WorkflowRunParams>,
  inputs: readonly ArtifactRunInput[],
  platform: string,
  imageServers: ImageServerUrls,
  deps: WorkflowRewriteDeps,
): Promise<ComfyUIApiWorkflow> {
  const workflow = structuredClone(preset.comfyUiApiWorkflow)
  for (const setting of ['inferenceSteps', 'height', 'width', 'prompt', 'negativePrompt'] as const) {
    if (params[setting] !== undefined) modifySettingInWorkflow(workflow, setting, params[setting])
  }
  await modifyDynamicSettingsInWorkflow(workflow, platform, inputs, deps)
  if (imageServers.ksrv !== undefined) injectKsrvImageUrl(workflow, imageServers.ksrv)
  if (imageServers.sdcpp !== undefined) injectSdCppImageUrl(workflow, imageServers.sdcpp)
  bypassOptionalModelNodes(workflow, inputs)
  normalizeModelPathsInWorkflow(workflow, platform)
  return workflow
}

/**
 * Each run has steps and a size, also when its preset offers to change neither: those mustn't take the place of what the
 * workflow was exported with.
 */
export function paramsForPreset(
  preset: Pick<ComfyUiPreset, 'comfyUiApiWorkflow' | 'settings'>,
  params: WorkflowRunParams,
): Partial<WorkflowRunParams> {
  const own: Partial<WorkflowRunParams> = { ...params }
  for (const name of ['inferenceSteps', 'width', 'height'] as const) {
    const isMeant = offersSetting(preset, name) || findKeysByTitle(preset.comfyUiApiWorkflow, name).length > 0
    if (!isMeant) delete own[name]
  }
  return own
}

/** These come after the standard settings: where both reach for one input, the preset's own wins. */
async function modifyDynamicSettingsInWorkflow(
  workflow: ComfyUIApiWorkflow,
  platform: string,
  inputs: readonly ArtifactRunInput[],
  deps: WorkflowRewriteDeps,
): Promise<void> {
  for (const input of inputs) {
    const [nodeId] = findKeysByTitle(workflow, input.nodeTitle)
    const target = nodeId === undefined ? undefined : workflow[nodeId]?.inputs
    if (!target) continue
    const value = await valueFor(input, inputs, platform, deps)
    if (value !== undefined) target[input.nodeInput] = value
  }
}

/** What the node gets; nothing leaves it as the preset has it. */
async function valueFor(
  input: ArtifactRunInput,
  all: readonly ArtifactRunInput[],
  platform: string,
  deps: WorkflowRewriteDeps,
): Promise<unknown> {
  const { type, current } = input
  if (PICTURE_TYPES.includes(type)) return uploadPicture(input, all, deps)
  if (type === 'video') return typeof current === 'string' ? uploadVideo(current, deps) : undefined
  if (type !== 'model') return chosenOption(input)
  if (current === OPTIONAL_MODEL_NONE) return undefined
  return typeof current === 'string' ? modelNameForComfyApi(current, platform) : current
}

/** A choice is kept as text; ComfyUI takes "2" for no 2. */
function chosenOption({ options, current }: ArtifactRunInput): unknown {
  return options?.find((option) => typeof option === 'number' && String(option) === current) ?? current
}

async function uploadPicture(
  input: ArtifactRunInput,
  all: readonly ArtifactRunInput[],
  deps: WorkflowRewriteDeps,
): Promise<string | undefined> {
  const picture = await pictureOf(input, deps)
  if (!picture) return undefined
  // What is painted over is stored alone, and has its colours from the picture.
  const painted = input.type === 'inpaintMask' ? all.find(isPaintedPicture) : undefined
  const colours = painted && (await pictureOf(painted, deps))
  const png = await reencodeImageTo8BitPng(picture, colours)
  return png ? upload(png, 'image/png', 'png', deps) : upload(bytesOf(picture), mimeOf(picture), 'png', deps)
}

function isPaintedPicture({ type, nodeTitle, nodeInput }: ArtifactRunInput): boolean {
  return type === 'image' && nodeTitle === 'Load Image' && nodeInput === 'image'
}

async function pictureOf(input: ArtifactRunInput, deps: WorkflowRewriteDeps): Promise<string | undefined> {
  const { type, optional, label, current } = input
  if (type === 'image' && optional && !isPicture(current)) return EMPTY_PICTURE
  if (typeof current !== 'string') return undefined
  if (!current.startsWith('zmbx-media://')) return current
  const picture = await deps.readMediaAsDataUri(current)
  // Somebody has removed the file.
  if (!picture && wantsPicture(input)) throw failure('media/inputs-missing', { names: label })
  return picture
}

function uploadVideo(dataUri: string, deps: WorkflowRewriteDeps): Promise<string> | undefined {
  const subtype = /^data:video\/(mp4|h264|h265)[;,]/.exec(dataUri)?.[1]
  return subtype === undefined ? undefined : upload(bytesOf(dataUri), mimeOf(dataUri), subtype, deps)
}

/** The same content always gets the same name, so that ComfyUI's input folder doesn't fill up with copies. */
async function upload(
  bytes: Buffer<ArrayBuffer>,
  type: string,
  extension: string,
  deps: WorkflowRewriteDeps,
): Promise<string> {
  const name = await runInputName(bytes, type, extension)
  await deps.uploadInputFile({ name, data: new Blob([bytes], { type }) })
  return name
}

function isPicture(value: unknown): boolean {
  return typeof value === 'string' && isImageUrl(value)
}

/** The labels of the pictures that a run can't do without and doesn't have. */
export function validateRequiredImageInputs(inputs: readonly ArtifactRunInput[]): string[] {
  return inputs.filter((input) => wantsPicture(input) && !isPicture(input.current)).map(({ label }) => label)
}

/** A picture that the user, and nobody else, has to give. */
export function wantsPicture({
  type,
  optional,
  displayed,
  modifiable,
  defaultValue,
}: Omit<ArtifactRunInput, 'current'>): boolean {
  return PICTURE_TYPES.includes(type) && !optional && isGiven({ displayed, modifiable }) && !defaultValue
}

function isGiven({ displayed, modifiable }: Pick<ArtifactRunInput, 'displayed' | 'modifiable'>): boolean {
  return displayed !== false && modifiable !== false
}

/** Stands in the name of each file that ComfyUI saves for the item. */
export const fileMarkOf = (itemId: string) => itemId.slice(0, 8)

/** Each prompt saves under a name of its own: ComfyUI would name the old file of an equal graph, even a deleted one. */
export function workflowOfItem(workflow: ComfyUIApiWorkflow, seed: number, itemId: string): ComfyUIApiWorkflow {
  const own = structuredClone(workflow)
  modifySettingInWorkflow(own, 'seed', String(Math.round(seed)))
  for (const { inputs } of Object.values(own)) {
    if (inputs && typeof inputs.filename_prefix === 'string') {
      inputs.filename_prefix = `${inputs.filename_prefix}_${fileMarkOf(itemId)}`
    }
  }
  return own
}
