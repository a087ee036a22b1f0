/**
 * Keeps ComfyUI-Manager from installing code for whoever reaches ComfyUI's port. Which file it reads hangs on its version and
 * on ComfyUI's, so the level is written into all that may count; whatever else stands there stays.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Log } from '../../../observability/log.ts'

type ManagerSecurityLevel = 'strong' | 'normal' | 'normal-' | 'weak'

const SOURCE = 'comfyui-tools'

/** `userFolder`: the one that ComfyUI is started with, where it isn't its own. */
export async function configureComfyUiManagerSecurityLevel(
  comfyUiRoot: string,
  log: Log,
  userFolder = join(comfyUiRoot, 'user'),
  level: ManagerSecurityLevel = 'strong',
): Promise<void> {
  // Beside the new folder the old one tells the Manager that ComfyUI was just updated: it would install its packages again.
  const hasNewFolder = await readFile(join(comfyUiRoot, 'folder_paths.py'), 'utf8').then(
    (code) => code.includes('get_system_user_directory'),
    () => false,
  )
  const files = [
    join(comfyUiRoot, 'custom_nodes', 'ComfyUI-Manager', 'config.ini'),
    ...(hasNewFolder ? [] : [join(userFolder, 'default', 'ComfyUI-Manager', 'config.ini')]),
    join(userFolder, '__manager', 'config.ini'),
  ]
  for (const path of files) {
    try {
      await mkdir(dirname(path), { recursive: true })
      const before = existsSync(path) ? await readFile(path, 'utf8') : ''
      await writeFile(path, withSecurityLevel(before, level))
      log.info(`Set ComfyUI-Manager security_level=${level} at ${path}`, SOURCE)
    } catch (error) {
      log.warn(`Failed to write ComfyUI-Manager config at ${path}: ${error}`, SOURCE)
    }
  }
}

/** The default section first, with one line for each of its keys; every other section as it was. */
export function withSecurityLevel(text: string, level: ManagerSecurityLevel): string {
  const entries = new Map<string, string>()
  const others: string[] = []
  let section: 'none' | 'default' | 'other' = 'none'
  for (const line of text.split(/\r?\n/)) {
    const trimmed = line.trim()
    if (trimmed.startsWith('[') && trimmed.endsWith(']')) {
      section = trimmed.toLowerCase() === '[default]' ? 'default' : 'other'
    }
    if (section === 'other') others.push(line)
    const [, key, value = ''] = /^([^=]+)=(.*)$/.exec(line) ?? []
    if (section === 'default' && key?.trim()) entries.set(key.trim().toLowerCase(), value.trim())
  }
  entries.set('security_level', level)
  const defaults = ['[default]', ...[...entries].map(([key, value]) => `${key} = ${value}`)]
  const kept = others
    .join('\n')
    .replace(/^\s*\n/, '')
    .trimEnd()
  return `${[...defaults, ...(kept ? ['', kept] : [])].join('\n')}\n`
}
