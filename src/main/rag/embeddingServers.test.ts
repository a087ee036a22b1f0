/*
 * Puts fake services behind `createEmbeddingServers` and compares its two lookups: a chat turn
 * falls back to a service's `baseUrl`, while an agent gets an embedding address or an error.
 */
import { expect, test } from 'vitest'
import { createEmbeddingServers, type EmbeddingHost } from './embeddingServers.ts'

const ensureEmbeddingServerReady = async () => {}
const hosts: Record<string, EmbeddingHost> = {
  'llamacpp-backend': { baseUrl: 'chat', ensureEmbeddingServerReady, getEmbeddingServerUrl: () => 'embeddings' },
  down: { baseUrl: 'chat', ensureEmbeddingServerReady, getEmbeddingServerUrl: () => null },
  'karvex-backend': { baseUrl: 'chat', ensureEmbeddingServerReady },
}
const servers = createEmbeddingServers((id) => hosts[id])

test('a chat turn may use the only server that a service has', () => {
  expect(
    ['llamacpp-backend', 'down', 'karvex-backend', 'missing'].map((id) => servers.getEmbeddingServerUrl(id)),
  ).toEqual(['embeddings', null, 'chat', undefined])
})

test('an agent only ever gets a server that makes embeddings', async () => {
  expect(await servers.ensureEmbeddingServer('llamaCPP', 'm')).toBe('embeddings')
  // This host gets ready without complaint but has no `getEmbeddingServerUrl`, so the address is
  // undefined and the agent's call throws, where the chat lookup above answers 'chat'.
  await expect(servers.ensureEmbeddingServer('karvex', 'm')).rejects.toThrow('The embedding server did not come up.')
  await expect(createEmbeddingServers(() => undefined).ensureEmbeddingServer('karvex', 'm')).rejects.toThrow(
    "The embedding backend for 'karvex' is not installed.",
  )
})
