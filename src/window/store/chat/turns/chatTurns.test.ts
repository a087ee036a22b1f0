/*
 * Tests chat turns from the question to what is stored, with the real chat stores on a pretended
 * host. A typical test opens a window, asks with `generate`, flushes so that the request gets out,
 * and then plays the main process: `engine.say` sends chunks and `engine.end` ends the turn. Where
 * something has to wait, a promise from `withResolvers` is held until the test lets go. The tests
 * about a reload have no request to start from; they give a snapshot with running turns and emit
 * the events through the host.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { shallowReactive, watch } from 'vue'
import { createCancellation } from '../../../../common/lib/appErrors.ts'
import { CLASSROOM_OPTIONS } from '../../../../common/lib/sharedUse/options.ts'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from '../../../../common/types/message.ts'
import type { PresetFile } from '../../../../common/types/preset.ts'
import { showLanguage } from '../../../lib/texts.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { parts } from '../../../parts/parts.ts'
import { answerChunks, fakeChatEngine } from '../../../testing/chatEngine.ts'
import { kernelSnapshot } from '../../../testing/hostApi.ts'
import { asFiles, chatPreset } from '../../../testing/presets.ts'
import { service } from '../../../testing/services.ts'
import { pretend, standIn, type StandIns } from '../../../testing/standIns.ts'
import { useActivities } from '../../activities.ts'
import { useConfirmations } from '../../confirmations.ts'
import { useDialogStore } from '../../dialog.ts'
import { useErrors } from '../../errors.ts'
import { useSetupWizard } from '../../setup/setupWizard.ts'
import { toast } from '../../toast.ts'
import { useHistorySessions } from '../history/historySessions.ts'
import type { ListedModel } from '../settings/models.ts'
import { localModels, openChatWindow, type ChatWindowOptions } from '../testing.ts'
import { useOpenAiCompatibleChat } from './openAiCompatibleChat.ts'

/**
 * Tests that need just some attachment turn it into audio, because the default model has no vision
 * and a picture would be refused before anything is sent.
 */
const image = { type: 'file' as const, mediaType: 'image/png', url: 'zmbx-media://input/a.png' }

// Keeps the console quiet, since many of these tests provoke failures that would be logged.
beforeEach(() => {
  for (const level of ['warn', 'error', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

/**
 * Opens the window and puts the engine behind its host. `key` is the conversation that is active
 * at the start, and it stays the same when a test opens another one.
 */
async function openChat(options: ChatWindowOptions = {}) {
  const window = await openChatWindow(options)
  const engine = fakeChatEngine(window.host)
  // The test's answers are laid on once more after the engine, so that they have the last word
  // where both answer the same call.
  window.host.answer(options.answers ?? {})
  const turns = useOpenAiCompatibleChat()
  await flushPromises()
  const key = window.conversations.activeKey
  return {
    ...window,
    engine,
    turns,
    key,
    /** Asks, and lets the turn run until its answer is finished. */
    async converse(question: string, answer: string, at = key) {
      // For the first conversation no key is passed, so the question goes to whichever one is
      // active. A test that has opened another has to come back to the first, or name the one it
      // means.
      const turn = turns.generate(question, at === key ? {} : { conversationKey: at })
      await flushPromises()
      engine.say(at, ...answerChunks(engine.turnIdOf(at)!, answer))
      engine.end(at)
      await turn
    },
    labels: () => useActivities().activeItems.map(({ label }) => label),
    reports: () => useErrors().recentErrors.map(({ code, surface, userMessage }) => ({ code, surface, userMessage })),
  }
}

/** Who says what, in short. */
function talk(messages: readonly ZmbxUiMessage[] | undefined): string[] {
  // A file stands with its address, directly followed by the text. Thoughts have a text too and
  // would show here, so an answer of bare thoughts doesn't look empty.
  return (messages ?? []).map(
    ({ role, parts }) =>
      `${role}: ${parts.map((part) => ('text' in part ? part.text : part.type === 'file' ? part.url : '')).join('')}`,
  )
}

test('a question gets its answer: composed, sent whole, streamed, kept', async () => {
  const { turns, engine, key, conversations, labels } = await openChat()
  turns.fileInput = [{ ...image, mediaType: 'audio/wav', url: 'zmbx-media://input/a.wav' }]
  const turn = turns.generate('Why?')
  // Checked before anything is awaited: the turn counts as running from the call on, so a field
  // can be locked at once.
  expect(turns.processing).toBe(true)
  await flushPromises()
  const [request] = engine.requests
  expect(request).toMatchObject({
    conversationKey: key,
    trigger: 'submit-message',
    model: { backend: 'llamaCPP' },
    persist: { meta: { presetName: 'Assistant' } },
    messages: [
      {
        role: 'user',
        metadata: { model: 'own/small/small.gguf' },
        parts: [{ mediaType: 'audio/wav' }, { type: 'text', text: 'Why?' }],
      },
    ],
  })
  const question = ['user: zmbx-media://input/a.wavWhy?']
  // The field has let go of its file, and the live thread and the list of conversations show the
  // same question before any answer is there.
  expect([turns.fileInput, talk(turns.messages), talk(conversations.conversationList[key])]).toEqual([
    [],
    question,
    question,
  ])

  // The first chunk opens the answer without a word in it, so the prompt still counts as being
  // processed. The label goes with the rest.
  const [start, ...rest] = answerChunks('turn1', 'Because', ' so.')
  engine.say(key, start!)
  expect(labels()).toEqual(['Processing prompt…'])
  engine.say(key, ...rest)
  engine.end(key)
  await turn
  expect([turns.processing, labels(), turns.error, turns.unsentPrompt]).toEqual([false, [], undefined, undefined])
  // The answer's id is made from the turn's, which is why later tests can name `turn1-assistant`
  // without looking it up.
  expect(turns.messages?.at(-1)).toMatchObject({
    id: 'turn1-assistant',
    role: 'assistant',
    metadata: { model: 'own/small/small.gguf' },
  })
  expect(talk(conversations.conversationList[key])).toEqual([
    'user: zmbx-media://input/a.wavWhy?',
    'assistant: Because so.',
  ])
})

test('a question that comes before presets, models and speech are there waits for them, and can be stopped meanwhile', async () => {
  // Presets and the list of models are held separately, so that the test can let them arrive one
  // after the other.
  const [catalogue, list] = [Promise.withResolvers<PresetFile[]>(), Promise.withResolvers<void>()]
  const models = shallowReactive({
    models: [] as ListedModel[],
    checkForChat: async () => [],
    whenReady: () => list.promise,
  })
  const { turns, engine } = await openChat({
    answers: { reloadPresets: () => catalogue.promise },
    others: { models },
  })
  const speech = Promise.withResolvers<void>()
  Reflect.deleteProperty(laterStores, 'speech')
  vi.spyOn(parts.speech, 'load').mockReturnValue(speech.promise.then(() => ({ part: {}, english: {} })) as never)
  const stopped = turns.generate('Who?')
  // Stops before anything that the question waits for has come. The words go back to
  // `unsentPrompt` and no request is left behind.
  turns.stop()
  await stopped
  expect(turns.unsentPrompt).toBe('Who?')

  void turns.generate('Why?')
  // The list is filled before its promise is resolved, as whoever waits for it reads the models
  // right afterwards.
  models.models = localModels
  list.resolve()
  await flushPromises()
  catalogue.resolve(asFiles(chatPreset('Assistant')))
  await flushPromises()
  // Presets and models are there by now and still nothing has been sent: the question waits for
  // speech as well.
  expect([turns.processing, engine.requests]).toEqual([true, []])
  speech.resolve()
  await flushPromises()
  expect(engine.requests).toMatchObject([
    { model: { readiness: { llmModelName: 'own/small/small.gguf' } }, persist: { meta: { presetName: 'Assistant' } } },
  ])
})

const cloudModel = { backend: 'cloud', modelId: 'big' }
// `early` counts the requests that are out before the local models have been listed: 1 where none
// is needed, 0 where the question has to wait. Once the list is there, it is one request in each
// case.
test.each([
  { asked: 'a provider’s model', early: 1, request: { model: cloudModel } },
  {
    asked: 'one that is given documents found here',
    ragHashes: ['plans'],
    early: 0,
    request: { model: cloudModel, rag: { embeddingModel: 'own/embed/embed.gguf' } },
  },
  {
    asked: 'the Home Agent, which knows what there is',
    kind: 'homeAgent' as const,
    early: 0,
    request: { model: cloudModel, homeAgentInference: { llmModels: { karvex: [{ name: 'maker/int4' }] } } },
  },
])('only who needs the local models waits for their disk: $asked', async ({ ragHashes = [], kind, early, request }) => {
  const list = Promise.withResolvers<void>()
  const models = shallowReactive({
    models: [] as ListedModel[],
    checkForChat: async () => [],
    whenReady: () => list.promise,
  })
  const provider = { id: 'far', name: 'Far', baseUrl: 'https://far.example', models: ['big'] }
  const { turns, engine, chat, conversations } = await openChat({
    presets: [chatPreset('Assistant', { enableRAG: true }), chatPreset('Home Agent')],
    answers: { 'ragDocuments:read': () => ({ success: true, section: { ragList: [{ hash: 'plans' }] } }) },
    stored: { textInference: { settingsPerPreset: { 'Home Agent': { backend: 'cloud' } } } },
    others: {
      models,
      cloudMode: { isFeatureEnabled: true, providers: [provider], selectedProviderId: 'far' },
    },
  })
  // This sets the backend of the active preset. The Home Agent's conversation runs with a preset
  // of its own, which gets the cloud from the stored settings above.
  chat.backend = 'cloud'
  const conversationKey = conversations.createConversation({ kind })
  conversations.setThreadRagHashes(conversationKey, ragHashes)
  conversations.activeKey = conversationKey
  await flushPromises()
  void turns.generate('Why?')
  await flushPromises()
  // The number is taken now, because the same array goes on growing and would show the later
  // request too.
  const sentEarly = engine.requests.length
  models.models = localModels
  list.resolve()
  await flushPromises()
  expect([sentEarly, engine.requests]).toMatchObject([early, [request]])
})

test.each(['another preset', 'another chat'])(
  'a question keeps the preset that it was asked, also when %s is opened while it waits, and no local chat waits for the phone',
  async (opened) => {
    const list = Promise.withResolvers<void>()
    const { turns, engine, chat, conversations } = await openChat({
      presets: [
        chatPreset('Assistant', { displayPriority: 9, systemPrompt: 'Assist.' }),
        chatPreset('Writer', { systemPrompt: 'Write.' }),
      ],
      others: { models: { models: localModels, checkForChat: async () => [], whenReady: () => list.promise } },
    })
    // With the store gone and its part loading for ever, a local chat that waited for it would
    // never send its request.
    Reflect.deleteProperty(laterStores, 'homeAgent')
    vi.spyOn(parts.channels, 'load').mockReturnValue(new Promise(() => {}))
    void turns.generate('Why?')
    await flushPromises()
    // Two ways to the other preset: applying it to the live settings, or opening a conversation
    // that brings it along.
    if (opened === 'another preset') chat.applyPresetToGlobals('Writer', null)
    else conversations.activeKey = conversations.createConversation({ presetName: 'Writer' })
    await flushPromises()
    list.resolve()
    await flushPromises()
    // The live settings have moved on to the Writer, while the request carries the Assistant's
    // system prompt and is stored under its name.
    expect([chat.systemPrompt, engine.requests]).toMatchObject([
      'Write.',
      [{ systemPrompt: expect.stringContaining('Assist.'), persist: { meta: { presetName: 'Assistant' } } }],
    ])
  },
)

test('what the model does is told from its chunks', async () => {
  const { turns, engine, key, labels } = await openChat()
  void turns.generate('Why?')
  await flushPromises()
  const call = { toolCallId: 'call', toolName: 'browseWeb' }
  // One list plays the whole turn. After each step it notes the label and when the present thought
  // began, or false if the model isn't thinking.
  const seen = (
    ['start', 'reasoning', 'reasoning', 'text', 'reasoning', 'tool', 'result', 'text', 'finish'] as const
  ).map((step, index) => {
    // The clock shows the step's number in seconds, so a start of 1000 or 4000 tells which step
    // began the thought.
    vi.spyOn(Date, 'now').mockReturnValue(1000 * index)
    const id = `part${index}`
    const chunks: Record<typeof step, ZmbxUiMessageChunk[]> = {
      start: [{ type: 'start', messageId: 'a' }],
      reasoning: [
        { type: 'reasoning-start', id },
        { type: 'reasoning-delta', id, delta: '.' },
      ],
      text: [
        { type: 'text-start', id },
        { type: 'text-delta', id, delta: '.' },
      ],
      tool: [{ type: 'tool-input-available', ...call, input: {} }],
      result: [{ type: 'tool-output-available', toolCallId: 'call', output: {} }],
      finish: [{ type: 'finish' }],
    }
    engine.say(key, ...chunks[step])
    return [step, labels().join(), turns.reasoningInProgress && turns.reasoningStartedAt]
  })
  // The second thought follows the first directly and keeps its start of 1000. Text lies between
  // it and the third, which therefore starts anew at 4000. A tool call ends the thinking as well,
  // and its result brings a label until the next text.
  expect(seen).toEqual([
    ['start', 'Processing prompt…', false],
    ['reasoning', '', 1000],
    ['reasoning', '', 1000],
    ['text', '', false],
    ['reasoning', '', 4000],
    ['tool', '', false],
    ['result', 'Processing results…', false],
    ['text', '', false],
    ['finish', '', false],
  ])
})

/**
 * Stands in for downloads that are refused with the given error. A cancellation means that the
 * user declined, and anything else is a failure.
 */
const refusing = (error: unknown) => ({
  downloads: {
    requestDownload: async () => {
      throw error
    },
  },
})
/**
 * Reports the wanted models back as not yet loaded, so a turn has to ask for a download before it
 * can be sent.
 */
const missingModel: Partial<StandIns> = {
  models: {
    models: localModels,
    checkForChat: async (models) => models.map((model) => ({ ...model, model_path: '', already_loaded: false })),
  },
}

// Different reasons for a question not to get through, with one result: no message, nothing
// running, and text and file back with the user. `told` lists the codes that are reported; it is
// empty where the user decided so.
test.each<{ when: string; options?: ChatWindowOptions; stop?: boolean; refuse?: boolean; told: string[] }>([
  {
    when: 'the download is declined',
    told: [],
    options: { others: { ...missingModel, ...refusing(createCancellation()) } },
  },
  {
    when: 'the download fails',
    told: ['inference/preparation-failed'],
    options: { others: { ...missingModel, ...refusing(new Error('no disk')) } },
  },
  {
    when: 'the turn can’t be put together',
    told: [],
    options: {
      others: {
        developerSettings: {
          // Throws when it is read, so the turn breaks while it is being put together and not when
          // the store is made.
          get keepModelsLoaded(): boolean {
            throw new Error('broken')
          },
        },
      },
    },
  },
  { when: 'the main process refuses', refuse: true, told: ['inference/stream-failed'] },
  {
    when: 'what runs the model isn’t installed, at a station where nobody can install it',
    options: {
      services: [service('llamacpp-backend', { isSetUp: false })],
      before: () => {
        // With the settings locked there is no way into the set-up, so the missing backend is
        // reported instead of offered for installation.
        globalThis.__ZMBX_SHARED_USE__ = { ...CLASSROOM_OPTIONS, demoModeLockSettings: true }
      },
    },
    told: ['inference/backend-missing'],
  },
  { when: 'it is stopped in time', stop: true, told: [] },
])('a prompt is back in the field when $when', async ({ options, stop, refuse, told }) => {
  const { turns, host, labels, reports } = await openChat(options)
  if (refuse) host.answer({ 'chat:submitTurn': () => ({ success: false, error: 'Invalid request' }) })
  const attached = { ...image, mediaType: 'audio/wav' }
  turns.fileInput = [attached]
  // Some of these cases reject and others resolve. The test looks at what is left behind, so a
  // rejection is swallowed.
  const turn = turns.generate('Look at this').catch(() => {})
  if (stop) turns.stop()
  await turn
  expect({
    messages: turns.messages,
    busy: turns.processing,
    activities: labels(),
    told: reports().map(({ code }) => code),
  }).toEqual({ messages: [], busy: false, activities: [], told })
  // The order counts. The prompt is seen first, then `restorePrompt` takes it and puts it above
  // what was typed since, with an empty line between, and after that it is gone.
  expect([turns.unsentPrompt, turns.restorePrompt('typed since'), turns.unsentPrompt, turns.fileInput]).toEqual([
    'Look at this',
    'Look at this\n\ntyped since',
    undefined,
    [attached],
  ])
})

test('a model that may look at a window has its eyes before it is asked', async () => {
  const asked: string[][] = []
  // The second of the local models has a separate file for vision. It is marked as downloaded and
  // able to use tools, since without tools it wouldn't be offered the screenshot.
  const models: StandIns['models'] = {
    models: [{ ...localModels[1]!, downloaded: true, supportsToolCalling: true }],
    async checkForChat(wanted) {
      // Notes one list for each check, so the test sees what the two turns asked for separately.
      asked.push(wanted.map(({ repo_id: id }) => id))
      return []
    },
  }
  const presets = [chatPreset('Assistant', { toolsEnabledByDefault: true })]
  const { chat, turns, engine, key, converse } = await openChat({ presets, others: { models } })
  await converse('Why?', 'So.')
  // A window has to be chosen and the tool switched on as well. The first turn ran without either
  // and had no use for the vision file.
  chat.screenshotWindow = { id: '1', name: 'Map' }
  chat.setBuiltinToolEnabled('captureScreenshot', true)
  const turn = turns.generate('Where am I?')
  await flushPromises()
  engine.end(key)
  await turn
  const [model, eyes] = ['own/eyes/eyes.gguf', 'own/eyes/mmproj.gguf']
  // The first turn checks for the model alone; the second also wants the file for vision, before
  // the question is sent.
  expect(asked).toEqual([[model], [model, eyes]])
})

test('the files of a question that waits for its model stay with it', async () => {
  const download = Promise.withResolvers<void>()
  const downloads = { requestDownload: () => download.promise }
  const { turns, engine, key, conversations } = await openChat({ others: { ...missingModel, downloads } })
  const clip = { ...image, mediaType: 'audio/wav' }
  turns.fileInput = [clip]
  const waiting = turns.generate('Listen').catch(() => {})
  await flushPromises()
  conversations.activeKey = conversations.createConversation()
  // From here on no model is missing, so the second question goes through while the first still
  // waits for its download.
  standIn({ models: { models: [], checkForChat: async () => [] } })
  void turns.generate('Something else')
  await flushPromises()
  // One request, and it holds just the second question: neither the waiting one nor its file has
  // slipped in.
  expect(engine.requests.map(({ messages }) => talk(messages as ZmbxUiMessage[]))).toEqual([['user: Something else']])
  download.reject(createCancellation())
  await waiting
  // The first question has failed while another conversation is open, so its file must not turn up
  // in this one's field.
  expect(turns.fileInput).toEqual([])
  conversations.activeKey = key
  // Back in its own conversation the text is restored, and the clip along with it.
  expect([turns.restorePrompt(''), turns.fileInput]).toEqual(['Listen', [clip]])
})

test('a question stays in sight while its model is fetched, and takes the download along when it is stopped', async () => {
  const detachGroup = vi.fn()
  // The download never ends, so nothing but the stop can bring this turn to its end.
  const downloads = { requestDownload: () => new Promise<void>(() => {}), detachGroup }
  const { turns, key } = await openChat({ others: { ...missingModel, downloads } })
  const turn = turns.generate('Why?')
  await flushPromises()
  // While the model is fetched the question is shown as `waitingPrompt`. It isn't a message of the
  // thread yet, so there is nothing to take out if it is given up.
  expect([talk([turns.waitingPrompt!]), turns.messages, detachGroup.mock.calls]).toEqual([['user: Why?'], [], []])
  turns.stop()
  await turn
  // The downloads are grouped under the conversation's key; stopping lets go of the group once.
  expect([turns.waitingPrompt, turns.unsentPrompt, detachGroup.mock.calls]).toEqual([undefined, 'Why?', [[key]]])
})

test('a question is in the draft until the main process has it, as the page may go at any time', async () => {
  const { turns, host, key } = await openChat()
  const drafts: string[] = []
  // Notes the drafts whenever they change, so the test sees the way they took and not just how
  // they ended.
  watch(
    () => turns.unsentPrompts.join(),
    (prompts) => drafts.push(prompts),
  )
  // The main process doesn't answer yet, which holds the turn between being shown and being
  // accepted.
  const reply = Promise.withResolvers<{ success: true; turnId: string }>()
  host.answer({ 'chat:submitTurn': () => reply.promise })
  void turns.generate('Why?')
  await flushPromises()
  // The question is in the thread already and still in the draft. If the page went now, the draft
  // would be what is left of it.
  expect([talk(turns.messages), drafts]).toEqual([['user: Why?'], ['Why?']])
  reply.resolve({ success: true, turnId: 'turn1' })
  await flushPromises()
  // Emitted by hand, since the answer to `chat:submitTurn` was replaced above and the engine knows
  // of no turn.
  host.emit({ type: 'chat-turn-done', conversationKey: key, turnId: 'turn1' })
  await flushPromises()
  host.answer({ 'chat:submitTurn': () => ({ success: false, error: 'Not now' }) })
  await turns.generate('And now?')
  await flushPromises()
  // The draft is emptied when the main process accepts the first question. The second is refused,
  // so it stays.
  expect(drafts).toEqual(['Why?', '', 'And now?'])
})

test('while a first question waits for its model another chat can begin, and the way back is in the history', async () => {
  const download = Promise.withResolvers<void>()
  const downloads = { requestDownload: () => download.promise }
  const { turns, conversations, key } = await openChat({ others: { ...missingModel, downloads } })
  const waiting = turns.generate('Why?').catch(() => {})
  await flushPromises()
  const history = useHistorySessions()
  const listed = () => history.visibleEntries.map((entry) => [entry.id, entry.title, history.canRename(entry)])
  // The first conversation has no message yet, but a question waits in it, so a new one is opened
  // instead of using it again.
  await history.startNew()
  const next = conversations.activeKey
  // The new conversation is the draft. The first is listed under the words of its question and
  // can't be renamed while it has nothing else.
  expect([next === key, history.pinnedDraft?.id, listed()]).toEqual([false, next, [[key, 'Why?', false]]])

  download.reject(createCancellation())
  await waiting
  // Giving up the download doesn't remove it from the list, since the question that came back is
  // still kept there.
  expect(listed()).toEqual([[key, 'Why?', false]])
  await history.select(history.visibleEntries[0]!)
  // Read from left to right: restoring takes the question out, which leaves the conversation
  // empty. So it is no longer listed and is the draft again.
  expect([turns.restorePrompt(''), listed(), history.pinnedDraft?.id]).toEqual(['Why?', [], key])
})

test('a field that still holds the prompt doesn’t get it twice', async () => {
  const { turns, chat } = await openChat()
  chat.selectModel('llamaCPP', 'own/small/small.gguf')
  // The model chosen above has no vision, so a picture makes `generate` refuse before it clears
  // the field.
  turns.fileInput = [image]
  await expect(turns.generate('Look')).rejects.toMatchObject({ code: 'inference/vision-unsupported' })
  // The field differs from the prompt by a space at the end. That counts as the same text, so it
  // comes back unchanged and not doubled.
  expect(turns.restorePrompt('Look ')).toBe('Look ')
})

test('after a stop the words stay, nothing is reported, and the next question waits for the main process', async () => {
  const { turns, engine, key, conversations, reports } = await openChat()
  const asked = useConfirmations()
  const turn = turns.generate('Count')
  await flushPromises()
  // The first four chunks bring the words but not the end, so the turn is stopped in the middle of
  // its answer.
  engine.say(key, ...answerChunks('turn1', 'One, two').slice(0, 4))
  await flushPromises()
  // A question for consent that is open in this conversation is answered with no by the stop, so
  // nobody is left waiting for it.
  const card = asked.request({ conversationKey: key, title: 'May I?', summaryMarkdown: '', origin: 'desktop' })
  turns.stop()
  expect(turns.processing).toBe(false)
  expect(await card).toBe(false)
  await turn
  const next = turns.generate('Go on')
  await flushPromises()
  // For the user the first turn is over, but the main process hasn't ended it. Until then the
  // second question stays here.
  expect(engine.requests).toHaveLength(1)
  const usage = { inputTokens: 5, outputTokens: 2 }
  // Text that comes after the stop is dropped, whereas the metadata behind it is still taken: the
  // tokens were used either way. That is why the answer ends with "One, two" and yet has its
  // usage.
  engine.say(key, { type: 'text-delta', id: 'text', delta: ' late' })
  engine.say(key, { type: 'message-metadata', messageMetadata: { usage } }, { type: 'abort' })
  engine.end(key)
  await flushPromises()
  // Looks at the live thread and at the list of conversations, because the late metadata has to
  // reach both.
  for (const messages of [turns.messages, conversations.conversationList[key]])
    expect(messages?.[1]?.metadata).toMatchObject({ timestamp: 1, usage })
  engine.say(key, ...answerChunks('turn2', 'Three'))
  engine.end(key)
  await next
  expect(talk(turns.messages)).toEqual(['user: Count', 'assistant: One, two', 'user: Go on', 'assistant: Three'])
  expect(reports()).toEqual([])
})

test('documents that are ticked while a question waits for the last turn to end are stored with it, later ones after it', async () => {
  const { turns, engine, key, conversations, saved } = await openChat()
  const first = turns.generate('Count')
  await flushPromises()
  // Stopped but not ended, which is what keeps the next question waiting.
  turns.stop()
  await first
  void turns.generate('Go on')
  await flushPromises()
  // Ticked after the question was asked but before it is sent, so the request has to bring it.
  conversations.setThreadRagHashes(key, ['plans'])
  // Ends the first turn, and with that the second request goes out.
  engine.end(key)
  await flushPromises()
  expect(engine.requests[1]?.persist).toEqual({
    meta: { presetName: 'Assistant', variant: null, kind: 'main' },
    ragHashes: ['plans'],
    lastMainKey: key,
  })
  // The second turn is running by now and its request can't be changed any more, so this has to be
  // stored separately.
  conversations.setThreadRagHashes(key, ['notes'])
  const { length } = saved
  engine.end(key)
  await flushPromises()
  // One save after the turn, with the later documents. The count starts before the end, so earlier
  // saves don't matter.
  expect(saved.slice(length).map(({ ragHashes }) => ragHashes)).toEqual([['notes']])
})

test('a second question to a running turn is refused and given back, and the turn goes on', async () => {
  const { turns, engine, key, reports } = await openChat()
  const first = turns.generate('One')
  await flushPromises()
  // Resolves although it is refused: the refusal is reported and the text given back, and the turn
  // that runs isn't touched.
  await turns.generate('Two')
  expect([reports()[0]?.userMessage, turns.processing, turns.unsentPrompt]).toEqual([
    'Generation failed: A chat turn is already running for this conversation',
    true,
    'Two',
  ])
  engine.say(key, ...answerChunks('turn1', 'Yes'))
  engine.end(key)
  await first
  expect([talk(turns.messages), turns.processing]).toEqual([['user: One', 'assistant: Yes'], false])
})

test('conversations don’t disturb each other', async () => {
  const { turns, engine, key, conversations, reports, converse } = await openChat()
  // Lies in the field of the conversation that is open here. The question from elsewhere must
  // leave it there and go without it.
  turns.fileInput = [{ ...image, mediaType: 'audio/wav' }]
  const remote = conversations.createConversation({ kind: 'homeAgent' })
  const there = turns.generate('From the phone', { conversationKey: remote })
  await flushPromises()
  // The other conversation has a turn, yet nothing is running in this one: `processing` speaks of
  // the active conversation.
  expect([turns.processing, turns.fileInput.length, engine.requests[0]?.messages[0]?.parts]).toEqual([
    false,
    1,
    [{ type: 'text', text: 'From the phone' }],
  ])
  const here = turns.generate('From the desk')
  await flushPromises()
  turns.stop()
  await here
  // A stop here doesn't silence a failure there, which is told only to whoever asked.
  engine.say(remote, { type: 'error', errorText: 'vk::DeviceLost: ErrorDeviceLost' })
  engine.end(remote)
  await there
  // The one report is silent, since nobody at this window asked. The stop here reports nothing.
  expect(reports()).toEqual([
    {
      code: 'inference/stream-failed',
      surface: 'silent',
      userMessage: expect.stringMatching(/^Generation failed: vk::DeviceLost: ErrorDeviceLost\. The GPU was reset/),
    },
  ])
  // The error isn't shown in the active conversation. Whoever asked fetches it by its key, and it
  // can be fetched once: the second time there is none.
  expect([turns.error, turns.consumeTurnError(remote)?.code, turns.consumeTurnError(remote)]).toEqual([
    undefined,
    'inference/stream-failed',
    undefined,
  ])
  engine.end(key)
  await converse('Still there?', 'Yes', remote)
  // The question that failed stays in the thread without an answer, and the next one follows it.
  expect(talk(turns.getMessagesForKey(remote))).toEqual([
    'user: From the phone',
    'user: Still there?',
    'assistant: Yes',
  ])
})

test('an answer is redone from its question; a refusal brings the old one back', async () => {
  const { turns, engine, key, host, converse, conversations, saved } = await openChat()
  await converse('One', 'Yes')
  // Takes the id of the answer, and the thread is sent up to the question before it.
  const again = turns.regenerate('turn1-assistant')
  await flushPromises()
  expect([engine.requests[1]?.trigger, talk(engine.requests[1]?.messages)]).toEqual([
    'regenerate-message',
    ['user: One'],
  ])
  // Whatever is stored before the new answer is there.
  conversations.renameConversationTitle(key, 'Numbers')
  // The new answer has no word yet, so a save in between still holds the old one. If the page went
  // now, nothing would be lost.
  expect(talk(saved.at(-1)?.messages as ZmbxUiMessage[])).toEqual(['user: One', 'assistant: Yes'])
  engine.say(key, ...answerChunks('turn2', 'No'))
  engine.end(key)
  await again
  expect(talk(turns.messages)).toEqual(['user: One', 'assistant: No'])
  host.answer({ 'chat:submitTurn': () => ({ success: false, error: 'no' }) })
  // The main process refuses, and the answer that was to be replaced is back in its place.
  await turns.regenerate('turn2-assistant')
  expect(talk(turns.messages)).toEqual(['user: One', 'assistant: No'])
})

test.each(['stopped', 'failed'])('an answer comes back when the new one is %s before its first word', async (how) => {
  const { turns, engine, key, converse, saved } = await openChat()
  await converse('One', 'Yes')
  const again = turns.regenerate('turn1-assistant')
  await flushPromises()
  const thought = { id: 'thought' }
  // The new answer has a thought but no text. Thoughts alone don't count as an answer, so the old
  // one isn't given up for them.
  engine.say(
    key,
    answerChunks('turn2')[0]!,
    { type: 'reasoning-start', ...thought },
    { type: 'reasoning-delta', ...thought, delta: 'Hm.' },
  )
  await flushPromises()
  if (how === 'stopped') turns.stop()
  else engine.say(key, { type: 'error', errorText: 'no memory' })
  engine.end(key)
  await again
  await flushPromises()
  // Expected in the thread and in the last save alike, so the old answer is also there after a
  // reload.
  const kept = ['user: One', 'assistant: Yes']
  expect([talk(turns.messages), talk(saved.at(-1)?.messages as ZmbxUiMessage[])]).toEqual([kept, kept])
})

test('a whole answer comes back when the new one breaks off, and the reason is told', async () => {
  const { turns, engine, key, converse, saved } = await openChat()
  await converse('One', 'Yes')
  const told = vi.spyOn(toast, 'error')
  const again = turns.regenerate('turn1-assistant')
  await flushPromises()
  // The new answer has words already when it fails, but half an answer doesn't replace a whole
  // one.
  engine.say(key, ...answerChunks('turn2', 'No, b').slice(0, 3), { type: 'error', errorText: 'The line is dead' })
  engine.end(key)
  await again
  const kept = ['user: One', 'assistant: Yes']
  expect([talk(turns.messages), talk(saved.at(-1)?.messages as ZmbxUiMessage[])]).toEqual([kept, kept])
  // Told in passing, and once: with the old answer back, nothing in the thread would show that the
  // attempt failed.
  expect(told.mock.calls).toEqual([['Generation failed: The line is dead']])
})

// `deleted` is the place of the message that is removed. At that moment the thread is One, Yes,
// Two and the new answer. Removing an answer takes its question along: -1 leaves One and Yes, and
// 1 leaves Two and the new No.
test.each([
  ['it is deleted', -1, ['user: One', 'assistant: Yes']],
  ['an earlier one is deleted', 1, ['user: Two', 'assistant: No']],
])('an answer that is written anew leaves no old one behind when %s meanwhile', async (_, deleted, left) => {
  const { turns, engine, key, converse } = await openChat()
  await converse('One', 'Yes')
  await converse('Two', 'Yes')
  const again = turns.regenerate('turn2-assistant')
  await flushPromises()
  engine.say(key, ...answerChunks('turn3', 'No').slice(0, 4))
  // Happens while the old answer is set aside for the case of a failure. It must not be put back
  // into a thread that has changed since.
  turns.removeMessage(turns.messages!.at(deleted)!.id)
  engine.end(key)
  await again
  expect(talk(turns.messages)).toEqual(left)
})

test('a model that is stopped in a pause after its last thought has thought until then', async () => {
  const { turns, engine, key } = await openChat()
  const turn = turns.generate('One')
  await flushPromises()
  // The last piece of thought says that it ended at 1001, as nothing had come after it at that
  // time.
  const providerMetadata = { zmbx: { reasoningStarted: 1000, reasoningFinished: 1001 } }
  engine.say(
    key,
    answerChunks('turn1')[0]!,
    { type: 'reasoning-start', id: 'thought' },
    { type: 'reasoning-delta', id: 'thought', delta: 'Hm.', providerMetadata },
  )
  await flushPromises()
  // The stop comes at 4800. The pause since 1001 was thinking too, so the end of the thought is
  // moved to the moment of the stop.
  const now = vi.spyOn(Date, 'now').mockReturnValue(4800)
  turns.stop()
  engine.end(key)
  await turn
  now.mockRestore()
  expect(turns.messages!.at(-1)!.parts.at(-1)).toMatchObject({
    providerMetadata: { zmbx: { reasoningStarted: 1000, reasoningFinished: 4800 } },
  })
})

test("a failure is told in the user's language, above the prompt and in passing", async () => {
  const { turns, engine, key, reports } = await openChat()
  showLanguage({ CHAT_FAILED_NO_ANSWER: 'Nichts.' })
  const turn = turns.generate('One')
  await flushPromises()
  // Brings an English text and a code. The code decides what is shown, so the text in the user's
  // language wins.
  engine.say(key, { type: 'error', errorText: 'Nothing.', coded: { code: 'answer/none' } })
  engine.end(key)
  await turn
  // Both are read before the language is set back, and the comparison comes last, so a failing
  // test doesn't leave its language to the next.
  const told = [turns.error, reports()[0]?.userMessage]
  showLanguage(null)
  expect(told).toEqual(['Nichts.', 'Generation failed: Nichts.'])
})

test('a prompt that got no word of an answer can be asked again, or goes alone', async () => {
  const { turns, engine, key, converse, conversations } = await openChat()
  await converse('One', 'Yes')
  const turn = turns.generate('Two')
  await flushPromises()
  // The first two chunks hold no word, so the failure leaves the question without an answer
  // instead of with an empty one.
  engine.say(key, ...answerChunks('turn2').slice(0, 2), { type: 'error', errorText: 'The server fell over' })
  engine.end(key)
  await turn
  const prompt = turns.messages!.at(-1)!
  const before = ['user: One', 'assistant: Yes']
  expect([talk(turns.messages), talk(conversations.conversationList[key]), turns.error]).toEqual([
    [...before, 'user: Two'],
    [...before, 'user: Two'],
    'The server fell over',
  ])

  // Given the id of a question, `regenerate` sends the thread up to and including it. There is no
  // answer to replace.
  const again = turns.regenerate(prompt.id)
  await flushPromises()
  expect(talk(engine.requests.at(-1)?.messages)).toEqual([...before, 'user: Two'])
  turns.stop()
  engine.end(key)
  await again
  // The question has no answer below it and goes alone; the exchange before it stays. The error
  // belonged to it and goes too.
  turns.removeMessage(prompt.id)
  expect([talk(turns.messages), turns.error]).toEqual([before, undefined])
})

test.each([
  ['notInstalled', 'is not installed'],
  ['installing', 'is still being installed'],
] as const)('without the program that runs its model a question leads to set-up: %s', async (status, state) => {
  const { turns, chat, conversations } = await openChat({
    services: [service('llamacpp-backend', { isSetUp: false, status })],
  })
  const openSetup = vi.fn()
  pretend(useSetupWizard(), { openWizard: openSetup })
  // Resolves instead of rejecting, since the dialog already tells the user what is wrong, and the
  // words are kept for a second try.
  await turns.generate('Why?')
  const dialog = useDialogStore()
  expect([dialog.warning?.message, turns.unsentPrompt, chat.isPreparingBackend]).toEqual([
    `Llama.cpp - GGUF ${state}, and this chat needs it. Do you want to open the Zembrix Setup?`,
    'Why?',
    false,
  ])
  // The set-up opens with the yes and not before.
  dialog.answerWarning(true)
  expect(openSetup).toHaveBeenCalledOnce()
  // Who asks from elsewhere is told there.
  const conversationKey = conversations.createConversation({ kind: 'homeAgent' })
  // A question for a conversation elsewhere rejects, silently for this window, so its caller can
  // tell the one who asked. No dialog opens here.
  await expect(turns.generate('Why?', { conversationKey })).rejects.toMatchObject({ surface: 'silent' })
  expect(dialog.warning).toBeNull()
})

test('what the user changes during a turn is stored after it, since the turn stores the thread as it was', async () => {
  const { turns, engine, key, saved, conversations, converse } = await openChat()
  await converse('One', 'Yes')
  await converse('Two', 'Yes')
  const turn = turns.generate('Three')
  await flushPromises()
  turns.removeMessage('turn1-assistant')
  conversations.renameConversationTitle(key, 'Numbers')
  // Counted after both changes, so the difference below is what the end of the turn stores: one
  // save that holds them together.
  const before = saved.length
  engine.say(key, ...answerChunks('turn3', 'No'))
  engine.end(key)
  await turn
  await flushPromises()
  // With the first answer its question has gone as well, while the new exchange stands at the end.
  const final = ['user: Two', 'assistant: Yes', 'user: Three', 'assistant: No']
  expect([talk(turns.messages), saved.length - before, talk(saved.at(-1)?.messages as ZmbxUiMessage[])]).toEqual([
    final,
    1,
    final,
  ])
  // The title lies in the metadata of the first message. That message was removed, so the title
  // has moved to the one that is first now.
  expect(saved.at(-1)?.messages[0]).toMatchObject({ metadata: { conversationTitle: 'Numbers' } })
  // An id that is in no message changes nothing.
  turns.removeMessage('nobody')
  // A question is removed by itself, and the answer below it stays: just the first entry is
  // missing from the list.
  turns.removeMessage(turns.messages![0]!.id)
  expect(talk(turns.messages)).toEqual(final.slice(1))
  // The name stays, though it lay on what is gone.
  expect(turns.messages![0]).toMatchObject({ metadata: { conversationTitle: 'Numbers' } })
})

test('a question that waits for its model goes on when the answer above it is deleted', async () => {
  const { turns, engine, converse, key } = await openChat()
  await converse('One', 'Yes')
  // Holds the second question at the check for its model, while the thread above it can still be
  // changed.
  const downloads = Promise.withResolvers<[]>()
  standIn({ models: { models: localModels, checkForChat: () => downloads.promise } })
  void turns.generate('Two')
  await flushPromises()
  // Takes the first answer and its question, so the thread is empty when the waiting question goes
  // on.
  turns.removeMessage(turns.messages!.at(-1)!.id)
  downloads.resolve([])
  await flushPromises()
  expect([talk(turns.messages), turns.unsentPrompt, engine.turnIdOf(key)]).toEqual([['user: Two'], undefined, 'turn2'])
})

test('what was deleted or cleared during its turn doesn’t come back', async () => {
  const { turns, engine, key, conversations, host, saved } = await openChat()
  const other = conversations.createConversation({ presetName: 'Assistant' })
  const removeAnswer = () => turns.removeMessage(turns.messages!.at(-1)!.id)
  // Three ways to get rid of what a running turn says, one after the other on the same
  // conversation. Deleting has to come last, since the others still need the conversation.
  for (const end of [removeAnswer, conversations.clearConversation, conversations.deleteConversation]) {
    void turns.generate('One')
    await flushPromises()
    engine.say(key, ...answerChunks(engine.turnIdOf(key)!, 'Yes').slice(0, 4))
    end(key)
    await flushPromises()
    // The main process still sends a word before it ends. Nothing may be written back by it.
    engine.say(key, { type: 'text-delta', id: 'text', delta: 'more' })
    engine.end(key)
    await flushPromises()
    // A deleted conversation has no list at all and counts as empty here. The last save under its
    // key must hold no messages either, or they would return with the next start.
    expect([conversations.conversationList[key] ?? [], saved.findLast(({ id }) => id === key)?.messages]).toEqual([
      [],
      [],
    ])
  }
  // Each of the three rounds has cancelled its turn in the main process, and after the deletion
  // the other conversation is the active one.
  expect([conversations.activeKey, host.callsOf('chat:cancelTurn').length, turns.messages]).toEqual([other, 3, []])
})

test.each([
  ['takes its place', answerChunks('again', 'No').slice(2), 'assistant: No'],
  ['leaves the old one when it fails', [{ type: 'error' as const, errorText: 'no memory' }], 'assistant: Yes'],
])('after a reload the new answer to a prompt that was asked again %s', async (_, rest, answer) => {
  // As it was stored: the prompt still has its old answer, because the new one wasn't finished
  // when the page went.
  const messages: ZmbxUiMessage[] = [
    { id: 'u1', role: 'user', parts: [{ type: 'text', text: 'One' }] },
    { id: 'old', role: 'assistant', parts: [{ type: 'text', text: 'Yes' }] },
  ]
  // The first two chunks are what the turn had sent before the reload; `rest` in the table is what
  // follows them.
  const turn = { turnId: 'again', chunks: answerChunks('again').slice(0, 2) }
  const { turns, host, conversations } = await openChat({
    answers: {
      'kernel:getSnapshot': () => kernelSnapshot({ chatTurns: [{ conversationKey: '100', promptId: 'u1', ...turn }] }),
      'chat:resumeTurn': () => ({ success: true, active: true, ...turn, sequence: 0 }),
      'conversations:bootstrap': () => ({
        status: 'ok',
        lastMainKey: null,
        threads: [{ id: '100', meta: null, ragHashes: [], messages }],
      }),
    },
  })
  conversations.activeKey = '100'
  await flushPromises()
  // The running turn names `u1` as its prompt, so its still empty answer stands in place of the
  // old one and not behind it.
  expect(talk(turns.messages)).toEqual(['user: One', 'assistant: '])
  for (const chunk of rest) host.emit({ type: 'chat-chunk', conversationKey: '100', turnId: 'again', chunk })
  host.emit({ type: 'chat-turn-done', conversationKey: '100', turnId: 'again' })
  await flushPromises()
  // With text the new answer stays. With an error before the first word the old one returns, also
  // across a reload.
  expect(talk(turns.messages)).toEqual(['user: One', answer])
})

test('after a reload a running turn goes on behind its history, and one that ended meanwhile is read again', async () => {
  const said = (id: string, role: 'user' | 'assistant', text: string): ZmbxUiMessage => ({
    id,
    role,
    parts: [{ type: 'text', text }],
  })
  const thread = [said('u1', 'user', 'One'), said('a1', 'assistant', 'Yes'), said('u2', 'user', 'Two')]
  const chunks = answerChunks('live', 'Half').slice(0, 4)
  // Tells the first reading of the conversations from the second. By the second, the turn that
  // ended meanwhile has its answer in the store.
  let isReadAgain = false
  const { turns, host, conversations } = await openChat({
    answers: {
      'kernel:getSnapshot': () =>
        kernelSnapshot({
          chatTurns: ['live', 'ended'].map((turnId) => ({ conversationKey: turnId, turnId, promptId: 'u2', chunks })),
        }),
      'chat:resumeTurn': (key) =>
        key === 'live'
          ? { success: true, active: true, turnId: 'live', chunks, sequence: 7 }
          : { success: true, active: false },
      'conversations:bootstrap'() {
        const messages = isReadAgain ? [...thread, said('ended-assistant', 'assistant', 'Done')] : thread
        isReadAgain = true
        return {
          status: 'ok',
          lastMainKey: null,
          threads: ['ended', 'live'].map((id) => ({ id, meta: null, ragHashes: [], messages })),
        }
      },
    },
  })
  conversations.activeKey = 'live'
  await flushPromises()
  // The history comes first, and the answer is put together behind it from the chunks that the
  // main process had kept.
  expect([turns.processing, talk(turns.messages)]).toEqual([
    true,
    ['user: One', 'assistant: Yes', 'user: Two', 'assistant: Half'],
  ])
  // Carries number 7, the one up to which the resumed turn has already handed over its chunks. It
  // is therefore contained in them and must not be written a second time.
  host.emit(
    {
      type: 'chat-chunk',
      conversationKey: 'live',
      turnId: 'live',
      chunk: { type: 'text-delta', id: 'text', delta: ' twice' },
    },
    7,
  )
  host.emit({
    type: 'chat-chunk',
    conversationKey: 'live',
    turnId: 'live',
    chunk: { type: 'text-delta', id: 'text', delta: ' and half' },
  })
  host.emit({ type: 'chat-turn-done', conversationKey: 'live', turnId: 'live' })
  await flushPromises()
  // The chunk with the old number is left out, so the answer reads "Half and half". The other
  // conversation has its answer from the second reading, without any chunk.
  expect([
    turns.processing,
    talk(conversations.conversationList.live).at(-1),
    talk(turns.getMessagesForKey('ended')).at(-1),
  ]).toEqual([false, 'assistant: Half and half', 'assistant: Done'])
})

test('after a reload a turn of a conversation that was deleted brings nothing back', async () => {
  // The snapshot knows a turn of conversation 100, but the stored list is empty: it was deleted
  // while the turn ran.
  const { conversations, key } = await openChat({
    answers: {
      'kernel:getSnapshot': () =>
        kernelSnapshot({ chatTurns: [{ conversationKey: '100', turnId: 'ends', chunks: [] }] }),
    },
  })
  expect(Object.keys(conversations.conversationList)).toEqual([key])
})

test('after a reload the running turn is stopped, and the next question stays in sight', async () => {
  const messages: ZmbxUiMessage[] = [{ id: 'u1', role: 'user', parts: [{ type: 'text', text: 'One' }] }]
  const stored = {
    status: 'ok' as const,
    lastMainKey: null,
    threads: [{ id: '100', meta: null, ragHashes: [], messages }],
  }
  // The conversation is read again after its turn has ended. Holding that reading gives the next
  // question time to come first.
  const readAgain = Promise.withResolvers<typeof stored>()
  const turn = { turnId: 'live', chunks: answerChunks('live').slice(0, 2) }
  const { turns, host, conversations } = await openChat({
    answers: {
      'kernel:getSnapshot': () => kernelSnapshot({ chatTurns: [{ conversationKey: '100', promptId: 'u1', ...turn }] }),
      'chat:resumeTurn': () => ({ success: true, active: true, ...turn, sequence: 0 }),
      'conversations:bootstrap': () => stored,
    },
  })
  conversations.activeKey = '100'
  // Replaced just now, so that the window opened with the stored thread and the next reading is
  // the one that waits.
  host.answer({ 'conversations:bootstrap': () => readAgain.promise })
  turns.stop()
  host.emit({ type: 'chat-turn-done', conversationKey: '100', turnId: 'live' })
  await flushPromises()
  void turns.generate('Two')
  await flushPromises()
  // What is read now dates from before the second question. It must not overwrite the thread, or
  // the question would disappear from sight.
  readAgain.resolve(stored)
  await flushPromises()
  expect(talk(turns.messages)).toEqual(['user: One', 'user: Two'])
})

test('an older conversation is read when it is opened or named; one that can’t be read stays closed', async () => {
  // Runs idle work at once, so the test doesn't depend on when the page would be idle.
  vi.stubGlobal('requestIdleCallback', (run: () => void) => run())
  const said = (id: string, text: string): ZmbxUiMessage => ({
    id,
    role: id.startsWith('u') ? 'user' : 'assistant',
    parts: [{ type: 'text', text }],
  })
  const messages = [said('u1', 'One'), said('a1', 'Yes'), said('u2', 'Two'), said('a2', 'No')]
  // An outline has the first message whole and the last without its parts: enough for a title, but
  // not for showing or continuing the talk.
  const outline = (id: string) => ({
    ...{ id, meta: null, ragHashes: [], isOutline: true as const },
    messages: [messages[0]!, { ...messages[3]!, parts: [] }],
  })
  const { turns, engine, conversations, key, converse, saved } = await openChat({
    answers: {
      'conversations:bootstrap': (from) =>
        from === null
          ? { status: 'ok', lastMainKey: null, threads: [], earlier: '3' }
          : { status: 'ok', lastMainKey: null, threads: ['1', '2', '3'].map(outline) },
      'conversations:readMessages': (id) =>
        id === '3' ? { success: false, error: 'Damaged' } : { success: true, messages },
    },
  })
  // The first reading gave no threads, just the place from which earlier ones can be had. This
  // fetches the three outlines.
  await conversations.loadEarlier()
  const history = useHistorySessions()
  const find = (id: string) => history.entries.find((entry) => entry.id === id)!
  await history.select(find('3'))
  // Conversation 3 can't be read, so the one that was open stays open and the reason is told.
  expect([conversations.activeKey, useErrors().recentErrors[0]?.userMessage]).toEqual([key, 'Damaged'])

  await history.select(find('1'))
  await flushPromises()
  const whole = ['user: One', 'assistant: Yes', 'user: Two', 'assistant: No']
  expect(talk(turns.messages)).toEqual(whole)
  await converse('Three', 'Maybe', '1')
  // The request holds the four messages that were read and the new question, not the two of the
  // outline.
  expect(talk(engine.requests[0]?.messages)).toEqual([...whole, 'user: Three'])

  // What was only read leaves the page a minute later, and comes back.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await history.select(find('2'))
  await flushPromises()
  // Opening another conversation is what lets number 2 go; the one on screen has to keep its
  // messages.
  conversations.addNewConversation()
  await flushPromises()
  // Exactly the minute, with a clock of its own so that the test needn't wait for it.
  vi.advanceTimersByTime(60_000)
  const left = talk(conversations.conversationList['2'])
  await history.select(find('2'))
  await flushPromises()
  // `left` is what remained after the minute, the outline with its empty answer. Opening it again
  // has read the four messages anew.
  expect([left, talk(turns.messages)]).toEqual([['user: One', 'assistant: '], whole])
  // Conversation 1 was left as well, but it had a turn in this window: four messages and two new
  // ones make six, and they stay.
  expect(talk(conversations.conversationList['1']), 'it has gone on').toHaveLength(6)
  vi.useRealTimers()

  history.rename(find('2'), 'Numbers')
  await flushPromises()
  // The save under the new name holds the whole talk. Storing the outline in its place would lose
  // the two messages in the middle.
  expect([find('2').title, talk(saved.at(-1)?.messages as ZmbxUiMessage[])]).toEqual(['Numbers', whole])

  // Where only outlines are left, the next question gets a conversation of its own.
  for (const gone of [key, '2', '1']) conversations.deleteConversation(gone)
  // Conversation 3 is still there as an outline, yet it isn't opened in place of the deleted ones:
  // the active conversation is an empty one.
  expect(conversations.activeConversation).toEqual([])
  conversations.setThreadRagHashes('3', ['h'])
  // Its documents can be stored without reading it. The save is marked as an outline, which tells
  // it from one that brings the whole thread.
  expect(saved.at(-1)).toMatchObject({ id: '3', isOutline: true })
})
