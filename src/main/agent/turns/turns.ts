/**
 * One agent turn, from the prompt to `agent-turn-done`. It queues for the one place of turns that use a model, has its
 * model checked and loaded, runs on its session, and streams what happens. Whoever stops it fires its signal; the turn
 * then ends by itself, on the one way that all turns end.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { codedTextOf, ENGLISH, failure } from '../../../common/lib/codedTexts.ts'
import type { AgentModeTurnConfig } from '../../../common/types/agent.ts'
import type { AgentTurnState, PauseReason } from '../../../common/types/lifecycle.ts'
import type { ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import type { IpcMutationResult } from '../../../common/types/rows.ts'
import type { Orchestrator } from '../../kernel/orchestrator/orchestrator.ts'
import type { TurnPause } from '../../kernel/orchestrator/textRequests.ts'
import type { AgentTracing } from '../../observability/tracing/agentRun.ts'
import { LOG_SOURCE, type AgentLog } from '../agentLog.ts'
import type { ActiveSession, AgentState, AgentTurn } from '../agentState.ts'
import { chatModelOf } from '../sessions/agentModel.ts'
import type { Sessions, SessionsDeps } from '../sessions/sessions.ts'
import { agentRunIdentity, agentTraceContext } from '../tracing.ts'
import { createCircleWatch } from './circles.ts'
import { finalReply, hasStalled, modelFailure, type AssistantMessage } from './messages.ts'
import { downloadMissingModels, TURN_CANCELLED, type ModelCheckDeps } from './modelCheck.ts'
import { takePlanHandoff, watchPlanning } from './planning.ts'
import { createStreamTranslator, type StreamTranslator, type TranslatedEvent, type TurnSummary } from './translator.ts'
import type { AgentTurnEnd } from './turnEnds.ts'
import { logEvent } from './turnLog.ts'

export interface TurnsDeps extends ModelCheckDeps, Pick<SessionsDeps, 'modelLimits'> {
  queue: Pick<Orchestrator, 'during' | 'reclaimTurnPlace'>
  events: {
    beginAgentTurnSnapshot(sessionId: string, turnId: string): void
    emitAgentTurnState(sessionId: string, turnId: string, state: AgentTurnState, pauseReason?: PauseReason): void
    emitAgentChunk(sessionId: string, turnId: string, chunk: ZmbxUiMessageChunk): void
    emitAgentToolProgress(sessionId: string, turnId: string, toolCallId: string, toolName: string, text: string): void
    emitAgentToolImage(sessionId: string, turnId: string, toolCallId: string, dataUri: string, label: string): void
    emitAgentTurnDone(sessionId: string, turnId: string): void
  }
  readiness: {
    makeTurnReady(
      turn: { conversationKey: string; isLocal: boolean; load: AgentModeTurnConfig['readiness'] },
      abortSignal: AbortSignal,
    ): Promise<void>
  }
  tracing?: AgentTracing
  verboseLogging(): boolean
  reportAgentTurnEnd(end: AgentTurnEnd): void
  /** A turn that a channel message started: its result goes back there. */
  noteAnswerTurn(turn: { sessionId: string; turnId: string; workspaceDir: string }, answer: AnswerOrigin): void
  log: AgentLog
}

type AnswerOrigin = NonNullable<AgentModeTurnConfig['answer']>

const TURN_IN_FLIGHT = 'This session already has a turn in flight.'
const CONTINUE_AFTER_SILENT_TURN =
  'Your previous message ended without a reply and without a tool call, so nothing ran — the tool call you meant to make did not come through. Pick the task back up: either make that call again, with all of its required arguments, or write your answer.'
/** After these the figures may have changed. */
const USAGE_SAMPLE_EVENTS: TranslatedEvent['type'][] = [
  'turn_start',
  'message_end',
  'tool_execution_end',
  'compaction_end',
]

export function createTurns(deps: TurnsDeps, state: AgentState, sessions: Sessions) {
  const { queue, events, readiness, log } = deps

  /** Answers when the turn is over; a refused one has told nobody anything. */
  async function startAgentTurn(
    turnId: string,
    prompt: string,
    config: AgentModeTurnConfig,
  ): Promise<IpcMutationResult> {
    const { sessionId, workspaceDir, answer } = config
    // A session holds one turn at a time. No await lies between this check and the `set` below, so
    // two calls can't both pass. A refused call returns outside the `try`, so `close` never runs
    // for it.
    if (state.turns.has(sessionId)) return { success: false, error: TURN_IN_FLIGHT }
    const turn: AgentTurn = { sessionId, turnId, abort: new AbortController(), ended: Promise.withResolvers() }
    state.turns.set(sessionId, turn)
    if (answer) deps.noteAnswerTurn({ sessionId, turnId, workspaceDir }, answer)
    events.beginAgentTurnSnapshot(sessionId, turnId)
    events.emitAgentTurnState(sessionId, turnId, 'queued')

    const translator = createStreamTranslator({
      emit: (chunk) => events.emitAgentChunk(sessionId, turnId, chunk),
      onToolProgress: ({ toolCallId, toolName, text }) =>
        events.emitAgentToolProgress(sessionId, turnId, toolCallId, toolName, text),
    })
    // Cancelled is the starting value, and only a turn whose signal hasn't fired overwrites it. A
    // stop that arrives just after the reply or together with an error therefore still ends as
    // cancelled.
    let end: AgentTurnEnd = { sessionId, turnId, outcome: 'cancelled' }
    try {
      const reply = await run(turn, prompt, config, translator)
      // A stopped run can also return normally, because `send` comes back quietly after an abort.
      // If the turn was cut off, the stream gets a coded failure, although the reported outcome
      // stays cancelled.
      if (!isStopped(turn)) end = { sessionId, turnId, outcome: 'completed', ...(reply !== undefined && { reply }) }
      else if (turn.isCutOff) translator.fail(ENGLISH['answer/app-closed'], { code: 'answer/app-closed' })
      return { success: true }
    } catch (error) {
      const text = extractMessage(error)
      // Without a live session nothing of the answer has been streamed, so a stop at this stage is
      // logged as information only. Once a session is attached, the error also goes to the
      // translator.
      if (isStopped(turn) && !turn.live) {
        log.info(`agent turn cancelled before it ran: ${text}`, LOG_SOURCE)
        return { success: false, error: text }
      }
      log.error(`agent turn failed: ${text}`, LOG_SOURCE)
      translator.fail(text, codedTextOf(error))
      if (!isStopped(turn)) end = { sessionId, turnId, outcome: 'failed', error: text }
      return { success: false, error: text }
    } finally {
      // Awaited, so that the caller gets its result only after the session is released and the
      // turn is reported as done.
      await close(turn, end)
    }
  }

  /** Gives the turn's reply, if it wrote one. */
  async function run(
    turn: AgentTurn,
    prompt: string,
    config: AgentModeTurnConfig,
    translator: StreamTranslator,
  ): Promise<string | undefined> {
    const { sessionId, turnId, abort } = turn
    const { signal } = abort
    const tell = (next: AgentTurnState, reason?: PauseReason) =>
      events.emitAgentTurnState(sessionId, turnId, next, reason)
    const isLocal = config.modelConfig.source === 'local'
    const model = { conversationKey: sessionId, isLocal, load: config.readiness }
    const pause: TurnPause = {
      onUserWait: (isWaiting, reason) => (isWaiting ? tell('paused', reason) : tell('running')),
      onRequeued: () => tell('queued'),
      onHolding: () => tell('running'),
      // Before a session is attached only the state is told, because the normal path in `run`
      // still has the model load ahead of it. Afterwards the model is made ready once more, and
      // the session is set up again for it.
      async readyAgain() {
        tell('running')
        if (!turn.live) return
        await readiness.makeTurnReady(model, signal)
        sessions.reapplySession(turn.live, config)
      },
    }
    // A cloud model never asks for the GPU, and neither does a local one that has no readiness
    // settings.
    const needsGpu = isLocal && config.readiness !== undefined
    const request = { runId: turnId, conversationKey: sessionId, needsGpu, joinsTurnQueue: true, pause }
    const trace = (turn.trace = deps.tracing?.startTurn({
      prompt,
      sessionId,
      identity: agentRunIdentity(config, deps.tracing.readGame),
      context: () => agentTraceContext(config.modelConfig, turn.live?.sampling),
    }))
    // Ends the traced queue step on admission or on an abort, whichever comes first. Without the
    // abort listener, a turn that is stopped while queued would leave that step open.
    const admitted = Promise.withResolvers<void>()
    signal.addEventListener('abort', () => admitted.resolve(), { once: true })
    void trace?.step('queue', () => admitted.promise)
    return queue.during({ ...request, work: 'agent' }, signal, async () => {
      admitted.resolve()
      tell('running')
      // When this answers true, the turn takes its place again before the model is loaded. The
      // order matters: loading first would happen without holding the place.
      if (await downloadMissingModels(deps, config, prompt, signal)) await queue.reclaimTurnPlace(turnId, signal)
      const load = () => readiness.makeTurnReady(model, signal)
      await (trace ? trace.step('model.load', load) : load())
      const { takesTools } = deps.modelLimits(chatModelOf(config.modelConfig, config.readiness))
      // Only an explicit false refuses the turn. A model whose limits say nothing about tools goes
      // through.
      if (takesTools === false) throw failure('answer/no-tools')
      return runOnSession(turn, prompt, config, translator)
    })
  }

  /** Runs the turn once its model is there. */
  async function runOnSession(
    turn: AgentTurn,
    prompt: string,
    config: AgentModeTurnConfig,
    translator: StreamTranslator,
  ): Promise<string | undefined> {
    const { signal } = turn.abort
    // Asked before and after `ensureSession`, because a stop can arrive while that is awaited.
    // Throwing before `turn.live` is set makes `startAgentTurn` treat the turn as cancelled before
    // it ran.
    assertWanted(signal)
    const live = await sessions.ensureSession(config, signal)
    assertWanted(signal)
    turn.live = live
    const hasAnswered = await runPrompt(turn, live, prompt, config, translator)
    translator.finish(summarize(live))
    // A slash command leaves no message, and the last one would be of an older turn.
    const reply = hasAnswered ? finalReply(live.session.messages) : undefined
    // A retired turn still gives its reply, but leaves the stored pointer alone.
    if (!turn.retired) sessions.savePointer(live)
    return reply
  }

  /** Answers whether the model has said anything. */
  async function runPrompt(
    turn: AgentTurn,
    live: ActiveSession,
    prompt: string,
    config: AgentModeTurnConfig,
    translator: StreamTranslator,
  ): Promise<boolean> {
    const { session } = live
    const { signal } = turn.abort
    /** Why the turn was ended here, and not by its user. */
    let ended: { reason: unknown } | undefined
    const isVerbose = deps.verboseLogging()
    const planning = watchPlanning(live, log)
    const isCircling = createCircleWatch()
    let lastSummary = ''
    /** Errors that the runtime recovers from leave its messages, so the newest one counts. */
    let newest: AssistantMessage | undefined
    // Read through a function, because TypeScript can't see that `onEvent` assigns `newest` during
    // an await. In `send` it would take the variable for undefined right after the reset.
    const newestAnswer = () => newest
    // Aborts the session but not the turn's signal, so the turn counts as failed and not as
    // stopped by its user. The first reason wins, and `send` throws it once the prompt has come to
    // rest.
    const end = (reason: unknown) => {
      ended ??= { reason }
      void session.abort()
    }

    turn.reclaim = async () => {
      try {
        await queue.reclaimTurnPlace(turn.turnId, signal)
      } catch (reason) {
        // The runtime would ask again, of a model that isn't loaded.
        end(reason)
        throw reason
      }
    }
    turn.notice = translator.notice
    // The translator gets the event before the circle check, so the event that completes a circle
    // is still streamed before the session is aborted.
    turn.onEvent = (event) => {
      if (isVerbose) logEvent(event, log)
      turn.trace?.follow(event)
      planning.handle(event)
      if (event.type === 'message_end' && event.message.role === 'assistant') newest = event.message
      translator.handle(event)
      if (isCircling(event)) end(failure('answer/repeats'))
      if (!USAGE_SAMPLE_EVENTS.includes(event.type)) return
      const current = summarize(live)
      const text = JSON.stringify(current)
      // The summary is compared as JSON text, so an update goes out only when a figure has changed
      // since the last one.
      if (text !== lastSummary) translator.update(current)
      lastSummary = text
    }
    const stop = () => {
      session.abortCompaction()
      void session.abort()
    }
    // An abort listener isn't called for a signal that has already fired. None can be missed here,
    // since no await lies between the second `assertWanted` in `runOnSession` and this line.
    signal.addEventListener('abort', stop)

    async function send(text: string) {
      // Cleared for each prompt, so that an error or answer of the previous one isn't taken for
      // this one's.
      newest = undefined
      await live.runToEnd(() => session.prompt(text))
      // The order decides the outcome: a user's stop returns quietly, an end made by `end` throws
      // its own reason, and only then does the model's last error count.
      if (signal.aborted) return
      if (ended) throw ended.reason
      const answer = newestAnswer()
      if (answer?.stopReason === 'error') {
        const { modelConfig, readiness: load } = config
        // A cloud model has no context size to report. A local one without a known size passes 0,
        // which keeps the two cases apart.
        const contextSize = modelConfig.source === 'cloud' ? undefined : (load?.contextSize ?? 0)
        // A failure noted on the session's line takes precedence over one worked out from the
        // model's error message.
        throw live.line.failure ?? modelFailure(answer.errorMessage, contextSize)
      }
    }

    try {
      await send(prompt)
      // A handoff is sent as a second prompt within the same turn, so one turn can span several
      // prompts and still end only once.
      const handoff = signal.aborted ? undefined : takePlanHandoff(live, planning, log)
      if (handoff) await send(handoff)
      // Without an answer in this turn, as after a slash command, `hasStalled` would judge
      // messages of an older turn. The nudge is sent once; if the model stalls again, the user
      // gets a notice and the turn still completes.
      if (!signal.aborted && newestAnswer() && hasStalled(session.messages)) {
        log.warn('turn ended with neither a reply nor a tool call; nudging once', LOG_SOURCE)
        await send(CONTINUE_AFTER_SILENT_TURN)
        if (!signal.aborted && hasStalled(session.messages))
          translator.notice(ENGLISH['answer/stalled'], { code: 'answer/stalled' })
      }
    } finally {
      // A stop that arrives after the last prompt must no longer abort a session that the turn has
      // finished with.
      signal.removeEventListener('abort', stop)
    }
    return newestAnswer() !== undefined
  }

  /** Tells everybody of the turn's end, in this order, whatever the end was. */
  async function close(turn: AgentTurn, end: AgentTurnEnd) {
    const { sessionId, turnId, live } = turn
    turn.trace?.end(end.outcome === 'failed' ? end.error : end.outcome === 'cancelled' ? 'Stopped' : undefined)
    // Removes the entry only if it is still this turn's, so a newer turn of the same session keeps
    // its place.
    if (state.turns.get(sessionId) === turn) state.turns.delete(sessionId)
    deps.reportAgentTurnEnd(end)
    if (live) await sessions.releaseTurnSession(live)
    events.emitAgentTurnDone(sessionId, turnId)
    // Resolved last: whoever awaits `ended` finds the session released and the done event sent.
    turn.ended.resolve()
  }

  function summarize({ session, usage }: ActiveSession): TurnSummary {
    // Figures that are unavailable are left out as keys, and `usage` is copied so that later
    // counting doesn't change a summary already handed over.
    const contextUsage = session.getContextUsage()
    const newest = newestUsage(session.messages)
    return {
      usage: { ...usage },
      ...(contextUsage && { contextUsage }),
      ...(newest && {
        lastStep: { inputTokens: newest.input, outputTokens: newest.output, cacheReadTokens: newest.cacheRead },
      }),
    }
  }

  /** With a turn id, only that turn. */
  function cancelAgentTurn(sessionId: string, turnId?: string) {
    const turn = state.turns.get(sessionId)
    // With a turn id, a late request to cancel an earlier turn leaves the one that now runs alone.
    if (turn && (turnId === undefined || turn.turnId === turnId)) turn.abort.abort()
  }

  return { startAgentTurn, cancelAgentTurn }
}

/** A call that failed has used nothing. */
function newestUsage(messages: ActiveSession['session']['messages']) {
  // Searches from the end. If an answer with 900 input tokens is followed by a failed call, the
  // 900 are still reported as the last step.
  for (const message of messages.toReversed()) {
    if (message.role === 'assistant' && message.stopReason !== 'error') return message.usage
  }
  return undefined
}

function isStopped({ abort }: AgentTurn): boolean {
  return abort.signal.aborted
}

function assertWanted(signal: AbortSignal) {
  if (signal.aborted) throw new Error(TURN_CANCELLED)
}
