/**
 * Builds the application as its users get it: the window, the bridge script and the main process in `dist/`, the
 * shipped resources in `release/resources/`. In the resources folder only the files that the build itself put there are
 * replaced, since the application keeps models and settings beside them.
 */
import { execFileSync } from 'node:child_process'
import { copyFile, readFile, writeFile } from 'node:fs/promises'
import { builtinModules } from 'node:module'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { build, type InlineConfig, type Plugin } from 'vite'
import { placeUv } from '../src/main/adapters/install/python/uvRelease.ts'
import { clearBuild } from './oldBuild.ts'
import { installServicePackages } from './servicePackages.ts'
import { copyShippedResources } from './shippedResources.ts'

const root = join(import.meta.dirname, '..')
const dist = join(root, 'dist')
const resources = join(root, 'release', 'resources')
const { values: options } = parseArgs({ options: { uv: { type: 'string' } } })

/** The first two find files of their own beside them; no agent here calls the others. */
const largePackages = ['@silvia-odwyer/photon-node', 'just-bash', '@google/genai', '@mistralai/mistralai']

/** For a terminal and its plug-ins, which no agent here has. Without them the agent runtime loads in half the time. */
const unusedPackages = {
  'jiti/static': 'data:text/javascript,export let createJiti',
  'cli-highlight': 'data:text/javascript,export let highlight, supportsLanguage',
}

/** The window opens without them. */
const laterPackages = /node_modules.(ai|@ai-sdk|@mariozechner|@modelcontextprotocol|undici)\b/

const openQuickly: Plugin = {
  name: 'open-quickly',
  generateBundle(_options, bundle) {
    const start = Object.values(bundle).find((file) => file.type === 'chunk' && file.name === 'application')
    const tooEarly = start?.type === 'chunk' && start.moduleIds.find((id) => laterPackages.test(id))
    if (tooEarly) this.error(`The window would open later for ${tooEarly}: import what needs it with import()`)
  },
}

const buildInfo = JSON.stringify({
  productVersion: JSON.parse(await readFile(join(root, 'package.json'), 'utf8')).version,
  gitCommit: git('rev-parse', 'HEAD'),
  gitTag: git('describe', '--tags', '--exact-match'),
  platformTitle: process.env.ZMBX_PLATFORM_TITLE || undefined,
  debugToolsEnabled: process.env.ZMBX_DEBUG_TOOLS === 'true',
})

installServicePackages()
await clearBuild(dist)
await Promise.all([
  build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' }),
  build(script('src/shell/page/bridge.ts', 'bridge.js')),
  build(nodeProgram({ main: 'src/main/main.ts' })),
  build(nodeProgram({ retrievalWorker: 'src/main/rag/worker.ts' })),
  build(nodeProgram({ agentWorker: 'src/main/agent/toolbox/worker.ts' })),
  copyFile(join(root, 'src/shell/browser/headStart.sh'), join(dist, 'headStart.sh')),
  copyShippedResources(root, resources),
])
if (options.uv) await placeUv(options.uv, resources)
await writeFile(join(dist, 'package.json'), '{ "type": "module" }\n')

/** A page script in one file, run before the document's own code. */
function script(entry: string, fileName: string): InlineConfig {
  return {
    ...withoutWindow(),
    build: {
      outDir: dist,
      emptyOutDir: false,
      target: 'chrome130',
      lib: { entry: join(root, entry), formats: ['iife'], name: 'zembrixBridge', fileName: () => fileName },
    },
  }
}

/** Programs for Node.js with their libraries inside, so that starting reads a few files, not thousands. */
function nodeProgram(input: Record<string, string>): InlineConfig {
  return {
    ...withoutWindow(),
    plugins: [openQuickly],
    resolve: { alias: unusedPackages },
    ssr: { noExternal: true, external: [...builtinModules, ...largePackages] },
    build: {
      ssr: true,
      outDir: dist,
      emptyOutDir: false,
      target: 'node24',
      minify: false,
      sourcemap: true,
      chunkSizeWarningLimit: Infinity,
      rolldownOptions: {
        input,
        // What the start needs lies in one file: each further one costs the user a moment.
        preserveEntrySignatures: 'allow-extension',
        output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' },
      },
    },
  }
}

/** What is built beside the window, and not by its configuration. */
function withoutWindow(): InlineConfig {
  return {
    configFile: false,
    root,
    logLevel: 'warn',
    publicDir: false,
    define: { 'process.env.ZMBX_BUILD_INFO': JSON.stringify(buildInfo) },
  }
}

function git(...args: string[]): string {
  try {
    return execFileSync('git', args, { cwd: root, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim()
  } catch {
    return ''
  }
}
