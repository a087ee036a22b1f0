/*
 * Checks that different spellings of one model meet in one key, and that labels, list ids and
 * folder keys come out as expected. These are plain functions of their arguments, so the tests
 * share no state.
 */
import { expect, test } from 'vitest'
import {
  canonicalPathKey,
  modelEntryId,
  modelLabel,
  normalizeModelKey,
  pathKeyForCatalogModel,
  readableModelName,
} from './modelLibrary.ts'

// In the last row both sides become `org/repo/model.gguf`: double slashes shrink to one, outer
// ones go, and capitals are lowered.
test.each([
  ['Owner/Repo/Model.GGUF', 'Owner---Repo/Model.GGUF'],
  ['owner/repo/sub/file.onnx', 'owner---repo---sub---file.onnx'],
  ['owner/repo/Q5/file.gguf', 'owner---repo\\Q5\\file.gguf'],
  ['Org//Repo/Model.GGUF', '/org/repo/model.gguf/'],
])('%s and %s are one model', (catalogue, disk) => {
  expect(normalizeModelKey(disk)).toBe(normalizeModelKey(catalogue))
})

test('names for people and for lists', () => {
  expect([modelLabel('a/b/c.gguf'), modelLabel('c.gguf'), readableModelName('a---b\\C.gguf')]).toEqual([
    'c.gguf',
    'c.gguf',
    'a/b/C.gguf',
  ])
  expect([modelEntryId('lora', 'A/b'), ...['loras', 'checkpoint', 'vae'].map(canonicalPathKey)]).toEqual([
    'lora:a/b',
    'lora',
    'checkpoints',
    'vae',
  ])
})

test('an embedding model needs a backend to have a folder', () => {
  expect([
    pathKeyForCatalogModel('embedding', 'karvex'),
    pathKeyForCatalogModel('embedding'),
    pathKeyForCatalogModel('cloud'),
  ]).toEqual([{ pathKey: 'embedding', useCase: 'embedding', serviceBackend: 'karvex' }, undefined, undefined])
})
