/*
 * Tests the prompt bar together with the chat view, with a fake engine and recorded toasts. The
 * open helper builds the window, mounts both components on one pinia and hands back the field, the
 * stores and small helpers. A typical test then types or sends while a promise is held back, such
 * as a download or the reading of a file, and compares field, buttons and engine requests before
 * and after it settles. Vue updates the page asynchronously, so flushPromises stands between a
 * change of state and the look at its result.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { createCancellation } from '../../../common/lib/appErrors.ts'
import { useActivities } from '../../store/activities.ts'
import { localModels, openChatWindow, type ChatWindowOptions } from '../../store/chat/testing.ts'
import { useOpenAiCompatibleChat } from '../../store/chat/turns/openAiCompatibleChat.ts'
import { usePromptStore } from '../../store/prompt.ts'
import { usePromptAttachments } from '../../store/prompt/attachments.ts'
import { useAudioRecorder } from '../../store/speech/audioRecorder.ts'
import { followRecorder } from '../../store/speech/promptRecording.ts'
import { toast } from '../../store/toast.ts'
import { answerChunks, fakeChatEngine } from '../../testing/chatEngine.ts'
import { chatPreset, comfyPreset } from '../../testing/presets.ts'
import { pretend, type StandIns } from '../../testing/standIns.ts'
import Chat from '../../views/chat/Chat.vue'
import DocumentLibrary from '../settings/chat/DocumentLibrary.vue'
import PromptArea from './PromptArea.vue'

/** This test environment can't draw. */
vi.mock(import('../../lib/images/drawing.ts'), async (original) => ({
  ...(await original()),
  // The rest of the module stays real; this one step hands the file back unchanged.
  asModelPicture: async (file) => file,
}))

/**
 * Toasts in the order they came, as kind and text. Tests compare the whole list, so an unexpected
 * toast fails them too.
 */
const told: string[] = []

beforeEach(() => {
  // Emptied in place, because the toast mocks below write to this same array.
  told.length = 0
  for (const level of ['warn', 'error', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  for (const kind of ['show', 'success', 'error', 'warning'] as const) {
    vi.spyOn(toast, kind).mockImplementation((text: string) => {
      told.push(`${kind}: ${text}`)
      // Callers still get a handle with hide, in place of a toast on the page.
      return { hide: () => {} }
    })
  }
})
// The bar is attached to the real document and looks up its field by id, so a bar left over from
// one test could catch the injected text of the next.
enableAutoUnmount(afterEach)

/**
 * Mounts the bar in document.body, since focus works only for elements in the document. The chat
 * view is mounted beside it, because the bar itself carries out no prompt. The key handed back is
 * the conversation that was active at the start; it doesn't follow later switches.
 */
async function open(options: ChatWindowOptions = {}) {
  const chatWindow = await openChatWindow(options)
  const engine = fakeChatEngine(chatWindow.host)
  const global = { plugins: [getActivePinia()!] }
  const prompt = usePromptStore()
  const view = mount(Chat, { global })
  const bar = mount(PromptArea, { global, attachTo: document.body })
  await flushPromises()
  const field = bar.get<HTMLTextAreaElement>('#prompt-input')
  // A function, so that each call reads the field as it is then.
  const text = () => field.element.value
  return {
    ...chatWindow,
    engine,
    bar,
    field,
    text,
    prompt,
    chat: useOpenAiCompatibleChat(),
    key: chatWindow.conversations.activeKey,
    // Replaces what is in the field and presses Enter. Extra event properties are laid over the
    // key press, as shiftKey or isComposing, to try an Enter that must not send.
    async send(question: string, event: object = {}) {
      await field.setValue(question)
      await field.trigger('keydown', { key: 'Enter', ...event })
      await flushPromises()
    },
    // Takes both components away, as leaving the page would, so that a test can open the window a
    // second time.
    close() {
      view.unmount()
      bar.unmount()
    },
    // Labels of the buttons on show: Send, Stop generating, or an empty list when the bar offers
    // neither.
    controls: () => bar.findAll('.send').map((button) => button.attributes('aria-label')),
  }
}

/** Every model has to be downloaded first. */
function withoutModels(requestDownload: StandIns['downloads']['requestDownload']): Partial<StandIns> {
  return {
    models: {
      models: localModels,
      // Without a path and not loaded, a chat model sends the prompt through requestDownload
      // first. The test's own promise then decides how long the prompt is under way, and whether
      // it gets through.
      checkForChat: async (models) => models.map((model) => ({ ...model, model_path: '', already_loaded: false })),
    },
    downloads: { requestDownload },
  }
}

// Being busy belongs to one conversation, while the words in the field are shared between them:
// what is typed in the second is still there back in the first.
test('a prompt leaves the field when its answer begins, and Send comes back when it ends', async () => {
  const { send, engine, key, text, field, controls, bar, conversations } = await open()
  await send(' Why? ')
  const seen = [text(), field.attributes('aria-disabled'), controls(), bar.emitted('autoHideFooter')]
  // While busy the field is marked by aria-disabled, and autoHideFooter has been emitted once,
  // without arguments.
  expect(seen).toEqual(['', 'true', ['Stop generating'], [[]]])

  // Another conversation is free meanwhile.
  const other = conversations.createConversation()
  conversations.activeKey = other
  await flushPromises()
  await field.setValue('Half a thou')
  expect(controls()).toEqual(['Send'])

  // The answer ends while the other conversation is on show. That end must not clear the field,
  // which by now holds words that were never sent.
  engine.say(key, ...answerChunks('turn1', 'Because.'))
  engine.end(key)
  await flushPromises()
  conversations.activeKey = key
  await flushPromises()
  expect([text(), controls(), engine.requests.length]).toEqual(['Half a thou', ['Send'], 1])
})

// A reload with global scope is not the conversation's own activity, so the bar doesn't count as
// busy: the field stays writable and Enter sends at once.
test('a chat model that is loaded again after a picture takes nobody the words, nor their Enter', async () => {
  const { send, engine, text, field } = await open()
  useActivities().begin({ category: 'backend', label: 'Reloading chat model…', scope: { kind: 'global' } })
  await flushPromises()
  const isClosed = field.element.readOnly
  await send('And now?')
  expect([isClosed, text(), engine.requests.length]).toEqual([false, '', 1])
})

// Four presses of Enter that send nothing: on blanks, while an input method is composing, repeated
// by a held key, and with Shift. The blank prompt alone is answered with a toast. Each send
// replaces the field's text, so the last line is what remains.
test('what isn’t meant to be sent stays', async () => {
  const { send, engine, text } = await open()
  await send('  ')
  await send('Ko', { isComposing: true })
  await send('Spoken', { repeat: true })
  await send('One line', { shiftKey: true })
  expect([engine.requests, text(), told]).toEqual([[], 'One line', ['error: Please enter a message before sending.']])
})

// The field empties once the prompt is under way, and new words may land in it before the download
// is declined. The old prompt then goes first, a blank line between: Why? and And how? become one
// text, and the attached clip is back as well.
test('a prompt that never got through is back in the field, before what was written since', async () => {
  let decline: (reason: unknown) => void = () => {}
  const { send, text, chat, controls, prompt } = await open({
    others: withoutModels(
      () =>
        new Promise((_, reject) => {
          // The promise's executor runs when the download is requested, so decline does nothing
          // until a prompt has been sent.
          decline = reject
        }),
    ),
  })
  const clip = { type: 'file' as const, mediaType: 'audio/wav', url: 'zmbx-media://media/input/a.wav' }
  chat.fileInput = [clip]
  await send('Why?')
  expect(text()).toBe('')
  // Injected after the field was emptied, this plays the part of what the user writes in the
  // meantime.
  prompt.injectPromptText('And how?')
  await flushPromises()
  decline(createCancellation())
  await flushPromises()
  expect([text(), chat.fileInput, controls()]).toEqual(['Why?\n\nAnd how?', [clip], ['Send']])
})

// The reason stands in the bar as an alert and not in a toast, which would be gone by then; the
// list of toasts stays empty.
test('who comes back after a download that failed hours ago reads why, until the next try', async () => {
  let answer = Promise.withResolvers<void>()
  // The arrow function reads answer when it is called, so the second try gets the promise that is
  // assigned further down, not the rejected one.
  const { send, text, bar } = await open({ others: withoutModels(() => answer.promise) })
  const note = () => bar.find('[role=alert]')
  await send('Why?')
  answer.reject(new Error('No network'))
  await flushPromises()
  expect([note().text(), text(), told]).toEqual(['Could not start generation: No network', 'Why?', []])
  // This one stays open, so the alert has to vanish when the next try begins, not when it
  // succeeds.
  answer = Promise.withResolvers<void>()
  await send('Why?')
  expect(note().exists()).toBe(false)
})

// The second bar shares nothing with the first but the pinia, so the words must be kept in a store
// and not in the component.
test('what was typed is still there when set-up has had the window in between', async () => {
  const { bar, field } = await open()
  await field.setValue('Half a thou')
  bar.unmount()
  const next = mount(PromptArea, { global: { plugins: [getActivePinia()!] } })
  await flushPromises()
  expect(next.get<HTMLTextAreaElement>('#prompt-input').element.value).toBe('Half a thou')
})

test('what no conversation has taken yet is there when the page is loaded again, and never on the disk', async () => {
  // This download never settles, so the first prompt is neither answered nor given back before the
  // page goes.
  const { send, field, conversations, close } = await open({ others: withoutModels(() => new Promise(() => {})) })
  await send('Why?')
  conversations.activeKey = conversations.createConversation()
  await flushPromises()
  await field.setValue('And how?')
  close()
  // Looked at after closing, so that anything written while the components unmount is caught too.
  expect(JSON.stringify([{ ...localStorage }, { ...sessionStorage }])).not.toMatch(/Why|how/)
  const kept = window.name
  // The window's name outlives a reload of its tab. Put back before the second opening, it returns
  // both texts in one field: the unsent prompt first, then the one typed in the other
  // conversation.
  expect((await open({ before: () => void (window.name = kept) })).text()).toBe('Why?\n\nAnd how?')
})

// During a model download the bar shows neither Send nor Stop, and Enter is ignored, so the engine
// gets no request. Another conversation isn't held up by it.
test('a conversation that waits for a model download takes no prompt; others do', async () => {
  const waiting = new Set<string>()
  const downloads = {
    downloadOf: (key: string) => (waiting.has(key) ? { percent: 5, queued: false } : undefined),
  }
  const { conversations, send, engine, bar, field, controls, key } = await open({ others: { downloads } })
  // A screen reader tells only what changes in a place that is there already.
  const news = bar.get('.unseen[role=status]')
  // Read before the download starts: the status element has to exist, still silent, for its later
  // text to count as a change.
  const heard = [news.text()]
  // A plain Set tells Vue nothing when it changes. Going to another conversation and back is what
  // makes the bar ask again.
  waiting.add(key)
  conversations.activeKey = conversations.createConversation()
  await flushPromises()
  conversations.activeKey = key
  await send('Why?')
  expect([field.attributes('aria-disabled'), controls(), engine.requests]).toEqual(['true', [], []])
  expect([...heard, news.text()]).toEqual(['', 'Model download. The answer continues when the download is finished.'])
  conversations.activeKey = conversations.createConversation()
  await flushPromises()
  expect([field.attributes('aria-disabled'), controls()]).toEqual([undefined, ['Send']])
})

// A send during indexing is held by the bar: the words stay, Stop is offered, and the request goes
// out with the document's hash once that is known. If the attachment fails, the held prompt isn't
// sent.
test('a prompt waits in the field for what was attached a moment ago, and stays there when that fails', async () => {
  const indexed = Promise.withResolvers<void>()
  const { send, text, controls, engine, bar } = await open({
    answers: {
      addDocumentToRAGList: async (document) => {
        await indexed.promise
        return { ...document, hash: 'lease' }
      },
    },
  })
  const attach = () => usePromptAttachments().pick([new File(['.'], 'lease.md')])
  // Not awaited, as it can't finish before indexed is resolved below.
  void attach()
  await send('How long?')
  expect([text(), controls(), engine.requests]).toEqual(['How long?', ['Stop generating'], []])
  indexed.resolve()
  await flushPromises()
  expect([text(), engine.requests]).toMatchObject(['', [{ rag: { documentHashes: ['lease'] } }]])
  // The same button now reads Stop generating; this ends the first answer, so that the second half
  // starts from an idle bar.
  await bar.get('.send').trigger('click')
  await flushPromises()

  vi.spyOn(hostApi, 'getFilePath').mockRejectedValueOnce(new Error('gone'))
  // The expectation is attached before anything is awaited, so the rejection has a handler by the
  // time it comes.
  const failed = expect(attach()).rejects.toThrow('gone')
  await send('How much?')
  await failed
  expect([text(), controls(), engine.requests.length]).toEqual(['How much?', ['Send'], 1])
})

test('files that are dropped on the field are taken; text is left to the field', async () => {
  const { field } = await open()
  const isTaken = (type: string) => {
    // The event must be cancelable, or preventDefault would leave defaultPrevented false.
    // Listeners run during dispatchEvent, so the result can be read directly after it.
    const event = Object.assign(new Event('drop', { cancelable: true }), { dataTransfer: { types: [type], files: [] } })
    field.element.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect([isTaken('Files'), isTaken('text/plain')]).toEqual([true, false])
})

// Both pastes carry the same picture file. HTML beside it still counts as a picture; plain text as
// well means copied cells, whose text the field should get.
test('a pasted picture is attached; one that copied cells bring along is not', async () => {
  const { field } = await open({
    models: [{ name: 'own/eyes/eyes.gguf', type: 'llamaCPP', downloaded: true, supportsVision: true }],
    answers: { saveImageToMediaInput: () => 'input/a.png' },
  })
  const isTaken = (...types: string[]) => {
    const files = [new File(['.'], 'image.png', { type: 'image/png' })]
    const event = Object.assign(new Event('paste', { cancelable: true }), { clipboardData: { types, files } })
    field.element.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect([isTaken('text/html', 'Files'), isTaken('text/plain', 'text/html', 'Files')]).toEqual([true, false])
  // Lets the picture that was taken finish within this test.
  await usePromptAttachments().allThere()
})

// The engine is never told to end, so the answer is still running when the picture is pasted.
test('a picture that is pasted while a chat answers is attached to the next prompt', async () => {
  const { field, send, engine, chat } = await open({
    models: [{ name: 'own/eyes/eyes.gguf', type: 'llamaCPP', downloaded: true, supportsVision: true }],
    answers: { saveImageToMediaInput: () => 'input/a.png' },
  })
  await send('How much?')
  expect(engine.requests).toHaveLength(1)
  const files = [new File(['.'], 'image.png', { type: 'image/png' })]
  await field.trigger('paste', { clipboardData: { types: ['Files'], files } })
  await usePromptAttachments().allThere()
  expect(chat.fileInput).toMatchObject([{ filename: 'image.png' }])
})

// Here the document comes from the library and not from the bar, and the bar has to wait for it
// all the same.
test('a prompt waits for a document that is being added to the library', async () => {
  const reading = Promise.withResolvers<void>()
  const { send, engine, controls, conversations, key } = await open({
    presets: [chatPreset('A', { enableRAG: true })],
    answers: {
      showOpenDialog: () => ({ canceled: false, filePaths: ['/home/user/lease.pdf'] }),
      addDocumentToRAGList: (document) => reading.promise.then(() => ({ ...document, hash: 'lease' })),
    },
  })
  const library = mount(DocumentLibrary, { global: { plugins: [getActivePinia()!] } })
  await library.get('.empty button').trigger('click')
  await send('How long is the notice?')
  expect([engine.requests.length, controls()]).toEqual([0, ['Stop generating']])

  // Another conversation is free meanwhile.
  conversations.activeKey = conversations.createConversation()
  await flushPromises()
  expect(controls()).toEqual(['Send'])

  conversations.activeKey = key
  // Going to the other conversation gave up the first send, so the question is asked again. The
  // single request at the end shows that the earlier one didn't come back to life.
  await send('How long is the notice?')
  reading.resolve()
  await flushPromises()
  expect(engine.requests.map(({ rag }) => rag?.documentHashes)).toEqual([['lease']])
})

// The count of stops is 1 after the chat and still 1 after the picture: Esc reaches
// cancelProcessing only in a chat-like mode.
test('Esc stops an answer, and leaves the keyboard in the prompt; a picture ends only by its button', async () => {
  const { send, field, prompt } = await open({ presets: [chatPreset('Assistant'), comfyPreset('Draft Image')] })
  // A promise that never settles keeps the picture under way while Esc is pressed.
  prompt.registerSubmitCallback('imageGen', () => new Promise(() => {}))
  const stop = vi.spyOn(prompt, 'cancelProcessing')
  field.element.focus()
  const stops: number[] = []
  for (const mode of ['chat', 'imageGen'] as const) {
    prompt.setModeOnly(mode)
    await send('A boat')
    await field.trigger('keydown', { key: 'Escape' })
    stops.push(stop.mock.calls.length)
  }
  expect([stops, document.activeElement]).toEqual([[1, 1], field.element])
})

test('a double click on Send sends once and stops nothing', async () => {
  const { field, bar, controls, engine } = await open()
  await field.setValue('Why?')
  // The detail of a click is its place in a run of clicks. The second one lands on a button that
  // has meanwhile turned into Stop generating, and must not count.
  for (const detail of [1, 2]) {
    await bar.get('.send').trigger('click', { detail })
    await flushPromises()
  }
  expect([controls(), engine.requests.length]).toEqual([['Stop generating'], 1])
})

// After a removal the next cross moves under the pointer. The second click at place 0 meets
// picture 1, and the one at place 1 meets clip 3; both are to be ignored, so parts 1 and 3 are
// left.
test('a double click on a cross takes one attachment away, not the next as well', async () => {
  const { bar, chat } = await open()
  const parts = ['image/png', 'image/png', 'audio/wav', 'audio/wav'].map((mediaType, index) => ({
    type: 'file' as const,
    mediaType,
    url: `${index}`,
  }))
  chat.fileInput = parts
  await flushPromises()
  // The picture, then the clip that comes first.
  for (const place of [0, 1]) {
    // The buttons are looked up afresh for each click, as the list has changed after the one
    // before.
    for (const detail of [1, 2]) await bar.findAll('.pending button')[place]!.trigger('click', { detail })
  }
  expect(chat.fileInput).toEqual([parts[1], parts[3]])
})

// Chat and image mode each have their own text behind the one field. Switching shows the other
// text and loses neither, including what was typed over the picture's prompt.
test('whoever looks at the pictures finds the question half written, as the picture’s words; a new bar finds it too', async () => {
  const presets = [chatPreset('Assistant'), comfyPreset('Draft Image')]
  const { text, prompt, field, bar } = await open({ presets, others: { imagePanel: { prompt: 'A boat' } } })
  await field.setValue('Half a thou')
  const seen: string[] = []
  for (const mode of ['imageGen', 'chat', 'imageGen', 'chat'] as const) {
    prompt.setModeOnly(mode)
    await flushPromises()
    seen.push(text())
    if (mode === 'imageGen') await field.setValue('A boat in a sto')
  }
  expect(seen).toEqual(['A boat', 'Half a thou', 'A boat in a sto', 'Half a thou'])
  prompt.setModeOnly('imageGen')
  await flushPromises()
  // The bar goes away while the picture's words are on show, so the chat's half sentence must be
  // held outside it.
  bar.unmount()
  const next = mount(PromptArea, { global: { plugins: [getActivePinia()!] } })
  prompt.setModeOnly('chat')
  await flushPromises()
  expect(next.get<HTMLTextAreaElement>('#prompt-input').element.value).toBe('Half a thou')
})

test('a picture that is asked for leaves what is half written to a chat, also while an answer is being written', async () => {
  // Reactive, so that the bar notices when the submit callback sets processing.
  const imagePanel = reactive({ prompt: '', processing: false })
  const presets = [chatPreset('Assistant'), comfyPreset('Draft Image')]
  const { send, prompt, field, text, conversations } = await open({ presets, others: { imagePanel } })
  const show = async (mode: 'chat' | 'imageGen') => {
    prompt.setModeOnly(mode)
    await flushPromises()
  }
  await send('Why?')
  const busy = conversations.activeKey
  conversations.activeKey = conversations.createConversation()
  await flushPromises()
  await field.setValue('Half a thou')
  await show('imageGen')
  prompt.registerSubmitCallback('imageGen', () => {
    imagePanel.processing = true
    return new Promise(() => {})
  })
  await send('A boat')
  conversations.activeKey = busy
  // The conversation and the picture are both busy now, so the bar stays busy across these
  // switches. None of them may be taken for the start of a send, which would clear the words meant
  // for the chat.
  for (const mode of ['chat', 'imageGen', 'chat'] as const) await show(mode)
  expect(text()).toBe('Half a thou')
})

// The words are added to the chat's text although image mode is on show when they arrive. After a
// comma they go on in lower case, and the picture's prompt stays as it was.
test('what is said to a chat goes into its prompt, also when somebody looks at the pictures meanwhile', async () => {
  const presets = [chatPreset('Assistant'), comfyPreset('Draft Image')]
  const imagePanel = reactive({ prompt: 'A boat' })
  const { text, prompt, field } = await open({ presets, others: { imagePanel } })
  let write = async (_said: string) => {}
  // Has to come before followRecorder, which registers the callback that write then holds.
  pretend(useAudioRecorder(), {
    registerTranscriptionCallback: (take) => void (write = take),
    registerRecordingCompleteHandler: () => {},
  })
  followRecorder()
  await field.setValue('Dear team,')
  prompt.setModeOnly('imageGen')
  await flushPromises()
  void write('The ship is late.')
  prompt.setModeOnly('chat')
  await flushPromises()
  expect([text(), imagePanel.prompt]).toEqual(['Dear team, the ship is late.', 'A boat'])
})

// Until a submit callback is registered for the agent, a prompt waits in the bar. Leaving the mode
// drops the wait, so Too early is never carried out, while Tidy up goes out as soon as the
// callback is there.
test('a prompt for a mode whose view is still loading is carried out when the view is there, unless one leaves', async () => {
  const agentMode = reactive({ openSessionId: 'new' })
  const { send, prompt, controls } = await open({ others: { agentMode } })
  const sent: string[] = []
  prompt.setModeOnly('agent')
  await send('Too early')
  expect(controls()).toEqual(['Stop generating'])
  prompt.setModeOnly('chat')
  await flushPromises()
  prompt.setModeOnly('agent')
  await send('Tidy up')
  // A session that opens while no callback is registered is part of loading, so this change must
  // not drop the waiting prompt.
  agentMode.openSessionId = 'of yesterday'
  prompt.registerSubmitCallback('agent', (question) => sent.push(question))
  await flushPromises()
  expect(sent).toEqual(['Tidy up'])
})

// The counterpart of the test before: with the callback registered, a change of session means that
// the user went elsewhere. The waiting prompt is given up and stays in the field.
test('a prompt that waits for its file goes to no other agent', async () => {
  const agentMode = reactive({ openSessionId: 's1' })
  const { send, prompt, controls, text } = await open({ others: { agentMode } })
  const read = Promise.withResolvers<void>()
  Object.assign(agentMode, { attachFiles: () => read.promise })
  const sent: string[] = []
  prompt.registerSubmitCallback('agent', (question) => sent.push(question))
  prompt.setModeOnly('agent')
  void usePromptAttachments().pick([new File(['.'], 'notes.md')])
  await send('Tidy up')
  expect(controls()).toEqual(['Stop generating'])
  agentMode.openSessionId = 's2'
  read.resolve()
  await flushPromises()
  expect([sent, text(), controls()]).toEqual([[], 'Tidy up', ['Send']])
})

// Running steps takes the same waiting path as sending a prompt.
test('an agent’s steps wait for the file that they are to work with', async () => {
  const runSteps = vi.fn()
  const read = Promise.withResolvers<void>()
  const agentMode = { openSessionId: 's1', hasSteps: true, attachFiles: () => read.promise }
  const { prompt, bar } = await open({ others: { agentMode, agentTasks: { runSteps } } })
  // With a callback registered the mode already takes prompts, so the file is the one thing left
  // to wait for.
  prompt.registerSubmitCallback('agent', () => {})
  prompt.setModeOnly('agent')
  void usePromptAttachments().pick([new File(['.'], 'notes.md')])
  await flushPromises()
  await bar.get('[aria-label="Run steps"]').trigger('click')
  expect(runSteps).not.toHaveBeenCalled()
  read.resolve()
  await flushPromises()
  expect(runSteps).toHaveBeenCalledOnce()
})

// Unlike a chat's prompt, the picture's words stay in the field after sending, ready to be changed
// and tried again.
test('image modes keep their prompt, and share it with their panel', async () => {
  const presets = [chatPreset('Assistant'), comfyPreset('Draft Image')]
  const { send, text, prompt, controls } = await open({ presets, others: { imagePanel: { prompt: 'A boat' } } })
  const sent: string[] = []
  prompt.registerSubmitCallback('imageGen', (question) => {
    sent.push(question)
    return new Promise(() => {})
  })
  prompt.setModeOnly('imageGen')
  await flushPromises()
  expect(text()).toBe('A boat')
  await send('A red boat')
  expect([sent, text(), controls()]).toEqual([['A red boat'], 'A red boat', ['Stop generating']])
})

// In the first round the typed words equal the panel's prompt, so neither the window's name nor
// the chat receives them. In the second they differ, and both do.
test('an empty chat and a page that is loaded again take along what was typed in the wrong mode, not what has made a picture', async () => {
  const presets = [chatPreset('Assistant'), comfyPreset('Draft Image')]
  const { text, prompt, field } = await open({ presets, others: { imagePanel: { prompt: 'A boat' } } })
  const seen: string[] = []
  for (const typed of ['A boat', 'Why is the sea salty?']) {
    prompt.setModeOnly('imageGen')
    await flushPromises()
    await field.setValue(typed)
    seen.push(window.name)
    prompt.setModeOnly('chat')
    await flushPromises()
    seen.push(text())
  }
  expect(seen).toEqual(['', '', 'Why is the sea salty?', 'Why is the sea salty?'])
})

test('an agent’s bar tells what holds its session, and lets go of it', async () => {
  const stopped: string[] = []
  const { prompt, bar, field } = await open({
    others: {
      agentMode: { openSessionId: 's1', hasSteps: true, settingsProblems: ['Model “x” is no longer available.'] },
      agentTasks: {
        // The id is built from the session, so the result shows that the bar asked about s1 and
        // stopped the very task it was given.
        taskLockingSession: (session) => ({ id: `task of ${session}`, name: 'Tidy' }),
        stopTask: (id) => stopped.push(id),
      },
    },
  })
  prompt.setModeOnly('agent')
  await flushPromises()
  expect(bar.get('[role=alert]').text()).toContain('Model “x” is no longer available.')
  await bar.get('[aria-label="Stop “Tidy”"]').trigger('click')
  expect([stopped, field.attributes('aria-disabled')]).toEqual([['task of s1'], 'true'])
})

// The focus is put on the button first, as a real click would. It has to be in the field once the
// prompt is sent, and stay there when the answer ends.
test('whoever sends by the button is in the field from then on, unless they turn to a text and mark it', async () => {
  const { engine, bar, field, key } = await open()
  async function ask(turn: string, meanwhile = () => {}): Promise<void> {
    await field.setValue('Why?')
    const button = bar.get<HTMLButtonElement>('#send-button')
    button.element.focus()
    await button.trigger('click')
    await flushPromises()
    expect(document.activeElement).toBe(field.element)
    meanwhile()
    engine.say(key, ...answerChunks(turn, 'So.'))
    engine.end(key)
    await flushPromises()
  }
  await ask('turn1')
  expect(document.activeElement).toBe(field.element)
  // Here the user leaves the field and marks text during the answer; taking the focus back at its
  // end would disturb them.
  await ask('turn2', () => {
    field.element.blur()
    getSelection()!.selectAllChildren(document.body)
  })
  expect(document.activeElement).toBe(document.body)
})

// The focus moves to the field when the file is picked, while its reading is still going on. The
// end of the reading must not move it again.
test('what is attached wants its question at once; when it is there, the user may be writing elsewhere', async () => {
  const reading = Promise.withResolvers<void>()
  const { bar, field } = await open({
    answers: { addDocumentToRAGList: (document) => reading.promise.then(() => ({ ...document, hash: 'lease' })) },
  })
  const picker = bar.get('#file-attachment')
  // An input's files can't be set to a plain array, so the property is defined anew on this
  // element.
  Object.defineProperty(picker.element, 'files', { value: [new File(['.'], 'lease.md')] })
  await picker.trigger('change')
  expect(document.activeElement).toBe(field.element)
  const elsewhere = bar.get<HTMLElement>('#advanced-settings-button').element
  elsewhere.focus()
  reading.resolve()
  await flushPromises()
  expect(document.activeElement).toBe(elsewhere)
})
