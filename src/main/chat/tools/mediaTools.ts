/**
 * The tools that make pictures, videos and 3D models, and the specialist that uses them on its own: a conversation then
 * needs one small tool in place of the whole catalogue of workflows.
 */
import type { ModelMessage } from 'ai'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { findSourceImage, type GeneratedImageReader } from '../../../common/lib/chat/generatedImages.ts'
import { condenseMediaAgentRun } from '../../../common/lib/chat/tools/mediaToolOutput.ts'
import { labelled, type TextCode } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ChatTurnRequest, MediaAgentRunRequest, MediaAgentRunResult } from '../../../common/types/chat.ts'
import type { ArtifactRunOrigin, MediaAgentEvent } from '../../../common/types/kernel.ts'
import type { ArtifactRunOwner } from '../../../common/types/lifecycle.ts'
import type { ComfyToolOutput, MediaToolOutput } from '../../../common/types/message.ts'
import type { InProcessComfyRequest } from '../../artifact/tools/mediaTool.ts'
import type { Orchestrator } from '../../kernel/orchestrator/orchestrator.ts'
import { readTimings } from '../answerMetadata.ts'
import type { ChatTracing } from '../deps.ts'
import type { ChatModels } from '../model/chatModels.ts'
import type { ChatToolActivities } from './activities.ts'
import { findTurnSourceImage } from './sourceImage.ts'
import type { ChatToolBody, ChatToolCall } from './toolSet.ts'

/** A run of a workflow. It doesn't reject for what the run does. */
export type RunMediaTool = (request: InProcessComfyRequest) => Promise<ComfyToolOutput>

/**
 * The two picked functions belong to the queue: one runs a specialist in its place there, the
 * other takes back the place that a conversation has given up.
 */
export interface MediaToolDeps extends Pick<Orchestrator, 'runMediaRequest' | 'reclaimPlaceOf'> {
  models: ChatModels
  runMediaTool: RunMediaTool
  events: {
    emitMediaAgentEvent(runKey: string, event: MediaAgentEvent): void
    /**
     * Called once for a run that was registered, however it ends. A run whose signal was aborted
     * beforehand gets no such call.
     */
    endMediaAgentRun(runKey: string): void
  }
  activities: ChatToolActivities
  tracing?: ChatTracing
  warn(message: string): void
}

interface MediaAgentRunOptions {
  /** Without it the specialist can't look at what it has made. */
  readMedia?: GeneratedImageReader
  abortSignal?: AbortSignal
}

/**
 * What a workflow run needs beyond its input, whether a chat or the specialist asks for it. The
 * two differ in `owner`, and only a chat's call brings an `activityId`.
 */
type MediaRunContext = Pick<ChatTurnRequest, 'keepModelsLoaded' | 'repairData'> & {
  conversationKey?: string
  origin: ArtifactRunOrigin
  owner: ArtifactRunOwner
  readMedia: GeneratedImageReader
  activityId?: string
}

/**
 * The specialist checks names against this set because its tool list comes with the request: being
 * offered to the model doesn't make a tool runnable.
 */
const MEDIA_WORKFLOW_TOOLS = new Set(['comfyUI', 'comfyUiImageEdit'])

/**
 * Given back as an ordinary result, so the model reads it and can ask for a picture.
 */
const NO_SOURCE: ComfyToolOutput = {
  success: false,
  message: 'No image found in conversation. Please upload an image or generate one first.',
  images: [],
}

export function createMediaTools(deps: MediaToolDeps) {
  const { models, runMediaTool, runMediaRequest, reclaimPlaceOf, events, activities, tracing, warn } = deps
  // By run key, from before a run queues until it has settled. Keys must differ among runs at
  // work, since a second one under the same key would replace the first one's controller.
  const runs = new Map<string, AbortController>()

  // The shared last step of chat and specialist. The caller finds the source, as the two search
  // different messages; a creation ignores it.
  async function runWorkflow(
    input: unknown,
    { toolName, abortSignal }: ChatToolCall,
    source: string | undefined,
    { conversationKey, origin, owner, keepModelsLoaded, repairData, readMedia, activityId }: MediaRunContext,
  ): Promise<ComfyToolOutput> {
    const isEdit = toolName === 'comfyUiImageEdit'
    if (isEdit && source === undefined) return NO_SOURCE
    // Set after the model's input is spread, so a `defaultWorkflow` from the model can't replace
    // it, even when this one is undefined. Input that isn't a record adds nothing.
    const defaultWorkflow = repairData?.[isEdit ? 'comfyUiImageEdit' : 'comfyUI']?.defaultWorkflow
    return runMediaTool({
      kind: isEdit ? 'edit' : 'create',
      args: { ...(isRecord(input) && input), defaultWorkflow },
      ...(isEdit && source !== undefined && { source: await asDataUri(source, readMedia) }),
      origin,
      owner,
      conversationKey,
      activityId,
      keepModelsLoaded: keepModelsLoaded ?? false,
      signal: abortSignal,
    })
  }

  /** For chats and agents alike. Rejects when the specialist's model fails, or the run is stopped. */
  async function runMediaAgentInMain(
    request: MediaAgentRunRequest,
    options: MediaAgentRunOptions = {},
  ): Promise<MediaAgentRunResult> {
    const { runKey, conversationKey } = request
    // Comes before the run is registered, so there is nothing to clean up or to announce.
    if (options.abortSignal?.aborted) throw stopped()
    const own = new AbortController()
    // Either the caller's signal or `cancelMediaAgentRun` stops the run, and everything below sees
    // just this one signal.
    const abortSignal = options.abortSignal ? AbortSignal.any([options.abortSignal, own.signal]) : own.signal
    runs.set(runKey, own)
    try {
      // The `await` matters: without it `finally` would run at once, and a run still at work could
      // no longer be cancelled or listed.
      return await runMediaRequest(() => runSpecialist(request, { ...options, abortSignal }), {
        runKey,
        conversationKey,
        abortSignal,
      })
    } catch (error) {
      // After a stop, whatever error came out of it is replaced, so callers can go by the name
      // `AbortError`.
      throw abortSignal.aborted ? stopped() : error
    } finally {
      events.endMediaAgentRun(runKey)
      runs.delete(runKey)
    }
  }

  // Gives the model the catalogue and lets it call tools until it reports. Each call goes through
  // `runInner` to `runWorkflow`, and events leave under the run key.
  async function runSpecialist(
    request: MediaAgentRunRequest,
    { readMedia, abortSignal }: MediaAgentRunOptions & { abortSignal: AbortSignal },
  ): Promise<MediaAgentRunResult> {
    // Loaded when a specialist first runs; later runs get the same module from the cache.
    const { buildToolSet, createClientModel, repairChatToolCall, runToolAgent } = await import('../modelCalls.ts')
    const { runKey, conversationKey, sourceImage, model } = request
    const trace = tracing?.chatRun({ context: { ...model.trace, delegated: true }, withinToolCall: runKey })
    // Without a conversation the run counts as an agent's. Without a reader, addresses go to the
    // workflow as they are.
    const context = {
      ...request,
      origin: request.origin ?? (conversationKey === undefined ? 'agent' : 'renderer'),
      readMedia: readMedia ?? (async (url: string) => url),
    } as const
    const runInner = (input: unknown, call: ChatToolCall) => {
      // An error thrown here becomes a failed step that the model is told about, and the run goes
      // on.
      if (!MEDIA_WORKFLOW_TOOLS.has(call.toolName)) throw new Error(`${call.toolName} is not a media specialist tool`)
      const owner = { kind: 'tool', toolCallId: call.toolCallId, parentToolCallId: runKey } as const
      // What the specialist has made or been shown comes before the picture it was given. After
      // drawing a cat, an edit works on the cat.
      return runWorkflow(input, call, findSourceImage(call.messages) ?? sourceImage, { ...context, owner })
    }
    const vision = model.supportsVision === true
    const work = runToolAgent({
      model: createClientModel(models, model, {
        conversationKey,
        // A question of a tool may have given the place to a turn with another model.
        beforeRequest: async (signal) => {
          // Needed before each request, not once per run. Runs without a conversation have no key
          // to reclaim by.
          if (conversationKey !== undefined) await reclaimPlaceOf(conversationKey, signal)
        },
        onServerEvent: (event) => trace?.noteTimings(readTimings(event)),
      }),
      telemetry: trace?.telemetry,
      system: request.system,
      maxOutputTokens: model.maxOutputTokens,
      buildTools: (pending) => buildToolSet(request.toolSpecs, { abortSignal, pending }, () => runInner),
      request: request.request,
      priorMessages: sourceImage === undefined ? [] : [describePicture(sourceImage, vision)],
      abortSignal,
      repairToolCall: repairChatToolCall(request.repairData),
      ...(readMedia && { presentGeneratedImages: { read: readMedia, vision } }),
      onEvent: (event) => events.emitMediaAgentEvent(runKey, event),
    })
    // A side branch that closes the trace. `work` itself is returned, so the caller still gets the
    // failure, and the branch handles its own copy of the rejection. The message passes through
    // `withoutKey` before it is traced.
    work.then(
      () => trace?.end(),
      async (error) =>
        trace?.end(abortSignal.aborted ? 'Stopped' : await models.withoutKey(extractMessage(error), model)),
    )
    return work
  }

  /** In a chat's own turn. */
  function workflowTool(code: TextCode): ChatToolBody {
    return (input, call, { request, readMedia }) => {
      const { conversationKey } = request
      // `call.messages` holds what this turn has added, `request.messages` the stored
      // conversation.
      const source = findTurnSourceImage(call.messages, request.messages)
      const owner = { kind: 'tool', toolCallId: call.toolCallId } as const
      return activities.trackChatToolActivity({ category: 'tools', ...labelled(code), conversationKey }, (activityId) =>
        runWorkflow(input, call, source, { ...request, origin: 'renderer', owner, readMedia, activityId }),
      )
    }
  }

  const media: ChatToolBody = (input, call, { request, readMedia }) => {
    const { conversationKey, mediaAgent, keepModelsLoaded, model } = request
    // Outside the `try` below, so this rejects where a failing model gives a result.
    if (!mediaAgent) throw new Error('Media specialist is not configured for this turn')
    const { toolCallId, messages, abortSignal } = call
    // Input without a text request still starts a run, with an empty wish.
    const wish = isRecord(input) && typeof input.request === 'string' ? input.request : ''
    return activities.trackChatToolActivity(
      { category: 'tools', ...labelled('doing/create-media'), conversationKey },
      async (): Promise<MediaToolOutput> => {
        const source = findTurnSourceImage(messages, request.messages)
        try {
          // The turn's values stand after `mediaAgent` and so win over its own. The tool call's id
          // serves as run key, which links events and cancelling to the card.
          const run = {
            ...mediaAgent,
            runKey: toolCallId,
            conversationKey,
            request: wish,
            ...(source !== undefined && { sourceImage: await asDataUri(source, readMedia) }),
            keepModelsLoaded,
            model,
          }
          return condenseMediaAgentRun(await runMediaAgentInMain(run, { readMedia, abortSignal }))
        } catch (error) {
          // A stop has to end the turn, so it is passed on. Other errors become a result that the
          // card and the model can show.
          if (abortSignal.aborted) throw error
          const message = extractMessage(error)
          return { success: false, message, summary: message, steps: [], images: [] }
        }
      },
    )
  }

  return {
    byName: {
      comfyUI: workflowTool('doing/generate-image'),
      comfyUiImageEdit: workflowTool('doing/edit-image'),
      media,
    },
    runMediaAgentInMain,
    /** Also ends what the specialist has asked ComfyUI for. */
    cancelMediaAgentRun(runKey: string) {
      // Only aborts. The entry is removed by `runMediaAgentInMain` once the run has settled, so
      // the key stays listed until then.
      const run = runs.get(runKey)
      if (run) run.abort()
      else warn(`No media specialist run to cancel: ${runKey}`)
    },
    /** Also those that still wait for their turn. */
    activeMediaAgentRunKeys: () => [...runs.keys()],
  }
}

async function asDataUri(url: string, readMedia: GeneratedImageReader): Promise<string> {
  // A data URI already holds the picture, so nothing is read for it.
  return url.startsWith('data:') ? url : readMedia(url)
}

/** Servers refuse a picture that their model can't see, though its tools could work on it. */
function describePicture(dataUri: string, canSee: boolean): ModelMessage {
  if (!canSee) return { role: 'user', content: '[A picture is attached. comfyUiImageEdit works on it.]' }
  // Takes what stands before the first semicolon or comma: `data:image/jpeg;base64,…` gives
  // `image/jpeg`. An address that names no type, such as `data:;base64,…`, counts as PNG.
  const mediaType = /^data:([^;,]+)/.exec(dataUri)?.[1] ?? 'image/png'
  return { role: 'user', content: [{ type: 'file', mediaType, data: { type: 'url', url: new URL(dataUri) } }] }
}

/**
 * A new error each time, so its stack shows where the stop was noticed.
 */
function stopped(): Error {
  return Object.assign(new Error('Media specialist run aborted.'), { name: 'AbortError' })
}
