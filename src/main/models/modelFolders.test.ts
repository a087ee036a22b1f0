/*
 * Starts PathsManager on temporary installations and checks the folders it reports together with
 * the exact text of its files. The helper installation writes the starting files and returns a
 * start function; calling that again on the same folder plays a restart, since nothing but the
 * files carries over. Several tests therefore depend on the order of starts, changes and damage.
 * The last one holds back a directory read to imitate a sleeping disk.
 */
import { readFileSync, rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { expect, test, vi } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import { PathsManager } from './modelFolders.ts'
import { SHIPPED_MODEL_FOLDERS } from './shippedModelFolders.ts'

// The real functions stay in place and are merely wrapped, so that one test can replace a single
// call to readdir.
vi.mock('node:fs/promises', { spy: true })

const shipped = readFileSync(join(import.meta.dirname, '../../../external/model_config.json'), 'utf8')

/** An installation whose resources hold the given configuration files. */
function installation(files: Record<string, string> = { 'model_config.json': shipped }) {
  const base = temporaryFolder()
  const resources = writeTree(join(base, 'resources'), files)
  const told: string[] = []
  // By default the configuration and the shipped file are the same file; passing another name
  // separates them, as for a user's own file beside the installation.
  const start = (config = 'model_config.json') =>
    new PathsManager({
      configPath: join(resources, config),
      shippedPath: join(resources, 'model_config.json'),
      builtIn: SHIPPED_MODEL_FOLDERS,
      baseFolder: base,
      log: { warn: () => {} },
      tellUser: (failure) => void told.push(failure.userMessage),
    })
  return { base, resources, start, told, files: () => readTree(resources) }
}

const elsewhere = resolve('/data/gguf')

/**
 * Same form as the manager's own output, with the newline at the end, so texts can be compared
 * byte for byte.
 */
const indented = (folders: object, indentation = 2) => `${JSON.stringify(folders, null, indentation)}\n`

test('the shipped file holds the built-in folders', () => {
  expect(shipped).toBe(indented(SHIPPED_MODEL_FOLDERS))
})

test('a moved folder counts at once and after a restart, and changes one line of the file', () => {
  const { base, start, files } = installation()
  const folders = start()
  // An empty folder changes nothing, so TTS keeps its place. A folder below the base is written
  // relative to it, here as inside/sd, while one outside is written absolute.
  folders.updateModelPaths({ ggufLLM: elsewhere, checkpoints: join(base, 'inside', 'sd'), TTS: '' })
  const moved = { ggufLLM: elsewhere, checkpoints: join(base, 'inside/sd'), TTS: join(base, 'resources/models/TTS') }
  expect([folders.modelPaths, start().modelPaths]).toEqual(Array(2).fill(expect.objectContaining(moved)))
  expect(files()).toEqual({
    'model_config.json': shipped
      .replace(JSON.stringify(SHIPPED_MODEL_FOLDERS.ggufLLM), JSON.stringify(elsewhere))
      .replace(JSON.stringify(SHIPPED_MODEL_FOLDERS.checkpoints), JSON.stringify(join('inside', 'sd'))),
    'model_config.defaults.json': shipped,
  })
})

test('a restore brings back the shipped file byte for byte, also after restarts', () => {
  const { start, files, resources } = installation()
  start().updateModelPaths({ ggufLLM: '/a', lora: '/b' })
  // This start finds the snapshot that the first one took before its change. Were it taken anew,
  // /a and /b would become the defaults.
  start().updateModelPaths({ ggufLLM: '/c' })
  const folders = start()
  const restored = folders.restoreDefaultModelPaths()
  expect([restored.ggufLLM, files()['model_config.json']]).toEqual([join(resources, 'models/LLM/ggufLLM'), shipped])
})

test('a kind that a new version ships is added; what the user chose stays, as does the file’s indentation', () => {
  const own = { ggufLLM: '../mine', karvexLLM: '/k', embedding: '/e' }
  const { start, files, base } = installation({ 'model_config.json': indented(own, 3) })
  expect(start().modelPaths.ggufLLM).toBe(join(base, '../mine'))
  // The first spread puts the user's keys in front, the second appends the new kinds, and the
  // third gives the user's values back.
  expect(files()['model_config.json']).toBe(indented({ ...own, ...SHIPPED_MODEL_FOLDERS, ...own }, 3))
})

test.each([
  ['a half-written file', '{"ggufLLM": "/mine", "karv'],
  ['a list', '[]'],
])('%s costs neither the start nor its bytes, and never becomes the defaults', (_, text) => {
  // With neither a snapshot nor a separate shipped file, the built-in folders serve, and the
  // damaged text is neither rewritten nor copied as defaults.
  const damaged = installation({ 'model_config.json': text })
  damaged.start()
  expect(damaged.files()).toEqual({ 'model_config.json': text })

  // Here a sound start comes first, so a snapshot exists before the file is damaged.
  const { start, resources, files, told } = installation()
  start()
  writeTree(resources, { 'model_config.json': text })
  const folders = start()
  expect([folders.modelPaths.ggufLLM, told.length]).toEqual([join(resources, 'models/LLM/ggufLLM'), 1])
  folders.updateModelPaths({ ggufLLM: elsewhere })
  // Three files remain: the damaged one set aside, the snapshot and the new configuration. Only
  // contents are compared, so the name of the one set aside doesn't matter.
  expect(Object.values(files()).sort()).toEqual(
    [text, shipped, shipped.replace(JSON.stringify(SHIPPED_MODEL_FOLDERS.ggufLLM), JSON.stringify(elsewhere))].sort(),
  )
})

test('a missing file is made anew, without a word', () => {
  const { start, files, told } = installation({})
  start()
  expect([files(), told]).toEqual([{ 'model_config.json': shipped, 'model_config.defaults.json': shipped }, []])
})

test('a user’s own file begins with the folders of the installation, which serve also where no file can be written', () => {
  const ships = indented({ ...SHIPPED_MODEL_FOLDERS, ggufLLM: elsewhere })
  // `taken` is a file, so no configuration can be created below it.
  const { start, files } = installation({ 'model_config.json': ships, taken: '' })
  expect([start('user/config.json'), start('taken/config.json')].map((folders) => folders.modelPaths.ggufLLM)).toEqual([
    elsewhere,
    elsewhere,
  ])
  expect(files()['user/config.json']).toBe(ships)
})

test('a folder that can’t be saved isn’t moved', () => {
  const { start, resources } = installation()
  const folders = start()
  // A copy, because the manager changes its modelPaths object in place.
  const before = { ...folders.modelPaths }
  rmSync(resources, { recursive: true })
  writeTree(join(resources, '..'), { resources: 'a file in the way' })
  expect(() => folders.updateModelPaths({ ggufLLM: '/new' })).toThrow()
  expect(folders.modelPaths).toEqual(before)
})

test('whether models can be stored is answered at once, also while their disk wakes up', async () => {
  const { start, resources } = installation()
  const folders = start()
  const awake = Promise.withResolvers<never[]>()
  // Holds for one call only; the second question reaches the real readdir again.
  vi.mocked(readdir).mockReturnValueOnce(awake.promise as never)
  // A file, where nobody can put another.
  folders.modelPaths.ggufLLM = join(resources, 'model_config.json')
  // The wait runs out while the read is pending, so the answer is the initial one, true.
  expect(await folders.isModelDirWritable()).toBe(true)
  awake.resolve([])
  expect(await folders.isModelDirWritable()).toBe(false)
})
