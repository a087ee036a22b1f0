/**
 * The main process's end of the wire: handlers and pushes, typed by the rows of the manifest. Nothing is checked at run
 * time; a handler that must trust an argument checks it itself. No other code registers a handler or pushes, but for
 * the kernel event stream.
 */
import { codedTextOf } from '../../../common/lib/codedTexts.ts'
import type {
  ChannelArgs,
  ChannelManifest,
  ChannelResult,
  InvokeChannelName,
  PushChannelName,
  PushPayload,
  SendChannelName,
} from '../../../common/types/manifest.ts'
import type { IpcFail } from '../../../common/types/rows.ts'
import type { Ipc, RequestContext, ShellWindow } from '../../../shell/types.ts'

type OwnedBy<Owner, Name extends InvokeChannelName | SendChannelName> = Name extends unknown
  ? ChannelManifest[Name]['owner'] extends Owner
    ? Name
    : never
  : never

export type MainInvokeChannelName = OwnedBy<'main', InvokeChannelName>
export type MainSendChannelName = OwnedBy<'main', SendChannelName>
export type HomeAgentInvokeChannelName = OwnedBy<'homeAgent', InvokeChannelName>

type InvokeHandler<Name extends InvokeChannelName> = (
  context: RequestContext,
  ...args: ChannelArgs<Name>
) => ChannelResult<Name> | Promise<ChannelResult<Name>>
type SendHandler<Name extends SendChannelName> = (context: RequestContext, ...args: ChannelArgs<Name>) => void

/** A registry: exactly one handler for each name, and none besides. */
export type InvokeHandlerMap<Names extends InvokeChannelName> = { [Name in Names]: InvokeHandler<Name> }
export type SendHandlerMap<Names extends SendChannelName> = { [Name in Names]: SendHandler<Name> }

/** What answers the rows of one file of the manifest: `InvokeHandlers<typeof gamesRows>`. */
export type InvokeHandlers<Rows> = InvokeHandlerMap<Extract<keyof Rows, InvokeChannelName>>
export type SendHandlers<Rows> = SendHandlerMap<Extract<keyof Rows, SendChannelName>>

type AnyHandler = (context: RequestContext, ...args: never) => unknown

/** The window builds its calls by the same rows, so the arguments are taken for what the row says. */
function trusting(handler: AnyHandler) {
  return handler as (context: RequestContext, ...args: unknown[]) => unknown
}

/** What escapes the handler rejects the window's call. */
function typedHandle<Name extends InvokeChannelName>(ipc: Ipc, channel: Name, handler: InvokeHandler<Name>): void {
  ipc.handle(channel, trusting(handler))
}

function typedOn<Name extends SendChannelName>(ipc: Ipc, channel: Name, listener: SendHandler<Name>): void {
  ipc.on(channel, trusting(listener))
}

/** Throws when the window is destroyed. */
export function typedSend<Name extends PushChannelName>(
  window: Pick<ShellWindow, 'push'>,
  channel: Name,
  payload: PushPayload<Name>,
): void {
  window.push(channel, payload)
}

export function registerInvokeHandlers<Names extends InvokeChannelName>(
  ipc: Ipc,
  registry: InvokeHandlerMap<Names>,
): void {
  for (const channel in registry) typedHandle(ipc, channel, registry[channel])
}

export function registerSendHandlers<Names extends SendChannelName>(ipc: Ipc, registry: SendHandlerMap<Names>): void {
  for (const channel in registry) typedOn(ipc, channel, registry[channel])
}

/** The text of whatever was thrown, as an answer carries it. */
export function ipcErrorText(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure)
}

export function ipcFail(failure: unknown): IpcFail {
  const coded = codedTextOf(failure)
  return { success: false, error: ipcErrorText(failure), ...(coded && { coded }) }
}
