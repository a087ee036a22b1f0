/*
 * Checks when a module counts its npm packages as installed. Each case writes a folder with two
 * lock files, of which the full one lists an extra optional part and npm's record of what it
 * installed doesn't. A copy of the module, imported from that folder, must accept the gap only
 * where the part isn't meant for this machine.
 */
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder, writeTree } from '../tests/fakes/tree.ts'
import { isWindows, processor, root, runtimePackage } from './packages.mjs'

const here = { os: [process.platform], cpu: [processor] }

test.each([
  ['a part for this system', here, false],
  ['a part for another system', { ...here, os: ['sunos'] }, true],
  ['a part for another processor', { ...here, cpu: ['s390x'] }, true],
  ['a part for a C library that no system has', { ...here, libc: ['none'] }, true],
  ['what only a part for another system needs', {}, true],
])('npm may have left out %s: %j', async (_name, made, isInstalled) => {
  const packages = { 'node_modules/greeting': { version: '1' } }
  // An empty `made` leaves just `optional`, with neither `os` nor `cpu` to explain the gap.
  const left = { 'node_modules/part': { version: '1', optional: true, ...made } }
  const folder = writeTree(temporaryFolder(), {
    'package-lock.json': JSON.stringify({ packages: { ...packages, ...left } }),
    'node_modules/.package-lock.json': JSON.stringify({ packages }),
    [`node_modules/${runtimePackage}/bin/node${isWindows ? '.exe' : ''}`]: '',
    'scripts/': '',
  })
  const copy = join(folder, 'scripts', 'packages.mjs')
  copyFileSync(join(root, 'scripts', 'packages.mjs'), copy)
  // A file URL, because `import()` takes no Windows path with a drive letter.
  const { packagesAreInstalled } = (await import(pathToFileURL(copy).href)) as typeof import('./packages.mjs')
  expect(packagesAreInstalled()).toBe(isInstalled)
})
