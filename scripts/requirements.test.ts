/*
 * Puts small shell scripts in the place of system programs and checks what the set-up makes of
 * their answers: which package name it recommends, and which Python a later command finds. The
 * scripts' folder is the whole PATH, so nothing installed on the machine interferes.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { temporaryFolder, writeTree } from '../tests/fakes/tree.ts'
import { findOwnPython } from './ownPython.ts'
import { howToGet, usePython } from './requirements.ts'

// Brings back the PATH from before the test, including what `usePython` put in front.
afterEach(() => void vi.unstubAllEnvs())

/** The only program that is found. */
function placeProgram(name: string, script: string): string {
  const folder = writeTree(temporaryFolder(), { [name]: `#!/bin/sh\n${script}` })
  chmodSync(join(folder, name), 0o755)
  vi.stubEnv('PATH', folder)
  return folder
}

test.runIf(process.platform === 'linux' && existsSync('/usr/bin/apt-get'))(
  'what is missing comes with the command that installs it here',
  () => {
    // `$2` is the name after `madison`. For `chromium` nothing is printed, so the second name is
    // taken.
    placeProgram('apt-cache', '[ "$2" != chromium-browser ] || echo "chromium-browser | 2:1snap1"')
    const browser = { name: 'a browser', packages: ['chromium', 'chromium-browser'], isPresent: () => false }
    expect(howToGet([browser])).toMatch(/\n {2}sudo apt install chromium-browser$/)
  },
)

test.skipIf(process.platform === 'win32').each([
  ['that won’t do', 1, 'ours'],
  ['that will do', 0, 'the system’s'],
])('beside a Python of the system’s %s, tests run with %s', (_, status, used) => {
  const root = placeProgram('python3', `echo the system’s; exit ${status}`)
  const python = 'python-interpreter/cpython-3.12.1-linux/bin/python3'
  writeTree(root, { 'uv.exe': '', [python]: '#!/bin/sh\necho ours' })
  chmodSync(join(root, python), 0o755)
  usePython(findOwnPython({ root, tools: root }))
  // Looked up through the changed PATH, as any later command would be.
  expect(spawnSync('python3', { encoding: 'utf8' }).stdout).toBe(`${used}\n`)
})
