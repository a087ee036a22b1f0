/**
 * Finds its way through ComfyUI graphs in API format. Graphs come from files that anybody may have written, so nothing
 * here relies on a field that could be missing. "First" means the order of the object's keys: numbers rising, then the
 * rest as the file lists it.
 */
import type { ComfyUIApiWorkflow } from '../../../types/preset.ts'

/** An input that another node's output feeds. */
type NodeLink = [nodeId: string, slot: number]

export function isNodeLink(value: unknown): value is NodeLink {
  return Array.isArray(value) && value.length === 2 && typeof value[0] === 'string' && typeof value[1] === 'number'
}

export function findKeysByTitle(workflow: ComfyUIApiWorkflow, title: string): string[] {
  return Object.keys(workflow).filter((id) => workflow[id]?._meta?.title === title)
}

export function findKeysByClassType(workflow: ComfyUIApiWorkflow, classType: string): string[] {
  return Object.keys(workflow).filter((id) => workflow[id]?.class_type === classType)
}

export function nodeTitle(workflow: ComfyUIApiWorkflow, nodeId: string): string | undefined {
  const title: unknown = workflow[nodeId]?._meta?.title
  return typeof title === 'string' ? title : undefined
}

/** The model files that a loader names; two for a dual loader. */
export function loaderModelNames(workflow: ComfyUIApiWorkflow, nodeId: string): string[] {
  return Object.entries(workflow[nodeId]?.inputs ?? {}).flatMap(([input, value]) =>
    /_name\d*$/.test(input) && typeof value === 'string' ? [value] : [],
  )
}
