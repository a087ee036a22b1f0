/*
 * Checks the way from an entry of `mcp.json` to the dialog's form and back. Most tests read an
 * entry with `formOf`, change some fields as a person would, and compare what `configOf` makes of
 * form and entry together. The two have to agree on quoting and on how a server is reached, or
 * saving an untouched form would alter the entry. Ids and the form's problems are tested on their
 * own.
 */
import { expect, test } from 'vitest'
import type { McpServerConfig } from '../../../common/types/mcp.ts'
import { configOf, EMPTY_FORM, formOf, problemOf, serverIdFor } from './mcpServerForm.ts'

test.each([
  ['My MCP Server', 'my-mcp-server-1'],
  ['  Fancy   Tools!', 'fancy-tools'],
  ['DateTime MCP', 'datetime-mcp-2'],
  ['日历', 'mcp-server'],
])('%s gets the id %s', (name, id) => {
  // Numbers start at 1 and skip what is taken: `datetime-mcp` and `datetime-mcp-1` exist, so the
  // third gets `-2`. A name that loses all its characters falls back to `mcp-server`.
  expect(serverIdFor(name, ['my-mcp-server', 'datetime-mcp', 'datetime-mcp-1'])).toBe(id)
})

test.each([
  [{ displayName: ' ' }, 'name'],
  [{ displayName: 'A' }, 'command'],
  [{ displayName: 'A', transport: 'http', command: 'a' } as const, 'url'],
  [{ displayName: 'A', transport: 'http', url: 'a.example/mcp' } as const, 'address'],
  [{ displayName: 'A', transport: 'http', url: ' http://a.example/mcp' } as const, undefined],
  [{ displayName: 'A', command: 'uvx' }, undefined],
])('%j lacks its %s', (fields, problem) => {
  // Fields that a row leaves out come from `EMPTY_FORM`, so the transport is `stdio` unless
  // stated. A command doesn't make up for a missing address, and `a.example/mcp` without a scheme
  // doesn't parse as one.
  expect(problemOf({ ...EMPTY_FORM, ...fields })).toBe(problem)
})

const stored: McpServerConfig = {
  command: 'node',
  args: ['server.js', 'My Notes'],
  env: { KEY: '1' },
  displayName: 'Notes',
  description: 'Reads notes.',
  instructions: 'Ask first.',
}

test('a change keeps what the dialog does not show', () => {
  const form = { ...formOf(stored), displayName: ' My notes ', instructions: ' ' }
  const { instructions: _, ...kept } = stored
  // Blank instructions count as removed, so the stored ones must not come back through what is
  // kept.
  expect(configOf(form, stored)).toEqual({ ...kept, displayName: 'My notes' })
  expect(configOf({ ...form, args: '  --port  8080 ' }, stored)).toEqual({
    ...kept,
    displayName: 'My notes',
    args: ['--port', '8080'],
  })
})

test.each([
  [['-y', 'files', 'D:\\My Files\\', '--name=a b'], String.raw`-y files "D:\My Files\" "--name=a b"`],
  [['{"a": 1}', '', "it's"], `'{"a": 1}' "" "it's"`],
  [[`Bob's "best" one`], `"Bob's "'"'"best"'"'" one"`],
])('the arguments %j are written and read', (args, line) => {
  const entry = { ...stored, args }
  const form = formOf(entry)
  expect(form.args).toBe(line)
  // The added word proves that the last quote was closed: the backslash in `"D:\My Files\"`
  // doesn't escape the quote after it.
  expect(configOf({ ...form, args: `${line} more` }, entry)).toEqual({ ...entry, args: [...args, 'more'] })
})

test.each([
  ['npx -y @scope/files "My Files"', ['npx', '-y', '@scope/files', 'My Files', '--all']],
  [String.raw`C:\Program Files\nodejs\node.exe`, [String.raw`C:\Program Files\nodejs\node.exe`, '--all']],
  [String.raw`"C:\My Tools\a.exe" -v`, [String.raw`C:\My Tools\a.exe`, '-v', '--all']],
])('the command %s may be a whole line', (line, [command, ...args]) => {
  // What follows the program in the line comes before the arguments' own field. `C:\Program
  // Files\nodejs\node.exe` stays whole because its first blank comes after a colon and a
  // backslash, which no bare command word may contain; in quotes, it is split.
  expect(configOf({ ...EMPTY_FORM, displayName: 'A', command: line, args: '--all' })).toEqual({
    command,
    args,
    displayName: 'A',
  })
})

test('a pasted entry is called by its id', () => {
  expect(formOf({ command: 'uvx' }, 'files').displayName).toBe('files')
})

test('an address that somebody wrote without more keeps its keys', () => {
  const byHand = { url: 'https://a.example/mcp', headers: { Authorization: 'Bearer x' } } as unknown as McpServerConfig
  const form = { ...formOf(byHand), displayName: 'A' }
  expect(form.transport).toBe('http')
  expect(configOf(form, byHand)).toEqual({ ...byHand, type: 'http', displayName: 'A' })
  const both = { type: 'http', url: 'https://a.example/mcp', command: 'uvx' } as McpServerConfig
  // The stated type wins over the command, which is then dropped.
  expect(configOf({ ...formOf(both), displayName: 'A' }, both)).not.toHaveProperty('command')
})

test('a server that is reached in another way starts anew', () => {
  const form = { ...formOf(stored), transport: 'http', url: ' https://a.example/mcp ' } as const
  const remote = configOf(form, stored)
  // `env` and `description` belonged to the local program and are gone; the name and instructions
  // survive because the form carries them.
  expect(remote).toEqual({
    type: 'http',
    url: 'https://a.example/mcp',
    displayName: 'Notes',
    instructions: 'Ask first.',
  })
  expect(configOf({ ...formOf(remote), transport: 'stdio', command: 'uvx' }, remote)).toEqual({
    command: 'uvx',
    args: [],
    displayName: 'Notes',
    instructions: 'Ask first.',
  })
})
