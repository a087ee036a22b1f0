/*
 * Makes the same eight calls through one guarded set of ways, first outside a kiosk and then
 * inside it. The fakes write what they opened into one shared list, and `explain` writes there
 * too, so the list shows both what got through and in which order. The dialogs and the capture
 * list write nothing and are judged by their answers alone.
 */
import { expect, test } from 'vitest'
import { closeInKiosk } from './waysOut.ts'

test('a kiosk opens and shows nothing outside its window, and says so at each try', async () => {
  const happened: string[] = []
  let isKiosk = false
  const ways = closeInKiosk(
    {
      openExternal: (url) => void happened.push(url),
      openFileWithSystem: async (path) => (happened.push(path), 'no program'),
      openDirectory: async (path) => void happened.push(path),
      revealFileInFolder: (path) => void happened.push(path),
      showOpenDialog: async () => ({ canceled: false, filePaths: ['/b.png'] }),
      showSaveDialog: async () => ({ canceled: false, filePath: '/a.png' }),
      showWebBrowser: async () => void happened.push('web browser'),
      listCaptureWindows: async () => [{ id: '1', name: 'Letters', thumbnailDataUrl: null }],
    },
    () => isKiosk,
    () => void happened.push('explained'),
  )
  const tryAll = async () => {
    ways.openExternal('https://example.org')
    ways.revealFileInFolder('/folder')
    await ways.openDirectory('/games')
    await ways.showWebBrowser()
    const answers = [
      await ways.openFileWithSystem('/file'),
      await ways.showSaveDialog({}),
      await ways.showOpenDialog({}),
      await ways.listCaptureWindows(),
    ]
    // Emptying the list with `splice` gives the second round a fresh start. The answers are
    // awaited before this line, so the list is complete by then.
    return [answers, happened.splice(0)]
  }
  expect(await tryAll()).toEqual([
    [
      'no program',
      { canceled: false, filePath: '/a.png' },
      { canceled: false, filePaths: ['/b.png'] },
      [{ id: '1', name: 'Letters', thumbnailDataUrl: null }],
    ],
    ['https://example.org', '/folder', '/games', 'web browser', '/file'],
  ])
  // The same `ways` stay in use: the guard must ask at each call, not when it wraps.
  isKiosk = true
  expect(await tryAll()).toEqual([
    ['', { canceled: true }, { canceled: true, filePaths: [] }, []],
    Array(8).fill('explained'),
  ])
})
