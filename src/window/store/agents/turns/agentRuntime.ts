/**
 * One agent session as its turns see it: the live messages, and where the turn stands that runs now. The turn itself runs in
 * the main process. It may have been started by this window or, before a reload, by an earlier one, whose words then come
 * first; either way it ends once, with `onEnded`.
 */
import type { ChatTransport } from 'ai'
import { ref, shallowReactive, shallowRef, watch } from 'vue'
import { abortable } from '../../../../common/lib/abortable.ts'
import { createCancellation, extractMessage } from '../../../../common/lib/appErrors.ts'
import type { AgentModeTurnConfig } from '../../../../common/types/agent.ts'
import type { AgentToolImagePayload, AgentTurnSnapshot, KernelEvent } from '../../../../common/types/kernel.ts'
import type { AgentTurnState, PauseReason } from '../../../../common/types/lifecycle.ts'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from '../../../../common/types/message.ts'
import { settleStreamingParts } from '../../../lib/agents/settleParts.ts'
import { promptOf, withFailure, withoutEmptyAnswer } from '../../../lib/agents/turnMessages.ts'
import { failureInWords } from '../../../lib/chat/failureInWords.ts'
import { explain } from '../../../lib/codedTexts.ts'
import type { ChatClient } from '../../chat/turns/chatClient.ts'
import { createChatThread } from '../../chat/turns/chatThread.ts'

export type TurnOutcome = { kind: 'completed' } | { kind: 'error'; message: string } | { kind: 'stopped' }

const KEPT_EVERY_MS = 4000
/**
 * Times what storing has taken: each time the whole session is written, and after some hours of work that is tens of megabytes.
 */
const REST = 100

interface AgentRuntimeHooks {
  /** Frozen with the send: what is changed later counts for the next turn. */
  buildTurnConfig(): Promise<AgentModeTurnConfig>
  /** The prompt is in the transcript now. */
  onSubmitted(): void
  /** Something came since the last time. A power cut or a kill leaves what had arrived by then. */
  onProgress(): void
  /** Once for each time that the turn waits for the user. */
  onPaused(): void
  onFailed(error: Error): void
  /** Nothing is open any more, neither here nor, unless it was stopped, in the main process. */
  onEnded(outcome: TurnOutcome): void
  /** The main process has ended a turn that was stopped here before. */
  onStoppedInMain(): void
}

interface Turn {
  id: string
  chunks: ReadableStreamDefaultController<ZmbxUiMessageChunk>
  stream: ReadableStream<ZmbxUiMessageChunk>
  isOpen: boolean
  /** Resolves when the main process is done with it. */
  over: PromiseWithResolvers<void>
}

export type AgentRuntime = ReturnType<typeof createAgentRuntime>

export function createAgentRuntime(sessionId: string, messages: readonly ZmbxUiMessage[], hooks: AgentRuntimeHooks) {
  const processing = ref(false)
  /** The user ended the newest turn. */
  const isStopped = ref(false)
  const turnState = ref<AgentTurnState>()
  /** From 1, while it is queued. */
  const queuePosition = ref<number>()
  const pauseReason = shallowRef<PauseReason>()
  /** What running tools say, and what they have shown, by tool call. */
  const toolProgress = shallowReactive(new Map<string, string>())
  const toolImages = shallowReactive(new Map<string, readonly AgentToolImagePayload[]>())
  let turn: Turn | undefined
  let running: { control: AbortController; ended: Promise<void> } | undefined
  let failure: Error | undefined

  const transport: ChatTransport<ZmbxUiMessage> = {
    resumeStreamIsReplay: true,
    async sendMessages({ messages: sent, abortSignal }) {
      const config = await abortable(hooks.buildTurnConfig(), abortSignal)
      const started = openTurn(crypto.randomUUID())
      turnState.value = 'queued'
      hooks.onSubmitted()
      void start(started, promptOf(sent), config)
      return started.stream
    },
    reconnectToStream: async () => turn?.stream ?? null,
  }
  const thread = createChatThread({
    id: sessionId,
    messages,
    transport,
    onError(error) {
      failure = error
      hooks.onFailed(error)
    },
  })

  /** The answer comes when the turn has ended, or at once when it never began: then nothing else tells why. */
  async function start(started: Turn, prompt: string, config: AgentModeTurnConfig): Promise<void> {
    try {
      const answer = await hostApi.agentMode.startTurn(started.id, prompt, config)
      if (!answer.success) fail(started, explain(answer) || 'The agent turn could not start.')
    } catch (error) {
      fail(started, explain(error))
    }
    end(started)
  }

  function openTurn(id: string): Turn {
    let chunks!: Turn['chunks']
    const stream = new ReadableStream<ZmbxUiMessageChunk>({
      start: (controller) => void (chunks = controller),
      // The chat reads no further after a stop or a failure.
      cancel: () => void (opened.isOpen = false),
    })
    const opened: Turn = { id, chunks, stream, isOpen: true, over: Promise.withResolvers() }
    return (turn = opened)
  }

  function say(to: Turn, chunk: ZmbxUiMessageChunk): void {
    if (to.isOpen) to.chunks.enqueue(failureInWords(chunk))
  }

  function fail(failed: Turn, errorText: string): void {
    say(failed, { type: 'error', errorText })
  }

  function end(ended: Turn): void {
    if (ended.isOpen) ended.chunks.close()
    ended.isOpen = false
    ended.over.resolve()
  }

  function showState(state: AgentTurnState, reason: PauseReason | undefined): void {
    const isNewPause = state === 'paused' && turnState.value !== 'paused'
    turnState.value = state
    pauseReason.value = state === 'paused' ? reason : undefined
    if (state !== 'queued') queuePosition.value = undefined
    if (isNewPause) hooks.onPaused()
  }

  /** An event of another turn changes nothing. */
  function apply(event: KernelEvent): void {
    if (event.type === 'queue-event') {
      if (event.runKey === turn?.id) queuePosition.value = event.position
      return
    }
    if (!turn || !('turnId' in event) || event.turnId !== turn.id) return
    switch (event.type) {
      case 'agent-chunk':
        return say(turn, event.chunk)
      case 'agent-tool-progress':
        return void toolProgress.set(event.toolCallId, event.text)
      case 'agent-tool-image':
        return void toolImages.set(event.toolCallId, [...(toolImages.get(event.toolCallId) ?? []), event])
      case 'agent-turn-state':
        return showState(event.state, event.pauseReason)
      case 'agent-turn-done':
        return end(turn)
    }
  }

  /** From the send to the end of the turn. One at a time: whoever calls has looked at `processing`. */
  function run(begin: (client: ChatClient) => Promise<void>): Promise<void> {
    const control = new AbortController()
    // A stopped turn may still be ending in the main process, which takes one at a time.
    const before = turn?.over.promise
    processing.value = true
    isStopped.value = false
    failure = undefined
    let kept = thread.messages.at(-1)
    let restsUntil = 0
    const keep = () => {
      const newest = thread.messages.at(-1)
      const startedAt = performance.now()
      if (newest === kept || startedAt < restsUntil) return
      hooks.onProgress()
      kept = newest
      const endedAt = performance.now()
      restsUntil = endedAt + (endedAt - startedAt) * REST
    }
    const keeping = setInterval(keep, KEPT_EVERY_MS)
    // At once when it begins: a prompt without an answer is taken for one that never ran.
    const unwatch = watch(
      () => thread.view.newest?.role === 'assistant',
      (hasBegun) => hasBegun && keep(),
    )
    const ended = carryOut(begin, control.signal, before).then((outcome) => {
      clearInterval(keeping)
      unwatch()
      running = undefined
      turnState.value = queuePosition.value = pauseReason.value = undefined
      toolProgress.clear()
      isStopped.value = outcome.kind === 'stopped'
      processing.value = false
      hooks.onEnded(outcome)
    })
    running = { control, ended }
    return ended
  }

  async function carryOut(
    begin: (client: ChatClient) => Promise<void>,
    signal: AbortSignal,
    before: Promise<void> | undefined,
  ): Promise<TurnOutcome> {
    try {
      const [client] = await abortable(Promise.all([thread.client(), before]), signal)
      client.clearError()
      await begin(client)
      await abortable(turn?.over.promise ?? Promise.resolve(), signal)
    } catch (error) {
      if (!signal.aborted) hooks.onFailed((failure = error instanceof Error ? error : new Error(extractMessage(error))))
    }
    if (signal.aborted) {
      thread.messages = withoutEmptyAnswer(settleStreamingParts(thread.messages, Date.now()))
      return { kind: 'stopped' }
    }
    if (!failure) return { kind: 'completed' }
    thread.messages = withFailure(settleStreamingParts(thread.messages, Date.now()), failure)
    return { kind: 'error', message: extractMessage(failure) }
  }

  /** Settles when the turn has ended here. */
  async function stop(): Promise<void> {
    const stopped = running
    if (!stopped) return
    void hostApi.agentMode.cancel(sessionId, turn?.id)
    void turn?.over.promise.then(hooks.onStoppedInMain)
    stopped.control.abort(createCancellation())
    await (await thread.client()).stop()
    await stopped.ended
  }

  /** Takes over a turn that the main process holds, with all that it has said so far. */
  function adopt(snapshot: AgentTurnSnapshot): void {
    if (processing.value) return
    // A part of its answer may have been saved: the replay has all of it.
    thread.messages = thread.messages.slice(0, thread.messages.findLastIndex(({ role }) => role === 'user') + 1)
    void run((client) => client.resumeStream())
    const adopted = openTurn(snapshot.turnId)
    for (const chunk of snapshot.chunks) say(adopted, chunk)
    for (const [id, text] of Object.entries(snapshot.toolProgress)) toolProgress.set(id, text)
    for (const [id, images] of Object.entries(snapshot.toolImages)) toolImages.set(id, images)
    showState(snapshot.state, snapshot.pauseReason)
    queuePosition.value = snapshot.queuePosition
    if (snapshot.ended) end(adopted)
  }

  return {
    sessionId,
    thread,
    processing,
    isStopped,
    turnState,
    queuePosition,
    pauseReason,
    toolProgress,
    toolImages,
    send: (text: string, metadata?: ZmbxUiMessage['metadata']) =>
      run((client) => client.sendMessage({ text, metadata })),
    /** The last prompt once more. */
    resend: () => run((client) => client.regenerate()),
    stop,
    adopt,
    apply,
  }
}
