/*
 * Runs the history store in an opened chat window, with reactive replacements for the agent
 * sessions, the gallery and the Tasks. `open` builds one fixed world of a stored conversation,
 * three sessions, five pictures and two Tasks. The tests then switch modes, select rows or change
 * those stores, and read the resulting lists. The last two compare entries by identity, because an
 * entry that is kept spares its row a new drawing.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import type { ImageMediaItem } from '../../../../common/types/media.ts'
import type { ZmbxUiMessage } from '../../../../common/types/message.ts'
import type { AgentSession } from '../../../parts/laterStores.ts'
import { chatPreset, comfyPreset } from '../../../testing/presets.ts'
import { quietStores } from '../../../testing/standIns.ts'
import { usePromptStore } from '../../prompt.ts'
import { useUIStore } from '../../ui.ts'
import { openChatWindow } from '../testing.ts'
import { useHistorySessions } from './historySessions.ts'

const asked: ZmbxUiMessage = {
  id: 'q',
  role: 'user',
  parts: [{ type: 'text', text: 'Draw a ship' }],
  metadata: { timestamp: 10 },
}
/**
 * Its address, `ship.png`, is also that of the gallery's `ship`, which makes that picture one
 * already shown by a transcript.
 */
const drawn: ZmbxUiMessage = {
  id: 'a',
  role: 'assistant',
  parts: [
    {
      type: 'tool-comfyUI',
      toolCallId: 't',
      state: 'output-available',
      input: { workflow: '', prompt: '', batchSize: 1 },
      output: { images: [{ id: 'i', type: 'image', imageUrl: 'ship.png' }] },
    },
  ],
}
/**
 * The folder follows from the id, so `/games/s1` in the answer to `games:list` names the session
 * `s1`.
 */
const session = (id: string, fields: Partial<AgentSession> = {}): AgentSession => ({
  id,
  title: id,
  workspaceDir: `/games/${id}`,
  createdAt: 1,
  updatedAt: 1,
  messages: [],
  presetName: 'Agent',
  ...fields,
})
/**
 * Without a prompt the title is the preset's name, so these pictures can't be told apart by title.
 * The fixed `createdAt` keeps the present time out of their order.
 */
const image = (id: string, fields: Partial<ImageMediaItem> = {}): ImageMediaItem => ({
  id,
  type: 'image',
  state: 'done',
  mode: 'imageGen',
  imageUrl: `${id}.png`,
  settings: { preset: 'Draft Image' },
  createdAt: 5,
  ...fields,
})

async function open() {
  const alone = quietStores()
  // Reactive, so that replacing a session later reaches the computed lists. `s3` belongs to a Task
  // that isn't among the Tasks below, and `s2` is the newest.
  const agentMode = reactive({
    ...alone.agentMode,
    agentPresetName: 'Agent',
    sessionScoped: true,
    openSessionId: 's1',
    sessions: {
      s1: session('s1', { taskId: 'sort' }),
      s2: session('s2', { taskId: 'sort', updatedAt: 3 }),
      s3: session('s3', { taskId: 'gone' }),
    } as Record<string, AgentSession>,
    switchSession: vi.fn(async () => {}),
    startNew: vi.fn(),
  })
  // Of these five only `lake` and `now` get a row in the image list: `ship` is shown by the
  // conversation, and neither the queued nor the stopped run is listed, while a run that is
  // generating is.
  const gallery = reactive({
    ...alone.imagePanel,
    selectedGeneratedImageId: 'lake',
    syncSelectedReferenceImage: vi.fn(),
    generatedImages: [
      image('lake'),
      image('ship'),
      image('waiting', { state: 'queued' }),
      image('stopped', { state: 'stopped', imageUrl: '' }),
      image('now', { state: 'generating', imageUrl: '' }),
    ],
  })
  const agentTasks = reactive({
    tasks: [
      { id: 'sort', name: 'sort files' },
      { id: 'new', name: 'Backup' },
    ],
  })
  const opened = await openChatWindow({
    presets: [
      chatPreset('Assistant', { displayPriority: 9 }),
      chatPreset('Writer'),
      chatPreset('Agent', { agentPreset: true }),
      chatPreset('Speak', { category: 'audio', ttsPreset: true }),
      comfyPreset('Draft Image'),
    ],
    answers: {
      'games:list': () => [{ dir: '/games/s1', name: 'Sea Battle' }] as never,
      'conversations:bootstrap': () => ({
        status: 'ok',
        lastMainKey: null,
        threads: [{ id: '1700000000001', meta: { presetName: 'Writer' }, ragHashes: [], messages: [asked, drawn] }],
      }),
    },
    others: { agentMode, imagePanel: gallery, agentTasks },
  })
  const history = useHistorySessions()
  const prompt = usePromptStore()
  // A function, so that each call reads the list as it is at that moment.
  const titles = () => history.visibleEntries.map(({ title }) => title)
  return { ...opened, history, prompt, titles, agentMode, gallery, agentTasks }
}

test('each mode lists its own work, and a picture of a chat only in that chat', async () => {
  const { history, prompt, conversations, titles } = await open()
  // The active empty conversation isn't among the titles: it is offered apart, as the pinned
  // draft.
  const seen = [titles(), history.pinnedDraft?.id === conversations.activeKey]
  prompt.setModeOnly('imageGen')
  seen.push(titles(), history.newMediaSelected)
  prompt.setModeOnly('agent')
  // Fetches the names of games by folder, which turns the title `s1` into `Sea Battle`. It still
  // sorts between `s2`, which is newer, and `s3`, which is equally old but has a later id.
  await history.refreshGameNames()
  seen.push(titles())
  history.filter = 'all'
  // Only the conversation matches, by its first question. The picture `ship` is left out as part
  // of that chat, and ids and picture addresses aren't searched anyway.
  history.query = 'ship'
  seen.push(titles())
  expect(seen).toEqual([
    ['Draw a ship'],
    true,
    ['Draft Image', 'Draft Image'],
    false,
    ['s2', 'Sea Battle', 's3'],
    ['Draw a ship'],
  ])
})

test('opening a row brings the window to where it belongs', async () => {
  const { history, prompt, presets, conversations, agentMode, gallery } = await open()
  history.filter = 'all'
  const find = (id: string) => history.entries.find((entry) => entry.id === id)!
  const state = () => [prompt.currentMode, presets.activePresetName]
  const seen: unknown[] = []
  // Goes through all three kinds of row and back. `lake` comes twice in a row to show that
  // selecting it again changes neither mode nor preset.
  for (const id of ['1700000000001', 's2', 'lake', 'lake', '1700000000001']) {
    await history.select(find(id))
    // Lets work that the selection started, but didn't wait for, finish before the state is read.
    await flushPromises()
    seen.push(state())
  }
  expect(seen).toEqual([
    ['chat', 'Writer'],
    ['agent', 'Agent'],
    ['imageGen', 'Draft Image'],
    ['imageGen', 'Draft Image'],
    ['chat', 'Writer'],
  ])
  // Two selections of `lake` sync the reference image once. The mocked `switchSession` leaves `s1`
  // as the open session, yet in chat only the conversation counts as active.
  expect([
    agentMode.switchSession.mock.calls,
    gallery.syncSelectedReferenceImage.mock.calls.length,
    history.entries.filter(history.isActive).map(({ id }) => id),
  ]).toEqual([[['s2']], 1, ['1700000000001']])

  await history.startNew()
  expect([
    conversations.activeConversation,
    history.canRename(find('1700000000001')),
    history.canRename(find('s1')),
  ]).toEqual([[], true, false])
})

test('the list can be narrowed to one Task, as long as there is one', async () => {
  const { history, prompt, titles, agentTasks, agentMode } = await open()
  prompt.setModeOnly('agent')
  // Looks the entry up anew at each call, since a change to the sessions makes new entries.
  const marker = () => history.taskMarker(history.entries.find(({ id }) => id === 's1')!)
  // A Task without sessions is offered too, with a count of 0. The session of the unknown Task
  // `gone` adds no choice.
  expect([history.taskPickerEntries, marker()]).toEqual([
    [
      { id: 'new', name: 'Backup', sessionCount: 0 },
      { id: 'sort', name: 'sort files', sessionCount: 2 },
    ],
    { id: 'sort', name: 'sort files' },
  ])

  // This query matches no session, so the two titles expected below appear only if showing a
  // Task's sessions clears it.
  history.query = 'old words'
  history.filter = 'all'
  history.showTaskSessions('sort')
  await flushPromises()
  // While the list is narrowed, the draft isn't pinned and the rows carry no Task marker, as they
  // would all bear the same one.
  expect([history.taskFilter?.name, titles(), history.pinnedDraft, marker(), useUIStore().showHistory]).toEqual([
    'sort files',
    ['s2', 's1'],
    null,
    null,
    true,
  ])

  // When the chosen Task disappears, the narrowing ends and the filter returns to `current`, so
  // that `s3` is listed again.
  agentTasks.tasks = []
  await flushPromises()
  expect([history.taskFilter, history.filter, titles()]).toEqual([null, 'current', ['s2', 's1', 's3']])
  // Asking for a Task that doesn't exist isn't remembered: the filter stays null even when a Task
  // with that id turns up afterwards.
  history.setTaskFilter('sort')
  agentTasks.tasks = [{ id: 'sort', name: 'again' }]
  expect(history.taskFilter).toBe(null)
  await history.startNew()
  expect(agentMode.startNew).toHaveBeenCalled()
})

test('a turn rebuilds only the row of its conversation', async () => {
  const { history, conversations } = await open()
  const row = () => history.entries.find(({ id }) => id === '1700000000001')
  const before = row()
  // The new conversation asks the same question but is a list of its own. Entries are cached by
  // list, so it gets its own row and the old one stays.
  conversations.applyConversationMessages([asked], conversations.createConversation())
  // Compared with `===`, since toEqual would also accept a rebuilt entry with equal fields.
  expect([history.entries.filter(({ title }) => title === 'Draw a ship').length, row() === before]).toEqual([2, true])
  // The cache must not hide a new name: the row has to show it at once.
  conversations.renameConversationTitle('1700000000001', 'Ships')
  expect(row()?.title).toBe('Ships')
})

test("a streaming session doesn't rebuild the rows of the gallery", async () => {
  const { history, agentMode } = await open()
  const before = history.entries.find(({ id }) => id === 'lake')
  // A new session object makes the addresses in transcripts be collected again. The question holds
  // no media, so the set is equal, the earlier one is returned and the gallery's entries stay. The
  // session's own row does show the new message.
  agentMode.sessions.s1 = session('s1', { messages: [asked] })
  expect([
    history.entries.find(({ id }) => id === 'lake') === before,
    history.entries.find(({ id }) => id === 's1'),
  ]).toEqual([true, expect.objectContaining({ messages: [asked] })])
})
