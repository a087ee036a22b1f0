/**
 * The chat turns that run. A turn is accepted, gets its id and runs by itself: it outlives the window that sent it, and a
 * reloaded window picks it up again. A conversation has one turn at a time.
 */
import { randomUUID } from 'node:crypto'
import { conversationName } from '../../common/lib/chat/messageHistory.ts'
import {
  ChatTurnRequestSchema,
  type ChatTurnRequest,
  type ChatTurnResume,
  type ChatTurnSubmitResult,
} from '../../common/types/chat.ts'
import type { OpenChatTurn } from '../kernel/lifecycle/inFlightWork.ts'
import { parseArgument } from '../kernel/wire/answers.ts'
import type { ChatTurnDeps, RunningTurn } from './deps.ts'

export interface ChatEngineDeps extends ChatTurnDeps {
  /** Asked for every turn. */
  toolCallingAllowed(): boolean
}

interface OpenTurn extends RunningTurn {
  abort: AbortController
  homeAgent: boolean
  title?: string
}

const NO_TOOLS_NOTE =
  'Tools are not available in this session. Answer from your own knowledge and never claim to have used a tool.'

export function createChatEngine(deps: ChatEngineDeps) {
  const { events, toolCallingAllowed } = deps
  /** By conversation, in the order in which they were accepted. */
  const open = new Map<string, OpenTurn>()

  /** Answers before the turn runs. */
  async function submitChatTurn(submitted: unknown): Promise<ChatTurnSubmitResult> {
    const parsed = parseArgument(ChatTurnRequestSchema, submitted)
    const request = toolCallingAllowed() ? parsed : withoutTools(parsed)
    const { conversationKey, messages, persist } = request
    // Nothing is awaited from here until the turn is registered, so a second one can't slip in.
    if (open.has(conversationKey)) throw new Error('A chat turn is already running for this conversation')
    const abort = new AbortController()
    const turn: OpenTurn = {
      turnId: randomUUID(),
      abort,
      signal: abort.signal,
      homeAgent: persist?.meta?.kind === 'homeAgent' || request.homeAgentDiagnostics === true,
      title: conversationName(messages),
    }
    const { turnId } = turn
    open.set(conversationKey, turn)
    events.beginChatTurnSnapshot(conversationKey, turnId, messages.at(-1)?.id)
    void runChatTurn(turn, request).finally(() => {
      open.delete(conversationKey)
      events.endChatTurn(conversationKey, turnId)
    })
    return { turnId }
  }

  async function runChatTurn(turn: RunningTurn, request: ChatTurnRequest) {
    const { createTurnRunner } = await import('./modelCalls.ts')
    await createTurnRunner(deps)(turn, request)
  }

  /** A turn that has ended meanwhile, or was replaced by a newer one, is left alone. */
  function cancelChatTurn(conversationKey: string, turnId: string) {
    const turn = open.get(conversationKey)
    if (turn?.turnId === turnId) turn.abort.abort()
  }

  /** Whatever turn it is: the conversation is being deleted, or all work ends. */
  function cancelConversationTurn(conversationKey: string, isApplicationEnding = false) {
    const turn = open.get(conversationKey)
    if (!turn) return
    turn.isCutOff = isApplicationEnding
    turn.abort.abort()
  }

  function resumeChatTurn(conversationKey: string): ChatTurnResume | null {
    const turn = open.get(conversationKey)
    const sent = turn && events.getChatTurnChunks(conversationKey, turn.turnId)
    return sent ? { turnId: turn.turnId, ...sent } : null
  }

  function openChatTurns(): OpenChatTurn[] {
    return Array.from(open, ([conversationKey, { homeAgent, title }]) => ({
      conversationKey,
      homeAgent,
      ...(title && { title }),
    }))
  }

  return { submitChatTurn, cancelChatTurn, cancelConversationTurn, resumeChatTurn, openChatTurns }
}

function withoutTools(request: ChatTurnRequest): ChatTurnRequest {
  const prompt = request.systemPrompt?.trim() ? `${request.systemPrompt}\n\n` : ''
  return {
    ...request,
    systemPrompt: prompt + NO_TOOLS_NOTE,
    tools: [],
    repairData: undefined,
    mediaAgent: undefined,
    includeMcpInstructions: false,
  }
}
