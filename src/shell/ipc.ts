/**
 * Matches what windows ask with who answers it. A failure reaches the page as text that names the channel, because the
 * window shows or strips exactly that text.
 */
import { codedTextOf } from '../common/lib/codedTexts.ts'
import type { ToPage } from './page/messages.ts'
import type { Ipc, RequestContext } from './types.ts'

type Handler = Parameters<Ipc['handle']>[1]

export interface IpcSwitchboard extends Ipc {
  /** What the page is told under the number of its question: the answer, or why there is none. */
  answer(context: RequestContext, id: number, channel: string, args: unknown[]): Promise<ToPage>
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
    async answer(context, id, channel, args) {
      try {
        const handler = handlers.get(channel)
        if (!handler) throw new Error(`No handler registered for '${channel}'`)
        return ['answer', id, await handler(context, ...args)]
      } catch (error) {
        return ['failure', id, `Error invoking remote method '${channel}': ${error}`, codedTextOf(error)]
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
