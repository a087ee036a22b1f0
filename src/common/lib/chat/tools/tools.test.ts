/*
 * Tests how parts of a transcript are sorted by the kind of their tool, and how a set of tools
 * becomes plain data. A part can name its tool in its type or in a field, and both ways must lead
 * to the same kinds.
 */
import { jsonSchema } from 'ai'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { isChatMcpToolPart, isChatMediaToolPart, isChatWebBrowseToolPart, isZmbxChatToolPart } from './toolParts.ts'
import { serializeToolSet } from './toolSpecs.ts'

const dynamic = (toolName: unknown) => ({ type: 'dynamic-tool', toolName })

// A name that is no text gives no kind, and `tool-` alone gives an empty name, which none of the
// sets holds. The text part says `media` but names no tool.
test.each([
  [{ type: 'tool-media' }, 'media built-in'],
  [dynamic('comfyUiImageEdit'), 'media'],
  [dynamic('browseWeb'), 'web'],
  [{ type: 'tool-searchWeb' }, 'web built-in'],
  [{ type: 'tool-mcp__files__read' }, 'mcp'],
  [dynamic('mcp__files__read'), 'mcp'],
  [dynamic(7), ''],
  [{ type: 'tool-' }, ''],
  [{ type: 'text', text: 'media' }, ''],
  [null, ''],
])('the part %j is %s', (part, kinds) => {
  // This set belongs to the test, which is why `browseWeb` counts as web but not as built-in.
  const builtIn = new Set(['media', 'searchWeb'])
  const tests = {
    media: isChatMediaToolPart(part),
    web: isChatWebBrowseToolPart(part),
    mcp: isChatMcpToolPart(part),
    'built-in': isZmbxChatToolPart(part, builtIn),
  }
  // Kinds are joined in the order of `tests`, so a part with two of them reads 'web built-in'.
  const found = Object.entries(tests)
    .filter(([, is]) => is)
    .map(([kind]) => kind)
  expect(found.join(' ')).toBe(kinds)
})

test('tools cross as JSON Schema, whatever they were described with', () => {
  const query = { type: 'object', properties: { query: { type: 'string' } }, required: ['query'] }
  // One tool for each way to a schema: a validator that writes its own, a wrapper that is opened,
  // a raw schema passed on, and none at all, which becomes any object.
  const specs = serializeToolSet({
    validated: { description: 'Searches', inputSchema: z.object({ query: z.string() }) },
    wrapped: { description: 'Searches', inputSchema: jsonSchema({ ...query, type: 'object' }) },
    plain: { inputSchema: query },
    bare: { description: 'Takes nothing' },
  })
  // The validator may add keys such as `$schema`, so its result only has to contain the expected
  // ones; the others must match exactly.
  expect(specs).toEqual([
    { name: 'validated', description: 'Searches', inputSchema: expect.objectContaining(query) as object },
    { name: 'wrapped', description: 'Searches', inputSchema: query },
    { name: 'plain', description: '', inputSchema: query },
    { name: 'bare', description: 'Takes nothing', inputSchema: { type: 'object' } },
  ])
})
