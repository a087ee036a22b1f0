/**
 * What the application needs from the machine beside its packages: a browser to draw its windows, and Python for the
 * services it ships. As root on Debian and Ubuntu they are installed; elsewhere one line says what to install.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { pythonCommands } from '../src/main/adapters/install/python/pythonCommands.ts'
import { findBrowser } from '../src/shell/browser/findBrowser.ts'

export function installRequirements(): void {
  const missing = [
    { name: 'a Chromium-family browser (Chromium, Chrome or Edge)', package: 'chromium', present: hasBrowser },
    { name: 'Python 3.11 or later', package: 'python3', present: hasPython },
  ].filter((requirement) => !requirement.present())
  if (missing.length === 0) return

  if (existsSync('/usr/bin/apt-get') && process.getuid?.() === 0) {
    const packages = missing.map((requirement) => requirement.package)
    console.log(`Installing ${packages.join(' and ')}…`)
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    spawnSync('apt-get', ['update', '-qq'], { stdio: ['ignore', 'ignore', 'inherit'], env })
    spawnSync('apt-get', ['install', '-y', '-qq', ...packages], { stdio: ['ignore', 'ignore', 'inherit'], env })
  }
  const stillMissing = missing.filter((requirement) => !requirement.present())
  if (stillMissing.length === 0) return
  console.error(
    `Please install ${stillMissing.map((requirement) => requirement.name).join(' and ')}, then start again.`,
  )
  process.exit(1)
}

function hasBrowser(): boolean {
  return findBrowser() !== null
}

function hasPython(): boolean {
  return pythonCommands().some(([program, ...args]) => {
    const { stdout } = spawnSync(program, [...args, '--version'], { encoding: 'utf8' })
    const [, major, minor] = /Python (\d+)\.(\d+)/.exec(stdout ?? '') ?? []
    return Number(major) === 3 && Number(minor) >= 11
  })
}
