/*
 * Checks speech that goes directly into a conversation, in both directions: a prompt that is
 * answered by a spoken file, and a recording that is answered by its transcript. For the first,
 * openWindow sets up a chat whose speech requests stay unanswered until finish is called, so a
 * test can look at a turn or stop it midway. A turn is therefore started without awaiting it, then
 * finished or stopped, and only then awaited. For the second, fetch is stubbed to answer or to
 * hang. In most tests talk boils the messages down to short lines for comparison.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createCancellation } from '../../../common/lib/appErrors.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import type { IpcOkWith } from '../../../common/types/rows.ts'
import { laterStores } from '../../parts/laterStores.ts'
import { chatPreset } from '../../testing/presets.ts'
import { useActivities } from '../activities.ts'
import { openChatWindow } from '../chat/testing.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { useErrors } from '../errors.ts'
import { answerAloud, transcribeDirect } from './directSpeech.ts'
import { useSpeechToText } from './speechToText.ts'
import { useTextToSpeech } from './textToSpeech.ts'
import { useFileTranscription, useTranscription } from './transcription.ts'

beforeEach(() => {
  for (const level of ['warn', 'error', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

type Clip = IpcOkWith<{ dataBase64: string; mediaType: string }>
const clip: Clip = { success: true, dataBase64: 'UklG', mediaType: 'audio/wav' }

/** Each text is spoken by an endpoint, when the test says so. */
async function openWindow() {
  // The resolvers of speech requests still waiting for an answer; finish takes the newest.
  const speaking: ((answer: Clip) => void)[] = []
  const textToSpeech = {
    selectedEngine: 'external',
    fallback: { enabled: true, baseUrl: 'http://127.0.0.1:8080/v1', model: '', voice: 'marlene' },
  }
  const { host, conversations, saved } = await openChatWindow({
    presets: [chatPreset('Text To Speech', { ttsPreset: true })],
    stored: { textToSpeech },
    answers: {
      synthesizeSpeech: () => new Promise((resolve) => speaking.push(resolve)),
      saveGeneratedAudio: (_audio, name) => ({ success: true, filePath: `/audio/${name}` }),
    },
  })
  await useTextToSpeech().init()
  Object.assign(laterStores, { directSpeech: { answerAloud } })
  return {
    host,
    saved,
    key: conversations.activeKey,
    chat: useOpenAiCompatibleChat(),
    // The first flush lets the turn get as far as its speech request, the second lets the answer
    // reach the messages. When no request is waiting, nothing is answered.
    async finish(answer = clip) {
      await flushPromises()
      speaking.pop()?.(answer)
      await flushPromises()
    },
  }
}

/** Who says what; of a spoken answer its outcome. */
function talk(messages: readonly ZmbxUiMessage[] = []): string[] {
  // One line for each part, not each message: a message with a text and a file would give two.
  return messages.flatMap(({ role, parts }) =>
    parts.map((part) => {
      if (part.type === 'text') return `${role}: ${part.text}`
      return part.type === 'tool-synthesizeTextToSpeech' ? `${role}: ${part.output?.message}` : part.type
    }),
  )
}

test('a text is spoken into an answer, and can be spoken anew', async () => {
  const { chat, saved, host, finish } = await openWindow()
  chat.fileInput = [{ type: 'file', mediaType: 'image/png', url: 'zmbx-media://input/a.png' }]
  const turn = chat.generate('Good evening')
  await flushPromises()
  // The attached image is cleared from the input, yet talk lists no file part: only the text
  // became part of the message.
  expect([talk(chat.messages), chat.processing, chat.fileInput]).toEqual([['user: Good evening'], true, []])
  expect(useActivities().activeItems.map(({ label }) => label)).toEqual(['Generating audio file…'])
  await finish()
  await turn
  const spoken = ['user: Good evening', 'assistant: Synthesized speech with the external endpoint (marlene).']
  // The last save must hold the same two messages as the window, so the answer was stored and not
  // only shown.
  expect([talk(chat.messages), chat.processing, talk(saved.at(-1)?.messages as ZmbxUiMessage[])]).toEqual([
    spoken,
    false,
    spoken,
  ])
  expect(chat.messages?.[1]).toMatchObject({
    metadata: { model: 'External TTS' },
    parts: [
      {
        input: { text: 'Good evening' },
        output: { ok: true, speaker: 'marlene', language: '', mode: 'custom_voice' },
      },
    ],
  })
  expect(host.callsOf('saveGeneratedAudio')[0]?.[1]).toMatch(/^Good_evening_/)

  // The old answer leaves the conversation as soon as the new one is begun, which the check before
  // finish shows.
  const again = chat.regenerate(chat.messages![1]!.id)
  await flushPromises()
  expect(talk(chat.messages)).toEqual(['user: Good evening'])
  await finish()
  await again
  expect(talk(chat.messages)).toEqual(spoken)
})

test('a stop leaves the prompt, gives an old answer back, and saves nothing that comes late', async () => {
  const { chat, host, finish } = await openWindow()
  const first = chat.generate('Good evening')
  await flushPromises()
  // The stop comes while the speech request is still unanswered. The finish after it delivers the
  // audio too late, and no file may be saved from it.
  chat.stop()
  await first
  await finish()
  expect([talk(chat.messages), chat.unsentPrompt, host.callsOf('saveGeneratedAudio')]).toEqual([
    ['user: Good evening'],
    undefined,
    [],
  ])
  const second = chat.generate('Good night')
  await finish()
  await second
  const before = talk(chat.messages)
  // Stopped before the new answer is there, so the old one must return: the conversation equals
  // what it was before.
  const again = chat.regenerate(chat.messages!.at(-1)!.id)
  await flushPromises()
  chat.stop()
  await again
  expect([talk(chat.messages), useErrors().recentErrors]).toEqual([before, []])
})

test('whoever declines the download of the voice has the text back, and reads no error', async () => {
  const { chat } = await openWindow()
  // Rejects with a cancellation that did not come from the stop button. Here the prompt leaves the
  // conversation and returns as unsentPrompt, whereas after a stop it stays among the messages.
  useTextToSpeech().synthesizeToWav = () => Promise.reject(createCancellation())
  await chat.generate('Good evening')
  expect([talk(chat.messages), chat.unsentPrompt, useErrors().recentErrors]).toEqual([[], 'Good evening', []])
})

// A plain message is passed on as it is, while a code is followed by a dash and an explanation.
test.each([
  ['Out of memory', 'Text To Speech failed: Out of memory'],
  ['DEVICE_LOST', /^Text To Speech failed: DEVICE_LOST — ./],
])('a failure with %j is an answer too', async (error, message) => {
  const { chat, finish } = await openWindow()
  const turn = chat.generate('Good evening')
  await finish({ success: false, error })
  await turn
  const [part] = chat.messages!.at(-1)!.parts
  expect(part).toMatchObject({ output: { ok: false, message: expect.stringMatching(message), savedFilePath: '' } })
  // The failure is recorded for the error list but marked silent, since the conversation already
  // shows it as an answer.
  expect(useErrors().recentErrors).toMatchObject([{ code: 'inference/tts-failed', surface: 'silent' }])
})

test('a recording is written down into its own conversation, silence into none', async () => {
  const { chat, key } = await openWindow()
  let text = 'Remind me'
  // The variable is read at each request, so changing text later changes what the next
  // transcription returns.
  vi.stubGlobal('fetch', async () => Response.json({ text }))
  onTestFinished(() => void vi.unstubAllGlobals())
  useSpeechToText().fallback = { enabled: true, baseUrl: 'http://127.0.0.1:2022/v1', model: '' }
  const audio = new Blob(['RIFF....WAVE'])
  await transcribeDirect(audio, 'Recording', key)
  // A blank transcript adds neither a prompt nor an answer; the user gets a notice on the page
  // instead.
  text = ' '
  await transcribeDirect(audio, 'Recording', key)
  expect(talk(chat.messages)).toEqual(['user: 🎤 Recording', 'assistant: Remind me'])
  expect(document.body.textContent).toContain("Couldn't make out any speech in that audio. Please try again.")
})

test('a recording whose transcription is cancelled waits until it is discarded; a file is still there', async () => {
  const { key } = await openWindow()
  // Hangs until its signal is aborted, so that the transcription is sure to be under way when it
  // is cancelled.
  vi.stubGlobal(
    'fetch',
    (_: string, { signal }: RequestInit) =>
      new Promise((_resolve, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
  )
  onTestFinished(() => void vi.unstubAllGlobals())
  useSpeechToText().fallback = { enabled: true, baseUrl: 'http://127.0.0.1:2022/v1', model: '' }
  const forget = vi.fn()
  const transcription = useTranscription()
  const waits = []
  // The callback decides which kind it is: without one the audio counts as a file, which is
  // cancelled through useFileTranscription and not kept; with one it is a recording, which then
  // waits for a retry.
  for (const whenDone of [undefined, forget]) {
    const writing = transcribeDirect(new Blob(['RIFF....WAVE']), 'Recording', key, whenDone)
    const underWay = whenDone ? transcription : useFileTranscription()
    // Cancelling before the transcription has begun would miss it, and the await on writing would
    // then never end.
    await vi.waitUntil(() => underWay.isUnderWay)
    underWay.cancel()
    await writing
    waits.push(transcription.canRetry)
  }
  // The cancellation alone must not call forget, because the recording is still needed for a
  // retry.
  expect([waits, forget.mock.calls]).toEqual([[false, true], []])
  transcription.discard()
  // Discarding calls forget exactly once and without arguments, which is what [[]] stands for.
  expect([transcription.canRetry, forget.mock.calls]).toEqual([false, [[]]])
})
