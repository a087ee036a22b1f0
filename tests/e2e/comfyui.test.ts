/*
 * Drives the application against a fake ComfyUI: installation, a first picture, cancelled runs,
 * and a chat and an agent that share the machine with picture making. The tests share one
 * application and one page, and the first installs the backend that the later ones need, so their
 * order matters. They steer the fake by telling it where to hold a run, and watch it through the
 * service's status and the length of its queue. A hold lasts until it is lifted, so a test that
 * sets one must also clear it before the next run can finish.
 */
import { writeFile, mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { HostApi } from '../../src/common/types/hostApi.ts'
import type { ArtifactPhase } from '../../src/common/types/lifecycle.ts'
import type { ArtifactRunRequest } from '../../src/common/types/media.ts'
import type { ComfyUiPreset } from '../../src/common/types/preset.ts'
import { comfyRepositories, fakePython, placeComfyModels } from '../fakes/comfyui/install.ts'
import { dummyImage, mediaRequest, SAMPLER_MODEL, samplerPreset } from '../fakes/comfyui/requests.ts'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { placeSystemPrograms } from '../fakes/systemPrograms.ts'
import { installFakeUv } from '../fakes/uv/install.ts'
import { startApp, type App } from './app.ts'
import { behave, comfyUiOf } from './comfyUi.ts'
import { ask, choosePreset, promptField } from './prompt.ts'

let app: App
let page: Page
/**
 * Passed to startApp while still empty and filled in prepare, because the folders that its values
 * depend on are known only there.
 */
const env: Record<string, string> = {}

beforeAll(async () => {
  app = await startApp({
    env,
    async prepare({ home, resources }) {
      await installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 10 })
      installFakeUv(resources).behave({ python: { ComfyUI: fakePython } })
      // The repository owner/nodes is there for the cancelled run below that requires it as a
      // custom node.
      env.ZMBX_CODE_HOST = comfyRepositories(join(home, 'host'), { 'owner/nodes': { '__init__.py': '' } })
      env.PATH = placeSystemPrograms(home).PATH
      placeComfyModels(resources, [SAMPLER_MODEL])
      // Its workflows for developers show.
      await writeFile(join(resources, 'settings.json'), JSON.stringify({ showDebugSettingsInUI: true }))
    },
  })
  page = app.page
  await field().waitFor()
})
afterAll(() => app?.stop())

const field = () => promptField(page)
const comfyUi = () => comfyUiOf(app)

/** Settles with the run's end, and cancels it as soon as it says that it is in this phase. */
function runUntil(run: ArtifactRunRequest, phase: ArtifactPhase) {
  // The function runs inside the page and can't see this module's variables, so the request and
  // the phase go in as arguments.
  return page.evaluate(
    async ([sent, last]) => {
      const { hostApi } = globalThis as unknown as { hostApi: HostApi }
      // Listening starts before the run does, otherwise an early phase such as preparing-backend
      // could pass unheard.
      const forget = hostApi.onKernelEvent((event) => {
        if (event.type !== 'artifact-phase' || event.runId !== sent.runId || event.phase !== last) return
        // Unsubscribes first, so that a phase which is reported twice doesn't cancel twice.
        forget()
        void hostApi.artifact.cancel(sent.runId)
      })
      // The outcome is taken from the run itself, not from the cancellation. If the phase never
      // comes, nothing is cancelled and the caller sees how the run ended by itself.
      return (await hostApi.artifact.run(sent)).state
    },
    [run, phase] as const,
  )
}

async function queueLength(): Promise<number> {
  const { baseUrl } = await comfyUi()
  const token = await app.hostApi.getBackendAuthToken('comfyui-backend')
  const answer = await fetch(`${baseUrl}/queue`, { headers: { Authorization: `Bearer ${token}` } })
  const { queue_running, queue_pending } = (await answer.json()) as Record<string, unknown[]>
  // Running and waiting entries both count, so 0 means that nothing is left in ComfyUI, not merely
  // that nothing waits.
  return queue_running.length + queue_pending.length
}

test('ComfyUI is installed from nothing, and says how it gets on', async () => {
  await page.getByRole('button', { name: 'App Settings' }).click()
  await page.getByRole('button', { name: 'Setup Wizard' }).click()
  await page.getByRole('button', { name: 'Core Services details' }).click()
  for (const other of ['Text To Speech', 'Speech To Text']) {
    await page.getByRole('switch', { name: `Enable ${other}` }).click()
  }
  const row = page.getByRole('group', { name: 'ComfyUI' })
  await row.getByText('Not installed').waitFor()
  await page.getByRole('button', { name: 'Install & Continue' }).click()
  // Any step will do, such as (2/6), since a particular one could pass before the test looks.
  await row
    .getByRole('status')
    .getByText(/\(\d\/6\)/)
    .waitFor()
  await expect.poll(comfyUi).toMatchObject({ status: 'running', installedVersion: { version: 'v0.17.0' } })
  await field().waitFor()
})

test('the first workflow for developers makes a picture that can be looked at', async () => {
  await choosePreset(page, 'Image Gen', 'Dummy Image (test)')
  await ask(page, 'A lighthouse at dusk')
  const colour = await page.getByRole('img', { name: 'Generated result' }).evaluate(async (shown: HTMLImageElement) => {
    // A canvas refuses to give out its pixels once it has drawn an image from another origin
    // without CORS. So the picture is loaded a second time, with crossOrigin set before src and
    // over the https address.
    const picture = new Image()
    picture.crossOrigin = 'anonymous'
    picture.src = shown.src.replace('zmbx-media://media/', 'https://media.zembrix.localhost/media/')
    await picture.decode()
    const canvas = new OffscreenCanvas(1, 1).getContext('2d')!
    // The canvas is one pixel wide and high and the picture is drawn unscaled, so what remains is
    // its top left pixel.
    canvas.drawImage(picture, 0, 0)
    return [picture.width, picture.height, ...canvas.getImageData(0, 0, 1, 1).data]
  })
  // Width and height, then red 33, green 150, blue 243 and full opacity.
  expect(colour).toEqual([512, 512, 0x21, 0x96, 0xf3, 255])
  // Goes back to the chat, where a later test asks its question.
  await page.getByRole('button', { name: 'Chat', exact: true }).click()
})

// The test compares presets by identity. The last row is a copy of dummyImage, not samplerPreset,
// so it is held at EmptyImage like the first two.
test.each<[ArtifactPhase, ComfyUiPreset]>([
  ['preparing-backend', dummyImage],
  ['loading-components', dummyImage],
  ['loading-model', samplerPreset],
  ['running', samplerPreset],
  ['installing-components', { ...dummyImage, requiredCustomNodes: ['owner/nodes'] }],
])('a run that is cancelled while it is %s leaves the GPU free', async (phase, preset) => {
  // Without the cancellation it would stay there for ever.
  await behave(app, { holdsAt: preset === samplerPreset ? 1 : 'EmptyImage' })
  expect(await runUntil(mediaRequest(`cancelled-${phase}`, preset, { batchSize: 3 }), phase)).toBe('cancelled')
  // Polled, like the queue below, because the end of the run doesn't say that the service has
  // settled yet.
  await expect.poll(async () => (await comfyUi()).status).toBe('running')
  await expect.poll(queueLength).toBe(0)
  // The hold has to go before the next run, which would otherwise stop at the same place.
  await behave(app, { holdsAt: null })
  // A complete run afterwards shows that the cancelled one has left nothing behind that blocks its
  // successor.
  expect(await app.hostApi.artifact.run(mediaRequest(`after-${phase}`))).toMatchObject({ state: 'completed' })
})

test('a chat waits for the picture, and goes on', async () => {
  await behave(app, { holdsAt: 'EmptyImage' })
  // Not awaited yet: it can't settle while the fake holds it.
  const picture = app.hostApi.artifact.run(mediaRequest('before the chat'))
  // The picture must be in the queue before the question is asked, or the chat might go first and
  // never have to wait.
  await expect.poll(queueLength).toBe(1)
  await ask(page, 'Hello')
  await page.getByText(/waiting for a media generation to finish/).waitFor()
  await behave(app, { holdsAt: null })
  expect(await picture).toMatchObject({ state: 'completed' })
  await page.getByText('You said: Hello').waitFor()
})

test('an agent puts a picture into its folder, and goes on with the model that made room for it', async () => {
  const workspaceDir = join(app.folders.home, 'Zoo')
  await mkdir(workspaceDir)
  // The tool below names its workflow, so the preset has to be saved under that name before the
  // turn starts.
  await app.hostApi.saveUserPreset(JSON.stringify(samplerPreset))
  const spec = { name: 'generateImage', description: 'Makes a picture.', inputSchema: { type: 'object' } }
  // A script for the fake model: a call for the picture and, in a later step, a call that writes
  // done.txt. That file can exist only if the model was able to answer again after the picture.
  const prompt = '!call generateImage {"prompt":"a lion"}\n!then\n!call write {"path":"done.txt","content":""}'
  const answer = await app.hostApi.agentMode.startTurn('agent-turn', prompt, {
    sessionId: 'zmbx-agent-zoo',
    workspaceDir,
    toolSpecs: [{ ...spec, defaultWorkflow: samplerPreset.name }],
    modelConfig: { source: 'local', backend: 'llamaCPP', model: CATALOGUE_MODEL, baseUrl: 'http://127.0.0.1:1' },
    readiness: { serviceName: 'llamacpp-backend', llmModelName: CATALOGUE_MODEL },
    capabilities: ['media'],
  })
  expect(answer).toEqual({ success: true })
  // The complete listing, so a stray file fails the test too. The dot after "generated" matches
  // the path separator of either kind of system.
  expect(await readdir(workspaceDir, { recursive: true })).toEqual([
    'done.txt',
    'generated',
    expect.stringMatching(/^generated.Sampled_.*\.png$/),
  ])
})
