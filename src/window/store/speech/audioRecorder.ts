/**
 * The window's one microphone. It records a clip at a time and hands it on: written down, to whoever takes the text, or the
 * clip itself, to whoever wants that. A long one is handed on in pieces, while the user speaks on. The microphone is open
 * only from the start of a clip until it is handled, however it ends.
 */
import { defineStore, storeToRefs } from 'pinia'
import { ref, shallowRef } from 'vue'
import { explain } from '../../lib/codedTexts.ts'
import { convertToWav, findPause } from '../../lib/speech/wav.ts'
import { whyNoDevice } from '../../lib/speech/whyNoDevice.ts'
import { t } from '../../lib/texts.ts'
import { followLevel, levelOf, type LevelMeter } from './levelMeter.ts'
import { useSpeechIO } from './speechIO.ts'
import { createUnwrittenClips } from './unwrittenClips.ts'

const SLICE_MS = 250
const SHORTEST_MS = 400
const SMALLEST_BYTES = 256
/** In seconds. Nobody speaks longer without a pause. */
const LONGEST_SENTENCE = 10
/** Nobody speaks at once. */
const SILENCE_GRACE_MS = 1000
const FORMATS = ['audio/webm;codecs=opus', 'audio/webm', 'audio/ogg;codecs=opus', 'audio/webm;codecs=pcm']
/** What engines write for noise. */
const MEANINGLESS = /^[.\s…]*$/

interface Clip {
  /** Only the user ends it, and it may go to the completion handler. */
  manualStopOnly: boolean
  /** By a clock that nobody sets, as the recording's own. */
  startedAt: number
  stoppedByUser: boolean
  recorder?: MediaRecorder
  /** All that was recorded so far. */
  slices: Blob[]
  /** How much of it has been handed on, in seconds. */
  handedOn: number
  /** The piece that is being cut off; the next begins where it ends. */
  cutting: Promise<unknown>
  /** Everything that was opened for it, in the order in which it ends. */
  closing: (() => void)[]
}

export const useAudioRecorder = defineStore('audioRecorder', () => {
  const { isRecording } = storeToRefs(useSpeechIO())
  /** Seconds. */
  const recordingTime = ref(0)
  const isTranscribing = ref(false)
  /** From 0 to 100. */
  const audioLevel = ref(0)
  /** The last failure, for whoever shows it; the next clip clears it. */
  const error = ref<string | null>(null)
  const clips = createUnwrittenClips(hear)
  const audioDevices = shallowRef<MediaDeviceInfo[]>([])
  const selectedDeviceId = ref<string | null>(null)
  const config = ref({
    echoCancellation: true,
    noiseSuppression: true,
    sampleRate: 44_100,
    /** Of a piece that is handed on, in seconds; 0 for a clip in one piece. */
    maxDuration: 300,
    /** Decibels. */
    silenceThreshold: -40,
    /** Seconds. */
    silenceDuration: 2,
    enableSilenceDetection: false,
  })
  const current = shallowRef<Clip | null>(null)
  let takeText: ((text: string) => Promise<void>) | undefined
  let takeClip: ((wav: Blob) => Promise<void>) | undefined
  /** Something of what was said last could be made out. */
  let isUnderstood = false

  async function startRecording({ manualStopOnly = false } = {}): Promise<void> {
    if (current.value || isTranscribing.value) return
    const clip: Clip = {
      manualStopOnly,
      startedAt: 0,
      stoppedByUser: false,
      slices: [],
      handedOn: 0,
      cutting: Promise.resolve(),
      closing: [],
    }
    current.value = clip
    isUnderstood = false
    error.value = null
    if (manualStopOnly) config.value.enableSilenceDetection = false
    try {
      const stream = await openMicrophone(clip)
      clip.closing.push(() => stream.getTracks().forEach((track) => track.stop()))
      // Given up while the microphone was opening.
      if (current.value === clip) record(clip, stream)
      else close(clip)
    } catch (failure) {
      console.error('Error starting recording:', failure)
      close(clip)
      const reason = whyNoDevice(failure)
      error.value = reason
        ? `${t('HELP_MICROPHONE_TITLE')}: ${reason}`
        : messageOf(failure, t('SPEECH_RECORD_START_FAILED'))
    }
  }

  /** One that has been unplugged since the last clip gives way to one that is there. */
  async function openMicrophone(clip: Clip): Promise<MediaStream> {
    if (!selectedDeviceId.value) await loadAudioDevices()
    const open = () => navigator.mediaDevices.getUserMedia({ audio: constraintsFor(clip) })
    try {
      return await open()
    } catch (failure) {
      const wanted = selectedDeviceId.value
      await loadAudioDevices()
      if (!wanted || audioDevices.value.some(({ deviceId }) => deviceId === wanted)) throw failure
      selectedDeviceId.value = audioDevices.value[0]?.deviceId ?? null
      return open()
    }
  }

  function constraintsFor({ manualStopOnly }: Clip): MediaTrackConstraints {
    const { echoCancellation, noiseSuppression, sampleRate } = config.value
    const device = selectedDeviceId.value
    // Another microphone is better than none there.
    const choice = manualStopOnly ? { ideal: device ?? undefined } : { exact: device ?? undefined }
    return {
      echoCancellation,
      noiseSuppression,
      ...(device && { deviceId: choice }),
      ...(!manualStopOnly && { sampleRate }),
    }
  }

  function record(clip: Clip, stream: MediaStream): void {
    const meter = clip.manualStopOnly ? undefined : followLevel(stream, (level) => (audioLevel.value = level))
    if (meter) clip.closing.push(meter.close)

    const mimeType = FORMATS.find((format) => MediaRecorder.isTypeSupported(format))
    const recorder = new MediaRecorder(stream, { mimeType })
    clip.recorder = recorder
    recorder.addEventListener('dataavailable', ({ data }) => void (data.size > 0 && clip.slices.push(data)))
    recorder.addEventListener('error', (event) => {
      console.error('Recording error:', event)
      error.value = t('SPEECH_RECORD_ERROR')
      if (recorder.state === 'recording') recorder.stop()
      else close(clip)
    })
    recorder.addEventListener('stop', () => void handle(clip), { once: true })
    recorder.start(SLICE_MS)
    clip.startedAt = performance.now()
    isRecording.value = true
    recordingTime.value = 0
    let nextPiece = config.value.maxDuration
    const clock = setInterval(() => {
      recordingTime.value = Math.round((performance.now() - clip.startedAt) / 1000)
      if (nextPiece === 0 || recordingTime.value < nextPiece) return
      nextPiece = recordingTime.value + config.value.maxDuration
      // What fails now is tried again with the next piece, and told at the end.
      handOn(clip, recordingTime.value - LONGEST_SENTENCE).catch((failure: unknown) =>
        console.warn('What was said so far waits:', failure),
      )
    }, 1000)
    clip.closing.push(() => clearInterval(clock))
    if (meter && config.value.enableSilenceDetection) stopInSilence(clip, meter)
  }

  function stopInSilence(clip: Clip, meter: LevelMeter): void {
    let silentSince: number | undefined
    const timer = setInterval(() => {
      const now = performance.now()
      if (now - clip.startedAt < SILENCE_GRACE_MS) return
      if (levelOf(meter.analyser) >= config.value.silenceThreshold) silentSince = undefined
      else {
        silentSince ??= now
        if ((now - silentSince) / 1000 >= config.value.silenceDuration) stopRecording()
      }
    }, 100)
    clip.closing.push(() => clearInterval(timer))
  }

  function stopRecording(): void {
    const clip = current.value
    if (clip?.recorder?.state !== 'recording') return
    clip.stoppedByUser = true
    isRecording.value = false
    clip.recorder.stop()
  }

  /** The button that would stop it has gone. What was said is kept; a microphone that is still opening is closed again. */
  function leaveRecording(): void {
    const clip = current.value
    if (clip?.recorder) stopRecording()
    else if (clip) close(clip)
  }

  async function handle(clip: Clip): Promise<void> {
    if (current.value !== clip) return
    // The microphone has done its part; what follows can take minutes.
    release(clip)
    isRecording.value = false
    isTranscribing.value = true
    try {
      const isLongEnough =
        performance.now() - clip.startedAt >= SHORTEST_MS && new Blob(clip.slices).size >= SMALLEST_BYTES
      if (!isLongEnough) throw new Error(t(clip.stoppedByUser ? 'SPEECH_RECORD_TOO_SHORT' : 'SPEECH_RECORD_ENDED'))
      error.value = null
      await handOn(clip)
    } catch (failure) {
      console.error('Recording onstop failed:', failure)
      error.value = messageOf(failure, t('SPEECH_RECORD_FAILED'))
    } finally {
      isTranscribing.value = false
      close(clip)
    }
  }

  /** What was said since the last piece. Of a clip that goes on, up to a pause after the given second. */
  async function handOn(clip: Clip, pauseAfter?: number): Promise<void> {
    const cut = async () => {
      const recorded = new Blob(clip.slices)
      const to = pauseAfter === undefined ? undefined : await findPause(recorded, pauseAfter)
      const wav = await convertToWav(recorded, { from: clip.handedOn, to })
      clip.handedOn = to ?? clip.handedOn
      return wav
    }
    const piece = clip.cutting.then(cut, cut)
    clip.cutting = piece
    const wav = await piece
    if (clip.manualStopOnly && takeClip) return takeClip(wav)
    await clips.add(wav)
    return clips.writeDown()
  }

  async function hear(text: string): Promise<void> {
    if (!MEANINGLESS.test(text)) {
      isUnderstood = true
      await takeText?.(text)
    } else if (!isUnderstood) error.value = t('SPEECH_RECORD_NOTHING_HEARD')
  }

  /** After a failure, when the user asks for it. */
  async function retryTranscription(): Promise<void> {
    if (current.value || isTranscribing.value || clips.unwritten.value.length === 0) return
    isTranscribing.value = true
    error.value = null
    try {
      await clips.writeDown()
    } catch (failure) {
      console.error('Transcription failed again:', failure)
      error.value = messageOf(failure, t('SPEECH_RECORD_FAILED'))
    } finally {
      isTranscribing.value = false
    }
  }

  function release(clip: Clip): void {
    for (const end of clip.closing.splice(0)) end()
    audioLevel.value = 0
  }

  function close(clip: Clip): void {
    release(clip)
    if (current.value !== clip) return
    current.value = null
    isRecording.value = false
    recordingTime.value = 0
  }

  /** Without the system's doubles of one microphone. A choice is never replaced. */
  async function loadAudioDevices(): Promise<void> {
    try {
      const groups = new Set<string>()
      audioDevices.value = (await navigator.mediaDevices.enumerateDevices()).filter(({ kind, deviceId, groupId }) => {
        const isMicrophone = kind === 'audioinput' && !['', 'default', 'communications'].includes(deviceId)
        if (!isMicrophone || groups.has(groupId)) return false
        groups.add(groupId)
        return true
      })
      selectedDeviceId.value ||= audioDevices.value[0]?.deviceId ?? null
    } catch (failure) {
      console.error('Failed to load audio devices:', failure)
    }
  }

  return {
    isRecording,
    recordingTime,
    isTranscribing,
    audioLevel,
    error,
    audioDevices,
    selectedDeviceId,
    config,
    startRecording,
    stopRecording,
    leaveRecording,
    unwritten: clips.unwritten,
    addUnwritten: clips.addKept,
    discardUnwritten: clips.discardAll,
    retryTranscription,
    loadAudioDevices,
    /** One receiver each; a later one takes the place of the earlier. */
    registerTranscriptionCallback: (take: (text: string) => Promise<void>) => void (takeText = take),
    registerRecordingCompleteHandler: (take: (wav: Blob) => Promise<void>) => void (takeClip = take),
  }
})

function messageOf(failure: unknown, otherwise: string): string {
  return failure instanceof Error && failure.message ? explain(failure) : otherwise
}
