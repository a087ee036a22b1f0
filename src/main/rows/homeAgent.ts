/** The channels of the Home Agent. A kind or an action that doesn't exist names no file and no address: its call rejects. */
import type { ChannelKind } from '../../common/types/homeAgent.ts'
import type { homeAgentRows } from '../../common/types/rows/homeAgent.ts'
import {
  isChannelKind,
  isSendAction,
  type HomeAgentChannels,
} from '../adapters/backends/homeAgent/homeAgentChannels.ts'
import { duringPage } from '../kernel/window/duringPage.ts'
import { demand } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

/**
 * Binds each row to one method of channels. Only channel:poll looks at the request's context,
 * because its work is tied to the page that sent it.
 */
export function buildHomeAgentRegistry(channels: HomeAgentChannels): InvokeHandlers<typeof homeAgentRows> {
  // Gives the kind back unchanged or throws. It stands in the argument list, so it runs before the
  // channel method is called, and an unknown kind never gets that far.
  const known = (kind: ChannelKind): ChannelKind => {
    // The declared type says nothing about what a window really sends, hence the check at run
    // time. The kind 'x' ends in 'unknown channel: x'.
    demand(isChannelKind(kind), `unknown channel: ${String(kind)}`)
    return kind
  }
  return {
    'homeAgent:localWeb:getUrls': (_context, port, allowLan) => channels.getLocalWebUrls(port, Boolean(allowLan)),
    'channel:saveConfig': (_context, kind, config) => channels.saveChannelConfig(known(kind), config),
    'channel:loadConfig': (_context, kind) => channels.loadChannelConfig(known(kind)),
    'channel:clearConfig': (_context, kind) => channels.clearChannelConfig(known(kind)),
    'channel:savePrefs': (_context, kind, prefs) => channels.saveChannelPrefs(known(kind), prefs),
    'channel:loadPrefs': (_context, kind) => channels.loadChannelPrefs(known(kind)),
    'channel:test': (_context, kind) => channels.channelTest(known(kind)),
    'channel:inject': (_context, kind, fields) => channels.channelSetConfig(known(kind), fields),
    'channel:detectIdentity': (_context, kind, fields) => channels.channelDetectIdentity(known(kind), fields),
    'channel:detectIdentityFromSaved': (_context, kind) => channels.channelDetectIdentityFromSaved(known(kind)),
    // A page that is gone must not take messages along.
    'channel:poll': ({ sender }, kind) =>
      duringPage(sender, async (signal) => channels.channelPoll(known(kind), signal)),
    'channel:flushPending': (_context, kind) => channels.channelFlushPending(known(kind)),
    'channel:send': (_context, kind, action, payload) => {
      // This runs before the kind is looked at, so a call with both wrong reports the action. The
      // payload is passed on as it came.
      demand(isSendAction(action), `unknown action: ${String(action)}`)
      return channels.channelSend(known(kind), action, payload)
    },
  }
}
