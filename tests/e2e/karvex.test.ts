import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ComfyUiPreset } from '../../src/common/types/preset.ts'
import { installFakeComfyUi } from '../fakes/comfyui/install.ts'
import { dummyImage, mediaRequest } from '../fakes/comfyui/requests.ts'
import { installFakePackageTools, ksrvArchive, placeKarvexModel } from '../fakes/llama-server/ksrv.ts'
import { startReleaseServer, type ReleaseServer } from '../fakes/releaseServer.ts'
import { installFakeUv } from '../fakes/uv/install.ts'
import { startApp, type App } from './app.ts'
import { behave } from './comfyUi.ts'
import { ask, promptField } from './prompt.ts'

/**
 * The model servers know these names with `---` for the slash, as in
 * `Karvex---Kokoro-82M-int8-kx`; the requests below convert them.
 */
const CHAT = 'Karvex/Qwen3.5-9B-int4-kx'
const EMBEDDING = 'Karvex/bge-base-en-v1.5-fp16-kx'
const VOICE = 'Karvex/Kokoro-82M-int8-kx'
const EARS = 'Karvex/whisper-base-int8-kx'
const PICTURES = 'maker/pictures-kx'
/**
 * Node 2 saves output 0 of node 1. The prefix `Served` is what the picture test looks for in the
 * address of the result.
 */
const picturePreset: ComfyUiPreset = {
  ...dummyImage,
  name: 'Model server',
  comfyUiApiWorkflow: {
    1: {
      class_type: 'OpenAICompatibleImageGeneration',
      inputs: { model: PICTURES, base_url: '', text: '', seed: 0, steps: 4, width: 512, height: 512 },
    },
    2: { class_type: 'SaveImage', inputs: { filename_prefix: 'Served', images: ['1', 0] } },
  },
  requiredModels: [{ type: 'karvex-image', model: PICTURES }],
}

let app: App
let page: Page
let releases: ReleaseServer

beforeAll(async () => {
  releases = await startReleaseServer(ksrvArchive())
  // `prepare` adds PATH to this same object, because the home folder isn't known earlier. This
  // works only as long as `startApp` reads `env` after `prepare`.
  const env: Record<string, string> = {
    ZMBX_MODEL_SERVER_STORAGE: releases.url,
    FAKE_COMFYUI: JSON.stringify({ holdsAt: 'SaveImage' }),
  }
  app = await startApp({
    env,
    async prepare({ home, resources }) {
      installFakeUv(resources)
      installFakeComfyUi(resources)
      const tools = join(home, 'programs')
      await installFakePackageTools(tools, INSTALLED)
      env.PATH = `${tools}:${process.env.PATH}`
      await placeKarvexModel(resources, 'LLM/karvex', CHAT)
      // A model of this name lies in three of the folders. It takes a minute to load, which leaves
      // the last tests time to stop it halfway.
      await placeKarvexModel(resources, 'LLM/karvex', 'maker/slow', { loadMs: 60_000 })
      await placeKarvexModel(resources, 'LLM/embedding/karvex', EMBEDDING)
      await placeKarvexModel(resources, 'LLM/embedding/karvex', 'maker/slow', { loadMs: 60_000 })
      await placeKarvexModel(resources, 'TTS', VOICE)
      await placeKarvexModel(resources, 'STT', EARS)
      await placeKarvexModel(resources, 'karvex-image', PICTURES)
      await placeKarvexModel(resources, 'karvex-image', 'maker/slow', { loadMs: 60_000 })
    },
  })
  page = app.page
  await field().waitFor()
})
afterAll(async () => {
  // `app` is still undefined if the set-up failed before the application had started.
  await app?.stop()
  releases.stop()
})

/**
 * Declared below its use in `beforeAll`, which is fine because that callback runs only after the
 * whole module has been evaluated.
 */
const INSTALLED = [
  ...['python3', 'python3-venv', 'libtbb12', 'libhwloc15', 'libgomp1', 'libnuma1', 'ocl-icd-libopencl1'],
  ...['libfuse2t64', 'libpython3.12t64', 'git', 'build-essential', 'python3-dev'],
]
const field = () => promptField(page)
const karvex = async () =>
  (await app.hostApi.getServices()).find(({ serviceName }) => serviceName === 'karvex-backend')!

/** The command lines of the model servers that run now. */
function servers(): string[] {
  // `ww` keeps long command lines from being cut. The state comes first in each row, so an ended
  // process that hasn't been collected yet starts with `Z` and is left out. The resources folder
  // excludes servers of other applications on the machine.
  const rows = execFileSync('ps', ['-Awwo', 'stat=,command='], { encoding: 'utf8' }).split('\n')
  return rows.filter(
    (row) => row.includes('--rest_port') && row.includes(app.folders.resources) && !row.startsWith('Z'),
  )
}

test('the model server is installed in set-up', async () => {
  await page.getByRole('button', { name: 'App Settings' }).click()
  await page.getByRole('button', { name: 'Setup Wizard' }).click()
  await page.getByRole('button', { name: 'Core Services details' }).click()
  for (const other of ['Text To Speech', 'Speech To Text', 'Llama.cpp - GGUF']) {
    await page.getByRole('switch', { name: `Enable ${other}` }).click()
  }
  // Makes sure that the server isn't there yet, so that the state polled below comes from this
  // installation.
  await page.getByRole('group', { name: 'Karvex' }).getByText('Not installed').waitFor()
  await page.getByRole('button', { name: 'Install & Continue' }).click()
  await expect
    .poll(karvex)
    .toMatchObject({ status: 'running', isSetUp: true, installedVersion: { version: '2026.1.0' } })
  await field().waitFor()
})

test('a chat with it, which points out that the copy of its model is too old to draft', async () => {
  await ask(page, 'Hello')
  await page.getByText('You said: Hello').waitFor()
  await page.getByText(`${CHAT} can answer faster with multi-token prediction`).waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  // The list has one entry, so this also checks that no second model server runs.
  expect(servers()).toEqual([expect.stringContaining('--task text_generation --tool_parser qwen3coder')])
})

test('embeddings, beside the chat', async () => {
  expect(await app.hostApi.ensureEmbeddingServerReady('karvex-backend', EMBEDDING)).toEqual({ success: true })
  const server = await app.hostApi.getEmbeddingServerUrl('karvex-backend')
  const body = JSON.stringify({ model: EMBEDDING.replace('/', '---'), input: ['one', 'two'] })
  // `server.success &&` narrows the type. On a failure the address becomes `false/embeddings`,
  // which `fetch` rejects as invalid.
  const answer = await fetch(`${server.success && server.url}/embeddings`, { method: 'POST', body })
  expect(((await answer.json()) as { data: unknown[] }).data).toHaveLength(2)
  // One is the embedding server, the other the chat server left running by the test before.
  expect(servers()).toHaveLength(2)
})

test('speech, both ways', async () => {
  expect(await app.hostApi.startSpeechServer(VOICE)).toEqual({ success: true })
  const speech = await app.hostApi.getSpeechServerUrl()
  // Narrows the type for the lines below, and fails with the reason the application gave.
  if (!speech.success) throw new Error(speech.error)
  const request = { baseURL: speech.url, model: VOICE.replace('/', '---'), input: 'Hello' }
  expect(await app.hostApi.synthesizeSpeech(request)).toMatchObject({ success: true, mediaType: 'audio/wav' })
  expect(await app.hostApi.startTranscriptionServer(EARS)).toEqual({ success: true })
  expect(await app.hostApi.getTranscriptionServerUrl()).toMatchObject({ success: true })
  expect(await app.hostApi.stopSpeechServer()).toEqual({ success: true })
  expect(await app.hostApi.stopTranscriptionServer()).toEqual({ success: true })
})

test('a picture, for which the chat model makes room and comes back', async () => {
  // Not awaited yet: the fake ComfyUI was started with `holdsAt: 'SaveImage'`, so the run stays
  // open while the servers are looked at.
  const run = app.hostApi.artifact.run(mediaRequest('served', picturePreset))
  // Exactly one server may be left, so the chat and embedding servers both have to be gone by now.
  await expect.poll(servers).toEqual([expect.stringContaining('--task image_generation')])
  // Lifts the hold, and only then can the run complete.
  await behave(app, { holdsAt: null })
  expect(await run).toMatchObject({
    state: 'completed',
    items: [{ imageUrl: expect.stringContaining('Served') as string }],
  })
  await ask(page, 'And now?')
  await page.getByText('You said: And now?').waitFor()
  // Embedding servers are left out of the comparison, so it holds whether or not one has come
  // back.
  expect(servers().filter((line) => !line.includes('--task embeddings'))).toEqual([
    expect.stringContaining('--task text_generation'),
  ])
})

// The loads are wrapped in functions because this table is built before `beforeAll` has assigned
// `app`.
test.each([
  ['a chat', 'text_generation', () => app.hostApi.ensureBackendReadiness('karvex-backend', 'maker/slow')],
  ['embeddings', 'embeddings', () => app.hostApi.ensureEmbeddingServerReady('karvex-backend', 'maker/slow')],
  [
    'a picture',
    'image_generation',
    () => app.hostApi.ensureKsrvImageReady('karvex-backend', 'maker/slow', false, '512x512'),
  ],
])('%s can be stopped while it loads', async (_, task, load) => {
  const answer = load()
  // Stopping makes sense only once the slow model's process exists, started for the right task.
  await expect.poll(() => servers().join()).toMatch(new RegExp(`source_model maker---slow .*--task ${task}`))
  expect(await app.hostApi.stopService('karvex-backend')).toBe('stopped')
  // The waiting call has to resolve with a failure; it must neither hang nor reject.
  expect(await answer).toEqual({ success: false, error: 'Loading the model was stopped' })
  // Nothing is left running, so the next round has to load its model from a stopped service.
  expect(servers()).toEqual([])
})
