/**
 * Creates the environments of the Python services, tests whether they still match their lock, and provides managed
 * Python interpreters. Callers decide which operations may run at the same time.
 */
import { existsSync } from 'node:fs'
import { z } from 'zod'
import { assertUv, runUv, uvOrThrow, venvFolder, type UvTools } from './uv.ts'
import { ensureUv } from './uvRelease.ts'
import { removeBrokenVenv, venvInterpreterPath, venvIsUsable } from './venv.ts'

/** The optional dependencies of a project that select its build of torch. */
export type UvExtra = 'xpu' | 'cuda' | 'cpu'

export interface InstallOptions {
  /** Variables for uv, which win over its usual ones. */
  env?: NodeJS.ProcessEnv
  /** Leaves packages in place that the lock doesn't name. */
  inexact?: boolean
  /** Called once when uv's cache turns out to be damaged and the download begins anew. */
  onCacheCorruption?(): void
}

export async function ensureBackendVenv(uv: UvTools, project: string, env?: NodeJS.ProcessEnv): Promise<void> {
  const source = `uv.venv.${project}`
  await ensureUv(uv)
  await removeBroken(uv, project, source)
  const args = venvArguments(uv, project)
  uv.log.info(`Ensuring venv for backend: ${project} with ${JSON.stringify(args)}`, source)
  await uvOrThrow(uv, args, source, env)
}

export function installBackend(uv: UvTools, project: string, options: InstallOptions = {}): Promise<void> {
  return install(uv, project, [], `uv.sync.${project}`, options)
}

export function installBackendWithExtra(
  uv: UvTools,
  project: string,
  extra: UvExtra,
  options: InstallOptions = {},
): Promise<void> {
  return install(uv, project, ['--extra', extra], `uv.sync-extra.${project}.${extra}`, options)
}

async function install(
  uv: UvTools,
  project: string,
  extra: string[],
  source: string,
  { env, inexact, onCacheCorruption }: InstallOptions,
) {
  await ensureUv(uv)
  await removeBroken(uv, project, source)
  const sync = ['sync', '--directory', uv.root, '--project', project, ...extra, ...(inexact ? ['--inexact'] : [])]
  const venv = venvArguments(uv, project)
  uv.log.info(`Installing backend: ${project} with ${JSON.stringify(venv)} and ${JSON.stringify(sync)}`, source)
  await retryWithoutCache(uv, source, onCacheCorruption, async (noCache) => {
    await uvOrThrow(uv, venv, source, env)
    await uvOrThrow(uv, [...sync, ...noCache], source, env)
  })
}

/** Runs the work a second time past uv's cache when the first failed on a damaged one. */
export async function retryWithoutCache(
  uv: UvTools,
  source: string,
  onCacheCorruption: (() => void) | undefined,
  work: (noCache: string[]) => Promise<void>,
): Promise<void> {
  try {
    await work([])
  } catch (error) {
    if (!/hash mismatch/i.test(String(error))) throw error
    uv.log.warn('Hash mismatch detected in UV cache, retrying with --no-cache', source)
    onCacheCorruption?.()
    await work(['--no-cache'])
  }
}

function venvArguments(uv: UvTools, project: string): string[] {
  return ['venv', '--directory', uv.root, '--project', project, '--allow-existing', '--relocatable']
}

/** uv alone would keep a husk or another account's environment. */
async function removeBroken(uv: UvTools, project: string, source: string): Promise<void> {
  const venv = venvFolder(uv, project)
  if (await removeBrokenVenv(venv)) uv.log.warn(`Removed broken venv at ${venv}; it will be recreated`, source)
}

/**
 * Settles when the environment matches its lock, fails otherwise. The extra must be the one it was installed with.
 * uv isn't asked about an unusable environment: it judges the lock alone and can call a husk in sync.
 */
export async function checkBackend(
  uv: UvTools,
  project: string,
  extra?: UvExtra,
  { inexact }: Pick<InstallOptions, 'inexact'> = {},
): Promise<void> {
  const source = `uv.check.${project}`
  await assertUv(uv, source)
  const venv = venvFolder(uv, project)
  if (!existsSync(venvInterpreterPath(venv))) {
    uv.log.info(`Venv at ${venv} has no interpreter — reporting backend as not installed`, source)
    throw new Error(`Python environment for ${project} is missing its interpreter`)
  }
  if (!venvIsUsable(venv)) {
    uv.log.warn(`Venv at ${venv} is not usable by this account — reporting backend as not installed`, source)
    throw new Error(
      `Python environment for ${project} is not writable by this account, or its base Python is not readable`,
    )
  }
  await uvOrThrow(uv, checkArguments(uv, project, extra, inexact ? ['--inexact'] : []), source)
}

function checkArguments(uv: UvTools, project: string, extra: UvExtra | undefined, format: string[] = []): string[] {
  return [
    'sync',
    '--check',
    ...format,
    '--directory',
    uv.root,
    '--project',
    project,
    ...(extra ? ['--extra', extra] : []),
  ]
}

export interface BackendCheckDetails {
  /** The environment is usable, not merely present. */
  venvExists: boolean
  /** What uv would do with it. */
  action: 'create' | 'check' | 'sync' | 'update' | 'replace' | 'unknown'
  needsInstallation: boolean
  /** Usable, but not as its lock wants it. */
  envMismatch: boolean
  /** uv's; -1 without a usable environment or a readable answer. */
  exitCode: number
  jsonOutput?: unknown
  stdout?: string
  stderr?: string
}

const CheckAnswerSchema = z.object({
  sync: z.object({ action: z.enum(['create', 'check', 'sync', 'update', 'replace', 'unknown']) }),
})

/** Like `checkBackend`, but tells what is wrong; fails only when uv itself is missing. */
export async function checkBackendWithDetails(
  uv: UvTools,
  project: string,
  venv: string,
  { skipLockfileCheck = false, inexact = false } = {},
  extra?: UvExtra,
): Promise<BackendCheckDetails> {
  const source = `uv.check-details.${project}`
  await assertUv(uv, source)
  const interpreter = venvInterpreterPath(venv)
  if (!venvIsUsable(venv)) {
    const problem = existsSync(interpreter)
      ? `Virtual environment at ${venv} is not writable by this account, or its base Python is not readable.`
      : existsSync(venv)
        ? `Virtual environment directory exists at ${venv} but ${interpreter} is missing.`
        : undefined
    if (problem) uv.log.warn(problem, source)
    else uv.log.info(`Venv directory does not exist at ${venv}`, source)
    return {
      venvExists: false,
      action: 'create',
      needsInstallation: true,
      envMismatch: false,
      exitCode: -1,
      ...(problem && { stdout: `${problem}\nThe environment needs to be recreated.` }),
    }
  }
  if (skipLockfileCheck) {
    uv.log.info(`Skipping uv lockfile check for ${project} (flexible ComfyUI deps mode)`, source)
    return { venvExists: true, action: 'check', needsInstallation: false, envMismatch: false, exitCode: 0 }
  }
  try {
    const { exitCode, stdout, stderr } = await runUv(
      uv,
      checkArguments(uv, project, extra, [...(inexact ? ['--inexact'] : []), '--output-format', 'json']),
      source,
    )
    const jsonOutput = readJsonAnswer(stdout)
    const { action } = CheckAnswerSchema.parse(jsonOutput).sync
    const failed = exitCode !== 0
    return {
      venvExists: true,
      action,
      needsInstallation: failed && action === 'create',
      envMismatch: failed && action !== 'create',
      exitCode: exitCode ?? -1,
      jsonOutput,
      stdout,
      stderr,
    }
  } catch (error) {
    uv.log.error(`Failed to check backend details: ${error}`, source)
    return { venvExists: true, action: 'unknown', needsInstallation: false, envMismatch: true, exitCode: -1 }
  }
}

/** uv writes its answer as one line between others, or as the whole output. */
export function readJsonAnswer(stdout: string): unknown {
  const text = stdout.trim()
  const line = text
    .split('\n')
    .map((candidate) => candidate.trim())
    .find((candidate) => candidate.startsWith('{') && candidate.endsWith('}'))
  return JSON.parse(line ?? text)
}

/** The path of a managed interpreter; one of the system's own is never taken. */
export async function ensureManagedPython(uv: UvTools, version: string): Promise<string> {
  const source = `uv.python.${version}`
  const env = { UV_PYTHON_PREFERENCE: 'only-managed' }
  await ensureUv(uv)
  uv.log.info(`Ensuring managed CPython ${version} is installed`, source)
  await uvOrThrow(uv, ['python', 'install', version], source, env)
  const path = (await uvOrThrow(uv, ['python', 'find', version], source, env, true)).trim()
  uv.log.info(`Managed CPython ${version} interpreter resolved to: ${path}`, source)
  return path
}
