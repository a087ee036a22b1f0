/**
 * A picture on its way from ComfyUI to the window, in the whole application: its progress, its previews and what they cost,
 * and a large film. ComfyUI notes when it sends; the window's clock is the same one.
 */
import { readFileSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import type { HostApi } from '../../../src/common/types/hostApi.ts'
import type { ArtifactRunRequest } from '../../../src/common/types/media.ts'
import { startApp, type App } from '../../../tests/e2e/app.ts'
import { installFakeComfyUi, placeComfyModels } from '../../../tests/fakes/comfyui/install.ts'
import { dummyVideo, mediaRequest, SAMPLER_MODEL, samplerPreset } from '../../../tests/fakes/comfyui/requests.ts'
import type { FakeComfyBehaviour, ReceivedComfyRequest } from '../../../tests/fakes/comfyui/start.ts'
import type { BenchRow } from '../../bench.ts'
import { amount, median, ms } from '../measure.ts'

/**
 * Drives real runs through the window and sets three records side by side: what the fake ComfyUI
 * noted as sent or received, what `follow` saw arrive in the page, and what `/proc` tells of the
 * main process. Each part first sets the fake's pace or film size with `behave` and then runs
 * alone, since the records do not say which run an entry belongs to. `/proc` ties the bench to
 * Linux.
 */
const ROUNDS = amount(9, 1)
const PREVIEWS_A_SECOND = 16
const PREVIEW_SECONDS = amount(10, 1)
const FILM_MB = amount(100, 1)

interface Seen {
  phase?: string
  preview: boolean
  at: number
}

export async function bench(): Promise<BenchRow[]> {
  const app = await startApp({
    prepare({ resources }) {
      installFakeComfyUi(resources)
      placeComfyModels(resources, [SAMPLER_MODEL])
    },
  })
  try {
    // The service may not be listed at first, hence the `?.`; its address is asked for only once
    // it runs.
    while ((await comfyUi(app))?.status !== 'running') await delay(50)
    const baseUrl = (await comfyUi(app))!.baseUrl
    const fake = async <Answer>(path: string) => (await (await fetch(`${baseUrl}/fake/${path}`)).json()) as Answer
    const behave = (change: FakeComfyBehaviour) =>
      fetch(`${baseUrl}/fake/behaviour`, { method: 'POST', body: JSON.stringify(change) })
    const run = (request: ArtifactRunRequest) => follow(app, request)
    const sampled = (name: string, seed: number, inferenceSteps: number) =>
      mediaRequest(name, samplerPreset, { seed, inferenceSteps })
    // Left out of the figures, so that what only a first run has to load does not weigh on round
    // 1.
    await run(sampled('warm up', 0, 4))

    const beyond: number[] = []
    const previewWays: number[] = []
    await behave({ stepMs: 60 })
    for (let round = 1; round <= ROUNDS; round += 1) {
      // The fake's list goes on growing over the runs; the count taken here cuts off what earlier
      // ones left.
      const before = (await fake<unknown[]>('messages')).length
      const seen = await run(sampled(`round ${round}`, round, 6))
      const sent = (await fake<{ type: string; at: number }[]>('messages')).slice(before)
      const posted = (await fake<ReceivedComfyRequest[]>('requests')).findLast(({ path }) => path === '/prompt')!.at
      const own = sent.find(({ type }) => type === 'executing')!.at - posted
      // Takes off the time that the fake itself needed before it began. Posted at 1000, executing
      // at 1040 and seen at 1055 gives 1055 - 1000 - 40 = 15 ms.
      beyond.push(seen.find(({ phase }) => phase === 'running' || phase === 'loading-model')!.at - posted - own)
      const shown = seen.filter(({ preview }) => preview)
      const previews = sent.filter(({ type }) => type === 'preview')
      // Pairs them by position, which holds only as long as the window gets each preview, in the
      // order of sending.
      shown.forEach(({ at }, index) => previewWays.push(at - previews[index]!.at))
    }

    // At 16 a second a step takes 62.5 ms, so the 160 steps of the busy run last about ten
    // seconds.
    await behave({ stepMs: 1000 / PREVIEWS_A_SECOND })
    const idle = await cpuShare(app, () => delay(3000))
    const busy = await cpuShare(app, () => run(sampled('many', 99, PREVIEWS_A_SECOND * PREVIEW_SECONDS)))

    await behave({ stepMs: 0, filmBytes: FILM_MB * 2 ** 20 })
    const before = memoryMb(app)
    let most = before
    // Begins at `before`, so the growth in the row cannot be negative. A peak shorter than 20 ms
    // may fall between two looks.
    const watch = setInterval(() => (most = Math.max(most, memoryMb(app))), 20)
    await run(mediaRequest('film', dummyVideo))
    clearInterval(watch)
    return [
      {
        name: 'posting to first progress in the window',
        value: ms(median(beyond)),
        reference: "beyond ComfyUI's own time, at most 60 ms",
      },
      {
        name: `preview on its way to the window, slowest of ${previewWays.length}`,
        value: ms(Math.max(...previewWays)),
        reference: `at most 40 ms; half of them within ${ms(median(previewWays))}`,
      },
      {
        name: `${PREVIEWS_A_SECOND} previews a second, share of a core`,
        value: `${((busy - idle) * 100).toFixed(1)} %`,
        reference: `of the main process, at most 5 %; idle it takes ${(idle * 100).toFixed(1)} %`,
      },
      {
        name: `a film of ${FILM_MB} MB, memory of the main process`,
        value: `+ ${(most - before).toFixed(0)} MB`,
        reference: 'never the whole film',
      },
    ]
  } finally {
    // Also reached when a run throws, so the application does not outlive the bench.
    await app.stop()
  }
}

async function comfyUi(app: App) {
  return (await app.hostApi.getServices()).find(({ serviceName }) => serviceName === 'comfyui-backend')
}

/** Runs it from the window, and gives when the window heard of each step. */
function follow(app: App, request: ArtifactRunRequest): Promise<Seen[]> {
  // Playwright sends this function to the page as text, so it can use nothing from this module but
  // the request handed over as `sent`.
  return app.page.evaluate(async (sent) => {
    const { hostApi } = globalThis as unknown as { hostApi: HostApi }
    const seen: { phase?: string; preview: boolean; at: number }[] = []
    // Listens before the run starts, or the first phases would be missed.
    const forget = hostApi.onKernelEvent((event) => {
      if (event.type === 'artifact-phase') seen.push({ phase: event.phase, preview: false, at: Date.now() })
      if (event.type !== 'artifact-item' || event.item.type !== 'image') return
      // Only JPEG data URLs count as previews; an image with another address is passed over.
      if (event.item.imageUrl.startsWith('data:image/jpeg')) seen.push({ preview: true, at: Date.now() })
    })
    const { state, error } = await hostApi.artifact.run(sent)
    forget()
    // A run that did not complete ends the bench instead of lending it half a set of times.
    if (state !== 'completed') throw new Error(error)
    return seen
  }, request)
}

/** Of one core. */
async function cpuShare({ process: main }: App, work: () => Promise<unknown>): Promise<number> {
  const used = () => {
    // Places 13 and 14 are the user and system time in clock ticks, taken as 100 a second.
    // Splitting at spaces needs a process name without any. 30 ticks within 3 seconds are 0.3 / 3,
    // a tenth of a core.
    const [user, system] = readFileSync(`/proc/${main.pid}/stat`, 'utf8').split(' ').slice(13, 15).map(Number)
    return (user! + system!) / 100
  }
  const [usedBefore, start] = [used(), performance.now()]
  await work()
  return (used() - usedBefore) / ((performance.now() - start) / 1000)
}

function memoryMb({ process: main }: App): number {
  // The kernel gives resident memory in kilobytes.
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${main.pid}/status`, 'utf8'))![1]) / 1024
}
