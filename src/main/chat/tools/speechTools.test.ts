/*
 * Checks how speech is written to a file and how audio in a conversation is written down, with the
 * window that does the actual work replaced by a prepared answer. `collaborators` makes the
 * dependencies and returns the lists they fill: what was asked, which labels were shown and which
 * files were saved. A tool gets these dependencies first, then an input, a call and a context.
 * Each test makes its own set, so nothing carries over.
 */
import { expect, test, vi } from 'vitest'
import type { ChatAskBody, SpeechClipPayload } from '../../../common/types/asks.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import type { ChatAskOptions } from '../asks.ts'
import { createSpeechTool, createTranscriptionTool, type SpeechToolDeps } from './speechTools.ts'
import type { ChatToolCall, ChatToolContext } from './toolSet.ts'

const clip: SpeechClipPayload = { audioBase64: 'UklGRg==', mediaType: 'audio/wav', voice: 'af_heart', engine: 'kokoro' }

/** The window answers with `answer`, or fails. */
function collaborators(answer: unknown) {
  const asked: ChatAskBody[] = []
  const labels: string[] = []
  const saved: string[] = []
  const deps: SpeechToolDeps = {
    // The question is recorded and the phase reported before a failure is thrown, so both can be
    // seen even when the answer is an error.
    async askRenderer(body: ChatAskBody, { onPhase }: ChatAskOptions = {}) {
      asked.push(body)
      onPhase?.('generating')
      if (answer instanceof Error) throw answer
      return answer as never
    },
    // `push` returns the new length, so one less is the index of the name just added: the path
    // ends in that name.
    saveGeneratedAudioFile: async (_base64, name) => `/audio/${saved[saved.push(name) - 1]}`,
    // The new length of the list serves as the activity's id.
    trackChatToolActivity: ({ label }, work) => work(String(labels.push(label))),
    updateChatToolActivity: (_id, { label }) => void labels.push(label),
  }
  return { deps, asked, labels, saved }
}

const context = (request: Partial<ChatToolContext['request']> = {}) =>
  ({
    request: { conversationKey: '1719859200123', messages: [], ...request },
    readMedia: async (url: string) => `data:audio/ogg;base64,${btoa(url)}`,
  }) as unknown as ChatToolContext
const call = (abortSignal = new AbortController().signal) => ({ abortSignal }) as ChatToolCall

test('speaks into a file that is named after its conversation', async () => {
  // Months count from 0, so 6 is July and the names below contain `20260701`. The fixed clock
  // makes the milliseconds, 123, predictable too.
  vi.useFakeTimers({ now: new Date(2026, 6, 1, 14, 30, 52, 123) })
  const { deps, asked, labels, saved } = collaborators(clip)
  const speak = createSpeechTool(deps)
  const input = { text: 'Good evening', speaker: 'Ryan', outputFileName: 'hello' }
  // The speaker reported is the voice of the clip, `af_heart`, and not the `Ryan` that was asked
  // for.
  expect(await speak(input, call(), context())).toEqual({
    ok: true,
    message: 'Synthesized speech with Kokoro (af_heart).',
    savedFilePath: `/audio/${saved[0]}`,
    speaker: 'af_heart',
  })
  await speak({ text: 'Again' }, call(), context({ conversationLabel: 'Lighthouse' }))
  vi.useRealTimers()
  expect(saved).toEqual([
    'chat_59200123_9859200123_20260701_143052123_hello.wav',
    'Lighthouse_9859200123_20260701_143052123.wav',
  ])
  expect(asked[0]).toEqual({ kind: 'speech-synthesize', text: 'Good evening', voice: { speaker: 'Ryan' } })
  // The first label comes with the activity, the second from the `generating` phase.
  expect(labels.slice(0, 2)).toEqual(['Loading voice model…', 'Generating audio file…'])
})

test('a Qwen3 clip tells its language and mode', async () => {
  const { deps } = collaborators({ ...clip, engine: 'qwen3', voice: 'Ryan', language: 'English', mode: 'voice_clone' })
  expect(await createSpeechTool(deps)({ text: 'Hi' }, call(), context())).toMatchObject({
    message: 'Synthesized voice_clone speech (English, Ryan).',
    language: 'English',
    mode: 'voice_clone',
  })
})

test('what fails is an answer to the model and saves nothing; a stopped turn ends', async () => {
  const { deps, saved } = collaborators(new Error('no voice model'))
  const speak = createSpeechTool(deps)
  expect(await speak({ text: ' ' }, call(), context())).toEqual({ ok: false, message: 'No text to speak.' })
  expect(await speak({ text: 'Hi' }, call(), context())).toEqual({ ok: false, message: 'no voice model' })
  // The same error as above, but with an aborted signal it rejects and is no answer to the model.
  await expect(speak({ text: 'Hi' }, call(AbortSignal.abort()), context())).rejects.toThrow('no voice model')
  expect(saved).toEqual([])
})

const audio = (filename: string, url: string) => ({ type: 'file' as const, mediaType: 'audio/mpeg', filename, url })
/**
 * The older audio is inline, the newer one an address, so the cases below cover both ways of
 * sending.
 */
const messages: ZmbxUiMessage[] = [
  { id: '1', role: 'user', parts: [audio('first.mp3', 'data:audio/mpeg;base64,Zmlyc3Q=')] },
  { id: '2', role: 'user', parts: [audio('second.ogg', 'zmbx-media://second'), { type: 'text', text: 'What?' }] },
]

// Without a name the newest audio is taken. Inline audio is sent as its bytes and type, while an
// address is sent on as it is.
test.each([
  [{}, 'second.ogg', { url: 'zmbx-media://second' }],
  [{ fileName: 'first.mp3' }, 'first.mp3', { audioBase64: 'Zmlyc3Q=', mediaType: 'audio/mpeg' }],
])('with %j writes down %s', async (input, name, sent) => {
  const { deps, asked } = collaborators({ text: 'Hello there' })
  expect(await createTranscriptionTool(deps)(input, call(), context({ messages }))).toEqual({
    ok: true,
    message: `Transcribed ${name}.`,
    transcript: 'Hello there',
  })
  expect(asked).toEqual([{ kind: 'speech-transcribe', ...sent }])
})

test('a conversation without that audio says so', async () => {
  const { deps } = collaborators({ text: '' })
  // A name that fits nothing doesn't fall back to the two recordings that are there.
  expect(await createTranscriptionTool(deps)({ fileName: 'other.mp3' }, call(), context({ messages }))).toEqual({
    ok: false,
    message: 'No audio found in conversation. Please attach an audio file first.',
  })
})
