/*
 * Checks where the keyboard focus is once a loading message gives way to the picture.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import EditorFrame from './EditorFrame.vue'

test.each([
  ['close', 'picture'],
  ['brush', 'brush'],
])('the keyboard that is at “%s” when the picture comes is at “%s” then', async (before, after) => {
  // The close button is in a header and the brush is not. Focus leaves the first for the element
  // marked data-first-focus, but stays on the second.
  document.body.innerHTML = '<header><button id="close"></button></header><button id="brush"></button><div></div>'
  const frame = mount(EditorFrame, {
    props: { message: 'Loading…' },
    slots: { default: '<button id="picture" data-first-focus />' },
    attachTo: document.querySelector('div')!,
  })
  document.getElementById(before)!.focus()
  await frame.setProps({ message: undefined })
  expect(document.activeElement?.id).toBe(after)
  frame.unmount()
})
