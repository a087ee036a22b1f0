/** Installs single packages, wheels and requirement files into the environment of a project. */
import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { hasErrorCode } from '../../../../common/lib/hasErrorCode.ts'
import { retryWithoutCache, type InstallOptions } from './environments.ts'
import { assertUv, uvOrThrow, type UvTools } from './uv.ts'

export async function pipInstallRequirementsFromFile(
  uv: UvTools,
  project: string,
  requirements: string,
  { env, onCacheCorruption, reinstall = [] }: InstallOptions & { reinstall?: string[] } = {},
): Promise<void> {
  const source = `uv.pip-req.${project}`
  await assertUv(uv, source)
  const args = [
    'pip',
    'install',
    '--directory',
    join(uv.root, project),
    '-r',
    requirements,
    ...reinstall.flatMap((name) => ['--reinstall-package', name]),
  ]
  uv.log.info(`pip install -r via uv: ${JSON.stringify(args)}`, source)
  await retryWithoutCache(uv, source, onCacheCorruption, async (noCache) => {
    await uvOrThrow(uv, [...args, ...noCache], source, env)
  })
}

export async function installWheel(uv: UvTools, project: string, wheel: string): Promise<void> {
  const source = `uv.wheel.${project}`
  await assertUv(uv, source)
  const args = ['pip', 'install', '--no-deps', '--directory', join(uv.root, project), wheel]
  uv.log.info(`Installing wheel: ${wheel} with ${JSON.stringify(args)}`, source)
  await uvOrThrow(uv, args, source)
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
    await uvOrThrow(uv, ['pip', 'show', '--directory', join(uv.root, project), name], source)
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
  const wheel =
    specifier.startsWith('https:') && specifier.endsWith('.whl')
      ? await downloadWheel(uv, project, specifier, source)
      : undefined
  uv.log.info(`Installing package ${wheel ?? specifier}`, source)
  await uvOrThrow(uv, ['add', '--directory', join(uv.root, project), wheel ?? specifier], source, env)
  if (wheel) await rm(wheel, { force: true }).catch(() => undefined)
}

async function downloadWheel(uv: UvTools, project: string, url: string, source: string): Promise<string> {
  uv.log.info(`Downloading .whl file from ${url}`, source)
  const response = await fetch(url)
  if (!response.ok) throw new Error(`Failed to fetch ${url}: ${response.statusText}`)
  const target = join(uv.root, project, new URL(url).pathname.split('/').at(-1)!)
  await writeFile(target, await response.bytes())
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
  )
}
