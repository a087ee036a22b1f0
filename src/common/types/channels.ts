/**
 * The manifest: every channel between the window and the main process, in one table that both build against. The main
 * process registers one handler for each row, the window reaches each through one member of `hostApi`; both follow
 * from the row alone. Only the kernel event stream stands outside it.
 */
import { agentChannels } from './channels/agent.ts'
import { chatChannels } from './channels/chat.ts'
import { comfyuiChannels } from './channels/comfyui.ts'
import { homeAgentChannels } from './channels/homeAgent.ts'
import { mcpChannels } from './channels/mcp.ts'
import { mediaChannels } from './channels/media.ts'
import { presetsChannels } from './channels/presets.ts'
import { servicesChannels } from './channels/services.ts'
import { storesChannels } from './channels/stores.ts'
import type { InvokeRow, IpcKind, IpcRow, PushRow, SendRow } from './rows.ts'

export const CHANNELS = {
  ...storesChannels,
  ...agentChannels,
  ...chatChannels,
  ...servicesChannels,
  ...presetsChannels,
  ...mediaChannels,
  ...comfyuiChannels,
  ...mcpChannels,
  ...homeAgentChannels,
} satisfies Record<string, IpcRow>

/** Carries every `KernelEvent`; the kernel bus sends on it directly, and `hostApi.onKernelEvent` listens to it. */
export const KERNEL_EVENT_CHANNEL = 'kernel:event'

export type ChannelManifest = typeof CHANNELS
export type ChannelName = keyof ChannelManifest

type NamesOfKind<Kind extends IpcKind> = {
  [Name in ChannelName]: ChannelManifest[Name]['kind'] extends Kind ? Name : never
}[ChannelName]

export type InvokeChannelName = NamesOfKind<'invoke'>
export type SendChannelName = NamesOfKind<'send'>
export type PushChannelName = NamesOfKind<'push'>
export type RawPushChannelName = {
  [Name in PushChannelName]: ChannelManifest[Name] extends { raw: true } ? Name : never
}[PushChannelName]

/** The arguments of an invoke or a send, in order. */
export type ChannelArgs<Name extends InvokeChannelName | SendChannelName> = ChannelManifest[Name] extends
  | InvokeRow<infer Args, unknown>
  | SendRow<infer Args>
  ? Args
  : never

/** What an invoke answers. */
export type ChannelResult<Name extends InvokeChannelName> =
  ChannelManifest[Name] extends InvokeRow<unknown[], infer Result> ? Result : never

export type PushPayload<Name extends PushChannelName> =
  ChannelManifest[Name] extends PushRow<infer Payload> ? Payload : never
