/*
 * Follows turns of the agent store from the prompt to the stored answer, including stops,
 * failures, reloads, and prompts that are refused before they begin. The tests play the main
 * process through a fake engine: they stream chunks into a session and end its turn, together or
 * apart, and then look at what the window shows and what was stored. The two are checked
 * separately, since an answer may be visible before it is written. The engine outlives a window,
 * so opening a second window on the same engine stands for a reload.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { showLanguage } from '../../lib/texts.ts'
import { fakeAgentEngine } from '../../testing/agentEngine.ts'
import { useErrors } from '../errors.ts'
import { usePromptStore } from '../prompt.ts'
import { useDraft } from '../prompt/draft.ts'
import { useAgentTasks } from './agentTasks.ts'
import { openAgentWindow, settled, shown } from './testing.ts'

/**
 * The id has to match that of the text-start chunk sent before it, since deltas are added to the
 * part that was opened under that id.
 */
const text = (delta: string) => ({ type: 'text-delta', id: 'text', delta }) as const

test('a prompt goes to the agent with its folder, its model and its instructions, and the answer is stored', async () => {
  const { agent, engine } = await openAgentWindow()
  // The promise is kept instead of awaited, because it settles with the turn, and the turn ends
  // only when the test replies further down.
  const sent = agent.generate('Sort the scans')
  await settled()
  const id = agent.openSessionId
  const [turn] = engine.turns
  expect(turn).toMatchObject({
    prompt: 'Sort the scans',
    config: {
      sessionId: id,
      workspaceDir: '/work',
      presetName: 'Agent',
      instructions: expect.stringMatching(/^Work in the folder\.\n\nThe user's interface language is English/),
      capabilities: ['media', 'web-debug', 'rag', 'web', 'notify'],
      modelConfig: { source: 'local', model: 'own---small---small.gguf', baseUrl: 'http://127.0.0.1:59000/v1' },
      readiness: { serviceName: 'llamacpp-backend', embeddingModelName: 'own/embed/embed.gguf' },
    },
  })
  // The prompt is safe before the answer comes.
  expect(engine.records.get(id)).toMatchObject({ title: 'Sort the scans', workspaceDir: '/work' })
  expect(agent.processing).toBe(true)

  engine.reply(id, 'Sorted.')
  expect(await sent).toBe(true)
  expect(shown(agent)).toEqual(['user: Sort the scans', 'assistant: Sorted.'])
  expect(engine.records.get(id)?.messages).toHaveLength(2)
  expect(agent.processing).toBe(false)
})

test('a stop ends the turn at once, and what still comes belongs to nobody', async () => {
  const { agent, engine } = await openAgentWindow()
  const ends = vi.fn()
  // The listener tells how a turn ended. The agent runs rely on the same event to go on to their
  // next step, so being called twice would move a run on by two.
  agent.onTurnSettled(ends)
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  // The text is opened but not closed, as when an answer is broken off in the middle of a word.
  // The stop has to close the part itself, which is why it is "done" afterwards.
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 'text' }, text('Sor'))
  await settled()
  await agent.stop()
  expect(engine.cancelled).toEqual([id])
  expect(ends).toHaveBeenCalledExactlyOnceWith(id, { kind: 'stopped' })
  expect(agent.messages.at(-1)?.parts).toMatchObject([{ type: 'text', text: 'Sor', state: 'done' }])

  // The session must be free right after the stop, without an end from the engine. If it still
  // counted as busy, the second prompt would not become a turn.
  void agent.generate('Again')
  await settled()
  expect(engine.turns.map(({ prompt }) => prompt)).toEqual(['Sort', 'Again'])
})

test('an answer that is stopped before its first word leaves a prompt that can be sent again', async () => {
  const { agent, engine } = await openAgentWindow()
  void agent.generate('Sort')
  await settled()
  // These chunks open an answer but bring no content. The stop drops the empty answer, and the
  // prompt counts as not run; in the test above, "Sor" was enough to keep it.
  engine.say(agent.openSessionId, { type: 'start', messageId: 'a' }, { type: 'start-step' })
  await settled()
  await agent.stop()
  expect([shown(agent), agent.canResendNotRun]).toEqual([['user: Sort'], true])
})

// An empty reason is still a refusal; only undefined lets a turn through. The window then has to
// supply words of its own, or the toast would end after the colon.
test.each([
  { what: 'the main process refuses', refusal: 'Agent presets are not available in this mode' },
  { what: 'it gives no reason', refusal: '' },
])('a turn that never began is told as failed and can be sent again: $what', async ({ refusal }) => {
  // The engine asks through a function, so changing this variable later changes its answer without
  // a new engine.
  let refuses: string | undefined = refusal
  const { agent, engine } = await openAgentWindow({ engine: fakeAgentEngine({ refuses: () => refuses }) })
  const ends = vi.fn()
  agent.onTurnSettled(ends)
  await agent.generate('Sort')
  const reason = refusal || 'The agent turn could not start.'
  expect(ends).toHaveBeenCalledExactlyOnceWith(agent.openSessionId, { kind: 'error', message: reason })
  expect(useErrors().recentErrors[0]).toMatchObject({ userMessage: `Agent turn failed: ${reason}`, surface: 'toast' })
  expect(agent.canResendNotRun).toBe(true)

  refuses = undefined
  // The prompt is already in the session, so sending it again must not add it a second time: the
  // list at the end holds one user message.
  void agent.resendNotRun()
  await settled()
  engine.reply(agent.openSessionId, 'Done.')
  await settled()
  expect(shown(agent)).toEqual(['user: Sort', 'assistant: Done.'])
  expect(agent.canResendNotRun).toBe(false)
})

test('a turn that fails on its way keeps what it said, and the session is free only when the main process is done', async () => {
  const { agent, engine } = await openAgentWindow()
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 'text' }, text('Half'))
  // An error chunk says that the answer failed, not that the turn is over. Until the engine ends
  // it the session stays busy, so no new turn can start beside one that is still being wound up.
  engine.say(id, { type: 'error', errorText: 'The server is gone' })
  await settled()
  expect(agent.processing).toBe(true)
  engine.end(id)
  await settled()
  expect(agent.processing).toBe(false)
  expect(shown(agent)).toEqual(['user: Sort', 'assistant: Half'])
  // The reason stays with the answer, also when the session is opened again.
  expect(engine.records.get(id)?.messages[1]).toMatchObject({
    parts: [{ type: 'text', text: 'Half', state: 'done' }],
    metadata: { failure: { text: 'The server is gone' } },
  })
})

test("a failure is told in the user's language, in its answer and in passing", async () => {
  const { agent, engine } = await openAgentWindow()
  // One text is translated and the rest stays English, so the toast reads "Agent turn failed:
  // Nichts." The code of the error picks the translation, and "Nothing." is not shown.
  showLanguage({ CHAT_FAILED_NO_ANSWER: 'Nichts.' })
  // The language belongs to the module and not to the window, so it would reach into the tests
  // that follow.
  onTestFinished(() => showLanguage(null))
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 'text' }, text('Half'))
  engine.say(id, { type: 'error', errorText: 'Nothing.', coded: { code: 'answer/none' } })
  engine.end(id)
  await settled()
  expect(engine.records.get(id)?.messages[1]).toMatchObject({ metadata: { failure: { text: 'Nichts.' } } })
  expect(useErrors().recentErrors[0]?.userMessage).toBe('Agent turn failed: Nichts.')
})

test('sessions work beside each other; one that ends out of sight says so until it is opened', async () => {
  const { agent, engine } = await openAgentWindow()
  void agent.generate('First')
  await settled()
  const first = agent.openSessionId
  // Starting a new session doesn't stop the turn of the one before. Both turns stand in
  // sessionTurns, each under the id of its session.
  agent.newSession()
  void agent.generate('Second')
  await settled()
  const second = agent.openSessionId
  expect(Object.keys(agent.sessionTurns)).toEqual([first, second])

  engine.setState(first, 'paused', { kind: 'download' })
  expect(agent.sessionTurns[first]).toMatchObject({ state: 'paused', pauseReason: { kind: 'download' } })
  // The first session is not the open one, so its answer must not appear among the messages on
  // screen. It is marked as unseen instead, and opening the session clears the mark.
  engine.reply(first, 'One')
  await settled()
  expect(agent.unseenTurns[first]).toBe('done')
  expect(shown(agent)).toEqual(['user: Second'])

  await agent.switchSession(first)
  expect(shown(agent)).toEqual(['user: First', 'assistant: One'])
  expect(agent.unseenTurns[first]).toBeUndefined()
  // The second session is now the one out of sight. Its end carries a message, so the mark says
  // "failed" and not "done".
  engine.end(second, 'Out of memory')
  await settled()
  expect(agent.unseenTurns[second]).toBe('failed')
})

test('a reloaded window goes on where the agent is', async () => {
  const engine = fakeAgentEngine()
  const before = await openAgentWindow({ engine })
  void before.agent.generate('Sort')
  await settled()
  const id = before.agent.openSessionId
  // Half of the answer has been streamed before the reload. The new window gets this part from the
  // engine and the rest as it comes; "Sor" and "ted" have to end up in one part, without a gap or
  // a repeat.
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 'text' }, text('Sor'))

  const { agent } = await openAgentWindow({ engine })
  await agent.switchSession(id)
  await settled()
  expect(shown(agent)).toEqual(['user: Sort', 'assistant: Sor'])
  // The prompt has no finished answer yet, but it must not be marked as one that never ran, since
  // its turn is still going on.
  expect([agent.processing, agent.turnState, agent.notRunMessages[id]]).toEqual([true, 'running', undefined])

  engine.say(id, text('ted'), { type: 'text-end', id: 'text' }, { type: 'finish' })
  engine.end(id)
  await settled()
  expect(agent.processing).toBe(false)
  expect(engine.records.get(id)?.messages[1]).toMatchObject({ parts: [{ type: 'text', text: 'Sorted' }] })
})

test('an answer that ended while the window reloaded is taken over and stored', async () => {
  const engine = fakeAgentEngine()
  const before = await openAgentWindow({ engine })
  void before.agent.generate('Sort')
  await settled()
  const id = before.agent.openSessionId
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 'text' }, text('Sorted'))
  // The snapshot is taken while the turn is alive and then marked as ended. So the second window
  // is given a whole answer and a turn that is over, and no end that it could still wait for.
  const snapshot = await engine.answers['kernel:getSnapshot']!()
  snapshot.state.agentTurns[0]!.ended = true

  const { agent } = await openAgentWindow({ engine, answers: { 'kernel:getSnapshot': () => snapshot } })
  await settled()
  // Nothing is left running, and the prompt is not marked for sending again. The two stored
  // messages are the prompt and the answer taken from the snapshot.
  expect([agent.sessionTurns, agent.notRunMessages[id]]).toEqual([{}, undefined])
  expect(engine.records.get(id)?.messages).toHaveLength(2)
})

test('what an agent has done is stored while it works, as an answer that broke off', async () => {
  // performance is faked along with the intervals, so the time a write seems to take stays under
  // the control of the test; it has a say in how often the session is stored.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const { agent, engine } = await openAgentWindow()
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  const stored = () => engine.records.get(id)?.messages
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 'text' })
  await settled()
  // Also of an answer that has just begun: nobody may take its prompt for one that never ran.
  expect(stored()).toHaveLength(2)
  engine.say(id, text('Sor'))
  await settled()
  // The word has been shown but is written only by the interval. The stored answer carries a
  // failure from the start, so that it is already right if the application closes before the turn
  // ends.
  vi.advanceTimersByTime(5000)
  expect(stored()).toMatchObject([
    { role: 'user' },
    { parts: [{ text: 'Sor' }], metadata: { failure: { coded: { code: 'answer/app-closed' } } } },
  ])
  // The proper end writes the answer once more, and the failure must be gone from it, or a
  // finished answer would be told as broken off.
  engine.say(id, text('ted.'), { type: 'text-end', id: 'text' }, { type: 'finish' })
  engine.end(id)
  await settled()
  expect(stored()?.[1]).toMatchObject({ parts: [{ text: 'Sorted.' }] })
  expect(stored()?.[1]).not.toHaveProperty('metadata.failure')
})

test('a session that takes its time to store is stored less often while it works', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  // The clock is moved by hand here, so that a write can use up time itself. Intervals don't
  // follow it and are advanced separately in the loop.
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => {
    clock.mockRestore()
    vi.useRealTimers()
  })
  // Each write costs 200 milliseconds on the faked clock, then reports success.
  const answers = { 'agentMode:saveSession': () => ((now += 200), { success: true as const }) }
  const { agent, engine, host } = await openAgentWindow({ answers })
  void agent.generate('Sort')
  await settled()
  engine.say(agent.openSessionId, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 'text' })
  await settled()
  const before = host.callsOf('agentMode:saveSession').length
  // Fifteen rounds of 4 seconds make a minute, with something new to store in each. Three writes
  // at 200 milliseconds come to 600 milliseconds, about one percent of that time.
  for (let second = 0; second < 60; second += 4) {
    engine.say(agent.openSessionId, text('word '))
    await settled()
    now += 4000
    vi.advanceTimersByTime(4000)
  }
  expect(host.callsOf('agentMode:saveSession').length - before).toBe(3)
})

test('a failure without a word is stored with its session, and a reloaded window has nothing to tell again', async () => {
  const { agent, engine } = await openAgentWindow()
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  // The record made when the prompt was sent is removed, so what is found at the end was written
  // by the failure itself. It holds the prompt alone, without an empty answer behind it.
  engine.records.delete(id)
  engine.end(id, 'Out of memory')
  await settled()
  expect(engine.records.get(id)?.messages).toHaveLength(1)
})

test('sessions that come in portions are all there, and the open one is opened when it has come', async () => {
  // The portions come one session at a time: from 0 leads to 1, 1 to 2, and the third names no
  // next one. The active session "c" is in the last portion, so opening it any earlier would find
  // nothing.
  const record = (id: string) => ({ id, workspaceDir: '/work', title: id, createdAt: 1, updatedAt: 1, messages: [] })
  const ids = ['a', 'b', 'c']
  const { agent } = await openAgentWindow({
    answers: {
      'agentMode:bootstrapSessions': (from = 0) => ({
        status: 'ok',
        activeSessionId: 'c',
        sessions: [record(ids[from]!)],
        ...(from < 2 && { next: from + 1 }),
      }),
    },
  })
  expect([Object.keys(agent.sessions), agent.openSessionId]).toEqual([ids, 'c'])
})

test('after a restart a prompt without an answer is marked, and nothing starts by itself', async () => {
  const engine = fakeAgentEngine()
  // The stored session ends with the user's message, and the engine has no turn for it. The prompt
  // can be sent again, but that is left to the user, so no turn has been started.
  const message = { id: 'm', role: 'user', parts: [{ type: 'text', text: 'Sort' }] }
  engine.records.set('s', {
    id: 's',
    workspaceDir: '/work',
    title: 'Sort',
    createdAt: 1,
    updatedAt: 1,
    messages: [message],
    presetName: 'Agent',
  })
  const { agent } = await openAgentWindow({ engine })
  await agent.switchSession('s')
  expect([agent.notRunMessages.s, agent.canResendNotRun, engine.turns]).toEqual(['m', true, []])
})

test('the agent gets its answers from the window, or the reason why not', async () => {
  const { agent } = await openAgentWindow()
  const call = { requestId: '1', sessionId: agent.openSessionId, toolCallId: 'c', input: {} }
  expect(await agent.answerTool({ ...call, toolName: 'ragPrepareEmbeddingModel' })).toEqual({ status: 'ready' })
  // "constructor" is found on any plain object through its prototype. A lookup that doesn't ask
  // for own entries would take it for a tool and call it.
  await expect(agent.answerTool({ ...call, toolName: 'constructor' })).rejects.toThrow(
    'Unknown agent tool: constructor',
  )
})

test('a prompt that is refused comes back to its field, but takes no other one’s place', async () => {
  const { agent } = await openAgentWindow({
    preset: 'Dodo Rurid',
    answers: { 'games:create': () => Promise.reject(new Error('The disk is full')) },
  })
  // The prompt goes through the store of the saved agents because the prompt bar does so too: it
  // decides between a plain turn and a run of steps.
  const tasks = useAgentTasks()
  await tasks.submitPrompt('A duck that catches bread')
  expect(usePromptStore().injectedPromptText).toBe('A duck that catches bread')
  expect(useErrors().recentErrors[0]).toMatchObject({ userMessage: 'The disk is full' })
  expect(agent.processing).toBe(false)

  // Cleared so that the check at the end can tell whether the second refusal has put anything
  // back.
  usePromptStore().injectedPromptText = null
  // Not awaited, so that the user can type something else before the refusal arrives. The field is
  // no longer empty then, and putting "A goose" back would overwrite the letter.
  const sent = tasks.submitPrompt('A goose')
  useDraft().text = 'Meanwhile, a letter'
  await sent
  expect(usePromptStore().injectedPromptText).toBeNull()
})

test('what a phone has answered meanwhile doesn’t wait for a prompt that is refused', async () => {
  const { agent } = await openAgentWindow({ answers: { existsPath: () => false } })
  // Whoever waits on the held answer must hear of the refusal exactly once, as "failed" and with
  // the session it belongs to. Without that call it would wait for a turn that never comes.
  const settle = vi.fn()
  agent.onHeldAnswerSettled(settle)
  await useAgentTasks().submitPrompt('Sort')
  expect(settle.mock.calls).toEqual([[agent.openSessionId, 'failed']])
})

test('leaving a session writes it only when something of it has changed', async () => {
  const { agent, engine, host } = await openAgentWindow()
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  engine.reply(id, 'Sorted.')
  await settled()
  const writes = () => host.callsOf('agentMode:saveSession').length
  const before = writes()
  // The answer was stored when the turn ended, so closing the window finds nothing new to write.
  // The changed setting below makes the session differ from its record, and leaving it then costs
  // one write.
  dispatchEvent(new Event('beforeunload'))
  expect(writes()).toBe(before)
  agent.setPlanningThinkingOnly(false)
  agent.newSession()
  expect(writes()).toBe(before + 1)
})

test('steps that are being typed are written when the typing rests, or the window goes', async () => {
  const { agent, engine, host } = await openAgentWindow()
  void agent.generate('Sort')
  await settled()
  const id = agent.openSessionId
  engine.reply(id, 'Sorted.')
  await settled()
  const before = host.callsOf('agentMode:saveSession').length
  // Three changes in a row, and none is written at once, since every letter typed would otherwise
  // store the whole session. The closing window can't wait for the typing to rest, so it writes
  // straight away, once and with the last text.
  for (const prompt of ['R', 'Re', 'Rename']) agent.setOpenSteps([{ id: 'a', prompt }])
  expect(host.callsOf('agentMode:saveSession')).toHaveLength(before)
  dispatchEvent(new Event('beforeunload'))
  expect(host.callsOf('agentMode:saveSession')).toHaveLength(before + 1)
  expect(engine.records.get(id)?.steps).toEqual([{ id: 'a', prompt: 'Rename' }])
})
