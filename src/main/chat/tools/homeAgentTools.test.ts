/*
 * Calls the three tools with a made-up picture of the settings and a fake window that records each
 * question and answers it at once. The tests check both what the tool returns and what the window
 * was asked, because a refused or needless change must not reach the user at all. The recorded
 * questions and the user's answer are shared variables, set afresh before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import type { ChatAskBody } from '../../../common/types/asks.ts'
import type { HomeAgentInferenceSnapshot } from '../../../common/types/chat.ts'
import { createHomeAgentTools } from './homeAgentTools.ts'

const model = (name: string, maxContextSize = 8192) => ({
  name,
  downloaded: true,
  maxContextSize,
  supportsToolCalling: true,
  supportsVision: false,
})
/**
 * The model "small" and the device "0" exist under both local backends, so a change of backend can
 * be told apart from a change of name.
 */
const picture: HomeAgentInferenceSnapshot = {
  backend: 'llamaCPP',
  current: {
    model: 'small',
    embeddingModel: 'words',
    deviceId: '0',
    temperature: 0.7,
    maxTokens: 1024,
    contextSize: 4096,
    systemPrompt: 'Be kind.',
    zmbxToolsEnabled: true,
    mcpToolsEnabled: false,
    metricsEnabled: false,
    ragDocumentCount: 2,
  },
  currentDeviceName: 'GPU',
  modelMaxContextSize: 8192,
  llmModels: { llamaCPP: [model('small'), model('large')], karvex: [model('small')], cloud: [] },
  embeddingModels: [{ name: 'words', downloaded: true }],
  devices: { llamaCPP: [{ id: '0', name: 'GPU', selected: true }], karvex: [{ id: '0', name: 'NPU', selected: true }] },
}

let asked: ChatAskBody[]
let answer: boolean
const tools = createHomeAgentTools({
  askRenderer: async (body) => {
    asked.push(body)
    // The confirmation gets the answer set by the test; the other kind, apply, is told that the
    // backend changed. The cast stands in for a result type that depends on the kind.
    return (body.kind === 'home-agent-confirm' ? answer : { backendChanged: true }) as never
  },
})
beforeEach(() => {
  asked = []
  answer = true
})

/**
 * No picture is passed as null, since undefined would bring the default back.
 */
async function call(name: keyof typeof tools, input: object, homeAgentInference: typeof picture | null = picture) {
  const turn = { toolCallId: 'call', abortSignal: new AbortController().signal } as never
  const request = { conversationKey: 'c', ...(homeAgentInference && { homeAgentInference }) }
  return tools[name](input, turn, { request } as never)
}

test('a change is asked about in words, then applied in an order that works', async () => {
  // The temperature is already 0.7 and drops out. The model "small" stays, because it now means
  // the one under karvex. The wish names the model first, yet the backend must lead the list.
  expect(await call('configureHomeAgent', { temperature: 0.7, model: 'small', backend: 'karvex' })).toMatchObject({
    status: 'applied',
    note: 'These changes take effect on the next message.',
  })
  expect(asked).toMatchObject([
    {
      kind: 'home-agent-confirm',
      toolCallId: 'call',
      summaryMarkdown: '- Backend: llamaCPP → karvex\n- Model: small → small',
    },
    { kind: 'home-agent-apply', targetBackend: 'karvex', changes: [{ field: 'backend' }, { field: 'model' }] },
  ])
})

test('a declined change applies nothing, and what is in force already asks nothing', async () => {
  answer = false
  // Both wishes are real changes here: metrics are off and there are two documents to clear. Only
  // the user's no keeps them from being applied.
  expect(await call('configureHomeAgent', { metricsEnabled: true, clearRagDocuments: true })).toEqual({
    status: 'declined',
  })
  expect(asked.map(({ kind }) => kind)).toEqual(['home-agent-confirm'])
  expect(await call('configureHomeAgent', { model: 'small', temperature: 0.7 })).toEqual({ status: 'unchanged' })
  // Still the one question from the first call, so the unchanged wish added none.
  expect(asked).toHaveLength(1)
})

// The last row lies within the general bounds for a context size and fails only on the 8192 tokens
// of "small", the model in force.
test.each([
  [{ model: 'huge' }, 'llamaCPP has no model "huge". Available: small, large.'],
  [{ backend: 'cloud', deviceId: '0' }, 'A cloud model runs on no device of this computer.'],
  [{ deviceId: '7' }, 'llamaCPP has no device "7". Available: 0 (GPU).'],
  [{ temperature: 3 }, 'Temperature must be a number from 0 to 2.'],
  [{ contextSize: 16_384 }, 'Context size: the model takes 8192 tokens at most.'],
])('%j is refused before anybody is asked', async (input, message) => {
  expect([await call('configureHomeAgent', input), asked]).toEqual([{ status: 'error', message }, []])
})

test('outside the Home Agent preset nothing is read or changed', async () => {
  // The tool throws synchronously, but call is async and turns that into a rejection.
  await expect(call('getHomeAgentSettings', {}, null)).rejects.toThrow('settings are unavailable for this turn')
  await expect(call('listHomeAgentModels', {}, null)).rejects.toThrow('settings are unavailable for this turn')
  expect(await call('configureHomeAgent', { temperature: 1 }, null)).toMatchObject({ status: 'error' })
  expect(asked).toEqual([])
})
