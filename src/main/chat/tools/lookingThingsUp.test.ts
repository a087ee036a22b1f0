/*
 * Exercises the web, MCP and detection tools directly, with fakes in place of the browser, the
 * servers and the drawing. Tool bodies go through `run`, which supplies a call and a turn that
 * hold no messages, while `activities` writes the start of each activity into `shown`. That list
 * outlives a test, so a test that reads it empties it first. Name parsing, the instructions prompt
 * and the output for the model are plain functions and are called without `run`.
 */
import { expect, test, vi } from 'vitest'
import { offeredToolName } from '../../../common/lib/chat/tools/offeredToolName.ts'
import type { ChatTurnRequest } from '../../../common/types/chat.ts'
import type { McpToolCallResult } from '../../../common/types/mcp.ts'
import { createChatToolActivities } from './activities.ts'
import { createDetectionsTool, readDetections } from './detections.ts'
import { createMcpTool, mcpInstructionsPrompt, readToolName } from './mcpTools.ts'
import { captureOf, toolModelOutput } from './toolModelOutput.ts'
import type { ChatToolBody } from './toolSet.ts'
import { createWebTools } from './webTools.ts'

const shown: string[] = []
/**
 * Records beginnings only, so updates and ends don't appear in the expected lists. `trim` removes
 * the space left behind by an empty detail.
 */
const activities = createChatToolActivities((action, { category, label, detail = '' }) => {
  if (action === 'begin') shown.push(`${category}: ${label} ${detail}`.trim())
})
const abortSignal = new AbortController().signal
/**
 * The same signal goes into the call and the turn, so an assertion can tell that a tool handed on
 * exactly this one.
 */
const run = (body: ChatToolBody, input: unknown, toolName = '') =>
  body(
    input,
    { toolName, toolCallId: 'a', messages: [], abortSignal },
    {
      request: { conversationKey: 'c', messages: [] as ChatTurnRequest['messages'] } as ChatTurnRequest,
      turnId: 't',
      abortSignal,
      readMedia: async () => '',
    },
  )

test('the web tools pass on what the model wants, and say what they do', async () => {
  const browser = {
    search: vi.fn(async () => ({ query: 'knights', results: [] })),
    navigate: vi.fn().mockRejectedValue(new Error('No URL provided')),
    interact: vi.fn(),
    screenshot: vi
      .fn()
      .mockResolvedValueOnce('cG5n')
      .mockResolvedValueOnce('')
      .mockRejectedValueOnce(new Error('gone')),
    getState: () => ({ currentUrl: 'https://a.example/' }),
  }
  const tools = createWebTools(browser, activities)
  shown.length = 0
  expect(await run(tools.searchWeb, { query: 'knights', maxResults: 3 })).toEqual({ query: 'knights', results: [] })
  await expect(run(tools.browseWeb, { url: '' })).rejects.toThrow('No URL provided')
  await run(tools.interactWithWebPage, { action: 'click', linkIndex: 2, selector: '' })
  await run(tools.interactWithWebPage, { action: 'forward' })
  expect(browser.interact.mock.calls).toEqual([
    [{ action: 'click', linkIndex: 2, selector: undefined }, abortSignal, 'c'],
    [{ action: 'back' }, abortSignal, 'c'],
  ])
  // The array awaits its elements in order, so they use up the three prepared answers in turn: a
  // picture, an empty string, a rejection. The last two become results with `ok: false`, not
  // rejections.
  expect([
    await run(tools.screenshotWebPage, {}),
    await run(tools.screenshotWebPage, {}),
    await run(tools.screenshotWebPage, {}),
  ]).toEqual([
    { ok: true, message: 'Captured the page.', dataUri: 'data:image/png;base64,cG5n' },
    { ok: false, message: 'Could not capture the page (no image returned).' },
    { ok: false, message: 'gone' },
  ])
  // The click has no address of its own, so its line shows the current one from `getState`. The
  // empty address of the second activity leaves no detail.
  expect(shown.slice(0, 3)).toEqual([
    'browsing: Searching the web… knights',
    'browsing: Browsing the web…',
    'browsing: Browsing the web… https://a.example/',
  ])
})

test.each([
  ['mcp__files__read', { server: 'files', tool: 'read' }],
  ['mcp__files__x__read', { server: 'files__x', tool: 'read' }],
  ['mcp__gone__a__b', { server: 'gone', tool: 'a__b' }],
])('%s is a tool of the right server', (name, expected) => {
  // For `files__x__read` both ids fit and the longer wins. `gone` is not a known id, so the first
  // separator decides and the tool keeps the rest, `a__b`.
  expect(readToolName(name, ['files', 'files__x'])).toEqual(expected)
})

// In order: no separator after the server, an empty server, an empty tool.
test.each(['mcp__files', 'mcp____read', 'mcp__files__'])('%s is no tool', (name) => {
  expect(() => readToolName(name, ['files'])).toThrow(`Malformed MCP tool name: ${name}`)
})

test('MCP servers are called with the input, and only running ones instruct the model', async () => {
  const servers = {
    listMcpServers: () => ['a', 'b', 'c'].map((id) => ({ id, name: `Server ${id}` })),
    instructionsOf: (id: string) => (id === 'b' ? undefined : `Ask ${id}.`),
    listMcpServerTools: async (id: string) => (id === 'c' ? [{ name: 'files.read/all', inputSchema: {} }] : []),
    invokeMcpServerTool: vi.fn(async (): Promise<McpToolCallResult> => ({ isError: true })),
  }
  shown.length = 0
  const tool = createMcpTool(
    servers,
    activities,
    async () => ['small'] as never,
    (_conversation, work) => work(),
  )
  // A null input reaches the server as `{}`. This result has no structured content, so it comes
  // back untouched by the shrinking.
  expect(await run(tool, null, 'mcp__a__look')).toEqual({ isError: true })
  expect(servers.invokeMcpServerTool).toHaveBeenCalledWith(
    'a',
    'look',
    {},
    expect.objectContaining({ signal: abortSignal }),
  )
  expect(shown).toEqual(['tools: Running look…'])
  const offered = offeredToolName('mcp__c__files.read/all')
  // Dots and slashes become underscores and eight hex digits are added. That suffix is what makes
  // the tool search the servers' lists for the original name, which `c` alone has.
  expect(offered).toMatch(/^mcp__c__files_read_all_[0-9a-f]{8}$/)
  // Only `content` is replaced by the shrunken parts; its neighbour `_meta` has to survive.
  const large = { isError: false, structuredContent: { content: [{ type: 'image' }], _meta: 1 } }
  servers.invokeMcpServerTool.mockResolvedValueOnce(large)
  expect(await run(tool, {}, offered)).toEqual({ ...large, structuredContent: { content: ['small'], _meta: 1 } })
  expect(servers.invokeMcpServerTool).toHaveBeenLastCalledWith(
    'c',
    'files.read/all',
    {},
    expect.objectContaining({ signal: abortSignal }),
  )
  expect(mcpInstructionsPrompt(servers, () => {})).toBe(
    '# MCP server instructions\n\n## MCP server: Server a\n\nAsk a.\n\n## MCP server: Server c\n\nAsk c.',
  )
  const warn = vi.fn()
  // Parsing `{` throws, which stands for a list that can't be read: the prompt is then empty and
  // one warning is given.
  const unreadable = { ...servers, listMcpServers: () => void JSON.parse('{') as never }
  expect([mcpInstructionsPrompt(unreadable, warn), warn.mock.calls.length]).toEqual(['', 1])
})

test("a picture of an MCP server reaches the model's eyes and not its text", () => {
  const data = 'A'.repeat(10_000)
  const output = {
    isError: false,
    structuredContent: {
      content: [
        { type: 'text', text: 'Done' },
        { type: 'image', data, mimeType: 'image/jpeg' },
      ],
    },
  }
  expect(captureOf('mcp__a__shoot', output)).toBe(`data:image/jpeg;base64,${data}`)
  // The 10,000 characters of the picture must not be in the text, which may have 250 at most.
  expect(JSON.stringify(toolModelOutput('mcp__a__shoot', output))).toMatch(/^.{1,250}$/)
  // 900 characters of prose under the key `data` stay whole: neither the key nor the length makes
  // it a picture.
  const article = 'Once upon a time. '.repeat(50)
  expect(toolModelOutput('mcp__a__read', { data: article })).toEqual({ type: 'json', value: { data: article } })
})

test('boxes are cut to the picture, and without a picture nothing is drawn', async () => {
  const detections = [
    { label: 'all', box: [-5, 0, 1000, 2000] },
    { label: 'a line', box: [10, 10, 10, 20] },
    { label: 'outside', box: [1100, 0, 1200, 10] },
  ]
  // Coordinates are divided by 1000 and cut to 0 to 1. The line has no extent in one direction,
  // and the outside box has none once 1100 and 1200 are both cut to 1, so both are dropped.
  expect(readDetections({ detections })).toEqual([{ label: 'all', box: [0, 0, 1, 1] }])
  const draw = vi.fn()
  await expect(run(createDetectionsTool(draw), { detections })).rejects.toThrow('No image found in conversation.')
  expect(draw).not.toHaveBeenCalled()
})
