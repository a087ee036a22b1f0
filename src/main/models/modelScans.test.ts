/*
 * Runs the model scans against small real folder trees and compares the lists they return, so an
 * extra model fails a test as surely as a missing one. Each test writes its files and links, then
 * hands the matching path table to the scans. The scans by kind return names and follow links for
 * GGUF and ComfyUI files; the library scan measures sizes, follows no link and reports folders it
 * couldn't read.
 */
import { execFileSync } from 'node:child_process'
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import type { ModelPaths } from '../../common/types/models.ts'
import { deleteModel } from './modelDeletion.ts'
import {
  scanComfyUIModels,
  scanEmbedding,
  scanGGUFLLMModels,
  scanKarvexModels,
  scanModelLibrary,
} from './modelScans.ts'

const log = { warn: () => {} }

/** Folders named like their path keys. */
function modelFolders(files: Record<string, string>): { root: string; paths: ModelPaths } {
  const root = writeTree(temporaryFolder(), files)
  // Just these five keys get a path, so scan targets with other keys are passed over for want of a
  // folder.
  const keys = ['ggufLLM', 'karvexLLM', 'embedding', 'checkpoints', 'TTS']
  const paths = Object.fromEntries(keys.map((key) => [key, join(root, key)]))
  return { root, paths: { ggufLLM: '', karvexLLM: '', embedding: '', ...paths } }
}

// Only the first "---" becomes a slash, so `a---b---c.gguf` turns into `a/b---c.gguf`.
// `constructor` is no key of the path table itself; without the own-property check the lookup
// would yield a function inherited from Object instead of a path.
test('names what was downloaded as the hub does', async () => {
  const { root, paths } = modelFolders({
    'ggufLLM/owner---repo/Q5/m-00001-of-00002.gguf': '',
    'ggufLLM/owner---repo/README.md': '',
    'ggufLLM/a---b---c.gguf': '',
    'karvexLLM/owner---repo/model.xml': '',
    'karvexLLM/notes.txt': '',
    'embedding/karvex/owner---embed/model.xml': '',
    'embedding/llamaCPP/owner---repo/e.gguf': '',
    'checkpoints/b/sd.safetensors': '',
    'checkpoints/a.ckpt': '',
  })
  symlinkSync(join(root, 'gone'), join(root, 'karvexLLM', 'broken'))
  const embedding = { downloaded: true, type: 'embedding', default: false }
  expect({
    gguf: (await scanGGUFLLMModels(paths, log)).sort(),
    karvex: await scanKarvexModels(paths),
    embedding: await scanEmbedding(paths, log),
    comfy: await scanComfyUIModels(paths, 'checkpoints', log),
    none: await scanComfyUIModels(paths, 'constructor', log),
  }).toEqual({
    gguf: ['a/b---c.gguf', 'owner/repo/Q5/m-00001-of-00002.gguf'],
    karvex: ['owner/repo'],
    embedding: [
      { ...embedding, name: 'owner/embed', backend: 'karvex' },
      { ...embedding, name: 'owner/repo/e.gguf', backend: 'llamaCPP' },
    ],
    comfy: ['a.ckpt', join('b', 'sd.safetensors')],
    none: [],
  })
})

test('finds language models behind a link to another disk, whatever else is linked', async () => {
  const { root, paths } = modelFolders({ 'ggufLLM/a.gguf': '', 'disk/owner---repo/b.gguf': '' })
  // `around` leads to the parent of the scanned folder, `itself` back to it, `circle` to its own
  // path and `gone` nowhere. Followed blindly, the first two would list the same files again or
  // never end, so just the real file and the one on the other disk may appear.
  const links = {
    'owner---repo': 'disk/owner---repo',
    around: '.',
    itself: 'ggufLLM',
    circle: 'ggufLLM/circle',
    gone: 'x',
  }
  for (const [name, target] of Object.entries(links)) symlinkSync(join(root, target), join(root, 'ggufLLM', name))
  expect((await scanGGUFLLMModels(paths, log)).sort()).toEqual(['a.gguf', 'owner/repo/b.gguf'])
})

test('finds ComfyUI’s models behind links, as ComfyUI does', async () => {
  const { root, paths } = modelFolders({ 'checkpoints/a.ckpt': '', 'disk/xl/b.ckpt': '', 'disk/c.ckpt': '' })
  const links = { xl: 'disk/xl', 'c.ckpt': 'disk/c.ckpt', 'gone.ckpt': 'x' }
  for (const [name, target] of Object.entries(links)) symlinkSync(join(root, target), join(root, 'checkpoints', name))
  expect(await scanComfyUIModels(paths, 'checkpoints', log)).toEqual(['a.ckpt', 'c.ckpt', join('xl', 'b.ckpt')])
})

// Sizes are the lengths of the texts: 3 + 2 = 5 bytes go to the first part, and the second isn't
// listed. `lost` has no part 1 on disk, so its part 2 stands for itself with 1 byte.
test('a model in several files is one model, and a part without its first stays in sight', async () => {
  const { paths } = modelFolders({
    'ggufLLM/m-00001-of-00002.gguf': '123',
    'ggufLLM/m-00002-of-00002.gguf': '45',
    'ggufLLM/lost-00002-of-00002.gguf': '6',
  })
  const { models } = await scanModelLibrary(paths, log)
  expect(Object.fromEntries(models.map(({ name, sizeBytes }) => [name, sizeBytes]))).toEqual({
    'm-00001-of-00002.gguf': 5,
    'lost-00002-of-00002.gguf': 1,
  })
  expect(await scanGGUFLLMModels(paths, log)).toEqual(models.map(({ name }) => name))
})

test('the library measures each model and never follows a link', async () => {
  const { root, paths } = modelFolders({
    'ggufLLM/o---r/a.gguf': '1234',
    'ggufLLM/o---r/README.md': '',
    'karvexLLM/o---r/model.bin': '12345',
    'karvexLLM/o---r/t/t.json': '123',
    'TTS/voice/model.bin': '1',
  })
  // A link counts with its own size, which is the length of the path it holds. This one holds
  // `root`, hence 5 + 3 + `root.length` bytes below; following it would measure the whole tree,
  // round and round.
  symlinkSync(root, join(root, 'karvexLLM/o---r/loop'))
  symlinkSync(join(root, 'ggufLLM/o---r/a.gguf'), join(root, 'ggufLLM/same.gguf'))
  const { models, failedPathKeys } = await scanModelLibrary(paths, log)
  const link = root.length
  const found = models.map(({ modifiedAt, absolutePath, ...model }) => ({
    ...model,
    at: absolutePath.slice(link + 1),
    recent: modifiedAt > 0,
  }))
  const model = { recent: true, isDirectory: true, serviceBackend: 'karvex' }
  expect([found, failedPathKeys]).toEqual([
    [
      {
        ...model,
        pathKey: 'ggufLLM',
        useCase: 'llm',
        serviceBackend: 'llama_cpp',
        name: 'o---r/a.gguf',
        sizeBytes: 4,
        isDirectory: false,
        at: 'ggufLLM/o---r/a.gguf',
      },
      { ...model, pathKey: 'karvexLLM', useCase: 'llm', name: 'o---r', sizeBytes: 8 + link, at: 'karvexLLM/o---r' },
      { ...model, pathKey: 'TTS', useCase: 'speech', name: 'voice', sizeBytes: 1, at: 'TTS/voice' },
    ],
    [],
  ])
})

// Reading a file as a folder fails even for an administrator, whom removed permissions wouldn't
// stop.
test('a folder that can’t be read costs only its own models', async () => {
  const { paths } = modelFolders({ 'ggufLLM/a.gguf': '', karvexLLM: 'a file in the place of the folder' })
  const { models, failedPathKeys } = await scanModelLibrary(paths, log)
  expect([models.map(({ name }) => name), failedPathKeys]).toEqual([['a.gguf'], ['karvexLLM']])
})

test.runIf(process.platform === 'linux')(
  'one below it that can’t be read costs not even the models beside it',
  async () => {
    const { root, paths } = modelFolders({ 'ggufLLM/a.gguf': '' })
    // Deeper than any path may be long, which stops an administrator as well.
    const folder = join(root, 'ggufLLM')
    // Registered before the folders are made, so that they go even if a later step fails.
    onTestFinished(() => void execFileSync('rm', ['-rf', folder]))
    // 20 names of 250 characters make a path of over 5,000, beyond Linux's limit of 4,096 for one
    // call. Changing into each folder keeps the single calls short enough to build it.
    const program = "import os\nfor _ in range(20): os.mkdir('x' * 250); os.chdir('x' * 250)"
    execFileSync('python3', ['-c', program], { cwd: folder })
    const { models, failedPathKeys } = await scanModelLibrary(paths, log)
    expect([models.map(({ name }) => name), failedPathKeys]).toEqual([['a.gguf'], []])
  },
)

test('what a stopped download has left is listed behind the models, under the name of its own', async () => {
  const folder = 'checkpoints/0123456789abcdef_tmp'
  const name = 'o/r/a.safetensors'
  // The second folder holds nothing but its note, so its size equals the note's length and it is
  // left out. The first counts 5 + 2 bytes of parts and 17 of note, 24 in all.
  const { root, paths } = modelFolders({
    [`${folder}/name.txt`]: name,
    [`${folder}/1.part`]: '12345',
    [`${folder}/2`]: '67',
    'checkpoints/0000000000000000_tmp/name.txt': 'nothing/yet',
    'TTS/voice/model.bin': '',
  })
  const { models } = await scanModelLibrary(paths, log)
  expect(models).toMatchObject([
    { name: 'voice' },
    { name, isUnfinished: true, sizeBytes: 7 + name.length, absolutePath: join(root, folder) },
  ])
  expect(await deleteModel(paths, join(root, folder), undefined, log)).toEqual({ success: true })
})

test('an unfinished download is no model', async () => {
  const folder = '0123456789abcdef_tmp'
  const places = ['ggufLLM', 'karvexLLM', 'embedding/karvex', 'embedding/llamaCPP', 'checkpoints', 'TTS']
  // Without a `name.txt` these folders don't show up as unfinished downloads either, so even the
  // library stays empty.
  const { paths } = modelFolders(Object.fromEntries(places.map((place) => [`${place}/${folder}/half.gguf`, ''])))
  expect([
    await scanGGUFLLMModels(paths, log),
    await scanKarvexModels(paths),
    await scanEmbedding(paths, log),
    await scanComfyUIModels(paths, 'checkpoints', log),
    (await scanModelLibrary(paths, log)).models,
  ]).toEqual([[], [], [], [], []])
})
