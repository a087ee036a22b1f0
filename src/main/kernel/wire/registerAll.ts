/** Registers an answer for every channel, once, before the window's document loads. The types refuse a channel without one. */
import { failure } from '../../../common/lib/codedTexts.ts'
import { CHANNELS } from '../../../common/types/manifest.ts'
import type { IpcRow } from '../../../common/types/rows.ts'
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
  /** Whether Shared Use locks the settings; asked at each call. */
  isLocked: () => boolean,
  registries: {
    invokes: InvokeHandlerMap<MainInvokeChannelName | HomeAgentInvokeChannelName>
    sends: SendHandlerMap<MainSendChannelName>
  },
): void {
  const doors = withLock(ipc, isLocked)
  registerInvokeHandlers(doors, registries.invokes)
  registerSendHandlers(doors, registries.sends)
}

/** The window shows a visitor what is locked. Here it holds, also for the panel that has forgotten to. */
function withLock(ipc: Ipc, isLocked: () => boolean): Ipc {
  const rows: Record<string, IpcRow> = CHANNELS
  const guarded =
    <Args extends unknown[], Answer>(channel: string, handler: (...args: Args) => Answer) =>
    (...args: Args): Answer => {
      const row = rows[channel]
      if (row && 'lockable' in row && isLocked()) throw failure('station/no-way-out')
      return handler(...args)
    }
  return {
    handle: (channel, handler) => ipc.handle(channel, guarded(channel, handler)),
    on: (channel, listener) => ipc.on(channel, guarded(channel, listener)),
  }
}
