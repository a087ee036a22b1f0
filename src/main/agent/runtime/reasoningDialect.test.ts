/*
 * Runs one whole agent turn per provider against a local model endpoint and reads the request body
 * that arrived there. The dialect follows from the model's name, its upstream address and whether
 * reasoning is advertised, while the request itself lands on the local server.
 */
import { expect, test } from 'vitest'
import { chunk, startModelEndpoint } from '../../../../tests/fakes/modelEndpoint.ts'
import type { AgentModeModelConfig } from '../../../common/types/agent.ts'
import { createAgentWorld } from '../testing/agentWorld.ts'

const cloud = (model: string, upstreamBaseUrl: string, reasoningAdvertised = true): AgentModeModelConfig => ({
  source: 'cloud',
  providerId: 'p',
  authStyle: 'bearer',
  model,
  upstreamBaseUrl,
  reasoningAdvertised,
})
const GLM = { thinking: { type: 'enabled', clear_thinking: false } }

// The two GLM rows advertise nothing and are asked by name alone. The host api.z.ai brings its
// companions, hence max_tokens; gateway.test is no known host, so the fallback leaves store in the
// body.
test.each<[what: string, model: AgentModeModelConfig, body: Record<string, unknown>]>([
  ['Zhipu', cloud('glm-5.2', 'https://api.z.ai/api/paas/v4', false), { ...GLM, max_tokens: 16_384 }],
  ['a gateway with GLM', cloud('zai-org/GLM-5.3-Flash', 'https://gateway.test', false), { ...GLM, store: false }],
  ['OpenRouter', cloud('anthropic/claude-opus-4-5', 'https://openrouter.ai/api'), { reasoning: { effort: 'medium' } }],
  ['DeepSeek', cloud('deepseek-reasoner', 'https://api.deepseek.com'), { thinking: { type: 'enabled' } }],
  [
    'Together AI',
    cloud('Qwen/Qwen3-235B', 'https://api.together.xyz'),
    { reasoning: { enabled: true }, max_tokens: 16_384 },
  ],
  ['OpenAI', cloud('o4-mini', 'https://api.openai.com'), { reasoning_effort: 'medium' }],
  ['a model that declares nothing', cloud('algminer-7b', 'https://gateway.test', false), {}],
])('%s is asked for its reasoning in its own words', async (_what, modelConfig, expected) => {
  const server = await startModelEndpoint((response) =>
    response.end(
      `${chunk({ reasoning_content: 'Hm.' })}${chunk({ content: 'ok' })}${chunk({}, 'stop')}data: [DONE]\n\n`,
    ),
  )
  const world = createAgentWorld({ server: () => server.url })
  const { chunks, text } = await world.run('Hello', { modelConfig })
  expect([text, chunks.filter(({ type }) => type === 'reasoning-delta')]).toEqual(['ok', [expect.anything()]])
  const body = JSON.parse(server.requests[0].body)
  expect(body).toMatchObject(expected)
  // toMatchObject lets extra fields pass, so this catches words of another dialect. With {}
  // expected, as in the last row, it is the real check. reasoning_effort is exempt, since it may
  // stand beside a dialect's own field.
  const own = ['thinking', 'enable_thinking', 'reasoning', 'reasoning_effort']
  expect(own.filter((name) => name in body && name !== 'reasoning_effort')).toEqual(
    own.filter((name) => name in expected && name !== 'reasoning_effort'),
  )
  // No dialect, nor its absence, allows the developer role.
  expect(body.messages[0].role).toBe('system')
  await world.shutdownAgentMode()
  await server.stop()
})
