/** What the notifier needs from the window, and who sent a message that the user replied to on a channel. */
import type { NotificationConfig } from '../../common/types/homeAgent.ts'
import type { notificationsRows } from '../../common/types/rows/notifications.ts'
import { ipcErrorText, type InvokeHandlers, type SendHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'
import type { UserData } from '../persist/userData.ts'

interface NotificationsDeps extends Pick<UserData['channelMessages'], 'channelMessageOwner'> {
  warn: Log['warn']
}

export function buildNotificationsRegistry(deps: NotificationsDeps): InvokeHandlers<typeof notificationsRows> {
  return {
    'notifications:lookupMessage': async (_context, kind, ref) => {
      // A reference that is not a text, or an empty one, is answered with null before the store is
      // asked. The window gets the same null when the lookup fails, so it can't tell the two
      // apart.
      if (typeof ref !== 'string' || ref === '') return null
      try {
        // The await keeps a rejected lookup inside this try. With a bare return the rejection
        // would pass by the catch and go on to the caller.
        return await deps.channelMessageOwner(kind, ref)
      } catch (error) {
        deps.warn(`channel message lookup failed: ${ipcErrorText(error)}`, 'notifications')
        return null
      }
    },
  }
}

/**
 * Both rows are sends, so the window gets no answer. A text is put through String first: the
 * number 7 is told as "7".
 */
export function buildNotificationsSendRegistry(deps: {
  setNotificationConfig(config: NotificationConfig): void
  tellAwayUser(text: string): void
}): SendHandlers<typeof notificationsRows> {
  return {
    'notifications:setConfig': (_context, config) => deps.setNotificationConfig(config),
    'notifications:tellUser': (_context, text) => deps.tellAwayUser(String(text)),
  }
}
