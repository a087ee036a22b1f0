import { afterEach, expect, test, vi } from 'vitest'
import { withResponseLanguage } from '../../../../../common/lib/chat/responseLanguage.ts'
import { ChatTurnRequestSchema, type ChatTurnRequest } from '../../../../../common/types/chat.ts'
import type { McpStatus } from '../../../../../common/types/mcp.ts'
import { LocalSettingsSchema } from '../../../../../common/types/settings.ts'
import type { MediaToolChoices } from '../../../../lib/chat/toolCatalogue.ts'
import { plainTools } from '../../../../lib/chat/toolDescriptions.ts'
import { chatPreset } from '../../../../testing/presets.ts'
import { service } from '../../../../testing/services.ts'
import { quietStores } from '../../../../testing/standIns.ts'
import { useActivities } from '../../../activities.ts'
import { openChatWindow, type ChatWindowOptions } from '../../testing.ts'
import { buildTurnExtras } from './turnExtras.ts'

// Gives console.error back after the test that silences it, so that later failures are printed
// again.
afterEach(() => void vi.restoreAllMocks())

const SEARCH = 'https://search.test'
/**
 * The order counts: builtInTools filters these entries without sorting them, and the tests compare
 * whole lists of names.
 */
const names = ['comfyUI', 'comfyUiImageEdit', ...Object.keys(plainTools)]
/**
 * For the choice of tools it matters only that this isn't undefined, which is how offeredTools
 * knows that a workflow exists.
 */
const workflows = { names: ['Draft'], defaultWorkflow: 'Draft' }
const specialist = { system: 'Draw.', toolSpecs: [] }

/** Every tool is there; only new pictures have a workflow. */
const chatTools = {
  // Hands out all tools whatever the settings say, so that what is missing from a request was left
  // out by offeredTools.
  zmbxTools: () => Object.fromEntries(names.map((name) => [name, { description: `Does ${name}.` }])),
  homeAgentTools: { configureHomeAgent: {} },
  // Switching the Draft preset off takes away the one workflow. Then neither comfyUI nor the media
  // specialist can be offered.
  createToolRepairData: ({ builtinToolPresetEnablement }: MediaToolChoices) =>
    builtinToolPresetEnablement.Draft === false ? undefined : workflows,
  // No edit workflow exists in these tests: comfyUiImageEdit stays out, and `media` depends on
  // comfyUI alone.
  createEditToolRepairData: () => undefined,
  serializeMediaAgentInner: () => specialist,
}

/**
 * `change` is laid over the chat store. An answer in `options` replaces the default of the same
 * name as a whole, and `options.presets` replaces the preset list.
 */
async function extras(change: object = {}, options: ChatWindowOptions = {}, ragQuery?: string) {
  const { chat, conversations } = await openChatWindow({
    presets: [chatPreset('Assistant', { enableRAG: true, toolsEnabledByDefault: true, systemPrompt: 'Help.' })],
    models: [
      {
        name: 'a/b/c.gguf',
        type: 'llamaCPP',
        supportsToolCalling: true,
        supportsVision: true,
        llamaCppArgs: '--jinja',
      },
      { name: 'e', type: 'embedding', backend: 'llamaCPP' },
    ],
    answers: {
      'mcp:listServers': () => [],
      getLocalSettings: () => LocalSettingsSchema.parse({ productMode: 'studio', webSearchAddress: SEARCH }),
      'ragDocuments:read': () => ({ success: true, section: { ragList: [{ hash: 'x' }, { hash: 'y' }] } }),
      ...options.answers,
    },
    others: {
      chatTools,
      speech: { ...quietStores().speech, synthesizeToolAvailable: true },
      ...options.others,
    },
    ...(options.presets && { presets: options.presets }),
  })
  // Must precede startTurn, which clones the settings. The assignment is shallow: a given
  // builtinToolEnablement replaces the former object and isn't merged with it.
  Object.assign(chat, change)
  // One of the two listed documents is checked, so the turn searches `y` and leaves `x` out. The
  // preset needs enableRAG for this, else documentHashes would be empty.
  chat.updateFileCheckStatus('y', true)
  const turn = chat.startTurn(conversations.activeKey)
  // The key is made anew with the window, so a test that expects something derived from it needs
  // it back.
  return { ...(await buildTurnExtras(turn, ragQuery)), key: conversations.activeKey }
}

const toolNames = ({ tools }: Pick<ChatTurnRequest, 'tools'>) => tools.map(({ name }) => name)

test('a turn carries all that the main process needs', async () => {
  // A query is passed because `rag` stays undefined without one. `tools` is taken out here and
  // looked at separately below.
  const { key, tools, ...request } = await extras({}, {}, 'Where?')
  // toStrictEqual also tells a missing key from one that is undefined, hence the many undefined
  // entries. repairData is an object because there are tools, yet both its fields are undefined:
  // `media` stands in for comfyUI, and there is no edit workflow. The model id has its slashes
  // replaced, a/b/c.gguf becoming a---b---c.gguf, while readiness keeps the name as it was. The
  // label is there because synthesizeTextToSpeech is offered.
  expect(request).toStrictEqual({
    model: {
      backend: 'llamaCPP',
      modelId: 'a---b---c.gguf',
      baseUrl: 'http://127.0.0.1:59000',
      omitModelInBody: false,
      cloud: undefined,
      homeAgentUpstreamUrl: undefined,
      readiness: {
        serviceName: 'llamacpp-backend',
        llmModelName: 'a/b/c.gguf',
        embeddingModelName: 'e',
        contextSize: 8192,
        modelArgs: '--jinja',
      },
      samplingRequestBody: {},
      chatTemplateKwargs: {},
      temperature: 0.7,
      maxOutputTokens: 1024,
      supportsVision: true,
      extractReasoning: false,
      trace: {
        preset: 'Assistant',
        backend: 'llamaCPP',
        cloudProvider: undefined,
        device: undefined,
        deviceName: undefined,
        thinking: undefined,
        reasoningEffort: undefined,
        sampling: { temperature: 0.7, topP: undefined, maxTokens: 1024 },
      },
      timingsPerToken: true,
    },
    systemPrompt: withResponseLanguage('Help.', 'en-US'),
    repairData: { comfyUI: undefined, comfyUiImageEdit: undefined },
    rag: {
      query: 'Where?',
      documentHashes: ['y'],
      useGroupRetrieval: false,
      embeddingServiceName: 'llamacpp-backend',
      embeddingModel: 'e',
      maxResults: 8,
      perDocResults: 5,
    },
    keepModelsLoaded: false,
    mediaAgent: specialist,
    includeMcpInstructions: true,
    screenshotWindow: undefined,
    conversationLabel: `chat_${key.slice(-8)}`,
    homeAgentInference: undefined,
    homeAgentDiagnostics: false,
  })
  // Adds the fields that ChatTurnExtras omits, apart from `persist`, so that the whole can be held
  // against the schema.
  const sent = { conversationKey: key, trigger: 'submit-message', messages: [], tools, ...request }
  // Comparing the error instead of a success flag makes a failing run print which field was
  // refused.
  expect(ChatTurnRequestSchema.safeParse(sent).error).toBeUndefined()
  expect(tools[0]).toEqual({ name: 'media', description: 'Does media.', inputSchema: { type: 'object' } })
})

// These answers replace the default settings, so the search address falls back to what the schema
// gives, and hasSearchService says no.
test('searching the web is offered only where a search service is set', async () => {
  const { tools } = await extras(
    {},
    { answers: { getLocalSettings: () => LocalSettingsSchema.parse({ productMode: 'studio' }) } },
  )
  // Both tools hang on the browseWeb switch. Finding browseWeb proves that the switch is on, and
  // that searchWeb is missing for want of a service.
  expect(toolNames({ tools })).toContain('browseWeb')
  expect(toolNames({ tools })).not.toContain('searchWeb')
})

/**
 * All four follow the browseWeb switch. screenshotWebPage also needs a model with vision, which
 * the one in `extras` has.
 */
const web = ['searchWeb', 'browseWeb', 'interactWithWebPage', 'screenshotWebPage']

// Each row holds a title, the change to the chat and the names expected in order. In the rows that
// switch comfyUI off, `media` goes too, since no edit workflow is left to delegate. The screenshot
// row meets all three conditions at once: its switch, a chosen window and a model with vision.
test.each<[string, object, string[]]>([
  [
    'the specialist stands in for both media tools',
    {},
    ['media', 'visualizeObjectDetections', ...web, 'synthesizeTextToSpeech'],
  ],
  [
    'or they are offered themselves, where they have a workflow',
    { toolDelegationEnabled: false },
    ['comfyUI', 'visualizeObjectDetections', ...web, 'synthesizeTextToSpeech'],
  ],
  [
    'without a workflow there is neither',
    { builtinToolPresetEnablement: { Draft: false } },
    ['visualizeObjectDetections', ...web, 'synthesizeTextToSpeech'],
  ],
  [
    'one switch holds all web tools',
    { builtinToolEnablement: { browseWeb: false, comfyUI: false, visualizeObjectDetections: false } },
    ['synthesizeTextToSpeech'],
  ],
  [
    'a screenshot needs its window',
    {
      builtinToolEnablement: { captureScreenshot: true, browseWeb: false, comfyUI: false },
      screenshotWindow: { id: '1', name: 'Map' },
    },
    ['visualizeObjectDetections', 'captureScreenshot', 'synthesizeTextToSpeech'],
  ],
  ['switched off', { zmbxToolsEnabled: false }, []],
])('the built-in tools of a turn: %s', async (_, change, offered) => {
  expect(toolNames(await extras(change))).toEqual(offered)
})

test('a model without tools gets none, and no server is asked', async () => {
  // On this backend the turn counts as having no tool calling, so resolveTurnTools returns before
  // it looks at tools or servers. With an empty list repairData is undefined as a whole, not an
  // object of undefined fields. includeMcpInstructions stays true because it copies the setting,
  // whatever tools there are.
  const request = await extras({ backend: 'cloud' })
  expect([request.tools, request.repairData, request.mediaAgent, request.includeMcpInstructions]).toEqual([
    [],
    undefined,
    undefined,
    true,
  ])
})

test('an MCP server that fails costs only its own tools', async () => {
  // The status request of `down` rejects, and `attempt` logs that before it goes on with
  // undefined.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // With the built-in tools off, what remains comes from the servers. `down` has no status and
  // `stopped` isn't running, so neither is asked for its tools.
  const request = await extras(
    { zmbxToolsEnabled: false },
    {
      answers: {
        'mcp:listServers': () =>
          ['down', 'stopped', 'blender', 'files__x'].map((id) => ({ id, name: id.toUpperCase() })),
        'mcp:getServerStatus': (id) =>
          id === 'down' ? Promise.reject(new Error('gone')) : { state: id === 'stopped' ? 'stopped' : 'running' },
        'mcp:listServerTools': (id) =>
          id === 'blender'
            ? [
                { name: 'get_PolyHaven_status', inputSchema: {} },
                { name: 'render', description: 'Renders.', inputSchema: { properties: { at: {} }, required: ['at'] } },
              ]
            : [{ name: 'read', inputSchema: { type: 'object' } }],
      },
    },
  )
  // get_PolyHaven_status is dropped, as the pattern ignores case. `read` has no description and
  // gets one from the server's name, and its missing properties become an empty object. The order
  // is that of the server list, since Promise.all keeps it.
  expect(request.tools).toEqual([
    {
      name: 'mcp__blender__render',
      description: 'Renders.',
      inputSchema: { properties: { at: {} }, required: ['at'], additionalProperties: false },
    },
    {
      name: 'mcp__files__x__read',
      description: 'FILES__X tool: read',
      inputSchema: { type: 'object', properties: {}, additionalProperties: false },
    },
  ])
})

test('an MCP server that has ended by itself is started again for the next question, once', async () => {
  const starts: string[] = []
  // Reassigned between rounds; the answers below look the state up when they are called.
  let states: Record<string, McpStatus['state']> = { flaky: 'running', broken: 'error', beginning: 'starting' }
  // One question in a new window. `started` is the state that startServer reports, so 'error'
  // plays a restart that fails.
  const offered = async (started: McpStatus['state']) => {
    const answers = {
      'mcp:listServers': () => Object.keys(states).map((id) => ({ id, name: id })),
      'mcp:getServerStatus': (id: string) => ({ state: states[id]! }),
      'mcp:listServerTools': () => [{ name: 'read', inputSchema: {} }],
      'mcp:startServer': (id: string) => {
        starts.push(id)
        return { state: started }
      },
    }
    return toolNames(await extras({ zmbxToolsEnabled: false }, { answers }))
  }
  // flaky is running and is remembered as used. broken has never been used, so its error is left
  // alone. beginning is on its way, and startServer is called for it.
  expect(await offered('running')).toEqual(['mcp__flaky__read', 'mcp__beginning__read'])
  states = { flaky: 'error', broken: 'error', beginning: 'stopped' }
  // flaky was used, so it is started again and remembered anew. beginning was used too, but
  // 'stopped' isn't an error and brings no restart.
  expect(await offered('running')).toEqual(['mcp__flaky__read'])
  // The first restart fails, and the attempt has already removed flaky from the used servers. So
  // the second question doesn't try, though a start would now succeed. The order of the two awaits
  // matters.
  expect([await offered('error'), await offered('running')]).toEqual([[], []])
  expect(starts).toEqual(['beginning', 'flaky', 'flaky'])
})

test('the Home Agent gets its own tools, and the settings of its own turn to read', async () => {
  const { chat, conversations } = await openChatWindow({
    presets: [
      chatPreset('Assistant', { displayPriority: 9 }),
      chatPreset('Home Agent', {
        toolsEnabledByDefault: true,
        systemPrompt: 'From home.',
        excludeFromChatPresetPicker: true,
      }),
    ],
    services: [service('llamacpp-backend', { devices: [{ id: 'GPU.0', name: 'Card', selected: true }] })],
    answers: { 'mcp:listServers': () => [] },
    others: { chatTools },
  })
  // The Assistant has the higher display priority, so the Home Agent's prompt and tools below must
  // come from this conversation's own preset.
  const key = conversations.createConversation({ kind: 'homeAgent', presetName: 'Home Agent' })
  const request = await buildTurnExtras(chat.startTurn(key))
  // homeAgentTools are spread in after the built-in ones and no MCP server adds any, which puts
  // configureHomeAgent last. The picture also lists models that aren't downloaded, and gives the
  // context size in use, 8192, apart from the model's limit, 32768.
  expect([toolNames(request).at(-1), request.homeAgentDiagnostics, request.homeAgentInference]).toEqual([
    'configureHomeAgent',
    true,
    {
      backend: 'llamaCPP',
      current: {
        model: 'own/small/small.gguf',
        embeddingModel: 'own/embed/embed.gguf',
        deviceId: 'GPU.0',
        temperature: 0.7,
        maxTokens: 1024,
        contextSize: 8192,
        systemPrompt: 'From home.',
        zmbxToolsEnabled: true,
        mcpToolsEnabled: true,
        metricsEnabled: false,
        ragDocumentCount: 0,
      },
      currentDeviceName: 'Card',
      modelMaxContextSize: 32768,
      llmModels: {
        llamaCPP: [
          {
            name: 'own/small/small.gguf',
            downloaded: true,
            maxContextSize: 32768,
            supportsToolCalling: true,
            supportsVision: false,
          },
          { name: 'own/eyes/eyes.gguf', downloaded: false, supportsToolCalling: false, supportsVision: true },
        ],
        karvex: [
          {
            name: 'maker/int4',
            downloaded: true,
            maxContextSize: 65536,
            supportsToolCalling: false,
            supportsVision: false,
          },
        ],
        cloud: [],
      },
      embeddingModels: [{ name: 'own/embed/embed.gguf', downloaded: true }],
      devices: { llamaCPP: [{ id: 'GPU.0', name: 'Card', selected: true }], karvex: [] },
    },
  ])
})

test("the preparation of the tools shows in the turn's conversation, and ends", async () => {
  await extras()
  // buildTurnExtras awaits the tracked work, so the activity has moved from the active to the
  // finished items without further waiting.
  expect([useActivities().activeItems, useActivities().finishedItems[0]]).toEqual([
    [],
    expect.objectContaining({ label: 'Preparing tools…', state: 'done' }),
  ])
})
