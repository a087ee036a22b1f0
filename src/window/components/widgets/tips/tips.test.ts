/*
 * Mounts one page with the tip layer and several kinds of trigger, sends it pointer, focus and key
 * events, and reads the single `#zmbx-tip` element. The helpers find their targets by selector in
 * the whole document, so each test needs the page attached and the one before it unmounted. `load`
 * and `clientX` are shared by the tests and keep their values from one to the next.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { defineComponent, nextTick, ref } from 'vue'
import TipLayer from './TipLayer.vue'
import Tooltip from './Tooltip.vue'

enableAutoUnmount(afterEach)

/**
 * Stands outside the component so that a test can change the figure while the tip is open.
 */
const load = ref('12 GB')
const Page = defineComponent({
  components: { TipLayer, Tooltip },
  setup: () => ({ load }),
  template: `
    <button id="plain" data-tip="Close the window" data-tip-delay="0">x</button>
    <Tooltip :delay="0"><button id="filled"><i>GPU</i></button><template #content><b>{{ load }}</b></template></Tooltip>
    <input id="tick" type="checkbox" /><label for="tick" data-tip="Reads pages aloud" data-tip-delay="0">Speech</label>
    <p id="cut" style="text-overflow: ellipsis">A name that is longer than its place</p>
    <TipLayer />`,
})

const find = (selector: string) => document.querySelector<HTMLElement>(selector)
const send = (selector: string, event: Event) => find(selector)!.dispatchEvent(event)
/**
 * Grows with each `point`, because a pointerover at the very place of the last press counts as
 * something sliding below a still pointer.
 */
let clientX = 0
const point = (selector: string) =>
  send(selector, new MouseEvent('pointerover', { bubbles: true, clientX: (clientX += 1) }))
const press = (key: string) => send('body', new KeyboardEvent('keydown', { key, bubbles: true }))
/**
 * Undefined means that there is no tip in the document at all, not an empty one.
 */
const tip = () => find('#zmbx-tip')?.textContent.trim()

test('a text shows for its element, which it describes, and goes with the next key', async () => {
  mount(Page, { attachTo: document.body })
  point('#plain')
  await expect.poll(tip).toBe('Close the window')
  expect(find('#plain')!.getAttribute('aria-describedby')).toBe('zmbx-tip')
  press('a')
  await nextTick()
  expect([tip(), find('#plain')!.getAttribute('aria-describedby')]).toEqual([undefined, null])
})

test('a control that the keyboard comes to shows and has the text of its label', async () => {
  mount(Page, { attachTo: document.body })
  find('#tick')!.focus()
  // The text stands on the label, yet the description must land on the input that has the focus.
  await expect.poll(tip).toBe('Reads pages aloud')
  expect(find('#tick')!.getAttribute('aria-describedby')).toBe('zmbx-tip')
  find('#tick')!.blur()
  await nextTick()
  expect([tip(), find('#tick')!.getAttribute('aria-describedby')]).toEqual([undefined, null])
})

test('a text shows itself whole where it is cut short, and only there', async () => {
  mount(Page, { attachTo: document.body })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  point('#cut')
  // Runs out every pending delay, so that a missing tip is known not to be merely late.
  await vi.runAllTimersAsync()
  expect(tip()).toBeUndefined()
  // Set by hand, so the text counts as wider than its box without any real layout.
  Object.defineProperty(find('#cut')!, 'scrollWidth', { value: 300 })
  // Leaves the element first, so that the next `point` is a new arrival.
  point('body')
  point('#cut')
  await vi.runAllTimersAsync()
  expect(tip()).toBe('A name that is longer than its place')
})

test('what was pressed shows its text again when the pointer comes back', async () => {
  mount(Page, { attachTo: document.body })
  send('#plain', new Event('pointerdown', { bubbles: true }))
  point('#plain')
  // Gives the zero delay of `#plain` time to run out before looking.
  await new Promise((resolve) => setTimeout(resolve))
  expect(tip()).toBeUndefined()
  point('body')
  point('#plain')
  await expect.poll(tip).toBe('Close the window')
})

test('what slides below the pointer after a press shows nothing', async () => {
  mount(Page, { attachTo: document.body })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Both events share one `clientX`: the pointer stood still.
  const at = { bubbles: true, clientX }
  send('body', new MouseEvent('pointerdown', at))
  send('#plain', new MouseEvent('pointerover', at))
  await vi.runAllTimersAsync()
  expect(tip()).toBeUndefined()
})

test('a filled tip follows its figures, can be entered and copied from, and goes with Esc or with the pointer', async () => {
  mount(Page, { attachTo: document.body })
  // The pointer meets the inner `<i>`, but it is the button that gets described.
  point('#filled i')
  await expect.poll(tip).toBe('12 GB')
  expect(find('#filled')!.getAttribute('aria-describedby')).toBe('zmbx-tip')

  load.value = '13 GB'
  // Entering the tip, pressing in it and typing a letter must keep it open, whereas a plain text
  // goes with any such key.
  point('#zmbx-tip b')
  send('#zmbx-tip b', new Event('pointerdown', { bubbles: true }))
  press('c')
  await nextTick()
  expect(tip()).toBe('13 GB')

  press('Escape')
  await expect.poll(tip).toBeUndefined()

  point('#filled')
  await expect.poll(tip).toBe('13 GB')
  point('body')
  await expect.poll(tip).toBeUndefined()
})
