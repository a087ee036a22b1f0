/*
 * Runs the store of agent Tasks on a test data folder and compares its answers with the one JSON
 * file that holds all Tasks. A new store is made before each test. The tests cover saving and
 * deleting, files that can't be read, input that isn't a Task, and how runs in flight are settled
 * when the app ends. After that settling, the order of calls matters: later saves no longer decide
 * about runs and outcomes.
 */
import { beforeEach, expect, test } from 'vitest'
import type { AgentTask } from '../../common/types/agent.ts'
import { createAgentTaskFiles } from './agentTaskFiles.ts'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()

let files: ReturnType<typeof createAgentTaskFiles>

beforeEach(() => {
  files = createAgentTaskFiles(testDeps())
})

const task = (id: string, rest: Partial<AgentTask> = {}): AgentTask => ({
  id,
  name: `Task ${id}`,
  workspaceDir: '/work',
  settingsTemplate: {},
  steps: [{ id: 's', prompt: 'Go' }],
  createdAt: 1,
  updatedAt: 1,
  ...rest,
})
/**
 * The run that the tests on quitting start from. A stopped outcome takes over its session and step
 * numbers, but not `scheduled`.
 */
const activeRun = { sessionId: 'session', stepIndex: 2, stepCount: 3, scheduled: true }

test('a saved Task keeps its place and every field', async () => {
  expect(await files.readAgentTasks()).toEqual([])
  // Deleting from a store without a file is no error and doesn't create one.
  await files.deleteAgentTask('a')
  expect(await data.names()).toEqual([])
  // The next run is one interval after the start: 1,000 plus two hours of 3,600,000 ms gives
  // 7,201,000.
  const scheduled = task('a', {
    schedule: { every: 2, unit: 'hours', startAt: 1000, enabled: true },
    nextRunAt: 7_201_000,
    lastOutcome: { kind: 'failed', at: 5, stepCount: 1, message: 'No model', reason: 'not-started' },
  })
  // Three saves at once must not overwrite each other, and they keep the order of the calls.
  // Saving a again then replaces it in first place instead of appending it.
  await Promise.all([
    files.saveAgentTask(task('a')),
    files.saveAgentTask(task('b', { activeRun })),
    files.saveAgentTask(task('c')),
  ])
  await files.saveAgentTask(scheduled)
  await files.deleteAgentTask('c')
  expect(await data.json('agent-tasks.json')).toEqual({
    schemaVersion: 1,
    tasks: [scheduled, task('b', { activeRun })],
  })
})

// One content isn't JSON at all, the other is JSON whose `steps` fails the schema. Both must be
// refused alike.
test.each(['not json', { schemaVersion: 1, tasks: [{ ...task('a'), steps: 'text' }] }])(
  'an unreadable file is never replaced: %j',
  async (content) => {
    await data.put('agent-tasks.json', content)
    const before = await data.text('agent-tasks.json')
    const attempts = [
      files.readAgentTasks,
      () => files.saveAgentTask(task('a')),
      () => files.deleteAgentTask('a'),
      () => files.settleTaskRunsOnQuit('quit'),
    ]
    for (const attempt of attempts) {
      await expect(attempt()).rejects.toMatchObject({
        message: 'agent tasks file unreadable',
        coded: { code: 'tasks/unreadable', values: { path: data.path('agent-tasks.json') } },
      })
    }
    // The text is compared, not the parsed value, so even a rewrite with the same meaning would
    // show.
    expect(await data.text('agent-tasks.json')).toBe(before)
  },
)

test("what isn't a Task is refused", async () => {
  await expect(files.saveAgentTask({ ...task('a'), steps: undefined })).rejects.toThrow('invalid task: ')
  await expect(files.saveAgentTask(task(''))).rejects.toThrow('invalid task: ')
  await expect(files.deleteAgentTask(5)).rejects.toThrow('task id must be a string')
  expect(await data.names()).toEqual([])
})

test("a quit stops the runs in flight, and the window can't bring them back", async () => {
  const daily = task('daily', { activeRun })
  const weekly = task('weekly')
  await Promise.all([files.saveAgentTask(daily), files.saveAgentTask(weekly)])
  await files.settleTaskRunsOnQuit('quit')
  // The time comes from the clock, so only its type is checked. The strict comparison below also
  // demands that `activeRun` is absent, not just undefined.
  const stopped = { kind: 'stopped', at: expect.any(Number), sessionId: 'session', stepIndex: 2, stepCount: 3 }
  expect(await files.readAgentTasks()).toStrictEqual([{ ...task('daily'), lastOutcome: stopped }, weekly])

  // A late save from the window brings a run and an outcome of its own. Neither is taken, and the
  // stopped outcome stays.
  await files.saveAgentTask(
    task('daily', { activeRun: { ...activeRun, stepIndex: 3 }, lastOutcome: { kind: 'failed', at: 9, stepCount: 3 } }),
  )
  // Other fields can still be changed after the quit, and a new Task is stored too, but without
  // its run.
  await files.saveAgentTask(task('weekly', { name: 'Renamed' }))
  await files.saveAgentTask(task('new', { activeRun }))
  expect(await files.readAgentTasks()).toStrictEqual([
    { ...task('daily'), lastOutcome: stopped },
    task('weekly', { name: 'Renamed' }),
    task('new'),
  ])
})

test('any other end keeps the marks of the runs, whatever the window makes of their turns', async () => {
  const daily = task('daily', { activeRun })
  await files.saveAgentTask(daily)
  await files.settleTaskRunsOnQuit('signal')
  // The window reports the run as completed, yet the stored Task keeps its `activeRun` and gets no
  // outcome.
  await files.saveAgentTask(task('daily', { lastOutcome: { kind: 'completed', at: 9, stepCount: 3 } }))
  expect(await files.readAgentTasks()).toStrictEqual([daily])
})
