/*
 * Checks the speech helpers as plain functions: Markdown to the words read aloud, voices and
 * conversations to seeds, labels and file names, and several WAV files to one. Tables pair an
 * input with its exact result, and their rows run as separate tests. No speech server takes part:
 * the sound comes from `hum`, and its bytes are changed here to look like what servers send.
 */
import { expect, test } from 'vitest'
import { hum, secondsOf } from '../../../../tests/fakes/sound.ts'
import { joinWav } from './joinWav.ts'
import {
  resolveTtsSpeakerLabel,
  seedForVoice,
  stableVoiceSeed,
  voicePreviewFileName,
  voicePreviewSentence,
  type SpokenWith,
} from './savedVoices.ts'
import { markdownToSpeechText } from './speechText.ts'
import { buildTtsAudioFileName, formatTtsAudioTimestamp } from './ttsFileNames.ts'

// Single tildes are strikethrough to marked's own GFM rules, so the tablets row would lose its
// ranges without the custom tokenizer. The nested list stands after a blank line because it is a
// block of its own within its item.
test.each([
  ['**Hello** and [a link](https://example.org)', 'Hello and a link'],
  ['# Title\nA paragraph with `code`.', 'Title\n\nA paragraph with code.'],
  ['Before\n\n```js\nlet a\n```\n\n---\n\nafter', 'Before\n\nafter'],
  ['```\nonly code\n```', ''],
  ['- one\n- two\n  - three', 'one\ntwo\n\nthree'],
  ['| A | B |\n|---|---|\n| 1 | **2** |', 'A, B\n1, 2'],
  ['| A |\n|---|\n| Milk<br>Eggs |', 'A\nMilk Eggs'],
  ['![a **red** boat](zmbx-media://x) and ![](y)', 'a red boat and'],
  ['> quoted\n> twice', 'quoted\ntwice'],
  ['Take 1~2 tablets, 2~3 times a day.', 'Take 1~2 tablets, 2~3 times a day.'],
  ['one\ntwo\n\n\n\nthree', 'one\ntwo\n\nthree'],
  ['some <b>bold</b> text and \\*stars\\*', 'some bold text and *stars*'],
  ['', ''],
])('%j is read aloud as %j', (markdown, spoken) => {
  expect(markdownToSpeechText(markdown)).toBe(spoken)
})

// 32,000 characters of unclosed emphasis may take at most three seconds. Processor time is
// measured instead of the clock, so that waiting for other processes doesn't count.
test('what a model writes that has lost itself holds nobody up', () => {
  const before = process.cpuUsage()
  markdownToSpeechText('1.**'.repeat(8000))
  expect(process.cpuUsage(before).user / 1e6).toBeLessThan(3)
})

// The T in an expected name stands for the timestamp, and only the first T is replaced. Of the key
// the last ten characters count: 1719859200123 gives 9859200123.
test.each([
  ['1719859200123', 'Podcast intro script', 'episode-01', 'Podcast_intro_script_9859200123_T_episode_01.wav'],
  ['123', '…', undefined, 'untitled_123_T.wav'],
  ['123', '日本語', '  ', 'untitled_123_T.wav'],
  ['a b/c', '../../etc', 'take.WAV', 'etc_a_bc_T_take.wav'],
  ['k', 'x'.repeat(50), 'y'.repeat(50), `${'x'.repeat(36)}_k_T_${'y'.repeat(24)}.wav`],
])('clip of %j named %j, %j', (conversationKey, conversationLabel, userSlug, name) => {
  // Months count from 0, so 6 is July.
  const now = new Date(2026, 6, 1, 9, 5, 3, 7)
  expect(formatTtsAudioTimestamp(now)).toBe('20260701_090503007')
  expect(buildTtsAudioFileName({ conversationKey, conversationLabel, userSlug, now })).toBe(
    name.replace('T', '20260701_090503007'),
  )
})

// The literal number pins the hash, since a changed seed would change how stored voices sound.
// Seed 0 is a valid choice and stays; -1, 2 ** 31, 1.5 and a missing one give way to the derived
// seed.
test('the seed of a description never changes', () => {
  expect([stableVoiceSeed('abc', ''), stableVoiceSeed(' ABC ', '  ')]).toEqual([1614007443, 1614007443])
  const derived = stableVoiceSeed('a', 'b')
  const seeds = [0, 7, -1, 2 ** 31, 1.5, undefined].map((seed) => seedForVoice({ name: 'a', instruct: 'b', seed }))
  expect(seeds).toEqual([0, 7, derived, derived, derived, derived])
})

test.each([
  ['  Night porter!', 'voice_preview_night_porter.wav'],
  ['NARRATOR', 'voice_preview_narrator.wav'],
  ['x'.repeat(200), `voice_preview_${'x'.repeat(40)}.wav`],
  ['🎙️', 'voice_preview_unnamed.wav'],
  ['', 'voice_preview_unnamed.wav'],
])('the recording of the voice %j', (name, file) => {
  expect(voicePreviewFileName(name)).toBe(file)
})

test('a voice introduces itself', () => {
  expect([voicePreviewSentence(' Marlene '), voicePreviewSentence(' ')]).toEqual([
    "Hi, I'm Marlene",
    "Hi, I'm your new voice",
  ])
})

// A voice's name wins over everything and is matched whatever its case, but a description has to
// match exactly: "calm" doesn't find "Calm".
test.each<[Partial<SpokenWith>, string]>([
  [{ mode: 'voice_design', voiceName: ' narrator', speaker: 'Ryan' }, 'Narrator'],
  [{ mode: 'voice_design', voiceName: 'Nobody' }, 'Nobody'],
  [{ mode: 'voice_design', instruct: 'Calm', speaker: 'Ryan' }, 'Narrator'],
  [{ mode: 'voice_design', instruct: 'calm' }, 'custom'],
  [{ mode: 'voice_design' }, 'custom'],
  [{ mode: 'custom_voice', speaker: 'Eric' }, 'Eric'],
  [{ mode: 'custom_voice' }, 'Ryan'],
])('%j is told as %s', (spoken, label) => {
  const savedVoices = [{ name: 'Narrator', instruct: 'Calm' }]
  expect(resolveTtsSpeakerLabel({ mode: 'custom_voice', defaultSpeaker: 'Ryan', savedVoices, ...spoken })).toBe(label)
})

test('sounds are joined behind whatever their server says about itself', () => {
  const plain = hum({ seconds: 0.1 })
  // A chunk with an odd size of 3 and a byte of padding, 12 bytes in all. A reader that forgets
  // the padding misses the data chunk after it.
  const note = Uint8Array.from('LIST\x03\0\0\0abc\0', (letter) => letter.charCodeAt(0))
  const noted = new Uint8Array([...plain.subarray(0, 36), ...note, ...plain.subarray(36)])
  // The first file keeps its longer header, and the second loses its 44 bytes.
  expect(joinWav([noted, plain]).length).toBe(noted.length + plain.length - 44)
})

test.each([0, 0xffffffff])('sounds whose server did not know their size, and wrote %i, are joined whole', (size) => {
  const streamed = hum({ seconds: 0.1 })
  // Byte 40 holds the size of the data chunk in a plain 44-byte header.
  new DataView(streamed.buffer).setUint32(40, size, true)
  expect(secondsOf(joinWav([streamed, streamed]))).toBeCloseTo(0.2)
})
