/*
 * Pins down which chat turns `ChatTurnRequestSchema` accepts and which fields survive parsing.
 * Both tests start from one minimal valid request and lay changed fields over it, so a refusal can
 * be traced to the change. The spreads are shallow: an override replaces a whole top-level field,
 * which is why the nested fixtures are spread again where only one part should differ.
 */
import { expect, test } from 'vitest'
import { ChatTurnRequestSchema } from './chat.ts'

const rag = {
  query: 'q',
  documentHashes: ['h'],
  useGroupRetrieval: false,
  embeddingServiceName: 'llamacpp-backend',
  embeddingModel: 'e',
  maxResults: 8,
  perDocResults: 5,
}
/**
 * `selected` isn't named by the device schema; the last test relies on it to show that devices
 * keep such fields.
 */
const device = { id: '0', name: 'GPU', selected: true }
/**
 * `devices` leaves out `cloud`, which the schema allows there, while `llmModels` must have all
 * three lists.
 */
const homeAgentInference = {
  backend: 'llamaCPP',
  current: {
    model: null,
    embeddingModel: null,
    deviceId: null,
    temperature: 0.7,
    maxTokens: 1,
    contextSize: 1,
    systemPrompt: '',
    zmbxToolsEnabled: true,
    mcpToolsEnabled: false,
    metricsEnabled: false,
    ragDocumentCount: 0,
  },
  llmModels: { llamaCPP: [], karvex: [], cloud: [] },
  embeddingModels: [],
  devices: { llamaCPP: [device], karvex: [] },
}
/**
 * `systemPrompt` may be null but not absent, so it has to stand here even though it says nothing.
 */
const request = {
  conversationKey: '1',
  trigger: 'submit-message',
  messages: [],
  systemPrompt: null,
  model: { backend: 'llamaCPP', modelId: 'a---b' },
  tools: [],
}
/**
 * Merges into the base model, as a bare `{ model: { maxOutputTokens: 0 } }` would be refused for
 * its missing `backend` and prove nothing about the limit.
 */
const model = (fields: object) => ({ model: { ...request.model, ...fields } })

// An override of `undefined` replaces the base value and so stands for a missing field.
test.each([
  ['the least a turn needs', {}, true],
  ['no system prompt', { systemPrompt: undefined }, false],
  ['no tools', { tools: undefined }, false],
  ['an empty conversation key', { conversationKey: '' }, false],
  ['an unknown trigger', { trigger: 'resend' }, false],
  ['an unknown backend', model({ backend: 'remote' }), false],
  ['provider facts on a local turn', model({ cloud: { providerId: 'p', authStyle: 'bearer' } }), true],
  ['no room for an answer', model({ maxOutputTokens: 0 }), false],
  ['half a token', model({ maxOutputTokens: 1.5 }), false],
  ['retrieval', { rag }, true],
  ['retrieval without documents', { rag: { ...rag, documentHashes: [] } }, false],
  ['retrieval of a foreign service', { rag: { ...rag, embeddingServiceName: 'ai-backend' } }, false],
  ['a message without a role', { messages: [{ id: 'm' }] }, false],
  ['a settings picture without cloud devices', { homeAgentInference }, true],
  ['one without any models', { homeAgentInference: { ...homeAgentInference, llmModels: undefined } }, false],
])('a turn with %s', (_name, fields, valid) => {
  expect(ChatTurnRequestSchema.safeParse({ ...request, ...fields }).success).toBe(valid)
})

// `messageId` and the `extra` in `rag` and `model` must vanish, while those in the message and its
// part, `selected` and `any` must stay. `toEqual` fails on a surplus field as well as on a lost
// one.
test('only messages, devices and open records keep fields that no schema names', () => {
  const message = { id: 'm', role: 'user', parts: [{ type: 'text', text: 'hi', extra: 1 }], extra: { deep: true } }
  const known = { ...request, messages: [message], homeAgentInference, ...model({ chatTemplateKwargs: { any: [1] } }) }
  const sent = { ...known, messageId: 'x', rag: { ...rag, extra: 1 }, model: { ...known.model, extra: 1 } }
  expect(ChatTurnRequestSchema.parse(sent)).toEqual({ ...known, rag })
})
