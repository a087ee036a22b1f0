/**
 * What models are told about the chat tools. Most descriptions never change; those of the media tools list the workflows
 * that the user left on, and are made anew at every send.
 */
import { isToolEnabled } from '../../../common/lib/chat/tools/toolEnablement.ts'
import { serializeToolSet } from '../../../common/lib/chat/tools/toolSpecs.ts'
import {
  isWorkflowEnabled,
  isWorkflowOf,
  resolveDefaultWorkflow,
} from '../../../common/lib/chat/tools/workflowChoices.ts'
import { MOST_ITEMS } from '../../../common/lib/media/mediaItems.ts'
import type { MediaAgentCatalog, WorkflowRepairData } from '../../../common/types/chat.ts'
import type { ZmbxToolName } from '../../../common/types/message.ts'
import type { ComfyUiPreset, Preset, ResolutionConfig } from '../../../common/types/preset.ts'
import { objectSchema, plainTools, text, type ToolDescription } from './toolDescriptions.ts'

/** Which media tools and workflows a turn may use: of the chat settings. */
export interface MediaToolChoices {
  /**
   * By tool name, such as comfyUI. In this catalogue only serializeMediaAgentInner heeds it;
   * zmbxTools describes tools that are switched off, too.
   */
  builtinToolEnablement: Record<string, boolean>
  /**
   * By workflow name. A name that is missing counts as on, so { Repaint: false } takes away that
   * one workflow and no other.
   */
  builtinToolPresetEnablement: Record<string, boolean>
  /**
   * From a tool and a kind of result, such as "comfyUI:image", to the name of a workflow.
   */
  builtinToolDefaultPresets: Record<string, string>
}

interface ToolCatalogueCollaborators {
  /** In the order in which the window lists them. */
  presets(): readonly Preset[]
  /** Not on this machine, or not now. */
  isHidden(preset: Preset): boolean
  /** The sizes that a workflow offers; nothing: its standard ones. */
  sizesOf(config: ResolutionConfig | undefined): readonly { width: number; height: number }[]
}

/**
 * Taken from the returned object, so that a method added there reaches the type by itself.
 */
export type ToolCatalogue = ReturnType<typeof createToolCatalogue>

/**
 * These names are also the keys of the tool set and the first half of the keys for default
 * workflows, so a rename would touch the settings as well.
 */
type MediaTool = 'comfyUI' | 'comfyUiImageEdit'

const MEDIA_AGENT_SYSTEM_PROMPT = [
  'You fulfil requests for images, videos and 3D models with your tools.',
  'Choose the workflow that fits best and write its prompt yourself, with the detail that the workflow wants.',
  'When one result feeds the next, chain the steps: an edit always takes the newest picture.',
  'Make one result unless more are asked for.',
  'In the end, report in a sentence or two what was made. Never invent a result, and say so when a step failed.',
].join('\n')

export function createToolCatalogue({ presets, isHidden, sizesOf }: ToolCatalogueCollaborators) {
  function workflowsOf(tool: MediaTool, { builtinToolPresetEnablement }: MediaToolChoices): ComfyUiPreset[] {
    // The presets are asked for at each call, so a change shows at the next one. The filter keeps
    // their order, which later decides the order of the names and which workflow is the fallback.
    return presets().filter(
      (preset): preset is ComfyUiPreset =>
        isWorkflowOf(tool, preset) && !isHidden(preset) && isWorkflowEnabled(builtinToolPresetEnablement, preset.name),
    )
  }

  // A caller can pass a shorter list of its own; the names and the default then come from that
  // list alone. Undefined means that no workflow is left to repair a call with.
  function repairDataOf(
    tool: MediaTool,
    choices: MediaToolChoices,
    workflows = workflowsOf(tool, choices),
  ): WorkflowRepairData | undefined {
    const [first] = workflows
    if (!first) return undefined
    // A preset without a media type counts as an image, just as in describeWorkflow.
    const images = workflows.filter(({ mediaType = 'image' }) => mediaType === 'image').map(({ name }) => name)
    // Only images stand for choice here, so a video becomes the default only when no image
    // workflow is left: with Film, Photo and Draft Image on, Film comes first in the list and
    // still isn't the default.
    const chosen = resolveDefaultWorkflow(choices.builtinToolDefaultPresets, `${tool}:image`, images)
    return { names: workflows.map(({ name }) => name), defaultWorkflow: chosen ?? first.name }
  }

  // Lists what it is given, without a filter of its own. The lines of the description and the enum
  // come from the same array, so a model never reads of a workflow that the schema refuses.
  function describeMediaTool(tool: MediaTool, workflows: ComfyUiPreset[]): ToolDescription {
    // Parts of the schema hang on this: an edit gets no size fields, no batchSize and no listed
    // sizes. Spreading false into an object adds nothing.
    const creates = tool === 'comfyUI'
    return {
      description: [
        creates
          ? 'Creates images and videos from a description, with one of these workflows:'
          : 'Changes the newest picture of the conversation, with one of these workflows:',
        ...workflows.map((workflow) => describeWorkflow(workflow, creates ? sizesOf(workflow.resolutionConfig) : [])),
      ].join('\n'),
      inputSchema: objectSchema(
        {
          workflow: {
            ...text('The name of a workflow, exactly as it is listed.'),
            enum: workflows.map(({ name }) => name),
          },
          variant: text('One of the variants of the workflow.'),
          prompt: text(creates ? 'What to show.' : 'What to change.'),
          negativePrompt: text('What must not appear.'),
          ...(creates && {
            aspectRatio: text('Width to height, such as "16/9".'),
            megapixels: text('The size of the result, such as "1.0".'),
            resolution: text('Or the exact size, such as "1024x1024".'),
          }),
          seed: { type: 'integer', description: 'Gives the same result again; leave it out for a new one.' },
          ...(creates && {
            batchSize: {
              type: 'integer',
              minimum: 1,
              maximum: MOST_ITEMS,
              description: 'How many to make; 1 unless asked for more.',
            },
          }),
        },
        ['workflow', 'prompt', ...(creates ? ['batchSize'] : [])],
      ),
    }
  }

  /** Without an entry for a media tool that has no workflow left. */
  function mediaTools(choices: MediaToolChoices): Partial<Record<MediaTool, ToolDescription>> {
    // flatMap drops a tool by returning an empty array for it. An enum without values would be a
    // tool that no call could satisfy.
    const tools = (['comfyUI', 'comfyUiImageEdit'] as const).flatMap((tool) => {
      const workflows = workflowsOf(tool, choices)
      return workflows.length > 0 ? [[tool, describeMediaTool(tool, workflows)] as const] : []
    })
    return Object.fromEntries(tools)
  }

  function serializeMediaAgentInner(choices: MediaToolChoices): MediaAgentCatalog | undefined {
    // A tool needs both: a workflow that is left on, which mediaTools has checked, and its own
    // switch, checked here.
    const tools = Object.entries(mediaTools(choices)).filter(([name]) =>
      isToolEnabled(choices.builtinToolEnablement, name),
    )
    if (tools.length === 0) return undefined
    const names = tools.map(([name]) => name)
    // The specs and the repair data get the same keys, since both follow the filtered tools.
    // repairDataOf can't return undefined for a name that is left: mediaTools has just found a
    // workflow for it.
    return {
      system: MEDIA_AGENT_SYSTEM_PROMPT,
      toolSpecs: serializeToolSet(Object.fromEntries(tools)),
      repairData: {
        ...(names.includes('comfyUI') && { comfyUI: repairDataOf('comfyUI', choices) }),
        ...(names.includes('comfyUiImageEdit') && { comfyUiImageEdit: repairDataOf('comfyUiImageEdit', choices) }),
      },
    }
  }

  // None of these functions uses "this", so they still work when the object is spread into
  // another, as connectChatTools does.
  return {
    getAvailableWorkflows: (choices: MediaToolChoices) => workflowsOf('comfyUI', choices),
    getAvailableEditWorkflows: (choices: MediaToolChoices) => workflowsOf('comfyUiImageEdit', choices),
    createToolRepairData: (choices: MediaToolChoices) => repairDataOf('comfyUI', choices),
    createEditToolRepairData: (choices: MediaToolChoices) => repairDataOf('comfyUiImageEdit', choices),
    /** In the order in which a turn offers them. */
    zmbxTools: (choices: MediaToolChoices): Partial<Record<ZmbxToolName, ToolDescription>> => ({
      ...mediaTools(choices),
      ...plainTools,
    }),
    serializeMediaAgentInner,
    describeMediaTool,
    repairDataOf,
  }
}

function describeWorkflow(preset: ComfyUiPreset, sizes: readonly { width: number; height: number }[]): string {
  const { name, mediaType = 'image', description, variants = [], toolInstructions } = preset
  // A fact that is missing, empty or false falls out before the join, so no double spaces arise.
  // Draft Image has no description and no instructions; with one variant and one size it becomes
  // "- Draft Image (image): Variants: Fast. Sizes: 512x512."
  const facts = [
    description,
    variants.length > 0 && `Variants: ${variants.map((variant) => variant.name).join(', ')}.`,
    sizes.length > 0 && `Sizes: ${sizes.map(({ width, height }) => `${width}x${height}`).join(', ')}.`,
    toolInstructions,
  ]
  return `- ${name} (${mediaType}): ${facts.filter(Boolean).join(' ')}`
}
