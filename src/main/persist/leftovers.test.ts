import { expect, test } from 'vitest'
import { useTestUserData } from './kit/testUserData.ts'
import { removeLeftovers, removeSmallPicturesWithoutOriginal } from './leftovers.ts'

const data = useTestUserData()

test('what a killed write has left goes a day later, and nothing else', async () => {
  const now = 1_800_000_000_000
  const old = now - 90_000_000
  const kept = ['conversations/1.json', `conversations/1.json.8.${now - 1000}.tmp`, 'conversations/notes.tmp']
  const left = [`conversations/1.json.7.${old}.tmp`, `preferences.json.7.${old}.tmp`]
  for (const name of [...kept, ...left]) await data.put(name, {})
  await removeLeftovers(now)
  expect(await data.names()).toEqual(['conversations', ...kept])
})

test('a small picture goes when its original has gone', async () => {
  for (const name of ['media/a.png', 'media/small/a.png.webp', 'media/small/input/b.png.webp']) await data.put(name, {})
  await removeSmallPicturesWithoutOriginal()
  expect(await data.names()).toEqual([
    'media',
    'media/a.png',
    'media/small',
    'media/small/a.png.webp',
    'media/small/input',
  ])
})
