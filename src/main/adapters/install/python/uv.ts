/** Runs uv, the tool that makes the Python environments, and judges how a run ended. */
import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { JUST_UNPACKED, withPatience } from '../../../../common/lib/patience.ts'
import { succeeds } from '../../../../common/lib/succeeds.ts'
import { killTree } from '../../../kernel/processes/processTree.ts'
import type { Log } from '../../../observability/log.ts'
import { spawnProcessAsync } from '../processes/osProcessHelper.ts'
import { spawnOwned } from '../processes/ownedProcesses.ts'
import { createPackageDownloads, type OnDownload } from './packageDownloads.ts'
import { uvEnvironment } from './uvEnvironment.ts'

/** Where uv and the projects are. A project is a folder below the root; its environment is `.venv` inside it. */
export interface UvTools {
  root: string
  /** The folder of shipped tools. */
  tools: string
  log: Log
  /** True when all accounts of the machine share one tree. */
  isSharedInstall(): boolean
  /** Ends a run that is under way. */
  signal?: AbortSignal
  /** Hears how far the download of packages is, in bytes. */
  onDownload?: OnDownload
}

interface UvResult {
  exitCode: number | null
  stdout: string
  stderr: string
}

/** The executable keeps this name on every platform. */
export function uvPath(uv: Pick<UvTools, 'tools'>): string {
  return join(uv.tools, 'uv.exe')
}

/** uv keeps the interpreters here that it has fetched for the application. */
export function pythonsFolder(uv: Pick<UvTools, 'root'>): string {
  return join(uv.root, 'python-interpreter')
}

export function venvFolder(uv: Pick<UvTools, 'root'>, project: string): string {
  return join(uv.root, project, '.venv')
}

export async function hasUv(uv: Pick<UvTools, 'tools'>): Promise<boolean> {
  return succeeds(access(uvPath(uv), process.platform === 'win32' ? constants.F_OK : constants.X_OK))
}

export async function assertUv(uv: UvTools, source: string): Promise<void> {
  if (await hasUv(uv)) return uv.log.info(`Found UV executable at ${uvPath(uv)}`, source)
  uv.log.error(`UV executable not found at ${uvPath(uv)}`, source)
  throw new Error('UV executable not found')
}

/** Fails only when uv can't be started; an exit code is an answer. */
export function runUv(
  uv: UvTools,
  args: string[],
  source: string,
  env?: NodeJS.ProcessEnv,
  quiet = false,
): Promise<UvResult> {
  uv.log.info(`Spawning UV process with command: ${args.join(' ')}`, source)
  return new Promise((resolve, reject) => {
    const child = spawnOwned(uvPath(uv), args, {
      owner: source,
      env: uvEnvironment(uv, env),
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const output = { stdout: '', stderr: '' }
    const over = new AbortController()
    const downloads = uv.onDownload && createPackageDownloads(uv.onDownload, () => cacheSize(uv), over.signal)
    for (const name of ['stdout', 'stderr'] as const) {
      child[name]!.setEncoding('utf8').on('data', (text: string) => (output[name] += text))
      // It tells everything on its error output, also that all is well.
      if (quiet) continue
      createInterface({ input: child[name]! }).on('line', (line) => {
        if (line.trim()) uv.log.info(`uv: ${line.trimEnd()}`, source)
        downloads?.hear(line)
      })
    }
    child.once('error', (error) => {
      over.abort()
      uv.log.error(`UV process failed to start: ${error.message}`, source)
      reject(error)
    })
    const kill = () => killTree(child)
    if (uv.signal?.aborted) kill()
    else uv.signal?.addEventListener('abort', kill, { once: true })
    child.once('close', (exitCode, signal) => {
      over.abort()
      uv.signal?.removeEventListener('abort', kill)
      // As a system does that runs out of memory. What it has written until then gives no reason.
      if (signal) output.stderr += `\nerror: uv was ended by ${signal}`
      resolve({ exitCode, ...output })
    })
  })
}

/** In bytes; what can't be told is taken for nothing. */
export async function cacheSize(uv: UvTools): Promise<number> {
  const env = uvEnvironment(uv)
  return Number(await spawnProcessAsync(uvPath(uv), ['cache', 'size'], { env }).catch(() => 0)) || 0
}

/** Gives the standard output of a run that exits with 0; any other end fails with uv's own words. */
export async function uvOrThrow(...run: Parameters<typeof runUv>): Promise<string> {
  return (await uvOutputs(...run)).stdout
}

/** As Windows tells in every language that another program has a file open. Elsewhere the number is that of a lost connection. */
const HELD = /(?<!Broken pipe )\(os error 32\)/

/** The same with what uv has told meanwhile. It has no patience with a virus scanner that looks at its new files. */
export function uvOutputs(...run: Parameters<typeof runUv>): Promise<UvResult> {
  return withPatience(() => runWhole(...run), { ...JUST_UNPACKED, refusals: ['EBUSY'] })
}

/** A package that arrives damaged is fetched once more. */
async function runWhole(
  uv: UvTools,
  args: string[],
  source: string,
  env?: NodeJS.ProcessEnv,
  quiet = false,
): Promise<UvResult> {
  const run = () => runUv(uv, args, source, env, quiet)
  const first = await run()
  const result = /hash mismatch/i.test(first.stderr) ? await run() : first
  const { exitCode, stdout, stderr } = result
  if (exitCode === 0) {
    uv.log.info('UV process completed successfully', source)
    return result
  }
  uv.log.error(`UV process exited with code ${exitCode}`, source)
  const error = new Error(stderr.trim() || stdout.trim() || `UV process exited with code ${exitCode}`)
  throw HELD.test(stderr) ? Object.assign(error, { code: 'EBUSY' }) : error
}
