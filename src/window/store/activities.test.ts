/*
 * Follows activities from their beginning to their end, and checks which one a conversation shows
 * while several run. Each test has a store of its own and a clock that stands still until the test
 * moves it, so times and order can be compared exactly.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { useActivities, type ActivityInput } from './activities.ts'

beforeEach(() => {
  setActivePinia(createPinia())
  vi.useFakeTimers({ now: 1000 })
  // Vitest runs a function returned from `beforeEach` after the test, which gives the real clock
  // back.
  return () => vi.useRealTimers()
})

const inChat = (conversationKey: string): ActivityInput['scope'] => ({ kind: 'chat', conversationKey })
const everywhere = { kind: 'global' } as const

test('an update changes what it names, and clears what it names without a value', () => {
  const activities = useActivities()
  const id = activities.begin({
    category: 'rag',
    label: 'Searching',
    detail: 'a.pdf',
    progress: 0.5,
    scope: everywhere,
  })
  vi.setSystemTime(2000)
  // `progress` isn't named, so it stays at 0.5, while `detail` is named with undefined and goes.
  // Only `updatedAt` moves to 2000; `startedAt` keeps 1000.
  activities.update(id, { label: 'Reading', detail: undefined })
  expect(activities.activeItems).toEqual([
    {
      id,
      category: 'rag',
      label: 'Reading',
      progress: 0.5,
      scope: everywhere,
      state: 'active',
      startedAt: 1000,
      updatedAt: 2000,
    },
  ])
  activities.end(id, 'failed')
  // The first ending counts: neither this nor the late update may change the finished item, which
  // stays `failed` and `Reading`.
  activities.end(id)
  activities.update(id, { label: 'Too late' })
  expect(activities.finishedItems.map(({ label, state }) => [label, state])).toEqual([['Reading', 'failed']])
})

test('tracked work ends as it went', async () => {
  const activities = useActivities()
  const work = { category: 'tools', label: 'Work', scope: everywhere } as const
  // The work may return a plain value; `track` still answers with a promise of it.
  await expect(activities.track(work, () => 7)).resolves.toBe(7)
  // The caller gets the error as well, so tracking doesn't swallow it.
  await expect(activities.track(work, () => Promise.reject(new Error('no')))).rejects.toThrow('no')
  // Newest first: the second piece of work, which failed, stands before the first.
  expect(activities.finishedItems.map(({ state }) => state)).toEqual(['failed', 'done'])
  expect(activities.activeItems).toEqual([])
})

test('a conversation shows its newest activity, nested ones included, else a model that is being loaded', () => {
  const activities = useActivities()
  activities.begin({ id: 'load', category: 'backend', label: 'Loading', scope: everywhere })
  activities.begin({ id: 'tool', category: 'tools', label: 'Tool', scope: inChat('a') })
  activities.begin({
    id: 'picture',
    category: 'generation',
    label: 'Picture',
    scope: { kind: 'imageGen' },
    parentId: 'tool',
  })
  // Its own parent: a search up through the parents must end here too, and not go round for good.
  activities.begin({ id: 'loop', category: 'tools', label: 'Loop', scope: everywhere, parentId: 'loop' })
  const shown = (...question: Parameters<typeof activities.chatActivity>) =>
    activities.chatActivity(...question)?.id ?? null
  // `picture` has no chat scope, but belongs to `a` through its parent `tool`. Leaving out
  // `generation` uncovers `tool`. Nothing belongs to `b`, so it gets `load`, not the newer global
  // `loop`; without `backend` nothing remains. The clock stands still throughout, so the times
  // alone can't tell which is newest.
  expect([shown('a'), shown('a', ['generation']), shown('b'), shown('b', ['backend'])]).toEqual([
    'picture',
    'tool',
    'load',
    null,
  ])
})

test('that a provider is waited for shows until it is over, also once the prompt counts as being read', () => {
  const activities = useActivities()
  const waiting = { category: 'inference', scope: inChat('a'), label: 'Waiting' } as const
  activities.begin({
    id: 'wait',
    ...waiting,
    codedLabel: { code: 'doing/wait-for-provider', values: { time: '9:00' } },
  })
  // Makes `read` the newer by a second. By age alone it would be shown, yet `wait` with its coded
  // label must stay in front until it ends.
  vi.setSystemTime(Date.now() + 1000)
  activities.begin({ id: 'read', category: 'inference', scope: inChat('a'), label: 'Reading' })
  const shown = [activities.chatActivity('a')?.id]
  activities.end('wait')
  expect([...shown, activities.chatActivity('a')?.id]).toEqual(['wait', 'read'])
})

test('ending a scope leaves the others running', () => {
  const activities = useActivities()
  activities.begin({ id: 'a', category: 'inference', label: 'A', scope: inChat('a') })
  activities.begin({ id: 'b', category: 'inference', label: 'B', scope: inChat('b') })
  // The kind is checked first, since a global scope has no `conversationKey`. What is ended this
  // way counts as `cancelled`, not as `done`.
  activities.endScope(({ scope }) => scope.kind === 'chat' && scope.conversationKey === 'a')
  expect([activities.activeItems.map(({ id }) => id), activities.finishedItems[0].state]).toEqual([['b'], 'cancelled'])
})
