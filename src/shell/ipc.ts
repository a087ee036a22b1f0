/**
 * Matches what windows ask with who answers it. A failure reaches the page as text that names the channel, because the
 * window shows or strips exactly that text.
 */
import type { PageDocument } from './windows/pageWire.ts'
import type { Ipc, RequestContext } from './types.ts'

type Handler = Parameters<Ipc['handle']>[1]

export interface IpcSwitchboard extends Ipc {
  answer(asker: PageDocument, context: RequestContext, id: number, channel: string, args: unknown[]): Promise<void>
  hear(context: RequestContext, channel: string, args: unknown[]): void
}

export function createIpc(reportFailure: (message: string) => void): IpcSwitchboard {
  const handlers = new Map<string, Handler>()
  const listeners = new Map<string, Handler[]>()

  return {
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`A handler is already registered for '${channel}'`)
      handlers.set(channel, handler)
    },
    on(channel, listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    },
    async answer(asker, context, id, channel, args) {
      try {
        const handler = handlers.get(channel)
        if (!handler) throw new Error(`No handler registered for '${channel}'`)
        asker.tell(['answer', id, await handler(context, ...args)])
      } catch (error) {
        asker.tell(['failure', id, `Error invoking remote method '${channel}': ${error}`])
      }
    },
    hear(context, channel, args) {
      for (const listener of listeners.get(channel) ?? []) {
        const heard = async () => listener(context, ...args)
        heard().catch((error) => reportFailure(`Listener of '${channel}' failed: ${error}`))
      }
    },
  }
}
