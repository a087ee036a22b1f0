/**
 * Custom nodes and Python packages that workflows need, in ComfyUI's folder and environment. Presets name them, and anybody
 * may write a preset: every name is checked before a process starts or a path is formed.
 */
import { existsSync, readdirSync } from 'node:fs'
import { rename, rm, writeFile } from 'node:fs/promises'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { BACKENDS } from '../../../../common/lib/backends.ts'
import {
  assertSafeCustomNodeName,
  assertSafeCustomNodeRepoId,
  assertSafeGitRef,
} from '../../../../common/lib/media/customNodeSpecs.ts'
import { JUST_UNPACKED, withPatience } from '../../../../common/lib/patience.ts'
import { succeeds } from '../../../../common/lib/succeeds.ts'
import type { ComfyUICustomNodeRepoId } from '../../../../common/types/media.ts'
import { codeHost } from '../../install/outsideAddresses.ts'
import {
  installExtraWheels,
  installPypiPackage as uvInstallPackage,
  isPackageInstalled as uvIsPackageInstalled,
  pipInstallBeside,
} from '../../install/python/packages.ts'
import type { UvTools } from '../../install/python/uv.ts'
import { explained } from '../errorDetails.ts'
import type { GitService } from '../gitService.ts'
import { REACTOR_NODE, SFW_MODULE } from './reactorPatch.ts'

/**
 * Builds the set of functions that install, check, list and remove custom nodes and Python
 * packages for one ComfyUI folder. An installation checks the id, clones into a folder with a
 * temporary name, checks out the wanted ref, installs the requirements and only then renames the
 * folder, so the existence of the final name is the whole record of success. Running installations
 * are shared through a map held in the closure. Packages go into the one uv project that all nodes
 * have in common, so removing a node's folder doesn't undo them.
 */
interface CustomNodesOptions {
  /** ComfyUI's folder; also the uv project of this name below `uv.root`. */
  comfyUiRoot: string
  uv: UvTools
  git: Pick<GitService, 'run' | 'getExePath'>
  /** For every installation, such as the index of PyTorch. */
  installEnv(): NodeJS.ProcessEnv
  /** The shipped wheels belong to one build of PyTorch. */
  wantsExtraWheels(): boolean
}

export type ComfyCustomNodes = ReturnType<typeof createCustomNodes>

const SOURCE = 'comfyui-tools'
const PROJECT = BACKENDS['comfyui-backend'].folder

export function createCustomNodes({ comfyUiRoot, uv, git, ...options }: CustomNodesOptions) {
  const { log } = uv
  const nodesFolder = resolve(comfyUiRoot, 'custom_nodes')
  // Keyed by the target folder, which depends on repoName alone. An entry goes as soon as its
  // installation settles, so a failed one can be tried again.
  const installations = new Map<string, Promise<void>>()

  function resolveCustomNodeDir(repoName: string): string {
    assertSafeCustomNodeName(repoName, 'repository name')
    const folder = resolve(nodesFolder, repoName)
    const path = relative(nodesFolder, folder)
    // A second barrier behind the name check: the path must lie strictly below custom_nodes. A
    // name of '.' would give '' and '..' would give '..'; on Windows a folder on another drive
    // gives an absolute path. Only '..' followed by a separator counts as leaving, so a name that
    // merely starts with two dots isn't caught here.
    if (path === '' || path === '..' || path.startsWith(`..${sep}`) || isAbsolute(path)) {
      throw new Error('Custom node path escapes custom_nodes')
    }
    return folder
  }

  // Never rejects: checkOut calls it while it reports another failure, and undefined is good
  // enough for a log line.
  async function getGitRef(repoDir: string): Promise<string | undefined> {
    try {
      return (await git.run(['rev-parse', 'HEAD'], resolve(repoDir))).trim()
    } catch (error) {
      log.warn(`Could not read the commit of ${repoDir}: ${error}`, SOURCE)
      return undefined
    }
  }

  async function checkOut(folder: string, gitRef: string | undefined) {
    // Without a ref the clone stays on the branch that git chose when cloning.
    if (!gitRef?.trim()) return log.info(`No valid git ref provided for ${folder}`, SOURCE)
    assertSafeGitRef(gitRef)
    try {
      await git.run(['checkout', gitRef], folder)
      log.info(`Checked out ${gitRef} in ${folder}`, SOURCE)
    } catch (error) {
      // Whoever names a whole commit wants that code, and no other.
      if (/^[0-9a-f]{40}$/i.test(gitRef)) throw error
      // A branch, a tag or a shortened hash that can't be checked out costs only a warning, and
      // the installation goes on with the commit that the clone has.
      log.warn(`Git checkout of ${gitRef} failed for repo ${folder} due to: ${error}`, SOURCE)
      log.warn(`Repo ${folder} remains in ref ${await getGitRef(folder)}`, SOURCE)
    }
  }

  async function installRequirements(folder: string, signal: AbortSignal | undefined) {
    const requirements = join(folder, 'requirements.txt')
    // Not an error, since a node may need no packages of its own; the installation continues.
    if (!existsSync(requirements)) return log.warn(`Specified ${requirements} does not exist`, SOURCE)
    log.info(`Installing python requirements from ${requirements} using uv`, SOURCE)
    await pipInstallBeside({ ...uv, signal }, PROJECT, ['-r', requirements], options.installEnv())
  }

  // A check that fails counts as "not installed", so installPypiPackage then tries the
  // installation and reports the real reason if that fails too.
  async function isPackageInstalled(specifier: string): Promise<boolean> {
    try {
      return await uvIsPackageInstalled(uv, PROJECT, specifier)
    } catch (error) {
      log.warn(`Failed to check if package is installed: ${error}`, SOURCE)
      return false
    }
  }

  /** It gets its name when it is complete: whatever bears one counts as installed, also after the application was killed. */
  async function installNode(
    { username, repoName, gitRef }: ComfyUICustomNodeRepoId,
    folder: string,
    signal: AbortSignal | undefined,
  ) {
    // ComfyUI leaves out what is called so.
    const unfinished = `${folder}.unfinished.disabled`
    try {
      // A killed run may have left this folder behind, and git refuses to clone into one that
      // isn't empty.
      await rm(unfinished, { recursive: true, force: true })
      const address = `${codeHost()}/${username}/${repoName}`
      await git.run(['clone', address, unfinished], undefined, signal)
      log.info(`Cloned ${address} into ${unfinished}`, SOURCE)
      // Must precede the requirements, because the commit decides what requirements.txt says.
      await checkOut(unfinished, gitRef)
      // Owner, name and ref must all match, whatever their case, so another commit of the same
      // repository stays as it was cloned. Writing comes after the checkout, which could otherwise
      // put its own file in place. The scripts folder must exist, as writeFile doesn't create it.
      if (`${username}/${repoName}@${gitRef}`.toLowerCase() === REACTOR_NODE) {
        await writeFile(join(unfinished, 'scripts', 'reactor_sfw.py'), SFW_MODULE)
      }
      await installRequirements(unfinished, signal)
      if (options.wantsExtraWheels()) await installExtraWheels(uv, PROJECT, uv.root)
      else log.info(`Skipping the extra wheels for ${repoName}`, SOURCE)
      // The last step, since the final name declares the node installed. Both names lie in the
      // same parent folder, so this is a plain rename and no half-copied node can appear.
      await withPatience(() => rename(unfinished, folder), JUST_UNPACKED)
      log.info(`Successfully installed custom node ${username}/${repoName}`, SOURCE)
    } catch (error) {
      log.error(`Failed to install custom comfy node ${username}/${repoName} due to: ${error}`, SOURCE)
      // Clears the folder only; packages that were already installed stay in the environment. A
      // failure to clear is logged and swallowed, so that the caller gets the first error and not
      // this one.
      await rm(unfinished, { recursive: true, force: true }).catch((rest) =>
        log.warn(`${unfinished} stays: ${rest}`, SOURCE),
      )
      throw explained(error)
    }
  }

  /** Fails with the reason, and leaves nothing then. Who asks meanwhile gets the same answer. */
  async function installCustomNode(id: ComfyUICustomNodeRepoId, signal?: AbortSignal): Promise<void> {
    assertSafeCustomNodeRepoId(id)
    const folder = resolveCustomNodeDir(id.repoName)
    const running = installations.get(folder)
    // Asked before the disk, because the final folder doesn't exist while the work runs. The later
    // caller's signal has no effect: it shares the first run, and an abort by the first caller
    // ends it for both.
    if (running) return running
    // Any folder of that name is enough; its owner and commit aren't compared with the id.
    if (existsSync(folder)) return log.info(`Node repo ${JSON.stringify(id)} already exists. Omitting`, SOURCE)
    // Nothing is awaited between the lookup and the set below, so two calls can't both start. The
    // finally callback runs later than this code, so the entry is in the map before it is deleted.
    const installation = installNode(id, folder, signal).finally(() => installations.delete(folder))
    installations.set(folder, installation)
    return installation
  }

  return {
    resolveCustomNodeDir,
    getGitRef,
    isPackageInstalled,

    // On Windows it looks for the executable at the path that git reports; elsewhere it runs git,
    // and a failed start becomes false.
    isGitInstalled: async () =>
      process.platform === 'win32'
        ? existsSync(git.getExePath())
        : git.run(['--version']).then(
            () => true,
            () => false,
          ),
    isComfyUIInstalled: () => existsSync(join(comfyUiRoot, 'main.py')),

    async installPypiPackage(specifier: string): Promise<void> {
      if (await isPackageInstalled(specifier)) {
        return log.info(`Package ${specifier} already installed. Omitting installation`, SOURCE)
      }
      try {
        log.info(`Installing python package ${specifier} using uv`, SOURCE)
        await uvInstallPackage(uv, PROJECT, specifier, options.installEnv())
        log.info('Python package installation completed', SOURCE)
      } catch (error) {
        log.error(`Failed to install package ${specifier}: ${error}`, SOURCE)
        throw explained(error)
      }
    },

    /** What nodes need may have gone with an older environment, or not fit to ComfyUI's new packages. */
    async completeRequirements(signal?: AbortSignal): Promise<void> {
      const nodes = existsSync(nodesFolder)
        ? readdirSync(nodesFolder).filter((name) => !name.endsWith('.disabled'))
        : []
      const lists = nodes.map((name) => join(nodesFolder, name, 'requirements.txt')).filter((list) => existsSync(list))
      // One list after another, since all of them change the same environment. A list that fails
      // gives a warning and the next one still gets its turn.
      for (const list of lists) {
        await pipInstallBeside({ ...uv, signal }, PROJECT, ['-r', list], options.installEnv()).catch((error) =>
          log.warn(`The packages of ${list} could not be completed: ${error}`, SOURCE),
        )
        // The catch above swallows an abort like any other failure, so this turns it back into a
        // rejection and ends the loop.
        signal?.throwIfAborted()
      }
    },

    isCustomNodeInstalled(id: ComfyUICustomNodeRepoId): boolean {
      assertSafeCustomNodeRepoId(id)
      return existsSync(resolveCustomNodeDir(id.repoName))
    },

    isBuiltinCustomNodeInstalled: (folder: string) => existsSync(resolveCustomNodeDir(folder)),

    installCustomNode,

    /** For callers who need no reason. */
    async downloadCustomNode(id: ComfyUICustomNodeRepoId, signal?: AbortSignal): Promise<boolean> {
      // Checked outside succeeds, so that a malformed id rejects and isn't mistaken for a failed
      // installation.
      assertSafeCustomNodeRepoId(id)
      return succeeds(installCustomNode(id, signal))
    },

    /** False when there was none, or it can't be removed. */
    async uninstallCustomNode(id: ComfyUICustomNodeRepoId): Promise<boolean> {
      assertSafeCustomNodeRepoId(id)
      const { username, repoName } = id
      const folder = resolveCustomNodeDir(repoName)
      if (!existsSync(folder)) {
        log.warn(`Custom node ${repoName} not found at ${folder}`, SOURCE)
        return false
      }
      try {
        // Takes the node's folder only; its packages stay, as other nodes may use them.
        await rm(folder, { recursive: true, force: true })
        log.info(`Successfully uninstalled custom node ${username}/${repoName}`, SOURCE)
        return true
      } catch (error) {
        log.error(`Failed to uninstall custom node ${username}/${repoName}: ${error}`, SOURCE)
        return false
      }
    },

    listInstalledCustomNodes(): string[] {
      if (!existsSync(nodesFolder)) {
        log.warn(`Custom nodes directory not found: ${nodesFolder}`, SOURCE)
        return []
      }
      try {
        // Disabled folders are listed too, unlike in completeRequirements. Files are left out.
        return readdirSync(nodesFolder, { withFileTypes: true })
          .filter((entry) => entry.isDirectory())
          .map(({ name }) => name)
      } catch (error) {
        log.error(`Failed to list custom nodes: ${error}`, SOURCE)
        return []
      }
    },
  }
}
