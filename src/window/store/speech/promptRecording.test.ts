/*
 * Drives the microphone's way into the prompt without any sound. The recorder's methods are
 * replaced, so a test clicks through toggleRecording and then plays the recorder itself, by
 * calling the receivers that followRecorder has registered. What comes of it is read from the
 * draft, the conversation's messages and the reported errors.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { CLASSROOM_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import type { ChatPreset } from '../../../common/types/preset.ts'
import { chatPreset } from '../../testing/presets.ts'
import { pretend } from '../../testing/standIns.ts'
import { openChatWindow } from '../chat/testing.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { useErrors } from '../errors.ts'
import { usePromptStore } from '../prompt.ts'
import { useDraft } from '../prompt/draft.ts'
import { useAudioRecorder } from './audioRecorder.ts'
import { followRecorder, toggleRecording } from './promptRecording.ts'
import { useSpeechIO } from './speechIO.ts'

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))

interface Receivers {
  text(text: string): Promise<void>
  clip(wav: Blob): Promise<void>
}

/** A microphone that only notes how it is started, and hands on what the test says. */
async function openWindow(fields: Partial<ChatPreset> = {}) {
  const { conversations } = await openChatWindow({ presets: [chatPreset('Preset', fields)] })
  const [speech, recorder, prompt] = [useSpeechIO(), useAudioRecorder(), usePromptStore()]
  const starts: unknown[] = []
  // Empty until followRecorder registers its two callbacks, which the replaced methods below put
  // in here.
  const receivers = {} as Receivers
  pretend(speech, {
    transcriptionAvailable: true,
    readyTranscriptionForInput: async () => ({ downloadPrompted: false }),
    transcribe: async () => ({ text: 'Remind me' }),
  })
  pretend(recorder, {
    startRecording: async (options) => void starts.push(options),
    registerTranscriptionCallback: (take) => void (receivers.text = take),
    registerRecordingCompleteHandler: (take) => void (receivers.clip = take),
  })
  // Has to come after the recorder's methods are replaced: it registers at once, and the receivers
  // would otherwise stay empty.
  followRecorder()
  return { speech, recorder, prompt, conversations, starts, receivers }
}

test('what is said becomes the prompt, whose answer may be read aloud', async () => {
  const { speech, starts, receivers } = await openWindow()
  await toggleRecording()
  await receivers.text('Hello')
  expect([starts, useDraft().text, speech.pendingVoiceTurn]).toEqual([[{ manualStopOnly: false }], 'Hello', true])
})

test('what was typed stays: a recording is written where the caret is', async () => {
  const { receivers } = await openWindow()
  useDraft().text = 'I think that would be better.'
  const field = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => field.remove())
  field.id = 'prompt-input'
  // The caret counts only while the field holds the same text as the draft. If they differed, the
  // words would go to the end.
  field.value = useDraft().text
  field.setSelectionRange(13, 13)
  await receivers.text('The blue ship.')
  expect(useDraft().text).toBe('I think that the blue ship would be better.')
})

test('whoever types on ends his sentence before what he said is written', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { receivers } = await openWindow()
  const field = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => field.remove())
  field.id = 'prompt-input'
  const type = (text: string) => {
    useDraft().text = field.value = text
    // The listener sits on the document, so the key press must bubble up to it.
    field.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true }))
  }
  // Typing has to begin before the text arrives, or it would be written at once.
  type('I g')
  const isWritten = receivers.text('The ship is late.')
  await vi.advanceTimersByTimeAsync(1500)
  // Starts the pause of 2000 ms anew at 1500. At 3000 only 1500 have passed, so the words still
  // wait; at 3500 they are written.
  type('I go.')
  await vi.advanceTimersByTimeAsync(1500)
  expect(useDraft().text).toBe('I go.')
  await vi.advanceTimersByTimeAsync(500)
  await isWritten
  expect(useDraft().text).toBe('I go. The ship is late.')
})

test('whoever has gone to another mode finds what was said on the way back', async () => {
  const { prompt, receivers } = await openWindow()
  prompt.setModeOnly('imageGen')
  // Not awaited, here and below: the promise settles only once the chat mode is back, and the test
  // would hang. Both texts wait side by side and must come out in the order in which they were
  // said.
  void receivers.text('Hello.')
  void receivers.text('Hello again.')
  const elsewhere = useDraft().text
  prompt.setModeOnly('chat')
  await flushPromises()
  expect([elsewhere, useDraft().text]).toEqual(['', 'Hello. Hello again.'])
})

test('nothing is recorded when a model was asked for, without an engine, or when the user has gone elsewhere', async () => {
  const { speech, starts, prompt } = await openWindow()
  // First of three attempts, each of which ends before startRecording for another reason: a
  // download was asked for, the engine fails, the mode changes during the wait.
  pretend(speech, { readyTranscriptionForInput: async () => ({ downloadPrompted: true }) })
  await toggleRecording()
  expect(document.body.textContent).toContain('Press the microphone to start recording.')
  pretend(speech, {
    readyTranscriptionForInput: () => Promise.reject(new Error('The disk is full')),
  })
  await toggleRecording()
  pretend(speech, {
    async readyTranscriptionForInput() {
      // Changes the mode while toggleRecording waits, so that the place of the button is no longer
      // the one noted at the click.
      prompt.setModeOnly('audio')
      return { downloadPrompted: false }
    },
  })
  await toggleRecording()
  // No start from any attempt, and one error only: neither the download nor the change of mode
  // counts as a failure.
  expect([starts, useErrors().recentErrors]).toMatchObject([
    [],
    [{ code: 'inference/stt-unavailable', userMessage: 'The disk is full' }],
  ])
})

test('with the preset that writes down speech, a clip stays with the conversation in which it began', async () => {
  const { conversations, starts, receivers } = await openWindow({ sttPreset: true })
  // Read before the new conversation is added, as toggleRecording notes its key at the click too.
  const key = conversations.activeKey
  await toggleRecording()
  conversations.addNewConversation()
  // Waits for as long as this preset is active, so it must not show up in the draft.
  void receivers.text('Not a prompt')
  await receivers.clip(new Blob(['RIFF....WAVE']))
  await flushPromises()
  const said = useOpenAiCompatibleChat()
    .getMessagesForKey(key)
    ?.map(({ parts }) => parts[0])
  expect([starts, useDraft().text, said]).toMatchObject([
    [{ manualStopOnly: true }],
    '',
    [{ text: '🎤 Recording' }, { text: 'Remind me' }],
  ])
})

test('a prompt that a station locks stays as it is, and a failed recording is told', async () => {
  const { recorder, receivers } = await openWindow()
  globalThis.__ZMBX_SHARED_USE__ = { ...CLASSROOM_OPTIONS, demoModePromptDisabled: true }
  // Dropped at once and not kept waiting, since the lock is looked at before anything else.
  void receivers.text('Hello')
  // With no unwritten recording there is nothing to retry, so the report isn't silenced. The
  // watcher runs only after the flush.
  recorder.error = 'The microphone is in use'
  await flushPromises()
  expect([useDraft().text, useErrors().recentErrors]).toMatchObject([
    '',
    [{ code: 'inference/audio-record-failed', surface: 'toast', userMessage: 'The microphone is in use' }],
  ])
})
