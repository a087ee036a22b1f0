/*
 * Sends hand-made queue events to showQueueEvent and compares the labels of the active activities.
 * Text events of a chat turn take the path that goes by position; artifact events take the one
 * that goes by action and activityId. What waits is kept in maps of the module under its run key,
 * so events with the same key speak of the same line.
 */
import { beforeEach, expect, test } from 'vitest'
import type { KernelQueueEvent } from '../../../common/types/kernel.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { useActivities } from '../activities.ts'
import { useConversations } from './conversations.ts'
import { showQueueEvent } from './queueActivities.ts'

beforeEach(() => void freshWindow())

const labels = () => useActivities().activeItems.map(({ label }) => label)
const emit = (event: Partial<KernelQueueEvent>) => {
  showQueueEvent({ runKey: 'r', kind: 'text', action: 'enqueued', queueDepth: 1, ...event })
  return labels()
}

test('a chat turn says what it waits for, until it has its place or is stopped', () => {
  const turn = { work: 'chat' as const, conversationKey: 'c' }
  // All share one run key and run in order. 'started' and 'finished' carry no position, which ends
  // the line; 'reclaimed' has one and opens a new line, in general words since it names no holder.
  // The last event is dropped for its work, despite its position.
  const heard = [
    emit({ ...turn, position: 2, holder: 'agent' }),
    emit({ ...turn, action: 'moved', position: 1, holder: 'chat' }),
    emit({ ...turn, action: 'started' }),
    emit({ ...turn, action: 'reclaimed', position: 1 }),
    emit({ ...turn, action: 'finished' }),
    emit({ ...turn, work: 'agent', position: 1 }),
  ]
  expect(heard).toEqual([
    ['Queued (2nd), waiting for an agent turn to finish'],
    ['Queued (1st), waiting for a chat turn to finish'],
    [],
    ['Queued (1st), waiting for the running turn to finish'],
    [],
    [],
  ])
  expect(useActivities().finishedItems[0].scope).toEqual({ kind: 'chat', conversationKey: 'c' })
})

test('a chat turn names the chat or agent session that it waits for, unless that is one of the phone', async () => {
  laterStores.agentMode = {
    sessions: { session: { title: 'Sort the photos' } },
  } as never
  const conversations = useConversations()
  const ask = (kind: 'main' | 'homeAgent') => {
    const key = conversations.createConversation({ kind, presetName: 'Assistant' })
    conversations.conversationList[key] = [{ id: 'q', role: 'user', parts: [{ type: 'text', text: 'A long story' }] }]
    return key
  }
  const turn = { work: 'chat' as const, conversationKey: 'c', position: 1, holder: 'chat' as const }
  emit({ ...turn, holderKey: ask('homeAgent') })
  // Under the key 'r' this would relabel the line above instead of opening a second one.
  emit({ ...turn, runKey: 'other', holderKey: ask('main') })
  emit({ ...turn, runKey: 'third', holder: 'agent', holderKey: 'session' })
  // Each line starts in general words; a name can replace them after a dynamic import, hence the
  // polling.
  await expect
    .poll(labels)
    .toEqual([
      'Queued (1st), waiting for a chat turn to finish',
      'Queued (1st), waiting for the answer in “A long story”',
      'Queued (1st), waiting for the answer in “Sort the photos”',
    ])
})

test('a tool that waits for other runs says so, and then speaks for itself again', () => {
  const activityId = useActivities().begin({ category: 'tools', label: 'Generating image…', scope: { kind: 'global' } })
  const run = { kind: 'artifact' as const, activityId }
  // Without an activityId the first event changes nothing. A depth of 1 reads as 2, because the
  // executing run counts too. The tool's label is saved when its run is first parked, so the third
  // event doesn't save 'Waiting for 2…' over it. 'started' restores and forgets it, so the run can
  // be parked again.
  const heard = [
    emit({ kind: 'artifact' }),
    emit({ ...run, queueDepth: 1 }),
    emit({ ...run, queueDepth: 0 }),
    emit({ ...run, action: 'started' }),
    emit({ ...run, queueDepth: 0 }),
    emit({ ...run, action: 'finished' }),
  ]
  expect(heard.flat()).toEqual([
    'Generating image…',
    'Waiting for 2 generation(s) to finish',
    'Waiting for 1 generation(s) to finish',
    'Generating image…',
    'Waiting for 1 generation(s) to finish',
    'Generating image…',
  ])
})
