/*
 * Checks when chat models are loaded, remembered, reloaded and given up, without a real backend or
 * GPU. `world` builds a fresh readiness over fake dependencies that write to one shared `steps`
 * array, so a test reads the order of side effects as a list of strings. Tests about overlapping
 * loads pass a `getService` of their own, whose load hangs until the test settles a promise by
 * hand. The last load and the pin live inside the readiness, so one test can't affect another.
 */
import { expect, test } from 'vitest'
import { abortable } from '../../common/lib/abortable.ts'
import type { ChatReadinessArgs } from '../../common/types/chat.ts'
import type { KernelInferenceProfile } from '../../common/types/kernel.ts'
import { createChatReadiness, type ChatReadinessDeps } from './readiness.ts'

const llama = (llmModelName: string): ChatReadinessArgs => ({ serviceName: 'llamacpp-backend', llmModelName })
const karvex = (llmModelName: string): ChatReadinessArgs => ({ serviceName: 'karvex-backend', llmModelName })

function world(deps: Partial<ChatReadinessDeps> = {}) {
  const steps: string[] = []
  // Gives a function, so the step is recorded when the dependency is called, not when `world` is
  // built.
  const note = (step: string) => async () => void steps.push(step)
  let profile: KernelInferenceProfile | null = null
  let holder: string | null = null
  const readiness = createChatReadiness({
    getService: (id) => ({
      baseUrl: `http://${id}`,
      async ensureBackendReadiness(model) {
        steps.push(`load ${model}`)
        // Thrown after the step is noted, so a failed load still shows as `load broken`.
        if (model === 'broken') throw new Error('no memory')
      },
      hasModel: (model) => model !== 'missing',
    }),
    awaitChatWindow: note('wait for the GPU'),
    // Never loses the GPU, so the loop in `ensureChatBackendReady` needs no second round.
    isGpuWithChat: () => true,
    // Reads the variable at each call, so `hold` still works after the readiness was created.
    turnQueueHolder: () => holder,
    stopKsrvImageServer: note('stop pictures'),
    // Records nothing, so a load shows one `stop pictures` although two servers are stopped.
    stopSdCppImageServer: async () => {},
    notifyHomeAgentUpstreamReady: (url) => void steps.push(`tell ${url}`),
    resetIdleChatBackend: (id) => note(`reset ${id}`)(),
    emitActivity: (action, { label, state }) => void steps.push(`${action} ${label} ${state}`),
    emitFailure: ({ code, userMessage, technicalMessage }) =>
      void steps.push(`${code} ${userMessage} ${technicalMessage}`),
    setInferenceProfileSnapshot: (value) => void (profile = value),
    warn: (message) => void steps.push(message),
    ...deps,
  })
  /** What happens meanwhile, without the activities. */
  async function during(work: () => Promise<unknown>) {
    // Emptied in place: the dependencies and the test hold this same array.
    steps.length = 0
    await work().catch(() => {})
    // Keeps `wait for the GPU`, so tests that call `ensureChatBackendReady` through here skip the
    // admission.
    return steps.filter((step) => !/^(begin|end|tell|stop)/.test(step))
  }
  return { ...readiness, steps, during, profile: () => profile, hold: (id: string | null) => void (holder = id) }
}

test('a load waits for the GPU, makes room, shows what it does, and tells who needs to know', async () => {
  const { ensureChatBackendReady, steps, profile } = world()
  await ensureChatBackendReady(llama('small'))
  expect(steps).toEqual([
    'begin Loading small… active',
    'wait for the GPU',
    'stop pictures',
    'load small',
    'tell http://llamacpp-backend',
    'end Loading small… done',
  ])
  expect(profile()).toEqual({ ...llama('small'), active: true })
})

test('a failed load says so and is not remembered, nor is one that asks for it', async () => {
  const { ensureChatBackendReady, steps, profile } = world()
  await expect(ensureChatBackendReady(llama('broken'), { skipGpuAdmission: true })).rejects.toThrow('no memory')
  // The failure is emitted inside `load`, before the outer catch ends the activity.
  expect(steps.slice(-3)).toEqual([
    'load broken',
    'backend/not-ready Could not load broken. no memory',
    'end Loading broken… failed',
  ])
  // Neither this load nor the failed one may set the profile, so one check for null covers both.
  await ensureChatBackendReady(llama('small'), { remember: false })
  expect(profile()).toBeNull()
  await expect(world({ getService: () => undefined }).ensureChatBackendReady(llama('small'))).rejects.toThrow(
    'Service llamacpp-backend not found',
  )
})

test('pictures keep their server when there is no model to make room for', async () => {
  const { ensureChatBackendReady, steps } = world()
  await ensureChatBackendReady(llama('missing'))
  expect(steps).not.toContain('stop pictures')
})

test('the backend that served last gives its memory back, once', async () => {
  const { ensureChatBackendReady, during } = world()
  const load = (args: ChatReadinessArgs) => during(() => ensureChatBackendReady(args, { skipGpuAdmission: true }))
  expect(await load(llama('a'))).toEqual(['load a'])
  // The reset comes after the new load has succeeded; a failed load would leave the other backend
  // alone.
  expect(await load(karvex('b'))).toEqual(['load b', 'reset llamacpp-backend'])
  expect(await load(karvex('c'))).toEqual(['load c'])
})

test('after media runs the last model comes back, unless it is out of use', async () => {
  const { rememberChatBackendLoad, setLastChatBackendLoadActive, reloadLastChatBackend, during, profile } = world()
  expect(await during(reloadLastChatBackend)).toEqual([])
  rememberChatBackendLoad(llama('chosen'))
  // Neither this nor the next call counts: one names no chat service, the other no model. `chosen`
  // stays the last load.
  rememberChatBackendLoad({ serviceName: 'comfyui-backend', llmModelName: 'x' })
  rememberChatBackendLoad(llama(''))
  expect(await during(reloadLastChatBackend)).toEqual(['load chosen'])
  setLastChatBackendLoadActive(false)
  expect(await during(reloadLastChatBackend)).toEqual([])
  expect(profile()).toEqual({ ...llama('chosen'), active: false })
  setLastChatBackendLoadActive(true)
  expect(await during(reloadLastChatBackend)).toEqual(['load chosen'])
  // It is remembered all the same; the reload finds no file for it and returns before an activity
  // begins.
  rememberChatBackendLoad(llama('missing'))
  expect(await during(reloadLastChatBackend)).toEqual([])
})

test("a turn's own model comes back for as long as the turn holds its place", async () => {
  const { rememberChatBackendLoad, makeTurnReady, reloadLastChatBackend, during, hold } = world()
  // Must come before `makeTurnReady`, which stores the current holder with the pin.
  hold('turn')
  const signal = new AbortController().signal
  await makeTurnReady({ conversationKey: 'c', isLocal: true, load: llama('pinned') }, signal)
  rememberChatBackendLoad(llama('chosen'))
  expect(await during(reloadLastChatBackend)).toEqual(['load pinned'])
  // Chosen again because the reload has just remembered `pinned` as the last load.
  rememberChatBackendLoad(llama('chosen'))
  hold('another')
  expect(await during(reloadLastChatBackend)).toEqual(['load chosen'])
  hold('turn')
  await makeTurnReady({ conversationKey: 'c', isLocal: false, load: undefined }, signal)
  // The pin was made for `turn` and no longer matches, and the turn that isn't local made the last
  // load inactive, so nothing is left to reload.
  hold(null)
  expect(await during(reloadLastChatBackend)).toEqual([])
})

test('two models are loaded one after the other, and not at all for a turn that was stopped meanwhile', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  const loads: string[] = []
  const { ensureChatBackendReady } = world({
    getService: () => ({
      baseUrl: '',
      async ensureBackendReadiness(model) {
        loads.push(model)
        await promise
      },
    }),
  })
  const turn = new AbortController()
  const [first, stopped, last] = [
    ensureChatBackendReady(llama('a')),
    ensureChatBackendReady(llama('b'), { abortSignal: turn.signal }),
    ensureChatBackendReady(llama('c')),
  ]
  // The three calls have only reached their wait for the GPU. `b` is still queued afterwards, but
  // `load` checks its signal before it calls the backend.
  turn.abort()
  resolve()
  await expect(stopped).rejects.toThrow()
  await Promise.all([first, last])
  expect(loads).toEqual(['a', 'c'])
})

test('who stops a question is not kept waiting by its load, which goes on', async () => {
  const { promise: loaded, resolve: finish } = Promise.withResolvers<void>()
  const { ensureChatBackendReady, steps, profile } = world({
    getService: () => ({ baseUrl: '', ensureBackendReadiness: () => loaded }),
  })
  const turn = new AbortController()
  const stopped = ensureChatBackendReady(llama('a'), { skipGpuAdmission: true, abortSignal: turn.signal })
  // The abort must come after `load` has checked the signal, or the load would end there instead
  // of going on.
  await expect.poll(() => steps).toContain('stop pictures')
  turn.abort()
  await expect(stopped).rejects.toThrow('Stopped')
  expect(steps.at(-1)).toBe('end Loading a… cancelled')
  finish()
  // The load finishes with nobody waiting and is still remembered.
  await expect.poll(profile).toEqual({ ...llama('a'), active: true })
})

// The columns are the name, the next model, the device chosen by then, whether the next load is
// queued before the abort, and the expected events.
test.each([
  ['makes way for another model', 'b', 'GPU', false, ['a', 'ended', 'b']],
  ['makes way for another model that waits already', 'b', 'GPU', true, ['a', 'ended', 'b']],
  ['makes way for another device', 'a', 'other GPU', false, ['a', 'ended', 'a']],
  ['goes on for the next question, which mostly needs the same', 'a', 'GPU', false, ['a', 'loaded', 'a']],
])('a load whose turn was stopped %s', async (_, next, device, waits, expected) => {
  const loads: string[] = []
  const { promise: loaded, resolve: finish } = Promise.withResolvers<void>()
  // One object that `getService` hands out again, so a new id looks like the user picking another
  // GPU.
  const chosen = { id: 'GPU', selected: true }
  const { ensureChatBackendReady, steps } = world({
    getService: () => ({
      baseUrl: '',
      devices: [chosen],
      async ensureBackendReadiness(model, _embeddingModel, _contextSize, _modelArgs, unwanted) {
        loads.push(model)
        // Only the first load hangs; the later ones succeed at once.
        if (loads.length > 1) return
        await abortable(loaded, unwanted, '').finally(() => loads.push(unwanted?.aborted ? 'ended' : 'loaded'))
      },
    }),
  })
  const turn = new AbortController()
  const stopped = ensureChatBackendReady(llama('a'), { skipGpuAdmission: true, abortSignal: turn.signal })
  // The device of a load is read again when it begins, so the id may change only after that.
  await expect.poll(() => loads).toEqual(['a'])
  // Aborted here, the first load is ended when the next one is queued. Otherwise the abort below
  // ends it through its listener.
  if (!waits) turn.abort()
  chosen.id = device
  const ready = ensureChatBackendReady(llama(next), { skipGpuAdmission: true })
  turn.abort()
  finish()
  await Promise.allSettled([stopped, ready])
  expect(loads).toEqual(expected)
  // The backend rejects an unwanted load, but that isn't reported as a failure.
  expect(steps.filter((step) => step.startsWith('backend/'))).toEqual([])
})
