/** The channels as people see them, in the order in which they are offered. A new one is a line here, with its steps. */
import { defineAsyncComponent, type Component } from 'vue'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { MessageKey } from '../../lib/texts.ts'

export interface ChannelDescriptor {
  kind: ChannelKind
  /** Only the LAN chat's is translated. */
  name: MessageKey | 'Telegram' | 'Slack'
  /** Emits `verified`. */
  setupSteps: Component
  identityLabel: MessageKey
  identityHelp: MessageKey
}

export const CHANNELS: readonly ChannelDescriptor[] = [
  {
    kind: 'local-web',
    name: 'CHANNEL_LAN_NAME',
    setupSteps: defineAsyncComponent(() => import('../../views/channels/LanSetupSteps.vue')),
    identityLabel: 'CHANNEL_LAN_IDENTITY',
    identityHelp: 'CHANNEL_LAN_IDENTITY_HELP',
  },
  {
    kind: 'telegram',
    name: 'Telegram',
    setupSteps: defineAsyncComponent(() => import('../../views/channels/TelegramSetupSteps.vue')),
    identityLabel: 'CHANNEL_TELEGRAM_IDENTITY',
    identityHelp: 'CHANNEL_TELEGRAM_IDENTITY_HELP',
  },
  {
    kind: 'slack',
    name: 'Slack',
    setupSteps: defineAsyncComponent(() => import('../../views/channels/SlackSetupSteps.vue')),
    identityLabel: 'CHANNEL_SLACK_IDENTITY',
    identityHelp: 'CHANNEL_SLACK_IDENTITY_HELP',
  },
]
