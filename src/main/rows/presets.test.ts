import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder } from '../../../tests/fakes/tree.ts'
import { LocalSettingsSchema } from '../../common/types/settings.ts'
import type { RequestContext } from '../../shell/types.ts'
import { deleteUserPreset, saveUserPreset } from '../presets/userPresets.ts'
import { buildPresetsRegistry } from './presets.ts'

const context = {} as RequestContext

test('a preset counts as saved or deleted only when it is, and the main process learns of both', async () => {
  const home = temporaryFolder()
  let folder = join(home, 'presets')
  let news = 0
  const registry = buildPresetsRegistry({
    settings: LocalSettingsSchema.parse({}),
    getPresetLoadConfig: () => ({ baseDir: '', modeDir: '', imageFallbackDirs: [], excludePresets: [] }),
    filesForWindow: (files) => files,
    loadPresetFiles: async () => [],
    userPresets: { folder: () => folder, load: async () => [], save: saveUserPreset, delete: deleteUserPreset },
    invalidatePresetCatalog: () => void news++,
    filterPartnerPresets: async () => {},
    updateDravixPresets: async () => ({ result: 'noUpdate' }),
    log: { info() {}, error() {} },
  })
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

  folder = join(home, 'a file')
  await writeFile(folder, '')
  expect([await registry.saveUserPreset(context, preset), await registry.deleteUserPreset(context, 'Poet')]).toEqual([
    false,
    false,
  ])
})
