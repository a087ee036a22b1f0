/** Registers an answer for every channel, once, before the window's document loads. The types refuse a channel without one. */
import type { Ipc } from '../../../shell/types.ts'
import {
  registerInvokeHandlers,
  registerSendHandlers,
  type HomeAgentInvokeChannelName,
  type InvokeHandlerMap,
  type MainInvokeChannelName,
  type MainSendChannelName,
  type SendHandlerMap,
} from './ipc.ts'

export function registerAll(
  ipc: Ipc,
  registries: {
    invokes: InvokeHandlerMap<MainInvokeChannelName | HomeAgentInvokeChannelName>
    sends: SendHandlerMap<MainSendChannelName>
  },
): void {
  registerInvokeHandlers(ipc, registries.invokes)
  registerSendHandlers(ipc, registries.sends)
}
