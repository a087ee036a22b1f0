/*
 * Checks how capabilities are expanded, built, named, deferred and listed, mostly through a
 * registry made of small fakes. `registryOf` joins the built-in capabilities of a test with
 * invented MCP servers, and the tests look at what the registry resolves or lists for a common
 * `host`. The last test puts the real catalog in place of the fakes. What is logged gathers in one
 * array that the tests share.
 */
import { expect, test } from 'vitest'
import type { AgentToolSpec } from '../../../common/types/agent.ts'
import { textResult, type AgentTool } from '../tools/agentTool.ts'
import {
  estimateToolTokens,
  expandCapabilityIds,
  shouldDeferCapabilityTools,
  type AgentCapability,
  type CapabilityHost,
} from './capability.ts'
import { createCatalog, type CatalogDeps } from './catalog.ts'
import { createCapabilityRegistry } from './registry.ts'

/**
 * Never emptied between tests, so look for a line that it contains, not for its exact content or
 * length.
 */
const lines: string[] = []
const write = (line: string) => void lines.push(line)
const log = { info: write, warn: write, error: write }
/**
 * Has no `contextWindow`, so no tools are deferred unless a test adds one.
 */
const host: CapabilityHost = {
  sessionId: 's',
  workspaceDir: '/ws',
  toolSpecs: [],
  agentDir: '/agent',
  skillsRoot: '/skills',
  keepModelsLoaded: false,
}
const capability = (id: string, more: Partial<AgentCapability> = {}): AgentCapability => ({
  id,
  label: id,
  summary: id,
  ...more,
})
const tool = (name: string, description = ''): AgentTool => ({
  name,
  label: name,
  description,
  parameters: {},
  execute: async () => textResult(''),
})
const registryOf = (...builtIn: AgentCapability[]) =>
  createCapabilityRegistry({
    builtIn,
    // Every server brings `search` and `bash`, which clash as soon as there are two servers, and
    // one tool whose name is its own.
    mcpCapability: (id) =>
      capability(`mcp:${id}`, { buildTools: () => [tool('search'), tool('bash'), tool(`${id}_only`)] }),
    log,
  })

test('capabilities bring what they require, in the order of the catalog', () => {
  // `a` and `b` require each other, so this also shows that a circle comes to an end. The unknown
  // id is dropped without an error.
  const catalog = [capability('a', { requires: ['b'] }), capability('b', { requires: ['a'] }), capability('c')]
  expect(expandCapabilityIds(catalog, ['c', 'b', 'unknown'])).toEqual(['a', 'b', 'c'])
})

test('tools wait only when they need more than a quarter of the context', () => {
  const media = { ...tool('media', 'x'.repeat(200)), parameters: { type: 'object' } }
  expect([estimateToolTokens([]), estimateToolTokens([media])]).toEqual([0, 56])
  // A quarter of 2048 is 512, less than 600, so the tools wait. A quarter of 2400 is exactly 600,
  // which still fits. With no known window, even 100,000 tokens don't wait.
  const cases = [
    [2048, 600],
    [2400, 600],
    [128_000, 600],
    [undefined, 100_000],
  ] as const
  expect(cases.map(([window, tokens]) => shouldDeferCapabilityTools(window, tokens))).toEqual([
    true,
    false,
    false,
    false,
  ])
})

test('a broken capability costs itself, and of tools with one name none is lost', async () => {
  const broken = capability('broken', {
    buildTools() {
      throw new Error('no luck')
    },
  })
  const { resolveCapabilities } = registryOf(broken, capability('off', { unavailableReason: () => 'Not here.' }))
  // `mcp:web` is asked for twice but built once, since the registry gathers server ids in a set.
  const { resolved } = await resolveCapabilities(host, ['broken', 'off', 'mcp:web', 'mcp:web', 'mcp:shop'])
  expect(resolved.map(({ capability: { id }, tools }) => [id, tools.map(({ name }) => name)])).toEqual([
    ['mcp:web', ['mcp__web__search', 'mcp__web__bash', 'web_only']],
    ['mcp:shop', ['mcp__shop__search', 'mcp__shop__bash', 'shop_only']],
  ])
  // One reason is logged as a warning and the other as information; `log` writes both to the same
  // array.
  for (const reason of ['no luck', 'Not here']) expect(lines.join()).toContain(reason)
})

test('a model that wakes a capability reads where its skill is', async () => {
  const media = capability('media', {
    lazyEligible: true,
    // Has to need more than 1024 tokens, a quarter of the 4096 below. With a shorter description
    // nothing would be dormant, and there would be no `capabilities` tool to find.
    buildTools: () => [tool('media', 'x'.repeat(4500))],
    skills: [{ name: 'pictures', description: 'How to', body: 'So.' }],
  })
  const { extensionFactories } = await registryOf(media).resolveCapabilities({ ...host, contextWindow: 4096 }, [
    'media',
  ])
  const tools: AgentTool[] = []
  const api = { registerTool: (one: AgentTool) => tools.push(one), getActiveTools: () => [], setActiveTools() {} }
  // Runs the factories as a session would. The one that registers `capabilities` comes last, after
  // those of the capabilities themselves.
  for (const extend of extensionFactories) await extend(api as never)
  const answer = await tools
    .find(({ name }) => name === 'capabilities')!
    .execute('1', { action: 'activate', id: 'media' })
  expect(answer.content).toMatchObject([{ text: expect.stringContaining('Read /skills/pictures/SKILL.md for how') }])
})

test('two capabilities can not both shape a session', async () => {
  // `one` shapes the session by its planning end and `two` by a session of its own: different
  // fields, but they still exclude each other.
  const { resolveCapabilities, listCapabilities } = registryOf(
    capability('one', { planningEnd: 'plan-file' }),
    capability('two', { ownSession: { baseTools: ['write'] } }),
    capability('three'),
  )
  await expect(resolveCapabilities(host, ['one', 'two'])).rejects.toThrow('Capabilities one, two all shape the session')
  expect((await resolveCapabilities(host, ['two', 'three'])).ownSession).toEqual({ baseTools: ['write'] })
  // Those that shape a session are left out of the settings list.
  expect(listCapabilities(host).map(({ id }) => id)).toEqual(['three'])
})

test('the settings list says what is missing, and a session gets the tools that the window offers', async () => {
  const { listCapabilities, resolveCapabilities } = registryOf(
    ...createCatalog({ log, webBrowser: {} } as unknown as CatalogDeps),
  )
  // An available capability gets an empty text, so it can be told from one that the catalog lacks,
  // which would be undefined.
  const reasons = Object.fromEntries(
    listCapabilities(host).map(({ id, unavailableReason }) => [id, unavailableReason ?? '']),
  )
  expect(reasons).toMatchObject({
    web: '',
    notify: '',
    media: expect.stringContaining('ComfyUI'),
    rag: expect.stringContaining('embedding model'),
  })
  // Offered in another order than expected below: the capability decides the order, and leaves out
  // `other`, which it doesn't know.
  const names = ['transcribeAudio', 'generateImage', 'synthesizeTextToSpeech', 'editImage', 'other']
  const toolSpecs = names.map((name): AgentToolSpec => ({ name, description: name, inputSchema: {} }))
  const { resolved, announcedSkillNames } = await resolveCapabilities({ ...host, toolSpecs }, ['media'])
  expect(resolved[0].tools.map(({ name }) => name)).toEqual([
    'generateImage',
    'editImage',
    'transcribeAudio',
    'synthesizeTextToSpeech',
  ])
  // Both skills are announced because nothing is dormant here; those of a dormant capability would
  // be held back.
  expect(announcedSkillNames).toEqual(['media-generation', 'speech-audio'])
})
