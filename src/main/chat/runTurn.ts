/**
 * One chat turn, from the stored prompt to the stored answer. A local turn queues for the GPU and keeps its place until
 * it ends, but for questions to the user. However it ends, what had arrived is kept.
 */
import { extractMessage } from '../../common/lib/appErrors.ts'
import { withoutVainAdvice } from '../../common/lib/chat/refusals.ts'
import { ENGLISH, inEnglish } from '../../common/lib/codedTexts.ts'
import type { ChatModelConfig, ChatTurnRequest } from '../../common/types/chat.ts'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from '../../common/types/message.ts'
import type { TextRequest } from '../kernel/orchestrator/textRequests.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import type { ChatRunTrace } from '../observability/tracing/runTraces.ts'
import { assembleAnswer } from './assembleAnswer.ts'
import type { ChatTurnDeps, PreparedRag, RunningTurn } from './deps.ts'
import { describeChatError, type ChatFailure } from './describeChatError.ts'
import { prepareChatMessages } from './messages.ts'
import { runModelLoop } from './modelLoop.ts'
import type { TurnModel } from './readiness.ts'

/**
 * Roughly how much of an answer a sudden end of the app can cost.
 */
const KEPT_EVERY_MS = 4000

/**
 * Keeps no state between turns: what belongs to one turn lives in the calls of `runChatTurn` and
 * `answer`.
 */
export function createTurnRunner(deps: ChatTurnDeps) {
  const { models, readiness, queue, events, readMediaAsDataUri: readMedia } = deps

  /** Never rejects. */
  return async function runChatTurn(turn: RunningTurn, submitted: ChatTurnRequest): Promise<void> {
    const { turnId } = turn
    // Use this copy from here on; `submitted` still names the embedding model.
    const request = { ...submitted, model: withChatModelOnly(submitted.model) }
    const diagnose = createDiagnostics(turnId, request)
    // Not awaited, so queueing starts at once. The model loop gets the promise as `ready`.
    const promptStored = store(request, request.messages, false).then(() => diagnose('stored'))
    // A power cut or a kill leaves what had arrived by then.
    let kept = Promise.resolve()
    const keeping = setInterval(() => {
      // The sources are known only when `answer` returns, so a partial save has none. It is marked
      // as unfinished in case it stays the last one.
      kept = storeAnswer(turn, request, null, true)
    }, KEPT_EVERY_MS)
    try {
      const sources = await answer(turn, request, promptStored, diagnose)
      const { isCutOff } = turn
      // Stopped before the final save, so that no partial save can start after it.
      clearInterval(keeping)
      // A partial save still under way could otherwise land after the final one and leave the
      // answer marked as broken off.
      await Promise.all([promptStored, kept])
      await storeAnswer(turn, request, sources, isCutOff)
    } catch (error) {
      // `store` logs its own failures, so this is for other errors, such as one from putting the
      // answer together.
      log.error(`A chat turn could not be stored: ${extractMessage(error)}`, 'chat')
    } finally {
      // Needed when `answer` throws before the first clear; clearing twice does no harm.
      clearInterval(keeping)
      diagnose('ended')
    }
  }

  /** Gives the sources that the answer was told to use. Ends quietly when the turn was stopped. */
  async function answer(
    turn: RunningTurn,
    request: ChatTurnRequest,
    promptStored: Promise<void>,
    diagnose: (stage: string) => void,
  ): Promise<string | null> {
    const { turnId, signal } = turn
    const { conversationKey, messages, model } = request
    // These values stand when the turn ends before the documents were searched: the sources are
    // then null.
    let prompt: PreparedRag = { systemPrompt: request.systemPrompt ?? '', sourceText: null }
    let hasBegun = false
    let written = ''
    const send = (chunk: ZmbxUiMessageChunk) => {
      if (!hasBegun) diagnose('first chunk')
      hasBegun = true
      // The text is collected only for the trace.
      if (trace && chunk.type === 'text-delta') written += chunk.delta
      events.emitChatChunk(conversationKey, turnId, chunk)
    }
    const trace = deps.tracing?.chatRun({ context: model.trace, conversation: conversationKey })
    const traced: ChatRunTrace['step'] = (name, work) => (trace ? trace.step(name, work) : work())
    // Turns the moment of admission into a promise, so that the time in the queue can be traced as
    // a step.
    const admitted = Promise.withResolvers<void>()
    void traced('queue', () => admitted.promise)
    let failure: string | undefined
    try {
      await queue.during(occupancyOf(turn, request), signal, async () => {
        admitted.resolve()
        diagnose('admitted')
        const supportsVision = model.supportsVision === true
        const { refusedPrompts } = models.learnedOf(model)
        const history = await prepareChatMessages(messages, { supportsVision, refusedPrompts, readMedia })
        // Called only once the turn has its place: `makeTurnReady` pins the model to the current
        // holder and doesn't wait for the GPU itself.
        await traced('model.load', () => readiness.makeTurnReady(modelOf(request), signal))
        diagnose('ready')
        const complete = () => completePrompt(turn, request, prompt)
        // Assigned to the outer variable, so the sources are still returned when the model loop
        // fails later.
        prompt = await (request.rag ? traced('documents.search', complete) : complete())
        diagnose('retrieved')
        const options = { turn, request, instructions: prompt.systemPrompt, history, ready: promptStored, send, trace }
        const ending = await runModelLoop(deps, options)
        // The loop returns this failure instead of throwing it, so the catch below doesn't report
        // it a second time.
        if (ending.kind === 'failed') failure = await reportFailure(request, ending, send)
      })
    } catch (error) {
      // Errors after a stop are its consequence, and the user isn't told of them.
      if (!signal.aborted) failure = await reportFailure(request, describeChatError(error), send)
    } finally {
      // A turn that ends while still queued never got to the first call, and its `queue` step
      // would stay open. After an admission this does nothing.
      admitted.resolve()
      trace?.end(signal.aborted ? 'Stopped' : failure, written)
    }
    return prompt.sourceText
  }

  // A local model without a load joins the turn queue but doesn't ask for the GPU.
  function occupancyOf({ turnId }: RunningTurn, request: ChatTurnRequest): TextRequest {
    const { conversationKey, isLocal, load } = modelOf(request)
    const pause = {
      onUserWait() {},
      onRequeued() {},
      // Others may have loaded a model while the user was asked, so the turn's model is loaded and
      // pinned again.
      readyAgain: (signal: AbortSignal) => readiness.makeTurnReady(modelOf(request), signal),
    }
    return {
      runId: turnId,
      conversationKey,
      needsGpu: isLocal && load !== undefined,
      joinsTurnQueue: isLocal,
      work: 'chat',
      ...(isLocal && { pause }),
    }
  }

  /** Adds what the documents and the MCP servers say. */
  async function completePrompt(
    { turnId, signal }: RunningTurn,
    { conversationKey, messages, rag, includeMcpInstructions }: ChatTurnRequest,
    prompt: PreparedRag,
  ): Promise<PreparedRag> {
    let { systemPrompt, sourceText } = prompt
    if (rag) {
      ;({ systemPrompt, sourceText } = await deps.retrieveRagForTurn(
        { ...rag, conversationKey, previousQuery: questionBefore(messages) },
        systemPrompt,
        signal,
      ))
      // The search may return although the turn was stopped meanwhile; its sources must not be
      // shown then.
      signal.throwIfAborted()
      events.emitChatRag(conversationKey, turnId, sourceText)
    }
    const instructions = includeMcpInstructions ? await deps.mcpInstructionsPrompt() : ''
    signal.throwIfAborted()
    // Empty parts are dropped: with no instructions, the system prompt stays as it is, without
    // blank lines at its end.
    return { systemPrompt: [systemPrompt, instructions].filter(Boolean).join('\n\n'), sourceText }
  }

  /** Gives what the user is told. */
  async function reportFailure(
    { conversationKey, model }: ChatTurnRequest,
    failure: ChatFailure,
    send: (chunk: ZmbxUiMessageChunk) => void,
  ): Promise<string> {
    // Undefined stands for a cloud model, 0 for a local one whose context size isn't given.
    const contextSize = model.backend === 'cloud' ? undefined : (model.readiness?.contextSize ?? 0)
    const coded = failure.coded && withoutVainAdvice(failure.coded, contextSize)
    const text = coded ? inEnglish(coded) : failure.text
    const errorText = await models.withoutKey(text, model)
    events.emitFailure({
      category: 'inference',
      code: 'inference/turn-failed',
      userMessage: errorText,
      ...(coded && { coded }),
      surface: 'silent',
      context: { conversationKey },
    })
    // `storeAnswer` looks for this chunk, which is how the failure gets into the stored answer.
    send({ type: 'error', errorText, ...(coded && { coded }) })
    return errorText
  }

  /** Also a part of an answer: a window that reloads reads it from the file. */
  async function storeAnswer(
    { turnId }: RunningTurn,
    request: ChatTurnRequest,
    ragSource: string | null,
    isUnfinished = false,
  ) {
    if (!request.persist) return
    const sent = events.getChatTurnChunks(request.conversationKey, turnId)
    // Built from all chunks so far, so each save holds the whole answer and not just what is new.
    const message = await assembleAnswer(sent?.chunks ?? [])
    // Nothing to show has arrived, so the transcript stays as the prompt was stored.
    if (!message) return
    // Who reads it later must see that it broke off.
    const broken = sent?.chunks.find((chunk) => chunk.type === 'error')
    // A reported error goes before the mark for a closed app, also when the answer is unfinished.
    const failure = broken
      ? { text: broken.errorText, ...(broken.coded && { coded: broken.coded }) }
      : isUnfinished && { text: ENGLISH['answer/app-closed'], coded: { code: 'answer/app-closed' as const } }
    const metadata = { ...message.metadata, ...(ragSource && { ragSource }), ...(failure && { failure }) }
    await store(request, [...request.messages, { ...message, metadata }], true)
  }

  async function store({ conversationKey, persist }: ChatTurnRequest, messages: ZmbxUiMessage[], isAnswered: boolean) {
    if (!persist) return
    try {
      await deps.saveChatTurnConversation({ id: conversationKey, ...persist, messages }, { isAnswered })
    } catch (error) {
      // Swallowed on purpose: callers await saves without a catch, and a failed save must not end
      // the turn.
      log.warn(`Chat transcript persist failed: ${extractMessage(error)}`, 'chat')
    }
  }
}

function modelOf({ conversationKey, model }: ChatTurnRequest): TurnModel {
  // Any backend but `cloud` counts as local.
  return { conversationKey, isLocal: model.backend !== 'cloud', load: model.readiness }
}

function questionBefore(messages: ZmbxUiMessage[]): string | undefined {
  // The last user message is the current question, so the one before it is taken. With the
  // questions A and B that is A; with A alone it is undefined.
  const question = messages.filter(({ role }) => role === 'user').at(-2)
  const texts = question?.parts.flatMap((part) => (part.type === 'text' ? part.text : []))
  return texts?.join('\n') || undefined
}

/** The search in the documents loads its own model, and a turn can do without that one. */
function withChatModelOnly({ readiness, ...model }: ChatModelConfig): ChatModelConfig {
  // Copies both levels, so the submitted request keeps its embedding model.
  return readiness ? { ...model, readiness: { ...readiness, embeddingModelName: undefined } } : model
}

/** Times of a turn of the Home Agent, under a tag of their own: the window's relay would repeat them under another. */
function createDiagnostics(turnId: string, { homeAgentDiagnostics }: ChatTurnRequest) {
  // Taken before the prompt is stored and the turn queues, so the times include both.
  const start = performance.now()
  return (stage: string) => {
    if (!homeAgentDiagnostics) return
    log.info(`[HA-DIAG] ${turnId} ${stage} +${Math.round(performance.now() - start)}ms`, 'ha-diag')
  }
}
