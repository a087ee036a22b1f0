/**
 * Talks to the browser over its debugging pipe: JSON messages, each ended by a NUL byte. One pipe carries the browser
 * itself and, under session ids, each of its pages. When the browser ends, everything that still waits for an answer
 * fails.
 */
import { constants } from 'node:buffer'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

export type Commands = ProtocolMapping.Commands
type DevToolsEvents = ProtocolMapping.Events

/** The browser itself, or one of its pages. */
export interface DevToolsSession {
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>
  /** Sends where the outcome doesn't matter: the page or the browser may be gone by then. */
  tell<Method extends keyof Commands>(method: Method, ...params: Commands[Method]['paramsType']): void
  on<Name extends keyof DevToolsEvents>(name: Name, listener: (...event: DevToolsEvents[Name]) => void): void
}

export interface DevTools {
  browser: DevToolsSession
  /** To be called once for each session. */
  page(sessionId: string): DevToolsSession
  /** Lets go of a page that is gone. */
  forget(sessionId: string): void
}

type Message =
  | { id: number; result?: unknown; error?: { message: string } }
  | { id?: undefined; method: string; params: unknown; sessionId?: string }
type Listener = (event: unknown) => void
interface Waiting {
  method: string
  resolve(result: unknown): void
  reject(error: Error): void
}

const BROWSER = ''

export function connectDevTools(toBrowser: Writable, fromBrowser: Readable): DevTools {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Partial<Record<string, Listener[]>>>()
  let lastId = 0
  let ended = false

  function end() {
    ended = true
    for (const { method, reject } of waiting.values()) reject(new Error(`The browser has ended (${method})`))
    waiting.clear()
  }

  function receive(message: Message) {
    if (message.id === undefined) {
      const heard = listeners.get(message.sessionId ?? BROWSER)?.[message.method] ?? []
      for (const listener of heard) hear(listener, message.params)
      return
    }
    const call = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`))
    else call?.resolve(message.result)
  }

  /** What one of them can't cope with must not cost the messages behind it. It is told as any error that nobody caught. */
  function hear(listener: Listener, event: unknown) {
    try {
      listener(event)
    } catch (error) {
      queueMicrotask(() => {
        throw error
      })
    }
  }

  function session(sessionId: string): DevToolsSession {
    const ofSession: Partial<Record<string, Listener[]>> = {}
    listeners.set(sessionId, ofSession)
    function send(method: string, params?: unknown): Promise<unknown> {
      if (ended) return Promise.reject(new Error(`The browser has ended (${method})`))
      const id = ++lastId
      return new Promise((resolve, reject) => {
        waiting.set(id, { method, resolve, reject })
        toBrowser.write(JSON.stringify({ id, method, params, ...(sessionId !== BROWSER && { sessionId }) }) + '\0')
      })
    }
    return {
      // The protocol's own types say what each command answers; here it is only text that was parsed.
      send: send as DevToolsSession['send'],
      tell: (method, ...params) => void send(method, params[0]).catch(() => {}),
      on: (name, listener) => void (ofSession[name] ??= []).push(listener as Listener),
    }
  }

  splitAtNul(fromBrowser, (text) => receive(JSON.parse(text) as Message))
  fromBrowser.on('close', end)
  // A pipe breaks when the browser ends; that end is told by its process.
  fromBrowser.on('error', end)
  toBrowser.on('error', end)
  return { browser: session(BROWSER), page: session, forget: (sessionId) => void listeners.delete(sessionId) }
}

/** Looks for the ends in the raw bytes and decodes each message once: a part may end inside a character. */
function splitAtNul(stream: Readable, receive: (text: string) => void): void {
  let parts: Buffer[] = []
  stream.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end))
      const message = parts.length === 1 ? parts[0] : Buffer.concat(parts)
      parts = []
      start = end + 1
      // A page can write a text to its console that is longer than any string may be here.
      if (message.length <= constants.MAX_STRING_LENGTH) receive(message.toString())
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
}
