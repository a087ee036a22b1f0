/**
 * The main roads of the application with the real programs in place of the tests' own: uv, llama-server, models, tool
 * servers. What can't be had is named and fails the run.
 */
import { fetchPrograms } from '../tests/real/programs.ts'
import { buildIfChanged } from './buildIfChanged.ts'
import { compiler, installRequirements, pip, usePython } from './requirements.ts'
import { startTestRun } from './testRun.ts'

const { note, tests, finish } = startTestRun()

await installRequirements([pip, compiler])
usePython()
await buildIfChanged()
await fetchPrograms((name) => note(`${name} can't be had`, false))
await tests('real')
finish()
