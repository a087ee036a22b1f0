/*
 * Mounts the game bar against a fresh window whose host answers are set by each test, and checks
 * its words, buttons, dialogs and toasts. `open` sets up the window first, then fills the agent
 * store, then mounts, and hands back small readers that look at the page anew on each call.
 * Buttons are looked up in the whole document, so one helper reaches the bar and the dialogs it
 * opens.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import type { GameLibraryEntry } from '../../../common/types/agent.ts'
import { useAgentMode } from '../../store/agents/agentMode.ts'
import { settled } from '../../store/agents/testing.ts'
import { toast } from '../../store/toast.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers } from '../../testing/hostApi.ts'
import { pretend } from '../../testing/standIns.ts'
import GameBar from './GameBar.vue'

// Names are read from the whole document, so a bar left mounted would add its buttons to those of
// the next test.
enableAutoUnmount(afterEach)

/**
 * `createdAt` falls in mid-morning UTC, so the day that the catalog test expects is the same even
 * some hours west of it.
 */
const draft: GameLibraryEntry = {
  id: 'boats',
  name: 'Boats',
  description: '',
  entry: 'index.html',
  published: false,
  createdAt: 1_747_301_112_000,
  updatedAt: 0,
  dir: '/games/boats',
  entryPath: '/games/boats/index.html',
}

interface Situation {
  game?: GameLibraryEntry
  vendor?: string
  answers?: Answers
}

/**
 * The arcade buttons in the table below appear with the default vendor and are absent with `dell`.
 * `answers` is spread last, so a test can replace `detectOem` too.
 */
async function open({ game, vendor = 'oskir', answers }: Situation) {
  freshWindow({ detectOem: () => ({ vendor, manufacturer: vendor, overridden: false }), ...answers })
  // Reactive, so that a test can change `currentGame` after mounting and see the bar follow.
  const agent = reactive({
    agentWorkspaceKind: 'games' as const,
    currentGame: game ?? null,
    // Does nothing, so the game that a test put in stays there.
    refreshCurrentGame: async () => {},
  })
  // Comes before `mount`, so the first render already finds this state.
  pretend(useAgentMode(), agent)
  const bar = mount(GameBar, { global: { plugins: [getActivePinia()!] }, attachTo: document.body })
  await settled()
  const buttons = () => [...document.querySelectorAll<HTMLButtonElement>('button')]
  // The accessible name wins over the text, so buttons without visible words can be found as well.
  const nameOf = (button: HTMLElement) => button.getAttribute('aria-label') ?? button.textContent?.trim()
  return {
    agent,
    cover: () => bar.find('img').attributes('src'),
    text: () =>
      bar
        .findAll('b, small')
        .map((part) => part.text())
        .join(' '),
    names: () => buttons().map(nameOf),
    // A name that no button bears makes `click` throw, so a renamed button fails the test instead
    // of being passed over.
    async press(name: string) {
      buttons()
        .find((button) => nameOf(button) === name)!
        .click()
      await settled()
    },
    // Throws for an unknown name too, so a missing button can't pass for an enabled one.
    off: (name: string) => buttons().find((button) => nameOf(button) === name)!.disabled,
  }
}

test.each([
  [
    { vendor: 'dell' },
    'New game Describe the game you want and the agent starts building',
    ['Play', 'Open the game library folder'],
  ],
  [{ vendor: 'dell', game: draft }, 'Boats Saved in your games folder', ['Play', 'Open the game folder']],
  [
    { game: draft },
    'Boats Draft — not added to the Arcade yet',
    [
      'Play',
      'Add to Arcade',
      'Open My Oskir Arcade',
      'Choose which games show in My Oskir Arcade',
      'Open the game folder',
    ],
  ],
  [
    { game: { ...draft, published: true } },
    'Boats In your Arcade',
    expect.arrayContaining(['Update in Arcade']) as string[],
  ],
])('the bar tells what there is and what can be done with it: %j', async (options, words, names) => {
  const bar = await open(options)
  expect(bar.text()).toBe(words)
  expect(bar.names()).toEqual(names)
  // Play is off only where the row has no `game`: the first row expects true, the other three
  // false.
  expect(bar.off('Play')).toBe(!('game' in options))
})

test('a new cover is shown, though its file has the name of the one before', async () => {
  // The address stays the same throughout; only `updatedAt` goes from 0 to 1, and that alone has
  // to give the image another `src`, or the old picture could be kept.
  const { agent, cover } = await open({ game: { ...draft, iconUrl: 'zmbx-media://games/boats/icon.png' } })
  const before = cover()
  agent.currentGame!.updatedAt = 1
  await settled()
  expect(cover()).not.toBe(before)
})

test('a game is put into the arcade under the name that was typed', async () => {
  // Answers with the submitted fields laid over the draft, so the reply carries the typed name as
  // a real one would.
  const publish = vi.fn((_dir: string, fields: object) => ({ success: true, game: { ...draft, ...fields } }) as never)
  const said = vi.spyOn(toast, 'success').mockReturnValue(undefined as never)
  const bar = await open({ game: draft, answers: { 'games:publish': publish } })
  await bar.press('Add to Arcade')
  // Relies on document order: the name field first, the description second.
  const [name, about] = document.querySelectorAll<HTMLInputElement>('form input, form textarea')
  expect([name!.value, about!.value]).toEqual(['Boats', ''])
  // Setting `value` from a script fires no event, so the input event is sent by hand for the form
  // to notice.
  const type = async (field: HTMLInputElement, text: string) => {
    field.value = text
    field.dispatchEvent(new Event('input'))
    await settled()
  }
  // Two blanks count as no name, which keeps Save off.
  await type(name!, '  ')
  expect(bar.off('Save')).toBe(true)
  await type(name!, ' Harbour ')
  // Unlike `submit()`, this fires the submit event that a handler listens for.
  document.querySelector('form')!.requestSubmit()
  await settled()
  // The host receives the name with its blanks as typed, while the toast shows it without them.
  expect(publish).toHaveBeenCalledWith('/games/boats', { name: ' Harbour ', description: '' })
  expect(said).toHaveBeenCalledWith('Harbour is in your Arcade.')
  expect(document.querySelector('form')).toBeNull()
})

test('a game folder that can’t be made says why', async () => {
  const failed = vi.spyOn(toast, 'error').mockReturnValue(undefined as never)
  // Throws at once instead of rejecting, so the failure comes from the host call itself.
  const full = () => {
    throw new Error('The disk is full')
  }
  const bar = await open({ game: draft, answers: { 'games:openFolder': full } })
  await bar.press('Open the game folder')
  // Flattens the arguments of all calls, so the reason may stand in any position of the toast
  // call.
  expect(failed.mock.calls.flat()).toContain('The disk is full')
})

// Only a list that was read and is empty may say “No games yet”; a failed read must not be passed
// off as an empty library.
test.each([
  ['can’t be read', () => Promise.reject(new Error('EACCES')), false],
  ['is empty', () => [], true],
])('a library that %s', async (_state, arcadeCatalog, saysSo) => {
  const bar = await open({ answers: { 'games:arcadeCatalog': arcadeCatalog } })
  await bar.press('Choose which games show in My Oskir Arcade')
  expect(document.querySelector('[role=dialog]')!.textContent.includes('No games yet')).toBe(saysSo)
})

test('a game that can’t be taken off the arcade keeps its tick', async () => {
  const failed = vi.spyOn(toast, 'error').mockReturnValue(undefined as never)
  const bar = await open({
    game: draft,
    answers: {
      'games:arcadeCatalog': () => [
        { kind: 'sample', id: 'pong', name: 'Pong', description: '', createdAt: 0, shown: true },
        { kind: 'user', id: 'boats', name: 'Boats', description: '', createdAt: draft.createdAt, shown: false },
      ],
      'games:setArcadeShown': ({ id }: { id: string }) =>
        id === 'pong' ? { success: false, error: 'disk full' } : { success: true },
    },
  })
  await bar.press('Choose which games show in My Oskir Arcade')
  const dialog = document.querySelector('[role=dialog]')!
  // The `s` flag lets the dots cross line breaks. The host lists Pong first, yet the user's own
  // games have to come before the starter games.
  expect(dialog.textContent).toMatch(/Your games.*Boats.*Created May 15, 2025.*Starter games.*Pong/s)
  const ticks = [...dialog.querySelectorAll<HTMLInputElement>('input')]
  // One at a time, so that each answer has arrived before the next click.
  for (const tick of ticks) {
    tick.click()
    await settled()
  }
  // Boats goes from off to on and stays. Pong goes from on to off, is refused and returns to on,
  // so both end up ticked.
  expect(ticks.map((tick) => [tick.getAttribute('aria-label'), tick.checked])).toEqual([
    ['Show Boats in My Oskir Arcade', true],
    ['Show Pong in My Oskir Arcade', true],
  ])
  expect(failed).toHaveBeenCalledWith('Could not update My Oskir Arcade.')
})
