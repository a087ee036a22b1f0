/** Messages that agents send to the user's phone, and the answers to them. */
import type { ChannelKind, ChannelMessageOwner, NotificationConfig } from '../homeAgent.ts'
import { invoke, lockable, send, type IpcRow } from '../rows.ts'

export const notificationsRows = {
  /** null: no agent session sent that message. */
  'notifications:lookupMessage': invoke<[kind: ChannelKind, ref: string], ChannelMessageOwner | null>(),
  /** Replaces the notifier's whole configuration. */
  'notifications:setConfig': send<[config: NotificationConfig]>(),
  /** For what has no session that could tell it. */
  'notifications:tellUser': lockable(send<[text: string]>()),
} satisfies Record<string, IpcRow>
