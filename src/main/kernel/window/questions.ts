/**
 * Questions to the page in the application's window: only there are the stores, the speech engines and the user. A page
 * that still loads hears nothing, so it is asked again until it says that it has heard; when it is gone, the next one is
 * asked. Nothing here has a time limit: a user answers when they like, or whoever asks stops waiting.
 */
import { randomUUID } from 'node:crypto'
import { codedTextOf } from '../../../common/lib/codedTextOf.ts'
import type { ChatAnswerPayload, MediaResponsePayload } from '../../../common/types/asks.ts'
import type { PushPayload } from '../../../common/types/manifest.ts'
import type { PermissionsPromptResponse } from '../../../common/types/permissions.ts'
import type { ShellWindow } from '../../../shell/types.ts'
import { typedSend } from '../wire/ipc.ts'

export const PROMPT_DROPPED = 'The turn that asked has ended.'

/** The channels that ask, with what a question fails with when nobody is there, and when nobody waits any more. */
const CHANNELS = {
  'chat:ask': {
    noWindow: 'No renderer window available for the request',
    stopped: 'The turn was cancelled',
  },
  'artifact:request': {
    noWindow: 'No renderer window available for the request',
    stopped: 'The run was cancelled',
  },
  'permissions:prompt': {
    noWindow: 'No renderer window available for the permission prompt',
    stopped: PROMPT_DROPPED,
  },
  'agentMode:executeTool': {
    noWindow: 'No renderer window available for tool execution.',
    stopped: 'Tool execution aborted.',
  },
}

type QuestionChannel = keyof typeof CHANNELS
type WithoutId<Payload> = Payload extends unknown ? Omit<Payload, 'requestId'> : never

type Answer = ChatAnswerPayload | MediaResponsePayload | PermissionsPromptResponse
/** Says how it goes, and settles nothing. */
export type QuestionNews = Extract<Answer, { progress: true } | { answered: true }>

interface QuestionOptions {
  signal?: AbortSignal
  requestId?: string
  onNews?(news: QuestionNews): void
}

interface OpenQuestion {
  payload: object
  /** What the user agreed to goes on in that page, and ends with it. */
  isAnswered: boolean
  push(): void
  /** Runs until the page has heard the question. */
  repeat?: NodeJS.Timeout
  onNews?(news: QuestionNews): void
  resolve(result: unknown): void
  reject(error: Error): void
}

const REPEAT_MS = 1000
export const WINDOW_REPLACED = 'The app window was replaced'

export type Questions = ReturnType<typeof createQuestions>

export function createQuestions(getWindow: () => Pick<ShellWindow, 'destroyed' | 'push'> | undefined) {
  const open = new Map<string, OpenQuestion>()

  async function ask<Channel extends QuestionChannel>(
    channel: Channel,
    body: WithoutId<PushPayload<Channel>>,
    { signal, requestId = randomUUID(), onNews }: QuestionOptions = {},
  ): Promise<unknown> {
    const { noWindow, stopped } = CHANNELS[channel]
    if (signal?.aborted) throw new Error(stopped)
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const payload = { ...body, requestId }
    const push = () => {
      const window = getWindow()
      if (!window || window.destroyed) reject(new Error(noWindow))
      // A question has all that its payload has, now that it has its id.
      else typedSend(window, channel, payload as unknown as PushPayload<Channel>)
    }
    const stop = () => reject(new Error(stopped))
    const question: OpenQuestion = { payload, isAnswered: false, push, onNews, resolve, reject }
    open.set(requestId, question)
    signal?.addEventListener('abort', stop)
    try {
      repeat(question)
      push()
      return await promise
    } finally {
      clearInterval(question.repeat)
      open.delete(requestId)
      signal?.removeEventListener('abort', stop)
    }
  }

  function repeat(question: OpenQuestion) {
    clearInterval(question.repeat)
    question.repeat = setInterval(question.push, REPEAT_MS)
  }

  /** Without `isMeant` all of them. */
  function reject(reason: string, isMeant: (payload: object) => boolean = () => true) {
    for (const question of open.values()) if (isMeant(question.payload)) question.reject(new Error(reason))
  }

  return {
    ask,
    reject,

    heard: (requestId: string) => clearInterval(open.get(requestId)?.repeat),

    /** A late answer finds no question and changes nothing. */
    answer(answer: Answer) {
      const question = open.get(answer?.requestId)
      if (!question) return
      if ('progress' in answer || 'answered' in answer) {
        question.isAnswered ||= 'answered' in answer
        question.onNews?.(answer)
      } else if ('error' in answer) {
        const isCancelled = 'cancelled' in answer && answer.cancelled === true
        const coded = codedTextOf(answer)
        const details = { ...(isCancelled && { cancelled: true }), ...(coded && { coded }) }
        question.reject(Object.assign(new Error(answer.error), details))
      } else {
        question.resolve(answer.result)
      }
    },

    /** The page is gone: its successor is asked as soon as it listens. */
    askNextPage() {
      for (const question of open.values()) {
        if (question.isAnswered) question.reject(new Error(WINDOW_REPLACED))
        else repeat(question)
      }
    },

    openQuestions: () => open.size,
  }
}
