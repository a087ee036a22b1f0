/*
 * Runs the MCP capability against a fake server that offers a single tool, or fails to start. The
 * tests build the tool through the real `buildTools`, so the argument check, the wrapping of calls
 * and the conversion of answers all take part. They cover what the user is told when a start
 * fails, how answers become results, and that arguments arrive unchanged.
 */
import { validateToolArguments } from '@mariozechner/pi-ai'
import { expect, test, vi } from 'vitest'
import type { CapabilityHost } from './capability.ts'
import { createMcpCapability, type McpTool } from './mcp.ts'

const log = { info() {}, warn() {}, error() {} } as never

const host = { sessionId: 's' } as CapabilityHost
const deps = {
  // A stopped server sends each build down the path that shows the start to the user.
  getMcpServerStatus: () => ({ state: 'stopped' as const }),
  instructionsOf: () => undefined,
  listMcpServers: () => [{ id: 'eyes', name: 'Eyes' }],
  emitActivity: vi.fn(),
  emitFailure: vi.fn(),
  // Just runs the work, so calls reach the fake tool directly.
  withoutModel: <Result>(_session: string, work: () => Promise<Result>) => work(),
  log,
}

async function toolOf(execute: McpTool['execute'], inputSchema: McpTool['inputSchema'] = {}) {
  const getMcpServerTools = async () => [{ name: 'look', inputSchema, execute }]
  const [tool] = (await createMcpCapability({ ...deps, getMcpServerTools })('eyes').buildTools?.(host)) ?? []
  return tool!
}

const answerOf = async (answer: unknown) => (await toolOf(async () => answer)).execute('1', {}, undefined)

test('the user sees a server start, and hears that the agent has to do without it', async () => {
  // The mocks are shared by the whole file, and the checks below read their very first calls.
  vi.clearAllMocks()
  const getMcpServerTools = () => Promise.reject(new Error('No calendar'))
  expect(await createMcpCapability({ ...deps, getMcpServerTools })('eyes').buildTools?.(host)).toBeUndefined()
  // The end is reported although the start failed, so the notice doesn't stay on screen.
  expect(deps.emitActivity.mock.calls.map(([action, { label }]) => [action, label])).toEqual([
    ['begin', 'Starting Eyes…'],
    ['end', 'Starting Eyes…'],
  ])
  expect(deps.emitFailure.mock.calls[0][0].userMessage).toBe(
    '“Eyes” did not start, so the agent works without it: No calendar',
  )
})

test('what a server answers comes as it is, but its pictures as pictures, and its failures whole, but shown as such', async () => {
  const text = { type: 'text', text: 'A fox' }
  const image = { type: 'image', data: 'AAAA', mimeType: 'image/png' }
  expect(await answerOf({ content: [text] })).toMatchObject({
    content: [{ type: 'text', text: '{"content":[{"type":"text","text":"A fox"}]}' }],
  })
  // The picture came first but ends up behind the text, rebuilt from its data and type, and the
  // text no longer contains it.
  expect(await answerOf({ content: [{ ...image, annotations: {} }, text] })).toMatchObject({
    content: [{ type: 'text', text: '{"content":[{"type":"text","text":"A fox"}]}' }, image],
  })
  // The structured content and the error flag must survive in the text, since the model learns
  // from them what went wrong.
  const failure = { content: [text], structuredContent: { reason: 'rain' }, isError: true }
  expect(await answerOf(failure)).toEqual({
    content: [{ type: 'text', text: JSON.stringify(failure) }],
    details: { failed: true },
  })
})

test('a tool gets the very values that the model wrote, or none', async () => {
  const cell = { anyOf: [{ type: 'string' }, { type: 'number' }, { type: 'null' }] }
  const schema = { type: 'object', properties: { cells: { type: 'array', items: cell, maxItems: 3 } } }
  const execute = vi.fn(async () => 'done')
  const tool = await toolOf(execute, schema)
  const call = (cells: unknown[]) => {
    const written = { type: 'toolCall' as const, id: '1', name: 'look', arguments: { cells } }
    // Sends the arguments through the runtime's own validation first, because that is the step
    // which could turn 3 into "3".
    return tool.execute('1', validateToolArguments(tool as never, written), undefined)
  }
  await call([3, null, '3'])
  expect(execute).toHaveBeenCalledWith({ cells: [3, null, '3'] }, expect.anything())
  // Four cells break `maxItems: 3`. The schema that the model sees lacks this limit, so only the
  // tool's own check can catch it.
  await expect(call([1, 2, 3, 4])).rejects.toThrow('nothing ran')
  expect(execute).toHaveBeenCalledOnce()
  // The model sees the schema all the same.
  expect(JSON.parse(JSON.stringify(tool.parameters))).toEqual({
    type: 'object',
    properties: { cells: { type: 'array', items: cell } },
  })
})
