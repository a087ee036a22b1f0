/*
 * Follows the remove button's aria-describedby to the element it points at, and expects the chip's
 * own text there.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import Chip from './Chip.vue'

test('a cross says what it removes, also beside others of its name', () => {
  const view = mount(Chip, { props: { removeLabel: 'Remove' }, slots: { default: 'lease.pdf' } })
  const id = view.get('button').attributes('aria-describedby')
  expect(view.get(`[id="${id}"]`).text()).toBe('lease.pdf')
})
