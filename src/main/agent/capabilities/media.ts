/**
 * Pictures, videos, 3D models and speech. The window says from the user's settings which of these tools there are and how
 * they are described; they run here and put what they make into the workspace.
 */
import { randomUUID } from 'node:crypto'
import { condenseMediaAgentRun, slimCondensedMedia } from '../../../common/lib/chat/tools/mediaToolOutput.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { AgentToolSpec } from '../../../common/types/agent.ts'
import type { Artifact } from '../../artifact/artifact.ts'
import type { Chat } from '../../chat/chat.ts'
import {
  mediaToolResult,
  saveGeneratedMedia,
  workspaceFileToDataUri,
  type SaveMediaDeps,
} from '../files/workspaceFiles.ts'
import type { AgentTool } from '../tools/agentTool.ts'
import type { AgentCapability, CapabilityHost } from './capability.ts'
import { mediaSkill, SPEECH_SKILL } from './mediaSkills.ts'
import { createSpeechTool, isSpeechTool, type SpeechToolDeps } from './speech.ts'

/**
 * `runMediaAgentInMain` serves the delegating tool and `runMediaTool` the direct ones; saving and
 * speech bring their own needs.
 */
export interface MediaCapabilityDeps
  extends SaveMediaDeps, SpeechToolDeps, Pick<Chat, 'runMediaAgentInMain'>, Pick<Artifact, 'runMediaTool'> {}

/**
 * These names must match those in the specs that the window sends, since tools are picked by name
 * alone.
 */
const DELEGATING = 'media'
const DIRECT = ['generateImage', 'editImage']
const NO_TOOLS = 'No media tools are enabled — install or enable a ComfyUI workflow, or switch on a speech tool.'

/** The tools that make pictures, videos and 3D models; those for speech have a capability of their own. */
export function mediaToolNames({ toolSpecs }: CapabilityHost): string[] {
  // Keeps the order of the specs. An empty list means that the session can't make pictures, which
  // the game studio takes as its reason to be unavailable.
  return toolSpecs.map(({ name }) => name).filter((name) => name === DELEGATING || DIRECT.includes(name))
}

export function createMediaCapability(deps: MediaCapabilityDeps): AgentCapability {
  // Hands a request in words to the media agent, then saves what it made. Workspace pictures are
  // read before the run and results written after it, so the run itself touches no files.
  function delegatingTool(host: CapabilityHost, spec: AgentToolSpec): AgentTool {
    return {
      ...described(spec),
      async execute(toolCallId, input, signal) {
        const args = await withWorkspacePictures(host, spec, input)
        // The turn may have changed them since the session was built.
        const { mediaAgent, chatModel: model, keepModelsLoaded, sessionId, workspaceDir } = host
        // Both belong to the turn and may be absent, so they are checked at each call and not when
        // the tool is built.
        if (!mediaAgent || !model) throw new Error('Media specialist is not configured for this turn')
        // Despite its name, this holds a data URI by now if the spec lists it among its path
        // inputs. Anything that isn't an image is left out of the run.
        const { sourceImagePath: source } = args
        const result = await deps.runMediaAgentInMain(
          {
            ...mediaAgent,
            runKey: toolCallId || `media-run:${randomUUID()}`,
            // The turn that waits for this call holds the GPU's place under this key.
            conversationKey: sessionId,
            origin: 'agent',
            request: typeof args.request === 'string' ? args.request : '',
            ...(isPicture(source) && { sourceImage: source }),
            model,
            keepModelsLoaded,
          },
          { abortSignal: signal },
        )
        // The condensed run is used twice: a slimmer form is saved and becomes the answer, and its
        // steps go along separately.
        const condensed = condenseMediaAgentRun(result)
        const saved = await saveGeneratedMedia(slimCondensedMedia(condensed), workspaceDir, deps)
        return mediaToolResult(saved, condensed.steps)
      },
    }
  }

  // Runs one workflow without an agent in between. Creating and editing share this code and differ
  // in their defaults and in the source picture.
  function directTool(host: CapabilityHost, spec: AgentToolSpec): AgentTool {
    const isEdit = spec.name === 'editImage'
    // A new picture is made one at a time unless the model asks for more. An edit gets no batch
    // size at all.
    const usual = { workflow: spec.defaultWorkflow, ...(!isEdit && { batchSize: 1 }) }
    return {
      ...described(spec),
      // The model's values come last and win: `{ batchSize: 4 }` stays 4 and only gains the usual
      // workflow. Input that isn't a record passes through untouched.
      prepareArguments: (input) => (isRecord(input) ? { ...usual, ...input } : input),
      async execute(toolCallId, input, signal) {
        const args = await withWorkspacePictures(host, spec, input)
        const { sessionId: conversationKey, keepModelsLoaded, workspaceDir } = host
        // The source is set only for an edit that really has an image, and the owner only when the
        // call has an id.
        const result = await deps.runMediaTool({
          kind: isEdit ? 'edit' : 'create',
          args,
          ...(isEdit && isPicture(args.sourceImagePath) && { source: args.sourceImagePath }),
          origin: 'agent',
          ...(toolCallId && { owner: { kind: 'tool', toolCallId } }),
          conversationKey,
          keepModelsLoaded,
          signal,
        })
        return mediaToolResult(await saveGeneratedMedia(result, workspaceDir, deps))
      },
    }
  }

  return {
    id: 'media',
    label: 'Media generation',
    summary:
      'Generate and transform images, videos and 3D models, and speak or transcribe audio; results are saved into the workspace.',
    lazyEligible: true,
    // Any spec will do, even one for speech alone, which is why this doesn't ask `mediaToolNames`.
    unavailableReason: ({ toolSpecs }) => (toolSpecs.length === 0 ? NO_TOOLS : undefined),
    buildTools(host) {
      const { toolSpecs } = host
      // Direct tools come first, then the delegating one, then speech, whatever the order of the
      // specs. A spec that fits none of the three is skipped.
      return [
        ...toolSpecs.filter(({ name }) => DIRECT.includes(name)).map((spec) => directTool(host, spec)),
        ...toolSpecs.filter(({ name }) => name === DELEGATING).map((spec) => delegatingTool(host, spec)),
        ...toolSpecs.filter(isSpeechTool).map((spec) => createSpeechTool(host, spec, deps)),
      ]
    },
    // The skills follow the tools: the one for pictures is told whether the delegating tool is
    // there, and the one for speech comes only with a speech tool.
    buildSkills(host) {
      const names = mediaToolNames(host)
      return [
        ...(names.length > 0 ? [mediaSkill(names.includes(DELEGATING))] : []),
        ...(host.toolSpecs.some(isSpeechTool) ? [SPEECH_SKILL] : []),
      ]
    },
  }
}

/**
 * The part of a tool that comes straight from its spec; the caller adds `execute`.
 */
export function described({ name, description, inputSchema }: AgentToolSpec) {
  return { name, label: name, description, parameters: inputSchema }
}

/** A run can't read the workspace, so it gets the pictures themselves. */
async function withWorkspacePictures(
  { workspaceDir }: CapabilityHost,
  { workspacePathInputs = [] }: AgentToolSpec,
  input: Record<string, unknown>,
): Promise<Record<string, unknown>> {
  // Works on a copy, so the input of the call keeps its paths.
  const args = { ...input }
  // Only the inputs that the spec lists are read as files. Empty values and those that aren't text
  // stay as they are.
  for (const name of workspacePathInputs) {
    const path = args[name]
    if (typeof path === 'string' && path) args[name] = await workspaceFileToDataUri(workspaceDir, path)
  }
  return args
}

/**
 * Accepts image data URIs only, so a plain path such as 'generated/a.png' or a 'data:video/' URI
 * doesn't pass as a source.
 */
function isPicture(value: unknown): value is string {
  return typeof value === 'string' && value.startsWith('data:image/')
}
