/** Addresses and messengers of the Home Agent. */
import type {
  ChannelIdentity,
  ChannelKind,
  ChannelPrefsFlags,
  ChannelSendAction,
  ChannelStart,
  HomeAgentInboundMessage,
} from '../homeAgent.ts'
import { invoke, lockable, withOptions, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'

/**
 * Describes the calls through which the window sets up a messenger, tries it, and exchanges
 * messages over it. Each `channel:` row takes the `ChannelKind` first, so one set of rows serves
 * all kinds. Settings reach a call in two ways: `channel:inject` and `channel:detectIdentity`
 * receive the fields from the caller, while rows such as `channel:test` and
 * `channel:detectIdentityFromSaved` are given the kind alone.
 */
type ChannelFields = Record<string, string | undefined>

/**
 * Each row names its owner, and the `channel:` rows also spell out a dotted `member` path, so
 * renaming one takes a change to both the key and that path. The rows that change stored
 * configuration or preferences are wrapped in `lockable`; loading, polling and sending are not.
 * Preferences may be saved in part but load whole, or as null. All three identifiers in the answer
 * to `channel:send` are optional, so check the one you need before a later edit.
 */
export const homeAgentRows = {
  'homeAgent:localWeb:getUrls': withOptions(invoke<[port: number, allowLan: boolean], string[]>(), {
    owner: 'homeAgent',
  }),

  'channel:saveConfig': lockable(
    withOptions(invoke<[kind: ChannelKind, config: Record<string, string>], IpcMutationResult>(), {
      owner: 'homeAgent',
      member: 'homeAgent.channel.saveConfig',
    }),
  ),
  'channel:loadConfig': withOptions(invoke<[kind: ChannelKind], Record<string, string> | null>(), {
    owner: 'homeAgent',
    member: 'homeAgent.channel.loadConfig',
  }),
  'channel:clearConfig': lockable(
    withOptions(invoke<[kind: ChannelKind], void>(), {
      owner: 'homeAgent',
      member: 'homeAgent.channel.clearConfig',
    }),
  ),
  'channel:savePrefs': lockable(
    withOptions(invoke<[kind: ChannelKind, prefs: Partial<ChannelPrefsFlags>], IpcMutationResult>(), {
      owner: 'homeAgent',
      member: 'homeAgent.channel.savePrefs',
    }),
  ),
  'channel:loadPrefs': withOptions(invoke<[kind: ChannelKind], ChannelPrefsFlags | null>(), {
    owner: 'homeAgent',
    member: 'homeAgent.channel.loadPrefs',
  }),
  'channel:test': withOptions(invoke<[kind: ChannelKind], IpcMutationResult>(), {
    owner: 'homeAgent',
    member: 'homeAgent.channel.test',
  }),
  'channel:inject': withOptions(invoke<[kind: ChannelKind, config: ChannelFields], ChannelStart>(), {
    owner: 'homeAgent',
    member: 'homeAgent.channel.inject',
  }),
  'channel:detectIdentity': withOptions(invoke<[kind: ChannelKind, config: ChannelFields], ChannelIdentity>(), {
    owner: 'homeAgent',
    member: 'homeAgent.channel.detectIdentity',
  }),
  'channel:detectIdentityFromSaved': withOptions(invoke<[kind: ChannelKind], ChannelIdentity>(), {
    owner: 'homeAgent',
    member: 'homeAgent.channel.detectIdentityFromSaved',
  }),
  'channel:poll': withOptions(invoke<[kind: ChannelKind], HomeAgentInboundMessage[]>(), {
    owner: 'homeAgent',
    member: 'homeAgent.channel.poll',
  }),
  'channel:flushPending': withOptions(invoke<[kind: ChannelKind], void>(), {
    owner: 'homeAgent',
    member: 'homeAgent.channel.flushPending',
  }),
  /** Names the message it made, which is what a later edit of it needs. */
  'channel:send': withOptions(
    invoke<
      [kind: ChannelKind, action: ChannelSendAction, payload: Record<string, unknown>],
      IpcOkWith<{ ts?: string; channel?: string; messageId?: number }>
    >(),
    { owner: 'homeAgent', member: 'homeAgent.channel.send' },
  ),
} satisfies Record<string, IpcRow>
