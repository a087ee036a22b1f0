/**
 * Answers for the channels whose subsystem isn't there yet, so that the window starts and works with the rest. Each row
 * answers what it would before its service exists, or an empty value; a row without any such answer rejects.
 *
 * A channel stands either here or in a registry, never in both: registerAll demands a handler for every channel that is
 * missing here. So building a domain means writing its rows, removing its lines here and adding the rows in
 * subsystems.ts. This table only shrinks.
 */
import type { InvokeChannelName } from '../../../common/types/channels.ts'
import type { IpcFail } from '../../../common/types/rows.ts'
import type { InvokeHandlerMap, MainSendChannelName, SendHandlerMap } from './ipc.ts'

const notYet: IpcFail = { success: false, error: "This isn't available yet." }

/** Handlers that reject the window's call. */
function unavailable<Name extends InvokeChannelName>(...channels: Name[]): Record<Name, () => never> {
  const reject = (channel: Name) => (): never => {
    throw new Error(`${channel} isn't available yet`)
  }
  return Object.fromEntries(channels.map((channel) => [channel, reject(channel)])) as Record<Name, () => never>
}

function nothing(): void {}

export const pendingInvokes = {
  /* agents, tools and games */
  'games:list': () => [],
  'games:read': () => null,
  ...unavailable('games:create'),
  'games:publish': () => notYet,
  'games:openFolder': nothing,
  'games:play': () => notYet,
  'games:openArcade': () => notYet,
  'games:arcadeCatalog': () => [],
  'games:setArcadeShown': () => notYet,
} satisfies Partial<InvokeHandlerMap<InvokeChannelName>>

export const pendingSends = {} satisfies Partial<SendHandlerMap<MainSendChannelName>>

/** Counted by the lint step: the number may only fall. */
export const pendingChannels: string[] = [...Object.keys(pendingInvokes), ...Object.keys(pendingSends)]
