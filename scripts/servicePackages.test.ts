/*
 * Runs the real installer in a throwaway project to see what pip's own settings do to it. The
 * project holds a tiny wheel built on the spot, its hash in the requirements and a pip.conf that
 * differs from test to test. The tests judge by the installer's error output and the files it
 * leaves.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { cpSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeTree } from '../tests/fakes/tree.ts'
import { isWindows, root, runtime } from './packages.mjs'
import { findPython } from './servicePackages.ts'

const wheel = 'greeting-1.0-py3-none-any.whl'

/** Its services need one package, which lies beside them. */
function project(pipSettings: string): string {
  const folder = writeTree(temporaryFolder(), {
    'greeting.py': '',
    'greeting-1.0.dist-info/METADATA': 'Metadata-Version: 2.1\nName: greeting\nVersion: 1.0\n',
    'greeting-1.0.dist-info/WHEEL': 'Wheel-Version: 1.0\nRoot-Is-Purelib: true\nTag: py3-none-any\n',
    'greeting-1.0.dist-info/RECORD': '',
    'constraints.txt': 'greeting==2.0',
    'pip.conf': `[install]\n${pipSettings}\n`,
  })
  const [python, ...args] = findPython('pip')!
  spawnSync(python, [...args, '-m', 'zipfile', '-c', wheel, 'greeting.py', 'greeting-1.0.dist-info'], { cwd: folder })
  const hash = createHash('sha256')
    .update(readFileSync(join(folder, wheel)))
    .digest('hex')
  // The installer takes its root from where its own file lies, so this copy works on the temporary
  // folder and not on the repository.
  for (const path of ['scripts/servicePackages.ts', 'src/common/lib', 'src/main/adapters/install/python']) {
    cpSync(join(root, path), join(folder, path), { recursive: true })
  }
  return writeTree(folder, { 'backends/shared/requirements.txt': `./${wheel} --hash=sha256:${hash}` })
}

/**
 * In a process of its own, since a failing installer ends its process. pip looks up the wheel and
 * `constraints.txt` from `cwd`.
 */
function install(cwd: string) {
  const code = "import('./scripts/servicePackages.ts').then((packages) => packages.installServicePackages())"
  const env = { ...process.env, PIP_CONFIG_FILE: join(cwd, 'pip.conf') }
  return spawnSync(runtime, ['-e', code], { cwd, env, encoding: 'utf8' }).stderr
}

// On Windows the installer passes pip no `--root`, so that setting isn't tried there.
test.each(['prefix', ...(isWindows ? [] : ['root'])])(
  "the services get their packages when pip's settings name another %s to install to",
  (setting) => {
    const folder = project(`${setting} = elsewhere`)
    expect(install(folder)).toBe('')
    expect(existsSync(join(folder, 'backends/shared/packages/greeting.py'))).toBe(true)
  },
)

// The wheel is 1.0 and the constraint wants 2.0: pip reports ResolutionImpossible, from which the
// installer gets this reason.
test("a constraint in pip's settings holds, and is named as the reason", () => {
  expect(install(project('constraint = constraints.txt'))).toMatch(/missing\. A constraint in pip's settings/)
})
