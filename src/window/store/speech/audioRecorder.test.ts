/** What becomes of clips, with a microphone that the test holds. That it opens and closes is proved in the real browser. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { freshWindow } from '../../testing/freshWindow.ts'
import { useAudioRecorder } from './audioRecorder.ts'
import { useSpeechIO } from './speechIO.ts'
import { useTranscription } from './transcription.ts'

/** Clips whose sound is the seconds that it is of. Whoever speaks holds his breath after three. */
vi.mock('../../lib/speech/wav.ts', () => ({
  // The text of the made-up wav names the bounds it was asked for, so a test can read from what
  // was heard where a clip was cut: from 293 to 593 gives "293 to 593", and a piece without an end
  // says "the end".
  convertToWav: async (_: Blob, { from, to }: { from: number; to?: number }) =>
    new Blob([`${from} to ${to ?? 'the end'}`], { type: 'audio/wav' }),
  // A pause is found 3 seconds after the second asked for, which makes each cut predictable: asked
  // for one after 290, it answers 293.
  findPause: async (_: Blob, after: number) => after + 3,
}))

/** Of every clip, whether its microphone is still open. */
let open: boolean[]
/**
 * Constraints are noted before the request is granted or refused, so refused requests count too.
 */
let wanted: MediaStreamConstraints[]
/**
 * The value of every frequency byte the analyser reports: 255 reads as level 100, 0 as silence.
 */
let loudness: number
let recorders: FakeRecorder[]
/**
 * Tests change this between clips to plug and unplug microphones.
 */
let plugged: string[]

/**
 * Stands in for MediaRecorder. It ignores what its constructor is given and, unlike a real one,
 * delivers no slices while it records: its only data comes with the stop.
 */
class FakeRecorder extends EventTarget {
  static isTypeSupported = (type: string) => type === 'audio/webm'
  state = 'inactive'
  mimeType = 'audio/webm'
  start() {
    this.state = 'recording'
    recorders.push(this)
  }
  /**
   * Both events come in a microtask, after stop() has returned, and the data comes first because
   * handle reads the slices as soon as it hears of the stop. The default of 1000 bytes is well
   * above the 256 that the store demands of a clip.
   */
  stop(bytes = 1000) {
    this.state = 'inactive'
    queueMicrotask(() => {
      this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['x'.repeat(bytes)]) }))
      this.dispatchEvent(new Event('stop'))
    })
  }
}

class FakeAudioContext {
  close = async () => {}
  createMediaStreamSource = () => ({ connect() {} })
  createAnalyser = () => ({ frequencyBinCount: 4, getByteFrequencyData: (all: Uint8Array) => void all.fill(loudness) })
}

/**
 * Entries with the same groupId are doubles of one microphone, of which loadAudioDevices keeps the
 * first. Left out, the group is the device's own.
 */
const microphone = (deviceId: string, groupId = deviceId) => ({
  kind: 'audioinput',
  deviceId,
  groupId,
  label: deviceId,
})

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  freshWindow()
  ;[open, wanted, recorders, loudness] = [[], [], [], 255]
  plugged = ['desk', 'headset']
  vi.stubGlobal('MediaRecorder', FakeRecorder)
  vi.stubGlobal('AudioContext', FakeAudioContext)
  vi.stubGlobal('navigator', {
    mediaDevices: {
      // A list with everything that loadAudioDevices must drop: the default entry, a camera, and a
      // double of each microphone. Of "desk" and "desk again" only "desk" may remain.
      enumerateDevices: async () => [
        microphone('default'),
        { kind: 'videoinput', deviceId: 'camera', groupId: 'c', label: '' },
        ...plugged.flatMap((name) => [microphone(name), microphone(`${name} again`, name)]),
      ],
      // Only an exact device can be refused here. An ideal one is not even looked at, so it opens
      // as long as anything is plugged in.
      async getUserMedia(constraints: { audio: { deviceId?: { exact?: string } } }) {
        wanted.push(constraints)
        const exact = constraints.audio.deviceId?.exact
        if (plugged.length === 0) throw new DOMException('Requested device not found', 'NotFoundError')
        if (exact && !plugged.includes(exact)) throw new Error('')
        // push returns the new length, so one less is the index of this opening. Stopping its
        // track turns just that entry to false and removes nothing, which keeps open as a history:
        // [false, true] is a closed clip followed by a running one.
        const index = open.push(true) - 1
        return { getTracks: () => [{ stop: () => (open[index] = false) }] }
      },
    },
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/**
 * An Error as transcript makes every transcription fail with it. Tests override single calls
 * through the returned mock, after which this answer applies again.
 */
function setUp(transcript: string | Error = 'Hello') {
  const recorder = useAudioRecorder()
  const heard: string[] = []
  recorder.registerTranscriptionCallback(async (text) => void heard.push(text))
  const transcribe = vi.fn<ReturnType<typeof useSpeechIO>['transcribe']>(async () => {
    if (transcript instanceof Error) throw transcript
    return { text: transcript }
  })
  useSpeechIO().transcribe = transcribe
  return { recorder, heard, transcribe }
}

const NOTHING = /^Couldn't make out any speech/

// The lengths lie on either side of the 400 ms that a clip must last: 500 passes, 300 does not.
// The spaces around the first word must be gone before the store's hear gets it, since hear passes
// text on unchanged.
test.each<[string, string | Error, number, string[], RegExp | null]>([
  ['a word', ' Hello ', 500, ['Hello'], null],
  ['dots', ' ... …', 500, [], NOTHING],
  ['nothing', '', 500, [], NOTHING],
  ['a failure', new Error('No server'), 500, [], /^No server$/],
  ['a click that was too short', 'Hello', 300, [], /^Recording was too short/],
])('%s is handed on, or told; the microphone is off either way', async (_, transcript, ms, texts, error) => {
  const { recorder, heard } = setUp(transcript)
  await recorder.startRecording()
  await vi.advanceTimersByTimeAsync(ms)
  recorder.stopRecording()
  // Advancing by nothing still lets pending promises run, which the stop event and the whole
  // handing on after it need.
  await vi.advanceTimersByTimeAsync(0)
  expect([heard, recorder.isRecording, recorder.isTranscribing, open]).toEqual([texts, false, false, [false]])
  if (error) expect(recorder.error).toMatch(error)
  else expect(recorder.error).toBeNull()
})

test('one microphone is asked for, once, and a clip must be handled before the next', async () => {
  const { recorder, transcribe } = setUp()
  // Held open by the test, so that the store stays in its transcribing state for as long as the
  // test needs.
  const { promise, resolve } = Promise.withResolvers<{ text: string }>()
  transcribe.mockReturnValueOnce(promise)
  // The first call sets the current clip before it awaits anything, so the second finds it and
  // returns without asking for a microphone.
  await Promise.all([recorder.startRecording(), recorder.startRecording()])
  expect(recorder.audioDevices.map(({ deviceId }) => deviceId)).toEqual(['desk', 'headset'])
  expect(wanted).toMatchObject([{ audio: { deviceId: { exact: 'desk' }, sampleRate: 44_100 } }])
  await vi.advanceTimersByTimeAsync(1000)
  expect([recorder.recordingTime, recorder.audioLevel]).toEqual([1, 100])
  recorder.stopRecording()
  await vi.advanceTimersByTimeAsync(0)
  // Turned away because the last clip is still being transcribed. That open has just one entry,
  // already false, shows that the microphone was closed before the transcription ended and was not
  // opened again.
  await recorder.startRecording()
  expect([recorder.isTranscribing, open]).toEqual([true, [false]])
  resolve({ text: 'Hello' })
  await vi.advanceTimersByTimeAsync(0)
  await recorder.startRecording()
  expect(open).toEqual([false, true])
})

test('what could not be written down is kept, and comes before what is said next', async () => {
  const { recorder, heard, transcribe } = setUp()
  const speak = async () => {
    await recorder.startRecording()
    await vi.advanceTimersByTimeAsync(500)
    recorder.stopRecording()
    await vi.advanceTimersByTimeAsync(0)
  }
  transcribe.mockRejectedValueOnce(new Error('No server'))
  await speak()
  expect([recorder.error, recorder.unwritten.length, heard]).toEqual(['No server', 1, []])
  // This answer goes to the clip that was kept, as the older one; the new clip gets the default
  // "Hello". The order in heard therefore proves the order of writing.
  transcribe.mockResolvedValueOnce({ text: 'First' })
  await speak()
  expect([recorder.error, recorder.unwritten.length, heard]).toEqual([null, 0, ['First', 'Hello']])
  transcribe.mockRejectedValueOnce(new Error('No server'))
  await speak()
  // No new clip is recorded here: the third text comes from the kept one alone.
  await recorder.retryTranscription()
  expect([recorder.error, recorder.unwritten.length, heard]).toEqual([null, 0, ['First', 'Hello', 'Hello']])
})

test('a transcription that takes too long can be cancelled, and what was said waits', async () => {
  const { recorder, heard, transcribe } = setUp()
  // Never answers by itself, and rejects only when its signal is aborted, as a hanging request
  // would.
  transcribe.mockImplementationOnce(
    (_?: Blob, { signal }: { signal?: AbortSignal } = {}) =>
      new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason))),
  )
  await recorder.startRecording()
  await vi.advanceTimersByTimeAsync(500)
  recorder.stopRecording()
  // Ten minutes pass without an answer, and the store has not given up on its own.
  await vi.advanceTimersByTimeAsync(600_000)
  expect(recorder.isTranscribing).toBe(true)
  useTranscription().cancel()
  await vi.advanceTimersByTimeAsync(0)
  // The error stays null because a cancellation is the user's own wish; the clip remains for a
  // retry.
  expect([recorder.isTranscribing, recorder.error, recorder.unwritten.length, heard]).toEqual([false, null, 1, []])
  await recorder.retryTranscription()
  expect([recorder.unwritten, heard]).toEqual([[], ['Hello']])
})

test('without the button that would stop it, a clip ends with all that was said, and none begins', async () => {
  const { recorder, heard } = setUp()
  await recorder.startRecording()
  await vi.advanceTimersByTimeAsync(1000)
  recorder.leaveRecording()
  await vi.advanceTimersByTimeAsync(0)
  expect([heard, open]).toEqual([['Hello'], [false]])
  // Not awaited on purpose: the clip has no recorder yet, so leaveRecording drops it, and
  // startRecording must then close the stream that arrives too late. Hence the second false in
  // open.
  const start = recorder.startRecording()
  recorder.leaveRecording()
  await start
  expect([recorder.isRecording, open]).toEqual([false, [false, false]])
})

test('a microphone that has been unplugged gives way to another at once, and without any the user reads what lacks', async () => {
  const { recorder } = setUp()
  await recorder.startRecording()
  // Stopped after 0 ms, this clip fails as too short. That doesn't matter here, as the next start
  // clears the error; it only had to select "desk".
  recorder.stopRecording()
  await vi.advanceTimersByTimeAsync(0)
  // The store still asks for exactly "desk", is refused, finds it missing from the reloaded list
  // and opens "headset" instead.
  plugged = ['headset']
  await recorder.startRecording()
  expect([recorder.isRecording, recorder.selectedDeviceId, recorder.error]).toEqual([true, 'headset', null])
  recorder.stopRecording()
  await vi.advanceTimersByTimeAsync(500)
  // Now both the first attempt and the one after reloading the list fail, and the second failure
  // is the one explained.
  plugged = []
  await recorder.startRecording()
  expect(recorder.error).toMatch(/^Microphone: ./)
})

test('ten minutes are written down while the user speaks on, and nothing between them is lost', async () => {
  const { recorder, heard, transcribe } = setUp()
  transcribe.mockImplementation(async (piece) => ({ text: await piece.text() }))
  await recorder.startRecording()
  // At second 300 the first piece is due. A pause is sought from 290 on, 10 seconds back, and
  // found at 293; the next piece is due at 600.
  await vi.advanceTimersByTimeAsync(301_000)
  expect([recorder.isRecording, recorder.recordingTime, heard]).toEqual([true, 301, ['0 to 293']])
  // The server is away for a while.
  transcribe.mockRejectedValueOnce(new Error('No server'))
  // At second 600 the cut falls at 593, but writing it down fails. While the clip goes on this is
  // only logged, so the error stays null.
  await vi.advanceTimersByTimeAsync(300_000)
  expect([recorder.isRecording, recorder.error, heard]).toEqual([true, null, ['0 to 293']])
  // The last piece runs from 593 without an end, and the one that waited is written down before
  // it.
  recorder.stopRecording()
  await vi.advanceTimersByTimeAsync(0)
  expect([recorder.error, open, heard]).toEqual([null, [false], ['0 to 293', '293 to 593', '593 to the end']])
})

test.each([3600, -3600])(
  'a clock that is set by %i seconds while the user speaks takes nothing of it',
  async (seconds) => {
    const { recorder, heard, transcribe } = setUp()
    transcribe.mockImplementation(async (piece) => ({ text: await piece.text() }))
    await recorder.startRecording()
    // Moves the date but not performance.now, by which the store measures. By the date, a clip of
    // 2 seconds would last 3602 or -3598, and the latter would be refused as too short.
    vi.setSystemTime(Date.now() + seconds * 1000)
    await vi.advanceTimersByTimeAsync(2000)
    expect(recorder.recordingTime).toBe(2)
    recorder.stopRecording()
    await vi.advanceTimersByTimeAsync(0)
    expect(heard).toEqual(['0 to the end'])
  },
)

test('a clip ends by itself in silence, and when the microphone goes', async () => {
  const { recorder, heard } = setUp()
  recorder.config.enableSilenceDetection = true
  loudness = 0
  await recorder.startRecording()
  // Silence counts only from 1000 ms on and must last 2 seconds, so the clip ends at about 3000
  // ms: it still runs at 2900 and is over at 3200.
  await vi.advanceTimersByTimeAsync(2900)
  expect(recorder.isRecording).toBe(true)
  await vi.advanceTimersByTimeAsync(300)
  expect([recorder.isRecording, heard]).toEqual([false, ['Hello']])

  loudness = 255
  await recorder.startRecording()
  // Stops the recorder behind the store's back, as a lost microphone does. stoppedByUser stays
  // false, so a clip that is too short is told as ended unexpectedly.
  recorders.at(-1)!.stop()
  await vi.advanceTimersByTimeAsync(0)
  expect([recorder.error, open]).toEqual([expect.stringMatching(/^Recording ended unexpectedly/), [false, false]])
})

test('who wants the clip itself gets it, from whatever microphone there is', async () => {
  const { recorder, transcribe } = setUp()
  const clips: string[] = []
  recorder.registerRecordingCompleteHandler(async (wav) => void clips.push(wav.type))
  // Switched on to show that startRecording switches it off again for a clip that only the user
  // may end; ten silent seconds then pass without a stop.
  recorder.config.enableSilenceDetection = true
  loudness = 0
  await recorder.startRecording({ manualStopOnly: true })
  await vi.advanceTimersByTimeAsync(10_000)
  recorder.stopRecording()
  await vi.advanceTimersByTimeAsync(0)
  expect([clips, transcribe.mock.calls, recorder.config.enableSilenceDetection]).toEqual([['audio/wav'], [], false])
  // The device is merely preferred, and no sample rate is asked for, unlike in a clip that is to
  // be transcribed.
  expect(wanted[0]?.audio).toEqual({ echoCancellation: true, noiseSuppression: true, deviceId: { ideal: 'desk' } })
})
