/*
 * Runs the agent view against real stores and a fake engine, from the prompt to what a user reads.
 * `open` prepares the window, loads the transcript and mounts the view; `send` submits a prompt
 * and returns the session id, which is the key for `engine.say` and `engine.end`. A test plays the
 * turn with these and then reads the page through `text`. Rendering can lag behind the events, so
 * new text is polled for first, and checks that something is absent come after that.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { MODEL_DOWNLOAD_DECLINED } from '../../../common/lib/agentCapabilities.ts'
import { showLanguage } from '../../lib/texts.ts'
import { openAgentWindow, settled } from '../../store/agents/testing.ts'
import { useConfirmations } from '../../store/confirmations.ts'
import { useErrors } from '../../store/errors.ts'
import { usePromptStore } from '../../store/prompt.ts'
import { loadTranscript } from '../chat/loadTranscript.ts'
import AgentMode from './AgentMode.vue'

// Views are attached to the shared `document.body`, so one left mounted would stay on the page of
// the next test.
enableAutoUnmount(afterEach)

async function open(folder = '/work') {
  const window = await openAgentWindow({ folder })
  await loadTranscript()
  // `openAgentWindow` has to run first: the view gets the Pinia that is active then, so that it
  // and the test work on the same stores.
  const view = mount(AgentMode, { global: { plugins: [getActivePinia()!] }, attachTo: document.body })
  await settled()
  const { agent } = window
  return {
    ...window,
    view,
    // Runs of white space become one blank, so line breaks in the markup don't matter to the
    // comparisons.
    text: () => view.text().replaceAll(/\s+/g, ' '),
    // The whole text of the button must match. If there is none, the call throws and the test
    // fails at this point.
    press: async (name: string) => {
      await view
        .findAll('button')
        .find((button) => button.text() === name)!
        .trigger('click')
      await settled()
    },
    /** From the prompt field. */
    async send(prompt: string) {
      // Not awaited, because the test itself still has to play the turn that the prompt starts.
      void usePromptStore().submitPrompt(prompt)
      await settled()
      return agent.openSessionId
    },
  }
}

test('a new session says what an agent does, and takes a folder', async () => {
  // An empty folder stands for none chosen, which brings up the button to select one.
  const { agent, text, press } = await open('')
  expect(text()).toContain('The agent works on files in a workspace folder')
  // Replaced so that no folder dialog is asked for; the test just checks that the button leads
  // here.
  vi.spyOn(agent, 'pickWorkspaceFolder').mockResolvedValue(undefined as never)
  await press('Select a workspace folder…')
  expect(agent.pickWorkspaceFolder).toHaveBeenCalled()
})

test('while the agent works everything shows; then it folds', async () => {
  const { engine, send, text } = await open()
  const id = await send('Sort')
  // Gives a pair: the call at index 0 and its result at index 1. Tests can send them apart and so
  // keep a tool at work in between.
  const call = (toolCallId: string, toolName: string, input: object) => [
    { type: 'tool-input-available', toolCallId, toolName, input, dynamic: true } as const,
    { type: 'tool-output-available', toolCallId, output: {}, dynamic: true } as const,
  ]
  engine.say(id, { type: 'start', messageId: 'a' }, ...call('1', 'read', { path: 'notes.md' }))
  // Just the call, without its result, so the second tool counts as running and the page says
  // `Editing index.html…`.
  engine.say(id, call('2', 'edit', { path: 'index.html' })[0]!)
  await settled()
  await expect.poll(text).toContain('Editing index.html…')
  expect(text()).toContain('notes.md')
  // The result carries just the id, so the empty input passed here plays no part. With it and
  // `finish` the steps fold into `Used 2 tools`, and `notes.md` goes out of sight.
  engine.say(id, call('2', 'edit', {})[1]!, { type: 'finish' })
  engine.end(id)
  await settled()
  await expect.poll(text).toContain('Used 2 tools')
  expect(text()).not.toContain('notes.md')
})

test('what a slash command answers stands there in the user’s language', async () => {
  const { engine, send, text } = await open()
  showLanguage({ AGENT_MEMORY_NONE: 'Noch ist nichts gemerkt.' })
  // Registered before the first check, so the language is reset even if the test fails.
  onTestFinished(() => showLanguage(null))
  const id = await send('/memory-insights')
  // The code decides what is shown: the view puts the text of the current language in place of the
  // English one that is streamed below.
  const providerMetadata = { zmbx: { coded: { code: 'memory/none' } } }
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 't', providerMetadata })
  engine.say(id, { type: 'text-delta', id: 't', delta: 'Nothing is remembered yet.' }, { type: 'text-end', id: 't' })
  engine.end(id)
  await settled()
  await expect.poll(text).toContain('Noch ist nichts gemerkt.')
})

test('a turn that broke off says why, and one that never ran can be sent again', async () => {
  const { engine, send, text, press } = await open()
  const id = await send('Sort')
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 't' })
  engine.say(id, { type: 'text-delta', id: 't', delta: 'Half' })
  engine.end(id, 'The server is gone')
  await settled()
  await expect.poll(text).toContain('The server is gone')

  await send('Again')
  // No chunk was sent for this turn, unlike the first one, which broke off after `Half`. That is
  // the case in which the prompt can be sent again.
  engine.end(id, 'Still gone')
  await settled()
  await expect.poll(text).toContain('Still gone')
  await press('Send again')
  // `Again` stands there twice: pressing the button submitted the same prompt as a new turn.
  expect(engine.turns.map(({ prompt }) => prompt)).toEqual(['Sort', 'Again', 'Again'])
})

test('what the model says again after its reply broke off stands there once', async () => {
  const { engine, send, text } = await open()
  const id = await send('Sort')
  const part = (name: string, delta: string) =>
    [
      { type: 'text-start', id: name },
      { type: 'text-delta', id: name, delta },
      { type: 'text-end', id: name },
    ] as const
  engine.say(id, { type: 'start', messageId: 'a' }, ...part('1', 'Half of'))
  engine.say(
    id,
    { type: 'message-metadata', messageMetadata: { abandoned: [[0, 1]] } },
    ...part('2', 'Half of it is sorted.'),
  )
  engine.end(id)
  await settled()
  // While nothing matches, `match` gives `null`, which fails the check and lets the poll go on.
  await expect.poll(() => text().match(/Half of/g)).toHaveLength(1)
})

test('an answer that waits for the turn to end is shown, and can be discarded', async () => {
  const { agent, send, text, press } = await open()
  const id = await send('Sort')
  // The turn hasn't ended, so the answer remains held until `Discard` removes its entry.
  agent.setHeldAnswer(id, { text: 'Yes', channel: 'telegram' })
  await settled()
  expect(text()).toContain('Telegram')
  await press('Discard')
  expect(agent.heldAnswers[id]).toBeUndefined()
})

test('who can’t see it hears that an answer was stopped, and a question comes from the agent', async () => {
  const { agent, engine, send, text, view } = await open()
  const id = await send('Sort')
  engine.say(id, { type: 'start', messageId: 'a' }, { type: 'text-start', id: 't' })
  engine.say(id, { type: 'text-delta', id: 't', delta: 'Half' })
  // Not awaited, since it stays open until somebody decides. The session id as its key ties the
  // question to this conversation.
  void useConfirmations().request({ conversationKey: id, title: 'Go on?', summaryMarkdown: '', origin: 'desktop' })
  await expect.poll(text).toContain('Go on?')
  // One avatar belongs to the half answer, the other to the question.
  expect(view.findAll('.avatar.agent')).toHaveLength(2)
  // Stopping ends more than the text: the open question must leave the page as well.
  await agent.stop()
  await settled()
  expect(text()).toContain('The answer was stopped.')
  expect(text()).not.toContain('Go on?')
})

test('whoever declines the download of the model reads no error, and can send the prompt again', async () => {
  const { engine, send, text } = await open()
  const id = await send('Sort')
  // The engine ends the turn with this constant as its error, and the window must tell it from a
  // real failure.
  engine.end(id, MODEL_DOWNLOAD_DECLINED)
  await settled()
  await expect.poll(text).toContain('Send again')
  expect(text()).not.toContain('declined')
  // The refusal is still recorded, but as `silent`, so it isn't put before the user.
  expect(useErrors().recentErrors.map(({ surface }) => surface)).toEqual(['silent'])
})
