/*
 * Checks that the box follows the `modelValue` of its host, not the click.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import Checkbox from './Checkbox.vue'

test('the box shows what holds, also where its host takes nothing over', async () => {
  const refuse = vi.fn()
  const wrapper = mount(Checkbox, {
    attachTo: document.body,
    props: { modelValue: false, 'onUpdate:modelValue': refuse },
  })
  const box = wrapper.get('input').element
  box.click()
  await flushPromises()
  // The click asks for true once; the mock leaves the prop at false, so the box must be back
  // there.
  expect([refuse.mock.calls, box.checked]).toEqual([[[true]], false])
  await wrapper.setProps({ modelValue: true })
  expect(box.checked).toBe(true)
})
