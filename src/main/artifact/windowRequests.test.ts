/*
 * Checks how questions to the window are matched with their answers, how they end without one, and
 * how they are repeated. The window is a list that collects each pushed question; the tests play
 * its part by handing responses back under the collected ids.
 */
import { expect, test, vi } from 'vitest'
import type { MediaRequestPayload } from '../../common/types/asks.ts'
import { createWindowRequests } from './windowRequests.ts'

const question = { kind: 'artifact-check-models' as const, requiredModels: [] }

function world() {
  const asked: MediaRequestPayload[] = []
  return { asked, requests: createWindowRequests({ push: (payload) => void asked.push(payload) }) }
}

test('each question to the window gets its own answer, whatever the order; a second answer changes nothing', async () => {
  const { asked, requests } = world()
  const onProgress = vi.fn()
  const first = requests.requestRenderer(question, { onProgress })
  const second = requests.requestRenderer(question)
  // Both ids are here already, because a request pushes its question before it first waits.
  const [one, two] = asked.map(({ requestId }) => requestId)

  requests.handleMediaResponse({ requestId: two!, error: 'No access' })
  requests.handleMediaResponse({ requestId: one!, progress: true })
  requests.handleMediaResponse({ requestId: one!, result: { models: [] } })
  // The result above has closed this request, so `onProgress` stays at one call.
  requests.handleMediaResponse({ requestId: one!, progress: true })
  requests.handleMediaResponse({ requestId: 'unknown', error: 'late' })

  await expect(second).rejects.toThrow('No access')
  expect(await first).toEqual({ models: [] })
  expect(onProgress).toHaveBeenCalledTimes(1)
})

test('questions end with the window they went to, and at once where there is none', async () => {
  const { requests } = world()
  const open = requests.requestRenderer(question)
  requests.rejectAllMediaRequests('The window was closed')
  await expect(open).rejects.toThrow('The window was closed')

  const windowless = createWindowRequests({
    push: () => {
      throw new Error('No window')
    },
  })
  await expect(windowless.requestRenderer(question)).rejects.toThrow('No window')
})

test('a window that is still loading is asked again, until it has heard', async () => {
  // Must come before the request, whose repeating timer would otherwise be a real one.
  vi.useFakeTimers()
  const { asked, requests } = world()
  const answer = requests.requestRenderer(question)
  await vi.advanceTimersByTimeAsync(2500)
  // Asked at 0, 1000 and 2000 ms.
  expect(asked).toHaveLength(3)
  const { requestId } = asked[0]!
  // Progress ends the repeating but keeps the request open: a minute passes without another
  // question, and the result still arrives.
  requests.handleMediaResponse({ requestId, progress: true })
  await vi.advanceTimersByTimeAsync(60_000)
  requests.handleMediaResponse({ requestId, result: { models: [] } })
  expect(await answer).toEqual({ models: [] })
  // Repeats carry the same id, so an answer to any of them fits.
  expect(asked).toEqual([asked[0], asked[0], asked[0]])
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})
