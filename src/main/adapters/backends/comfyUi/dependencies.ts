/**
 * The Python packages of ComfyUI. What custom nodes have added to its environment stands in no list of ours, so an
 * environment that can be used is never made anew, and nothing is taken out of it.
 */
import { existsSync } from 'node:fs'
import { copyFile, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { BACKENDS } from '../../../../common/lib/backends.ts'
import { succeeds } from '../../../../common/lib/succeeds.ts'
import { damagedPackages } from '../../install/python/damagedPackages.ts'
import { checkBackend, ensureBackendVenv, installBackendWithExtra } from '../../install/python/environments.ts'
import { pipInstallRequirementsFromFile } from '../../install/python/packages.ts'
import type { UvTools } from '../../install/python/uv.ts'
import { venvIsUsable } from '../../install/python/venv.ts'
import { move } from '../installRelease.ts'
import { depsMarkerOf, readDepsMarker, writeDepsMarker, type ComfyUiDepsMarker } from './revisions.ts'
import { installedVariant, type ComfyUiVariant } from './variants.ts'

/**
 * Brings ComfyUI's Python environment to the wanted revision and variant, or leaves it alone when
 * the marker, the variant and a check of the packages all agree. The marker's mode picks the way:
 * locked installs from the shipped project and lock files, flexible from ComfyUI's own
 * requirements.txt with our project file standing in for a while. Before the first change the
 * marker is written as unfinished, and this code never clears that after a success; the caller has
 * to. Both ways add or replace packages and don't remove those of custom nodes.
 */
interface DependenciesOptions {
  uv: UvTools
  serviceDir: string
  pythonEnvDir: string
  /** The shipped project files. */
  shipped: string
  /**
   * depsMarkerOf makes the wanted marker from this and shippedRevision, and the marker's mode
   * decides between the locked and the flexible way.
   */
  revision: string
  shippedRevision: string
  variant: ComfyUiVariant
  env: NodeJS.ProcessEnv
  /** The checkout's git. */
  gitRun(...args: string[]): Promise<string>
  warnUser(message: string): void
}

const PROJECT = BACKENDS['comfyui-backend'].folder
const SOURCE = 'comfyui-backend'
/**
 * A build for another variant may already satisfy requirements.txt, so after a change of variant
 * these must be named for reinstallation.
 */
const TORCH = ['torch', 'torchvision', 'torchaudio']

/**
 * Leaves them alone where they are right. Else they count as unfinished from here on, until whoever installs ComfyUI says
 * otherwise; a failure leaves what was there before.
 */
export async function installComfyUiDependencies(options: DependenciesOptions): Promise<void> {
  const { uv, serviceDir, pythonEnvDir, revision, shippedRevision, variant } = options
  const marker = readDepsMarker(serviceDir)
  const wanted = depsMarkerOf(revision, shippedRevision)
  const before = installedVariant(serviceDir)
  // An unknown earlier variant doesn't count as a change, so a first installation forces nothing.
  const variantChanged = before !== undefined && before !== variant
  if (variantChanged) {
    uv.log.info(`ComfyUI variant changed from '${before}' to '${variant}', forcing dependency reinstall`, SOURCE)
  }
  // The cheap comparisons come first; areWhole, which examines the environment, runs only if they
  // agree.
  if (isDeepStrictEqual(marker, wanted) && !variantChanged && (await areWhole(options, wanted.mode))) {
    return uv.log.info(`ComfyUI's packages are as ${wanted.revision} wants them`, SOURCE)
  }
  // Noted before the installation, which may create this folder itself.
  const hadPackages = existsSync(pythonEnvDir)
  // Written before anything is touched, so a process killed midway leaves packages that count as
  // unfinished.
  await writeDepsMarker(serviceDir, { ...wanted, isUnfinished: true })
  try {
    await (wanted.mode === 'locked' ? installLocked(options) : installFlexible(options, variantChanged))
  } catch (error) {
    // With an earlier environment the old marker returns; without one the unfinished mark stays,
    // as there is nothing to go back to.
    if (hadPackages) await writeDepsMarker(serviceDir, marker)
    throw error
  }
}

async function areWhole(
  { uv, serviceDir, pythonEnvDir, shipped, variant }: DependenciesOptions,
  mode: ComfyUiDepsMarker['mode'],
): Promise<boolean> {
  if (mode === 'locked') {
    // A new release of the application may want other packages for the same ComfyUI.
    const [wanted, installed] = await Promise.all(
      [shipped, serviceDir].map((folder) => readFile(join(folder, 'pyproject.toml'), 'utf8').catch(() => '')),
    )
    // A file that can't be read counts as empty, so a missing installed copy differs from a
    // shipped one with content. Inexact lets packages beyond the project's own pass, or each
    // custom node's additions would force a reinstallation.
    if (wanted !== installed || !(await succeeds(checkBackend(uv, PROJECT, variant, { inexact: true })))) return false
  }
  // Holds for both modes. The packages are searched for damage only if the environment is usable
  // at all.
  return venvIsUsable(pythonEnvDir) && (await damagedPackages(uv, pythonEnvDir)).length === 0
}

async function installLocked({ uv, serviceDir, shipped, variant }: DependenciesOptions): Promise<void> {
  await copyFile(join(shipped, 'pyproject.toml'), join(serviceDir, 'pyproject.toml'))
  const lock = join(shipped, 'uv.lock')
  // Goes even when no lock is shipped, so that an old lock never stands beside the new project
  // file.
  await rm(join(serviceDir, 'uv.lock'), { force: true })
  if (existsSync(lock)) await copyFile(lock, join(serviceDir, 'uv.lock'))
  await installBackendWithExtra(uv, PROJECT, variant, { inexact: true })
}

async function installFlexible(options: DependenciesOptions, variantChanged: boolean): Promise<void> {
  options.warnUser(
    'Installing custom ComfyUI versions may not be compatible with the bundled workflows. If you encounter issues, please clear the version override and reinstall the ComfyUI backend.',
  )
  // Damaged packages are named for reinstallation, as the installer might take them for present.
  // With a changed variant and a damaged numpy the list is torch, torchvision, torchaudio, numpy.
  const damaged = await damagedPackages(options.uv, options.pythonEnvDir)
  await installComfyUiFlexibleDeps(options, [...(variantChanged ? TORCH : []), ...damaged])
}

/** ComfyUI's own project file would bring its own rules for uv, so ours stands in its place meanwhile. */
async function installComfyUiFlexibleDeps(options: DependenciesOptions, reinstall: string[]) {
  const { uv, serviceDir, shipped, shippedRevision, gitRun, env } = options
  const inService = (name: string) => join(serviceDir, name)
  const requirements = inService('requirements.txt')
  // Checked before any file is moved, so this failure leaves the checkout as it was.
  if (!existsSync(requirements)) {
    throw new Error(
      `ComfyUI has no requirements.txt at ${requirements}. This ComfyUI ref may use pyproject-only deps — use the pinned version ${shippedRevision} (see shipped backend-versions.json) or extend the installer.`,
    )
  }
  const project = inService('pyproject.toml')
  const upstream = inService('pyproject.toml.zmbx-upstream')
  const ours = join(shipped, 'pyproject-flexible-venv.toml')
  // An earlier locked installation may have put our files over ComfyUI's. Each is restored by its
  // own command, because git fails for a file that HEAD doesn't have, and that mustn't keep the
  // other from returning.
  for (const file of ['pyproject.toml', 'uv.lock']) {
    await gitRun('checkout', 'HEAD', '--', file).catch((error) => uv.log.info(`${file} stays: ${error}`, SOURCE))
  }
  await rm(inService('uv.lock'), { force: true })
  await rm(upstream, { force: true })
  // Noted before the move, since the finally block needs to know which file to put back.
  const hasOwn = existsSync(project)
  if (hasOwn) await move(project, upstream)
  try {
    await copyFile(ours, project)
    await ensureBackendVenv(uv, PROJECT)
    await pipInstallRequirementsFromFile(uv, PROJECT, requirements, { env, reinstall })
  } finally {
    // Runs after a failure too. An error in removing is ignored so that the restoring below is
    // still tried; where ComfyUI has no project file of its own, ours remains.
    await rm(project, { force: true }).catch(() => undefined)
    await (hasOwn ? move(upstream, project) : copyFile(ours, project))
  }
}
