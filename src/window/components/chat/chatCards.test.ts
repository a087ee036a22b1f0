/*
 * Checks what the cards of a chat say and do: reasoning, tool calls, web traces, speech clips,
 * questions, the activity line and the row above the prompt. Tables feed the pure helpers and
 * simple cards one input per row, while longer tests mount a card, click it and compare its whole
 * text. `text()` joins neighbouring elements without a space, which is why expected strings such
 * as `a.wavCompleted` run together. Tests that touch stores or the host set up a fresh window
 * before they mount anything.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toolLabel } from '../../lib/tools/toolLabel.ts'
import { useActivities } from '../../store/activities.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { useConfirmations } from '../../store/confirmations.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { chatPreset } from '../../testing/presets.ts'
import { service } from '../../testing/services.ts'
import { quietStores, standIn } from '../../testing/standIns.ts'
import ChatActivityIndicator from './ChatActivityIndicator.vue'
import ChatConfirmation from './ChatConfirmation.vue'
import ChatMcpToolDisplay from './ChatMcpToolDisplay.vue'
import ChatReasoningDisplay from './ChatReasoningDisplay.vue'
import ChatToolDisplay from './ChatToolDisplay.vue'
import ChatTtsToolResult from './ChatTtsToolResult.vue'
import ChatWebBrowseDisplay from './ChatWebBrowseDisplay.vue'
import PromptStatusBar from './PromptStatusBar.vue'
import { classifyInferenceDevice, shortModelName } from './statusBar.ts'
import { mcpToolName, mcpToolState, payloadText, streamedSize, toolState, toolSubject } from './toolCard.ts'
import type { WebBrowseEntry } from './webBrowse.ts'

// Only the date and intervals are faked, so `flushPromises` still has real scheduling to wait on.
// Each test starts at 10,000 ms, and the live durations below are counted from there.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'], now: 10_000 }))
afterEach(() => void vi.useRealTimers())

// A finished block counts from start to end: 66,430 − 1000 is 65,430 ms, so 65.4 seconds, and an
// equal start and end still say 0.0. A live block counts from the later of its two starts: with
// 1000 and 9500 it says 0.5 at 10,000. Once finished, `liveStartedAt` no longer matters.
test.each([
  [{}, 'Reasoning trace'],
  [{ startedAt: 1000 }, 'Reasoning trace'],
  [{ startedAt: 1000, finishedAt: 66_430 }, 'Done Reasoning after 65.4 seconds'],
  [{ startedAt: 1000, finishedAt: 1000 }, 'Done Reasoning after 0.0 seconds'],
  [{ streaming: true }, 'Reasoning…'],
  [{ streaming: true, startedAt: 9000, liveStartedAt: 0 }, 'Reasoning for 1.0 seconds'],
  [{ streaming: true, startedAt: 1000, liveStartedAt: 9500 }, 'Reasoning for 0.5 seconds'],
  [{ startedAt: 1000, finishedAt: 2000, liveStartedAt: 9500 }, 'Done Reasoning after 1.0 seconds'],
])('a block with %j says "%s"', (props, text) => {
  expect(mount(ChatReasoningDisplay, { props }).text()).toBe(text)
})

test("a picture that a server's tool sends is seen when its card is opened, not read", async () => {
  const data = 'A'.repeat(600)
  // The picture sits inside `structuredContent`, the same place where `mcpToolState` looks for a
  // nested `isError`.
  const output = { isError: false, structuredContent: { content: [{ type: 'image', data, mimeType: 'image/png' }] } }
  const part = { type: 'dynamic-tool', toolName: 'mcp__a__shoot', toolCallId: '1', state: 'output-available', output }
  const card = mount(ChatMcpToolDisplay, { props: { part, state: part.state } })
  await card.get('button').trigger('click')
  // The data has to reach the image's source and must not also appear as letters in the printed
  // payload.
  expect([card.get('img').attributes('src'), card.text().includes(data)]).toEqual([
    `data:image/png;base64,${data}`,
    false,
  ])
})

test('the clock of a live block runs until it ends, and what was opened stays open', async () => {
  // The live start equals the faked present, so the clock begins at zero.
  const view = mount(ChatReasoningDisplay, { props: { text: '**So**', streaming: true, liveStartedAt: 10_000 } })
  // While the block is closed its text isn't rendered at all, so the click below is what brings it
  // in.
  expect(view.find('.markdown').exists()).toBe(false)
  await view.get('button').trigger('click')
  // Moves the faked date to 10,300 and fires the intervals due by then; the flush after it lets
  // Vue draw the new text.
  vi.advanceTimersByTime(300)
  await flushPromises()
  expect(view.get('button').text()).toBe('Reasoning for 0.3 seconds')
  await view.setProps({ streaming: false, startedAt: 10_000, finishedAt: 10_300 })
  // The same mounted card goes from live to finished, so the open state has to survive the change
  // of props. A timer count of 0 proves that the interval was cleared when the block ended.
  expect([view.get('button').text(), view.get('.markdown').html(), vi.getTimerCount()]).toEqual([
    'Done Reasoning after 0.3 seconds',
    expect.stringContaining('So</strong>'),
    0,
  ])
})

// The helpers run while this table is built, before any hook, so one that throws fails the whole
// file and not a single row. A path of one space is still chosen and then trimmed to nothing,
// whereas an empty path lets `command` take over. The rows at 72 and 73, 199 and 200, and 9999 and
// 10,000 characters pin both sides of each limit.
test.each([
  [toolSubject({ path: ' ', command: 'ls' }), ''],
  [toolSubject({ path: '', command: 'ls\n  -a ' }), 'ls -a'],
  [toolSubject({ query: 'x'.repeat(72) }), 'x'.repeat(72)],
  [toolSubject({ query: 'x'.repeat(73) }), `${'x'.repeat(72)}…`],
  [toolSubject(['path']), ''],
  [streamedSize('input-streaming', { a: 'x'.repeat(199), b: 5 }), ''],
  [streamedSize('input-streaming', { a: 'x'.repeat(100), b: 'y'.repeat(100) }), '200 chars'],
  [streamedSize('input-streaming', { a: 'x'.repeat(9999) }), `${(9999).toLocaleString()} chars`],
  [streamedSize('input-streaming', { a: 'x'.repeat(10_000) }), '9.8K chars'],
  [streamedSize('input-available', { a: 'x'.repeat(10_000) }), ''],
  [mcpToolName('mcp__files__read__all'), 'files MCP - read__all'],
  [mcpToolName('mcp__files'), 'unknown MCP - mcp__files'],
  [mcpToolName('read'), 'read'],
  [payloadText({ a: 1 }), '{\n  "a": 1\n}'],
  [payloadText(undefined), ''],
  [toolLabel('tool-media'), 'media'],
  [toolLabel('mcp__files__read'), 'files: read'],
  [toolLabel('bash'), 'bash'],
  [shortModelName('org/repo/model.Q4_K_M.GGUF'), 'model.Q4_K_M'],
  [shortModelName('Karvex/Qwen-int4-kx'), 'Qwen-int4-kx'],
])('%s is what a card says: %s', (text, expected) => {
  expect(text).toBe(expected)
})

test('a structure that contains itself is shown as plain text', () => {
  const loop: Record<string, unknown> = {}
  // `JSON.stringify` throws on a cycle, so this reaches the fallback in `payloadText`.
  loop.loop = loop
  expect(payloadText(loop)).toBe('[object Object]')
})

test('the two cards name the states of a call in their own words', () => {
  const states = ['input-streaming', 'input-available', 'output-available', 'output-error', 'output-denied']
  // The cards differ only before a result is there: an MCP call whose arguments still stream in
  // already says Running, and then Queued. A denied call has no wording in either card and shows
  // its raw state.
  expect(states.map((state) => [toolState(state).text, mcpToolState(state).text])).toEqual([
    ['Preparing', 'Running'],
    ['Running', 'Queued'],
    ['Completed', 'Completed'],
    ['Failed', 'Failed'],
    ['output-denied', 'output-denied'],
  ])
  // A server may report failure on the result itself or inside `structuredContent`; either one
  // outweighs the state `output-available`.
  const answers = [{ isError: true }, { isError: false, structuredContent: { isError: true } }, { isError: false }]
  expect(answers.map((answer) => mcpToolState('output-available', answer).text)).toEqual([
    'Failed',
    'Failed',
    'Completed',
  ])
  // For the other card, `ok: false` and `details.failed` both mean failure, while a plain string
  // has nothing that could report one and counts as completed.
  const told = [{ ok: false, message: 'No' }, { content: [], details: { failed: true } }, { ok: true }, 'Hello']
  expect(told.map((answer) => toolState('output-available', answer).text)).toEqual([
    'Failed',
    'Failed',
    'Completed',
    'Completed',
  ])
})

// The second row has output before the marker, so a stop must be recognised at the end of a longer
// text too. An ordinary error must stay Failed.
test.each([
  ['Tool call did not complete (interrupted).', 'Stopped'],
  ['one\n\nCommand aborted', 'Stopped'],
  ['No such file', 'Failed'],
])('a call that ended with "%s" says "%s"', (errorText, said) => {
  const part = { type: 'tool-bash', toolCallId: '1', state: 'output-error', errorText }
  // Both cards get the same part, so the two can't drift apart in how they tell a stop from a
  // failure.
  for (const card of [ChatToolDisplay, ChatMcpToolDisplay]) {
    expect(mount(card, { props: { part, state: part.state } }).text()).toContain(said)
  }
})

test('a tool card opens to what went in and came out', async () => {
  const part = {
    type: 'tool-transcribeAudio',
    toolCallId: 'a',
    state: 'output-available',
    input: { path: 'a.wav' },
    output: 'Hello',
  }
  // Closed, the card shows the tool's label, the subject taken from `path`, and the state.
  const card = mount(ChatToolDisplay, { props: { part, state: part.state, input: part.input } })
  expect(card.text()).toBe('Tool call - transcribe audio a.wavCompleted')
  await card.get('button').trigger('click')
  // The input is printed as indented JSON, while the output is a string already and appears
  // without quotes.
  expect(card.findAll('pre').map((payload) => payload.text())).toEqual(['{\n  "path": "a.wav"\n}', 'Hello'])

  // Without input or output, the error text alone fills the opened card.
  const failed = mount(ChatMcpToolDisplay, {
    props: {
      part: { type: 'dynamic-tool', toolName: 'mcp__a__b', toolCallId: 'b', state: 'output-error', errorText: 'No' },
      state: 'output-error',
    },
  })
  await failed.get('button').trigger('click')
  expect(failed.text()).toBe('MCP tool call - a MCP - bFailedNo')
})

// Two wordings of the same mistake, one of which also lists the tools that do exist; both must be
// recognised.
test.each(["Model tried to call unavailable tool 'fly'. Available tools: media, browseWeb.", 'Tool fly not found'])(
  'a call with "%s" says in people’s words that the tool was made up',
  async (errorText) => {
    const part = { type: 'dynamic-tool', toolName: 'fly', toolCallId: 'a', state: 'output-error', errorText }
    const card = mount(ChatToolDisplay, { props: { part, state: part.state } })
    await card.get('button').trigger('click')
    // The summary explains the mistake, and the element around it starts closed even though the
    // card itself was just opened.
    expect([card.get('summary').text(), card.get('details').element.open]).toEqual([
      "The model asked for a tool that isn't there.",
      false,
    ])
  },
)

test('a web trace counts pages, and opens only web addresses', async () => {
  const host = freshWindow()
  // Each entry is a case of its own: a search without an address, a loaded page, a refused
  // address, a tool that was made up, and a call still under way.
  const entries: WebBrowseEntry[] = [
    { toolCallId: '1', state: 'output-available', title: 'Search: "sun"', action: 'search' },
    { toolCallId: '2', state: 'output-available', title: 'Sun', url: 'https://example.org/' },
    { toolCallId: '3', state: 'output-error', requestedUrl: 'file:///etc/passwd' },
    { toolCallId: '4', state: 'output-error', errorText: "Model tried to call unavailable tool 'searchWeb'." },
    { toolCallId: '5', state: 'input-available', action: 'scroll' },
  ]
  // The last entry is still loading, and one such entry is enough for the label to say that
  // browsing goes on.
  const trace = mount(ChatWebBrowseDisplay, { props: { entries } })
  expect(trace.text()).toBe('Browsing the web…')
  // Without the loading entry only finished pages count. The search has no `url` and two calls
  // failed, so one page is left and the singular wording is used.
  await trace.setProps({ entries: entries.slice(0, 4) })
  expect(trace.text()).toBe('Browsed 1 page')
  await trace.setProps({ entries })
  await trace.get('button').trigger('click')
  // Rows are named by title, then address, then action. The third has no title, so its address
  // stands twice, as name and as address; the fourth has nothing to go by and is called Web page.
  expect(trace.findAll('li').map((row) => row.text())).toEqual([
    'Search: "sun"',
    'Sunhttps://example.org/',
    'file:///etc/passwdfile:///etc/passwdFailed to load page',
    "Web pageThe model asked for a tool that isn't there.",
    'Page interaction (scroll)Loading…',
  ])
  // Every button in the rows is pressed, yet both recorded calls carry the https address. The
  // `file:` address must never reach the system.
  for (const button of trace.findAll('li button')) await button.trigger('click')
  expect(host.callsOf('openUrl')).toEqual([['https://example.org/'], ['https://example.org/']])
})

test('a speech clip is read from its file, or says why not, and names its voice and its file', async () => {
  // Answers for one absolute path only, and every other path fails with a code. That lets one stub
  // serve both the clip that plays and the one that is gone.
  freshWindow({
    readLocalAudioAsDataUri: (path) =>
      path === '/data/audio/a.wav'
        ? { success: true, dataUri: 'data:a' }
        : { success: false, error: 'ENOENT', coded: { code: 'file/gone' } },
  })
  // In turn: a readable file with a named voice, a file that is gone, a failed synthesis, a clip
  // that carries its own audio, and an empty result.
  const clips = [
    { ok: true, message: 'Synthesized speech', speaker: 'Ryan', savedFilePath: '/data/audio/a.wav' },
    { message: 'Spoken', savedFilePath: 'b.wav' },
    { ok: false, message: 'No voice', savedFilePath: 'a.wav' },
    { message: 'Old', audioDataUri: 'data:b' },
    {},
  ]
  const cards = clips.map((output) => mount(ChatTtsToolResult, { props: { output } }))
  // The file is read asynchronously, so the players and the errors exist only after this.
  await flushPromises()
  // Each pair is the source of the player, empty if there is none, and the text. A voice replaces
  // the message, the coded reason is shown in words instead of `ENOENT`, and a failed synthesis
  // offers neither player nor file name.
  expect(
    cards.map((card) => [
      card
        .findAll('audio')
        .map((player) => player.attributes('src'))
        .join(),
      card.text(),
    ]),
  ).toEqual([
    ['data:a', 'Voice: Ryana.wav'],
    ['', 'SpokenThe file no longer exists.b.wav'],
    ['', 'No voice'],
    ['data:b', 'Old'],
    ['', ''],
  ])
})

test('a question is asked once and names the channel that may answer, too', async () => {
  freshWindow()
  const confirmations = useConfirmations()
  const card = mount(ChatConfirmation, { props: { conversationKey: 'c' } })
  expect(card.text()).toBe('')
  // The second request for the same conversation takes the place of this one, which then resolves
  // to false. Without that, awaiting it below would hang.
  const first = confirmations.request({ conversationKey: 'c', title: 'One?', summaryMarkdown: '', origin: 'desktop' })
  const second = confirmations.request({
    conversationKey: 'c',
    title: 'Two?',
    summaryMarkdown: 'Use **it**',
    origin: 'remote',
    channelLabel: 'telegram',
  })
  await flushPromises()
  expect(card.text()).toBe('Two?Use itWaiting for your reply in Telegram — you can also confirm here.ConfirmCancel')
  // `get` returns the first match, which is Confirm.
  await card.get('button').trigger('click')
  expect([await first, await second, card.text()]).toEqual([false, true, ''])
})

test('a double click answers one question, not the next as well', async () => {
  freshWindow()
  const card = mount(ChatConfirmation, { props: { conversationKey: 'c' }, attachTo: document.body })
  // Passing `attachTo` when mounting puts the card into the real document, and each question here
  // goes to the same conversation, so the next one appears where the last one was.
  const ask = (title: string) =>
    useConfirmations().request({ conversationKey: 'c', title, summaryMarkdown: '', origin: 'desktop' })
  const first = ask('One?')
  await flushPromises()
  // `detail` is the browser's click count: 1 for the first press, 2 for the second press of a
  // double click. The card has to tell by it that the second press was meant for the question
  // before.
  await card.get('button').trigger('click', { detail: 1 })
  void ask('Two?')
  await flushPromises()
  await card.get('button').trigger('click', { detail: 2 })
  // The second question must still be open, its heading in place, after the press with `detail` 2.
  expect([await first, card.get('h3').text()]).toEqual([true, 'Two?'])
  // Nothing in this file unmounts cards by itself, so one attached to the body would stay there
  // for the tests that follow.
  card.unmount()
})

// A prompt marked `aria-disabled` gives up the focus to the question. One that can still be typed
// in keeps it, and since a textarea has no `role` attribute the expected value is null.
test.each([
  ['aria-disabled="true"', 'alertdialog'],
  ['', null],
])('a question gets the keyboard from a prompt with %j, and gives it back', async (state, role) => {
  freshWindow()
  document.body.innerHTML = `<textarea id="prompt-input" ${state}></textarea>`
  const field = document.querySelector('textarea')!
  field.focus()
  const card = mount(ChatConfirmation, { props: { conversationKey: 'c' }, attachTo: document.body })
  void useConfirmations().request({ conversationKey: 'c', title: 'One?', summaryMarkdown: '', origin: 'desktop' })
  await flushPromises()
  expect(document.activeElement?.getAttribute('role') ?? null).toBe(role)
  await card.get('button').trigger('click')
  // Holds for both rows: the focus either returns to the prompt or never left it.
  expect(document.activeElement).toBe(field)
  card.unmount()
})

test('the activity line shows the newest step, and none of the media runs', async () => {
  freshWindow()
  const activities = useActivities()
  const line = mount(ChatActivityIndicator, { props: { conversationKey: 'c' } })
  const scope = { kind: 'chat', conversationKey: 'c' } as const
  // A share of 0.456 is shown rounded, as 46%.
  activities.begin({ category: 'tools', label: 'Generating image…', scope, progress: 0.456 })
  // Begun later than the tool's step, so by age alone this would be the newest; its category keeps
  // it off the line.
  activities.begin({ category: 'generation', label: 'Step 3', scope })
  await flushPromises()
  expect(line.text()).toBe('Generating image…46%')
})

test('the row above the prompt names the device that speaks', async () => {
  const speaking = service('qwen3-tts-backend', { devices: [{ id: 'cpu', name: 'Some CPU', selected: true }] })
  await openChatWindow({ presets: [chatPreset('Text To Speech', { ttsPreset: true })], services: [speaking] })
  // Replaces just the speaking service and keeps the other quiet values of `speechSetup`. The name
  // has to match the service passed to `openChatWindow`, or there is no device to find.
  standIn({ speechSetup: { ...quietStores().speechSetup, speakingService: 'qwen3-tts-backend' } })
  // Hands over the active pinia, so the row reads the stores that were filled above.
  const row = mount(PromptStatusBar, { global: { plugins: [getActivePinia()!] } })
  await flushPromises()
  expect(row.find('.device').attributes('aria-label')).toBe('Inference device: Some CPU')
})

// An empty name falls back to the id. CPU is found in the name when the id says nothing, and a
// device that names no kind, such as AUTO, counts as GPU.
test.each([
  [{ id: 'GPU.1', name: '' }, ['GPU', 'GPU.1']],
  [{ id: 'NPU', name: 'Boost' }, ['NPU', 'Boost']],
  [{ id: '0', name: 'Some CPU' }, ['CPU', 'Some CPU']],
  [{ id: 'AUTO', name: 'Automatic' }, ['GPU', 'Automatic']],
])('the device %j is shown as %j', (device, expected) => {
  const { categoryLabel, name } = classifyInferenceDevice(device)
  expect([categoryLabel, name]).toEqual(expected)
})
