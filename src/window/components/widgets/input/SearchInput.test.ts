/*
 * Puts the search field into a host that hears keydown, and checks which Escape reaches it.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { h } from 'vue'
import SearchInput from './SearchInput.vue'

test('a panel is not closed by the Esc that empties its search', async () => {
  const close = vi.fn()
  const panel = mount(() => h('aside', { onKeydown: close }, h(SearchInput, { label: 'Search' })))
  const field = panel.get('input')
  await field.setValue('roof')
  await field.trigger('keydown', { key: 'Escape' })
  expect(close).not.toHaveBeenCalled()
  // Once the field is empty, Escape has nothing to clear and must bubble up.
  await field.setValue('')
  await field.trigger('keydown', { key: 'Escape' })
  expect(close).toHaveBeenCalledOnce()
})
