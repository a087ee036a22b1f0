/**
 * Creates the environments of the Python services, tests whether they still match their lock, and provides managed
 * Python interpreters. Callers decide which operations may run at the same time.
 */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { damagedPackages } from './damagedPackages.ts'
import { assertUv, runUv, uvOrThrow, uvOutputs, venvFolder, type UvTools } from './uv.ts'
import { ensureUv } from './uvRelease.ts'
import { removeBrokenVenv, venvInterpreterPath, venvIsUsable } from './venv.ts'

/** The optional dependencies of a project that select its build of torch. */
export type UvExtra = 'xpu' | 'cuda' | 'cpu'

interface InstallOptions {
  /** Variables for uv, which win over its usual ones. */
  env?: NodeJS.ProcessEnv
  /** Leaves packages in place that the lock doesn't name. */
  inexact?: boolean
}

export async function ensureBackendVenv(uv: UvTools, project: string, env?: NodeJS.ProcessEnv): Promise<void> {
  const source = `uv.venv.${project}`
  await ensureUv(uv)
  await removeBroken(uv, project, source)
  const args = venvArguments(uv, project)
  uv.log.info(`Ensuring venv for backend: ${project} with ${JSON.stringify(args)}`, source)
  await uvOrThrow(uv, args, source, { ...OUTLAST_NETWORK, ...env })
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

/** A network that is away for twenty seconds doesn't end an installation. Checks keep uv's own, shorter patience. */
export const OUTLAST_NETWORK = { UV_HTTP_RETRIES: '6' }

async function install(
  uv: UvTools,
  project: string,
  extra: string[],
  source: string,
  { env, inexact }: InstallOptions,
) {
  await ensureUv(uv)
  await removeBroken(uv, project, source)
  const sync = ['sync', '--directory', uv.root, '--project', project, ...extra, ...(inexact ? ['--inexact'] : [])]
  const venv = venvArguments(uv, project)
  uv.log.info(`Installing backend: ${project} with ${JSON.stringify(venv)} and ${JSON.stringify(sync)}`, source)
  const patient = { ...OUTLAST_NETWORK, ...env }
  const isNew = !existsSync(venvFolder(uv, project))
  await uvOrThrow(uv, venv, source, patient)
  const { stderr } = await uvOutputs(uv, sync, source, patient).catch(async (error: unknown) => {
    if (!String(error).includes('Failed to parse `uv.lock`')) throw error
    uv.log.warn('uv.lock is damaged, as a full disk leaves it; it is written anew', source)
    await rm(join(uv.root, project, 'uv.lock'))
    return uvOutputs(uv, sync, source, patient)
  })
  // Only now: a new environment has files from uv's cache, too. Those just downloaded are whole, and looking takes long.
  const damaged = isNew && hasDownloadedAll(stderr) ? [] : await damagedPackages(uv, venvFolder(uv, project))
  if (damaged.length > 0) {
    uv.log.warn(`Fetching damaged packages anew: ${damaged.join(', ')}`, source)
    await uvOrThrow(uv, [...sync, ...reinstallPackages(damaged)], source, patient)
  }
  await pruneCache(uv)
}

/** uv tells how many packages it has prepared and how many it has installed; those from its cache were ready. */
function hasDownloadedAll(told: string): boolean {
  const [prepared, installed] = ['Prepared', 'Installed'].map(
    (word) => new RegExp(`^${word} (\\d+)`, 'm').exec(told)?.[1],
  )
  return prepared === installed
}

export function reinstallPackages(packages: string[]): string[] {
  return packages.flatMap((name) => ['--reinstall-package', name])
}

/** What no environment can use any more, such as another version's packages, would only grow. */
async function pruneCache(uv: UvTools): Promise<void> {
  // While another installation uses the cache it can't be done, and the last one does it.
  const env = { UV_LOCK_TIMEOUT: '1' }
  await uvOrThrow(uv, ['cache', 'prune'], 'uv.cache', env).catch((error) =>
    uv.log.info(`uv's cache stays as it is: ${error}`, 'uv.cache'),
  )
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
  /** What uv would do with it; "check" also stands for bringing its packages up to date. */
  action: 'create' | 'check' | 'replace' | 'unknown'
  needsInstallation: boolean
  /** Usable, but not as its lock wants it. False when uv couldn't tell, as without a network. */
  envMismatch: boolean
  /** uv's; -1 without a usable environment or a readable answer. */
  exitCode: number
  jsonOutput?: unknown
  stdout?: string
  stderr?: string
}

const CheckAnswerSchema = z.object({
  sync: z.object({ action: z.enum(['create', 'check', 'replace']) }),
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
    const jsonOutput: unknown = JSON.parse(stdout)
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
    uv.log.warn(`uv can't tell whether ${project} is as its lock wants it: ${error}`, source)
    return { venvExists: true, action: 'unknown', needsInstallation: false, envMismatch: false, exitCode: -1 }
  }
}

/** The path of a managed interpreter; one of the system's own is never taken. */
export async function ensureManagedPython(uv: UvTools, version: string): Promise<string> {
  const source = `uv.python.${version}`
  const env = { ...OUTLAST_NETWORK, UV_PYTHON_PREFERENCE: 'only-managed' }
  await ensureUv(uv)
  uv.log.info(`Ensuring managed CPython ${version} is installed`, source)
  await uvOrThrow(uv, ['python', 'install', version], source, env)
  const path = (await uvOrThrow(uv, ['python', 'find', version], source, env, true)).trim()
  uv.log.info(`Managed CPython ${version} interpreter resolved to: ${path}`, source)
  return path
}
