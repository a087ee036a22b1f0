/*
 * Shows and hides the panel in the real document, then checks where the focus ends up.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import SideModalBase from './SideModalBase.vue'

test('a double click on Close gives the focus back to the button that opened the panel', async () => {
  document.body.innerHTML = '<button id="opener"></button>'
  document.getElementById('opener')!.focus()
  const panel = mount(SideModalBase, {
    props: { isVisible: false, title: 'History', side: 'left' },
    attachTo: document.body,
    global: { stubs: { transition: false } },
  })
  await panel.setProps({ isVisible: true })
  const close = panel.get<HTMLElement>('header button').element
  await panel.setProps({ isVisible: false })
  // Plays the second click: it focuses Close after the hiding has begun, so the focus must still
  // find its way once that button leaves the document.
  close.focus()
  await expect.poll(() => close.isConnected).toBe(false)
  expect(document.activeElement?.id).toBe('opener')
  panel.unmount()
})
