/*
 * Fills a throwaway home, runs one clean-up function and compares the names that remain, so that
 * removing too much fails as well as removing too little. The system's temporary folder points at
 * the same data folder, so one listing covers both. Nothing waits for files to age: the time is in
 * their names or passed in.
 */
import { readdir } from 'node:fs/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { noteUnfinished, unfinishedNotesFolder } from '../kernel/files/unfinished.ts'
import { useTestUserData } from './kit/testUserData.ts'
import { removeLeftovers, removeSmallPicturesWithoutOriginal, removeUnfinishedWork } from './leftovers.ts'

const data = useTestUserData()
beforeEach(() => {
  for (const name of ['TMPDIR', 'TEMP']) vi.stubEnv(name, data.path('.'))
})

test('what a killed write has left goes a day later, and nothing else', async () => {
  const now = 1_800_000_000_000
  // 25 hours ago, one hour past the limit.
  const old = now - 90_000_000
  // The second is one second old; notes.tmp carries no time in its name, so it counts as written
  // now.
  const kept = ['conversations/1.json', `conversations/1.json.8.${now - 1000}.tmp`, 'conversations/notes.tmp']
  const left = [`conversations/1.json.7.${old}.tmp`, `preferences.json.7.${old}.tmp`]
  for (const name of [...kept, ...left]) await data.put(name, {})
  await removeLeftovers(now)
  expect(await data.names()).toEqual(['conversations', ...kept])
})

test('what pages have stored that were to keep nothing goes a day after a kill', async () => {
  // Five characters follow "zembrix-page-" here; a profile has six.
  const kept = ['zembrix-page-notes', 'zembrix-page-notes/a.txt']
  const profiles = ['zembrix-page-a1B2c3', 'zembrix-page-a1B2c3/Cookies', 'zembrix-view-a1B2c3']
  for (const name of [kept[1]!, profiles[1]!, 'zembrix-view-a1B2c3/Cookies']) await data.put(name, {})
  await removeLeftovers()
  expect(await data.names()).toEqual(expect.arrayContaining(profiles))
  // A profile's age is its folder's modification time, so the clock is moved on by 25 hours
  // instead.
  await removeLeftovers(Date.now() + 90_000_000)
  expect(await data.names()).toEqual(kept)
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

test('what a killed agent has left goes with the next start, and nothing that an agent would call otherwise', async () => {
  for (const name of ['XDG_CONFIG_HOME', 'APPDATA']) vi.stubEnv(name, data.path('../settings'))
  const output = 'zembrix-output-00000000-0000-0000-0000-000000000000'
  const document = 'zembrix-document-a1B2c3'
  // The last two are noted but have no temporary name, so they stay. The temporary file of b.txt
  // has the name but no note, and stays too.
  const noted = ['work/a.txt.7.1800000000000.tmp', output, document, 'work', 'work/a.txt']
  for (const name of [
    'work/a.txt',
    noted[0],
    'work/b.txt.7.1800000000000.tmp',
    `${output}/output-1.txt`,
    `${document}/document`,
  ]) {
    await data.put(name, 'x')
  }
  for (const name of noted) noteUnfinished(unfinishedNotesFolder(), data.path(name))
  await removeUnfinishedWork()
  expect(await data.names()).toEqual(['work', 'work/a.txt', 'work/b.txt.7.1800000000000.tmp'])
  expect(await readdir(unfinishedNotesFolder())).toEqual([])
})
