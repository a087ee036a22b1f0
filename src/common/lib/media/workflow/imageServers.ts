/** Nodes that leave the work to another of the application's servers, and that must be told where it listens. */
import type { ComfyUIApiWorkflow } from '../../../types/preset.ts'
import { findKeysByClassType } from './nodes.ts'

const KSRV_IMAGE_NODES = ['OpenAICompatibleImageGeneration', 'OpenAICompatibleImageEdit']
const SDCPP_IMAGE_NODE = 'ZavavivEvEvuzudImageGeneration'
/** The folder of the shipped custom node that has it. */
export const SDCPP_IMAGE_NODE_PACKAGE = 'ZavavivEvEvuzud'

export function workflowUsesKsrvImage(workflow: ComfyUIApiWorkflow): boolean {
  return ksrvImageNodes(workflow).length > 0
}

/** The server registers a model under its repository's name with the slashes flattened. */
export function injectKsrvImageUrl(workflow: ComfyUIApiWorkflow, url: string): void {
  for (const nodeId of ksrvImageNodes(workflow)) {
    const inputs = workflow[nodeId]?.inputs
    if (!inputs) continue
    if (Object.hasOwn(inputs, 'base_url')) inputs.base_url = url
    if (typeof inputs.model === 'string') inputs.model = inputs.model.replaceAll('/', '---')
  }
}

export function workflowUsesSdCppImage(workflow: ComfyUIApiWorkflow): boolean {
  return findKeysByClassType(workflow, SDCPP_IMAGE_NODE).length > 0
}

export function injectSdCppImageUrl(workflow: ComfyUIApiWorkflow, url: string): void {
  for (const nodeId of findKeysByClassType(workflow, SDCPP_IMAGE_NODE)) {
    const inputs = workflow[nodeId]?.inputs
    if (inputs && Object.hasOwn(inputs, 'base_url')) inputs.base_url = url
  }
}

function ksrvImageNodes(workflow: ComfyUIApiWorkflow): string[] {
  return KSRV_IMAGE_NODES.flatMap((classType) => findKeysByClassType(workflow, classType))
}
