/*
 * These tests hold the bridge object to the manifest: where each channel's member stands, that it
 * reaches its channel, which arguments are copied on the way, how subscriptions end and which rows
 * clash. They run against a port that only records, so no window or main process is needed.
 */
import { expect, test } from 'vitest'
import type { ChatTurnRequest } from '../types/chat.ts'
import type { BridgePath } from '../types/hostApi.ts'
import { CHANNELS, type ChannelName } from '../types/manifest.ts'
import { invoke, push, send, withOptions } from '../types/rows.ts'
import { bridgePaths, buildHostApi } from './hostApi.ts'

/** A port that notes what reaches it. */
function recordingPort() {
  // One entry for each call: the channel, then its arguments. A subscription leaves just its
  // channel.
  const calls: unknown[][] = []
  // All channels share this set, so `tell` reaches every listener, whatever it subscribed to.
  const listeners = new Set<(payload: unknown) => void>()
  const api = buildHostApi({
    invoke: async (channel, args) => void calls.push([channel, ...args]),
    send: (channel, args) => void calls.push([channel, ...args]),
    listen(channel, callback) {
      calls.push([channel])
      listeners.add(callback)
      return () => void listeners.delete(callback)
    },
    getFilePath: async () => '/home/me/a.png',
  })
  return { api, calls, tell: (payload: unknown) => listeners.forEach((listener) => listener(payload)) }
}

/** The compiler checks each place against the one that the type of `hostApi` derives. */
const PLACES = {
  'conversations:bootstrap': 'conversations.bootstrap',
  getServices: 'getServices',
  'homeAgent:localWeb:getUrls': 'homeAgent.localWeb.getUrls',
  'chat:ask': 'chat.onAsk',
  debugLog: 'onDebugLog',
  serviceSetUpProgress: 'onServiceSetUpProgress',
  'webBrowser:stateChanged': 'webBrowser.onStateChanged',
  'agentMode:toolResult': 'agentMode.submitToolResult',
  ondragstart: 'startDrag',
  'lifecycle:reportWork': 'reportInFlightWork',
  'lifecycle:requestClose': 'requestAppClose',
  'display-metrics-changed': 'screenChange',
  computeMetricsUpdate: 'onComputeMetricsUpdate',
  'show-toast': 'onShowToast',
  saveHomeAgentDocument: 'homeAgent.saveDocument',
  'channel:saveConfig': 'homeAgent.channel.saveConfig',
  'kernel:getSnapshot': 'getKernelSnapshot',
} satisfies { [Name in ChannelName]?: BridgePath<Name> }

test('each channel has its member where its row puts it', () => {
  const paths = bridgePaths(CHANNELS)
  // A channel without a path gives undefined here, which fails the comparison and shows its name.
  const found = Object.keys(PLACES).map((channel) => [channel, paths.get(channel)?.join('.')])
  expect(Object.fromEntries(found)).toEqual(PLACES)
})

test('hostApi reaches every channel once, and the kernel events', () => {
  const { api, calls } = recordingPort()
  // Walks the nested groups and calls each member without arguments. `getFilePath` is called too
  // but records nothing, so it doesn't appear in the expected list.
  const callAll = (group: object): void => {
    for (const member of Object.values(group)) {
      if (typeof member === 'function') member()
      else callAll(member)
    }
  }
  callAll(api)
  // Sorted lists with duplicates kept: a channel reached twice fails as surely as one never
  // reached.
  expect(calls.map(([channel]) => channel).sort()).toEqual([...Object.keys(CHANNELS), 'kernel:event'].sort())
})

test('arguments that may be reactive cross as plain data, all others as they are given', async () => {
  const { api, calls } = recordingPort()
  const request = { conversationKey: 'k', systemPrompt: null, rag: undefined } as ChatTurnRequest
  const bytes = new Uint8Array([1, 2])
  const options = { conversationKey: undefined }
  await api.chat.submitTurn(request)
  await api.agentMode.importAttachment('/w', 'a.png', bytes)
  await api.permissions.requestDownload([{ repo_id: 'a/b', size: undefined }], options)
  // Only a strict comparison tells a missing key from one that is undefined. `rag` and `size` are
  // gone because their arguments are copied as JSON; `options` stands at position 1, which isn't
  // the copied one, and keeps its undefined key.
  expect(calls).toStrictEqual([
    ['chat:submitTurn', { conversationKey: 'k', systemPrompt: null }],
    ['agentMode:importAttachment', '/w', 'a.png', bytes],
    ['permissions:requestDownload', [{ repo_id: 'a/b' }], { conversationKey: undefined }],
  ])

  const circular: Record<string, unknown> = {}
  circular.itself = circular
  // The copy is made before the port is called, so the error is thrown at once rather than as a
  // rejected promise, and nothing is recorded.
  expect(() => api.ragDocuments.write(circular)).toThrow(TypeError)
  expect(calls).toHaveLength(3)
})

test('an unsubscribe ends its own listener only; a raw subscription has none', () => {
  const { api, tell } = recordingPort()
  const heard: string[] = []
  const stop = api.lifecycle.onHoldSchedules(() => heard.push('first'))
  api.lifecycle.onHoldSchedules((held) => heard.push(`second ${held}`))
  // The port does return an unsubscribe function, but a raw row drops it. This listener therefore
  // hears both calls of `tell`.
  expect(api.onShowToast(() => heard.push('toast'))).toBeUndefined()
  tell(true)
  stop()
  tell(false)
  expect(heard).toEqual(['first', 'second true', 'toast', 'second false', 'toast'])
})

/**
 * A member with dots is the whole path, so this row lands on `x.y`, the same place as the channel
 * `x:y`.
 */
const dotted = withOptions(invoke<[], void>(), { member: 'x.y' })

test.each([
  ['two rows with one place', { a: dotted, 'x:y': send<[]>() }, ['a', 'x:y']],
  ['a member where a group is needed', { 'a:b': invoke<[], void>(), a: invoke<[], void>() }, ['a', 'a:b']],
  ['a row in the place of a member without one', { kernelEvent: push<string>() }, ['kernelEvent', 'onKernelEvent']],
])('%s are refused by name', (_name, rows, names) => {
  // Given a string, `toThrow` looks for it within the message, so each name is checked on its own.
  for (const name of names) expect(() => bridgePaths(rows)).toThrow(name)
})
