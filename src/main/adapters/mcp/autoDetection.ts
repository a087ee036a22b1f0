/**
 * Adds the computer maker's own MCP server to the list, and follows it when an update moves it to another folder. What the
 * user has changed or removed stays as they left it.
 */
import { existsSync } from 'node:fs'
import type { McpServerConfig } from '../../../common/types/mcp.ts'
import type { Log } from '../../observability/log.ts'
import { runCommand } from '../install/processes/osProcessHelper.ts'
import { hasServer, type McpConfigFile, type McpServers } from './configFile.ts'

type ProgramEntry = Extract<McpServerConfig, { command: string }>

interface AutoDetectRule {
  /** Also the id of the server that it adds. */
  id: string
  /** Whether the rule has written this command itself. */
  ownsCommand(command: string): boolean
  match(): Promise<ProgramEntry | undefined>
}

interface AutoDetectChange {
  id: string
  action: 'added' | 'refreshed'
}

/** The default value of a key; nothing when there is none. */
type ReadRegistryDefault = (hive: 'HKCU' | 'HKLM', key: string) => Promise<string | undefined>

const SERVICE_KEY = String.raw`Software\Microsoft\Windows\CurrentVersion\App Paths\OskirMCPService.exe`
const PACKAGE_FOLDER = String.raw`\windowsapps\OskirIncorporated.OskirMCPService`.toLowerCase()
const REGISTRY_TIMEOUT_MS = 5000

export function oskirRule(
  platform: NodeJS.Platform = process.platform,
  readDefault: ReadRegistryDefault = readRegistryDefaultString,
  exists: (path: string) => boolean = existsSync,
): AutoDetectRule {
  return {
    id: 'oskir-mcp-server',
    ownsCommand: (command) => command.toLowerCase().includes(PACKAGE_FOLDER),
    async match() {
      if (platform !== 'win32') return undefined
      const command = (await readDefault('HKCU', SERVICE_KEY)) ?? (await readDefault('HKLM', SERVICE_KEY))
      if (command === undefined || !exists(command)) return undefined
      return { type: 'stdio', displayName: 'Oskir MCP', command }
    },
  }
}

const AUTO_DETECT_RULES: readonly AutoDetectRule[] = [oskirRule()]

export function isAutoDetectId(id: string): boolean {
  return AUTO_DETECT_RULES.some((rule) => rule.id === id)
}

/** Looking takes a moment; the file is read and written in one go after it. */
export async function detectAndRegisterAutoMcpServers(
  config: Pick<McpConfigFile, 'changeMcpServers'>,
  dismissed: readonly string[],
  log: Log,
  rules = AUTO_DETECT_RULES,
): Promise<AutoDetectChange[]> {
  const active = rules.filter(({ id }) => !dismissed.includes(id))
  const found = await Promise.all(active.map(async (rule) => ({ rule, entry: await rule.match() })))
  const changes: AutoDetectChange[] = []
  if (found.every(({ entry }) => entry === undefined)) return changes
  config.changeMcpServers((servers) => {
    let changed: McpServers = servers
    for (const { rule, entry } of found) {
      const next = entry && withDetected(changed, rule, entry)
      if (!next) continue
      changes.push({ id: rule.id, action: hasServer(changed, rule.id) ? 'refreshed' : 'added' })
      changed = { ...changed, [rule.id]: next }
    }
    return changes.length > 0 ? changed : undefined
  })
  for (const { id, action } of changes) log.info(`MCP auto-detect ${action}: ${id}`, 'mcp')
  return changes
}

function withDetected(servers: McpServers, rule: AutoDetectRule, found: ProgramEntry): McpServerConfig | undefined {
  if (!hasServer(servers, rule.id)) return found
  const existing = servers[rule.id]
  const isOwn = 'command' in existing && typeof existing.command === 'string' && rule.ownsCommand(existing.command)
  return isOwn && existing.command !== found.command ? { ...existing, ...found } : undefined
}

export async function readRegistryDefaultString(
  hive: 'HKCU' | 'HKLM',
  key: string,
  program = 'reg.exe',
): Promise<string | undefined> {
  try {
    const query = ['query', `${hive}\\${key}`, '/ve']
    const { stdout } = await runCommand(program, query, { timeoutMs: REGISTRY_TIMEOUT_MS })
    // Its name is in the language of Windows.
    return /^[ \t]*\([^)]+\)[ \t]+REG_(?:EXPAND_)?SZ[ \t]+(.*\S)[ \t\r]*$/m.exec(stdout)?.[1]
  } catch {
    return undefined
  }
}
