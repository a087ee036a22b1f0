/** Sound as every transcription server takes it. */
import type { AudioSample } from 'mediabunny'
import { WAV_HEADER, writeWav, writeWavHeader, type Sound } from '../../../common/lib/speech/writeWav.ts'
import { t } from '../texts.ts'

/** What the models want; more would only make the file larger. */
const RATE = 16_000
/** In seconds. Hours at once are more than the browser unpacks. */
const PIECE = 60

/** In seconds. */
interface Span {
  from?: number
  to?: number
}

/** By its first bytes: what a file says of itself is often wrong. */
export async function isWav(file: Blob): Promise<boolean> {
  const head = String.fromCharCode(...new Uint8Array(await file.slice(0, 12).arrayBuffer()))
  return head.startsWith('RIFF') && head.endsWith('WAVE')
}

/** Also what is still being recorded. Rejects what the browser can't read. */
export async function convertToWav(audio: Blob, span: Span = {}): Promise<Blob> {
  const pieces: Blob[] = []
  for await (const piece of unpack(audio, span)) {
    // It changes the rate better than anything else in the browser, and without opening a sound device.
    const sound = await new OfflineAudioContext(1, 1, RATE).decodeAudioData(writeWav(piece))
    pieces.push(new Blob([writeWav(sound)]).slice(WAV_HEADER))
  }
  const length = pieces.reduce((sum, { size }) => sum + size, 0) / 2
  const header = writeWavHeader({ numberOfChannels: 1, sampleRate: RATE, length })
  return new Blob([header, ...pieces], { type: 'audio/wav' })
}

/** The middle of the quietest third of a second, in seconds: where a recording can be cut, and no word with it. */
export async function findPause(audio: Blob, from: number): Promise<number> {
  let [quietest, pause, begin] = [Infinity, from, from]
  for await (const { sampleRate, length, getChannelData } of unpack(audio, { from })) {
    const samples = getChannelData(0)
    const width = Math.round(sampleRate / 3)
    let loudness = 0
    for (let end = 0; end < length; end++) {
      loudness += samples[end]! ** 2 - (samples[end - width] ?? 0) ** 2
      if (end < width || loudness >= quietest) continue
      quietest = loudness
      pause = begin + (end - width / 2) / sampleRate
    }
    begin += length / sampleRate
  }
  return pause
}

/** One channel, a piece after the other. */
async function* unpack(audio: Blob, { from, to }: Span): AsyncGenerator<Sound> {
  const { ADTS, AudioSampleSink, BlobSource, FLAC, Input, MATROSKA, MP3, MP4, OGG, QTFF, WAVE, WEBM } =
    await import('mediabunny')
  const formats = [WEBM, MATROSKA, MP4, QTFF, OGG, MP3, WAVE, FLAC, ADTS]
  const track = await new Input({ source: new BlobSource(audio), formats }).getPrimaryAudioTrack().catch(() => null)
  if (!track || !(await track.canDecode())) throw new Error(t('SPEECH_FILE_UNREADABLE'))
  let parts: Float32Array[] = []
  let seconds = 0
  let sampleRate = 0
  for await (const sample of new AudioSampleSink(track).samples(from, to)) {
    if (seconds >= PIECE) {
      yield join(parts, sampleRate)
      ;[parts, seconds] = [[], 0]
    }
    parts.push(mix(sample))
    seconds += sample.duration
    sampleRate = sample.sampleRate
    sample.close()
  }
  if (parts.length > 0) yield join(parts, sampleRate)
}

function mix(sample: AudioSample): Float32Array {
  const { numberOfFrames, numberOfChannels } = sample
  const mixed = new Float32Array(numberOfFrames)
  const channel = new Float32Array(numberOfFrames)
  for (let planeIndex = 0; planeIndex < numberOfChannels; planeIndex++) {
    sample.copyTo(channel, { planeIndex, format: 'f32-planar' })
    for (let frame = 0; frame < numberOfFrames; frame++) mixed[frame]! += channel[frame]! / numberOfChannels
  }
  return mixed
}

function join(parts: Float32Array[], sampleRate: number): Sound {
  const length = parts.reduce((sum, part) => sum + part.length, 0)
  const samples = new Float32Array(length)
  let at = 0
  for (const part of parts) {
    samples.set(part, at)
    at += part.length
  }
  return { numberOfChannels: 1, sampleRate, length, getChannelData: () => samples }
}
