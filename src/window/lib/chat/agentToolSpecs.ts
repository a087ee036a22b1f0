/**
 * The media and speech tools as an agent gets them. An agent works with files of its workspace where a chat works with the
 * pictures and recordings of the conversation.
 */
import { isToolEnabled } from '../../../common/lib/chat/tools/toolEnablement.ts'
import type { AgentToolSpec } from '../../../common/types/agent.ts'
import type { ZmbxToolName } from '../../../common/types/message.ts'
import type { MediaToolChoices, ToolCatalogue } from './toolCatalogue.ts'
import { objectSchema, plainTools, text, type ObjectSchema } from './toolDescriptions.ts'

type AgentToolChoices = MediaToolChoices & {
  /** One tool that hands media work to the specialist, in place of the tools that do it. */
  toolDelegationEnabled: boolean
}

/**
 * Goes with the picture and media tools. Speech makes a single file and has its own sentence,
 * which names "savedFilePath".
 */
const SAVED_FILES = 'The files land under "generated/" and are listed in "savedFiles".'
const { media, synthesizeTextToSpeech } = plainTools

/**
 * The media part comes from exactly one of two sources, the delegating tool or the direct ones, so
 * an agent doesn't get both. The speech tools follow in either case, each under its own switch.
 */
export function getAgentToolSpecs(catalogue: ToolCatalogue, choices: AgentToolChoices): AgentToolSpec[] {
  const isOn = (tool: ZmbxToolName) => isToolEnabled(choices.builtinToolEnablement, tool)
  return [
    ...(choices.toolDelegationEnabled ? delegatedTools(catalogue, choices) : directTools(catalogue, choices, isOn)),
    ...(isOn('synthesizeTextToSpeech')
      ? [
          {
            name: 'synthesizeTextToSpeech',
            description: `${synthesizeTextToSpeech.description} The file lands under "generated/" and is named in "savedFilePath".`,
            inputSchema: synthesizeTextToSpeech.inputSchema,
          },
        ]
      : []),
    ...(isOn('transcribeAudio')
      ? [
          {
            name: 'transcribeAudio',
            description: 'Writes down what is said in an audio file of the workspace.',
            inputSchema: objectSchema({ sourceAudioPath: text('The file, relative to the workspace.') }, [
              'sourceAudioPath',
            ]),
          },
        ]
      : []),
  ]
}

/**
 * Gives no tool when the catalogue has nothing to serialize for these choices. The picture is
 * optional here, since withSourceImage gets no second argument, so the agent can also ask for
 * media without a source.
 */
function delegatedTools(catalogue: ToolCatalogue, choices: MediaToolChoices): AgentToolSpec[] {
  if (!catalogue.serializeMediaAgentInner(choices)) return []
  return [
    {
      name: 'media',
      description: `${media.description} ${SAVED_FILES}`,
      inputSchema: withSourceImage(media.inputSchema),
      workspacePathInputs: ['sourceImagePath'],
    },
  ]
}

function directTools(
  { getAvailableWorkflows, getAvailableEditWorkflows, describeMediaTool, repairDataOf }: ToolCatalogue,
  choices: MediaToolChoices,
  isOn: (tool: ZmbxToolName) => boolean,
): AgentToolSpec[] {
  // Videos are left out, so generateImage offers stills only. The same filtered list feeds the
  // description, the check for emptiness and the default workflow, which keeps the three in step.
  // If only video workflows are available, the tool is missing altogether.
  const stills = getAvailableWorkflows(choices).filter(({ mediaType }) => mediaType !== 'video')
  const edits = getAvailableEditWorkflows(choices)
  // Both descriptions are made before the switches are looked at, even for an empty list. They are
  // used only if the tool is on and has at least one workflow.
  const create = describeMediaTool('comfyUI', stills)
  const edit = describeMediaTool('comfyUiImageEdit', edits)
  return [
    ...(isOn('comfyUI') && stills.length > 0
      ? [
          {
            name: 'generateImage',
            description: `${create.description}\n${SAVED_FILES}`,
            inputSchema: create.inputSchema,
            defaultWorkflow: repairDataOf('comfyUI', choices, stills)?.defaultWorkflow,
          },
        ]
      : []),
    ...(isOn('comfyUiImageEdit') && edits.length > 0
      ? [
          {
            name: 'editImage',
            description: `${edit.description}\n${SAVED_FILES}`,
            inputSchema: withSourceImage(edit.inputSchema, ['sourceImagePath']),
            workspacePathInputs: ['sourceImagePath'],
            defaultWorkflow: repairDataOf('comfyUiImageEdit', choices, edits)?.defaultWorkflow,
          },
        ]
      : []),
  ]
}

/**
 * Builds a new schema and leaves the given one as it was. With required ["prompt"] and
 * alsoRequired ["sourceImagePath"] both become required; without the second argument the path is
 * offered but may be left out. A property that already has this name is replaced, because the
 * spread comes first.
 */
function withSourceImage({ properties, required }: ObjectSchema, alsoRequired: string[] = []): ObjectSchema {
  const sourceImagePath = text('The picture to work from, relative to the workspace.')
  return objectSchema({ ...properties, sourceImagePath }, [...required, ...alsoRequired])
}
