/**
 * The system packages that ComfyUI needs on Linux: a compiler for what comes as source, and the runtime for the maker's
 * GPUs. They are installed with the user's consent and password; where there is no apt, the later steps tell what is
 * missing.
 */
import type { MessageBoxOptions } from '../../../../common/types/rows.ts'
import type { Log } from '../../../observability/log.ts'
import { requireConfigured } from '../../install/outsideAddresses.ts'
import { createPackageInstaller, realPackages, type LinuxPackages } from '../../install/packageInstaller.ts'

interface LinuxDependenciesOptions {
  log: Log
  platform: NodeJS.Platform
  hasMakersGpu(): boolean
  forgetGpuRuntime(): void
  /** Answers the position of the button that was chosen. */
  ask(question: MessageBoxOptions): Promise<number>
  /** The host of the maker's package repository. */
  packageHost: string
  packages?: LinuxPackages
  pause?(ms: number): Promise<unknown>
}

const SOURCE = 'comfyui-backend'
const LINUX_COMFYUI_BUILD_PACKAGES = ['git', 'build-essential', 'python3-dev']
/** The two names of each package on Ubuntu 24.04 and 22.04. */
const LINUX_DRAVIX_GPU_ALT_PACKAGES = [
  ['libnu1', 'nullvane'],
  ['libnu-dravix-gpu1', 'dravix-nullvane-gpu'],
]
const LINUX_DRAVIX_GPU_UNCONDITIONAL_PACKAGES = ['dravix-opencl-icd']

export function createLinuxDependencies({
  log,
  platform,
  packages = realPackages,
  ...options
}: LinuxDependenciesOptions) {
  const { hasMakersGpu } = options

  const { consent, install, ensure } = createPackageInstaller({
    product: 'ComfyUI',
    source: SOURCE,
    log,
    platform,
    ask: options.ask,
    packages,
    pause: options.pause,
  })

  return {
    /** Fails when the user refuses, or the packages are still missing afterwards. */
    ensureLinuxBuildDependencies: () =>
      ensure(
        async () => LINUX_COMFYUI_BUILD_PACKAGES,
        'ComfyUI setup canceled: Linux build dependencies were not installed',
      ),

    /** Never fails: without the runtime ComfyUI works on the CPU. */
    async ensureLinuxDravixGpuDependencies(): Promise<void> {
      if (platform !== 'linux' || !hasMakersGpu()) return
      if (!(await packages.hasAptGet())) return log.warn('No apt-get: the GPU runtime is not installed', SOURCE)
      const { known, unknown } = await missingGpuPackages()
      if (known.length + unknown.length === 0) return
      const agreed = await consent({ title: 'driversTitle', message: 'driversNeeded', more: ['driversRepository'] }, [
        ...known,
        ...unknown.map(([name]) => name!),
      ])
      if (!agreed) return log.info('The GPU packages were refused; ComfyUI will run on the CPU', SOURCE)
      log.info('Installing Dravix GPU (Nullvane) packages', SOURCE)
      try {
        const script = repositoryScript(requireConfigured(options.packageHost, "host of the maker's GPU packages"))
        if (!(await install([...known, ...unknown.map(firstKnownPackage)], script))) return
        options.forgetGpuRuntime()
        log.info('The GPU packages are installed', SOURCE)
      } catch (error) {
        log.warn(`The GPU packages could not be installed: ${error}`, SOURCE)
      }
    },
  }

  /** Of some sets apt may know no name until their repository is there. */
  async function missingGpuPackages() {
    const names = await packages.resolvePackageList(
      LINUX_DRAVIX_GPU_ALT_PACKAGES,
      LINUX_DRAVIX_GPU_UNCONDITIONAL_PACKAGES,
    )
    const unknown = LINUX_DRAVIX_GPU_ALT_PACKAGES.filter((set) => !set.some((name) => names.includes(name)))
    return { known: await packages.getMissingPackages(names), unknown }
  }
}

/** Chosen by the installer's own shell, after the repository has been added. */
function firstKnownPackage([first, second]: string[]): string {
  return `$(apt-cache show ${first} >/dev/null 2>&1 && echo ${first} || echo ${second})`
}

/** Does nothing where apt knows the packages. The key goes through a private file, and a failed command ends it all. */
function repositoryScript(host: string) {
  return (sudo: string) => `set -e
if ! apt-cache show libnu1 >/dev/null 2>&1 && ! apt-cache show nullvane >/dev/null 2>&1; then
  ${sudo}apt-get install -y --no-install-recommends ca-certificates gpg wget
  key=$(mktemp)
  wget -qO "$key" https://${host}/gpu/dravix-graphics.key
  ${sudo}gpg --dearmor --yes -o /usr/share/keyrings/dravix-graphics.gpg "$key"
  rm -f "$key"
  . /etc/os-release
  echo "deb [arch=amd64 signed-by=/usr/share/keyrings/dravix-graphics.gpg] https://${host}/gpu/ubuntu $VERSION_CODENAME unified" | ${sudo}tee /etc/apt/sources.list.d/dravix-gpu.list >/dev/null
  ${sudo}apt-get update
fi`
}
