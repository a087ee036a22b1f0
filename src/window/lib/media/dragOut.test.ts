import { expect, test, vi } from 'vitest'
import type { MediaItem } from '../../../common/types/media.ts'
import { dragOut } from './dragOut.ts'

const item = { id: 'a', type: 'image', imageUrl: 'zmbx-media://media/runs/a%20boat.png' } as MediaItem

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
  const event = Object.assign(new Event('dragstart', { cancelable: true }), { dataTransfer }) as unknown as DragEvent
  dragOut(event, item, (url) => void dragged.push(url))
  expect([dragged, event.defaultPrevented, offered]).toEqual(expected)
})
