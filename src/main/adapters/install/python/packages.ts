/** Installs single packages, wheels and requirement files into the environment of a project. */
import { randomUUID } from 'node:crypto'
import { readFile, readdir, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { hasErrorCode } from '../../../../common/lib/hasErrorCode.ts'
import { withPatience } from '../../../../common/lib/patience.ts'
import { inTemporaryFolder } from '../../../kernel/files/inTemporaryFolder.ts'
import { downloadFailure, fetchInstallArtifact } from '../fetchInstallArtifact.ts'
import { saveResponse } from '../patientDownload.ts'
import { OUTLAST_NETWORK, reinstallPackages } from './environments.ts'
import { assertUv, uvOrThrow, venvFolder, type UvTools } from './uv.ts'
import { venvInterpreterPath } from './venv.ts'

interface PipOptions {
  env?: NodeJS.ProcessEnv
  /** Packages that are put in place again, though they are there. */
  reinstall?: string[]
}

/** Installs what a project needs itself. */
export async function pipInstallRequirementsFromFile(
  uv: UvTools,
  project: string,
  requirements: string,
  options: PipOptions = {},
): Promise<void> {
  await pipInstall(uv, project, ['-r', requirements], `uv.pip-req.${project}`, options)
}

/** Adds what somebody else needs, such as a plug-in: the project's own packages stay as they are, or nothing is installed. */
export async function pipInstallBeside(
  uv: UvTools,
  project: string,
  wanted: string[],
  env?: NodeJS.ProcessEnv,
): Promise<void> {
  const source = `uv.pip-beside.${project}`
  await assertUv(uv, source)
  // A bare name, beside which uv is started: it takes a path with a blank for two.
  const constraints = `constraints-${randomUUID()}.txt`
  const path = join(uv.root, project, constraints)
  try {
    const { pins, requirements } = await ownPackages(uv, project, source)
    await writeFile(path, pins.join('\n'))
    await pipInstall(uv, project, [...wanted, ...requirements, '-c', constraints], source, { env })
  } finally {
    await withPatience(() => rm(path, { force: true })).catch((error) => uv.log.warn(`${path} stays: ${error}`, source))
  }
}

/**
 * The installed versions of the packages that the project's lock names. A project without one has only its list of
 * requirements: that is asked for again with the new packages, so that what it brings along goes on fitting.
 */
async function ownPackages(uv: UvTools, project: string, source: string) {
  const lock = await readIfThere(join(uv.root, project, 'uv.lock'))
  const list = join(uv.root, project, 'requirements.txt')
  const named = lock
    ? lock.matchAll(/^name = "(.+)"$/gm)
    : ((await readIfThere(list)) ?? '').matchAll(/^([A-Za-z0-9][\w.-]*)/gm)
  const names = new Set([...named].map(([, name]) => normalizedName(name!)))
  const installed = await uvOrThrow(uv, ['pip', 'freeze', ...intoVenv(uv, project)], source, undefined, true)
  const pins = installed.split(/\r?\n/).filter((line) => {
    const [name, version] = line.split('==')
    return version !== undefined && names.has(normalizedName(name!))
  })
  return { pins, requirements: lock || names.size === 0 ? [] : ['-r', list] }
}

function readIfThere(path: string): Promise<string | undefined> {
  return readFile(path, 'utf8').catch((error: unknown) => {
    if (!hasErrorCode(error, 'ENOENT')) throw error
    return undefined
  })
}

/** One package can be written in several ways. */
function normalizedName(name: string): string {
  return name.toLowerCase().replace(/[-_.]+/g, '-')
}

/** Named outright, since an active environment of the user's would come first. */
function intoVenv(uv: UvTools, project: string): string[] {
  return ['--directory', join(uv.root, project), '--python', venvInterpreterPath(venvFolder(uv, project))]
}

async function pipInstall(
  uv: UvTools,
  project: string,
  wanted: string[],
  source: string,
  { env, reinstall = [] }: PipOptions = {},
): Promise<void> {
  await assertUv(uv, source)
  const args = ['pip', 'install', ...intoVenv(uv, project), ...wanted, ...reinstallPackages(reinstall)]
  await uvOrThrow(uv, args, source, { ...OUTLAST_NETWORK, ...env })
}

async function installWheel(uv: UvTools, project: string, wheel: string): Promise<void> {
  await pipInstall(uv, project, ['--no-deps', wheel], `uv.wheel.${project}`)
}

/** Installs every wheel that the application ships in the folder. */
export async function installExtraWheels(uv: UvTools, project: string, folder: string): Promise<void> {
  const source = `uv.wheels.${project}`
  uv.log.info(`Scanning for extra wheels in ${folder}`, source)
  const entries = await readdir(folder).catch((error: unknown) => {
    if (!hasErrorCode(error, 'ENOENT')) throw error
    uv.log.info(`No extra wheels directory found at ${folder}`, source)
    return []
  })
  const wheels = entries.filter((name) => name.endsWith('.whl'))
  uv.log.info(`Found extra wheels: ${JSON.stringify(wheels)}`, source)
  for (const wheel of wheels) await installWheel(uv, project, join(folder, wheel))
}

export async function isPackageInstalled(uv: UvTools, project: string, specifier: string): Promise<boolean> {
  const source = `uv.check-package.${project}`
  refuseUnsafePackage(specifier)
  await assertUv(uv, source)
  const name = packageName(specifier)
  uv.log.info(`Checking if package ${name} is installed`, source)
  try {
    await uvOrThrow(uv, ['pip', 'show', ...intoVenv(uv, project), name], source)
    return true
  } catch {
    uv.log.info(`Package ${name} is not installed`, source)
    return false
  }
}

export function packageName(specifier: string): string {
  if (specifier.endsWith('.whl')) return specifier.slice(specifier.lastIndexOf('/') + 1).split('-')[0] || specifier
  return specifier.split(/==|>=|<=/)[0]!.trim()
}

/** Presets name these packages, so a specifier may be neither an option of uv nor a file from an open connection. */
function refuseUnsafePackage(specifier: string): void {
  if (specifier.trim().startsWith('-'))
    throw new Error(`Refusing package "${specifier}": a package can't begin with "-"`)
  if (/\bhttp:/i.test(specifier)) throw new Error(`Refusing ${specifier}: packages are only downloaded over https`)
}

export async function installPypiPackage(
  uv: UvTools,
  project: string,
  specifier: string,
  env?: NodeJS.ProcessEnv,
): Promise<void> {
  const source = `uv.install-package.${project}`
  refuseUnsafePackage(specifier)
  await assertUv(uv, source)
  uv.log.info(`Installing package ${specifier}`, source)
  if (!specifier.startsWith('https:') || !specifier.endsWith('.whl')) {
    return pipInstallBeside(uv, project, [specifier], env)
  }
  await inTemporaryFolder('wheel', async (folder) => {
    await pipInstallBeside(uv, project, [await downloadWheel(uv, folder, specifier, source)], env)
  })
}

async function downloadWheel(uv: UvTools, folder: string, url: string, source: string): Promise<string> {
  uv.log.info(`Downloading .whl file from ${url}`, source)
  const response = await fetchInstallArtifact(url, undefined, uv.signal).catch((error: unknown) => {
    throw downloadFailure(url, error)
  })
  if (!response.ok) throw new Error(`Failed to fetch ${url}: ${response.statusText}`)
  // In an address "+" is often written otherwise, and uv reads the version in the name.
  const target = join(folder, basename(decodeURIComponent(new URL(url).pathname)))
  await saveResponse(url, response, target, { signal: uv.signal })
  return target
}

/** The packages become importable once the folder is on an interpreter's search path. */
export async function uvPipInstallToTarget(
  uv: UvTools,
  packages: string[],
  target: string,
  interpreter?: string,
): Promise<void> {
  await assertUv(uv, 'uv.pip.install')
  await uvOrThrow(
    uv,
    ['pip', 'install', ...packages, '--target', target, ...(interpreter ? ['--python', interpreter] : [])],
    'uv.pip.install',
    OUTLAST_NETWORK,
  )
}
