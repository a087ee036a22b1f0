/*
 * Checks the verdicts on whether llama.cpp models fit a graphics card, in a chat window over a
 * fake host. Each test opens its window through openWindow, which pushes card figures, sets the
 * context size and answers the reads of model files. From then on a test changes the card, the
 * backend, the context or the target and looks at the verdicts again. The host's log of calls
 * shows how many reads that took, since a model's inputs are shared by the whole window.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { vramFitBars } from '../../../common/lib/vram/fit.ts'
import { GIB } from '../../../common/lib/vram/units.ts'
import type { GpuSample } from '../../../common/types/compute.ts'
import type { LlamaCppVramInputs } from '../../../common/types/models.ts'
import { service } from '../../testing/services.ts'
import type { ListedModel } from '../chat/settings/models.ts'
import { openChatWindow } from '../chat/testing.ts'
import { llamaCppFitTarget, useLlamaCppVramFit, useVramFitLevels, type VramFitTarget } from './vramFit.ts'

/**
 * Numbers that are easy to follow: 4096 / 32 heads gives 128 per head, and 8 key/value heads make
 * 1024 values. Keys and values at 2 bytes each take 4096 bytes per token and layer, so 32 layers
 * need 128 KiB per token, or 1 GiB at 8192 tokens.
 */
const dense: LlamaCppVramInputs = {
  arch: { blockCount: 32, embeddingLength: 4096, headCount: 32, headCountKv: 8, vocabSize: 128256 },
  weightsBytes: 4 * GIB,
  mmprojBytes: 0,
}
const model: ListedModel = { name: 'own/a/a.gguf', type: 'llamaCPP', downloaded: true, maxContextSize: 131072 }
/**
 * Not marked as downloaded, so its inputs are first kept under the remote key.
 */
const other: ListedModel = { name: 'own/b/b.gguf', type: 'llamaCPP', mmproj: 'own/b/mmproj-BF16.gguf' }
const gpu = (memTotalMiB: number, fields: Partial<GpuSample> = {}): GpuSample => ({
  id: '0',
  name: 'Quorvin Q200',
  vendor: 'voridu',
  memTotalMiB,
  ...fields,
})

interface Options {
  gpus?: GpuSample[]
  device?: string
  /**
   * Null stands for a model that can't be read; a promise keeps the read open for as long as the
   * test wants.
   */
  read?(name: string): LlamaCppVramInputs | null | Promise<LlamaCppVramInputs | null>
}

/** A chat at 8,192 tokens, a card, and models that are read as the test says. */
async function openWindow({ gpus = [gpu(16384, { memUsedMiB: 2048 })], device, read = () => dense }: Options = {}) {
  // The selected device is matched to a card by its name. Without one, the choice falls to the
  // main GPU.
  const devices = device ? [{ id: '0', name: device, selected: true }] : []
  const { host, chat } = await openChatWindow({
    models: [model, other, { name: 'maker/int4', type: 'karvex' }],
    services: [service('llamacpp-backend', { devices })],
    answers: {
      // Null is ignored by the metrics store, so the only figures are those that show pushes.
      getComputeMetrics: () => null,
      getLlamaCppVramInputs: (name) => read(name),
    },
  })
  const show = (shown: GpuSample[]) =>
    host.push('computeMetricsUpdate', {
      ts: 0,
      source: shown.length > 0 ? 'voridu-smi' : 'host',
      host: { memUsedMiB: 1, memTotalMiB: 2 },
      gpus: shown,
    })
  // The chips' watchers and computed values need an owner outside a component; stopping the scope
  // ends them with the test.
  const page = effectScope()
  onTestFinished(() => page.stop())
  const chip = (target?: () => VramFitTarget | undefined) => page.run(() => useLlamaCppVramFit(target))!
  // Created before there are figures and before the context size is set, so its verdict has to
  // follow both.
  const first = chip()
  show(gpus)
  chat.contextSize = 8192
  await flushPromises()
  return {
    host,
    chat,
    chip,
    first,
    show,
    levelOf: useVramFitLevels().levelOf,
    reads: () => host.callsOf('getLlamaCppVramInputs'),
  }
}

test('a sliding window is kept for each of the four sequences that the server is ready for', async () => {
  const arch = { ...dense.arch, slidingWindow: 1024, slidingWindowPattern: Array.from({ length: 32 }, () => true) }
  const { first } = await openWindow({ read: () => ({ ...dense, arch }) })
  // Each of the 32 layers keeps 4 * 1024 + 512 = 4608 cells of 4096 bytes, fewer than the 8192
  // that the full context would take.
  expect(first.summary.value?.current.contextBytes).toBe(32 * (4 * 1024 + 512) * 4096 + 38587596)
})

test('the active model is judged at three context sizes against the whole card', async () => {
  const {
    chat,
    first: { summary, verdict },
    reads,
    chip,
  } = await openWindow()
  const small = {
    contextTokens: 8192,
    baseBytes: 4294967296,
    contextBytes: 1112329420,
    totalBytes: 5407296716,
    level: 'easy',
  }
  // The verdict compares 5407296716 bytes with the usable 15461882265.6, nine tenths of the 16 GiB
  // card, which is about 35 percent. The 2 GiB in use lower availableBytes to 14 GiB and leave the
  // level alone. At 131072 tokens the context takes sixteen times 1 GiB, and with 4 GiB of weights
  // the model is over.
  expect(summary.value).toEqual({
    level: 'easy',
    totalBytes: 16 * GIB,
    availableBytes: 14 * GIB,
    usableBytes: 15461882265.6,
    current: small,
    reference: small,
    max: {
      ...small,
      contextTokens: 131072,
      contextBytes: 16 * GIB + 38587596,
      totalBytes: 20 * GIB + 38587596,
      level: 'over',
    },
  })
  expect(vramFitBars(5407296716, 15461882265.6)).toBe(1)

  chat.contextSize = 131072
  // Nothing has to be awaited: the inputs are there already, and the computed values are worked
  // out again when they are read.
  expect([verdict.value, summary.value?.current.totalBytes]).toEqual(['over', 20 * GIB + 38587596])
  expect(chip().verdict.value).toBe('over')
  // Neither the larger context nor the second chip caused another read.
  expect(reads()).toEqual([['own/a/a.gguf', undefined]])
})

test('a chip follows its card, its backend and its target', async () => {
  const target = ref<VramFitTarget>()
  const { chat, chip, first, show, reads } = await openWindow()
  const own = chip(() => target.value)
  // A getter that returns nothing means no model. Only a chip made without a target falls back to
  // the active one.
  expect(own.verdict.value).toBeNull()
  target.value = llamaCppFitTarget(chat.llmModels.find(({ name }) => name === other.name))
  await flushPromises()
  expect([own.verdict.value, reads()[1]]).toEqual(['easy', ['own/b/b.gguf', 'own/b/mmproj-BF16.gguf']])
  // Its own file is read once the model is there.
  target.value = { ...target.value!, downloaded: true }
  await flushPromises()
  // One read for the active model and two for the other, whose key changes from remote to local.
  expect(reads()).toHaveLength(3)

  const verdicts = () => [first.verdict.value, own.verdict.value]
  // The weights alone fill 4 GiB. This sample has no figure for used memory, which counts as none
  // in use, so all of it is available.
  show([gpu(4096)])
  expect([...verdicts(), first.summary.value?.availableBytes]).toEqual(['over', 'over', 4 * GIB])
  // About 5.04 GiB of 7 GiB still fits, but no longer easily.
  show([gpu(7168)])
  expect(verdicts()).toEqual(['tight', 'tight'])
  // Only the chip that follows the chat loses its model; the other keeps the target it was given.
  chat.backend = 'karvex'
  expect(verdicts()).toEqual([null, 'tight'])
  // Without a card there is no verdict at all, not even unknown.
  show([])
  expect(verdicts()).toEqual([null, null])
  expect([chat.llmModels.find(({ type }) => type === 'karvex'), undefined].map(llamaCppFitTarget)).toEqual([
    undefined,
    undefined,
  ])
})

/**
 * Its 18432 MiB are 2048 dedicated and 16384 shared. That is more than the card has, and still it
 * isn't taken as the main GPU.
 */
const builtIn = gpu(18432, { id: '1', name: 'Built in', dedicatedTotalMiB: 2048, sharedTotalMiB: 16384 })
const card = gpu(8188, { dedicatedTotalMiB: 8188 })

test.each([
  ['Built in', 18432],
  ['Quorvin Q200', 8188],
  [undefined, 8188],
  ['CPU', 8188],
])('with llama.cpp on %s the card has %d MiB', async (device, memory) => {
  const { first } = await openWindow({ gpus: [builtIn, card], device })
  expect(first.summary.value?.totalBytes).toBe(memory * 1024 ** 2)
})

test('a list is judged without reading a model twice, and a few at a time', async () => {
  // Only setTimeout is faked, which the retry delay uses. This comes before the window opens, so
  // that the store's timers are the fake ones.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const open: (() => void)[] = []
  let most = 0
  const { levelOf, reads } = await openWindow({
    read(name) {
      if (name === model.name) return dense
      // The read that is about to be added counts too, hence the one more.
      most = Math.max(most, open.length + 1)
      return new Promise((resolve, reject) =>
        open.push(() => {
          if (name.includes('broken')) reject(new Error('gone'))
          else resolve(name.includes('gated') ? null : dense)
        }),
      )
    },
  })
  const target = (name: string): VramFitTarget => ({ name: `own/${name}/x.gguf`, downloaded: false })
  expect([levelOf({ name: model.name, downloaded: true }), levelOf(undefined)]).toEqual(['easy', null])

  const names = ['gated', 'broken', 'c', 'd', 'e', 'f', 'g', 'h', 'i']
  const levels = () => names.map((name) => levelOf(target(name)))
  // Asking twice gives 18 nulls but queues each of the nine names once.
  expect([levels(), levels()].flat()).toEqual(Array(18).fill(null))
  // Finishing the oldest read lets the next waiting one start, so the list fills up again until
  // all nine are done.
  while (open.length > 0) {
    open.shift()!()
    await flushPromises()
  }
  // A null answer and a failed read come to the same verdict.
  expect(levels()).toEqual(['unknown', 'unknown', ...Array(7).fill('easy')])
  // Never more than three at once; ten reads are the nine names and the active model.
  expect([most, reads().length]).toEqual([3, 10])

  // What couldn't be read is tried again, for whoever looks a minute later.
  vi.advanceTimersByTime(60_000)
  // The old verdicts stay on show while the two failed models are read again. The levels must come
  // first in the array, because asking for them starts those reads.
  expect([levels(), open.length]).toEqual([['unknown', 'unknown', ...Array(7).fill('easy')], 2])
})
