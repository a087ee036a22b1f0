/*
 * Runs the history list and its rows, thumbnails and rename dialog on a real chat window with a
 * simulated host, at a fixed time. `open` feeds saved conversations through the host's bootstrap
 * answer before the list is mounted. Stores that arrive later, for agents and pictures, are put in
 * with `standIn`, so tests can also look at the list before they exist. The last tests check rows
 * and the texts of `entryTexts.ts` without the list.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { reactive } from 'vue'
import type { MediaItem } from '../../../common/types/media.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { checkIfNsfwBlocked } from '../../lib/media/shownPictures.ts'
import { showLanguage } from '../../lib/texts.ts'
import type { AgentSession, AgentSessionTurn } from '../../parts/laterStores.ts'
import type { AgentEntry } from '../../store/chat/history/entries.ts'
import { useHistorySessions } from '../../store/chat/history/historySessions.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { usePromptStore } from '../../store/prompt.ts'
import { useUIStore } from '../../store/ui.ts'
import { quietStores, standIn } from '../../testing/standIns.ts'
import { statusMarker, workspacePlace } from './entryTexts.ts'
import HistoryEntryRow from './HistoryEntryRow.vue'
import HistoryList from './HistoryList.vue'
import MediaThumbnail from './MediaThumbnail.vue'
import RenameDialog from './RenameDialog.vue'

// No picture is blocked unless a test says otherwise.
vi.mock(import('../../lib/media/shownPictures.ts'), () => ({ checkIfNsfwBlocked: vi.fn(async () => false) }) as never)

/**
 * Noon in local time, because the list groups by the user's calendar days; the month counts from
 * 0.
 */
const NOW = new Date(2025, 4, 14, 12).getTime()
const HOUR = 3_600_000

beforeEach(() => {
  // Only `Date.now` is fixed, and a test can move it on later.
  vi.spyOn(Date, 'now').mockReturnValue(NOW)
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
enableAutoUnmount(afterEach)

/**
 * The text is also the id, so texts must differ within a conversation.
 */
const said = (text: string, hoursAgo: number): ZmbxUiMessage => ({
  id: text,
  role: 'user',
  parts: [{ type: 'text', text }],
  metadata: { timestamp: NOW - hoursAgo * HOUR },
})

/**
 * The keys of `threads` become the conversation ids. Without any, the window starts with no saved
 * conversation.
 */
async function open(threads: Record<string, ZmbxUiMessage[]> = {}) {
  const chatWindow = await openChatWindow({
    answers: {
      'games:list': () => [],
      'conversations:bootstrap': () => ({
        status: 'ok',
        lastMainKey: null,
        threads: Object.entries(threads).map(([id, messages]) => ({ id, meta: null, ragHashes: [], messages })),
      }),
    },
  })
  const list = mount(HistoryList, { global: { plugins: [getActivePinia()!] } })
  await flushPromises()
  return { ...chatWindow, list, history: useHistorySessions(), rows: () => list.findAll('li').map((row) => row.text()) }
}

test('the draft comes first, then what there is by days, and a row opens its conversation', async () => {
  // From noon, 1 and 2 hours ago are today and 22 hours is yesterday at 14:00. 60 hours is
  // midnight two days back, which has its own heading and reads “3 d ago”, as 2.5 days are rounded
  // up.
  const threads = { 1: [said('Lease', 60)], 2: [said('Roof', 1)], 3: [said('Letter', 22)], 4: [said('Boat', 2)] }
  const { list, rows, conversations } = await open(threads)
  expect(rows()).toEqual(['ANew ConversationDraft', 'CRoof1 h ago', 'CBoat2 h ago', 'CLetter22 h ago', 'CLease3 d ago'])
  expect(list.findAll('h3').map((day) => day.text())).toEqual(['Today', 'Yesterday', expect.stringMatching(/12/)])
  // Row 0 is the draft and row 1 is Roof, so this is Boat, conversation 4.
  await list.findAll('li')[2].trigger('click')
  await flushPromises()
  expect([conversations.activeKey, list.emitted('selected')]).toEqual(['4', [[expect.objectContaining({ id: '4' })]]])
})

test('rows far from what is seen leave only their room behind, and come back', async () => {
  // Keeps the callback of each watched element, so the test can decide what counts as seen; there
  // is no real layout to scroll here.
  const watched = new Map<Element, IntersectionObserverCallback>()
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe: (element: Element) => void
      constructor(callback: IntersectionObserverCallback) {
        this.observe = (element) => void watched.set(element, callback)
      }
      disconnect() {}
    },
  )
  const { list, rows } = await open({ 1: [said('Roof', 1)], 2: [said('Boat', 2)] })
  const page = list.get<HTMLElement>('.page').element
  const see = async (isIntersecting: boolean) => {
    // The height reported on leaving is what the emptied page has to keep, or the scroll position
    // would jump.
    const boundingClientRect = new DOMRect(0, 0, 0, 116)
    const change: Partial<IntersectionObserverEntry> = { target: page, isIntersecting, boundingClientRect }
    watched.get(page)!([change as IntersectionObserverEntry], undefined!)
    await flushPromises()
    return [rows().length, page.style.height]
  }
  // Out of sight, the two conversations go and the draft stays, as it isn't part of the page: 1
  // row. Back in sight there are 3, and the fixed height is cleared.
  expect([await see(false), await see(true)]).toEqual([
    [1, '116px'],
    [3, ''],
  ])
  vi.unstubAllGlobals()
})

test('times stay true in a panel that stands open', async () => {
  // Only intervals are faked; `flushPromises` still needs the real timers.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const { list, rows } = await open({ 1: [said('Roof', 0)] })
  const seen = [rows().at(-1), list.get('h3').text()]
  // Twenty hours after noon is 8:00 the next day, so both the age and the day heading have to
  // change.
  vi.mocked(Date.now).mockReturnValue(NOW + 20 * HOUR)
  // Moving the clock redraws nothing by itself; the list's own interval has to fire within this
  // minute.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([...seen, rows().at(-1), list.get('h3').text()]).toEqual([
    'CRoofjust now',
    'Today',
    'CRoof20 h ago',
    'Yesterday',
  ])
  vi.useRealTimers()
})

test('a game that was named in a turn shows its name when the turn has ended', async () => {
  const sessionTurns: Record<string, AgentSessionTurn> = { s: { state: 'running' } }
  const agentMode = reactive({ sessions: {}, sessionTurns })
  const { host } = await open()
  // Put in after the window is open, with one turn already running, so that its end can be
  // watched.
  standIn({ agentMode })
  await flushPromises()
  const before = host.callsOf('games:list').length
  // The turn ends by vanishing from the record, and that has to ask for the games exactly once
  // more.
  agentMode.sessionTurns = {}
  await flushPromises()
  expect(host.callsOf('games:list').length).toBe(before + 1)
})

test('Enter saves a name and presses nothing else; that of an input method doesn’t save a half-typed one', async () => {
  // The line break in the title becomes a blank in the saved name.
  const dialog = mount(RenameDialog, { props: { title: 'Roof\nand panels' } })
  await flushPromises()
  const name = document.querySelector<HTMLInputElement>('[aria-label="Title"]')!
  // `dispatchEvent` returns false when a handler prevented the default, which shows that Enter
  // goes no further. It needs `cancelable` for that.
  const press = (isComposing: boolean) =>
    name.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing, cancelable: true }))
  // An Enter during composition only accepts the input method's suggestion, so nothing may be
  // saved yet.
  press(true)
  expect(dialog.emitted('save')).toBeUndefined()
  const goesOn = press(false)
  expect([dialog.emitted('save'), goesOn]).toEqual([[['Roof and panels']], false])
})

test('a name that is being typed stays while an answer brings its conversation to the top', async () => {
  const lease = [said('Lease', 30)]
  const { list, rows, conversations } = await open({ 1: lease, 2: [said('Roof', 1)] })
  // Lease is the older of the two and so the last row.
  const row = list.findAllComponents(HistoryEntryRow).at(-1)!
  row.vm.$emit('ask', 'rename', row.element)
  await flushPromises()
  const name = document.querySelector<HTMLInputElement>('[aria-label="Title"]')!
  name.value = 'The lease'
  name.dispatchEvent(new Event('input'))
  // The new message makes Lease the latest conversation and moves its row to the top, just below
  // the draft, while the dialog is open.
  conversations.applyConversationMessages([...lease, said('And the deposit?', 0)], '1')
  await flushPromises()
  // Still connected means that the field wasn't rebuilt by the move, which would have lost the
  // typed name.
  expect([rows()[1], name.isConnected]).toEqual(['CLeasejust now', true])
  name.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', cancelable: true }))
  await flushPromises()
  expect(rows()[1]).toBe('CThe leasejust now')
})

test('an empty list says why', async () => {
  const { list, history, conversations } = await open({ 1: [said('Roof', 1)] })
  // Gives false where no message is shown, so `texts` records silence as well as words.
  const empty = () => list.find('.empty').exists() && list.get('.empty').text()
  const texts = [empty()]
  const after = async (change: () => void) => {
    change()
    await flushPromises()
    texts.push(empty())
  }
  // The search finds nothing, but the agent and picture stores aren't there yet, so the list can't
  // claim that nothing matches.
  await after(() => {
    history.query = 'boat'
  })
  // With both stores present the same search may now be called fruitless.
  await after(() => standIn({ agentMode: {}, imagePanel: {} }))
  await after(() => {
    history.query = ''
    usePromptStore().setModeOnly('imageEdit')
  })
  await after(() => usePromptStore().setModeOnly('imageGen'))
  await after(() => usePromptStore().setModeOnly('agent'))
  // Even with the last conversation gone, the view of everything shows no message.
  await after(() => {
    conversations.deleteConversation('1')
    history.filter = 'all'
  })
  expect(texts).toEqual([
    false,
    'Your history is still being read…',
    'Nothing matches that search.',
    'Nothing generated yet.',
    false,
    'No sessions yet. Each turn is archived automatically.',
    false,
  ])
})

test('sessions tell their Task, which narrows the list to its own', async () => {
  // Only `a` is given a Task below; `b` has none and has to drop out when the list is narrowed.
  const session = (id: string, taskId?: string): AgentSession =>
    ({
      id,
      title: id,
      presetName: 'Agent',
      workspaceDir: '/home/me/games/birds',
      messages: [],
      createdAt: NOW,
      updatedAt: NOW,
      taskId,
    }) as unknown as AgentSession
  const { list, rows, history } = await open()
  standIn({
    agentMode: reactive({
      ...quietStores().agentMode,
      sessionScoped: true,
      agentPresetName: 'Agent',
      sessions: { a: session('a', 't'), b: session('b') },
    }),
    agentTasks: { tasks: [{ id: 't', name: 'Tidy' }] },
  })
  useUIStore().openHistory()
  usePromptStore().setModeOnly('agent')
  await flushPromises()
  // The Task's label lies within a row, so this click must narrow the list without also opening
  // the session, hence no `selected` below.
  await list.get('[aria-label="Session of the agent “Tidy”"]').trigger('click')
  expect([rows().length, history.taskFilter]).toEqual([1, { id: 't', name: 'Tidy' }])
  expect(list.emitted('selected')).toBeUndefined()
  await list.get('[aria-label="Show all sessions"]').trigger('click')
  expect(rows()).toHaveLength(2)
})

// Each row gives the fields, the full label and the short text beside the icon. A position or a
// percentage is shown only when known: a download that is itself queued reports 0 percent and gets
// no short text.
test.each<[Partial<AgentEntry>, string | undefined, string | undefined]>([
  [{}, undefined, undefined],
  [{ status: 'running' }, 'Running', undefined],
  [{ status: 'queued' }, 'Queued', undefined],
  [{ status: 'queued', queuePosition: 2 }, 'Queued at position 2', '2nd'],
  [{ status: 'downloading', download: { percent: 42, queued: false } }, 'Downloading a model: 42%', '42%'],
  [{ status: 'downloading', download: { percent: 0, queued: true } }, 'Model download queued', undefined],
  [{ status: 'paused' }, 'Waiting for you', undefined],
  [
    { status: 'paused', pauseReason: { kind: 'confirmation', summary: 'Delete it?' } },
    'Waiting for you: a confirmation · Delete it?',
    'a confirmation',
  ],
  [{ status: 'unseenFailed' }, 'Failed, not seen yet', undefined],
])('a session with %o', (fields, label, short) => {
  // Without a status there is no marker at all, so the first row expects undefined twice.
  const marker = statusMarker(fields as AgentEntry, 'en-US')
  expect([marker?.label, marker?.short]).toEqual([label, short])
})

// What follows the last `games` folder is kept, with either kind of slash. A path that ends in
// `games` is the library itself and not a game, so it stays whole.
test.each([
  ['/home/me/games/birds/v2', { isGame: true, text: 'birds/v2' }],
  ['C:\\Zembrix\\games\\birds', { isGame: true, text: 'birds' }],
  ['/home/me/games', { isGame: false, text: '/home/me/games' }],
])('the workspace %s', (folder, place) => {
  expect(workspacePlace(folder)).toEqual(place)
})

test('what made a picture is named in the user’s language, and found by that name', async () => {
  const { history } = await open()
  showLanguage({ '@Draft Image': 'Bildentwurf', '#Fast': 'Schnell' })
  // Registered at once, so the texts are put back even if an expectation fails.
  onTestFinished(() => showLanguage(null))
  const settings = { preset: 'Draft Image', variant: 'Fast' }
  const media = { type: 'image', id: 'a', mode: 'imageGen', state: 'done', imageUrl: 'a.png', settings }
  standIn({ imagePanel: { ...quietStores().imagePanel, generatedImages: [media as MediaItem] } })
  history.filter = 'all'
  // Occurs only in the translated name, not in “Draft Image”, so a match proves that the search
  // uses the shown words.
  history.query = 'entwurf'
  await flushPromises()
  const [entry] = history.visibleEntries
  const row = mount(HistoryEntryRow, { props: { entry: entry!, now: NOW, active: false } })
  expect([row.get('.title').text(), row.get('.place').text()]).toEqual(['Bildentwurf', 'Bildentwurf - Schnell'])
})

test('a picture that was blocked says so before anybody opens it', async () => {
  // Runs idle work at once, so the check doesn't wait for a quiet moment.
  vi.stubGlobal('requestIdleCallback', (run: () => void) => run())
  vi.mocked(checkIfNsfwBlocked).mockResolvedValue(true)
  const setBlocked = vi.fn()
  standIn({ imagePanel: { ...quietStores().imagePanel, setBlocked } })
  const media = { type: 'image', id: 'a', mode: 'imageGen', state: 'done', imageUrl: 'zmbx-media://media/a.png' }
  const row = mount(MediaThumbnail, { props: { media: media as MediaItem } })
  await expect.poll(() => setBlocked).toHaveBeenCalledWith('a', true)
  // `setBlocked` is a mock and changes nothing, so its result is handed in as a prop. The call
  // count staying at 1 shows that a picture known to be blocked isn't checked again.
  await row.setProps({ media: { ...media, isNsfwBlocked: true } as MediaItem })
  expect([row.text(), setBlocked.mock.calls.length]).toEqual(['NSFW Blocked', 1])
})
