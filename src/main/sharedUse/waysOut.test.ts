import { expect, test } from 'vitest'
import { closeInKiosk } from './waysOut.ts'

test('a kiosk opens nothing outside its window, and says so at each try', async () => {
  const happened: string[] = []
  let isKiosk = false
  const ways = closeInKiosk(
    {
      openExternal: (url) => void happened.push(url),
      openFileWithSystem: async (path) => (happened.push(path), 'no program'),
      revealFileInFolder: (path) => void happened.push(path),
      showSaveDialog: async () => ({ canceled: false, filePath: '/a.png' }),
    },
    () => isKiosk,
    () => void happened.push('explained'),
  )
  const tryAll = async () => {
    ways.openExternal('https://example.org')
    ways.revealFileInFolder('/folder')
    const answers = [await ways.openFileWithSystem('/file'), await ways.showSaveDialog({})]
    return [answers, happened.splice(0)]
  }
  expect(await tryAll()).toEqual([
    ['no program', { canceled: false, filePath: '/a.png' }],
    ['https://example.org', '/folder', '/file'],
  ])
  isKiosk = true
  expect(await tryAll()).toEqual([['', { canceled: true }], Array(4).fill('explained')])
})
