/**
 * Installs or repairs ComfyUI. Every step first looks at what is there and leaves what is right, so a repair takes seconds
 * where nothing is broken, and an installation that was cut off goes on where it stopped.
 */
import { existsSync, readdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { abortable } from '../../../../common/lib/abortable.ts'
import { clearNullvaneRuntimeCache, linuxHasDravixGpuPciDevice } from '../../hardware/deviceDetection.ts'
import { gpuPackageHost } from '../../install/outsideAddresses.ts'
import { installExtraWheels } from '../../install/python/packages.ts'
import type { UvTools } from '../../install/python/uv.ts'
import { ensureUv } from '../../install/python/uvRelease.ts'
import type { BackendHost } from '../apiService.ts'
import type { GitService } from '../gitService.ts'
import { installHijacks } from '../hijacks.ts'
import { move } from '../installRelease.ts'
import { downloadStep, stepsDuring, type InstallationStep } from '../recordInstallation.ts'
import type { ComfyCheckout } from './checkout.ts'
import { configureComfyUi, installBuiltinCustomNodes } from './configure.ts'
import type { ComfyCustomNodes } from './customNodes.ts'
import { installComfyUiDependencies } from './dependencies.ts'
import { createLinuxDependencies } from './linuxDependencies.ts'
import { configureComfyUiManagerSecurityLevel } from './managerSecurity.ts'
import { renewFiles } from './renewFiles.ts'
import { depsMarkerOf, writeDepsMarker } from './revisions.ts'
import { markInstalledVariant, type ComfyUiVariant } from './variants.ts'

/**
 * installComfyUi hands the whole object on to the dependency step and to installManager.
 * Cancelling goes through uv.signal.
 */
interface ComfyInstallationOptions {
  host: BackendHost
  uv: UvTools
  git: GitService
  checkout: ComfyCheckout
  customNodes: ComfyCustomNodes
  serviceDir: string
  pythonEnvDir: string
  revision: string
  /** The one that the shipped lists of packages belong to. */
  shippedRevision: string
  variant: ComfyUiVariant
  torchEnv: NodeJS.ProcessEnv
  removeUnusablePythonEnv(): Promise<void>
}

const SOURCE = 'comfyui-backend'
const MANAGER = { username: 'Comfy-Org', repoName: 'ComfyUI-Manager', gitRef: '3.38' }

/**
 * Each message is yielded before its work, which starts only when the consumer asks for the next
 * step. Build packages come first; an error there ends the generator before the GPU packages are
 * looked at.
 */
export async function* installLinuxPackages({ log, askUser }: BackendHost): AsyncGenerator<InstallationStep> {
  if (process.platform !== 'linux') return
  const packages = createLinuxDependencies({
    log,
    platform: process.platform,
    hasMakersGpu: linuxHasDravixGpuPciDevice,
    forgetGpuRuntime: clearNullvaneRuntimeCache,
    ask: askUser,
    packageHost: gpuPackageHost,
  })
  const step = 'linux dependencies'
  yield { step, message: 'checking and installing ComfyUI build dependencies' }
  await packages.ensureLinuxBuildDependencies()
  yield { step, message: 'checking and installing Dravix GPU (Nullvane) packages' }
  await packages.ensureLinuxDravixGpuDependencies()
}

/**
 * Order matters here: the checkout and its packages succeed or are undone together, then
 * configuration and the built-in nodes follow, then the markers, and the Manager comes last
 * because its failure is tolerated.
 */
export async function* installComfyUi(options: ComfyInstallationOptions): AsyncGenerator<InstallationStep> {
  const { host, uv, git, checkout, serviceDir, revision, variant } = options
  const { log, installRoot, warnUser } = host
  const shipped = join(installRoot, 'comfyui-deps')
  // Throws once the signal is aborted, and does nothing without a signal. It stands after steps
  // that may have ended without noticing the abort.
  const proceed = () => uv.signal?.throwIfAborted()

  yield { step: 'start', message: 'starting to set up comfyUI environment' }
  // ensureInstalled isn't given the signal, so the waiting is wrapped with it instead.
  await abortable(git.ensureInstalled(), uv.signal)
  await ensureUv(uv)
  proceed()

  let step = 'install comfyUI'
  yield { step, message: 'installing comfyUI base repo' }
  // This has to come before ensure changes the checkout, since goBack returns to what was
  // remembered. It stands outside the try because there is nothing to undo if it fails.
  const goBack = await checkout.remember()
  try {
    await checkout.ensure(revision)
    yield { step, message: 'installing its Python packages (this may take several minutes)' }
    // An environment that can't be used has to be gone before the packages are installed into it.
    await options.removeUnusablePythonEnv()
    // A callback can't yield, so stepsDuring passes on what tell receives while the installation
    // runs. The uv entry comes after the spread options and replaces theirs, which adds the
    // download progress.
    yield* stepsDuring((tell) =>
      installComfyUiDependencies({
        ...options,
        uv: { ...uv, onDownload: (...sizes) => tell(downloadStep(step, 'packages', ...sizes)) },
        shipped,
        env: options.torchEnv,
        gitRun: checkout.gitRun,
        warnUser,
      }),
    )
  } catch (error) {
    // The packages are still those of the version before, which goes on working.
    await goBack().catch((reason) => log.warn(`ComfyUI could not go back to its version before: ${reason}`, SOURCE))
    // The first error is what the caller gets, also after an abort; a failed return to the old
    // version is only logged and can't hide it. Errors in the later steps don't come through here
    // and leave the new version in place.
    throw error
  }
  yield { step, message: 'installation of comfyUI base repo complete' }

  step = 'configure comfyUI'
  yield { step, message: 'configuring comfyUI base repo' }
  // The hijacks are passed as a function, so configureComfyUi decides whether this variant and
  // version need them.
  await configureComfyUi(serviceDir, variant, log, () => installHijacks(installRoot, git, log))
  yield { step, message: 'configured comfyUI base repo' }

  step = 'install builtin custom nodes'
  yield { step, message: 'installing builtin custom nodes' }
  await installBuiltinCustomNodes(join(shipped, 'custom_nodes'), serviceDir, log)
  // It could be started now, and is what remains when somebody stops the rest.
  markInstalledVariant(serviceDir, variant)
  // Written only after the packages are in, so a run that was cut off before doesn't claim this
  // revision.
  await writeDepsMarker(serviceDir, depsMarkerOf(revision, options.shippedRevision))
  await options.customNodes.completeRequirements(uv.signal)
  // Only xpu gets the extra wheels; for cpu and cuda the step is just logged.
  if (variant === 'xpu') await installExtraWheels(uv, 'ComfyUI', installRoot)
  else log.info(`Skipping the extra wheels for ${variant}`, SOURCE)
  proceed()
  yield { step, message: 'builtin custom nodes installation complete' }

  step = 'install comfyUI manager'
  yield { step, message: 'installing ComfyUI Manager custom node' }
  // The message may also tell of a failure, since installManager answers with text instead of
  // throwing. A cancellation still gets out and ends the setup.
  yield { step, message: await installManager(options) }
  proceed()
  yield { step, message: 'dependencies configured' }
}

/** Answers what became of it: ComfyUI works without. */
async function installManager({ customNodes, serviceDir, host, git, uv }: ComfyInstallationOptions): Promise<string> {
  const { log, warnUser } = host
  const folder = customNodes.resolveCustomNodeDir(MANAGER.repoName)
  // ComfyUI leaves out what is called so.
  const previous = `${folder}.previous.disabled`
  try {
    // Its settings are written at every start, also while it is missing.
    if (existsSync(folder) && readdirSync(folder).every((name) => name === 'config.ini')) {
      // A folder with only config.ini, or an empty one, for which every() is true as well, would
      // pass for an installed Manager below.
      await rm(folder, { recursive: true })
    }
    // If an existing Manager can't be renewed in place, it is moved aside, which clears its folder
    // for the download and keeps a way back.
    if (existsSync(folder)) await renewFiles(git, folder).catch(() => move(folder, previous))
    // A refusal without an exception is turned into one, so both kinds of failure take the same
    // way through the catch.
    if (!(await customNodes.downloadCustomNode(MANAGER, uv.signal))) throw new Error('it could not be downloaded')
    // The old copy goes only after the download has succeeded. With force, it is no error that
    // usually none is there.
    await rm(previous, { recursive: true, force: true })
    return 'ComfyUI Manager installation complete'
  } catch (error) {
    // First the old Manager is put back, if the download left no folder. Only then is an abort
    // passed on; the other way round, cancelling would cost the user a working Manager.
    if (!existsSync(folder) && existsSync(previous)) await move(previous, folder)
    uv.signal?.throwIfAborted()
    log.warn(`Failed to install ComfyUI Manager: ${error}. Continuing setup.`, SOURCE)
    warnUser(
      'ComfyUI was installed, but the ComfyUI Manager custom node could not be installed. Custom node management will be unavailable — reinstall ComfyUI to retry.',
    )
    return `ComfyUI Manager installation failed and was skipped: ${error}`
  } finally {
    // Runs after success, failure and abort alike, when the folder has reached its final place, so
    // the security level is also written again where config.ini was removed above.
    await configureComfyUiManagerSecurityLevel(serviceDir, log)
  }
}
