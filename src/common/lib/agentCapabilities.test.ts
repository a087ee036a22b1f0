/*
 * Checks the rules on capability ids and on attached pictures against small examples.
 */
import { expect, test } from 'vitest'
import { enabledCapabilityIds, mcpServerIdOf, promptHasImageAttachment } from './agentCapabilities.ts'

// The ids come back sorted and without repeats. Servers join only the defaults: an empty list
// stays empty even with `blender` beside it.
test.each([
  [{}, ['media', 'notify', 'rag', 'web', 'web-debug']],
  [{ mcpServerIds: ['blender'] }, ['mcp:blender', 'media', 'notify', 'rag', 'web', 'web-debug']],
  [{ capabilities: [], mcpServerIds: ['blender'] }, []],
  [{ capabilities: ['web', 'rag', 'web'] }, ['rag', 'web']],
])('%j asks for %j', (config, ids) => {
  expect(enabledCapabilityIds(config)).toEqual(ids)
})

test('only an MCP capability has a server', () => {
  expect(['mcp:blender', 'web'].map(mcpServerIdOf)).toEqual(['blender', undefined])
})

// `a.png_1` fails because a word character follows the ending, and the search from `@` stops at a
// line break.
test.each([
  ['look at @attachments/photo.PNG please', true],
  ['look at @"attachments/my photo.jpeg"', true],
  ['read @attachments/notes.txt', false],
  ['what is @attachments/a.png_1', false],
  ['@attachments/notes\nthen a.png', false],
  ['attachments/a.png without the at sign', false],
])('%j hands over a picture: %s', (prompt, expected) => {
  expect(promptHasImageAttachment(prompt)).toBe(expected)
})
