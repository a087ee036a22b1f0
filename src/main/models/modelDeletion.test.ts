/*
 * Runs deletions against real temporary folders and checks both what goes and what stays. Two
 * tables of cases feed a single test, which writes the files and links that a case names, deletes
 * one path and compares the tree before and after. The other tests look at what the tables leave
 * out: the copies in ComfyUI's tree and the wording of refusals. In all of them pathsIn turns
 * short folder names into the absolute paths that the deletion works with.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import type { ModelPaths } from '../../common/types/models.ts'
import { deleteModel, resolveModelPath } from './modelDeletion.ts'

interface Case {
  /** Path keys and their folders; the three fixed kinds lie in folders of their own name unless a case moves them. */
  folders?: Record<string, string>
  /**
   * Kinds whose folder appears in no file or link are still configured, just without a folder on
   * disk, so the cases also cover model folders that don't exist.
   */
  files: string[]
  /** Link and what it leads to. */
  links?: Record<string, string>
  delete: string
  /** What goes; nothing when the deletion must be refused. */
  gone?: string[]
}

/**
 * No entry sets `gone`, which makes the test expect a refusal and an untouched tree. Apart from
 * the path that doesn't exist, an entry fails one of two checks: the path must lie strictly inside
 * a model folder without holding one, and a folder may not hold too many models. Q4 and Q8 in one
 * repository are two where one is allowed. In the shared folder the single Q4.gguf is already too
 * much, because the folder itself counts as a model of the other kind.
 */
const refused: Record<string, Case> = {
  'a model folder': { files: ['gguf/a.gguf'], delete: 'gguf' },
  'a model folder inside another one': {
    folders: { karvexLLM: 'm', ggufLLM: 'm/gguf' },
    files: ['m/gguf/a.gguf', 'm/x---y/model.xml'],
    delete: 'm/gguf',
  },
  'a folder around a model folder': {
    folders: { karvexLLM: 'm', ggufLLM: 'm/deep/down/gguf' },
    files: ['m/deep/down/gguf/a.gguf'],
    delete: 'm/deep',
  },
  'a folder around the link to a model folder': {
    folders: { karvexLLM: 'm', ggufLLM: 'm/x---y/link' },
    files: ['disk/a.gguf', 'm/x---y/model.xml'],
    links: { 'm/x---y/link': 'disk' },
    delete: 'm/x---y',
  },
  'a link to a model folder': {
    folders: { karvexLLM: 'm' },
    files: ['gguf/a.gguf', 'm/b/c'],
    links: { 'm/link': 'gguf' },
    delete: 'm/link',
  },
  'one backend’s folder of embedding models': { files: ['embedding/llamaCPP/a.gguf'], delete: 'embedding/llamaCPP' },
  'a repository with two models': { files: ['gguf/x---y/Q4.gguf', 'gguf/x---y/Q8.gguf'], delete: 'gguf/x---y' },
  'a folder that two kinds share and one fills': {
    folders: { karvexLLM: 'm', ggufLLM: 'm' },
    files: ['m/x---y/Q4.gguf'],
    delete: 'm/x---y',
  },
  'a path outside': { files: ['gguf/a.gguf', 'other/b.gguf'], delete: 'other/b.gguf' },
  'a path that climbs out': { files: ['gguf/a.gguf', 'other/b.gguf'], delete: 'gguf/../other/b.gguf' },
  'a link that leads outside': {
    files: ['gguf/a.gguf', 'other/b.gguf'],
    links: { 'gguf/b.gguf': 'other/b.gguf' },
    delete: 'gguf/b.gguf',
  },
  'a link outside that leads to a model': {
    files: ['gguf/a.gguf'],
    links: { 'other/link.gguf': 'gguf/a.gguf' },
    delete: 'other/link.gguf',
  },
  'a neighbour whose name begins alike': { files: ['gguf/a.gguf', 'gguf-old/b.gguf'], delete: 'gguf-old/b.gguf' },
  'what isn’t there': { files: ['gguf/a.gguf'], delete: 'gguf/b.gguf' },
}

/**
 * `gone` has to name whatever vanishes, side effects included. A projector goes with the last
 * model, because the clean-up finds nothing but projectors left in the folder, and it stays while
 * Q8.gguf still lies there. Of the split model, 00002-of-00003 stays: it belongs to a set of
 * three, while the deleted first part belongs to a set of two.
 */
const deleted: Record<string, Case> = {
  'the last model of a repository, with its folders': {
    files: ['gguf/a.gguf', 'gguf/x---y/Q4/m.gguf'],
    delete: 'gguf/x---y/Q4/m.gguf',
    gone: ['gguf/x---y/Q4/m.gguf'],
  },
  'one of two models, and nothing beside it': {
    files: ['gguf/x---y/Q4.gguf', 'gguf/x---y/Q8.gguf'],
    delete: 'gguf/x---y/Q4.gguf',
    gone: ['gguf/x---y/Q4.gguf'],
  },
  'a model that is a folder': {
    files: ['karvex/x---y/model.xml', 'karvex/x---y/t/t.json', 'karvex/other/model.xml'],
    delete: 'karvex/x---y',
    gone: ['karvex/x---y/model.xml', 'karvex/x---y/t/t.json'],
  },
  'a model beside a nested model folder': {
    folders: { karvexLLM: 'm', ggufLLM: 'm/gguf' },
    files: ['m/gguf/a.gguf', 'm/x---y/model.xml'],
    delete: 'm/x---y',
    gone: ['m/x---y/model.xml'],
  },
  'a model in a folder that lies inside the one for everything': {
    folders: { checkpoints: 'm', karvexLLM: 'm/karvex' },
    files: ['m/karvex/x---y/model.xml', 'm/karvex/other/model.xml'],
    delete: 'm/karvex/x---y',
    gone: ['m/karvex/x---y/model.xml'],
  },
  'a split model, by its first part': {
    files: ['gguf/m-00001-of-00002.gguf', 'gguf/m-00002-of-00002.gguf', 'gguf/m-00002-of-00003.gguf'],
    delete: 'gguf/m-00001-of-00002.gguf',
    gone: ['gguf/m-00001-of-00002.gguf', 'gguf/m-00002-of-00002.gguf'],
  },
  'the last model that a projector was for': {
    files: ['gguf/a.gguf', 'gguf/x---y/Q4/m.gguf', 'gguf/x---y/mmproj-F16.gguf'],
    delete: 'gguf/x---y/Q4/m.gguf',
    gone: ['gguf/x---y/Q4/m.gguf', 'gguf/x---y/mmproj-F16.gguf'],
  },
  'a model whose projector another one needs': {
    files: ['gguf/x---y/Q4.gguf', 'gguf/x---y/Q8.gguf', 'gguf/x---y/mmproj-F16.gguf'],
    delete: 'gguf/x---y/Q4.gguf',
    gone: ['gguf/x---y/Q4.gguf'],
  },
  'a part for pictures beside a projector that is listed itself': {
    folders: { clip: 'clip' },
    files: ['clip/q/encoder.gguf', 'clip/q/mmproj.gguf'],
    delete: 'clip/q/encoder.gguf',
    gone: ['clip/q/encoder.gguf'],
  },
  'the folder of a split model': {
    files: ['gguf/a.gguf', 'gguf/x/m-00001-of-00002.gguf', 'gguf/x/m-00002-of-00002.gguf'],
    delete: 'gguf/x',
    gone: ['gguf/x/m-00001-of-00002.gguf', 'gguf/x/m-00002-of-00002.gguf'],
  },
  'a link, but not the model it leads to': {
    files: ['gguf/a.gguf'],
    links: { 'gguf/same.gguf': 'gguf/a.gguf' },
    delete: 'gguf/same.gguf',
    gone: ['gguf/same.gguf'],
  },
  'a link to a folder, but not the model it leads to': {
    files: ['karvex/x---y/model.xml'],
    links: { 'karvex/same': 'karvex/x---y' },
    delete: 'karvex/same/',
    gone: ['karvex/same'],
  },
  'a folder with a link inside, but not what that leads to': {
    files: ['karvex/x---y/model.xml', 'karvex/other/model.xml'],
    links: { 'karvex/x---y/base': 'karvex/other' },
    delete: 'karvex/x---y',
    gone: ['karvex/x---y/model.xml', 'karvex/x---y/base'],
  },
  'a model in a folder reached through a link': {
    folders: { ggufLLM: 'link' },
    files: ['disk/a.gguf', 'disk/b.gguf'],
    links: { link: 'disk' },
    delete: 'link/a.gguf',
    gone: ['disk/a.gguf'],
  },
}

// Titles must differ between the two tables: with the same key in both, the later spread wins and
// the refused case would silently not run.
test.each(Object.entries({ ...refused, ...deleted }))('deleting %s', async (_, given) => {
  const root = writeTree(temporaryFolder(), Object.fromEntries(given.files.map((file) => [file, 'x'])))
  for (const [link, target] of Object.entries(given.links ?? {})) {
    // A link may lie in a folder that no file has created, such as `other` for other/link.gguf.
    mkdirSync(dirname(join(root, link)), { recursive: true })
    // Both ends are absolute, since a relative target would be looked up from the link's own
    // folder.
    symlinkSync(join(root, target), join(root, link))
  }
  // The case is spread last, so it can move a fixed kind (karvexLLM from `karvex` to `m`) or add
  // another, such as checkpoints.
  const folders = { ggufLLM: 'gguf', karvexLLM: 'karvex', embedding: 'embedding', ...given.folders }
  const before = readTree(root)
  // The path is glued on, not joined: join would shorten gguf/../other/b.gguf to other/b.gguf
  // before the deletion sees it. With no ComfyUI folder given, mirrored copies play no part here.
  const answer = await deleteModel(pathsIn(root, folders), `${root}/${given.delete}`, undefined, { warn: () => {} })

  // Without `gone` the filter keeps each path, so a refusal must leave the listing as it was.
  const left = Object.keys(before).filter((path) => !given.gone?.includes(path))
  expect(answer.success).toBe(given.gone !== undefined)
  expect(Object.keys(readTree(root)).sort()).toEqual(left.sort())
})

/**
 * The three kinds start out empty because ModelPaths requires them; an empty one counts as not
 * configured and is skipped when the model folders are collected.
 */
function pathsIn(root: string, folders: Record<string, string>): ModelPaths {
  const absolute = Object.fromEntries(Object.entries(folders).map(([key, folder]) => [key, join(root, folder)]))
  return { ggufLLM: '', karvexLLM: '', embedding: '', ...absolute }
}

test("a face model takes ComfyUI's copy along, but no folder with other models that is in its place", async () => {
  const root = writeTree(temporaryFolder(), {
    'faces/a.onnx': '',
    'faces/b.onnx': '',
    'faces/c.onnx': '',
    'faces/x---y/d.onnx': '',
    'faces/x---z/e.onnx': '',
    'comfy/insightface/a.onnx': '',
    'comfy/insightface/b.onnx/other.onnx': '',
    'comfy/insightface/c.onnx': '',
    'comfy/insightface/x---y/d.onnx': '',
    'comfy/insightface/x---z/gguf/a.gguf': '',
  })
  // The gguf folder lies inside the very place where the copy of x---z would be, so removing that
  // copy would take another kind's models along.
  const paths = pathsIn(root, { faceswap: 'faces', ggufLLM: 'comfy/insightface/x---z/gguf' })
  const log: string[] = []
  const remove = (name: string) =>
    deleteModel(paths, join(root, 'faces', name), join(root, 'comfy'), { warn: (line) => void log.push(line) })
  // A copy that can't be removed only leads to a warning, so the deletion succeeds all four times.
  // For b.onnx the copy's place is taken by a folder, which a removal meant for a file doesn't
  // touch; c.onnx is never deleted and keeps its copy.
  for (const name of ['a.onnx', 'b.onnx', 'x---y', 'x---z']) expect(await remove(name)).toEqual({ success: true })
  expect(Object.keys(readTree(root)).sort()).toEqual([
    'comfy/insightface/b.onnx/other.onnx',
    'comfy/insightface/c.onnx',
    'comfy/insightface/x---z/gguf/a.gguf',
    'faces/c.onnx',
  ])
  const stayed = expect.stringContaining('Could not remove mirrored model copy ')
  // One warning for b.onnx and one for x---z; a third would mean that a removable copy was left
  // behind.
  expect(log).toEqual([stayed, stayed])
})

test('a refusal says why', () => {
  const root = writeTree(temporaryFolder(), { 'gguf/a.gguf': '', 'other.gguf': '' })
  const paths = pathsIn(root, { ggufLLM: 'gguf' })
  const [outside, missing] = [join(root, 'other.gguf'), join(root, 'missing.gguf')]
  // Kinds without a folder don't make one of the folder that the application runs in.
  const started = resolve('package.json')
  // The order of the checks shows here: an empty path is turned down first, then a missing one,
  // and only an existing path is compared with the model folders. Messages repeat the path as it
  // was given, not its real one.
  expect([outside, started, missing, ''].map((path) => resolveModelPath(paths, path))).toEqual([
    { error: `Path is outside the configured model directories: ${outside}` },
    { error: `Path is outside the configured model directories: ${started}` },
    { error: `Path does not exist: ${missing}` },
    { error: 'No path given.' },
  ])
})
