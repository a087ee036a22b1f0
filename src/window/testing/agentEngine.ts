/**
 * The agent runtime of the main process as the window meets it: one turn a session, its answer as kernel events, and the answer
 * to the call when the turn is over. What an agent says, and when, is up to the test.
 */
import { outlineOf } from '../../common/lib/chat/transcriptOutline.ts'
import type { AgentModeTurnConfig, AgentSessionRecordWire, AgentTask } from '../../common/types/agent.ts'
import type { AgentTurnSnapshot, KernelPayloadOf } from '../../common/types/kernel.ts'
import type { AgentTurnState, PauseReason } from '../../common/types/lifecycle.ts'
import type { ZmbxUiMessageChunk } from '../../common/types/message.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import { kernelSnapshot, type Answers, type FakeHostApi } from './hostApi.ts'

export interface FakeAgentEngine {
  answers: Answers
  /** Once the window has its host. */
  connect(host: FakeHostApi): void
  /** What was sent, in order. */
  turns: { sessionId: string; turnId: string; prompt: string; config: AgentModeTurnConfig }[]
  /**
   * Session ids. One is added even when no turn runs, if the call named no turn.
   */
  cancelled: string[]
  /** The session files. */
  records: Map<string, AgentSessionRecordWire>
  /** The file of saved agents. */
  tasks: Map<string, AgentTask>
  /** Sends chunks of the session's turn. */
  say(sessionId: string, ...chunks: ZmbxUiMessageChunk[]): void
  /**
   * The turn's id is filled in from the turn that runs in the event's session.
   */
  tell(event: Omit<KernelPayloadOf<'agent-tool-progress'>, 'turnId'>): void
  setState(sessionId: string, state: AgentTurnState, pauseReason?: PauseReason): void
  /** With an error the turn has failed. */
  end(sessionId: string, error?: string): void
  /** An answer of these words, from start to end. */
  reply(sessionId: string, text: string): void
  /**
   * Nothing once the turn has ended.
   */
  turnIdOf(sessionId: string): string | undefined
}

interface FakeAgentEngineOptions {
  /** Why no turn can start now. */
  refuses?(): string | undefined
  /**
   * Called when the turn is registered and has been reported as running, so it may reply or end
   * the turn at once.
   */
  onTurn?(sessionId: string): void
}

/**
 * Both maps go by session id, which is what limits a session to one turn. The host is missing
 * until connect is called, so nothing can be emitted before that.
 */
export function fakeAgentEngine({ refuses, onTurn }: FakeAgentEngineOptions = {}): FakeAgentEngine {
  let host: FakeHostApi
  // Kept when another window connects, which then learns of these turns through the kernel
  // snapshot.
  const running = new Map<string, AgentTurnSnapshot>()
  // Settles the startTurn call that is still open for a session.
  const answering = new Map<string, (result: IpcMutationResult) => void>()
  const engine: FakeAgentEngine = {
    turns: [],
    cancelled: [],
    records: new Map(),
    tasks: new Map(),
    connect(window) {
      host = window
      // Nobody of the page before is there any more.
      answering.clear()
    },
    answers: {
      'agentMode:startTurn'(turnId, prompt, config) {
        const { sessionId } = config
        // The test's own reason comes before the check for a running turn. A refusal is a normal
        // answer, not a rejection, and the turn isn't recorded.
        const refusal =
          refuses?.() ?? (running.has(sessionId) ? 'This session already has a turn in flight.' : undefined)
        if (refusal !== undefined) return { success: false, error: refusal }
        engine.turns.push({ sessionId, turnId, prompt, config })
        // Stays pending until end is called. The body of the promise runs at once, so the running
        // state is out before the caller has its promise.
        return new Promise((answer) => {
          answering.set(sessionId, answer)
          // Must come before setState, which throws for a session without a turn.
          running.set(sessionId, {
            sessionId,
            turnId,
            state: 'queued',
            chunks: [],
            toolProgress: {},
            toolImages: {},
          })
          engine.setState(sessionId, 'running')
          onTurn?.(sessionId)
        })
      },
      'agentMode:cancel'(sessionId, turnId) {
        // A cancel that names an earlier turn is ignored, so it can't hit the one that runs now.
        // Without a turn id it takes whatever runs.
        if (turnId !== undefined && running.get(sessionId)?.turnId !== turnId) return
        engine.cancelled.push(sessionId)
        // No error is passed, so the startTurn call of a cancelled turn is answered with success.
        engine.end(sessionId)
      },
      'agentMode:bootstrapSessions': () =>
        engine.records.size === 0
          ? { status: 'empty' }
          : { status: 'ok', activeSessionId: null, sessions: [...engine.records.values()].map(outlined) },
      'agentMode:readSessionMessages'(id) {
        // The list of sessions holds outlines only; the whole messages are fetched here, as a
        // copy.
        const record = engine.records.get(id)
        return record
          ? { success: true, messages: structuredClone(record.messages) }
          : { success: false, error: 'Lost' }
      },
      'agentMode:saveSession'({ isOutline, ...record }) {
        // An outline must not overwrite the full messages, so those already stored are kept. With
        // no stored record, the messages sent are taken as they are. The isOutline mark itself is
        // never stored.
        const messages = (isOutline && engine.records.get(record.id)?.messages) || record.messages
        // Copied, as a file would be: what the window changes afterwards doesn't reach the record
        // until it saves again.
        engine.records.set(record.id, structuredClone({ ...record, messages }))
        return { success: true }
      },
      'agentMode:deleteSession'(id) {
        engine.records.delete(id)
        return { success: true }
      },
      'agentMode:readTasks': () => ({ success: true, tasks: structuredClone([...engine.tasks.values()]) }),
      'agentMode:saveTask'(task) {
        engine.tasks.set(task.id, structuredClone(task))
        return { success: true }
      },
      'agentMode:deleteTask'(id) {
        engine.tasks.delete(id)
        return { success: true }
      },
      'agentMode:saveActiveSessionId': () => ({ success: true }),
      'agentMode:readWorkspaceState': () => ({ success: true, section: null }),
      'agentMode:writeWorkspaceState': () => ({ success: true }),
      'kernel:getSnapshot': () => kernelSnapshot({ agentTurns: [...running.values()] }),
      'agentMode:toolResult': () => undefined,
      'games:list': () => [],
      'games:read': () => null,
      existsPath: () => true,
    },
    say(sessionId, ...chunks) {
      const turn = turnOf(sessionId)
      for (const chunk of chunks) {
        // Kept as well as sent, so that a snapshot taken in the middle of a turn holds what was
        // said so far.
        turn.chunks.push(chunk)
        host.emit({ type: 'agent-chunk', sessionId, turnId: turn.turnId, chunk })
      }
    },
    // Only sent: the turn's toolProgress stays as it was.
    tell: (event) => host.emit({ ...event, turnId: turnOf(event.sessionId).turnId }),
    setState(sessionId, state, pauseReason) {
      const turn = turnOf(sessionId)
      // A call without a reason also clears the one from an earlier pause.
      Object.assign(turn, { state, pauseReason })
      host.emit({ type: 'agent-turn-state', sessionId, turnId: turn.turnId, state, pauseReason })
    },
    // The order matters. The error chunk needs a turn that still runs, then the turn is removed
    // and reported as done, and the open call is answered last. After a reconnect there is no call
    // left to answer, and only the events go out.
    end(sessionId, error) {
      const turn = running.get(sessionId)
      // Unlike say and setState, this accepts a session without a turn, which cancel relies on.
      if (!turn) return
      if (error !== undefined) engine.say(sessionId, { type: 'error', errorText: error })
      running.delete(sessionId)
      host.emit({ type: 'agent-turn-done', sessionId, turnId: turn.turnId })
      answering.get(sessionId)?.(error === undefined ? { success: true } : { success: false, error })
    },
    reply(sessionId, text) {
      // The message id comes from the turn: turn "t1" answers as "t1-assistant".
      engine.say(
        sessionId,
        { type: 'start', messageId: `${turnOf(sessionId).turnId}-assistant` },
        { type: 'text-start', id: 'text' },
        { type: 'text-delta', id: 'text', delta: text },
        { type: 'text-end', id: 'text' },
        { type: 'finish' },
      )
      engine.end(sessionId)
    },
    turnIdOf: (sessionId) => running.get(sessionId)?.turnId,
  }

  // Works on a copy, so the stored record keeps its full messages.
  function outlined(record: AgentSessionRecordWire): AgentSessionRecordWire {
    return structuredClone({ ...record, messages: outlineOf(record.messages), isOutline: true })
  }

  // Throws, so that a test that speaks for a session without a turn fails at that spot.
  function turnOf(sessionId: string): AgentTurnSnapshot {
    const turn = running.get(sessionId)
    if (!turn) throw new Error(`No turn runs in ${sessionId}`)
    return turn
  }
  return engine
}
