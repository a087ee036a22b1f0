/*
 * Runs the demo tour and the notification dots against a page of bare buttons that carry only ids.
 * openStation prepares a window in demo mode, puts the buttons into the document, mounts the tour
 * and then sets the loading state to running. From there the tests move fake time on through
 * begin, press keys, and read the tour's heading from the document. Tour, dots and tests share the
 * demo mode store, so a first click reported there shows in both components.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DemoProfile } from '../../../../common/types/sharedUse.ts'
import { useGlobalSetup } from '../../../store/globalSetup.ts'
import { useContextualHelp } from '../../../store/help/contextualHelp.ts'
import { useDemoMode } from '../../../store/sharedUse/demoMode.ts'
import { freshAnswers, freshWindow } from '../../../testing/freshWindow.ts'
import '../../../testing/partTexts.ts'
import DemoModeNotificationDots from './DemoModeNotificationDots.vue'
import DemoModeOverlayTour from './DemoModeOverlayTour.vue'

const CONTROLS = [
  'contextual-help-toggle',
  'mode-buttons',
  'prompt-input',
  'send-button',
  'plus-icon',
  'microphone-button',
]

beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  document.body.innerHTML = ''
  vi.useRealTimers()
})

async function openStation(profile: Partial<DemoProfile> | null = null, controls = CONTROLS) {
  const settings = await freshAnswers.getDemoModeSettings!()
  freshWindow({
    getDemoModeSettings: () => ({ ...settings, isDemoModeEnabled: true, profile: profile as DemoProfile | null }),
  })
  document.body.innerHTML = controls.map((id) => `<button id="${id}"></button>`).join('')
  const demoMode = useDemoMode()
  const tour = mount(DemoModeOverlayTour, { attachTo: document.body })
  await flushPromises()
  useGlobalSetup().loadingState = 'running'
  await flushPromises()
  const title = () => document.querySelector('[role=dialog] h3')?.textContent
  const press = async (key: string) => {
    // The key goes to the focused element and bubbles, as a real key press would, so the test also
    // depends on where the tour has put the focus.
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    await flushPromises()
    return title()
  }
  // The async form lets promise callbacks run between the timers, which an opening made of several
  // steps needs.
  return { demoMode, tour, title, press, begin: () => vi.advanceTimersByTimeAsync(2200) }
}

test('the tour leads by the keyboard past what isn’t there, and help on a first click comes first', async () => {
  // toSpliced works on a copy: 'mode-buttons' is missing here, while CONTROLS stays whole for the
  // other tests.
  const { demoMode, title, press, begin } = await openStation(null, CONTROLS.toSpliced(1, 1))
  await begin()
  expect([title(), document.querySelector('small')?.textContent, demoMode.tourOpen]).toEqual([
    'Welcome to Dravix Zembrix!',
    '1 of 3',
    true,
  ])
  expect([await press('ArrowRight'), await press('ArrowLeft'), await press('ArrowRight')]).toEqual([
    'Unified Prompt',
    'Welcome to Dravix Zembrix!',
    'Unified Prompt',
  ])
  expect([demoMode.triggerFirstTimeHelp('plus-icon'), demoMode.triggerFirstTimeHelp('plus-icon')]).toEqual([
    true,
    false,
  ])
  await flushPromises()
  // The entries are evaluated from left to right: the help's title is read first, then Escape
  // closes the help alone, and the tour is back at the step it had reached.
  expect([title(), await press('Escape'), demoMode.tourOpen]).toEqual(['Attach files', 'Unified Prompt', true])
  // With its button gone while the tour is open, the next step has nowhere to go, so the tour ends
  // instead of showing an empty step.
  document.getElementById('send-button')!.remove()
  expect([await press('ArrowRight'), demoMode.tourOpen]).toEqual([undefined, false])
})

test('the tour waits for the work, and gives way to set-up and to help mode', async () => {
  const { title, begin } = await openStation()
  const setup = useGlobalSetup()
  setup.loadingState = 'setupWizard'
  await begin()
  expect(title()).toBeUndefined()
  setup.loadingState = 'running'
  await begin()
  expect(title()).toBe('Welcome to Dravix Zembrix!')
  useContextualHelp().toggle()
  await flushPromises()
  expect(title()).toBeUndefined()
})

test('a control keeps its dot until its first click; modes that the station lacks have none', async () => {
  const { demoMode } = await openStation({
    enabledModes: ['chat'],
    notificationDotButtons: ['mode-button-chat', 'mode-button-video', 'plus-icon'],
  })
  const dots = mount(DemoModeNotificationDots)
  // Three buttons are listed, but 'mode-button-video' belongs to a mode that isn't enabled, which
  // leaves 3 - 1 = 2 dots.
  expect(dots.findAll('.dot')).toHaveLength(2)
  demoMode.triggerFirstTimeHelp('plus-icon')
  await flushPromises()
  expect(dots.findAll('.dot')).toHaveLength(1)
})
