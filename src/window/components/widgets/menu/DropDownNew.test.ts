/*
 * Mounts the dropdown in the real document and checks what its entries show, where the focus goes
 * and what a pick emits. `open` presses Enter on the control and gathers the entries from the
 * whole document, as they need not lie inside the wrapper. No test passes a picked value back as a
 * prop, so the label on the control must stay.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import { nextTick } from 'vue'
import DropDownNew from './DropDownNew.vue'

// A dropdown left mounted would add its entries to those the next test finds in the document.
enableAutoUnmount(afterEach)

/**
 * 'Ready' is active and partial at once, which shows that active wins: its dot must be full, not
 * half.
 */
const items = [
  { label: 'Ready', value: 'a', active: true, partial: true },
  { label: 'Partly', value: 'b', active: false, partial: true },
  { label: 'Missing', value: 'c', active: false },
]

async function open(value: string, more: object = {}) {
  const dropdown = mount(DropDownNew, { props: { items, value, ...more }, attachTo: document.body })
  await dropdown.get('button').trigger('keydown', { key: 'Enter' })
  await nextTick()
  return { dropdown, entries: [...document.querySelectorAll<HTMLElement>('[role="menuitemradio"]')] }
}

test('it shows the entry of its value, each with how ready it is', async () => {
  const { dropdown, entries } = await open('b')
  expect(dropdown.get('button').text()).toBe('Partly')
  expect(
    entries.map((entry) => [
      entry.textContent,
      entry.querySelector('.dot')!.classList[1],
      entry.getAttribute('aria-checked'),
    ]),
  ).toEqual([
    ['Ready', 'full', 'false'],
    ['Partly', 'half', 'true'],
    ['Missing', 'none', 'false'],
  ])
})

test('the keyboard begins at the chosen entry', async () => {
  const { entries } = await open('b')
  // Polled, as the focus may arrive later than the tick that `open` waits for.
  await expect.poll(() => document.activeElement).toBe(entries[1])
})

test('a label that stands elsewhere leaves the value to be heard', async () => {
  const { dropdown } = await open('b', { id: 'device' })
  expect(dropdown.get('button').attributes('aria-description')).toBe('Partly')
})

test('an unknown value selects nothing', async () => {
  const { dropdown } = await open('x')
  expect(dropdown.get('button').text()).toBe('Select...')
})

test.each([
  [1, 'b'],
  [2, 'c'],
])('picking entry %i calls back, the chosen one as well, and changes nothing by itself', async (index, value) => {
  const { dropdown, entries } = await open('b')
  entries[index]!.click()
  await nextTick()
  expect(dropdown.emitted('change')).toEqual([[value]])
  expect(dropdown.get('button').text()).toBe('Partly')
})

test('a double click picks an entry, and presses nothing that lay below it', async () => {
  const { entries } = await open('b')
  const below = document.body.appendChild(document.createElement('input'))
  // `dispatchEvent` returns false when a cancelable event was prevented, so true means that the
  // press was kept from the input.
  const isTaken = (type: string, detail: number) =>
    !below.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }))
  entries[2]!.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }))
  await nextTick()
  // The second press carries detail 2 and lands on the input, as the entry was already picked by
  // the first.
  expect([isTaken('mousedown', 2), isTaken('click', 2)]).toEqual([true, true])
  // A double click of its own.
  expect([isTaken('mousedown', 1), isTaken('mousedown', 2)]).toEqual([false, false])
  below.remove()
})

test('a double click on its control leaves it open', async () => {
  const dropdown = mount(DropDownNew, { props: { items, value: 'a' }, attachTo: document.body })
  // The second click of the pair must not toggle the menu shut.
  for (const detail of [1, 2]) await dropdown.get('button').trigger('click', { detail })
  expect(document.querySelectorAll('[role=menuitemradio]')).toHaveLength(3)
})
