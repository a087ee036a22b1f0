/**
 * The type of `hostApi`, the bridge object through which the window reaches the main process: one member for each row
 * of the manifest, at the place that the row's name and options give it. Nothing here is listed by hand but the two
 * members without a row. ../lib/hostApi.ts builds the object by the same rules.
 */
import type { KernelEvent } from './kernel.ts'
import type {
  ChannelArgs,
  ChannelManifest,
  ChannelName,
  ChannelResult,
  InvokeChannelName,
  PushChannelName,
  PushPayload,
  RawPushChannelName,
  SendChannelName,
} from './manifest.ts'

/** The members without a row. */
interface IpcExtraBridgeMembers {
  /** The path on disk of a file that the user dropped or picked; the browser tells it only after a moment. */
  getFilePath(file: object): Promise<string>
  /** Calls back with each event of the kernel event stream until the returned function is called. */
  onKernelEvent(callback: (event: KernelEvent) => void): () => void
}

type BridgeMemberFor<Name extends ChannelName> = Name extends InvokeChannelName
  ? (...args: ChannelArgs<Name>) => Promise<ChannelResult<Name>>
  : Name extends SendChannelName
    ? (...args: ChannelArgs<Name>) => void
    : Name extends RawPushChannelName
      ? (callback: (payload: PushPayload<Name>) => void) => void
      : Name extends PushChannelName
        ? (callback: (payload: PushPayload<Name>) => void) => () => void
        : never

/** A channel name split at its last ":"; the parent ends in "." and is empty for a flat name. */
type SplitName<Name extends string, Parent extends string = ''> = Name extends `${infer Head}:${infer Rest}`
  ? SplitName<Rest, `${Parent}${Head}.`>
  : { parent: Parent; leaf: Name }

type DerivedLeaf<Leaf extends string, Kind> = Kind extends 'push' ? `on${Capitalize<Leaf>}` : Leaf

/** Where a row's member stands, as the names that lead to it joined by ".". */
export type BridgePath<Name extends ChannelName, Row = ChannelManifest[Name]> = Row extends {
  member: `${infer Head}.${infer Rest}`
}
  ? `${Head}.${Rest}`
  : `${Row extends { flat: true } ? '' : SplitName<Name>['parent']}${Row extends { member: infer Member extends string }
      ? Member
      : DerivedLeaf<SplitName<Name>['leaf'], ChannelManifest[Name]['kind']>}`

type MembersByPath = { [Name in ChannelName as BridgePath<Name>]: BridgeMemberFor<Name> } & IpcExtraBridgeMembers

/** A tree from members keyed by path. */
type Nest<Members> = {
  [Path in keyof Members as HeadOf<Path>]: Path extends `${infer Head}.${string}`
    ? Nest<Below<Members, Head>>
    : Members[Path]
}
type HeadOf<Path> = Path extends `${infer Head}.${string}` ? Head : Path
type Below<Members, Head extends string> = {
  [Path in keyof Members as Path extends `${Head}.${infer Rest}` ? Rest : never]: Members[Path]
}

export type HostApi = Nest<MembersByPath>
