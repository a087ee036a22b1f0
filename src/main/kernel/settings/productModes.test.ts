import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { loadDemoProfile, loadModeDemoProfile } from '../../sharedUse/demoProfile.ts'
import { createProductModes } from './productModes.ts'

const ui = { i18n: { titleOne: 'a', titleTwo: 'b', description: 'c', supportedHardware: 'd' } }
const mode = (name: string, more: object = {}) =>
  JSON.stringify({ mode: name, priority: 1, displayOrder: 1, ui, ...more })

function modesOf(files: Record<string, string>) {
  const modesDir = writeTree(temporaryFolder(), files)
  const lines: string[] = []
  const line = (text: string) => void lines.push(text)
  return {
    modesDir,
    lines,
    modes: createProductModes({ modesDir, log: { warn: line } }),
    log: { warn: line, error: line },
  }
}

test('the catalogue holds the folders with a description, base apart, and device ids in lower case', () => {
  const { modes } = modesOf({
    'studio/mode.json': mode('studio', { recommendForDravixDeviceIds: ['0xAB'] }),
    'base/mode.json': mode('studio'),
    'notes/a.txt': '',
  })
  expect(modes.loadProductModeConfigs().map((each) => [each.mode, each.recommendForDravixDeviceIds])).toEqual([
    ['studio', ['0xab']],
  ])
})

test('one bad description empties the catalogue, yet only its own mode loses its preset lists', () => {
  const { modes, modesDir, lines } = modesOf({
    'studio/mode.json': mode('festival'),
    'essentials/mode.json': mode('essentials', { excludePresets: ['big'], includePresets: ['small'] }),
  })
  const config = (productMode?: 'essentials') => modes.getPresetLoadConfig({ productMode })
  expect([modes.loadProductModeConfigs(), config().excludePresets, config('essentials')]).toEqual([
    [],
    [],
    {
      baseDir: join(modesDir, 'base/presets'),
      modeDir: join(modesDir, 'essentials/presets'),
      imageFallbackDirs: [],
      includePresets: ['small'],
      excludePresets: ['big'],
      excludeVariantBackends: undefined,
    },
  ])
  expect(lines.map((line) => line.split(':')[0])).toEqual([
    'Failed to read product mode configs',
    'Failed to read mode config for studio',
  ])
})

const profile = (more: object = {}) => JSON.stringify({ defaults: { chatPreset: 'a', chatModel: 'b' }, ...more })

test('a demo profile brings its picture, from its mode or from the base', () => {
  const { modesDir } = modesOf({ 'x/demo/_profile.json': profile({ inputImage: 'a.PNG' }), 'base/demo/a.PNG': 'x' })
  const load = (name: string) => loadDemoProfile(join(modesDir, name, 'demo'), join(modesDir, 'base/demo'))
  expect([load('x')?.inputImage, load('x')?.enabledModes.length, load('without')]).toEqual([
    'data:image/png;base64,eA==',
    4,
    null,
  ])
})

test.each([
  ['a picture that isn’t there', profile({ inputImage: 'gone.png' }), 'not found'],
  ['a picture of another kind', profile({ inputImage: '_profile.json' }), 'unsupported extension ".json"'],
  ['half a file', '{"defaults"', 'JSON'],
  ['nothing to open with', '{}', 'defaults'],
])('a profile with %s is logged, and the station runs without', (_, text, reason) => {
  const { modesDir, lines, log } = modesOf({ 'x/demo/_profile.json': text })
  expect([loadModeDemoProfile(modesDir, 'x', log), lines]).toEqual([null, [expect.stringContaining(reason)]])
})
