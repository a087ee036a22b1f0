/** What the chat stores know about remote endpoints. The cloud mode store keeps the list and fetches what each can do. */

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
  models: string[]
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

export function cloudModelNames(provider: CloudProvider): string[] {
  return provider.models.length > 0 ? provider.models : [CLOUD_DEFAULT_MODEL]
}

/** The address to which "/v1/…" is appended, however it was typed; absent when there is none. */
export function providerBaseUrl(provider: CloudProvider | undefined): string | undefined {
  return provider?.baseUrl.trim().replace(/\/+$/, '').replace(/\/v1$/, '') || undefined
}
