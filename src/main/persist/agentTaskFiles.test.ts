import { beforeEach, expect, test } from 'vitest'
import type { AgentTask } from '../../common/types/agent.ts'
import {
  deleteAgentTask,
  readAgentTasks,
  resetAgentTaskFiles,
  saveAgentTask,
  setAgentTaskFilesDeps,
  settleTaskRunsOnQuit,
} from './agentTaskFiles.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()

beforeEach(() => {
  resetAgentTaskFiles()
  setAgentTaskFilesDeps({ logger: { warn() {} } })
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
const activeRun = { sessionId: 'session', stepIndex: 2, stepCount: 3, scheduled: true }

test('a saved Task keeps its place and every field', async () => {
  expect(await readAgentTasks()).toEqual([])
  await deleteAgentTask('a')
  expect(await data.names()).toEqual([])
  const scheduled = task('a', {
    schedule: { every: 2, unit: 'hours', startAt: 1000, enabled: true },
    nextRunAt: 7_201_000,
    lastOutcome: { kind: 'failed', at: 5, stepCount: 1, message: 'No model', reason: 'not-started' },
  })
  await Promise.all([saveAgentTask(task('a')), saveAgentTask(task('b', { activeRun })), saveAgentTask(task('c'))])
  await saveAgentTask(scheduled)
  await deleteAgentTask('c')
  expect(await data.json('agent-tasks.json')).toEqual({
    schemaVersion: 1,
    tasks: [scheduled, task('b', { activeRun })],
  })
})

test.each(['not json', { schemaVersion: 1, tasks: [{ ...task('a'), steps: 'text' }] }])(
  'an unreadable file is never replaced: %j',
  async (content) => {
    await data.put('agent-tasks.json', content)
    const before = await data.text('agent-tasks.json')
    const attempts = [
      readAgentTasks,
      () => saveAgentTask(task('a')),
      () => deleteAgentTask('a'),
      () => settleTaskRunsOnQuit('quit'),
    ]
    for (const attempt of attempts) {
      await expect(attempt()).rejects.toThrow('agent tasks file unreadable')
    }
    expect(await data.text('agent-tasks.json')).toBe(before)
  },
)

test("what isn't a Task is refused", async () => {
  await expect(saveAgentTask({ ...task('a'), steps: undefined })).rejects.toThrow('invalid task: ')
  await expect(saveAgentTask(task(''))).rejects.toThrow('invalid task: ')
  await expect(deleteAgentTask(5)).rejects.toThrow('task id must be a string')
  expect(await data.names()).toEqual([])
})

test("a quit stops the runs in flight, and the window can't bring them back", async () => {
  const daily = task('daily', { activeRun })
  const weekly = task('weekly')
  await Promise.all([saveAgentTask(daily), saveAgentTask(weekly)])
  await settleTaskRunsOnQuit('signal')
  expect(await readAgentTasks()).toEqual([daily, weekly])

  await settleTaskRunsOnQuit('quit')
  const stopped = { kind: 'stopped', at: expect.any(Number), sessionId: 'session', stepIndex: 2, stepCount: 3 }
  expect(await readAgentTasks()).toStrictEqual([{ ...task('daily'), lastOutcome: stopped }, weekly])

  await saveAgentTask(
    task('daily', { activeRun: { ...activeRun, stepIndex: 3 }, lastOutcome: { kind: 'failed', at: 9, stepCount: 3 } }),
  )
  await saveAgentTask(task('weekly', { name: 'Renamed' }))
  await saveAgentTask(task('new', { activeRun }))
  expect(await readAgentTasks()).toStrictEqual([
    { ...task('daily'), lastOutcome: stopped },
    task('weekly', { name: 'Renamed' }),
    task('new'),
  ])
})
