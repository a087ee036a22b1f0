/*
 * Checks how the output of a node becomes the media of an item when the picture moves: the file's
 * extension decides between video and image, even where ComfyUI calls the output animated.
 */
import { expect, test } from 'vitest'
import { mediaOfOutput } from './items.ts'

const saved = (filename: string) => ({ filename, subfolder: '', type: 'output' })

test.each([
  ['film.mp4', { type: 'video', videoUrl: 'zmbx-media://media/film.mp4' }],
  ['moving.webp', { type: 'image', imageUrl: 'zmbx-media://media/moving.webp' }],
  ['moving.png', { type: 'image', imageUrl: 'zmbx-media://media/moving.png' }],
])('a moving picture is shown as a picture, since no player takes it: %s', (filename, media) => {
  expect(mediaOfOutput({ images: [saved(filename)], animated: [true] })).toEqual(media)
})

test('so is one of a node that combines frames', () => {
  // The still in `workflow` would become a video's thumbnail; for a picture it is left out.
  const file = { ...saved('moving.gif'), workflow: 'first.png', format: 'image/gif' }
  expect(mediaOfOutput({ gifs: [file] })).toEqual({ type: 'image', imageUrl: 'zmbx-media://media/moving.gif' })
})
