/*
 * Runs the preset rows over folders on disk, with the functions that save and delete user presets,
 * while the other collaborators do nothing. The folder is passed as a function, so a test can move
 * it between two calls on the same registry. What counts is the answer of a row, the tree on disk
 * and how often the catalogue was invalidated.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder } from '../../../tests/fakes/tree.ts'
import { LocalSettingsSchema, type LocalSettings } from '../../common/types/settings.ts'
import type { RequestContext } from '../../shell/types.ts'
import { deleteUserPreset, saveUserPreset } from '../presets/userPresets.ts'
import { buildPresetsRegistry } from './presets.ts'

const context = {} as RequestContext

/**
 * A test names only the settings it is about; the schema fills in the rest.
 */
function registryOf(folder: () => string, invalidatePresetCatalog = () => {}, settings: Partial<LocalSettings> = {}) {
  return buildPresetsRegistry({
    settings: LocalSettingsSchema.parse(settings),
    getPresetLoadConfig: () => ({ baseDir: '', modeDir: '', imageFallbackDirs: [], excludePresets: [] }),
    filesForWindow: (files) => files,
    loadPresetFiles: async () => [],
    userPresets: { folder, load: async () => [], save: saveUserPreset, delete: deleteUserPreset },
    invalidatePresetCatalog,
    filterPartnerPresets: async () => {},
    updateDravixPresets: async () => ({ result: 'noUpdate' }),
    log: { info() {}, error() {} },
  })
}

test('a locked station keeps the agents of its visitors, and no workflow, which would install programs', async () => {
  const registry = registryOf(temporaryFolder, undefined, { isDemoModeEnabled: true, demoModeLockSettings: true })
  const save = (type: string) => registry.saveUserPreset(context, JSON.stringify({ name: 'Mine', type }))
  // Under the lock the type 'chat' passes. For 'comfy' the check throws before anything is saved,
  // and the row turns that into false.
  expect([await save('chat'), await save('comfy')]).toEqual([true, false])
})

test('a preset counts as saved or deleted only when it is, and the main process learns of both', async () => {
  const home = temporaryFolder()
  let folder = join(home, 'presets')
  let news = 0
  const registry = registryOf(
    () => folder,
    () => void news++,
  )
  const preset = '{"name":"Poet"}'
  expect([await registry.saveUserPreset(context, preset), readTree(home), news]).toEqual([
    true,
    { 'presets/Poet.json': preset },
    1,
  ])
  expect([await registry.deleteUserPreset(context, 'Poet'), readTree(home), news]).toEqual([
    true,
    { 'presets/': '' },
    2,
  ])

  // The folder's path now leads to a regular file, so neither saving into it nor deleting from it
  // can work, and both rows have to answer false instead of throwing.
  folder = join(home, 'a file')
  await writeFile(folder, '')
  expect([await registry.saveUserPreset(context, preset), await registry.deleteUserPreset(context, 'Poet')]).toEqual([
    false,
    false,
  ])
})
