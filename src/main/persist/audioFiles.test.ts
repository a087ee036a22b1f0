/*
 * Saves clips into a folder for test data and checks which file each one ends up in. What is
 * expected covers both the path that the caller gets and the bytes on the disk.
 */
import { basename } from 'node:path'
import { expect, test } from 'vitest'
import { createAudioFiles } from './audioFiles.ts'
import { useTestUserData } from './kit/testUserData.ts'

const data = useTestUserData()
const files = createAudioFiles({ noteVisitorFile: async () => {} })
const base64 = (text: string) => Buffer.from(text).toString('base64')

test('clips of one name saved at the same moment all survive', async () => {
  // The search for a free name looks at the disk, so each clip must be finished before the next
  // one chooses its name.
  const paths = await Promise.all(
    ['one', 'two', 'three'].map((text) => files.saveGeneratedAudioFile(base64(text), 'reply')),
  )
  expect(paths.map((path) => basename(path)).sort()).toEqual(['reply.wav', 'reply_1.wav', 'reply_2.wav'])
  expect(await Promise.all(paths.map((path) => data.text(`audio/${basename(path)}`)))).toEqual(['one', 'two', 'three'])
  expect(await files.saveGeneratedAudioFile(base64('four'), 'reply.wav', { overwrite: true })).toBe(
    data.path('audio/reply.wav'),
  )
  expect(await data.text('audio/reply.wav')).toBe('four')
  expect((await data.names('audio')).length).toBe(3)
})

// Only the last component counts, and a run of other characters becomes one underscore: " (" turns
// into "_".
test.each([
  ['Reply.WAV', 'Reply.WAV'],
  ['../../etc/my voice (new).mp3', 'my_voice_new_.mp3.wav'],
  ['C:\\clips\\übung', '_bung.wav'],
])('the clip "%s" is called %s', async (name, file) => {
  expect(await files.saveGeneratedAudioFile('', name)).toBe(data.path(`audio/${file}`))
})

test('a second clip without a name is a sound file too', async () => {
  // This one is stored as ".wav", and the number goes before the last dot.
  await files.saveGeneratedAudioFile('', '')
  expect(await files.saveGeneratedAudioFile('', '')).toBe(data.path('audio/_1.wav'))
})
