/*
 * Hands `dragOut` made-up drag events and records which addresses reach its callback, whether the
 * browser's own drag was prevented, and what was offered as data. The stubbed `envVars` decides
 * between the two ways out.
 */
import { expect, test, vi } from 'vitest'
import type { MediaItem } from '../../../common/types/media.ts'
import { dragOut } from './dragOut.ts'

const item = { id: 'a', type: 'image', imageUrl: 'zmbx-media://media/runs/a%20boat.png' } as MediaItem

// Expected are the addresses for the callback, `defaultPrevented` and the arguments of `setData`,
// in that order.
test.each([
  [true, [['zmbx-media://media/runs/a%20boat.png'], true, []]],
  [
    false,
    [
      [],
      false,
      ['DownloadURL', 'application/octet-stream:a boat.png:https://media.zembrix.localhost/media/runs/a%20boat.png'],
    ],
  ],
])('a file leaves the window by the shell where it can (%s), else by the page', (dragsFiles, expected) => {
  vi.stubGlobal('envVars', { dragsFiles })
  const dragged: string[] = []
  const offered: string[] = []
  const dataTransfer = { setData: (...data: string[]) => void offered.push(...data) }
  // Must be cancelable, or `defaultPrevented` would stay false whatever is called.
  const event = Object.assign(new Event('dragstart', { cancelable: true }), { dataTransfer }) as unknown as DragEvent
  dragOut(event, item, (url) => void dragged.push(url))
  expect([dragged, event.defaultPrevented, offered]).toEqual(expected)
})

test('whoever pulls at the controls of a film means them, not its file', () => {
  vi.stubGlobal('envVars', { dragsFiles: true })
  const frame = document.createElement('div')
  const film = frame.appendChild(document.createElement('video'))
  // Fixes the film's height at 400, so 200 is its middle and 390 lies ten pixels above its lower
  // edge.
  film.getBoundingClientRect = () => new DOMRect(0, 0, 640, 400)
  const dragged: string[] = []
  frame.addEventListener('dragstart', (event) => dragOut(event, item, () => void dragged.push(`at ${event.clientY}`)))
  const isLeftToThem = [200, 390].map((clientY) => {
    const event = Object.assign(new Event('dragstart', { cancelable: true }), { clientY })
    frame.dispatchEvent(event)
    return event.defaultPrevented
  })
  // Only the pull at 200 reaches the callback, yet the browser's drag is prevented both times.
  expect([dragged, isLeftToThem]).toEqual([['at 200'], [true, true]])
})
