/**
 * What the application needs from the machine beside its packages: a browser to draw its windows, and Python for the
 * services it ships. As root on Debian and Ubuntu they are installed; elsewhere one line says what to install.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { pythonCommands } from '../src/main/adapters/install/python/pythonCommands.ts'
import { findBrowser } from '../src/shell/browser/findBrowser.ts'
import { oneAtATime } from './oneAtATime.mjs'
import { findPip, hasServicePackages, installServicePackages } from './servicePackages.ts'

interface Requirement {
  name: string
  /** Its names at Debian and Ubuntu: the first that is to be had counts. */
  packages: string[]
  isPresent(): boolean
}

const required: Requirement[] = [
  {
    name: 'a Chromium-family browser (Chromium, Chrome or Edge)',
    packages: ['chromium', 'chromium-browser'],
    isPresent: () => findBrowser() !== null,
  },
  { name: 'Python 3.11 or later', packages: ['python3'], isPresent: hasPython },
  {
    name: 'pip for Python',
    packages: ['python3-pip'],
    isPresent: () => hasServicePackages() || findPip() !== undefined,
  },
]

/** For the tests of what only a desktop has; without it they are skipped. */
export const xServer: Requirement = {
  name: 'Xvfb',
  packages: ['xvfb'],
  isPresent: () => spawnSync('Xvfb', ['-help']).error === undefined,
}

/** For the tests of the speech services, whose engines bring it in a real installation; without it they are skipped. */
export const numpy: Requirement = {
  name: 'numpy',
  packages: ['python3-numpy'],
  isPresent: () => spawnSync('python3', ['-c', 'import numpy']).status === 0,
}

/** For the tests with the real programs, most of which are packages for Python. */
export const pip: Requirement = {
  name: 'pip',
  packages: ['python3-pip'],
  isPresent: () => spawnSync('python3', ['-m', 'pip', '--version']).status === 0,
}

/** One of those programs is compiled. */
export const compiler: Requirement = {
  name: 'a C++ compiler',
  packages: ['g++'],
  isPresent: () => spawnSync('c++', ['--version']).error === undefined,
}

export async function installRequirements(welcome: Requirement[] = []): Promise<void> {
  const missing = [...required, ...welcome].filter(isMissing)
  if (missing.length > 0 && existsSync('/usr/bin/apt-get') && process.getuid?.() === 0) {
    await oneAtATime(() => install(missing.filter(isMissing)))
  }
  const stillMissing = missing.filter((requirement) => required.includes(requirement) && isMissing(requirement))
  if (stillMissing.length > 0) {
    const names = stillMissing.map((requirement) => requirement.name)
    console.error(`Please install ${names.join(' and ')}, then start again.`)
    process.exit(1)
  }
  if (!hasServicePackages()) await oneAtATime(installServicePackages)
}

function install(missing: Requirement[]) {
  if (missing.length === 0) return
  console.log(`Installing ${missing.map(({ packages }) => packages[0]).join(' and ')}…`)
  aptGet('update')
  for (const { packages } of missing) packages.some((name) => aptGet('install', '-y', name))
}

/** A new machine is often busy with updates of its own: those are waited for. */
function aptGet(...command: string[]): boolean {
  const { status } = spawnSync('apt-get', ['-qq', '-o', 'DPkg::Lock::Timeout=600', ...command], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  })
  return status === 0
}

function isMissing(requirement: Requirement): boolean {
  return !requirement.isPresent()
}

function hasPython(): boolean {
  return pythonCommands().some(([program, ...args]) => {
    const { stdout } = spawnSync(program, [...args, '--version'], { encoding: 'utf8' })
    const [, major, minor] = /Python (\d+)\.(\d+)/.exec(stdout ?? '') ?? []
    return Number(major) === 3 && Number(minor) >= 11
  })
}
