/**
 * The runtimes of all agent sessions that are open or at work, and the road of what the main process reports to them. Only
 * a session that somebody opens or sends to gets one, and the snapshot's turns, which a reloaded window takes over.
 */
import { shallowReactive } from 'vue'
import { MODEL_DOWNLOAD_DECLINED } from '../../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { cloneForIpc } from '../../../../common/lib/cloneForIpc.ts'
import type { AgentModeTurnConfig, AgentToolExecuteRequest } from '../../../../common/types/agent.ts'
import type { KernelEvent } from '../../../../common/types/kernel.ts'
import type { ZmbxUiMessage } from '../../../../common/types/message.ts'
import { explain } from '../../../lib/codedTexts.ts'
import { connectKernelEventStream } from '../../../lib/kernel/kernelEventStream.ts'
import { t } from '../../../lib/texts.ts'
import { useErrors } from '../../errors.ts'
import { createAgentRuntime, type AgentRuntime, type TurnOutcome } from './agentRuntime.ts'

/** Answers a call of the agent that only the window can answer. */
export type WindowTool = (input: Record<string, unknown>, sessionId: string) => unknown

interface AgentRuntimesOptions {
  /** Nothing for a session that isn't stored. */
  messagesOf(sessionId: string): readonly ZmbxUiMessage[] | undefined
  buildTurnConfig(sessionId: string): Promise<AgentModeTurnConfig>
  tools: Record<string, WindowTool>
  /** Whoever sent the turn records its failure. */
  isQuiet(sessionId: string): boolean
  /** Settles when `messagesOf` has all of them. */
  readWhole(sessionId: string): Promise<unknown>
  /** Nobody needs its transcript any more. */
  onReleased(sessionId: string): void
  onSubmitted(sessionId: string): void
  onProgress(sessionId: string): void
  onPaused(sessionId: string): void
  onEnded(sessionId: string, outcome: TurnOutcome): void
  onStoppedInMain(sessionId: string): void
}

export function createAgentRuntimes(options: AgentRuntimesOptions) {
  const runtimes = shallowReactive(new Map<string, AgentRuntime>())

  function open(sessionId: string): AgentRuntime {
    const known = runtimes.get(sessionId)
    if (known) return known
    const runtime = createAgentRuntime(sessionId, options.messagesOf(sessionId) ?? [], {
      buildTurnConfig: () => options.buildTurnConfig(sessionId),
      onSubmitted: () => options.onSubmitted(sessionId),
      onProgress: () => options.onProgress(sessionId),
      onPaused: () => options.onPaused(sessionId),
      onFailed: (error) => reportFailedTurn(error, options.isQuiet(sessionId)),
      onEnded: (outcome) => options.onEnded(sessionId, outcome),
      onStoppedInMain: () => options.onStoppedInMain(sessionId),
    })
    runtimes.set(sessionId, runtime)
    return runtime
  }

  /** The record keeps the transcript. */
  function release(sessionId: string): void {
    if (runtimes.get(sessionId)?.processing.value) return
    runtimes.delete(sessionId)
    options.onReleased(sessionId)
  }

  function apply(event: KernelEvent): void {
    const key = event.type === 'queue-event' && event.kind === 'text' ? event.conversationKey : undefined
    const sessionId = 'sessionId' in event ? event.sessionId : key
    if (sessionId !== undefined) runtimes.get(sessionId)?.apply(event)
  }

  /** From now on they hear of their turns. Settles when those that were running are taken over. */
  async function connect(): Promise<void> {
    await readWorkingSessions().catch(tellLost)
    const stream = connectKernelEventStream(apply, ({ state }) => {
      for (const turn of state.agentTurns) {
        // Its session has been deleted since.
        if (turn.ended && !options.messagesOf(turn.sessionId)) continue
        open(turn.sessionId).adopt(turn)
      }
    })
    await stream.ready.catch(tellLost)
  }

  /** Their turns are taken over at one stroke, so nothing can be read by then. */
  async function readWorkingSessions(): Promise<void> {
    const { state } = await hostApi.getKernelSnapshot()
    await Promise.all(state.agentTurns.map(({ sessionId }) => options.readWhole(sessionId)))
  }

  const tellLost = (error: unknown) => console.warn('Running agent turns could not be taken over:', error)

  async function answerTool({ sessionId, toolName, input }: AgentToolExecuteRequest): Promise<unknown> {
    try {
      const tool = Object.hasOwn(options.tools, toolName) ? options.tools[toolName] : undefined
      if (!tool) throw new Error(`Unknown agent tool: ${toolName}`)
      return cloneForIpc((await tool(input, sessionId)) ?? null)
    } catch (failure) {
      useErrors().report(failure, {
        category: 'inference',
        code: 'agent/tool-failed',
        userMessage: `Agent tool '${toolName}' failed: ${extractMessage(failure)}`,
        surface: 'silent',
      })
      throw failure
    }
  }

  return { runtimes, open, release, connect, answerTool }
}

/** Who has declined the download of its model knows. */
function reportFailedTurn(error: Error, isQuiet: boolean): void {
  useErrors().report(error, {
    category: 'inference',
    code: 'agent/turn-failed',
    userMessage: t('AGENT_TURN_FAILED', { reason: explain(error) }),
    surface: isQuiet || error.message === MODEL_DOWNLOAD_DECLINED ? 'silent' : 'toast',
  })
}
