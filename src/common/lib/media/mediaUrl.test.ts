/*
 * Checks that mediaUrl turns a path with backslashes into an encoded address.
 */
import { expect, test } from 'vitest'
import { mediaUrl } from './mediaUrl.ts'

test('a media address keeps its path out of the host part, whatever the system writes paths with', () => {
  expect(mediaUrl('\\My Pictures\\Cat #1.png')).toBe('zmbx-media://media/My%20Pictures/Cat%20%231.png')
})
