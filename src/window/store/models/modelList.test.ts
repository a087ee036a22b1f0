/*
 * Checks how listModels merges the catalogue, the models on disk, the user's additions and the
 * previous list, and whose value wins. The helper list fills in empty sources and turns a table of
 * overrides into the overridesFor lookup. Some tests feed one result back in as previous, as when
 * one list replaces another.
 */
import { expect, test } from 'vitest'
import { modelEntryId, type ModelCapabilityValues } from '../../../common/lib/models/modelLibrary.ts'
import type { Model } from '../../../common/types/models.ts'
import { listModels, type ModelSources } from './modelList.ts'

const chat: Model = { name: 'own/chat/chat.gguf', type: 'llamaCPP', supportsToolCalling: false, maxContextSize: 8192 }

interface Given extends Partial<Omit<ModelSources, 'overridesFor'>> {
  overrides?: Record<string, ModelCapabilityValues>
}

function list({ catalogue = [], onDisk = [], custom = {}, previous = [], overrides = {} }: Given) {
  // Keys are whole ids, path key included, such as ggufLLM:own/chat/chat.gguf for the model above.
  const overridesFor = (pathKey: string, name: string) => overrides[modelEntryId(pathKey, name)]
  return listModels({ catalogue, onDisk, custom, previous, overridesFor })
}

const named = (given: Given) =>
  list(given).map(({ name, type, downloaded, isPredefined, isCustom }) =>
    [name, type, ...[downloaded && 'on disk', isPredefined && 'catalogue', isCustom && 'added'].filter(Boolean)].join(
      ' ',
    ),
  )

test('the catalogue comes first, in its order, then what else lies on disk, then what the user added', () => {
  // Model a is in two sources but listed once, in its catalogue place; x likewise keeps its disk
  // place and is marked as added. Without a type, older takes its backend karvex as one, and
  // oldest, with neither, falls back to llamaCPP.
  expect(
    named({
      catalogue: [
        { name: 'b', type: 'karvex' },
        { name: 'a', type: 'llamaCPP' },
      ],
      onDisk: [
        { name: 'x', type: 'llamaCPP' },
        { name: 'a', type: 'llamaCPP' },
      ],
      custom: { added: { type: 'embedding', backend: 'karvex' }, older: { backend: 'karvex' }, oldest: {}, x: {} },
    }),
  ).toEqual([
    'b karvex catalogue',
    'a llamaCPP on disk catalogue',
    'x llamaCPP on disk added',
    'added embedding added',
    'older karvex added',
    'oldest llamaCPP added',
  ])
})

test('a model that was deleted stays until the window reloads', () => {
  const previous = list({ onDisk: [{ name: 'x', type: 'embedding', backend: 'karvex' }] })
  // Only previous still knows x, so type and backend come from there, while downloaded is worked
  // out anew from the empty disk list.
  expect(list({ previous })).toMatchObject([{ name: 'x', type: 'embedding', backend: 'karvex', downloaded: false }])
})

test('projectors are parts of their models', () => {
  // The match ignores case and applies to catalogue and disk alike.
  expect(
    named({
      catalogue: [{ name: 'own/eyes/MMPROJ.gguf', type: 'llamaCPP' }],
      onDisk: [{ name: 'x/mmproj-F16.gguf', type: 'llamaCPP' }],
    }),
  ).toEqual([])
})

// The projector decides supportsVision only where no layer has set it, so an explicit false
// stands.
test.for<{ what: string; entry?: Partial<Model>; override?: ModelCapabilityValues; expected: Partial<Model> }>([
  { what: 'a projector makes a vision model', entry: { mmproj: 'p' }, expected: { supportsVision: true, mmproj: 'p' } },
  {
    what: 'unless the catalogue says no',
    entry: { mmproj: 'p', supportsVision: false },
    expected: { supportsVision: false },
  },
  {
    what: "the user's word wins, and the rest stays",
    override: { supportsToolCalling: true },
    expected: { supportsToolCalling: true, maxContextSize: 8192 },
  },
])('$what', ({ entry, override, expected }) => {
  const overrides = override && { 'ggufLLM:own/chat/chat.gguf': override }
  expect(list({ catalogue: [{ ...chat, ...entry }], overrides })[0]).toMatchObject(expected)
})

test('a correction that was taken back is gone at once', () => {
  const overrides = { 'ggufLLM:own/chat/chat.gguf': { mmproj: 'p', supportsToolCalling: true } }
  const previous = list({ catalogue: [chat], overrides })
  // previous still carries the projector and the tool calling, but for a catalogue model at most
  // the backend is taken from it.
  expect(list({ catalogue: [chat], previous })).toEqual(list({ catalogue: [chat] }))
})
