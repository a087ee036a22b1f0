/** The screen's half of the channels, in the order in which they are offered. The rest stands in common/lib/channels/messengers.ts. */
import { defineAsyncComponent, type Component } from 'vue'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { MessageKey } from '../../lib/texts.ts'

/**
 * One channel as the setup screen offers it. Both labels are message keys, not finished text, so
 * whoever shows them has to translate them.
 */
export interface ChannelDescriptor {
  /**
   * Names the channel; here each kind appears once, so a lookup by kind finds one entry.
   */
  kind: ChannelKind
  /** Emits `verified`. */
  setupSteps: Component
  identityLabel: MessageKey
  identityHelp: MessageKey
}

/**
 * `defineAsyncComponent` runs its import when the steps are first rendered, so reading this list
 * loads none of the three views.
 */
export const CHANNELS: readonly ChannelDescriptor[] = [
  {
    kind: 'local-web',
    setupSteps: defineAsyncComponent(() => import('../../views/channels/LanSetupSteps.vue')),
    identityLabel: 'CHANNEL_LAN_IDENTITY',
    identityHelp: 'CHANNEL_LAN_IDENTITY_HELP',
  },
  {
    kind: 'telegram',
    setupSteps: defineAsyncComponent(() => import('../../views/channels/TelegramSetupSteps.vue')),
    identityLabel: 'CHANNEL_TELEGRAM_IDENTITY',
    identityHelp: 'CHANNEL_TELEGRAM_IDENTITY_HELP',
  },
  {
    kind: 'slack',
    setupSteps: defineAsyncComponent(() => import('../../views/channels/SlackSetupSteps.vue')),
    identityLabel: 'CHANNEL_SLACK_IDENTITY',
    identityHelp: 'CHANNEL_SLACK_IDENTITY_HELP',
  },
]
