/*
 * Runs both editors through the same failed load and expects each to show the picture put together
 * from parts.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import MaskPainter from './MaskPainter.vue'
import OutpaintCanvas from './OutpaintCanvas.vue'

const size = { width: 512, height: 512 }
const paddings = { left: 0, top: 0, right: 0, bottom: 0 }

test.each([
  ['the mask editor', MaskPainter],
  ['the canvas around a picture', OutpaintCanvas],
])('%s takes a picture that is too large to arrive at once', async (_, editor) => {
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:whole')
  // The whole is refused, one part arrives, and the next request finds nothing more.
  const answers = [413, 206, 416].map((status) => new Response('x', { status }))
  vi.stubGlobal('fetch', async () => answers.shift())
  onTestFinished(() => void vi.unstubAllGlobals())
  const props = { imageUrl: 'zmbx-media://media/scan.png', canvas: size, paddings }
  const image = mount(editor, { props }).get('img')
  await image.trigger('error')
  await flushPromises()
  // The image was looked up before the error, so the same element has to get the new address; a
  // replacement would go unnoticed here.
  expect(image.attributes('src')).toBe('blob:whole')
})
