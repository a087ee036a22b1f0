/*
 * Checks how buildEntries joins the catalogue, preset needs, speech models and scanned files into
 * rows, and how entriesToDownloadParams turns rows into download requests. The makers at the top
 * fill in complete inputs, so that a test states only the fields it is about. Rows come out by
 * source, catalogue first, then disk, presets and speech, and the expected arrays rely on that
 * order.
 */
import { expect, test } from 'vitest'
import type { ScannedModel } from '../../../../common/types/models.ts'
import type { ModelRecord } from '../modelList.ts'
import { entriesToDownloadParams } from './downloadRequests.ts'
import { buildEntries, type LibrarySources, type RequiredModelInput } from './rows.ts'

/**
 * By default a catalogue model that isn't downloaded. Its llamaCPP type puts it under the path key
 * ggufLLM, so record('x') gets the id ggufLLM:x.
 */
const record = (name: string, fields: Partial<ModelRecord> = {}): ModelRecord => ({
  name,
  type: 'llamaCPP',
  downloaded: false,
  isPredefined: true,
  isCustom: false,
  ...fields,
})
const scanned = (pathKey: string, name: string, fields: Partial<ScannedModel> = {}): ScannedModel => ({
  pathKey,
  name,
  useCase: 'media',
  serviceBackend: 'comfyui',
  absolutePath: `/m/${pathKey}/${name}`,
  sizeBytes: 5,
  modifiedAt: 7,
  isDirectory: false,
  ...fields,
})
/**
 * The input spells its link additionalLicenceLink; rows and download requests spell it
 * additionalLicenseLink.
 */
const needed = (
  presetName: string,
  type: string,
  model: string,
  additionalLicenceLink?: string,
): RequiredModelInput => ({ presetName, type, model, additionalLicenceLink })

/**
 * Sources left out are empty, so a row can come only from what the test passes.
 */
const build = (sources: Partial<LibrarySources>) =>
  buildEntries({ catalogModels: [], scanned: [], requiredModels: [], speechModels: [], preferences: {}, ...sources })

test('a catalogue model knows its place on disk, and keeps its own name', () => {
  const catalogModels = [record('Own/Repo/a.gguf', { downloaded: true, llamaCppArgs: '-fa' })]
  // The folder name Own---Repo and the catalogue's Own/Repo lead to the same id, so the catalogue
  // row takes its place on disk from the scanned file.
  const [entry, ...others] = build({
    catalogModels,
    scanned: [scanned('ggufLLM', 'Own---Repo/a.gguf', { useCase: 'llm' })],
  })
  // The disk loop passes over a finished llm file, so it makes no second row.
  expect(others).toEqual([])
  // toEqual ignores undefined fields, so isUnfinished and the unset publisher settings needn't be
  // listed.
  expect(entry).toEqual({
    id: 'ggufLLM:own/repo/a.gguf',
    name: 'Own/Repo/a.gguf',
    label: 'a.gguf',
    useCase: 'llm',
    pathKey: 'ggufLLM',
    serviceBackend: 'llama_cpp',
    source: 'catalog',
    downloaded: true,
    absolutePath: '/m/ggufLLM/Own---Repo/a.gguf',
    sizeBytes: 5,
    modifiedAt: 7,
    isDirectory: false,
    capabilities: {},
    hasCapabilityOverrides: false,
    favorite: false,
    requiredBy: [],
    llamaCppArgs: '-fa',
  })
})

// isPredefined decides first. The last case is neither added nor on disk, as when listModels keeps
// a deleted model, and still counts as custom, because disk requires downloaded.
test.for([
  [{}, 'catalog'],
  [{ isPredefined: false, isCustom: true, downloaded: true }, 'custom'],
  [{ isPredefined: false, downloaded: true }, 'disk'],
  [{ isPredefined: false }, 'custom'],
] as const)('a model with %j is known from: %s', ([fields, source]) => {
  expect(build({ catalogModels: [record('x', fields)] })[0].source).toBe(source)
})

test('a cloud model has no row', () => {
  // The embedding record names no backend and gets no placement either, so the catalogue loop
  // skips both.
  expect(build({ catalogModels: [record('x', { type: 'cloud' }), record('y', { type: 'embedding' })] })).toEqual([])
})

test('a model that two presets need is one row, under whichever name its folder has', () => {
  // loras and lora are one path key, so the first three needs share an id. Preset A needs it twice
  // but is credited once.
  const requiredModels = [
    needed('A', 'loras', 'own/detail'),
    needed('B', 'lora', 'own/detail'),
    needed('A', 'lora', 'own/detail'),
    needed('A', 'vae', 'own/v', 'https://x'),
  ]
  const rows = build({ scanned: [scanned('lora', 'own---detail'), scanned('vae', 'mine/v2')], requiredModels })
  // The disk loop runs before the loop over needs, so own/v, which isn't on disk, comes last. A
  // scanned file takes its name from the need it meets; mine/v2 meets none and stays a disk row.
  expect(
    rows.map(({ name, pathKey, source, downloaded, requiredBy, additionalLicenseLink }) => [
      name,
      pathKey,
      source,
      downloaded,
      requiredBy,
      additionalLicenseLink,
    ]),
  ).toEqual([
    ['own/detail', 'lora', 'catalog', true, ['A', 'B'], undefined],
    ['mine/v2', 'vae', 'disk', true, [], undefined],
    ['own/v', 'vae', 'catalog', false, ['A'], 'https://x'],
  ])
})

test('a speech model belongs to the service that runs it, on disk and before', () => {
  const speechModels = [
    { name: 'openai/whisper-base', pathKey: 'STT', usedBy: 'Speech To Text', serviceBackend: 'whisper' },
    { name: 'Qwen/tts', pathKey: 'TTS', usedBy: 'Text To Speech', serviceBackend: 'qwen3_tts' },
  ] as const
  // The scan reports karvex for this folder, but the speech entry's whisper takes precedence.
  const rows = build({
    speechModels,
    scanned: [scanned('STT', 'openai---whisper-base', { useCase: 'speech', serviceBackend: 'karvex' })],
  })
  expect(
    rows.map(({ name, serviceBackend, downloaded, requiredBy }) => [name, serviceBackend, downloaded, requiredBy]),
  ).toEqual([
    ['openai/whisper-base', 'whisper', true, ['Speech To Text']],
    ['Qwen/tts', 'qwen3_tts', false, ['Text To Speech']],
  ])
})

test("the user's favourites and corrections are on their rows", () => {
  const preferences = { 'ggufLLM:x': { favorite: true, capabilities: { supportsVision: true } } }
  // The correction turns supportsVision from false to true, while maxContextSize 9, which it
  // doesn't mention, stays.
  expect(
    build({ catalogModels: [record('x', { supportsVision: false, maxContextSize: 9 })], preferences })[0],
  ).toMatchObject({
    favorite: true,
    hasCapabilityOverrides: true,
    capabilities: { supportsVision: true, maxContextSize: 9 },
  })
})

test('what is missing becomes download requests, each projector once and behind its model', () => {
  const eyes = { mmproj: 'own/mmproj' }
  // own/there is downloaded and gets no request of its own; own/a and own/b share a projector,
  // which is requested once, right after own/a.
  const rows = build({
    catalogModels: [record('own/a', eyes), record('own/there', { downloaded: true, ...eyes }), record('own/b', eyes)],
    speechModels: [{ name: 'Qwen/tts', pathKey: 'TTS', usedBy: 'Speech', serviceBackend: 'qwen3_tts' }],
    requiredModels: [needed('A', 'vae', 'own/v', 'https://x')],
  })
  const gguf = { type: 'ggufLLM', backend: 'llama_cpp', model_path: 'llama_cpp/ggufLLM' }
  // The speech row runs on qwen3_tts, yet its request names karvex, and so does the path built
  // from it.
  expect(entriesToDownloadParams(rows, (type, backend) => `${backend}/${type}`)).toEqual([
    { repo_id: 'own/a', ...gguf },
    { repo_id: 'own/mmproj', ...gguf },
    { repo_id: 'own/b', ...gguf },
    {
      repo_id: 'own/v',
      type: 'vae',
      backend: 'comfyui',
      model_path: 'comfyui/vae',
      additionalLicenseLink: 'https://x',
    },
    { repo_id: 'Qwen/tts', type: 'TTS', backend: 'karvex', model_path: 'karvex/TTS' },
  ])
})
