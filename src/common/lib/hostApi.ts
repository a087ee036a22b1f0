/**
 * Builds the bridge object of the window from the manifest, by the rules from which its type follows
 * (../types/hostApi.ts). It keeps no state, checks no arguments and translates no errors: each member hands its
 * arguments to the port.
 */
import type { BridgePort } from '../types/bridge.ts'
import type { HostApi } from '../types/hostApi.ts'
import { CHANNELS, KERNEL_EVENT_CHANNEL, type InvokeChannelName } from '../types/manifest.ts'
import type { IpcRow } from '../types/rows.ts'
import { cloneForIpc } from './cloneForIpc.ts'

/** The arguments that may hold live reactive objects of the window, by position; they cross as plain JSON data. */
const COPIED_ARGUMENT: Record<string, number | undefined> = {
  'conversations:migrate': 0,
  'conversations:save': 0,
  'mediaItems:migrate': 0,
  'mediaItems:save': 0,
  'preferences:migrate': 1,
  'preferences:write': 1,
  'ragDocuments:migrate': 0,
  'ragDocuments:write': 0,
  'agentMode:startTurn': 2,
  'agentMode:migrateSessions': 0,
  'agentMode:saveSession': 0,
  'agentMode:migrateWorkspaceState': 0,
  'agentMode:writeWorkspaceState': 0,
  'agentMode:saveTask': 0,
  'agentMode:mediaFileAction': 0,
  'chat:submitTurn': 0,
  'chat:answer': 0,
  'artifact:run': 0,
  'permissions:requestDownload': 0,
  'permissions:restore': 0,
  'permissions:migrate': 0,
  migrateBackendLaunchSettings: 0,
} satisfies { [Name in InvokeChannelName]?: number }

const EXTRA_MEMBERS = ['getFilePath', 'onKernelEvent']

type Member = (...args: never[]) => unknown
interface Group {
  [name: string]: Member | Group
}

export function buildHostApi(port: BridgePort): HostApi {
  const root: Group = {
    getFilePath: (file: object) => port.getFilePath(file),
    onKernelEvent: (callback: (payload: unknown) => void) => port.listen(KERNEL_EVENT_CHANNEL, callback),
  }
  const rows: Record<string, IpcRow> = CHANNELS
  for (const [channel, path] of bridgePaths(rows)) place(root, path, memberFor(port, channel, rows[channel]))
  // A tree made at run time has no type of its own; the tests compare it with the paths that HostApi is derived from.
  return root as unknown as HostApi
}

/**
 * Where each row's member stands. Throws, naming both, when two would share a place or one would stand where a group
 * is needed.
 */
export function bridgePaths(rows: Record<string, IpcRow>): Map<string, string[]> {
  const paths = new Map(Object.entries(rows).map(([channel, row]) => [channel, bridgePath(channel, row)]))
  const taken = new Map(EXTRA_MEMBERS.map((member) => [member, member]))
  for (const [channel, path] of paths) {
    const place = path.join('.')
    refuseClash(channel, taken.get(place))
    taken.set(place, channel)
  }
  for (const [channel, path] of paths) {
    for (let length = 1; length < path.length; length++) {
      refuseClash(channel, taken.get(path.slice(0, length).join('.')))
    }
  }
  return paths
}

function refuseClash(channel: string, other: string | undefined): void {
  if (other !== undefined) throw new Error(`${channel} and ${other} claim the same member of hostApi`)
}

function bridgePath(channel: string, row: IpcRow): string[] {
  if (row.member?.includes('.')) return row.member.split('.')
  const parents = channel.split(':')
  const name = parents.pop() ?? ''
  const leaf = row.member ?? (row.kind === 'push' ? `on${name.charAt(0).toUpperCase()}${name.slice(1)}` : name)
  return row.kind !== 'push' && row.flat ? [leaf] : [...parents, leaf]
}

function memberFor(port: BridgePort, channel: string, row: IpcRow): Member {
  switch (row.kind) {
    case 'invoke': {
      const copied = COPIED_ARGUMENT[channel]
      if (copied === undefined) return (...args: unknown[]) => port.invoke(channel, args)
      return (...args: unknown[]) =>
        port.invoke(
          channel,
          args.map((value, position) => (position === copied ? cloneForIpc(value) : value)),
        )
    }
    case 'send':
      return (...args: unknown[]) => port.send(channel, args)
    case 'push':
      if (!row.raw) return (callback: (payload: unknown) => void) => port.listen(channel, callback)
      return (callback: (payload: unknown) => void) => {
        port.listen(channel, callback)
      }
  }
}

function place(root: Group, path: string[], member: Member): void {
  let group = root
  for (const name of path.slice(0, -1)) {
    const next = group[name]
    group = typeof next === 'object' ? next : (group[name] = {})
  }
  group[path[path.length - 1]] = member
}
