/**
 * Registers an answer for every channel, once, before the window's document loads: those of the
 * subsystems, and the pending answers for the rest. The types refuse a channel without a handler and one with two.
 */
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
import { pendingInvokes, pendingSends } from './pending.ts'

type BuiltInvokes = InvokeHandlerMap<
  Exclude<MainInvokeChannelName | HomeAgentInvokeChannelName, keyof typeof pendingInvokes>
>
type BuiltSends = SendHandlerMap<Exclude<MainSendChannelName, keyof typeof pendingSends>>

/** Fits no registry that holds a channel which still stands in the pending table. */
type NotPending<Registry, Pending> = { [Name in keyof Registry & keyof Pending]: never }

export function registerAll<Invokes extends BuiltInvokes, Sends extends BuiltSends>(
  ipc: Ipc,
  registries: {
    invokes: Invokes & NotPending<Invokes, typeof pendingInvokes>
    sends: Sends & NotPending<Sends, typeof pendingSends>
  },
): void {
  registerInvokeHandlers(ipc, registries.invokes)
  registerInvokeHandlers(ipc, pendingInvokes)
  registerSendHandlers(ipc, registries.sends)
  registerSendHandlers(ipc, pendingSends)
}
