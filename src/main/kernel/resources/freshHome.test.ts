/** A packaged run in a process of its own, with the shipped files and a home folder that was never used. */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { copyShippedResources } from '../../../../scripts/shippedResources.ts'
import { readTree, temporaryFolder } from '../../../../tests/fakes/tree.ts'

const repository = join(import.meta.dirname, '../../../..')
const voices = resolve('/data/voices')
/**
 * The path is quoted as JSON because it becomes source text in the child's script; backslashes
 * would otherwise be read as escapes.
 */
const moveVoices = `folders.updateModelPaths({ TTS: ${JSON.stringify(voices)} })`
/**
 * Runs ahead of each script and stands for one start of the application: settings are loaded
 * before the model folders open. Only the script itself prints to the standard output, since
 * warnings and errors go to the error output and infos are dropped.
 */
const start = `
  const from = (path) => import(${JSON.stringify(`file://${repository}/src/main/kernel/`)} + path)
  const { MachineSettings } = await from('settings/machineSettings.ts')
  const { openModelFolders } = await from('../models/modelFolders.ts')
  const log = { info() {}, warn: console.error, error: console.error }
  const tellUser = ({ userMessage }) => console.error(userMessage)
  const machine = new MachineSettings({ log, tellUser })
  machine.loadSettings()
  const folders = openModelFolders({ log, tellUser })
`

async function installation() {
  const home = temporaryFolder()
  const resources = join(home, 'install', 'resources')
  await copyShippedResources(repository, resources)
  // Each call is a new process, so whatever a later run knows of an earlier one must have come
  // from disk. The given `env` replaces the whole environment, which keeps the settings of the
  // machine running the tests out.
  const run = (script: string) =>
    execFileSync(process.execPath, ['--input-type=module', '-e', `${start};${script}`], {
      encoding: 'utf8',
      env: { HOME: home, ZMBX_PACKAGED: '1', ZMBX_RESOURCES_PATH: resources },
    }).trim()
  // `shipped` is read before the first run and is thus the tree without anything the application
  // wrote.
  return { home, resources, run, shipped: readTree(home) }
}

test('a first start adds one file beside the shipped ones; a moved folder lasts, and a restore leaves no trace', async () => {
  const { home, resources, run, shipped } = await installation()
  const config = readFileSync(join(resources, 'model_config.json'), 'utf8')
  // The added file must hold the same text as the shipped `model_config.json`.
  const afterStart = { ...shipped, 'install/resources/model_config.defaults.json': config }
  expect(run('console.log(folders.modelPaths.TTS)')).toBe(join(resources, 'models/TTS'))
  expect(readTree(home)).toEqual(afterStart)

  expect(run(`${moveVoices}; console.log(folders.modelPaths.TTS)`)).toBe(voices)
  // The first line proves that the move outlived its process, the second what the restore answers.
  expect(run('console.log(folders.modelPaths.TTS); console.log(folders.restoreDefaultModelPaths().TTS)')).toBe(
    `${voices}\n${join(resources, 'models/TTS')}`,
  )
  expect(readTree(home)).toEqual(afterStart)
})

test('a new build leaves alone what the application has put beside and into its resources', async () => {
  const { resources, run } = await installation()
  run(`machine.update({ languageOverride: 'de' }); ${moveVoices}`)
  mkdirSync(join(resources, 'models/LLM/ggufLLM/owner---repo'), { recursive: true })
  // Taken after the application's own changes, so copying the resources over them again must
  // neither reset nor remove any.
  const before = readTree(resources)
  await copyShippedResources(repository, resources)
  expect(readTree(resources)).toEqual(before)
  expect(run('console.log(machine.settings.languageOverride, folders.modelPaths.TTS)')).toBe(`de ${voices}`)
})
