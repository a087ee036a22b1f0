/**
 * Shared Use on a single run. Nothing that the window sends is trusted: while the safety checker is locked, the main
 * process's own copy of the workflow runs, with the checker as the administrator has set it.
 */
import { findKeysByTitle } from '../../common/lib/media/workflow/nodes.ts'
import { presetToRun } from '../../common/lib/presets/applyVariant.ts'
import { comfyInputsOf } from '../../common/lib/presets/comfyInputs.ts'
import {
  SAFETY_NODE_TITLE,
  workflowHasSafetyNode,
  type SharedUseContentPolicy,
} from '../../common/lib/sharedUse/contentPolicy.ts'
import { isPresetDisabledByList } from '../../common/lib/sharedUse/options.ts'
import type { ComfyInput, ComfyUIApiWorkflow, ComfyUiPreset } from '../../common/types/preset.ts'
import type { ArtifactRunInput } from './workflow/rewriteWorkflow.ts'

export interface SharedUseRunRequest {
  preset: ComfyUiPreset
  /** The variant that is applied to it. */
  variant?: string
  inputs: ArtifactRunInput[]
  showPreview?: boolean
}

type SharedUseRunDecision =
  | {
      preset: ComfyUiPreset
      inputs: ArtifactRunInput[]
      showPreview?: boolean
      /** Only while the checker is locked: the entry that the graph came from. */
      trusted?: ComfyUiPreset
    }
  | { error: string }

/** The main process's own preset as Shared Use offers it, with the variants that are left; nothing when it is hidden. */
export type OfferedPreset = (name: string) => Promise<ComfyUiPreset | undefined>

export async function enforceSharedUseOnRun(
  { preset, variant, inputs, showPreview }: SharedUseRunRequest,
  policy: SharedUseContentPolicy | null,
  offeredPreset: OfferedPreset,
): Promise<SharedUseRunDecision> {
  if (!policy) return { preset, inputs, showPreview }
  const preview = policy.previewDisabled ? false : showPreview
  if (isPresetDisabledByList(policy.options, preset.name)) {
    return { error: `"${preset.name}" is turned off in Shared Use Mode.` }
  }
  const offered = await offeredPreset(preset.name)
  const isGone =
    variant !== undefined && offered?.variants?.length && !offered.variants.some(({ name }) => name === variant)
  const trusted = offered && !isGone ? presetToRun(offered, variant) : undefined
  if (policy.safetyStrength === null) {
    // Both are programs, which the run installs when they are missing.
    const { requiredCustomNodes, requiredPythonPackages } = trusted ?? {}
    return { preset: { ...preset, requiredCustomNodes, requiredPythonPackages }, inputs, showPreview: preview }
  }
  if (!trusted || !workflowHasSafetyNode(trusted.comfyUiApiWorkflow)) {
    return { error: `"${preset.name}" has no safety checker, so it is not available in Shared Use Mode.` }
  }
  const declared = new Set(
    comfyInputsOf(trusted)
      .filter(({ nodeTitle }) => nodeTitle !== SAFETY_NODE_TITLE)
      .map(targetOf),
  )
  return {
    preset: trusted,
    inputs: inputs.filter((input) => declared.has(targetOf(input))),
    showPreview: preview,
    trusted,
  }
}

/** Puts the checker's nodes back as the trusted workflow has them, whatever the run's settings did to them. */
export function lockSafetyStrength(workflow: ComfyUIApiWorkflow, trusted: ComfyUiPreset, strength: number): void {
  const declared = comfyInputsOf(trusted).find(({ nodeTitle }) => nodeTitle === SAFETY_NODE_TITLE)
  for (const nodeId of findKeysByTitle(workflow, SAFETY_NODE_TITLE)) {
    const node = workflow[nodeId]!
    const inputs = { ...(trusted.comfyUiApiWorkflow[nodeId]?.inputs ?? node.inputs) }
    const input = declared?.nodeInput ?? (Object.hasOwn(inputs, 'b') ? 'b' : 'value')
    node.inputs = { ...inputs, [input]: strength }
  }
}

function targetOf({ nodeTitle, nodeInput }: Pick<ComfyInput, 'nodeTitle' | 'nodeInput'>): string {
  return JSON.stringify([nodeTitle, nodeInput])
}
