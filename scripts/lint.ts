/**
 * Checks that types can't make: who may import whom, exports that nothing imports, the format, the linter's rules, and
 * texts that the window asks for. `--fix` mends what needs no thought.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { text } from 'node:stream/consumers'
import { pathToFileURL } from 'node:url'
import type { Preset, PresetVariant } from '../src/common/types/preset.ts'
import type { SamplePrompt } from '../src/common/types/sharedUse.ts'
import { needlessExports, takeBack } from './needlessExports.ts'
import { installServicePackages } from './servicePackages.ts'

const root = join(import.meta.dirname, '..')
const source = join(root, 'src')

/** The first folder below `src` names the area; each lists the areas it may import. */
const mayImport: Record<string, string[]> = {
  common: ['common'],
  shell: ['shell', 'common'],
  window: ['window', 'common'],
  main: ['main', 'shell', 'common'],
}

/**
 * In `main` every folder is a subsystem, and none knows another: what it needs of one is handed to it. All may use the
 * kernel and the log, and name the types of what others give; these lists name what else. Only the composition and the
 * rows see everything.
 */
const mainMayImport: Record<string, string[]> = {
  adapters: ['models'],
  // A machine's policy stands in the registry of Windows.
  sharedUse: ['adapters'],
}
const seesEverything = ['rows', 'main.ts', 'application.ts', 'subsystems.ts']

/** In `window` pure code knows no store, and no store a view. Texts name the parts that they come with. */
const windowMayNotImport: Record<string, string[]> = {
  lib: ['store', 'components', 'views'],
  store: ['components', 'views'],
}

/** Their callers show English words of their own: nobody translates them. */
const keysWithoutText = new Set(['SETTINGS_MODEL_SHOW_PREVIEW', 'COM_LOAD_PRESET_DEFAULTS', 'COM_PROMPT'])

const fix = process.argv.includes('--fix')
// The services' types name what these bring.
installServicePackages()
/** Beside all that follows, as it takes some seconds. */
const services = run(join('node_modules', 'pyright', 'index.js'))
const problems = [
  ...importProblems(),
  ...headingProblems(),
  ...fieldProblems(),
  ...exportProblems(),
  ...(await textProblems()),
  ...(await phonePageProblems()),
]
for (const problem of problems) console.error(problem)

const failedTools = [
  tool('oxfmt', fix ? [] : ['--check'], 'vite.config.ts', 'vitest.config.ts'),
  tool('oxlint', fix ? ['--quiet', '--fix'] : ['--quiet']),
  await services,
].filter((passed) => !passed)

process.exitCode = problems.length + failedTools.length > 0 ? 1 : 0

async function run(program: string): Promise<boolean> {
  const child = spawn(process.execPath, [program], { cwd: root, stdio: ['ignore', 'pipe', 'inherit'] })
  const [output] = await Promise.all([text(child.stdout), once(child, 'exit')])
  if (child.exitCode !== 0) console.error(output)
  return child.exitCode === 0
}

function tool(name: string, options: string[], ...files: string[]): boolean {
  const program = join(root, 'node_modules', name, 'bin', name)
  const { status, stdout, stderr } = spawnSync(
    process.execPath,
    [program, ...options, 'src', 'tests', 'scripts', ...files],
    { cwd: root, encoding: 'utf8' },
  )
  if (status !== 0) console.error(stdout + stderr)
  return status === 0
}

function sourceFiles(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(ts|vue)$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
}

function importProblems(): string[] {
  return sourceFiles(source).flatMap((file) => {
    const [area, room] = relative(source, file).split(sep)
    const imports = readFileSync(file, 'utf8').matchAll(
      /(?:(import type )[^'"]*from|from|import)\s*\(?\s*['"](\.[^'"]+)['"]/g,
    )
    return [...imports].flatMap(([, isType, path]) => {
      const [target, targetRoom] = relative(source, join(dirname(file), path)).split(sep)
      const fits =
        !(target in mayImport) ||
        (mayImport[area].includes(target) &&
          (area !== 'main' || target !== 'main' || isNamedType(room, isType) || fitsInMain(file, room, targetRoom)) &&
          (area !== 'window' || file.endsWith('.test.ts') || !windowMayNotImport[room]?.includes(targetRoom)))
      return fits ? [] : [`${relative(root, file)}: ${area}/${room} must not import ${path}`]
    })
  })
}

/** What a file is for stands on top. An editor that adds an import puts it above, and sorting then carries the words away. */
function headingProblems(): string[] {
  const between = /^(?:import|\} from) .*\n\/\*\*(?:[^*]|\*(?!\/))*\*\/\nimport /m
  return sourceFiles(source)
    .filter((file) => between.test(readFileSync(file, 'utf8')))
    .map((file) => `${relative(root, file)}: its heading stands between imports`)
}

/** The browser writes what stands in a field to its own profile, also what was never sent, unless the field says no. */
function fieldProblems(): string[] {
  const typedInto = /<(?:textarea|input(?![^>]*\btype="(?:file|checkbox|radio|range)"))\b(?![^>]*\bautocomplete=)/
  return sourceFiles(join(source, 'window'))
    .filter((file) => file.endsWith('.vue') && typedInto.test(readFileSync(file, 'utf8')))
    .map((file) => `${relative(root, file)}: a field without autocomplete="off"`)
}

/** The kernel stands below the others. */
function isNamedType(room: string, isType: string | undefined): boolean {
  return isType !== undefined && room !== 'kernel' && room !== 'observability'
}

/** `--fix` takes the `export` away. */
function exportProblems(): string[] {
  const configurations = ['vite.config.ts', 'vitest.config.ts'].map((name) => join(root, name))
  const folders = ['src', 'tests', 'scripts'].flatMap((name) => sourceFiles(join(root, name)))
  const needless = needlessExports([...folders, ...configurations]).filter(({ file }) => !configurations.includes(file))
  if (fix) takeBack(needless)
  return fix ? [] : needless.map(({ file, name }) => `${relative(root, file)}: nothing imports ${name}`)
}

function fitsInMain(file: string, room: string, target: string): boolean {
  if (room === target || seesEverything.includes(room) || file.endsWith('.test.ts')) return true
  return ['kernel', 'observability', ...(mainMayImport[room] ?? [])].includes(target)
}

/**
 * Interface texts that are asked for (`t('KEY')`, `findText('KEY')`, the product modes' `ui` records) and not written in
 * English, keys that two parts of the window have, and language files that lack texts, or have unknown keys or other
 * placeholders than the English text beside them.
 */
async function textProblems(): Promise<string[]> {
  const languages = join(source, 'window', 'i18n')
  const parts = readdirSync(languages, { withFileTypes: true }).filter((entry) => entry.isDirectory())
  const folders = [languages, ...parts.map(({ name }) => join(languages, name))]
  const owners = new Map<string, string>()
  const problems: string[] = []
  for (const folder of folders) {
    const hasFile = existsSync(join(folder, 'en-US.json'))
    const english = hasFile ? readTexts(join(folder, 'en-US.json')) : shippedTexts()
    for (const key of Object.keys(english)) {
      if (owners.has(key)) problems.push(`${relative(root, folder)}: ${key} is also in ${owners.get(key)}`)
      owners.set(key, relative(root, folder))
    }
    for (const name of readdirSync(languages).filter((file) => file.endsWith('.json'))) {
      if (name === 'en-US.json' && !hasFile) continue
      const texts = existsSync(join(folder, name)) ? readTexts(join(folder, name)) : {}
      const untranslated = Object.keys(english).filter((key) => !Object.hasOwn(texts, key))
      if (untranslated.length > 0)
        problems.push(`${relative(root, join(folder, name))}: lacks ${untranslated.join(', ')}`)
      for (const [key, text] of Object.entries(texts)) {
        if (Object.hasOwn(english, key) && placeholders(text) === placeholders(english[key])) continue
        problems.push(
          `${relative(root, join(folder, name))}: ${key} is unknown or has other placeholders than in en-US`,
        )
      }
    }
  }
  const asked = [...askedTexts(), ...productModeTexts()]
  const missing = asked
    .filter(({ key }) => !owners.has(key) && !keysWithoutText.has(key))
    .map(({ key, file }) => `${relative(root, file)}: en-US has no text for ${key}`)
  const first = filesOfFirstView()
  const late = asked
    .filter(({ key, file }) => first.has(file) && (owners.get(key) ?? languages) !== relative(root, languages))
    .map(({ key, file }) => `${relative(root, file)}: belongs to the first view, and ${key} comes later`)
  return [...missing, ...late, ...problems]
}

/** Whatever the window's first script imports, whose texts have to come with it. */
function filesOfFirstView(): Set<string> {
  const files = new Set([join(source, 'window', 'main.ts')])
  for (const file of files) {
    const imports = readFileSync(file, 'utf8').matchAll(/^(?:import|export) (?!type )(?:[^'";]*? from )?'(\.[^']+)'/gm)
    for (const [, path] of imports) if (/\.(ts|vue)$/.test(path)) files.add(join(dirname(file), path))
  }
  return files
}

function askedTexts(): { key: string; file: string }[] {
  return sourceFiles(join(source, 'window')).flatMap((file) =>
    [...readFileSync(file, 'utf8').matchAll(/\b(?:t|findText)\(\s*'([A-Z][A-Z0-9_]*)'/g)].map(([, key]) => ({
      key,
      file,
    })),
  )
}

function productModeTexts(): { key: string; file: string }[] {
  const modes = join(root, 'modes')
  const files = existsSync(modes)
    ? readdirSync(modes)
        .map((name) => join(modes, name, 'mode.json'))
        .filter((file) => existsSync(file))
    : []
  return files.flatMap((file) => textsIn(JSON.parse(readFileSync(file, 'utf8')).ui?.i18n).map((key) => ({ key, file })))
}

/** Texts of the page for phones that one of the window's languages lacks, or has with other placeholders. */
async function phonePageProblems(): Promise<string[]> {
  const page = join(root, 'backends', 'home-agent-backend', 'lan', 'page')
  const { TEXTS } = (await import(pathToFileURL(join(page, 'texts.js')).href)) as {
    TEXTS: Record<string, Record<string, string>>
  }
  const read = (name: string) => readFileSync(join(page, name), 'utf8')
  const code = readdirSync(page).filter((name) => name.endsWith('.js'))
  const [body] = /<body>[^]*?<svg class="sprite"/.exec(read('index.html'))!
  const said = [
    ...body.matchAll(/>([^<>]*[a-z]{2}[^<>]*)</g),
    ...body.matchAll(/(?:aria-label|placeholder)="([^"]+)"/g),
    ...code.flatMap((name) => [...read(name).matchAll(/\bt\('([^']+)'/g)]),
  ].map(([, text]) => text)
  const wanted = new Set(said.filter((text) => !/^(Zembrix ?|home agent|\/\w+)$/.test(text)))
  const languages = readdirSync(join(source, 'window', 'i18n')).filter((name) => /^(?!en-US).*\.json$/.test(name))
  return languages.flatMap((file) => {
    const language = file.slice(0, -'.json'.length)
    const lacks = (text: string) => placeholders(TEXTS[language]?.[text] ?? '{}') !== placeholders(text)
    return [...wanted].filter(lacks).map((text) => `${relative(root, page)}: ${language} lacks “${text}”`)
  })
}

/** What presets, demo profiles and MCP servers say, under the keys of i18n/presets: the English stands in their own files. */
function shippedTexts(): Record<string, string> {
  const presets = readModes<ShippedPreset>(/presets[\\/][^_].*\.json$/)
  const profiles = readModes<{ samplePrompts?: SamplePrompt[] }>(/_profile\.json$/)
  const variants = presets.flatMap((preset) => preset.variants ?? [])
  const { mcpServers } = JSON.parse(readFileSync(join(root, 'external', 'mcp.json'), 'utf8'))
  const words = [
    ...Object.values<{ description?: string }>(mcpServers).map((server) => server.description),
    ...[...presets, ...variants.map(({ overrides }) => overrides ?? {})].map((preset) => [
      preset.description,
      preset.extendedDescription,
      preset.tags,
    ]),
    ...variants.map((variant) => variant.displayName ?? variant.name),
    ...profiles
      .flatMap((profile) => profile.samplePrompts ?? [])
      .map((sample) => [sample.title, sample.description, sample.mode === 'chat' && sample.prompt]),
  ]
  const keys = [...presets.map(({ name }) => `@${name}`), ...textsIn(words).map((text) => `#${text}`)]
  return Object.fromEntries(keys.map((key) => [key, key]))
}

type ShippedPreset = Pick<Preset, 'name'> & PresetWords & { variants?: (PresetVariant & { overrides?: PresetWords })[] }
type PresetWords = Partial<Pick<Preset, 'description' | 'extendedDescription' | 'tags'>>

function readModes<Content>(pattern: RegExp): Content[] {
  const modes = join(root, 'modes')
  return readdirSync(modes, { recursive: true, encoding: 'utf8' })
    .filter((name) => pattern.test(name))
    .map((name) => JSON.parse(readFileSync(join(modes, name), 'utf8')))
}

/** Every text of a record, at any depth. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : []
}

function readTexts(file: string): Record<string, string> {
  return JSON.parse(readFileSync(file, 'utf8'))
}

function placeholders(text: string): string {
  return (text.match(/\{\w+\}|[{}]/g) ?? []).sort().join()
}
