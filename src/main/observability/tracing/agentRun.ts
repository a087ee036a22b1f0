/** Follows the agent runtime's events of one turn, and describes them as a trace. */
import type { AgentSessionEvent } from '@mariozechner/pi-coding-agent'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ModelCallTrace, RunTrace, RunTraces } from './runTraces.ts'
import type { AgentRunIdentity, InferenceCallStats } from './traceFacts.ts'

/** What agents tell whoever writes traces. */
export interface AgentTracing {
  startTurn(turn: TracedTurn): TurnTrace | undefined
  /** The game that a folder holds. */
  readGame(folder: string): { id: string; name: string } | undefined
}

export interface TracedTurn {
  prompt: string
  sessionId: string
  /**
   * Asked for the run's name when the turn starts, and again for its facts as spans end: a game
   * renamed midway changes the facts, but the name stays.
   */
  identity(): AgentRunIdentity
  context(): AgentTraceContext
}

export interface TurnTrace extends Pick<RunTrace, 'step'> {
  follow(event: AgentSessionEvent): void
  /** The body of a request to the model, as it is sent. */
  noteRequest(body: string): void
  /** Takes the figures of the call whose answer has just been read to its end. */
  noteCallStats(stats: InferenceCallStats): void
  end(error?: string): void
}

export interface AgentTraceContext {
  /**
   * Taken once, as the run starts: 'cloud' leaves the GPU out of the computer's figures, while a
   * missing backend keeps it in.
   */
  backend?: 'llamaCPP' | 'karvex' | 'cloud'
  device?: string
  deviceName?: string
  cloudProvider?: string
  thinking?: boolean
  reasoningEffort?: string
  sampling: { temperature?: number; topP?: number; maxTokens: number }
}

export function traceAgentTurn(
  traces: Pick<RunTraces, 'startRun'>,
  { prompt, sessionId, identity, context }: TracedTurn,
  warn: (message: string) => void,
): TurnTrace {
  const { preset = 'agent', game } = identity()
  const run = traces.startRun(game ? `${preset} · ${game}` : preset, {
    conversation: sessionId,
    describe: () => ({ identity: identity(), context: context() }),
    input: prompt,
  })
  let call: ModelCallTrace | undefined
  let stats: InferenceCallStats = {}
  let output: unknown

  // Whatever fails in here ends as a warning, so the agent that sent the event goes on with its
  // turn.
  function quietly(work: () => void) {
    try {
      work()
    } catch (error) {
      warn(`an agent event could not be traced: ${extractMessage(error)}`)
    }
  }

  function apply(event: AgentSessionEvent) {
    switch (event.type) {
      case 'turn_start':
        call = run.modelCall('agent.model_call')
        return
      case 'message_end':
        return endCall(event.message)
      case 'tool_execution_start': {
        const { toolCallId, toolName, args } = event
        return run.toolStarted({ toolCallId, toolName, spanName: toolName, input: args })
      }
      case 'tool_execution_end': {
        const { toolCallId, result, isError } = event
        // A failed tool whose result holds no text gives '', which still marks its span as failed,
        // since only undefined counts as no error.
        return run.toolEnded(toolCallId, isError ? { error: textOf(result) } : { output: result })
      }
      default:
    }
  }

  function endCall(message: Extract<AgentSessionEvent, { type: 'message_end' }>['message']) {
    // Messages of other roles carry no usage, and must not close the call that is open.
    if (message.role !== 'assistant') return
    // The three input counts are added up for the trace: 200 new, 1500 read from the cache and 300
    // written to it make 2000.
    const { input, cacheRead, cacheWrite, output: outputTokens } = message.usage
    call?.end({
      stats,
      inputTokens: input + cacheRead + cacheWrite,
      outputTokens,
      output: message.content,
      error: message.stopReason === 'error' ? (message.errorMessage ?? 'The model failed') : undefined,
    })
    call = undefined
    // Emptied, or a next call without figures of its own would show these.
    stats = {}
    // An answer that only calls tools has no text, so the last text before it remains the output
    // of the run.
    output = textOf(message) || output
  }

  return {
    step: run.step,
    follow: (event) => quietly(() => apply(event)),
    noteRequest: (body) =>
      quietly(() => {
        const request: unknown = JSON.parse(body)
        // A request outside an open call is passed over, and a body that isn't JSON ends as a
        // warning.
        if (isRecord(request)) call?.asked({ ...request, model: String(request.model) })
      }),
    // Has to come before the message_end of the same call, which hands the figures on.
    noteCallStats: (latest) => void (stats = latest),
    end(error) {
      // A turn that breaks off never gets its message_end, so the open call ends here, before its
      // run and with the same error.
      call?.end({ stats, error })
      call = undefined
      run.end({ output, error })
    },
  }
}

/**
 * Serves tool results and messages alike: texts 'a' and 'b' with a picture between them give two
 * lines, and anything without a list of content gives ''.
 */
function textOf(result: unknown): string {
  const content = isRecord(result) && Array.isArray(result.content) ? result.content : []
  return content.flatMap((part) => (isRecord(part) && typeof part.text === 'string' ? [part.text] : [])).join('\n')
}
