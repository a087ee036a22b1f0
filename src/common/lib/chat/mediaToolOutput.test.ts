/*
 * Checks what a conversation's model is told of a specialist's media: bare references when there
 * are any, otherwise a line of error text.
 */
import { expect, test } from 'vitest'
import { slimMediaModelOutput } from './mediaToolOutput.ts'

/**
 * The empty video address must vanish from the reference, just as the mode and the settings do.
 */
const image = { id: 'i', type: 'image', imageUrl: 'zmbx-media://media/a.png', videoUrl: '', mode: 'imageGen', settings: { width: 512 } }

test.each([
  [
    { summary: 'Made a castle.', steps: ['one'], images: [image] },
    { summary: 'Made a castle.', steps: ['one'], images: [{ id: 'i', type: 'image', imageUrl: image.imageUrl }] },
  ],
  [{ success: false, message: 'backend died', summary: 'x', images: [image] }, 'backend died'],
  [{ success: true, summary: 'Nothing came out', images: [] }, 'Nothing came out'],
  [undefined, 'Media generation failed.'],
])('the output %j reaches the model as %j', (output, seen) => {
  // An expected string stands for an error, an expected object for JSON.
  expect(slimMediaModelOutput(output)).toEqual({ type: typeof seen === 'string' ? 'error-text' : 'json', value: seen })
})
