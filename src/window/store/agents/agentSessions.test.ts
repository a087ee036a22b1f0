/*
 * Drives agent mode from the outside: a test opens a window, calls the store as the view would,
 * then compares what the store shows with what reached the engine in turns, cancelled and records.
 * Turns go on until the test ends them with reply, end or a stop, so states halfway through a turn
 * can be looked at. Slow host calls are played by promises that the test resolves itself, which
 * fixes the order of events. A restart is a second window opened on the same engine, whose records
 * outlive the first. Between steps the tests await settled(), because sending goes on after the
 * call has returned its promise.
 */
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import type { Answers } from '../../testing/hostApi.ts'
import { standIn } from '../../testing/standIns.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useConfirmations } from '../confirmations.ts'
import { useErrors } from '../errors.ts'
import { useModels } from '../models/models.ts'
import { usePresetSwitching } from '../presets/presetSwitching.ts'
import { toast } from '../toast.ts'
import { openAgentWindow, settled, shown, type AgentWindowOptions } from './testing.ts'

/**
 * Adds two shortcuts to the window. Both wait for things to settle, so a test can look at the
 * result on its next line.
 */
async function open(options: AgentWindowOptions = {}) {
  const window = await openAgentWindow(options)
  const { agent, engine } = window
  return {
    ...window,
    /** Gives the session's id. */
    async ask(prompt: string, answer?: string) {
      // Not awaited, so that the turn can be answered from here while it runs.
      void agent.generate(prompt)
      await settled()
      // Read only after the prompt has gone out, and it is the session open at that moment. A test
      // that leaves the session meanwhile can't rely on this id.
      const id = agent.openSessionId
      // Without an answer the turn stays running, which the tests on stopping, deleting and
      // pausing build on. An empty string would still count as an answer.
      if (answer !== undefined) engine.reply(id, answer)
      await settled()
      return id
    },
    async usePreset(name: string) {
      await usePresetSwitching().switchPreset(name)
      await settled()
    },
  }
}

/**
 * Names the same folder however often a game is made, so a test that needs two different folders
 * brings its own answer.
 */
const games: Answers = { 'games:create': (name = '') => ({ id: 'duck', name, dir: '/games/duck' }) as never }

// The first session is changed after its turn, then left for a new one and opened again. The new
// one must show the defaults (small model, five capabilities, planning thinking only), and the
// first must get back its own model and its single capability.
test('each session keeps its own settings, and new ones take the defaults', async () => {
  const { agent, engine, ask } = await open()
  const chat = useTextInference()
  const first = await ask('Sort', 'Sorted.')
  chat.selectModel('llamaCPP', 'own/eyes/eyes.gguf')
  agent.setCapabilities(['web'])
  agent.setPlanningThinkingOnly(false)
  await settled()

  agent.newSession()
  await settled()
  expect([chat.activeModel, agent.capabilities.length, agent.effectivePlanningThinkingOnly]).toEqual([
    'own/small/small.gguf',
    5,
    true,
  ])
  // Gives the second session a turn of its own, so that going back really moves between two
  // sessions that have both been at work.
  await ask('Rename', 'Renamed.')
  await agent.switchSession(first)
  expect([chat.activeModel, agent.capabilities]).toEqual(['own/eyes/eyes.gguf', ['web']])
  void ask('Go on')
  await settled()
  // The settings must reach the turn as well as the view. The engine gets the model's path with
  // its slashes turned into three hyphens: own/eyes/eyes.gguf becomes own---eyes---eyes.gguf.
  expect(engine.turns.at(-1)?.config).toMatchObject({
    sessionId: first,
    capabilities: ['web'],
    modelConfig: { model: 'own---eyes---eyes.gguf' },
  })
})

// The default becomes ['web'], so the next new session starts with it. That session then goes to
// [] and back to ['web'] by the reset, while the first session's record still holds the ['web']
// that was set there.
test('the defaults are what the user makes of them, and one session can go back to them', async () => {
  const { agent, ask } = await open()
  const first = await ask('Sort', 'Sorted.')
  agent.setCapabilities(['web'])
  agent.saveAsDefault()
  agent.newSession()
  expect(agent.capabilities).toEqual(['web'])
  agent.setCapabilities([])
  await ask('Rename', 'Renamed.')
  agent.resetToDefault()
  expect(agent.capabilities).toEqual(['web'])
  expect(agent.sessions[first]?.settings?.capabilities).toEqual(['web'])
})

test('a chosen folder opens its newest session; without one, what was prepared comes along', async () => {
  // The dialog's answer reads this variable when it is called, so a later assignment decides what
  // the next pick returns.
  let folder = '/work'
  const { agent, ask } = await open({ answers: { showOpenDialog: () => ({ canceled: false, filePaths: [folder] }) } })
  const first = await ask('Sort', 'Sorted.')
  agent.newSession()
  agent.setOpenSteps([{ id: 'a', prompt: 'Read' }])
  folder = '/other'
  await agent.pickWorkspaceFolder()
  // No session exists in /other, so there is nothing to show, but the step prepared in the unsent
  // draft is still there. Picking /work afterwards finds the first session and opens it with its
  // transcript.
  expect([agent.workspaceDir, agent.messages.length, agent.openSteps.length]).toEqual(['/other', 0, 1])
  folder = '/work'
  await agent.pickWorkspaceFolder()
  expect([agent.openSessionId, shown(agent)]).toEqual([first, ['user: Sort', 'assistant: Sorted.']])
})

test('a folder is looked for in one dialog, however often its button is pressed', async () => {
  const dialog = Promise.withResolvers<{ canceled: false; filePaths: string[] }>()
  const { agent, host } = await open({ folder: '', answers: { showOpenDialog: () => dialog.promise } })
  // Both presses come before the dialog has answered. The second must join the first call rather
  // than open another dialog, and both promises must still resolve.
  const picked = Promise.all([agent.pickWorkspaceFolder(), agent.pickWorkspaceFolder()])
  dialog.resolve({ canceled: false, filePaths: ['/work'] })
  await picked
  expect([host.callsOf('showOpenDialog').length, agent.workspaceDir]).toEqual([1, '/work'])
})

test('a game has a folder made from the first prompt, and one turn at a time', async () => {
  const { agent, engine, ask, usePreset } = await open({ answers: games })
  await usePreset('Dodo Rurid')
  // The game preset starts without a folder; one is made when the first prompt goes out.
  expect([agent.workspaceDir, agent.messages]).toEqual(['', []])
  const first = await ask('A duck')
  expect(engine.turns[0]?.config).toMatchObject({ workspaceDir: '/games/duck', presetName: 'Dodo Rurid' })
  expect(engine.records.get(first)?.settings).toBeUndefined()
  agent.newGame()
  await settled()
  // Starting a new game cancels the turn still running in the first. That session gets no unseen
  // mark, since onEnded leaves out turns that end as stopped.
  expect([engine.cancelled, agent.workspaceDir, agent.unseenTurns[first]]).toEqual([[first], '', undefined])

  await usePreset('Agent')
  expect(agent.workspaceDir).toBe('/work')
  await agent.openSession(first)
  // The open preset is Agent by now, so opening the game session has to bring back its preset
  // along with its folder.
  expect([agent.agentPresetName, agent.workspaceDir]).toEqual(['Dodo Rurid', '/games/duck'])
})

// generate answers false and no turn starts. The error names the missing path, so the user can
// tell which folder is meant.
test('a folder that is gone is told, and not made anew', async () => {
  const { agent, engine } = await open({ answers: { existsPath: () => false } })
  expect(await agent.generate('Sort')).toBe(false)
  expect(useErrors().recentErrors[0]?.userMessage).toBe('The workspace folder is missing: /work')
  expect(engine.turns).toEqual([])
})

// Making the folder is held up until the user has switched to another preset. The turn must still
// carry the session id, preset and folder of the place it was sent from, not those that are open
// when the folder arrives.
test('a prompt goes where it was sent, whatever is opened meanwhile', async () => {
  const folder = Promise.withResolvers<never>()
  const { agent, engine, usePreset } = await open({ answers: { 'games:create': () => folder.promise } })
  await usePreset('Dodo Rurid')
  const id = agent.openSessionId
  void agent.generate('A duck')
  await settled()
  await usePreset('Agent')
  folder.resolve({ id: 'duck', name: 'Duck', dir: '/games/duck' } as never)
  await settled()
  expect(engine.turns).toMatchObject([
    { sessionId: id, config: { workspaceDir: '/games/duck', presetName: 'Dodo Rurid' } },
  ])
  // The late folder must not pull the view along either: another session is open and its folder
  // stays /work.
  expect([agent.openSessionId === id, agent.workspaceDir]).toEqual([false, '/work'])
})

test.each([
  { what: 'deleted', isThere: false, dir: '/games/swan' },
  { what: 'left without its card', isThere: true, dir: '/games/duck' },
])('a session whose game was $what goes on in $dir', async ({ isThere, dir }) => {
  // Handed out one by one: the first game gets duck, and a second call to games:create would get
  // swan.
  const dirs = ['/games/duck', '/games/swan']
  const { agent, engine, ask, usePreset } = await open({
    answers: {
      'games:create': (name = '') => ({ name, dir: dirs.shift() }) as never,
      // The duck folder is there until the first turn has started. After that it is there only in
      // the row with isThere, so the second prompt either makes swan or goes on in duck.
      existsPath: (path) => path !== '/games/duck' || isThere || engine.turns.length === 0,
    },
  })
  await usePreset('Dodo Rurid')
  const id = await ask('A duck', 'It flies.')
  await ask('Make it white', 'It is white.')
  expect(engine.turns.map(({ config }) => config.workspaceDir)).toEqual(['/games/duck', dir])
  // The store and the saved record must agree on the folder; otherwise the session would go back
  // to the old one after a restart.
  expect([agent.sessions[id]?.workspaceDir, engine.records.get(id)?.workspaceDir]).toEqual([dir, dir])
})

// The new session is opened in the same tick as the prompt, while the server list is still
// awaited. The turn must have the capabilities and the session id from the moment of sending,
// though a different session is open when it goes out.
test('a prompt keeps the settings that it was sent with while servers are listed', async () => {
  const servers = Promise.withResolvers<never[]>()
  const { agent, engine } = await open({ answers: { 'mcp:listServers': () => servers.promise } })
  agent.setCapabilities(['mcp:calendar'])
  const id = agent.openSessionId
  void agent.generate('Plan the week')
  agent.newSession()
  servers.resolve([])
  await settled()
  expect(engine.turns).toMatchObject([{ sessionId: id, config: { capabilities: ['mcp:calendar'] } }])
})

test.each([
  { what: 'stopped', end: 'stop' as const, sessions: 1 },
  { what: 'deleted', end: 'deleteSession' as const, sessions: 0 },
])('a session that is $what while its prompt is prepared sends nothing', async ({ end, sessions }) => {
  // True for the first prompt, then swapped for an open promise, which holds the second prompt in
  // its preparation.
  let folder: boolean | Promise<boolean> = true
  const { agent, engine, ask } = await open({ answers: { existsPath: () => folder } })
  const id = await ask('Sort', 'Sorted.')
  const found = Promise.withResolvers<boolean>()
  folder = found.promise
  await agent.attachFiles([new File(['a'], 'a.txt')])
  const sent = agent.generate('Rename')
  await settled()
  // No turn exists for this prompt yet. The session counts as busy all the same, because
  // processing also asks sending.isBusy.
  expect(agent.processing).toBe(true)
  await agent[end](id)
  // The sender hears false at once, before the folder check has come back.
  expect([await sent, agent.processing]).toEqual([false, false])
  found.resolve(true)
  await settled()
  // The check that comes in late must not start the turn after all: one turn, the first prompt's.
  // The attachment is given back in both cases, even when the session itself is gone.
  expect([engine.turns.length, agent.attachments.length, Object.keys(agent.sessions).length]).toEqual([1, 1, sessions])
})

// Switching to Agent opens the stored pick folder, whether or not a game folder was open before.
// Switching to the game preset opens no folder, although one is stored for games.
test.each([
  { before: 'Dodo Rurid', workspaceDir: '', now: 'Agent', opens: '/scans' },
  { before: 'Dodo Rurid', workspaceDir: '/games/duck', now: 'Agent', opens: '/scans' },
  { before: 'Agent', workspaceDir: '/scans', now: 'Dodo Rurid', opens: '' },
])('after a restart, $now still knows the last folder of its kind', async ({ before, workspaceDir, now, opens }) => {
  const section = { workspaceDir, lastWorkspaceByKind: { pick: '/scans', games: '/games/duck' } }
  const { agent, usePreset } = await open({
    preset: before,
    answers: {
      'agentMode:readWorkspaceState': () => ({ success: true, section }),
      'games:read': (dir) => (dir === '/games/duck' ? ({ dir } as never) : null),
    },
  })
  expect(agent.workspaceDir).toBe(workspaceDir)
  await usePreset(now)
  expect(agent.workspaceDir).toBe(opens)
})

// Only a confirmed offer whose turn ends by itself, well or badly, leads to a second turn.
// Declining the offer or stopping the turn leaves it at one.
test.each([
  { what: 'taken up when the turn has ended', confirms: true, end: 'reply', turns: 2 },
  { what: 'taken up when the turn has failed', confirms: true, end: 'fail', turns: 2 },
  { what: 'declined', confirms: false, end: 'reply', turns: 1 },
  { what: 'dropped with a stopped turn', confirms: true, end: 'stop', turns: 1 },
])('the offer to go on with the thorough game preset is $what', async ({ confirms, end, turns }) => {
  const { agent, engine, ask, usePreset } = await open({ answers: games })
  await usePreset('Rudiv Uzovo')
  const id = await ask('A duck')
  const input = { reason: 'Painted birds', summary: 'It flies.' }
  // Not awaited, since the tool's answer depends on the confirmation that is settled below.
  void agent.answerTool({
    requestId: 'r',
    sessionId: id,
    toolCallId: 'c',
    toolName: 'offerGameAgent',
    input,
  })
  await settled()
  const confirmations = useConfirmations()
  // The second argument is the answer given to the open confirmation: true takes the offer up,
  // false declines it. onEnded passes false, so a question still open at the end of a turn counts
  // as declined.
  confirmations.cancelForConversation(id, confirms)
  await settled()
  if (end === 'stop') await agent.stop()
  else if (end === 'fail') engine.end(id, 'gone')
  else engine.reply(id, 'Over to the other.')
  // Polled, because the second turn starts in a new session and may take more than one round of
  // settling.
  await expect
    .poll(async () => {
      await settled()
      return engine.turns
    })
    .toHaveLength(turns)
  if (turns === 1) return
  // The summary from the offer must be part of the new prompt, as the new session doesn't have the
  // old transcript to go by.
  expect(engine.turns[1]).toMatchObject({
    prompt: expect.stringContaining('It flies.'),
    config: { presetName: 'Dodo Rurid', workspaceDir: '/games/duck' },
  })
  expect(agent.openSessionId).not.toBe(id)
})

// Two pauses in a row give one toast, and the waiting promise stays open until the toast's action
// has opened the session.
test('a question of a session out of sight waits until it is opened, and a toast leads there', async () => {
  const { agent, engine, ask } = await open()
  const say = vi.spyOn(toast, 'show')
  agent.setViewShown(true)
  const id = await ask('Sort')
  agent.newSession()
  const { isAgentTurn, whenInView } = agent.sessionPrompts
  expect(isAgentTurn(id)).toBe(true)
  const isShown = vi.fn()
  void whenInView(id).then(isShown)
  engine.setState(id, 'paused', { kind: 'download' })
  engine.setState(id, 'paused', { kind: 'download' })
  await settled()
  expect([isShown.mock.calls.length, say.mock.calls.length]).toEqual([0, 1])
  say.mock.calls[0]![1]!.action!.run()
  await settled()
  expect(agent.openSessionId).toBe(id)
  expect(isShown).toHaveBeenCalled()

  // The turn is still running when its session is left again. Once it ends, the question has
  // nobody to answer, so the wait must be rejected rather than hang.
  agent.newSession()
  const late = whenInView(id)
  engine.end(id)
  await expect(late).rejects.toMatchObject({ technicalMessage: 'The turn that asked has ended.' })
})

// The first attempt cancels the turn and then fails with Locked, so the session stays listed. The
// second finds nothing running, removes it and leaves an empty draft open.
test('a deleted session stops first; one that can’t be deleted stays listed', async () => {
  let success = false
  const { agent, engine, ask } = await open({
    answers: { 'agentMode:deleteSession': () => (success ? { success } : { success, error: 'Locked' }) },
  })
  const ends = vi.fn()
  agent.onHeldAnswerSettled(ends)
  const id = await ask('Sort')
  await agent.deleteSession(id)
  expect([engine.cancelled, Object.keys(agent.sessions)]).toEqual([[id], [id]])
  success = true
  await agent.deleteSession(id)
  expect([Object.keys(agent.sessions), agent.messages]).toEqual([[], []])
  // Both onEnded and deleteSession can report the stop, yet listeners must hear it once. The
  // failed attempt tells 'stopped', because the turn did end; the later one tells 'deleted'.
  expect(ends.mock.calls).toEqual([
    [id, 'stopped'],
    [id, 'deleted'],
  ])
})

// Cancelling is answered without ending the turn, so the end arrives in the middle of the
// deletion. onEnded saves the session, and this save must not write the record back.
test('a deleted session doesn’t come back when the main process ends its turn only then', async () => {
  const { agent, engine, ask } = await open({
    answers: {
      'agentMode:cancel': () => undefined,
      // The record goes first and the turn ends second; the other way round, a wrong save would be
      // deleted again and go unnoticed.
      async 'agentMode:deleteSession'(id) {
        engine.records.delete(id)
        engine.end(id)
        await settled()
        return { success: true }
      },
    },
  })
  await agent.deleteSession(await ask('Sort'))
  expect([...engine.records]).toEqual([])
})

test('a file that can’t be read is named, and the others are attached', async () => {
  const { agent } = await open()
  // A File whose own slice hides the inherited one, so that reading its content fails.
  const folder = Object.assign(new File([], 'scans'), {
    slice: () => ({ arrayBuffer: () => Promise.reject(new Error('A folder')) }),
  })
  await expect(agent.attachFiles([folder, new File(['a'], 'a.txt')])).rejects.toMatchObject({
    userMessage: 'Could not attach scans.',
  })
  // The failing file comes first in the list, which shows that the ones after it are still read
  // although the call rejects.
  expect(agent.attachments.map(({ name }) => name)).toEqual(['a.txt'])
})

test('attached files are copied into the folder and named to the agent', async () => {
  const { agent, engine, ask } = await open({
    answers: { 'agentMode:importAttachment': (_folder, name) => ({ success: true, path: `attachments/${name}` }) },
  })
  await agent.attachFiles([new File(['a'], 'a.txt'), new File(['b'], 'my notes.txt')])
  await ask('Read them')
  // A path with a space is put in quotes after the @, so that it can be told where the name ends;
  // a path without one stands bare.
  expect(engine.turns[0]?.prompt).toBe(
    'Read them\n\nAttached files, saved in the workspace: @attachments/a.txt @"attachments/my notes.txt"',
  )
  expect(agent.attachments).toEqual([])
})

// The prompt takes its files when it is sent. b.txt comes while the folder check is still open, so
// it stays in the list; the pattern's $ makes sure nothing follows a.txt in the prompt.
test('a file that is attached while a prompt is still prepared goes with the next one', async () => {
  const folder = Promise.withResolvers<boolean>()
  const { agent, engine } = await open({
    answers: {
      existsPath: () => folder.promise,
      'agentMode:importAttachment': (_folder, name) => ({ success: true, path: name }),
    },
  })
  await agent.attachFiles([new File(['a'], 'a.txt')])
  void agent.generate('Read it')
  await agent.attachFiles([new File(['b'], 'b.txt')])
  folder.resolve(true)
  await settled()
  expect(engine.turns[0]?.prompt).toMatch(/: @a\.txt$/)
  expect(agent.attachments.map(({ name }) => name)).toEqual(['b.txt'])
})

test('an old session keeps the capabilities that stand on its record', async () => {
  const { engine, ask } = await open()
  const id = await ask('Sort', 'Sorted.')
  // Rewrites the record into the older shape, with the capabilities on the record itself and no
  // settings. The second window must use them for the turn and save them under settings.
  const { settings: _, ...record } = engine.records.get(id)!
  engine.records.set(id, { ...record, capabilities: ['memory'] })
  const { agent } = await openAgentWindow({ engine })
  await agent.switchSession(id)
  void agent.generate('Go on')
  await settled()
  expect([engine.turns.at(-1)?.config.capabilities, engine.records.get(id)?.settings?.capabilities]).toEqual([
    ['memory'],
    ['memory'],
  ])
})

test('a session is read when it is opened or continued; one that can’t be read stays closed', async () => {
  const first = await open()
  const ask = async (prompt: string) => {
    first.agent.newSession()
    return first.ask(prompt, 'Done.')
  }
  const [opened, continued, lost] = [await ask('Sort'), await ask('Rename'), await ask('Move')]
  // A fourth session, so that the second window doesn't open one of the three under test, whose
  // transcripts should be unread until asked for.
  await ask('The newest of a folder is opened with it')
  const { agent, engine, host } = await openAgentWindow({ engine: first.engine })
  // Changes records whose messages haven't been read yet. The message counts below show that
  // saving such a record doesn't empty its stored transcript.
  agent.takeOverSessions('Agent')
  await agent.switchSession(opened)
  expect(shown(agent)).toEqual(['user: Sort', 'assistant: Done.'])

  await agent.sendToSession(continued, 'Go on')
  await settled()
  engine.reply(continued, 'Gone on.')
  await settled()
  // Two messages from before and two new ones: the old transcript had to be read before the prompt
  // was added, though the session was never opened here.
  expect(engine.records.get(continued)?.messages).toHaveLength(4)

  host.answer({ 'agentMode:readSessionMessages': () => ({ success: false, error: 'Damaged' }) })
  await agent.switchSession(lost)
  // A failed read leaves the session that was open in place and reports the reason. The stored
  // transcript keeps its two messages.
  expect([agent.openSessionId, useErrors().recentErrors[0]?.userMessage]).toEqual([opened, 'Damaged'])
  expect(engine.records.get(lost)?.messages).toHaveLength(2)
})

test('what an agent has read leaves the page with its session, and comes back with it', async () => {
  const { agent, ask } = await open()
  const id = await ask('Sort', 'Sorted.')
  expect(agent.sessions[id]?.isOutline).toBeUndefined()
  // Two rounds, because a session can be left after a turn ran in it or after it was merely looked
  // at, and its messages must be let go in both cases. The word is shown if the comparison fails.
  for (const visit of ['after its work', 'only read']) {
    agent.newSession()
    // Folding a session away isn't done at once, so the outline has to be waited for before going
    // back.
    await vi.waitUntil(() => agent.sessions[id]?.isOutline)
    await agent.switchSession(id)
    expect(shown(agent), visit).toEqual(['user: Sort', 'assistant: Sorted.'])
  }
})

test.each(['sent', 'sent again'])(
  'a prompt that takes a while to be %s is answered in its session, also when that is left',
  async (way) => {
    const { agent, engine, host, ask } = await open()
    const id = await ask('Sort', 'Sorted.')
    // Leaves a prompt without an answer at the end of the transcript, which is what resendNotRun
    // needs.
    if (way === 'sent again') {
      await ask('Rename')
      await agent.stop()
    }
    const folder = Promise.withResolvers<boolean>()
    host.answer({ existsPath: () => folder.promise })
    void (way === 'sent' ? agent.generate('Rename') : agent.resendNotRun())
    agent.newSession()
    // A timer lets the promise callbacks already queued run first, so the session is truly left
    // before the folder check answers.
    await new Promise((resolve) => setTimeout(resolve))
    folder.resolve(true)
    await settled()
    engine.reply(id, 'Renamed.')
    await settled()
    await agent.switchSession(id)
    // Both ways end in the same four messages; a prompt sent again must not stand there twice.
    await expect
      .poll(() => shown(agent))
      .toEqual(['user: Sort', 'assistant: Sorted.', 'user: Rename', 'assistant: Renamed.'])
  },
)

test.each<[meanwhile: string, goOn: (window: Awaited<ReturnType<typeof open>>) => void]>([
  ['stays there', () => {}],
  ['opens another session', ({ agent }) => agent.newSession()],
])(
  'a prompt right after the start waits for the models, whose disk may be asleep, and its user %s',
  async (_, goOn) => {
    const window = await open()
    const { agent, engine } = window
    const disk = Promise.withResolvers<void>()
    const known = [...useModels().models]
    // Starts with an empty list of the right type. It is reactive so that whatever watches the
    // models notices the list that is assigned later.
    const models = reactive({ models: known.slice(0, 0), whenReady: () => disk.promise })
    standIn({ models })
    void agent.generate('Sort')
    await settled()
    goOn(window)
    await settled()
    const before = engine.turns.length
    // Filled before the disk is ready, since whoever waited for whenReady looks for the model
    // right after it.
    models.models = known
    disk.resolve()
    await settled()
    // No turn may start while the models are unknown, and exactly one with the default model once
    // they are there, whether or not the user has moved on.
    expect([before, engine.turns]).toMatchObject([
      0,
      [{ config: { modelConfig: { model: 'own---small---small.gguf' } } }],
    ])
  },
)

test('a session whose model is gone waits for another one', async () => {
  const { agent, engine, ask } = await open()
  const id = await ask('Sort', 'Sorted.')
  const record = engine.records.get(id)!
  // Puts a model on the record that isn't among the known ones, as if it had been removed between
  // two starts.
  engine.records.set(id, { ...record, settings: { ...record.settings, model: 'own/gone.gguf' } })
  const { agent: later } = await openAgentWindow({ engine })
  await later.switchSession(id)
  await settled()
  expect(later.settingsProblems).toEqual([{ field: 'model', value: 'own/gone.gguf' }])
  // Sending is refused while the problem stands, rather than going on with some other model.
  // Choosing one that exists clears the problem.
  expect(await later.generate('Go on')).toBe(false)
  useTextInference().selectModel('llamaCPP', 'own/small/small.gguf')
  await settled()
  expect(later.settingsProblems).toEqual([])
  // Makes sure that the second window has a store of its own, so the problem was found from the
  // record and not left over in memory.
  expect(agent).not.toBe(later)
})
