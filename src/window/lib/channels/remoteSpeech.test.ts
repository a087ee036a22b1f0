/*
 * Drives the speech helper with a fake messenger and fake speech functions, so no model, download
 * or sound is needed. The first half follows recordings on their way to text, with the reasons why
 * that may fail; the second half follows answers being read aloud. What the channel was sent is
 * collected in `said`, and the tests compare that whole list, so a message too many fails them as
 * well.
 */
import { expect, test, vi } from 'vitest'
import { fakeMessenger } from '../../testing/channels.ts'
import '../../testing/partTexts.ts'
import { createRemoteSpeech, type RemoteSpeechOptions } from './remoteSpeech.ts'

const model = { repo_id: 'own/ears', type: 'speech', backend: 'whisper', model_path: '' } as never
const clip = { mime: 'audio/ogg', data_base64: '' }

/**
 * Without arguments everything succeeds: a backend is installed, nothing is missing and downloads
 * are agreed to. What a test passes in is spread last and replaces only the functions it names.
 */
function open({
  transcription,
  synthesis,
}: {
  transcription?: Partial<RemoteSpeechOptions['transcription']>
  synthesis?: Partial<RemoteSpeechOptions['synthesis']>
} = {}) {
  const options = {
    transcription: {
      ready: vi.fn(async () => {}),
      transcribe: vi.fn(async () => ' Hello '),
      // The string `none` stands for the error of a missing endpoint; the last row of the failure
      // table rejects with it.
      isNoEndpoint: (error: unknown) => error === 'none',
      installed: () => true,
      missing: async () => [],
      download: vi.fn(async () => true),
      ...transcription,
    },
    synthesis: {
      allowed: () => true,
      speakable: (text: string) => text.replaceAll('*', ''),
      synthesize: vi.fn(async () => ({ audioBase64: 'AAAA', mediaType: 'audio/wav' })),
      missing: async () => false,
      install: vi.fn(async () => true),
      ...synthesis,
    },
    answerDownload: vi.fn(async () => true),
    log: vi.fn(),
  }
  // The very mocks that `speech` works with are handed out too, so that a test can read their
  // calls or change their next result.
  return { ...fakeMessenger(), ...options, speech: createRemoteSpeech(options) }
}

test('recordings become one text, once their model is there', async () => {
  const { speech, adapter, said, transcription } = open({ transcription: { missing: async () => [model] } })
  expect(await speech.transcribe(adapter, [clip, clip])).toBe('Hello Hello')
  // Two clips, yet one download with the one missing model, and no word in the channel when all
  // goes well. Each ` Hello ` is trimmed before the two are joined with a blank.
  expect([said, vi.mocked(transcription.download).mock.calls]).toEqual([[], [[[model]]]])
})

// The rows fail at successive points: no backend, a declined download, an error while looking for
// models, one at the start and one during the transcription itself.
test.each([
  [{ installed: () => false }, /backend/i],
  [{ missing: async () => [model], download: async () => false }, /model/i],
  [{ missing: () => Promise.reject(new Error('No disk')) }, /No disk/],
  [{ ready: () => Promise.reject(new Error('No start')) }, /No start/],
  [{ transcribe: () => Promise.reject('none') }, /backend/i],
] as [Partial<RemoteSpeechOptions['transcription']>, RegExp][])(
  'whoever sent a recording that is lost hears why, once: %o',
  async (transcription, words) => {
    const { speech, adapter, said } = open({ transcription })
    expect(await speech.transcribe(adapter, [clip])).toBe(null)
    // Exactly one message: a failure in the preparation must not be reported again by the
    // transcription.
    expect(said).toEqual([expect.stringMatching(words)])
  },
)

test('an answer is read aloud, and never costs its text', async () => {
  const { speech, adapter, said, synthesis, log } = open()
  await speech.speak(adapter, '**Yes**')
  expect(synthesis.synthesize).toHaveBeenCalledWith('Yes')
  // Only the next call fails. `speak` must still resolve, leaving one entry in the log and nothing
  // in the channel but the voice of the first answer.
  vi.mocked(synthesis.synthesize).mockRejectedValueOnce(new Error('No voice'))
  await speech.speak(adapter, 'No')
  expect([said, log.mock.calls.length]).toEqual([['voice: audio/wav'], 1])
})

test('a missing voice is fetched once the user agrees', async () => {
  // The first attempt yields nothing, which makes `speak` ask whether something is missing and
  // install it. The second attempt, after that, brings the clip.
  const synthesize = vi.fn<RemoteSpeechOptions['synthesis']['synthesize']>().mockResolvedValueOnce(undefined)
  synthesize.mockResolvedValueOnce({ audioBase64: 'AAAA', mediaType: 'audio/wav' })
  const { speech, adapter, said, synthesis } = open({ synthesis: { synthesize, missing: async () => true } })
  await speech.speak(adapter, 'Yes')
  expect([said, vi.mocked(synthesis.install).mock.calls.length]).toEqual([['voice: audio/wav'], 1])
})
