/*
 * Checks how messages become a transcript, from the text helpers and tool cards up to the whole
 * chat view. The small tests call a function or mount one message with a hand-made thread. The
 * larger ones open the view on a chat window, submit prompts through the prompt store and play the
 * model's part with an engine that sends chunks for a conversation key. Chunks reach the screen
 * asynchronously, so the tests flush promises between sending and looking. What is sent, and
 * whether the engine ends the stream, decides if an answer is running, complete or broken off.
 */
import { flushPromises, mount } from '@vue/test-utils'
import DOMPurify from 'dompurify'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import type { ZmbxUiMessage, ZmbxUiMessagePart } from '../../../common/types/message.ts'
import {
  getMessageTextForCopy,
  mergedReasoningText,
  messageHasVisibleContent,
  reasoningFinishedAtFor,
  reasoningStartedAtFor,
} from '../../components/chat/messageParts.ts'
import type { ToolCall } from '../../components/chat/toolCard.ts'
import { useActivities } from '../../store/activities.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { useOpenAiCompatibleChat } from '../../store/chat/turns/openAiCompatibleChat.ts'
import { usePromptStore } from '../../store/prompt.ts'
import { toast } from '../../store/toast.ts'
import { answerChunks, fakeChatEngine } from '../../testing/chatEngine.ts'
import { service } from '../../testing/services.ts'
import { quietStores, standIn } from '../../testing/standIns.ts'
import AssistantMessage from './AssistantMessage.vue'
import { drawTool } from './builtInTools.ts'
import Chat from './Chat.vue'
import { loadTranscript } from './loadTranscript.ts'
import type { ShownThread } from './shownThread.ts'
import UserMessage from './UserMessage.vue'

// Several tests provoke failures on purpose, so warnings and errors are kept out of the test
// output.
beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

const message = (...parts: ZmbxUiMessagePart[]): ZmbxUiMessage => ({ id: 'm', role: 'assistant', parts })
/**
 * Without times the part has no `providerMetadata` at all, since spreading undefined adds no key.
 */
const thought = (text: string, zmbx?: Record<string, number>): ZmbxUiMessagePart => ({
  type: 'reasoning',
  text,
  ...(zmbx && { providerMetadata: { zmbx } }),
})
const text = (words: string): ZmbxUiMessagePart => ({ type: 'text', text: words })

test('the thoughts of several steps are one block', () => {
  const parts = [
    thought('a'),
    thought(' ', { reasoningStarted: 1000, reasoningFinished: 4000 }),
    thought('b', { reasoningStarted: 5000 }),
  ]
  // The blank middle thought adds no paragraph, yet its times count: the block starts at 1000 and
  // finishes at 4000, although the last thought has begun at 5000 and has no end.
  expect([
    mergedReasoningText(message(...parts)),
    reasoningStartedAtFor(message(...parts)),
    reasoningFinishedAtFor(message(...parts)),
  ]).toEqual(['a\n\nb', 1000, 4000])
  expect([reasoningStartedAtFor(message(thought('a'))), reasoningFinishedAtFor(message(thought('a')))]).toEqual([
    undefined,
    undefined,
  ])
})

test('a picture that was sent without a word has none to copy', () => {
  const picture: ZmbxUiMessagePart = { type: 'file', mediaType: 'image/png', url: 'zmbx-media://media/a.png' }
  // Looks for a disabled copy button in a user message made of the given parts.
  const isOff = (...parts: ZmbxUiMessagePart[]) =>
    mount(UserMessage, { props: { message: { ...message(...parts), role: 'user' } } })
      .find('.copy:disabled')
      .exists()
  expect([isOff(picture), isOff(picture, text('What is it?'))]).toEqual([true, false])
})

test('pictures that have their own card are neither copied nor counted as content', () => {
  const picture = text(' ![a sea](zmbx-media://media/a.png) ')
  // Only the `zmbx-media` picture is cut out; the one from the web stays. A part that held nothing
  // else leaves no empty paragraph between One and Two.
  expect(getMessageTextForCopy(message(text('One ![x](zmbx-media://a)![y](https://a)'), picture, text('Two')))).toBe(
    'One ![y](https://a)\n\nTwo',
  )
  // A reasoning part counts as visible even while its text is empty.
  expect([messageHasVisibleContent(message(picture)), messageHasVisibleContent(message(picture, thought('')))]).toEqual(
    [false, true],
  )
})

test('a model that begins a hundred thousand pictures and ends none holds nobody up', () => {
  // A pattern that searched to the end of the text again from each `![` would need time in the
  // square of the length and run into the test's timeout. No picture is ever closed, so the text
  // must come back unchanged.
  const beginnings = `(zmbx-media://${'!['.repeat(100_000)}`
  expect(getMessageTextForCopy(message(text(beginnings)))).toBe(beginnings)
})

/**
 * `state` is a plain string here, so the table below can name any state without building a full
 * message part.
 */
const call = (name: string, state: string, fields: Partial<ToolCall> = {}): ToolCall => ({
  type: `tool-${name}`,
  toolCallId: 'c',
  state,
  ...fields,
})

test.each([
  [call('comfyUI', 'input-streaming'), { text: 'Generating…' }],
  [
    call('comfyUI', 'input-available', { input: {} }),
    { text: 'Generating using the preset', name: 'unknown', request: '' },
  ],
  [
    call('comfyUiImageEdit', 'output-error', { input: { workflow: 'W', prompt: '<b>' }, errorText: 'No disk' }),
    { text: 'Editing using the preset', name: 'W', request: '<b>', problem: 'No disk' },
  ],
  [call('media', 'input-streaming'), { text: 'Creating media…' }],
  [
    call('comfyUI', 'output-error', {
      errorText: "Model tried to call unavailable tool 'comfyUI'. Available tools: a.",
    }),
    {
      problem: "The model asked for a tool that isn't there.",
      details: "Model tried to call unavailable tool 'comfyUI'. Available tools: a.",
    },
  ],
  [
    call('media', 'output-available', { input: { request: 'a sea' }, output: { success: false } }),
    { text: 'Creating media:', request: 'a sea', problem: 'Media generation failed.' },
  ],
  [
    call('media', 'output-available', { output: { success: false, message: 'No media generated.' } }),
    { text: 'Creating media:', request: '', problem: 'No media generated.' },
  ],
  [
    call('media', 'output-available', { output: { success: false, message: 'Generation cancelled.' } }),
    { text: 'Creating media:', request: '' },
  ],
  [call('visualizeObjectDetections', 'input-available'), { text: 'Visualizing object detections...' }],
  [call('visualizeObjectDetections', 'output-error'), {}],
  [
    call('captureScreenshot', 'output-available', { output: { dataUri: 'data:a' } }),
    { text: 'Captured screenshot of', name: 'window', image: { url: 'data:a', alt: 'Screenshot of window' } },
  ],
  [call('screenshotWebPage', 'output-available', { output: { ok: false } }), {}],
  [call('synthesizeTextToSpeech', 'input-available'), { text: 'Synthesizing speech…' }],
])('the call %j draws %j', (part, drawing) => {
  // `toEqual` ignores keys whose value is undefined, so a drawing may carry `problem: undefined`
  // where the table leaves it out. An empty `request` is a value, though, and has to be listed.
  expect(drawTool(part)).toEqual(drawing)
})

/** What the question before a deletion shows, as soon as it is there. */
async function questionAsked() {
  // The dialog is looked up in the document and polled for, because it isn't there yet when the
  // click that asks for it returns.
  await expect.poll(() => document.querySelector('[role=alertdialog]')).not.toBeNull()
  return document.querySelector('[role=alertdialog]')!
}

async function sayYes() {
  // The second button in the footer is the one that agrees; the first is skipped.
  const [, yes] = (await questionAsked()).querySelectorAll('footer button')
  yes!.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  await flushPromises()
}

/**
 * The transcript is loaded before the view is mounted, so its lazy import doesn't delay the first
 * drawing. Attaching to the body lets focus be tested, but it also means that a test has to
 * unmount the view, or it stays in the document for the next one. `key` is the conversation that
 * was active at opening, to which the engine must address its chunks.
 */
async function openView() {
  const window = await openChatWindow()
  const engine = fakeChatEngine(window.host)
  await loadTranscript()
  const view = mount(Chat, { attachTo: document.body })
  await flushPromises()
  return { ...window, engine, view, key: window.conversations.activeKey, prompt: usePromptStore() }
}

test('a prompt of the bar becomes a question with its answer, and the bar is free again', async () => {
  const { engine, view, key, prompt } = await openView()
  expect(view.find('.transcript').exists()).toBe(false)
  const complain = vi.spyOn(toast, 'error').mockImplementation(() => ({ hide: () => {} }))
  // A prompt of spaces alone is refused with a message: nothing reaches the engine, and the bar
  // isn't left waiting.
  prompt.submitPrompt('  ')
  await flushPromises()
  expect([complain.mock.calls, prompt.promptSubmitted, engine.requests]).toEqual([
    [['Enter a prompt first.']],
    false,
    [],
  ])

  prompt.submitPrompt(' Why? ')
  await flushPromises()
  // The first four chunks reach as far as the word itself, and the stream is left open. The answer
  // therefore has text but is still being written.
  engine.say(key, ...answerChunks('turn1', 'Because.').slice(0, 4))
  await flushPromises()
  const article = () => view.get('[aria-label="Assistant response"]')
  await expect.poll(() => article().text()).toBe('ZembrixsmallBecause.CopyRegenerateDelete')
  // In the order Copy, Regenerate, Delete: only Regenerate is blocked while the answer is being
  // written.
  expect(
    article()
      .findAll('footer button')
      .map((button) => button.attributes('disabled') !== undefined),
  ).toEqual([false, true, false])
  // The live region stays silent as words arrive and speaks once the answer has finished.
  const announced = () => view.get('.inner > [role=status]').text()
  expect(announced()).toBe('')
  engine.say(key, { type: 'finish' })
  engine.end(key)
  await flushPromises()
  expect([prompt.promptSubmitted, useOpenAiCompatibleChat().processing, announced()]).toEqual([
    false,
    false,
    'The answer is complete.',
  ])

  // The third button is Delete. The only answer goes together with its question, so the transcript
  // disappears as well.
  await article().findAll('footer button')[2]!.trigger('click')
  await sayYes()
  expect(view.find('.transcript').exists()).toBe(false)
  view.unmount()
  // With the view unmounted nobody takes the prompt on, so the store must not mark it as
  // submitted; the bar would otherwise wait for an end that doesn't come.
  prompt.submitPrompt('Nobody listens')
  expect(prompt.promptSubmitted).toBe(false)
})

test('what goes on is told once: by the card of a picture that is being made, else by a line', async () => {
  await openChatWindow()
  // The scope's key equals `thread.key` below, which ties the activity to the message under test.
  useActivities().begin({ category: 'tools', label: 'Making…', scope: { kind: 'chat', conversationKey: 'c' } })
  let phase: ArtifactPhase | undefined = 'running'
  // `viewFor` reads `phase` at each call, so changing the variable later is enough to end the run.
  standIn({ artifactRuns: { ...quietStores().artifactRuns, viewFor: () => ({ items: [], phase }) } })
  const props = {
    message: message(call('media', 'input-available') as ZmbxUiMessagePart),
    thread: { key: 'c' } as ShownThread,
    isLast: true,
  }
  // Each look mounts the message afresh, so it sees the current `phase`; the text has to be read
  // before unmounting.
  const isLineThere = () => {
    const answer = mount(AssistantMessage, { props })
    const text = answer.text()
    answer.unmount()
    return text.includes('Making…')
  }
  const whileItRuns = isLineThere()
  phase = undefined
  expect([whileItRuns, isLineThere()]).toEqual([false, true])
})

test('an answer that broke off before its first word can be removed or written anew', () => {
  quietStores()
  const shown = { key: 'k', earlier: [], newest: undefined, reasoningInProgress: false, reasoningStartedAt: 0 }
  const thread = { ...shown, regenerate: async () => {}, removeMessage: () => {} }
  // A lone line break is what arrived before the answer broke off: a text part exists, but it has
  // no words.
  const props = { message: message(text('\n')), isLast: true }
  const buttons = (processing: boolean, which = 'button') =>
    mount(AssistantMessage, { props: { ...props, thread: { ...thread, processing } } })
      .findAll(`footer ${which}`)
      .map((button) => button.text())
  // There are no buttons at all while the turn is running. Afterwards all three appear, even
  // though the message is empty.
  expect([buttons(true), buttons(false)]).toEqual([[], ['Copy', 'Regenerate', 'Delete']])
  // Pressed without words to copy, it would only empty the clipboard.
  expect(buttons(false, ':disabled')).toEqual(['Copy'])
})

// With no known limit the context size can still be raised, so the advice points to the settings.
// In the second row the model itself is taken to stop at 4096 tokens, and only another model
// helps.
test.each([
  [undefined, 'Raise the context size in the settings'],
  [4096, 'Choose a model that takes more'],
])('an answer that was cut by a full context, where the model takes no more than %s tokens', async (limit, advice) => {
  const loadedModels = { 'own/small/small.gguf': { takesTools: true, contextWindow: limit } }
  await openChatWindow({ services: [service('llamacpp-backend', { loadedModels })] })
  const thread: ShownThread = {
    ...{ key: 'k', earlier: [], newest: undefined, processing: false, reasoningInProgress: false },
    ...{ reasoningStartedAt: 0, regenerate: async () => {}, removeMessage: () => {} },
  }
  // `cutOff` in the metadata marks the answer as cut by the context. The advice shows although the
  // message isn't the last one.
  const cut = { ...message(text('One')), metadata: { cutOff: 'context' as const } }
  expect(mount(AssistantMessage, { props: { message: cut, isLast: false, thread } }).text()).toContain(advice)
})

test('an answer that is slow to draw grows in steps, and is whole as soon as it is written', async () => {
  const { engine, view, key, prompt } = await openView()
  prompt.submitPrompt('Why?')
  await flushPromises()
  // Faked only after the view is open, since opening it relies on real time. The list is kept
  // short so that flushing promises still works while the clock stands.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  // Kept before the spy is set, because the replacement has to call the real function and not
  // itself.
  const { sanitize } = DOMPurify
  const slow = vi.spyOn(DOMPurify, 'sanitize').mockImplementation((...args: Parameters<typeof sanitize>) => {
    // Moves the faked clock by 100 ms per call, so each drawing appears to have taken that long.
    vi.advanceTimersByTime(100)
    return sanitize(...args)
  })
  // Registered at once, so that a failed expectation doesn't leave later tests with a standing
  // clock or a slow sanitizer.
  onTestFinished(() => {
    slow.mockRestore()
    vi.useRealTimers()
  })
  const chunks = answerChunks('turn1', 'a', 'b', 'c', 'd')
  const seen: string[] = []
  const arrive = async (count: number) => {
    engine.say(key, ...chunks.splice(0, count))
    await flushPromises()
    // Moving by 0 ms runs the timers that are already due without letting further time pass.
    vi.advanceTimersByTime(0)
    await flushPromises()
    seen.push(view.get('article .markdown').text())
  }
  // Four chunks bring the text up to `a`, which is drawn at once. After that `b` and `c` arrive
  // but are held back, even after 199 ms. One more millisecond lets both appear together as `abc`,
  // while `d` waits in its turn. The last arrival shows `abcd` with no further wait by the test,
  // as the text is then finished.
  await arrive(4)
  await arrive(1)
  vi.advanceTimersByTime(199)
  await arrive(1)
  vi.advanceTimersByTime(1)
  await arrive(1)
  await arrive(1)
  expect(seen).toEqual(['a', 'a', 'a', 'abc', 'abcd'])
  view.unmount()
})

test('an answer that broke off says why, once, and isn’t announced as complete', async () => {
  const { engine, view, key, prompt } = await openView()
  const told = vi.spyOn(toast, 'error').mockReturnValue({ hide: () => {} })
  // An earlier test has spied on the same method, so its recorded calls are dropped before this
  // test counts them.
  told.mockClear()
  prompt.submitPrompt('Why?')
  await flushPromises()
  // The error follows the first word, so there is a partial answer to keep, and the reason belongs
  // inside its article.
  engine.say(key, ...answerChunks('turn1', 'Because').slice(0, 4), { type: 'error', errorText: 'Out of memory.' })
  engine.end(key)
  await flushPromises()
  expect([view.get('article .markdown').text(), view.get('.inner > [role=status]').text()]).toEqual(['Because', ''])
  expect(view.get('article').text()).toContain('The answer broke off here. Out of memory. Close other programs')
  // The reason already stands in the article; a toast would tell it a second time.
  expect(told).not.toHaveBeenCalled()
  view.unmount()
})

test('a question that gets nowhere isn’t announced as an answer, though one stands above it', async () => {
  const { engine, view, key, prompt } = await openView()
  prompt.submitPrompt('Why?')
  await flushPromises()
  engine.say(key, ...answerChunks('turn1', 'So.'))
  engine.end(key)
  await flushPromises()
  // From here on the check of the models fails, so the second prompt ends before it gets to the
  // engine. The finished first answer is still the last one on screen and could be mistaken for a
  // new one.
  standIn({ models: { checkForChat: () => Promise.reject(new Error('No network')) } })
  prompt.submitPrompt('And how?')
  await flushPromises()
  expect([prompt.promptSubmitted, view.get('.inner > [role=status]').text()]).toEqual([false, ''])
  view.unmount()
})

test('an answer that the user stops is announced as stopped', async () => {
  const { engine, view, key, prompt } = await openView()
  prompt.submitPrompt('Why?')
  await flushPromises()
  engine.say(key, ...answerChunks('turn1', 'Because').slice(0, 4))
  await flushPromises()
  // The engine hasn't ended the stream, so the end comes from the user alone.
  prompt.cancelProcessing()
  await flushPromises()
  expect(view.get('.inner > [role=status]').text()).toBe('The answer was stopped.')
  view.unmount()
})

test('Delete says which question goes with the answer, and takes them only when the user agrees', async () => {
  const { engine, view, key, prompt } = await openView()
  for (const turn of ['turn1', 'turn2']) {
    prompt.submitPrompt(`${turn}?`)
    await flushPromises()
    engine.say(key, ...answerChunks(turn, turn))
    engine.end(key)
    await flushPromises()
  }
  const answers = () => view.findAll('article').map((article) => article.get('.markdown').text())
  // Two clicks with `detail` 1 and 2 imitate a double-click on the last Delete. The second must
  // not agree to the question that the first has raised, so both answers are still there
  // afterwards.
  for (const detail of [1, 2]) await view.findAll('article footer button').at(-1)!.trigger('click', { detail })
  expect((await questionAsked()).textContent).toContain('turn2?')
  expect(answers()).toEqual(['turn1', 'turn2'])
  // Only now does the last answer go, and the one before it stays.
  await sayYes()
  expect(answers()).toEqual(['turn1'])
  view.unmount()
})

test.each(['Regenerate', 'Delete'])(
  '%s takes its own button along, and the keyboard goes to the prompt',
  async (name) => {
    const { engine, view, key, prompt } = await openView()
    // Only the chat is mounted here, without the prompt bar, so the field that should receive the
    // focus is added by its id.
    const field = Object.assign(document.createElement('textarea'), { id: 'prompt-input' })
    document.body.append(field)
    prompt.submitPrompt('Why?')
    await flushPromises()
    engine.say(key, ...answerChunks('turn1', 'Because.'))
    engine.end(key)
    await flushPromises()
    const button = view.findAll('article footer button').find((each) => each.text() === name)!
    await button.trigger('click')
    await flushPromises()
    // Delete asks first, while Regenerate acts at once. In both cases the pressed button vanishes,
    // and focus would otherwise fall back to the body.
    if (name === 'Delete') await sayYes()
    expect(document.activeElement).toBe(field)
    // The field hangs on the body outside the view, so unmounting doesn't take it away.
    field.remove()
    view.unmount()
  },
)

test('a question that failed says why for as long as it stands there, and can be asked again, or taken away', async () => {
  const { engine, view, key, prompt } = await openView()
  const told = vi.spyOn(toast, 'error').mockReturnValue({ hide: () => {} })
  told.mockClear()
  prompt.submitPrompt('Why?')
  await flushPromises()
  const actions = () => view.findAll('footer button').map((button) => button.text())
  const reason = () => view.find('.inner > [role=alert]')
  // As long as the question is still waiting for its answer, it offers no buttons.
  expect(actions()).toEqual([])
  // Each round fails the running request and then presses the first button, Regenerate, which
  // starts the next. After two rounds a third request is open, and that one gets its answer below.
  for (const errorText of ['The server fell over', 'It fell again']) {
    engine.say(key, { type: 'error', errorText })
    engine.end(key)
    await flushPromises()
    // No article may appear, because not a word of an answer has arrived; the reason stands below
    // the question instead.
    expect([reason().text(), actions(), view.find('article').exists()]).toEqual([
      `Generation failed: ${errorText}`,
      ['Regenerate', 'Delete'],
      false,
    ])
    await view.get('footer button').trigger('click')
    await flushPromises()
    // The old reason must go as soon as the question is asked again, not only when an answer
    // comes.
    expect(reason().exists()).toBe(false)
  }
  expect(told).not.toHaveBeenCalled()
  engine.say(key, ...answerChunks('turn2', 'Because.'))
  engine.end(key)
  await flushPromises()
  expect([actions(), view.get('article').text()]).toEqual([
    ['Copy', 'Regenerate', 'Delete'],
    expect.stringContaining('Because.'),
  ])
  view.unmount()
})

test('a question that failed can still be taken away when a later one has its answer', async () => {
  const { engine, view, key, prompt } = await openView()
  for (const [question, chunks] of [
    ['First?', [{ type: 'error' as const, errorText: 'The server fell over' }]],
    ['Second?', answerChunks('turn2', 'Because.')],
  ] as const) {
    prompt.submitPrompt(question)
    await flushPromises()
    engine.say(key, ...chunks)
    engine.end(key)
    await flushPromises()
  }
  // The first footer button on the page belongs to the failed question. It is Delete here, with no
  // Regenerate before it, as a later question follows.
  await view.get('footer button').trigger('click')
  await sayYes()
  // The failed question is gone from the store too, leaving the second question and its answer.
  expect(useOpenAiCompatibleChat().messages?.map(({ role }) => role)).toEqual(['user', 'assistant'])
  expect(view.text()).not.toContain('First?')
  view.unmount()
})

test('while the models of a question are looked for, it stands below the last answer, and what goes on below it', async () => {
  const { view, key, engine, prompt, chat } = await openView()
  prompt.submitPrompt('Why?')
  await flushPromises()
  engine.say(key, ...answerChunks('turn1', 'So.'))
  engine.end(key)
  await flushPromises()
  // A promise that doesn't settle keeps the second prompt in the stage where its models are being
  // looked for.
  standIn({ models: { checkForChat: () => new Promise(() => {}) } })
  prompt.submitPrompt('And how?')
  chat.startBackendPreparation()
  await flushPromises()
  const inside = view.get('.inner').text()
  // Exactly one line tells what goes on, and it stands alone rather than inside the finished
  // answer. Comparing positions in the text shows that the new question comes after that answer.
  expect([
    view.findAll('.line').map((line) => line.classes('alone')),
    inside.indexOf('So.') < inside.indexOf('And how?'),
  ]).toEqual([[true], true])
  view.unmount()
})

test('while no answer has begun, what goes on stands alone at the end', async () => {
  const { host, view, key, engine, prompt } = await openView()
  prompt.submitPrompt('Why?')
  await flushPromises()
  // The source arrives before the answer has begun. It carries the same turn id as the chunks sent
  // later, by which it can be matched to that answer.
  host.emit({ type: 'chat-rag', conversationKey: key, turnId: 'turn1', sourceText: 'a.pdf, page 2' })
  expect(view.findAll('.line.alone')).toHaveLength(1)
  // The first chunk opens the article without bringing any words. The line must move into it then,
  // and not be shown in both places.
  engine.say(key, answerChunks('turn1')[0]!)
  await flushPromises()
  expect([view.findAll('.line.alone').length, view.get('article .line').text()]).toEqual([0, 'Processing prompt…'])
  engine.say(key, ...answerChunks('turn1', 'So.').slice(1))
  engine.end(key)
  await flushPromises()
  // The source is revealed by a click, once the answer is complete.
  await view.get('.sources').trigger('click')
  expect(view.get('.source').text()).toBe('Source: a.pdf, page 2')
  view.unmount()
})
