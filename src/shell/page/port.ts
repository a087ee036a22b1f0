/**
 * The page's half of the bridge. Whatever the page says in one go crosses together, in order, once its code has run:
 * crossing costs more than the messages do.
 */
import { decodeWire, encodeWire } from '../../common/lib/wireCodec.ts'
import type { BridgePort } from '../../common/types/bridge.ts'
import { MESSAGE_SEPARATOR, type FirstQuestion, type FromPage, type ToPage } from './messages.ts'

type PushListener = (payload: unknown) => void

const NO_ANSWER = Symbol('no answer')

/**
 * Since the document began. Whoever asks later wants to know what holds then. A busy computer takes seconds to get as far
 * as the question, and thousands of conversations must not cross twice.
 */
const FIRST_ANSWERS_MS = 15_000

/** What the shell calls in the page. */
interface ShellSide {
  /** A large batch comes in pieces. */
  receive(piece: string, isLast: boolean): void
  /** A file whose path the page has asked for. */
  file(id: number): object | undefined
}

interface PagePort {
  port: BridgePort
  tell(message: FromPage): void
  shellSide: ShellSide
}

export function createPort(send: (batch: string) => void, firstQuestions: readonly FirstQuestion[]): PagePort {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  const files = new Map<number, object>()
  const listeners = new Map<string, Set<{ callback: PushListener }>>()
  let lastId = 0
  let leaving: string[] = []
  let arrived = ''

  function tell(message: FromPage) {
    if (leaving.push(encodeWire(message)) > 1) return
    queueMicrotask(() => {
      const batch = leaving.join(MESSAGE_SEPARATOR)
      leaving = []
      send(batch)
    })
  }

  function expectAnswer(): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>()
    waiting.set(++lastId, answer)
    return answer.promise
  }

  function ask(question: (id: number) => FromPage): Promise<unknown> {
    const answer = expectAnswer()
    tell(question(lastId))
    return answer
  }

  /** The shell answers these unasked, under the first numbers. */
  const firstAnswers = new Map(
    firstQuestions.map(([channel, ...args]) => [channel, { args: JSON.stringify(args), answer: expectAnswer() }]),
  )
  // A failure is told to whoever asks.
  for (const { answer } of firstAnswers.values()) answer.catch(() => {})

  /** Each is given once: the next to ask may have changed something meanwhile. */
  function takeFirstAnswer(channel: string, args: unknown[]) {
    if (performance.now() > FIRST_ANSWERS_MS) firstAnswers.clear()
    const first = firstAnswers.get(channel)
    if (!first || first.args !== JSON.stringify(args)) return undefined
    firstAnswers.delete(channel)
    return first.answer
  }

  async function invoke(channel: string, args: unknown[]) {
    const first = takeFirstAnswer(channel, args)
    const answer = first && (await first)
    return first && answer !== NO_ANSWER ? answer : ask((id) => ['invoke', id, channel, args])
  }

  function take(id: number) {
    const answer = waiting.get(id)
    waiting.delete(id)
    return answer
  }

  function receive(message: ToPage) {
    switch (message[0]) {
      case 'answer':
        return take(message[1])?.resolve(message[2])
      case 'failure':
        return take(message[1])?.reject(Object.assign(new Error(message[2]), { coded: message[3] }))
      case 'noAnswer':
        return take(message[1])?.resolve(NO_ANSWER)
      case 'push':
        return hear(message[1], message[2])
    }
  }

  function hear(channel: string, payload: unknown) {
    const ofChannel = listeners.get(channel) ?? new Set()
    // Who begins to listen because of this message hears only the next; who has stopped hears nothing more.
    for (const listener of [...ofChannel]) {
      if (!ofChannel.has(listener)) continue
      try {
        listener.callback(payload)
      } catch (error) {
        reportError(error)
      }
    }
  }

  return {
    tell,
    port: {
      invoke,
      send: (channel, args) => tell(['send', channel, args]),
      listen(channel, callback) {
        const listener = { callback }
        const ofChannel = listeners.get(channel) ?? new Set()
        listeners.set(channel, ofChannel.add(listener))
        return () => void ofChannel.delete(listener)
      },
      async getFilePath(file) {
        const path = ask((id) => {
          files.set(id, file)
          return ['filePath', id]
        })
        return (await path) as string
      },
    },
    shellSide: {
      receive(piece, isLast) {
        arrived += piece
        if (!isLast) return
        const batch = arrived
        arrived = ''
        for (const text of batch.split(MESSAGE_SEPARATOR)) {
          try {
            receive(decodeWire(text) as ToPage)
          } catch (error) {
            // One fault, of a message or of a listener, is no reason for the others to be missed.
            reportError(error)
          }
        }
      },
      file(id) {
        const file = files.get(id)
        files.delete(id)
        return file
      },
    },
  }
}
