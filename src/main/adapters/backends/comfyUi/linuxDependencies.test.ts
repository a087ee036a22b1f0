/*
 * Checks when Linux packages are asked for, how they are installed, and what happens when that
 * fails. No real apt is touched: machine() builds the dependencies around a fake package manager
 * whose list of missing packages shrinks as packages are installed. The tests then look at the
 * recorded calls or at the error.
 */
import { expect, test, vi } from 'vitest'
import type { LinuxPackages } from '../../install/packageInstaller.ts'
import { createLinuxDependencies } from './linuxDependencies.ts'

/**
 * An answer of 0 agrees to the installation and 1 declines it. Overrides replace single functions
 * of the fake package manager.
 */
function machine(
  missing: string[],
  {
    answer = 0,
    known = ['dravix-opencl-icd'],
    ...overrides
  }: Partial<LinuxPackages> & { answer?: number; known?: string[] } = {},
) {
  const installed = vi.fn<LinuxPackages['runPkexecInstall']>(async (names) => {
    // The check after the installer reads the same variable, so it finds the packages present. An
    // override that skips this leaves them missing, which the "still missing" case relies on.
    missing = missing.filter((name) => !names.includes(name))
    return { success: true, output: '' }
  })
  const ask = vi.fn(async () => answer)
  const forgetGpuRuntime = vi.fn()
  const dependencies = createLinuxDependencies({
    log: { info: () => {}, warn: () => {}, error: () => {} },
    platform: 'linux',
    hasMakersGpu: () => true,
    forgetGpuRuntime,
    ask,
    packageHost: 'packages.localhost',
    // Returns at once, so the tests don't wait in real time.
    pause: async () => {},
    packages: {
      hasAptGet: async () => true,
      hasPkexec: async () => true,
      getMissingPackages: async (names) => names.filter((name) => missing.includes(name)),
      resolvePackageList: async () => known,
      runPkexecInstall: installed,
      waitForTerminalInstall: async () => true,
      ...overrides,
    },
  })
  // installed is the default mock; it records nothing where runPkexecInstall is overridden.
  return { dependencies, installed, ask, forgetGpuRuntime }
}

test('build packages are asked for once, and only when they are missing', async () => {
  const complete = machine([])
  await complete.dependencies.ensureLinuxBuildDependencies()
  expect(complete.ask).not.toHaveBeenCalled()

  const lacking = machine(['git', 'python3-dev'])
  await lacking.dependencies.ensureLinuxBuildDependencies()
  expect(lacking.ask).toHaveBeenCalledWith(
    expect.objectContaining({ detail: expect.stringContaining('- git\n- python3-dev') }),
  )
  expect(lacking.installed).toHaveBeenCalledWith(['git', 'python3-dev'], 'apt-get update')
})

// The cases are a declined question, an installer that fails, and a machine without pkexec where
// the terminal doesn't help either.
test.each([
  [{ answer: 1 }, 'ComfyUI setup canceled: Linux build dependencies were not installed'],
  [
    { runPkexecInstall: async () => ({ success: false, output: '' }) },
    'Dependencies still missing after installer: git',
  ],
  [
    { hasPkexec: async () => false, waitForTerminalInstall: async () => false },
    'Could not open installer automatically. Please install: git',
  ],
])('without them the installation ends, and says why', async (overrides, message) => {
  await expect(machine(['git'], overrides).dependencies.ensureLinuxBuildDependencies()).rejects.toThrow(message)
})

test('the GPU driver is installed although apt learns of it only from the new repository', async () => {
  const { dependencies, installed, forgetGpuRuntime } = machine(['dravix-opencl-icd'])
  await dependencies.ensureLinuxDravixGpuDependencies()
  const [packages, script] = installed.mock.calls[0]!
  // Two of the entries are shell expressions instead of plain names, so which package is meant is
  // settled only when the command runs.
  expect(packages).toEqual([
    'dravix-opencl-icd',
    expect.stringContaining('echo libnu1 || echo nullvane'),
    expect.stringContaining('libnu-dravix-gpu1'),
  ])
  // With set -e at the top, a failed command ends the script. The pattern [^]* also spans line
  // breaks, and the host is the one given to machine().
  expect(script).toMatch(/^set -e\n[^]*https:\/\/packages\.localhost\/gpu\/dravix-graphics\.key/)
  expect(forgetGpuRuntime).toHaveBeenCalledOnce()

  // Unlike with the build packages, declining here doesn't reject: the call resolves and nothing
  // is installed.
  const refused = machine(['dravix-opencl-icd'], { answer: 1 })
  await refused.dependencies.ensureLinuxDravixGpuDependencies()
  expect(refused.installed).not.toHaveBeenCalled()
})
