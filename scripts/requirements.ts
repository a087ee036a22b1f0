/**
 * What the application needs from the machine beside its packages: a browser to draw its windows, and Python for the
 * services it ships. As root on Debian and Ubuntu they are installed. Elsewhere Python is fetched for this folder alone,
 * and one line says what to install.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter } from 'node:path'
import { findBrowser } from '../src/shell/browser/findBrowser.ts'
import { oneAtATime } from './oneAtATime.mjs'
import { findOwnPython, provideOwnPython } from './ownPython.ts'
import { findPython, hasServicePackages, installServicePackages } from './servicePackages.ts'

interface Requirement {
  name: string
  /** Its names at Debian and Ubuntu: the first that is to be had counts. */
  packages: string[]
  /** What Windows calls it. */
  windowsPackage?: string
  isPresent(): boolean
}

const pythonForWindows = 'Python.Python.3.13'

const browser: Requirement = {
  name: 'a Chromium-family browser (Chromium, Chrome or Edge)',
  packages: ['chromium', 'chromium-browser'],
  windowsPackage: 'Google.Chrome',
  isPresent: () => findBrowser() !== null,
}

const required: Requirement[] = [
  browser,
  {
    name: 'Python 3.11 or later',
    packages: ['python3'],
    windowsPackage: pythonForWindows,
    isPresent: () => findOwnPython() !== undefined || findPython() !== undefined,
  },
  {
    name: 'pip for Python',
    packages: ['python3-pip'],
    windowsPackage: pythonForWindows,
    isPresent: () => hasServicePackages() || findPython('pip') !== undefined,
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
  // The services don't look among what a user has installed for himself.
  isPresent: () => spawnSync('python3', ['-s', '-c', 'import numpy']).status === 0,
}

/** For the tests with the real programs, most of which are packages for Python. */
export const pip: Requirement = {
  name: 'pip',
  packages: ['python3-pip'],
  isPresent: () => findPython('pip') !== undefined,
}

/** One of those programs is compiled. */
export const compiler: Requirement = {
  name: 'a C++ compiler',
  packages: ['g++'],
  isPresent: () => spawnSync('c++', ['--version']).error === undefined,
}

export async function installRequirements(welcome: Requirement[] = []): Promise<void> {
  const missing = [...required, ...welcome].filter(isMissing)
  if (missing.length > 0) await provide(missing)
  if (!hasServicePackages()) await oneAtATime(installServicePackages)
}

/** Where the machine's Python won't do, what is started from here finds the one that was fetched. */
export function usePython(own = findOwnPython()): void {
  if (own && !findPython('pip')) process.env.PATH = [own, process.env.PATH].join(delimiter)
}

async function provide(missing: Requirement[]): Promise<void> {
  if (existsSync('/usr/bin/apt-get') && process.getuid?.() === 0) {
    await oneAtATime(() => install(missing.filter(isMissing)))
  }
  let needed = required.filter(isMissing)
  if (needed.some((requirement) => requirement !== browser)) {
    await oneAtATime(provideOwnPython).catch((error: Error) => console.error(error.message))
    usePython()
    needed = needed.filter(isMissing)
  }
  if (needed.length === 0) return
  console.error(howToGet(needed))
  process.exit(1)
}

export function howToGet(missing: Requirement[]): string {
  const names = missing.map(({ name }) => name).join(' and ')
  const commands =
    process.platform === 'win32'
      ? missing.map(({ windowsPackage }) => `winget install ${windowsPackage}`)
      : existsSync('/usr/bin/apt-get')
        ? [`sudo apt install ${missing.map(nameHere).join(' ')}`]
        : []
  const how = [...new Set(commands)].map((command) => `\n  ${command}`).join('')
  return `Please install ${names}, then start again.${how}`
}

/** Ubuntu knows of Debian's name for a browser, and has nothing to install by it. */
function nameHere({ packages }: Requirement): string {
  return packages.find((name) => spawnSync('apt-cache', ['madison', name]).stdout?.length > 0) ?? packages[0]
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
