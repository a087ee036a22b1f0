/*
 * Drives the store of saved agents through a fake engine that stands in for the main process, and
 * checks runs by hand, on a schedule and from the prompt bar, as well as saving agents and using
 * them as presets. The tests open their window through one helper, which fills the engine with
 * agents, starts the store and hands back both sides. A test then acts as the user on the store
 * and as the agent on the engine, whose replies and ends move a run from step to step. Waiting for
 * things to settle comes between an action and the look at its result. The clock is faked, so
 * schedules move only when a test moves it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentTask, AgentTaskSchedule } from '../../../common/types/agent.ts'
import type { PresetFile } from '../../../common/types/preset.ts'
import { fakeAgentEngine } from '../../testing/agentEngine.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useDialogStore } from '../dialog.ts'
import { useErrors } from '../errors.ts'
import { usePresets } from '../presets.ts'
import { usePresetSwitching } from '../presets/presetSwitching.ts'
import { useAgentTasks } from './agentTasks.ts'
import { openAgentWindow, settled, type AgentWindowOptions } from './testing.ts'

const HOUR = 3_600_000

/**
 * Three steps with the ids step0 to step2. A run counts its steps from 1, so while "Sort" (step0)
 * is at work its stepIndex is 1. Fields given by a test replace the defaults whole, not piece by
 * piece.
 */
function savedAgent(fields: Partial<AgentTask> = {}): AgentTask {
  return {
    id: 'tidy',
    name: 'Tidy',
    workspaceDir: '/scans',
    settingsTemplate: { backend: 'llamaCPP', model: 'own/small/small.gguf', capabilities: [] },
    steps: ['Sort', 'Rename', 'Report'].map((prompt, index) => ({ id: `step${index}`, prompt })),
    createdAt: 1,
    updatedAt: 1,
    ...fields,
  }
}

/**
 * The agents must be in the engine before the store's init, which reads the list once. Passing an
 * empty list leaves the engine's agents as they are, which a test needs when it opens a second
 * window on the same engine.
 */
async function open({ saved = [savedAgent()], ...options }: AgentWindowOptions & { saved?: AgentTask[] } = {}) {
  const engine = options.engine ?? fakeAgentEngine()
  for (const task of saved) engine.tasks.set(task.id, task)
  const window = await openAgentWindow({ ...options, engine })
  const tasks = useAgentTasks()
  await tasks.init()
  await settled()
  // Looks the state up at each call, so a test that holds on to this function sees the run as it
  // is now, and undefined once it is over.
  const running = (id = 'tidy') => tasks.taskState(id).running
  return { ...window, tasks, running }
}

/**
 * The start is worked out when the function is called, from the faked clock, so the first slot
 * lies exactly one hour after that moment unless a test sets another.
 */
const hourly = (fields: Partial<AgentTaskSchedule> = {}): AgentTaskSchedule => ({
  every: 1,
  unit: 'hours',
  startAt: Date.now() + HOUR,
  enabled: true,
  ...fields,
})

// Only the date and the intervals are faked. Promises and setTimeout stay real, so work that waits
// on them goes on without the clock being advanced.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] }))
afterEach(() => void vi.useRealTimers())

test('an agent goes through its steps in a session of its own, and the open one is left alone', async () => {
  const { agent, engine, tasks, running } = await open()
  const openId = agent.openSessionId
  expect(await tasks.runTask('tidy')).toEqual({ ok: true })
  await settled()
  const { sessionId } = running()!
  expect(agent.openSessionId).toBe(openId)
  expect(agent.sessions[sessionId]).toMatchObject({ title: 'Tidy', workspaceDir: '/scans', taskId: 'tidy' })
  // The mark is stored with the agent, not just held in the window. It is what a later start finds
  // when a run was cut off, or is still going on.
  expect(engine.tasks.get('tidy')?.activeRun).toEqual({ sessionId, stepIndex: 1, stepCount: 3 })
  expect(engine.turns[0]?.prompt).toMatch(/Sort/)

  // While a run is on, the agent can't be started a second time, and its session takes no prompts
  // from outside. The refusals name different reasons, since one is about the agent and the other
  // about the session.
  expect(await tasks.runTask('tidy')).toEqual({ ok: false, reason: 'running' })
  expect(await agent.sendToSession(sessionId, 'Me too')).toMatchObject({ ok: false, reason: 'task-locked' })
  expect(tasks.taskLockingSession(sessionId)).toMatchObject({ name: 'Tidy' })
  expect(tasks.sessionLabel(sessionId)).toBe('"Tidy" (step 1/3)')

  // A reply ends the turn of one step, and the end starts the next: after the first reply the run
  // stands at 2, after the second at 3. The third reply, below the loop, finds no step left and
  // completes the run.
  for (const step of [2, 3]) {
    engine.reply(sessionId, 'Done.')
    await settled()
    expect(running()).toMatchObject({ stepIndex: step })
  }
  engine.reply(sessionId, 'Done.')
  await settled()
  expect(engine.turns).toHaveLength(3)
  // The time can be taken after the fact because the faked clock has not moved since the run
  // ended.
  const lastOutcome = { kind: 'completed', at: Date.now(), sessionId, stepCount: 3 }
  expect(tasks.taskState('tidy')).toEqual({ idle: { lastOutcome } })
  expect(engine.tasks.get('tidy')).toMatchObject({ lastOutcome })
  // A mark left behind would make the next start take this finished run for one that was cut off.
  expect(engine.tasks.get('tidy')?.activeRun).toBeUndefined()
})

test('a failed step ends the run and says why; a stop ends it as stopped', async () => {
  const { engine, tasks, running } = await open()
  await tasks.runTask('tidy')
  await settled()
  // An end with a message counts as a failure of the turn. The run then stops at step 1 and takes
  // that message as its own; steps 2 and 3 are not tried.
  engine.end(running()!.sessionId, 'The server is gone')
  await settled()
  expect(tasks.taskState('tidy').idle?.lastOutcome).toMatchObject({
    kind: 'failed',
    stepIndex: 1,
    message: 'The server is gone',
  })
  // A run started by hand reports its failure silently. The scheduled run further down fails with
  // another code, and in a toast.
  expect(useErrors().recentErrors[0]).toMatchObject({ code: 'agent-tasks/run-failed', surface: 'silent' })

  await tasks.runTask('tidy')
  await settled()
  await tasks.stopTask('tidy')
  // One turn from the failed run and one from this one. A third would mean that the stop had been
  // taken for the end of a step and had started "Rename".
  expect(engine.turns).toHaveLength(2)
  expect(tasks.taskState('tidy').idle?.lastOutcome).toMatchObject({ kind: 'stopped', stepIndex: 1 })
})

test('an agent whose settings can’t be served does not start', async () => {
  // The template asks for a server that the faked list, which is empty, doesn't have. The refusal
  // has to come before the first turn, so the engine has seen none.
  const saved = [savedAgent({ settingsTemplate: { backend: 'llamaCPP', capabilities: ['mcp:gone'] } })]
  const { engine, tasks } = await open({ saved, answers: { 'mcp:listServers': () => [] } })
  expect(await tasks.runTask('tidy')).toMatchObject({ ok: false, reason: 'settings-problems' })
  expect(engine.turns).toEqual([])
})

test('after a start, a run that was cut off has failed', async () => {
  // The mark names a session for which the new engine has no turn. Init settles such marks before
  // it starts the schedules, and the outcome keeps the step at which the run broke off, here 2.
  const activeRun = { sessionId: 'old', stepIndex: 2, stepCount: 3 }
  const { engine } = await open({ saved: [savedAgent({ activeRun })] })
  expect(engine.tasks.get('tidy')).toMatchObject({
    lastOutcome: { kind: 'failed', reason: 'app-closed', stepIndex: 2 },
  })
  expect(engine.tasks.get('tidy')?.activeRun).toBeUndefined()
})

test('after a reload, a run whose turn goes on is taken up again', async () => {
  const engine = fakeAgentEngine()
  const first = await open({ engine })
  await first.tasks.runTask('tidy')
  await settled()
  const { sessionId } = first.running()!

  // The list must be empty here: putting the default agent in again would overwrite the stored
  // one, and with it the activeRun that the second window has to find.
  const { tasks, running } = await open({ engine, saved: [] })
  expect(running()).toMatchObject({ sessionId, stepIndex: 1 })
  engine.reply(sessionId, 'Done.')
  await settled()
  expect(running()).toMatchObject({ stepIndex: 2 })
  await tasks.stopTask('tidy')
})

test('a run whose step ended while the window reloaded goes on with the next one', async () => {
  const engine = fakeAgentEngine()
  const first = await open({ engine })
  await first.tasks.runTask('tidy')
  await settled()
  const { sessionId } = first.running()!
  // The step has begun its answer before the snapshot is taken, so the snapshot carries a turn
  // with something in it. Marking it as ended then gives the state a window would find if the step
  // had finished while it was reloading.
  engine.say(sessionId, { type: 'start', messageId: 'a' })
  const snapshot = await engine.answers['kernel:getSnapshot']!()
  snapshot.state.agentTurns[0]!.ended = true

  const { running } = await open({
    engine,
    saved: [],
    answers: { 'kernel:getSnapshot': () => snapshot },
    // Creating the store registers its listener for settled turns. It has to exist by the time the
    // end of step 1 is told, or nobody would move the run on to step 2.
    beforeInit() {
      useAgentTasks()
      engine.end(sessionId)
    },
  })
  expect(running()).toMatchObject({ sessionId, stepIndex: 2 })
})

test('a schedule runs its agent when the time has come, but never twice at once', async () => {
  const { engine, tasks, running } = await open()
  expect(await tasks.setSchedule('tidy', hourly())).toMatchObject({ ok: true })
  // This stops at 59 minutes, one minute before the slot. The 90 seconds that follow lead to 60.5
  // minutes, half a minute past it, and the run is there.
  await vi.advanceTimersByTimeAsync(HOUR - 60_000)
  await settled()
  expect(engine.turns).toHaveLength(0)
  await vi.advanceTimersByTimeAsync(90_000)
  await settled()
  expect(engine.turns).toHaveLength(1)
  const { sessionId } = running()!
  expect(engine.tasks.get('tidy')).toMatchObject({ activeRun: { scheduled: true } })

  // The run is held in a pause across the next slot: the clock goes from 60.5 to 120.5 minutes,
  // and the slot at 120 finds the agent still busy. It is counted as skipped and not queued.
  engine.setState(sessionId, 'paused', { kind: 'download' })
  await vi.advanceTimersByTimeAsync(HOUR)
  await settled()
  expect(engine.turns).toHaveLength(1)
  expect(running()).toMatchObject({ skippedSlots: 1, paused: { reason: { kind: 'download' } } })

  // Nobody may be looking when a schedule runs, so its failure is shown as a toast that names the
  // agent and the reason.
  engine.end(sessionId, 'Out of memory')
  await settled()
  expect(useErrors().recentErrors[0]).toMatchObject({
    code: 'agent-tasks/scheduled-run-failed',
    userMessage: 'The scheduled run of “Tidy” failed: Out of memory',
    surface: 'toast',
  })
})

test('what passed while the application was closed or asleep is not made up for', async () => {
  // The slots lie at -3, -2, -1, 0 and +1 hours from now. The stored next run is two hours old,
  // and a slot that falls exactly on the present counts as past, so the next one is at +1.
  const schedule = hourly({ startAt: Date.now() - 3 * HOUR })
  const { engine, tasks } = await open({ saved: [savedAgent({ schedule, nextRunAt: Date.now() - 2 * HOUR })] })
  expect(tasks.tasks[0]?.nextRunAt).toBe(Date.now() + HOUR)

  // Setting the system time moves the date without firing the intervals in between, as when a
  // computer wakes up. The slot at +5 hours is then half an hour old and is dropped.
  vi.setSystemTime(Date.now() + 5.5 * HOUR)
  await vi.advanceTimersByTimeAsync(30_000)
  await settled()
  expect(engine.turns).toEqual([])
})

// The folder is missing in both cases. That the held schedule reports nothing shows that the hold
// is looked at first, and that holding is not an error; only the lost folder is told, with one
// notification.
test.each([
  { what: 'is held', hold: true, code: undefined },
  { what: 'has lost its folder', hold: false, code: 'agent-tasks/scheduled-run-not-started' },
])('a schedule that $what starts nothing', async ({ hold, code }) => {
  const { engine, tasks, host } = await open({ answers: { existsPath: () => false } })
  await tasks.setSchedule('tidy', hourly())
  useDialogStore().schedulesHeld = hold
  await vi.advanceTimersByTimeAsync(HOUR + 30_000)
  await settled()
  expect(engine.turns).toEqual([])
  expect(useErrors().recentErrors[0]?.code).toBe(code)
  expect(host.callsOf('notifications:tellUser')).toHaveLength(hold ? 0 : 1)
})

test('a schedule that makes no sense is refused, and one that can’t be stored is taken back', async () => {
  const { tasks } = await open({ answers: { 'agentMode:saveTask': () => ({ success: false, error: 'Disk full' }) } })
  // Storing would fail as well, but the answer is "invalid": the schedule is checked before
  // anything is written.
  expect(await tasks.setSchedule('tidy', hourly({ every: 4, unit: 'minutes' }))).toEqual({
    ok: false,
    reason: 'invalid',
    problem: 'too-short',
  })
  expect(await tasks.setSchedule('tidy', hourly())).toEqual({ ok: false, reason: 'persist-failed' })
  // The list in the window must not show a schedule that a restart would not find again.
  expect(tasks.tasks[0]?.schedule).toBeUndefined()
})

test('the open session’s steps run from the prompt bar, one turn each', async () => {
  const { agent, engine, tasks } = await open()
  agent.setOpenSteps(savedAgent().steps.slice(0, 2))
  void tasks.runSteps('Mind the dates')
  await settled()
  const id = agent.openSessionId
  // What was typed goes along with the prompt of the first step. It also becomes the title of the
  // session, as the last check of this run shows.
  expect(engine.turns[0]?.prompt).toMatch(/Mind the dates/)
  expect(tasks.promptRunOf(id)).toEqual({ step: 1, count: 2 })
  // A prompt sent in the middle of a run must not slip in between two steps. The count of two
  // turns at the end proves that it started none.
  void tasks.submitPrompt('Not now')
  engine.reply(id, 'Sorted.')
  await settled()
  expect(tasks.promptRunOf(id)).toEqual({ step: 2, count: 2 })
  engine.reply(id, 'Renamed.')
  await settled()
  expect(tasks.promptRunOf(id)).toBeUndefined()
  expect(engine.turns).toHaveLength(2)
  expect(agent.sessions[id]?.title).toBe('Mind the dates')

  // Without typed words the steps run just the same. This adds the third turn, and the stop keeps
  // the second step from becoming a fourth.
  void tasks.runSteps('')
  await settled()
  await tasks.stopPromptRun(id)
  await settled()
  expect(engine.turns).toHaveLength(3)
  expect(tasks.promptRunOf(id)).toBeUndefined()
})

test('steps go on with their own model when the user goes on to a chat', async () => {
  const { agent, engine, tasks } = await open()
  agent.setOpenSteps(savedAgent().steps.slice(0, 2))
  void tasks.runSteps('')
  await settled()
  // Preset and model change while step 1 is still at work. The reply below then starts step 2,
  // which has to take the model from its session and not from what is chosen in the window now.
  await usePresetSwitching().switchPreset('Assistant')
  useTextInference().selectModel('llamaCPP', 'own/eyes/eyes.gguf')
  await settled()
  engine.reply(agent.openSessionId, 'Sorted.')
  await settled()
  const models = engine.turns.map(({ config }) => config.modelConfig.model)
  expect(models).toEqual(['own---small---small.gguf', 'own---small---small.gguf'])
})

test('the open session is saved as an agent, changed, renamed and deleted', async () => {
  const { agent, engine, tasks } = await open({ saved: [] })
  // The blockers come in order: first no steps at all, then a step that is nothing but blanks.
  // Names are trimmed too, so a blank one is refused and " Tidy " is saved as "Tidy".
  expect(tasks.saveAgentBlocker('Tidy')).toBe('no-steps')
  agent.setOpenSteps([{ id: 'a', prompt: ' ' }])
  expect(tasks.saveAgentBlocker('Tidy')).toBe('empty-step')
  agent.setOpenSteps([{ id: 'a', prompt: 'Sort' }])
  expect(await tasks.saveAgent(' ')).toEqual({ ok: false, reason: 'name' })
  expect(await tasks.saveAgent(' Tidy ')).toMatchObject({ ok: true, task: { name: 'Tidy', workspaceDir: '/work' } })
  // Saving ties the open session to the new agent. From then on the two are compared, and changed
  // steps count as a change until the agent is updated.
  const { id } = tasks.openSessionTask!
  expect(tasks.openSessionAgentChanged).toBe(false)

  agent.setOpenSteps([{ id: 'a', prompt: 'Sort by date' }])
  expect(tasks.openSessionAgentChanged).toBe(true)
  await tasks.updateAgent(id, 'Tidy')
  expect(tasks.openSessionAgentChanged).toBe(false)
  // Renaming writes the name alone; the steps from the update before it have to survive.
  await tasks.renameAgent(id, 'Clean')
  expect(engine.tasks.get(id)).toMatchObject({ name: 'Clean', steps: [{ prompt: 'Sort by date' }] })

  // A new session has no tie to the agent. Loading the agent ties it again, and deleting the agent
  // has to undo that.
  agent.newSession()
  expect(tasks.openSessionTask).toBeUndefined()
  expect(tasks.loadAgent(id)).toBe(true)
  expect(agent.openSteps).toMatchObject([{ prompt: 'Sort by date' }])
  expect(await tasks.deleteTask(id)).toBe(true)
  expect([...engine.tasks]).toEqual([])
  expect(tasks.openSessionTask).toBeUndefined()
})

test('an agent can stand among the presets, which starts a session of it', async () => {
  // Plays the folder of user presets: saving adds to it and loading reads the same array, so a
  // preset that was just saved turns up at the next load.
  const files: PresetFile[] = []
  const { agent, engine, tasks } = await open({
    answers: {
      // push returns the new length, so the comparison makes it the "true" of a successful save.
      saveUserPreset: (content) => files.push({ content, image: null }) > 0,
      loadUserPresets: () => files,
      deleteUserPreset: () => true,
    },
  })
  const saved = await tasks.saveAgentAsPreset('tidy', { description: ' Tidies up ' })
  expect(saved).toMatchObject({ ok: true, preset: { name: 'Tidy', description: 'Tidies up', agentTaskId: 'tidy' } })
  await usePresetSwitching().switchPreset('Tidy')
  await settled()
  expect(tasks.presetAgent?.id).toBe('tidy')
  expect(agent.openSteps).toHaveLength(3)
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  engine.reply(id, 'Sorted.')
  await settled()
  expect(agent.sessions[id]?.presetName).toBe('Tidy')
  expect(await tasks.removeAgentPreset('tidy')).toBe(true)
  expect(usePresets().presets.some(({ name }) => name === 'Tidy')).toBe(false)
  // Its sessions would have no instructions any more, and no list that shows them.
  expect(engine.records.get(id)?.presetName).toBe('Agent')

  // Also when the window opens with it.
  const restarted = await open({ preset: 'Tidy', answers: { loadUserPresets: () => files } })
  // The faked deletion leaves the array as it was, so this window still loads the preset. The
  // steps get there late, through the store's init, because the session was opened before the
  // agents were read.
  expect(restarted.agent.openSteps).toHaveLength(3)
})

test('under the preset of an agent, what takes the place of a session is that agent again', async () => {
  const files: PresetFile[] = []
  const { agent, engine, tasks } = await open({
    answers: {
      saveUserPreset: (content) => files.push({ content, image: null }) > 0,
      loadUserPresets: () => files,
      showOpenDialog: () => ({ canceled: false, filePaths: ['/photos'] }),
    },
  })
  await tasks.saveAgentAsPreset('tidy', { description: 'Tidies up' })
  await usePresetSwitching().switchPreset('Tidy')
  // Deleting a session and picking another folder both put a new session in the place of the open
  // one. A prompt is answered first each time, so that there is a real session to leave and not an
  // untouched one.
  for (const leave of [() => agent.deleteSession(agent.openSessionId), () => agent.pickWorkspaceFolder()]) {
    void agent.generate('Sort')
    await settled()
    engine.reply(agent.openSessionId, 'Sorted.')
    await settled()
    await leave()
    expect([tasks.openSessionTask?.id, agent.openSteps.length]).toEqual(['tidy', 3])
  }
  // The picked folder wins over the agent's own "/scans", though the agent was loaded again.
  expect(agent.workspaceDir).toBe('/photos')
})
