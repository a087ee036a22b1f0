/*
 * Runs whole artifact runs against a ComfyUI made for tests and checks what they return, store and
 * report. `createRuns` gives each test its own world, whose lists of saved items, phases, errors
 * and told steps are compared after a run. Behaviour settings make that ComfyUI hold a node, fail,
 * fall silent or answer late, and a test clock stands in wherever minutes or hours have to pass.
 * Several tests start a run without awaiting it, poll until it has reached a certain point, then
 * cancel it or change the backend's status, and only then await the result.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import {
  dummy3D,
  dummyEdit,
  dummyImage,
  dummyVideo,
  SAMPLER_MODEL,
  samplerPreset,
} from '../../../tests/fakes/comfyui/requests.ts'
import { failure } from '../../common/lib/codedTexts.ts'
import { CLASSROOM_OPTIONS } from '../../common/lib/sharedUse/options.ts'
import type { ArtifactRunPayload } from '../../common/types/media.ts'
import type { ComfyUiPreset } from '../../common/types/preset.ts'
import { createTestClock } from '../kernel/orchestrator/testing/clock.ts'
import type { ComfyClient } from './comfy/comfyClient.ts'
import { createSimulatedComfy } from './testing/simulatedComfy.ts'
import { createRuns, payload } from './testing/world.ts'

/**
 * Turns a media address into a path below the output folder; decoding restores characters that
 * were escaped in the address.
 */
const fileOf = (output: string, url: string) => join(output, decodeURIComponent(url.replace('zmbx-media://media/', '')))
/**
 * Drops only neighbours that are equal: a, a, b, a becomes a, b, a. Phases may be told repeatedly,
 * but a return to an earlier phase has to stay visible.
 */
const once = <Value>(values: Value[]) => values.filter((value, index) => value !== values[index - 1])

test('makes one picture for each item, and says how it gets on', async () => {
  const runs = await createRuns()
  const result = await runs.artifact.startArtifactRun(
    payload(dummyImage, { batchSize: 2, seed: 1234 }, { origin: 'renderer' }),
  )

  expect(result.state).toBe('completed')
  // The seed counts up from the given one, so a batch of two from 1234 uses 1234 and 1235.
  expect(result.items.map(({ settings }) => settings.seed)).toEqual([1234, 1235])
  // Each before the next is made: what was deleted or lost in between must not hang on the end of the batch.
  expect(runs.saved).toEqual(result.items.map((item) => [item]))
  expect(once(runs.phases)).toEqual([
    'queued',
    'preparing-backend',
    'loading-components',
    'running',
    'loading-components',
    'running',
    'completed',
  ])
  const urls = result.items.map((item) => (item.type === 'image' ? item.imageUrl : ''))
  expect(new Set(urls).size).toBe(2)
  const picture = sharp(await readFile(fileOf(runs.comfy.folders.output, urls[0]!)))
  expect(await picture.metadata()).toMatchObject({ width: 64, height: 32 })
  // In a picture of one colour each channel's mean is the colour itself, here 33, 150 and 243. Any
  // stray pixel would shift a mean.
  expect((await picture.stats()).channels.map(({ mean }) => mean)).toEqual([0x21, 0x96, 0xf3])
})

test('the same run again makes a new file', async () => {
  const runs = await createRuns()
  const first = await runs.artifact.startArtifactRun(payload(dummyImage))
  const second = await runs.artifact.startArtifactRun(payload(dummyImage))
  expect([first.state, second.state]).toEqual(['completed', 'completed'])
  // Both payloads are built alike, so a file name that depended on the settings alone would come
  // out the same twice.
  expect(second.items[0]).not.toMatchObject({ imageUrl: (first.items[0] as { imageUrl: string }).imageUrl })
})

test('an edit gets the picture that it was given, a film and a 3D model come as such', async () => {
  const red = await sharp({ create: { width: 9, height: 9, channels: 3, background: '#ff0000' } })
    .jpeg()
    .toBuffer()
  const source = `data:image/jpeg;base64,${red.toString('base64')}`
  const runs = await createRuns()
  // Puts the red picture into each image input and leaves inputs of other types as the payload
  // made them.
  const run = (preset: typeof dummyEdit) => {
    const { inputs, ...rest } = payload(preset)
    return runs.artifact.startArtifactRun({
      ...rest,
      inputs: inputs.map((input) => (input.type === 'image' ? { ...input, current: source } : input)),
    })
  }
  const [edited] = (await run(dummyEdit)).items
  const { dominant } = await sharp(
    await readFile(fileOf(runs.comfy.folders.output, (edited as { imageUrl: string }).imageUrl)),
  ).stats()
  // Pure red goes in, and a result with little red and much green comes out, as inverting it to
  // (0, 255, 255) would give. The limits are loose because sharp takes the dominant colour from a
  // coarse histogram.
  expect(dominant.r).toBeLessThan(30)
  expect(dominant.g).toBeGreaterThan(200)
  expect((await run(dummyVideo)).items).toMatchObject([{ type: 'video', videoUrl: expect.stringMatching(/\.mp4$/) }])
  expect((await run(dummy3D)).items).toMatchObject([{ type: 'model3d', model3dUrl: expect.stringMatching(/\.glb$/) }])
})

test('previews show how a picture grows, without the pictures that it is made from', async () => {
  // Not a real picture, but a long run of one letter that can be found again in whatever is passed
  // on.
  const source = `data:image/png;base64,${'A'.repeat(500)}`
  let previewDisabled = false
  // The policy is a function that reads `previewDisabled` at each call, so the switch further down
  // reaches the second run without a new world.
  const runs = await createRuns(
    { models: [SAMPLER_MODEL] },
    { sharedUsePolicy: () => ({ previewDisabled, safetyStrength: null, options: CLASSROOM_OPTIONS }) },
  )
  const previews = () =>
    runs.items.filter((item) => item.type === 'image' && item.imageUrl.startsWith('data:image/jpeg'))
  const result = await runs.artifact.startArtifactRun(payload(samplerPreset, {}, { source }))
  expect(previews()).toHaveLength(4)
  // Looks for 200 letters in a row. The source has 500 of them, so a preview that carried it would
  // be caught, while a few in a row in an ordinary JPEG do no harm.
  expect(JSON.stringify(previews())).not.toContain('AAAAAAAAAA'.repeat(20))
  expect(result.items).toMatchObject([{ sourceImageUrl: source }])
  expect(runs.phases).toContain('loading-model')

  previewDisabled = true
  await runs.artifact.startArtifactRun(payload(samplerPreset, { seed: 8 }))
  // The list keeps the items of both runs, so still four means that the second run added no
  // preview.
  expect(previews()).toHaveLength(4)
})

test.each(['renders', 'waits for its post', 'opens its socket'])(
  'a cancelled run that %s frees ComfyUI at once',
  async (when) => {
    // A held node would never finish by itself, so the run can't complete before the cancel
    // arrives. For the post it is the delay of 1500 ms that leaves time to cancel.
    const behaviour = when === 'waits for its post' ? { postMs: 1500 } : { holdsAt: 'EmptyImage' }
    const runs = await createRuns({ behaviour })
    const running = runs.artifact.startArtifactRun(payload(dummyImage, { batchSize: 3 }))
    if (when === 'renders') await expect.poll(() => runs.phases.includes('running')).toBe(true)
    // The prompt is already listed on the server while the run still waits for the answer to its
    // post.
    if (when === 'waits for its post') await expect.poll(async () => (await runs.prompts()).length).toBeGreaterThan(0)
    if (when === 'opens its socket') await expect.poll(() => runs.phases.includes('preparing-backend')).toBe(true)
    runs.artifact.cancelActiveArtifactRun()
    expect(await running).toEqual({ state: 'cancelled', items: [], error: 'Generation cancelled.' })
    // One last update for each of the three items, including those whose turn never came.
    expect(runs.items.slice(-3).map(({ state }) => state)).toEqual(['stopped', 'stopped', 'stopped'])

    // The queue has to be empty while the node is still held. If the hold were lifted first, a
    // prompt left behind could simply finish and the check would prove nothing.
    await expect.poll(() => runs.queueLength()).toBe(0)
    await runs.comfy.behave({ holdsAt: null })
    const next = await runs.artifact.startArtifactRun(payload(dummyImage))
    expect(next.state).toBe('completed')
    expect(await runs.queueLength()).toBe(0)
  },
)

test.each([
  [
    { fail: { EmptyImage: { exception_type: 'torch.OutOfMemoryError', exception_message: 'Allocation on device' } } },
    /^Ran out of memory/,
    ['media/no-memory'],
  ],
  [{ fail: { EmptyImage: { exception_message: 'No kernel image' } } }, /^EmptyImage: No kernel image/, []],
])('a failing node fails the run and drops the rest of the batch', async (behaviour, message, codes) => {
  // Running out of memory is told in words for the user and with a code. Any other exception keeps
  // ComfyUI's own message behind the node's class and has no code.
  const runs = await createRuns({ behaviour })
  const result = await runs.artifact.startArtifactRun(payload(dummyImage, { batchSize: 3 }))
  expect(result).toMatchObject({ state: 'failed', items: [], error: expect.stringMatching(message) })
  expect(runs.errors).toEqual([result.error])
  expect(runs.codes).toEqual(codes)
  // Awaited first, so that the queue is counted after the run has given up the GPU.
  await runs.artifact.gpuFree()
  expect(await runs.queueLength()).toBe(0)
})

/**
 * Node 1 feeds the first saver directly and the second one through node 2. A fault in node 2
 * therefore costs only the inverted picture.
 */
const twoSavers: ComfyUiPreset = {
  ...dummyImage,
  comfyUiApiWorkflow: {
    1: { class_type: 'EmptyImage', inputs: { width: 8, height: 8, batch_size: 1, color: 255 } },
    2: { class_type: 'ImageInvert', inputs: { image: ['1', 0] } },
    3: { class_type: 'SaveImage', inputs: { filename_prefix: 'plain', images: ['1', 0] } },
    4: { class_type: 'SaveImage', inputs: { filename_prefix: 'inverted', images: ['2', 0] } },
  },
}

test('a graph that ComfyUI refuses is told with its first reason, and a missing node by its class', async () => {
  const runs = await createRuns()
  const errorOf = async (run: ArtifactRunPayload) => (await runs.artifact.startArtifactRun(run)).error
  expect(await errorOf(payload(dummyImage, { width: 0 }))).toBe(
    'ComfyUI Backend responded with 400: EmptyImage: Value 0 smaller than min of 1 (width)',
  )
  // A deep copy, because the tests share `twoSavers` and a change to it would reach the ones that
  // follow.
  const missing = structuredClone(twoSavers)
  missing.comfyUiApiWorkflow[2] = { class_type: 'Inverter', inputs: {}, _meta: { title: 'Turn it round' } }
  expect(await errorOf(payload(missing))).toMatch(/400: Inverter: Node 'Turn it round' not found/)
})

test('a graph with two saving nodes keeps both files of each prompt, and a refused one is told', async () => {
  const runs = await createRuns()
  // Gives the state, the number of distinct item ids, and the pairs of seed and file sorted as
  // text, so the order in which files arrive doesn't matter. Two seeds with two savers make four
  // items.
  const names = async (preset: ComfyUiPreset) => {
    const { state, items } = await runs.artifact.startArtifactRun(payload(preset, { batchSize: 2, seed: 5 }))
    const files = items.map((item) => [item.settings.seed, /(plain|inverted)/.exec(JSON.stringify(item))?.[0]])
    return [state, new Set(items.map(({ id }) => id)).size, files.toSorted().join(' ')]
  }
  expect(await names(twoSavers)).toEqual(['completed', 4, '5,inverted 5,plain 6,inverted 6,plain'])
  expect(runs.errors).toEqual([])

  const refused = structuredClone(twoSavers)
  // Without its input the inverting node is refused together with the saver behind it, while the
  // plain saver still runs. Two seeds then give two items, and the refusal is told once, not once
  // for each prompt.
  refused.comfyUiApiWorkflow[2]!.inputs = {}
  expect(await names(refused)).toEqual(['completed', 2, '5,plain 6,plain'])
  expect(runs.errors).toEqual([
    expect.stringMatching(/^ComfyUI leaves a part of the workflow out: ImageInvert: Required input is missing/),
  ])
})

test.each([{ silentFrom: 'execution_start' }, { closeSocketAt: 'execution_start' }, { closeSocketAt: 'executed' }])(
  'each picture comes to its own item although the socket fails: %j',
  async (behaviour) => {
    // The limit for silence, 100 ms, is shorter than the 200 ms of a node, so it passes while the
    // node is still at work.
    const runs = await createRuns({ behaviour: { ...behaviour, nodeMs: 200 } }, { silenceMs: 100 })
    const { state, items } = await runs.artifact.startArtifactRun(payload(dummyImage, { batchSize: 3 }))
    // The file's name carries the first eight characters of the item's id, so a picture that was
    // given to the wrong item would show.
    const named = items.map((item) => item.type === 'image' && item.imageUrl.includes(item.id.slice(0, 8)))
    expect([state, ...named]).toEqual(['completed', true, true, true])
  },
)

test.each([
  ['is stopped', {}],
  ['is refused', { width: 0 }],
])("what is queued in ComfyUI's own page outlives a run that %s", async (how, params) => {
  // The held node keeps the page's first prompt at work, so everything queued after it, the run's
  // prompts too, has to wait.
  const runs = await createRuns({ behaviour: { holdsAt: 'EmptyImage' } })
  const ask = async <Answer>(path: string, body?: object) => {
    const headers = { Authorization: 'Bearer loopback', 'Content-Type': 'application/json' }
    // Without a body this is undefined; spreading that adds nothing, and the request stays a GET.
    const options = body && { method: 'POST', body: JSON.stringify(body) }
    return (await fetch(runs.comfy.baseUrl + path, { headers, ...options })).json() as Promise<Answer>
  }
  const fromPage = (width: number) => {
    const prompt = structuredClone(twoSavers.comfyUiApiWorkflow)
    prompt[1]!.inputs!.width = width
    return ask<{ prompt_id: string }>('/prompt', { prompt, client_id: 'page' })
  }
  // The awaits run one after the other, so the ids stand in the order in which the prompts were
  // queued.
  const ids = [await fromPage(16), await fromPage(24)].map(({ prompt_id: id }) => id)

  const running = runs.artifact.startArtifactRun(payload(dummyImage, { batchSize: 2, ...params }))
  // Only the stopped run has to reach the queue first. The refused one fails by itself, because
  // its width of 0 isn't accepted.
  if (how === 'is stopped') {
    await expect.poll(() => runs.phases.includes('waiting-for-comfyui')).toBe(true)
    runs.artifact.cancelActiveArtifactRun()
  }
  expect((await running).state).toBe(how === 'is stopped' ? 'cancelled' : 'failed')
  await runs.comfy.behave({ holdsAt: null })
  await runs.artifact.gpuFree()
  await expect.poll(() => runs.queueLength()).toBe(0)
  const history = await ask<Record<string, { status: { status_str: string } }>>('/history')
  // Exactly the page's two prompts, in their order and both successful. A prompt of the run that
  // had been carried out would appear as a further entry.
  expect(Object.entries(history).map(([id, { status }]) => [id, status.status_str])).toEqual(
    ids.map((id) => [id, 'success']),
  )
})

test('a step that takes an hour is waited for', async () => {
  const clock = createTestClock()
  const comfy = createSimulatedComfy(clock, () => {})
  const { artifact } = await createRuns({}, { clock, ...comfy })
  // One step of 3,600,000 ms, which is an hour on the test clock and takes no real time.
  const inputs = { filename_prefix: 'slow', steps: 1, stepMs: 3_600_000 }
  const comfyUiApiWorkflow = { 9: { class_type: 'SaveImage', inputs } }
  const running = artifact.startArtifactRun(payload({ ...dummyImage, comfyUiApiWorkflow }, { inferenceSteps: 1 }))
  // The hour may only begin once the step does, so the clock moves in small steps until work has
  // started. The 3,610,000 ms that follow cover the step with ten seconds to spare.
  while (!comfy.isWorking()) await clock.pass(100)
  await clock.pass(3_610_000)
  expect((await running).state).toBe('completed')
})

test('a ComfyUI that starts slowly is waited for', async () => {
  const clock = createTestClock()
  const runs = await createRuns({}, { clock })
  runs.setStatus('starting')
  const running = runs.artifact.startArtifactRun(payload(dummyImage))
  // Nine minutes of starting. Had the run given up in between, its error wouldn't name the status
  // that is set only afterwards.
  await clock.pass(540_000)
  runs.setStatus('failed')
  expect((await running).error).toContain('ComfyUI backend status: failed')
})

test('a picture server that loads its model slowly is waited for', async () => {
  const clock = createTestClock()
  // Both servers share this promise, so the run waits whichever of them the preset calls for. The
  // error comes only after nine minutes, and finding its text in the result shows that no time
  // limit struck earlier.
  const loading = Promise.withResolvers<{ success: false; error: string }>()
  const servers = {
    ensureKsrvImageReady: () => loading.promise,
    ensureSdCppImageReady: () => loading.promise,
  }
  const { artifact } = await createRuns({}, { clock, backends: servers })
  const comfyUiApiWorkflow = { 1: { class_type: 'OpenAICompatibleImageGeneration', inputs: {} } }
  const preset = { ...dummyImage, comfyUiApiWorkflow, requiredModels: [{ type: 'karvex-image', model: 'owner/model' }] }
  const running = artifact.startArtifactRun(payload(preset))
  await clock.pass(540_000)
  loading.resolve({ success: false, error: 'the disk is gone' })
  expect((await running).error).toContain('the disk is gone')
})

test('late words of an old run do not reach the next', async () => {
  // Messages arrive 150 ms late while a node takes only 60 ms, so words of the cancelled run can
  // still come in when the next one is under way.
  const runs = await createRuns({ behaviour: { nodeMs: 60, lateMs: 150 } })
  const first = runs.artifact.startArtifactRun(payload(dummyImage, { batchSize: 2 }))
  await expect.poll(() => runs.phases.includes('running')).toBe(true)
  runs.artifact.cancelActiveArtifactRun()
  await first
  const next = await runs.artifact.startArtifactRun(payload(dummyImage, { seed: 99 }))
  // The arrays must match in length too, so an item of the old run among the new ones would fail
  // this.
  expect(next).toMatchObject({ state: 'completed', items: [{ settings: { seed: 99 } }] })
})

test.each([
  ['failed', 'The ComfyUI backend stopped unexpectedly.'],
  ['stopping', 'ComfyUI is not running'],
])('a ComfyUI that ends fails the run at once: %s', async (status, error) => {
  // The held node never finishes, so only the change of status can end the run.
  const runs = await createRuns({ behaviour: { holdsAt: 'EmptyImage' } })
  const running = runs.artifact.startArtifactRun(payload(dummyImage))
  await expect.poll(() => runs.phases.includes('running')).toBe(true)
  runs.setStatus(status)
  expect(await running).toMatchObject({ state: 'failed', error })
})

test('a ComfyUI that hangs gives the chat its turn all the same', async () => {
  const clock = createTestClock()
  // A promise that never settles stands for the hang. `freed` can then resolve only through a time
  // limit, which has to lie within the ten seconds that pass.
  const client = { freeMemoryAndUnloadModels: () => new Promise(() => {}) } as Partial<ComfyClient> as ComfyClient
  const { artifact } = await createRuns({}, { clock, client })
  const freed = artifact.freeComfyMemory()
  await clock.pass(10_000)
  await freed
})

test('what a preset needs is put in place before ComfyUI is started again', async () => {
  const preset = {
    ...dummyImage,
    requiredComfyUiParameters: ['--use-split-cross-attention'],
    requiredCustomNodes: ['owner/there', 'owner/missing@v1'],
    requiredPythonPackages: ['pillow'],
  }
  // One of the two nodes counts as present and the package as missing, so only "missing" and
  // "pillow" may be installed.
  const installer = {
    isCustomNodeInstalled: ({ repoName }: { repoName: string }) => repoName === 'there',
    isPackageInstalled: async () => false,
  }
  const runs = await createRuns({}, { customNodes: installer })
  expect(await runs.artifact.startArtifactRun(payload(preset))).toMatchObject({ state: 'completed' })
  // Installing happens between the stop and the start, so that ComfyUI loads the new parts when it
  // comes up again.
  expect(runs.told).toEqual(['flags --use-split-cross-attention', 'stop', 'package pillow', 'node missing', 'start'])
  expect(runs.phases.filter((phase) => phase === 'installing-components')).toHaveLength(1)

  const installCustomNode = () => Promise.reject(failure('install/disk-full'))
  const failing = await createRuns({}, { customNodes: { ...installer, installCustomNode } })
  expect((await failing.artifact.startArtifactRun(payload(preset))).error).toBe(
    'Failed to install custom node: owner/missing@v1. The disk is full. Free some space, then try again.',
  )
  // A failed installation must not leave ComfyUI stopped for the runs that come after.
  expect(failing.service.currentStatus).toBe('running')
})

test.each([
  ['still starts', 'starting', 'stopped', ['stop', 'node', 'start']],
  ['is started by somebody else meanwhile', 'stopped', 'running', ['node', 'stop', 'start']],
])('a node is loaded, also by a ComfyUI that %s', async (_, status, meanwhile, told) => {
  const isCustomNodeInstalled = () => false
  // Uses `runs` before its declaration further down, which works because this is called only
  // during a run, when `runs` has been assigned.
  const installCustomNode = async () => {
    runs.told.push('node')
    runs.setStatus(meanwhile)
  }
  const runs = await createRuns({}, { customNodes: { isCustomNodeInstalled, installCustomNode } })
  runs.service.currentStatus = status
  await runs.artifact.startArtifactRun(payload({ ...dummyImage, requiredCustomNodes: ['owner/nodes'] }))
  expect(runs.told).toEqual(told)
})

test('the next run waits for what a cancelled one installs', async () => {
  // The test decides when the installation ends, so it can outlast the run that began it.
  const installed = Promise.withResolvers<void>()
  const clock = createTestClock()
  const runs = await createRuns(
    {},
    {
      clock,
      customNodes: {
        isCustomNodeInstalled: ({ repoName }) => repoName !== 'slow',
        installCustomNode: () => installed.promise,
      },
    },
  )
  const first = runs.artifact.startArtifactRun(payload({ ...dummyImage, requiredCustomNodes: ['owner/slow'] }))
  await expect.poll(() => runs.told.includes('stop')).toBe(true)
  runs.artifact.cancelActiveArtifactRun()
  expect(await first).toMatchObject({ state: 'cancelled' })
  const next = runs.artifact.startArtifactRun(payload(dummyImage))
  // Longer than a run of its own may stand still.
  await clock.pass(600_000)
  // The cancelled run has already answered, but its installation is still going on. Ten minutes
  // later the next run must neither have posted a prompt nor have given up.
  expect(await runs.prompts()).toEqual([])
  installed.resolve()
  expect(await next).toMatchObject({ state: 'completed' })
  expect(await runs.prompts()).toHaveLength(1)
})

test('starts ComfyUI when it has to, and gives up as soon as that fails', async () => {
  const runs = await createRuns()
  runs.service.currentStatus = 'stopped'
  expect(await runs.artifact.startArtifactRun(payload(dummyImage))).toMatchObject({ state: 'completed' })

  // Failed by itself, or stopped by its user.
  for (const status of ['failed', 'stopped']) {
    runs.service.currentStatus = 'starting'
    const waiting = runs.artifact.startArtifactRun(payload(dummyImage))
    // Waits until the run listens for the status, since a change made earlier could pass
    // unnoticed.
    await expect.poll(runs.isWatched).toBe(true)
    runs.setStatus(status)
    expect(await waiting).toMatchObject({
      state: 'failed',
      error: `ComfyUI backend status: ${status}. main.py: error: no such argument`,
    })
  }
})

test('a run waits for a ComfyUI that is stopping, and starts it again', async () => {
  const runs = await createRuns()
  runs.service.currentStatus = 'stopping'
  expect(await runs.artifact.startArtifactRun(payload(dummyImage))).toMatchObject({ state: 'completed' })
  // The run asks for a stop although one is under way, and starts ComfyUI only after that.
  expect(runs.told).toEqual(['stop', 'start'])
})

test('a picture that the user must give is asked for before anything is started', async () => {
  const runs = await createRuns()
  runs.service.currentStatus = 'stopped'
  const result = await runs.artifact.startArtifactRun(payload(dummyEdit))
  expect(result.error).toBe('Missing required image inputs: Reference Image')
  // ComfyUI was stopped, so a run that went further than the check of its inputs would have left a
  // "start" here.
  expect(runs.told).toEqual([])
})

test('a run that lacks a picture says so before it asks for a download or takes the GPU', async () => {
  // Asking is made to fail with its own error. If the models were looked at before the inputs, the
  // result would tell of that instead of the missing picture.
  const { artifact } = await createRuns({}, { questions: { ask: () => Promise.reject(new Error('asked')) } })
  const options = { beforeAsking() {}, conversationKey: null, signal: new AbortController().signal }
  const preset = { ...dummyEdit, requiredModels: [{ type: 'checkpoints', model: SAMPLER_MODEL }] }
  expect(await artifact.prepareRunModels(payload(preset), options)).toEqual({
    state: 'failed',
    error: 'Missing required image inputs: Reference Image',
    coded: { code: 'media/inputs-missing', values: { names: 'Reference Image' } },
  })
})

test('a run whose models can’t be looked up says why, in words for the user', async () => {
  const unreachable = failure('server/unreachable', { server: 'Hugging Face', reason: 'timed out' })
  const { artifact } = await createRuns({}, { questions: { ask: () => Promise.reject(unreachable) } })
  const options = { beforeAsking() {}, conversationKey: null, signal: new AbortController().signal }
  const preset = { ...samplerPreset, requiredModels: [{ type: 'checkpoints', model: SAMPLER_MODEL }] }
  // The text has the reason written out, while the coded form nests the reason with its own code
  // and values, so that it isn't reduced to a finished English sentence.
  expect(await artifact.prepareRunModels(payload(preset), options)).toEqual({
    state: 'failed',
    error: "Required models are unavailable: Hugging Face can't be reached (timed out).",
    coded: { code: 'media/models-unavailable', values: { reason: unreachable.coded } },
  })
})
