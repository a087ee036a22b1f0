/**
 * The main process as a test wants it: a record of answers by channel. The real bridge object is built on top, so a
 * store under test calls the members that it calls in the application. A channel without an answer rejects with its name.
 */
import { buildHostApi } from '../../common/lib/hostApi.ts'
import type { KernelEvent, KernelEventPayload, KernelSnapshot, KernelSnapshotState } from '../../common/types/kernel.ts'
import {
  KERNEL_EVENT_CHANNEL,
  type ChannelArgs,
  type ChannelResult,
  type InvokeChannelName,
  type PushChannelName,
  type PushPayload,
  type SendChannelName,
} from '../../common/types/manifest.ts'

export type Answers = {
  [Name in InvokeChannelName]?: (...args: ChannelArgs<Name>) => ChannelResult<Name> | Promise<ChannelResult<Name>>
}

export interface FakeHostApi {
  /** What the window asked and told, in order: [channel, ...arguments]. */
  calls: unknown[][]
  /** Arguments of each call of one channel. */
  callsOf<Name extends InvokeChannelName | SendChannelName>(channel: Name): ChannelArgs<Name>[]
  /** Replaces or adds answers. */
  answer(answers: Answers): void
  push<Name extends PushChannelName>(channel: Name, payload: PushPayload<Name>): void
  /** An event of the kernel stream; its number follows the last one unless given. */
  emit(payload: KernelEventPayload, seq?: number): void
}

/** Installs itself as the global `hostApi`; each call starts afresh. */
export function fakeHostApi(answers: Answers = {}): FakeHostApi {
  const known: Record<string, ((...args: never[]) => unknown) | undefined> = { ...answers }
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const calls: unknown[][] = []
  let sequence = 0

  const tell = (channel: string, payload: unknown) => {
    listeners.get(channel)?.forEach((listener) => listener(payload))
  }

  globalThis.hostApi = buildHostApi({
    async invoke(channel, args) {
      calls.push([channel, ...args])
      const answer = known[channel]
      if (!answer) throw new Error(`This test has no answer for "${channel}"`)
      return answer(...(args as never[]))
    },
    send: (channel, args) => void calls.push([channel, ...args]),
    listen(channel, callback) {
      const group = listeners.get(channel) ?? new Set()
      listeners.set(channel, group.add(callback))
      return () => group.delete(callback)
    },
    getFilePath: async (file) => (file instanceof File ? `/home/user/${file.name}` : ''),
  })

  return {
    calls,
    callsOf: <Name extends InvokeChannelName | SendChannelName>(channel: Name) =>
      calls.filter(([name]) => name === channel).map(([, ...args]) => args as ChannelArgs<Name>),
    answer: (more) => void Object.assign(known, more),
    push: tell,
    emit(payload, seq = sequence + 1) {
      sequence = seq
      const event: KernelEvent = { ...payload, scope: { kind: 'global' }, seq }
      tell(KERNEL_EVENT_CHANNEL, event)
    },
  }
}

export function kernelSnapshot(state: Partial<KernelSnapshotState> = {}, sequence = 0): KernelSnapshot {
  return {
    scope: { kind: 'global' },
    sequence,
    state: {
      services: [],
      agentTurns: [],
      activeArtifactRun: null,
      chatTurns: [],
      activities: [],
      inferenceProfile: null,
      ...state,
    },
  }
}
