/** What the chat stores know about remote endpoints. The cloud mode store keeps the list and fetches what each can do. */

import { isPrivateHost } from '../../../common/lib/hosts.ts'

/** Offered for a provider that lists no models; many endpoints serve a single one and take any name. */
export const CLOUD_DEFAULT_MODEL = 'default'

export interface CloudModelCapabilities {
  supportsVision: boolean
  supportsToolCalling: boolean
  supportsReasoning: boolean
  /** The provider itself says so; only then is a model asked to reason. */
  reasoningAdvertised: boolean
  contextLength?: number
}

export interface CloudProvider {
  id: string
  name: string
  /** The address as the user typed it. */
  baseUrl: string
  /** In the provider's order. */
  models: string[]
  /** Answers whoever has chosen none. The provider may have taken it from its list since. */
  usualModel?: string
  authStyle?: 'bearer' | 'x-api-key' | 'api-key'
  modelCapabilities?: Record<string, CloudModelCapabilities>
}

/** For a model that nobody described: better offered and refused by its provider than hidden. */
export const ASSUME_ALL_CAPABILITIES: Readonly<CloudModelCapabilities> = {
  supportsVision: true,
  supportsToolCalling: true,
  supportsReasoning: true,
  reasoningAdvertised: false,
}

export function cloudModelCapabilities(provider: CloudProvider, model: string): CloudModelCapabilities {
  return provider.modelCapabilities?.[model] ?? ASSUME_ALL_CAPABILITIES
}

/** Each once, the usual one first. */
export function cloudModelNames({ models, usualModel }: CloudProvider): string[] {
  if (models.length === 0) return [CLOUD_DEFAULT_MODEL]
  return [...new Set([...models.filter((name) => name === usualModel), ...models])]
}

/** The address to which "/v1/…" is appended, however it was typed; absent when there is none. */
export function providerBaseUrl(provider: Pick<CloudProvider, 'baseUrl'> | undefined): string | undefined {
  const typed = provider?.baseUrl.trim().replace(/\/+$/, '').replace(/\/v1$/, '')
  return typed ? withScheme(typed) : undefined
}

/** Before there is an address, a key is for the one to come. */
export function isSameServer(one: Pick<CloudProvider, 'baseUrl'>, other: Pick<CloudProvider, 'baseUrl'>): boolean {
  const address = providerBaseUrl(one)
  const originOf = (base: string | undefined) => URL.parse(base ?? '')?.origin
  return address === undefined || originOf(address) === originOf(providerBaseUrl(other))
}

/** Servers in the home network speak plain HTTP, and their addresses are mostly typed without it. */
export function withScheme(address: string): string {
  const host = /^[a-z][a-z\d+.-]*:\/\//i.test(address) ? undefined : URL.parse(`http://${address}`)?.hostname
  return host && isPrivateHost(host) ? `http://${address}` : address
}
