/**
 * Preset files as they lie on disk: each a JSON file with a picture of the same name beside it. The window and the main
 * process both get them from here, so they see the same presets.
 */
import { existsSync } from 'node:fs'
import { readFile, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { withoutByteOrderMark } from '../../common/lib/byteOrderMark.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { PresetFile } from '../../common/types/preset.ts'
import { isDeviceName } from '../kernel/files/windowsNames.ts'
import type { PresetLoadConfig } from '../kernel/settings/productModes.ts'
import type { Log } from '../observability/log.ts'

export const PRESET_LOG_SOURCE = 'host-backend'
const LARGEST_FILE = 20_000_000
/** Systems take names of 255 bytes, and a number and an ending come behind. */
const LONGEST_STEM = 200

/** The folder's preset files by name without ending. A name that begins with "_" is no preset. */
export function readPresetsFromDir(folder: string, log: Pick<Log, 'warn'>, imageFallbackDirs: string[] = []) {
  return readFiles(folder, log, imageFallbackDirs, (name) => !name.startsWith('_'))
}

/** The user's own, whose names may begin with any letter: a file that got its "_" from there is one. */
export function readUserPresets(folder: string, log: Pick<Log, 'warn'>) {
  return readFiles(folder, log, [], (name, content) => !name.startsWith('_') || isNamedAfterPreset(name, content))
}

/** How the file of a preset is called, without its ending. */
export function presetFileStem(presetName: string): string {
  const stem = presetName.replace(/[^A-Za-z0-9]/g, '_').slice(0, LONGEST_STEM)
  return isDeviceName(stem) ? `${stem}_` : stem
}

function isNamedAfterPreset(file: string, content: string): boolean {
  try {
    const preset: unknown = JSON.parse(content)
    return isRecord(preset) && typeof preset.name === 'string' && file.startsWith(presetFileStem(preset.name))
  } catch {
    return false
  }
}

async function readFiles(
  folder: string,
  log: Pick<Log, 'warn'>,
  imageFallbackDirs: string[],
  isPreset: (name: string, content: string) => boolean,
): Promise<Map<string, PresetFile>> {
  if (!existsSync(folder)) return new Map()
  const names = (await readdir(folder)).filter((name) => name.endsWith('.json')).sort()
  const files = await Promise.all(
    names.map(async (name) => {
      const key = name.slice(0, -'.json'.length)
      try {
        const content = withForwardSlashes(withoutByteOrderMark(await readBounded(join(folder, name), 'utf8')))
        if (!isPreset(name, content)) return []
        return [[key, { content, image: await readPicture(key, [folder, ...imageFallbackDirs], log) }] as const]
      } catch (error) {
        log.warn(`Skipping preset file ${join(folder, name)} that can't be read: ${error}`, PRESET_LOG_SOURCE)
        return []
      }
    }),
  )
  return new Map(files.flat())
}

/** The shipped presets of a product mode: the base ones that it wants, and its own in place of those of one name. */
export async function loadPresetFiles(config: PresetLoadConfig, log: Pick<Log, 'warn'>): Promise<PresetFile[]> {
  const [base, own] = await Promise.all([
    readPresetsFromDir(config.baseDir, log, config.imageFallbackDirs),
    readPresetsFromDir(config.modeDir, log, config.imageFallbackDirs),
  ])
  const files = new Map<string, PresetFile>()
  for (const [key, file] of base) {
    if (config.includePresets ? !config.includePresets.includes(key) : config.excludePresets.includes(key)) continue
    files.set(key, withoutVariants(key, file, config.excludeVariantBackends ?? [], log))
  }
  for (const [key, file] of own) files.set(key, file)
  return [...files.values()]
}

/**
 * Workflows may name files by Windows paths, which other systems don't understand. A chat preset is text for people and
 * models: its backslashes are meant, and so are those with which ComfyUI takes a bracket in a prompt for itself.
 */
function withForwardSlashes(text: string): string {
  if (process.platform === 'win32' || !text.includes('\\\\')) return text
  return isChatPreset(text) ? text : text.replaceAll(/\\\\(?![()])/g, '/')
}

/** All files are read at the start: one that is no preset, or a pipe that nobody writes to, must not hold it up. */
async function readBounded(path: string, encoding: BufferEncoding): Promise<string> {
  const about = await stat(path)
  if (!about.isFile() || about.size > LARGEST_FILE) throw new Error(`not a file of at most ${LARGEST_FILE} bytes`)
  return readFile(path, encoding)
}

function isChatPreset(text: string): boolean {
  try {
    const preset: unknown = JSON.parse(text)
    return isRecord(preset) && preset.type === 'chat'
  } catch {
    return false
  }
}

async function readPicture(key: string, folders: string[], log: Pick<Log, 'warn'>): Promise<string | null> {
  const candidates = folders.flatMap((folder) => ['.png', '.jpg', '.jpeg'].map((ending) => join(folder, key + ending)))
  const path = candidates.find(existsSync)
  if (!path) return null
  try {
    const mediaType = path.endsWith('.png') ? 'image/png' : 'image/jpeg'
    return `data:${mediaType};base64,${await readBounded(path, 'base64')}`
  } catch (error) {
    log.warn(`Failed to read image file ${path}: ${error}`, PRESET_LOG_SOURCE)
    return null
  }
}

/** Drops the variants that run on backends this mode leaves out; a file that loses none keeps its text. */
function withoutVariants(key: string, file: PresetFile, backends: string[], log: Pick<Log, 'warn'>): PresetFile {
  if (backends.length === 0) return file
  try {
    const preset: unknown = JSON.parse(file.content)
    if (!isRecord(preset) || preset.type !== 'comfy' || !Array.isArray(preset.variants)) return file
    const variants = preset.variants.filter(
      (variant) => !(isRecord(variant) && backends.some((name) => name === variant.backend)),
    )
    if (variants.length === preset.variants.length) return file
    return { ...file, content: JSON.stringify({ ...preset, variants }) }
  } catch (error) {
    log.warn(`Failed to filter variants for preset "${key}": ${error}`, PRESET_LOG_SOURCE)
    return file
  }
}
