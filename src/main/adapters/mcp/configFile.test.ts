/*
 * Tests the MCP config file and the detection of the computer maker's server together, on a real
 * `mcp.json` in a temporary folder. The tests write and read that file directly, past the config
 * object, to see what is really on disk. Detection gets a fake registry and a fake file check, and
 * in one test a shell script takes the place of the registry program.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, test } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { McpServerConfig } from '../../../common/types/mcp.ts'
import { detectAndRegisterAutoMcpServers, oskirRule, readRegistryDefaultString } from './autoDetection.ts'
import { createMcpConfigFile } from './configFile.ts'

const log = { info() {}, warn() {}, error() {} }
let path: string
/**
 * The path is passed as a function because it has no value yet: `beforeEach` sets a new one for
 * each test, and the config object asks for it at every operation.
 */
const config = createMcpConfigFile({ getMcpConfigPath: () => path, log })
const stored = () => JSON.parse(readFileSync(path, 'utf8'))
const store = (document: unknown) => writeFileSync(path, JSON.stringify(document))

beforeEach(() => {
  path = join(temporaryFolder(), 'mcp.json')
})

test('the first server makes the file, in a form that people can edit', () => {
  // Reading never makes the file; only the addition below does.
  expect(() => config.loadMcpServers()).toThrow(`MCP config file not found: ${path}`)
  config.addMcpServer('zeit', { command: 'uvx', displayName: 'Zeit für Tee' })
  // The exact text is compared: two spaces of indentation, umlauts unescaped and no line break at
  // the end.
  expect(readFileSync(path, 'utf8')).toBe(`{
  "mcpServers": {
    "zeit": {
      "command": "uvx",
      "displayName": "Zeit für Tee"
    }
  }
}`)
})

test('a change leaves everything else as somebody wrote it', () => {
  const files = { command: 'node', args: ['a b'], cwd: '/srv', env: { KEY: '1' } }
  store({ $schema: 'x', mcpServers: { files, old: { url: 'http://a' } } })
  config.updateMcpServer('old', { type: 'http', url: 'http://b' })
  config.addMcpServer('new', { command: 'new' })
  config.removeMcpServer('old')
  expect(stored()).toEqual({ $schema: 'x', mcpServers: { files, new: { command: 'new' } } })
  expect(() => config.addMcpServer('new', { command: 'x' })).toThrow('MCP server with ID "new" already exists')
  // Every object inherits `toString`, so a lookup that didn't ask for own keys would take it for a
  // server.
  for (const refused of [
    () => config.getMcpServerConfig('old'),
    () => config.updateMcpServer('toString', { command: 'x' }),
    () => config.removeMcpServer('old'),
  ]) {
    expect(refused).toThrow(/^MCP server with ID "(old|toString)" not found$/)
  }
})

// The first text fails in the JSON parser because of its trailing comma. The other two parse, but
// lack an object under `mcpServers`.
test.each([
  ['{"mcpServers": {},}', /^Failed to parse MCP config file: .*mcp\.json\. \S/],
  ['null', /Missing or invalid 'mcpServers' field\.$/],
  ['{"mcpServers": []}', /^Invalid MCP config file: /],
])('a file that holds %s is refused and stays as it is', (text, message) => {
  writeFileSync(path, text)
  expect(() => config.loadMcpServers()).toThrow(message)
  // Adding begins a new document only when there is no file. Doing so for an unreadable one would
  // overwrite what somebody wrote by hand.
  expect(() => config.addMcpServer('a', { command: 'a' })).toThrow(message)
  expect(readFileSync(path, 'utf8')).toBe(text)
})

describe("the computer maker's own server", () => {
  const found = String.raw`C:\Program Files\WindowsApps\OskirIncorporated.OskirMCPService_2.0\service.exe`
  const asked: string[] = []
  // Only HKLM knows the program, so the rule has to go on after HKCU answers nothing.
  const rule = oskirRule(
    'win32',
    async (hive) => {
      asked.push(hive)
      return hive === 'HKLM' ? found : undefined
    },
    (file) => file === found,
  )
  const detect = (dismissed: string[] = [], rules = [rule]) =>
    detectAndRegisterAutoMcpServers(config, dismissed, log, rules)

  test('is added once, and only where it is', async () => {
    expect(await detect([], [oskirRule('linux')])).toEqual([])
    expect(await detect(['oskir-mcp-server'])).toEqual([])
    // Neither the wrong platform nor a dismissed rule may leave a file behind, not even an empty
    // list.
    expect(() => stored()).toThrow('ENOENT')
    expect(await detect()).toEqual([{ id: 'oskir-mcp-server', action: 'added' }])
    // `asked` is shared by the tests of this group and keeps growing, so only its last two entries
    // are compared.
    expect(asked.slice(-2)).toEqual(['HKCU', 'HKLM'])
    // The stored command is the one found, so nothing changes.
    expect(await detect()).toEqual([])
    const entry: McpServerConfig = { type: 'stdio', displayName: 'Oskir MCP', command: found }
    expect(stored()).toEqual({ mcpServers: { 'oskir-mcp-server': entry } })
  })

  test.skipIf(process.platform === 'win32').each(['(Default)', '(Standard)', '(par défaut)'])(
    'is found where its registry value is called %s',
    async (name) => {
      const reg = join(temporaryFolder(), 'reg')
      // The quoted END keeps the shell from touching the backslashes. The path contains a space,
      // so the value must be taken to the end of its line.
      writeFileSync(
        reg,
        `#!/bin/sh\ncat <<'END'\n\nHKEY_CURRENT_USER\\Software\n    ${name}    REG_SZ    ${found}\n\nEND\n`,
        { mode: 0o755 },
      )
      expect(await readRegistryDefaultString('HKCU', 'Software', reg)).toBe(found)
    },
  )

  // The first command is the same package in an older folder, in capitals, and is replaced because
  // ownership ignores case. The second lies outside the package folder, so it counts as the user's
  // own and stays.
  test.each([
    [found.replace('2.0', '1.9').toUpperCase(), found],
    [String.raw`C:\mine\service.exe`, String.raw`C:\mine\service.exe`],
  ])('with the command %s has %s after an update', async (before, after) => {
    store({ mcpServers: { 'oskir-mcp-server': { command: before, env: { A: '1' } } } })
    await detect()
    // A refresh also adds the type and the display name, so only the command and the preserved
    // `env` are compared.
    expect(stored().mcpServers['oskir-mcp-server']).toMatchObject({ command: after, env: { A: '1' } })
  })
})
