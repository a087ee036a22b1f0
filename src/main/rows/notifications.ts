/** What the notifier needs from the window, and who sent a message that the user replied to on a channel. */
import type { ChannelKind, ChannelMessageOwner, NotificationConfig } from '../../common/types/homeAgent.ts'
import {
  ipcErrorText,
  type DomainInvokeName,
  type DomainSendName,
  type InvokeHandlerMap,
  type SendHandlerMap,
} from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'

export interface NotificationsDeps {
  channelMessageOwner(kind: ChannelKind, ref: string): Promise<ChannelMessageOwner | null>
  warn: Log['warn']
}

export function buildNotificationsRegistry(
  deps: NotificationsDeps,
): InvokeHandlerMap<DomainInvokeName<'notifications'>> {
  return {
    'notifications:lookupMessage': async (_context, kind, ref) => {
      if (typeof ref !== 'string' || ref === '') return null
      try {
        return await deps.channelMessageOwner(kind, ref)
      } catch (error) {
        deps.warn(`channel message lookup failed: ${ipcErrorText(error)}`, 'notifications')
        return null
      }
    },
  }
}

export function buildNotificationsSendRegistry(deps: {
  setNotificationConfig(config: NotificationConfig): void
}): SendHandlerMap<DomainSendName<'notifications'>> {
  return { 'notifications:setConfig': (_context, config) => deps.setNotificationConfig(config) }
}
