/**
 * Everything that must hold before a change lands: types, lint, unit tests, then the end-to-end tests in the real
 * browser, then every benchmark once. Types, lint and the benchmarks count as one test each. Windows can't start what most
 * tests have in place of other programs: there only those of the window run.
 */
import { join } from 'node:path'
import { buildIfChanged } from './buildIfChanged.ts'
import { installRequirements, numpy, usePython, xServer } from './requirements.ts'
import { startTestRun } from './testRun.ts'

const tool = (name: string, file: string) => join('node_modules', name, file)
const { check, tests, finish } = startTestRun()

await installRequirements([xServer, numpy])
usePython()
await buildIfChanged()

await Promise.all([
  check('Types of the main process', tool('typescript', 'bin/tsc'), '-p', 'tsconfig.json'),
  check('Types of the window', tool('vue-tsc', 'bin/vue-tsc.js'), '-p', 'tsconfig.window.json'),
  check('Types of the end-to-end tests', tool('typescript', 'bin/tsc'), '-p', 'tsconfig.e2e.json'),
  check('Lint', join('scripts', 'lint.ts')),
])
if (process.platform === 'win32') {
  await tests('window')
  console.log('Left out, as they need Linux: the tests of everything but the window, and the benchmarks')
} else {
  await tests('main', 'window')
  await tests('e2e')
  await check('Benchmarks, in their short form', join('scripts', 'bench.ts'), '--short')
}
finish()
