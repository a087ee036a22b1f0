/**
 * The window's one microphone. It records a clip at a time and hands it on: written down, to whoever takes the text, or the
 * clip itself, to whoever wants that. The microphone is open only from the start of a clip until it is handled, however it
 * ends.
 */
import { defineStore, storeToRefs } from 'pinia'
import { ref, shallowRef } from 'vue'
import { explain } from '../../lib/codedTexts.ts'
import { forgetClip, keepClip, type KeptClip } from '../../lib/speech/keptClips.ts'
import { convertToWav } from '../../lib/speech/wav.ts'
import { t } from '../../lib/texts.ts'
import { followLevel, levelOf, type LevelMeter } from './levelMeter.ts'
import { useSpeechIO } from './speechIO.ts'
import { useTranscription } from './transcription.ts'

const SLICE_MS = 250
const SHORTEST_MS = 400
const SMALLEST_BYTES = 256
/** Nobody speaks at once. */
const SILENCE_GRACE_MS = 1000
const FORMATS = ['audio/webm;codecs=opus', 'audio/webm', 'audio/ogg;codecs=opus', 'audio/webm;codecs=pcm']
/** What engines write for noise. */
const MEANINGLESS = /^[.\s…]*$/

interface Clip {
  /** Only the user ends it, and it may go to the completion handler. */
  manualStopOnly: boolean
  startedAt: number
  stoppedByUser: boolean
  recorder?: MediaRecorder
  /** Everything that was opened for it, in the order in which it ends. */
  closing: (() => void)[]
}

export const useAudioRecorder = defineStore('audioRecorder', () => {
  const transcription = useTranscription()
  const { isRecording } = storeToRefs(useSpeechIO())
  /** Seconds. */
  const recordingTime = ref(0)
  const isTranscribing = ref(false)
  /** From 0 to 100. */
  const audioLevel = ref(0)
  /** The last failure, for whoever shows it; the next clip clears it. */
  const error = ref<string | null>(null)
  /** What was said and isn't written down yet. */
  const unwritten = shallowRef<KeptClip[]>([])
  const audioDevices = shallowRef<MediaDeviceInfo[]>([])
  const selectedDeviceId = ref<string | null>(null)
  const config = ref({
    echoCancellation: true,
    noiseSuppression: true,
    sampleRate: 44_100,
    /** Seconds; 0 for no limit. */
    maxDuration: 300,
    /** Decibels. */
    silenceThreshold: -40,
    /** Seconds. */
    silenceDuration: 2,
    enableSilenceDetection: false,
  })
  const current = shallowRef<Clip | null>(null)
  let takeText: ((text: string) => void) | undefined
  let takeClip: ((wav: Blob) => Promise<void>) | undefined

  async function startRecording({ manualStopOnly = false } = {}): Promise<void> {
    if (current.value || isTranscribing.value) return
    const clip: Clip = { manualStopOnly, startedAt: 0, stoppedByUser: false, closing: [] }
    current.value = clip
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
      error.value = messageOf(failure, t('SPEECH_RECORD_START_FAILED'))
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
    const slices: Blob[] = []
    clip.recorder = recorder
    recorder.addEventListener('dataavailable', ({ data }) => void (data.size > 0 && slices.push(data)))
    recorder.addEventListener('error', (event) => {
      console.error('Recording error:', event)
      error.value = t('SPEECH_RECORD_ERROR')
      if (recorder.state === 'recording') recorder.stop()
      else close(clip)
    })
    recorder.addEventListener(
      'stop',
      () => void handle(clip, new Blob(slices, { type: mimeType ?? (recorder.mimeType || 'audio/webm') })),
      { once: true },
    )
    recorder.start(SLICE_MS)
    clip.startedAt = Date.now()
    isRecording.value = true
    recordingTime.value = 0
    const clock = setInterval(() => {
      recordingTime.value += 1
      const { maxDuration } = config.value
      if (maxDuration > 0 && recordingTime.value >= maxDuration) stopRecording()
    }, 1000)
    clip.closing.push(() => clearInterval(clock))
    if (meter && config.value.enableSilenceDetection) stopInSilence(clip, meter)
  }

  function stopInSilence(clip: Clip, meter: LevelMeter): void {
    let silentSince: number | undefined
    const timer = setInterval(() => {
      const now = Date.now()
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

  async function handle(clip: Clip, recorded: Blob): Promise<void> {
    if (current.value !== clip) return
    // The microphone has done its part; what follows can take minutes.
    release(clip)
    isRecording.value = false
    isTranscribing.value = true
    try {
      const isLongEnough = Date.now() - clip.startedAt >= SHORTEST_MS && recorded.size >= SMALLEST_BYTES
      if (!isLongEnough) throw new Error(t(clip.stoppedByUser ? 'SPEECH_RECORD_TOO_SHORT' : 'SPEECH_RECORD_ENDED'))
      const wav = await convertToWav(recorded)
      error.value = null
      if (clip.manualStopOnly && takeClip) await takeClip(wav)
      else {
        const kept = await keepClip(wav, 'prompt')
        unwritten.value = [...unwritten.value, kept]
        await writeDown()
      }
    } catch (failure) {
      console.error('Recording onstop failed:', failure)
      error.value = messageOf(failure, t('SPEECH_RECORD_FAILED'))
    } finally {
      isTranscribing.value = false
      close(clip)
    }
  }

  /**
   * All that waits for it, in the order in which it was said. One that fails again doesn't keep back the others; when the user
   * has cancelled it, they go on waiting.
   */
  async function writeDown(): Promise<void> {
    let failed: { failure: unknown } | undefined
    for (const clip of unwritten.value) {
      try {
        const text = await transcription.writeDown(clip.audio)
        if (text === undefined) return
        discard(clip)
        if (MEANINGLESS.test(text)) error.value = t('SPEECH_RECORD_NOTHING_HEARD')
        else takeText?.(text)
      } catch (failure) {
        failed = { failure }
      }
    }
    if (failed) throw failed.failure
  }

  function discard(clip: KeptClip): void {
    unwritten.value = unwritten.value.filter((other) => other !== clip)
    void forgetClip(clip)
  }

  /** After a failure, when the user asks for it. */
  async function retryTranscription(): Promise<void> {
    if (current.value || isTranscribing.value || unwritten.value.length === 0) return
    isTranscribing.value = true
    error.value = null
    try {
      await writeDown()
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
    unwritten,
    /** From before a restart. */
    addUnwritten: (clips: KeptClip[]) => void (unwritten.value = [...clips, ...unwritten.value]),
    discardUnwritten: () => unwritten.value.forEach(discard),
    retryTranscription,
    loadAudioDevices,
    /** One receiver each; a later one takes the place of the earlier. */
    registerTranscriptionCallback: (take: (text: string) => void) => void (takeText = take),
    registerRecordingCompleteHandler: (take: (wav: Blob) => Promise<void>) => void (takeClip = take),
  }
})

function messageOf(failure: unknown, otherwise: string): string {
  return failure instanceof Error && failure.message ? explain(failure) : otherwise
}
