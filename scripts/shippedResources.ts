/**
 * Puts the shipped resources into the folder that the application runs with. That folder is the application's working
 * tree too, so a list of what an earlier build shipped decides what may be removed, and configuration files that the
 * application rewrites stay as they are.
 */
import { existsSync } from 'node:fs'
import { cp, mkdir, readFile, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { transformWithOxc } from 'vite'
import { BACKENDS, type Backend } from '../src/common/lib/backends.ts'

const rewrittenByTheApplication = new Set(['settings.json', 'model_config.json', 'mcp.json'])
/** Some folders below `backends/` aren't a backend's, but shared by several. */
const backends: Partial<Record<string, Backend>> = BACKENDS
/** The page for phones looks and reads as the window does, and has to do without the internet. */
const sharedWithPhonePage = {
  'tokens.css': 'src/window/assets/tokens.css',
  'letters.woff2': 'node_modules/@fontsource-variable/sofia-sans/files/sofia-sans-latin-wght-normal.woff2',
  'letters-ext.woff2': 'node_modules/@fontsource-variable/sofia-sans/files/sofia-sans-latin-ext-wght-normal.woff2',
  'marked.js': 'node_modules/marked/lib/marked.esm.js',
  'answerMarkdown.js': 'src/common/lib/answerMarkdown.ts',
}
const neverShipped = /(^|[/\\])(__pycache__|\.venv|tests|node_modules|[^/\\]*-dev\.json|[^/\\]*\.dev\.[^/\\]*)([/\\]|$)/
/** With what Python has compiled of them, or the first start of each service would wait for that. */
const packages = join('shared', 'packages')

export async function copyShippedResources(repository: string, target: string): Promise<void> {
  const shipped = new Map<string, string>()
  await collect(join(repository, 'external'), '', shipped)
  await collect(join(repository, 'modes'), 'modes', shipped)
  for (const service of await folders(join(repository, 'backends'))) {
    const { folder = service } = backends[service] ?? {}
    await collect(join(repository, 'backends', service), folder, shipped)
  }
  for (const [name, source] of Object.entries(sharedWithPhonePage)) {
    shipped.set(join(BACKENDS['home-agent-backend'].folder, 'lan', 'page', name), join(repository, source))
  }

  await mkdir(target, { recursive: true })
  const listFile = join(target, '.shipped-files')
  const before = existsSync(listFile) ? (await readFile(listFile, 'utf8')).split('\n').filter(Boolean) : []
  for (const file of before) {
    if (!shipped.has(file) && !rewrittenByTheApplication.has(file)) await rm(join(target, file), { force: true })
  }
  for (const [file, source] of shipped) {
    if (rewrittenByTheApplication.has(file) && existsSync(join(target, file))) continue
    await mkdir(dirname(join(target, file)), { recursive: true })
    if (source.endsWith('.ts')) await writeFile(join(target, file), await scriptOf(source))
    else await cp(source, join(target, file))
  }
  await writeFile(listFile, [...shipped.keys()].join('\n') + '\n')
}

/** As a browser runs it, which finds packages only beside it. */
async function scriptOf(source: string): Promise<string> {
  const { code } = await transformWithOxc(await readFile(source, 'utf8'), source, { sourcemap: false })
  return code.replace(/ from "(\w+)"/g, ' from "./$1.js"')
}

async function collect(folder: string, prefix: string, into: Map<string, string>): Promise<void> {
  if (!existsSync(folder)) return
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const source = join(entry.parentPath, entry.name)
    const name = join(prefix, relative(folder, source))
    if (entry.isFile() && (name.startsWith(packages) || !neverShipped.test(name))) into.set(name, source)
  }
}

async function folders(parent: string): Promise<string[]> {
  if (!existsSync(parent)) return []
  return (await readdir(parent, { withFileTypes: true }))
    .filter((entry) => entry.isDirectory())
    .map((entry) => entry.name)
}
