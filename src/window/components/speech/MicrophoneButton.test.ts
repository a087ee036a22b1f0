/*
 * Covers the microphone button and the recording surface, which act on the same recorder,
 * transcription and speech stores. Most tests open a chat window, replace parts of those stores
 * through pretend, mount a component and then press it or read its state. The window has to come
 * first, since the mounts take over the pinia that is active at that moment. No sound is recorded:
 * the tests set the recorder's flags themselves or replace its methods.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { CLASSROOM_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import { useConversations } from '../../store/chat/conversations.ts'
import { openChatWindow } from '../../store/chat/testing.ts'
import { useAudioRecorder } from '../../store/speech/audioRecorder.ts'
import { transcribeDirect } from '../../store/speech/directSpeech.ts'
import { useSpeechIO } from '../../store/speech/speechIO.ts'
import { useSpeechToText } from '../../store/speech/speechToText.ts'
import { useTranscription } from '../../store/speech/transcription.ts'
import { pretend } from '../../testing/standIns.ts'
import MicrophoneButton from './MicrophoneButton.vue'
import RecordingSurface from './RecordingSurface.vue'

enableAutoUnmount(afterEach)

test.each([
  ['the microphone', () => mount(MicrophoneButton, { global: { plugins: [getActivePinia()!] } })],
  [
    'the recording surface',
    () => mount(RecordingSurface, { props: { busy: true, disabled: true }, global: { plugins: [getActivePinia()!] } }),
  ],
])('%s stops a recording also while a model comes and the engine is made ready', async (_, open) => {
  // A download at 5 percent and an engine in preparation are both reasons to switch the button
  // off, so the test has them at once.
  await openChatWindow({ others: { downloads: { downloadOf: () => ({ percent: 5, queued: false }) } } })
  pretend(useSpeechIO(), { transcriptionAvailable: true, preparingStt: true })
  const recorder = useAudioRecorder()
  const view = open()
  const button = view.get('button')
  // A button may be off natively or only by its ARIA attribute, and either counts here.
  const isOff = () => button.element.matches(':disabled, [aria-disabled]')
  expect([isOff(), button.html()]).toEqual([true, expect.not.stringContaining('Stop recording')])
  recorder.isRecording = true
  await view.vm.$nextTick()
  expect([isOff(), view.html()]).toEqual([false, expect.stringContaining('Stop recording')])
  // An inert ancestor would swallow the click even on an enabled button, so there must be none
  // while a recording runs.
  expect(view.find('[inert]').exists()).toBe(false)
})

test('a double click stops a recording, and does not cancel its transcription', async () => {
  await openChatWindow()
  const cancel = vi.fn()
  pretend(useTranscription(), { isUnderWay: true, cancel })
  const recorder = useAudioRecorder()
  // The replacement goes from recording to transcribing at once, so the second click already meets
  // a button whose press could cancel.
  pretend(recorder, {
    stopRecording: () => void Object.assign(recorder, { isRecording: false, isTranscribing: true }),
  })
  recorder.isRecording = true
  // Time stands still from here on, so the first two clicks fall on the same moment and count as a
  // double click.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const view = mount(MicrophoneButton, { global: { plugins: [getActivePinia()!] } })
  await view.get('button').trigger('click')
  await view.get('button').trigger('click')
  expect(cancel).not.toHaveBeenCalled()
  // A full second later the click is one of its own, and now it does cancel.
  vi.advanceTimersByTime(1000)
  await view.get('button').trigger('click')
  expect(cancel).toHaveBeenCalledOnce()
})

test('a held key presses the microphone once, and Tab goes on', async () => {
  await openChatWindow()
  const button = mount(MicrophoneButton, { global: { plugins: [getActivePinia()!] } }).get('button').element
  // dispatchEvent returns false when a listener has prevented the default, so the negation means
  // the key was taken. A repeated Enter must be, or holding it would press again and again; Tab
  // has to stay with the browser.
  const isTaken = (key: string) =>
    !button.dispatchEvent(new KeyboardEvent('keydown', { key, repeat: true, cancelable: true }))
  expect([isTaken('Enter'), isTaken('Tab')]).toEqual([true, false])
})

test('an engine that is still looked for is not called missing', async () => {
  await openChatWindow()
  // The state is set before each mount, so the two names come from two separate buttons.
  const nameWhile = (isLookedFor: boolean) => {
    pretend(useSpeechToText(), { isLookedFor })
    const view = mount(MicrophoneButton, { global: { plugins: [getActivePinia()!] } })
    return view.get('button').attributes('aria-label')
  }
  expect([nameWhile(true), nameWhile(false)]).toEqual([
    'Starting speech service…',
    expect.stringMatching(/^Install the .* to use voice input$/),
  ])
})

test('while a file is written down, the microphone records, and each is followed and cancelled where it began', async () => {
  await openChatWindow({ others: { downloads: { downloadOf: () => undefined } } })
  const ended: string[] = []
  const startRecording = vi.fn()
  pretend(useSpeechIO(), {
    transcriptionAvailable: true,
    readyTranscriptionForInput: async () => ({ downloadPrompted: false }),
    // This transcription never ends by itself. It takes its name from the blob's text, waits for
    // its own abort signal, notes the name and throws the reason, so the list tells which one was
    // cancelled and in what order. Only the file reports progress.
    transcribe: async (audio, { signal, onProgress } = {}) => {
      const name = await audio.text()
      if (name === 'file') onProgress?.(0.4)
      await new Promise((resolve) => signal!.addEventListener('abort', resolve))
      ended.push(name)
      throw signal!.reason
    },
  })
  const recorder = useAudioRecorder()
  pretend(recorder, { startRecording })
  const file = transcribeDirect(new Blob(['file']), 'Talk.wav', useConversations().activeKey)
  const microphone = mount(MicrophoneButton, { global: { plugins: [getActivePinia()!] } })
  // The file is already being transcribed here, yet the microphone must still offer to record.
  expect(microphone.get('button').attributes('aria-label')).toBe('Speak your prompt')
  await microphone.get('button').trigger('click')
  await vi.waitUntil(() => startRecording.mock.calls.length > 0)
  // Moves the date on by a second, so that the later click on the microphone isn't taken for the
  // second half of a double click with the one above.
  vi.setSystemTime(Date.now() + 1000)
  onTestFinished(() => void vi.useRealTimers())
  recorder.isTranscribing = true
  const prompt = useTranscription().writeDown(new Blob(['prompt']))
  const options = { props: { busy: true, disabled: false }, global: { plugins: [getActivePinia()!] } }
  const surface = mount(RecordingSurface, options)
  // The file's progress of 0.4 appears as 40% on the surface, although the prompt is being
  // transcribed as well.
  await vi.waitUntil(() => surface.text().includes('40%'))
  await surface.get('button.upload').trigger('click')
  // Awaiting it directly also proves that a cancelled transcription settles without an error,
  // since a rejection would fail the test.
  await file
  expect(ended).toEqual(['file'])
  await microphone.get('button').trigger('click')
  await prompt
  expect(ended).toEqual(['file', 'prompt'])
})

test('a station that takes only sample prompts takes no recordings either', async () => {
  await openChatWindow()
  pretend(useSpeechIO(), { transcriptionAvailable: true })
  const inertWith = (demoModePromptDisabled: boolean) => {
    globalThis.__ZMBX_SHARED_USE__ = { ...CLASSROOM_OPTIONS, demoModePromptDisabled }
    const options = { props: { busy: false, disabled: false }, global: { plugins: [getActivePinia()!] } }
    // A set inert attribute may read as an empty string, which is falsy, so its presence is told
    // by comparing with undefined.
    return mount(RecordingSurface, options).attributes('inert') !== undefined
  }
  expect([inertWith(false), inertWith(true)]).toEqual([false, true])
})

test('while a chat’s answer is written, the recording surface waits for it, and transcribes nothing', async () => {
  await openChatWindow()
  pretend(useSpeechIO(), { transcriptionAvailable: true })
  const options = { props: { busy: true, disabled: false }, global: { plugins: [getActivePinia()!] } }
  const button = mount(RecordingSurface, options).get('button')
  // The button keeps its usual name and only reports being busy: the chat's work mustn't look like
  // a transcription.
  expect([button.text(), button.attributes('aria-busy')]).toEqual(['Record', 'true'])
})

test('who turns to speaking by the keyboard has it at the record button, unless he is elsewhere by then', async () => {
  await openChatWindow()
  pretend(useSpeechIO(), { transcriptionAvailable: true })
  const elsewhere = document.body.appendChild(document.createElement('input'))
  // With no other place the record button gets the focus. In the second round the input is focused
  // before the next frame and must keep it; it has no id, hence the empty string.
  for (const [place, focused] of [
    [null, 'stt-record-button'],
    [elsewhere, ''],
  ] as const) {
    const options = { props: { busy: false, disabled: false }, global: { plugins: [getActivePinia()!] } }
    const view = mount(RecordingSurface, { ...options, attachTo: document.body })
    place?.focus()
    await new Promise(requestAnimationFrame)
    expect(document.activeElement?.id).toBe(focused)
    // The surface has to go before the next round, or two record buttons would share one id.
    view.unmount()
  }
})
