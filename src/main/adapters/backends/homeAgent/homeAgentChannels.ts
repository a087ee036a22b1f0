/** All that the window and the notifier ask of the Home Agent's channels. */
import {
  channelKinds,
  channelSendActions,
  type ChannelKind,
  type ChannelSendAction,
} from '../../../../common/types/homeAgent.ts'
import type { Secrets } from '../../../../shell/system/secrets.ts'
import type { Log } from '../../../observability/log.ts'
import type { ApiService } from '../apiService.ts'
import { createChannelFiles } from './channelFiles.ts'
import { createChannelService } from './channelService.ts'
import { createCredentialTests } from './credentialTests.ts'

interface HomeAgentChannelsDeps {
  /** Where the application keeps its own data. */
  folder: string
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>
  service(): ApiService | undefined
  log: Pick<Log, 'info' | 'warn'>
  /** The messengers' own addresses, unless a test hands in others. */
  telegramApi?: string
  slackApi?: string
}

export type HomeAgentChannels = ReturnType<typeof createHomeAgentChannels>

export function createHomeAgentChannels(deps: HomeAgentChannelsDeps) {
  const { folder, secrets, log, telegramApi = 'https://api.telegram.org', slackApi = 'https://slack.com/api' } = deps
  const files = createChannelFiles(folder, secrets, log)
  const service = createChannelService(deps.service)
  return {
    ...files,
    ...service,
    ...createCredentialTests({ files, service, telegramApi, slackApi }),

    /** A bot whose credentials are gone must not go on listening. */
    async clearChannelConfig(kind: ChannelKind): Promise<void> {
      await files.clearChannelConfig(kind)
      await service.channelSetConfig(kind, {})
    },
  }
}

/** They name files and addresses. */
export function isChannelKind(kind: unknown): kind is ChannelKind {
  return channelKinds.some((known) => known === kind)
}

export function isSendAction(action: unknown): action is ChannelSendAction {
  return channelSendActions.some((known) => known === action)
}
