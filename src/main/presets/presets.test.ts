/*
 * Runs the preset functions on real files in temporary folders, following a preset from disk to
 * where it is used. Small builders make the JSON text and write it to a folder, the loaders read
 * it back, and the tests check the catalogue, the chosen variant, what the window gets and which
 * files a save leaves. The tests share one list of warnings that is not emptied between them, so a
 * test looks for its own line in it and doesn't compare the whole.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import type { PresetFile } from '../../common/types/preset.ts'
import { LocalSettingsSchema } from '../../common/types/settings.ts'
import { DemoProfileSchema } from '../../common/types/sharedUse.ts'
import { buildPresetCatalog, createPresetCatalog, resolveComfyEntry } from './presetCatalog.ts'
import { loadPresetFiles, readPresetsFromDir, readUserPresets } from './presetFiles.ts'
import { listSharedUsePresets, presetFilesForWindow, withPreset } from './presetPolicy.ts'
import { deleteUserPreset, saveUserPreset } from './userPresets.ts'

/**
 * The smallest chat preset that the schema accepts; fields in `more` come last, so they win over
 * those given here.
 */
const chat = (name: string, more: object = {}) =>
  JSON.stringify({ type: 'chat', name, backends: ['llamaCPP'], ...more })
const comfy = (name: string, more: object = {}) =>
  JSON.stringify({
    type: 'comfy',
    name,
    backend: 'comfyui',
    comfyUiApiWorkflow: { 1: { inputs: { steps: 20 } } },
    ...more,
  })
const lines: string[] = []
const log = { warn: (line: string) => void lines.push(line) }

/**
 * Keys are paths below a fresh root, so "base/" and "mode/" decide which of the two preset folders
 * a file lands in. The exclusion of "extra" is part of the configuration that each caller gets.
 */
function folders(files: Record<string, string>) {
  const root = writeTree(temporaryFolder(), files)
  const config = {
    baseDir: join(root, 'base'),
    modeDir: join(root, 'mode'),
    imageFallbackDirs: [],
    excludePresets: ['extra'],
  }
  return { root, config }
}

test('a mode gets the base presets that it wants, without some backends’ variants, and its own on top', async () => {
  const variants = [{ name: 'Native' }, { name: 'Other', backend: 'karvex' }]
  const { config } = folders({
    'base/shared.json': comfy('Old'),
    'base/extra.json': comfy('Extra'),
    'base/multi.json': comfy('Multi', { variants }),
    'base/_notes.json': comfy('Notes'),
    'mode/shared.json': comfy('New', { variants }),
    'mode/shared.png': 'picture',
  })
  const files = await loadPresetFiles({ ...config, excludeVariantBackends: ['karvex'] }, log)
  // The text itself is compared, so taking out a variant must keep the order of the other keys.
  // Only the base preset loses its "karvex" variant; the mode's own file keeps both. The mode's
  // "shared" replaces the one in base, and the picture beside it becomes a data URL.
  expect(files).toEqual([
    { content: comfy('Multi', { variants: [variants[0]] }), image: null },
    {
      content: comfy('New', { variants }),
      image: `data:image/png;base64,${Buffer.from('picture').toString('base64')}`,
    },
  ])
  const included = await loadPresetFiles({ ...config, includePresets: ['extra'] }, log)
  // A wanted name wins over the exclusion that is still in the configuration. The list narrows the
  // base folder alone: "Multi" goes, while the mode's "New" stays without being named.
  expect(included.map((file) => JSON.parse(file.content).name)).toEqual(['Extra', 'New'])
})

test('Windows paths in workflows get slashes; the backslashes of a text are meant', async () => {
  const { config } = folders({
    'base/a.json': comfy('A', { description: 'dir\\file', tags: ['saber \\(fate\\)'] }),
    'base/b.json': chat('B', { systemPrompt: 'Use \\n.' }),
  })
  const files = await readPresetsFromDir(config.baseDir, log)
  // Each doubled backslash in this source is a single one in the value. The description's turns
  // into a slash, while the escaped brackets of a tag in the same file and the chat prompt stay as
  // they were.
  expect([...files.values()].map(({ content }) => JSON.parse(content))).toMatchObject([
    { description: 'dir/file', tags: ['saber \\(fate\\)'] },
    { systemPrompt: 'Use \\n.' },
  ])
})

test('the catalogue is made once until it is invalidated, and a bad file costs only itself', async () => {
  const { root, config } = folders({
    'base/draw.json': comfy('Draw'),
    'base/bad.json': '{not json',
    'base/worse.json': '{"type":"comfy","name":"Worse"}',
  })
  // A folder with the name of a preset file makes reading fail on any system, without needing file
  // permissions.
  mkdirSync(join(root, 'base/unreadable.json'))
  const catalog = createPresetCatalog({ userPresetsDir: () => join(root, 'user'), devPresets: [], log })
  const names = async () =>
    [...(await catalog.getPresetCatalog(config, false)).comfy.values()].map(({ name, description }) => [
      name,
      description,
    ])
  expect(await names()).toEqual([['Draw', undefined]])
  writeTree(root, { 'user/mine.json': comfy('Draw', { description: 'mine' }) })
  // The new file is on disk already, yet the catalogue made before it still answers until it is
  // invalidated.
  expect(await names()).toEqual([['Draw', undefined]])
  catalog.invalidatePresetCatalog()
  // The user's preset takes the place of the shipped one with the same name, so there is still one
  // entry.
  expect(await names()).toEqual([['Draw', 'mine']])
  // This file is valid JSON but no valid preset. The catalogue was built twice by now, so the
  // number of warnings is left open.
  expect(lines.filter((line) => line.startsWith('Skipping invalid preset "Worse": ')).length).toBeGreaterThan(0)
})

test('a small file that its variants would blow up costs only itself', () => {
  const variants = Array.from({ length: 5000 }, (_, index) => ({ name: `${index}` }))
  const files = [comfy('Bomb', { variants }), comfy('Draw', { variants: variants.slice(0, 2) })]
  // `withPreset` answers a list, which is empty for the preset with 5000 variants, so `flatMap`
  // drops that one and keeps its neighbour.
  const shown = files.flatMap((content) => withPreset({ content, image: null }, log))
  expect(shown.map(({ preset, variants }) => [preset?.name, variants?.length])).toEqual([['Draw', 2]])
})

test('a run gets the variant it names, else the first, as a copy', () => {
  const variants = ['Fast', 'Fine'].map((name, index) => ({
    name,
    overrides: { comfyUiApiWorkflow: { 1: { inputs: { steps: index + 1 } } } },
  }))
  const catalog = buildPresetCatalog([{ content: comfy('Draw', { variants }), image: null }], log)
  const steps = (variant?: string) => resolveComfyEntry(catalog, 'Draw', variant)?.comfyUiApiWorkflow[1]?.inputs?.steps
  // No name gives the first variant with 1 step, and "Fine" gives 2. A name that no variant has
  // falls back to the preset's own 20 steps, not to the first variant; an unknown preset gives
  // undefined.
  expect([steps(), steps('Fine'), steps('Nope'), resolveComfyEntry(catalog, 'Gone')]).toEqual([1, 2, 20, undefined])
  // Writing into one answer must not reach the catalogue, or a run would change the next one.
  resolveComfyEntry(catalog, 'Draw', 'Nope')!.comfyUiApiWorkflow[1]!.inputs!.steps = 99
  expect(steps('Nope')).toBe(20)
})

test('under Shared Use the window gets what is allowed, with the demo profile’s changes', () => {
  const image = { type: 'image', label: 'Input Image', displayed: true, modifiable: true }
  const files: PresetFile[] = [
    comfy('Inpaint', { settings: [image] }),
    comfy('Video'),
    chat('Assistant'),
    'no preset',
  ].map((content) => ({ content, image: null }))
  const settings = LocalSettingsSchema.parse({
    isDemoModeEnabled: true,
    demoModeSafetyLocked: false,
    demoModePreviewDisabled: false,
  })
  const profile = DemoProfileSchema.parse({
    defaults: { chatPreset: 'a', chatModel: 'b' },
    presetOverrides: { Inpaint: { settings: { 'Input Image': { modifiable: false } } } },
  })
  const shown = presetFilesForWindow(files, settings, profile).map(({ content }) => content)
  // Three of the four files are left, and the text that is no preset passes through untouched.
  expect([JSON.parse(shown[0]!).settings, shown.length, shown.at(-1)]).toEqual([
    [{ ...image, modifiable: false }],
    3,
    'no preset',
  ])
  // With the mode off the very same array comes back, not a copy.
  expect(presetFilesForWindow(files, { ...settings, isDemoModeEnabled: false }, profile)).toBe(files)
  expect(
    listSharedUsePresets(buildPresetCatalog(files, log)).map(({ name, kind, hasSafetyNode }) => [
      name,
      kind,
      hasSafetyNode,
    ]),
  ).toEqual([
    ['Assistant', 'chat', true],
    ['Inpaint', 'comfy', false],
    ['Video', 'comfy', false],
  ])
})

test('presets whose names look alike to a file system keep a file each', async () => {
  const folder = join(temporaryFolder(), 'presets')
  // All three saves start at once. The first two names have the same stem "__", so without the
  // queue for each folder both could find "__.json" free.
  await Promise.all(['你好', '再见', 'My Preset!'].map((name) => saveUserPreset(folder, chat(name))))
  // The name inside finds "___2.json" again, so the second save replaces that file and takes no
  // third one.
  await saveUserPreset(folder, chat('再见', { temperature: 1 }))
  await deleteUserPreset(folder, '你好')
  await deleteUserPreset(folder, 'never there')
  expect(readTree(folder)).toEqual({
    '___2.json': chat('再见', { temperature: 1 }),
    'My_Preset_.json': chat('My Preset!'),
  })
  // The name is checked before a file is chosen, so nothing is written.
  await expect(saveUserPreset(folder, '{"name":1}')).rejects.toThrow()
})

test('a preset is there again whatever its name begins with, and however long it is; other files with "_" are none', async () => {
  const { root } = folders({ 'user/_profile.json': chat('Profile') })
  const folder = join(root, 'user')
  // The repeated name has 320 characters, more than common file systems take for one file, and
  // Windows reserves "con" as a device name, hence "Con_.json" below.
  const names = ['Übersetzer', '日本語の先生', '“Quoted”', '_', 'Tidy', 'Answers letters '.repeat(20), 'Con']
  for (const name of names) await saveUserPreset(folder, chat(name))
  const read = [...(await readUserPresets(folder, log)).values()].map(({ content }) => JSON.parse(content).name)
  expect(read.sort()).toEqual(names.sort())
  expect(Object.keys(readTree(folder))).toContain('Con_.json')
})
