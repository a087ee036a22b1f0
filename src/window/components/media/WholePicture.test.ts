/*
 * Makes a picture fail to load and follows both ways on: put together from parts, or reported as
 * gone.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import WholePicture from './WholePicture.vue'

test.each([
  [[413, 206, 416], '<img src="blob:whole" alt="A boat">'],
  [[404], 'This file is no longer in its folder.'],
])('a picture that doesn’t show, and whose file answers %j', async (statuses, expected) => {
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:whole')
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // One answer for each request, in order: 413 refuses the whole, 206 brings a part, 416 says that
  // nothing follows.
  const answers = statuses.map((status) => new Response('x', { status }))
  vi.stubGlobal('fetch', async () => answers.shift())
  onTestFinished(() => void vi.unstubAllGlobals())
  const picture = mount(WholePicture, { props: { url: 'zmbx-media://media/a.png', alt: 'A boat' } })
  await picture.get('img').trigger('error')
  // The browser would show it as broken.
  expect(picture.find('img').exists()).toBe(false)
  await flushPromises()
  expect(picture.html()).toContain(expected)
  // A new address drops the blob or the message, so the picture is tried directly again.
  await picture.setProps({ url: 'zmbx-media://media/b.png' })
  expect(picture.get('img').attributes('src')).toBe('zmbx-media://media/b.png')
})
