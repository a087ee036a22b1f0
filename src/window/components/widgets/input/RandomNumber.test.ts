/*
 * Drives the number field by typing, by a new prop and by its two buttons, and compares what it
 * emits or shows.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import RandomNumber from './RandomNumber.vue'

test('typed text sends the number it begins with, and nothing when there is none', async () => {
  const seed = mount(RandomNumber)
  // Five inputs give three events: 'abc42' and '' have no number at their start.
  for (const text of ['42abc', 'abc42', '', '-7', '500']) await seed.get('input').setValue(text)
  expect(seed.emitted('update:value')).toEqual([[42], [-7], [500]])
  expect(seed.emitted('change:current')).toEqual([[42], [-7], [500]])
})

test('a new value from outside replaces half-typed text', async () => {
  const seed = mount(RandomNumber, { props: { value: 1 } })
  await seed.get('input').setValue('12x')
  await seed.setProps({ value: 12 })
  expect(seed.get('input').element.value).toBe('12')
})

test('the dice reach both ends of the range, and reset gives the default', async () => {
  const seed = mount(RandomNumber, { props: { min: 3, max: 5, default: -1 } })
  const [dice, reset] = seed.findAll('button')
  const random = vi.spyOn(Math, 'random')
  for (const drawn of [0, 0.9999]) {
    // Three values lie in 3 to 5: a draw of 0 must give 3, and 0.9999 must give 5.
    random.mockReturnValue(drawn)
    await dice!.trigger('click')
  }
  random.mockRestore()
  await reset!.trigger('click')
  // The default of -1 comes out as it is, although it lies below `min`.
  expect(seed.emitted('update:value')).toEqual([[3], [5], [-1]])
})
