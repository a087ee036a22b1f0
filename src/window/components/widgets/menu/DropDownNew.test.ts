import { enableAutoUnmount, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import DropDownNew from './DropDownNew.vue'

enableAutoUnmount(afterEach)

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
  await vi.waitFor(() => expect(document.activeElement).toBe(entries[1]))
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
