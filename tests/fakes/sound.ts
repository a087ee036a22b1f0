/** Real sound files for tests: a hum, as WAV with 16 bits. */
import { writeWav } from '../../src/common/lib/speech/writeWav.ts'

interface Hum {
  seconds: number
  /** 0: silence. */
  pitch?: number
  /** Samples a second. */
  rate?: number
  channels?: number
}

export function hum({ seconds, pitch = 220, rate = 16_000, channels = 1 }: Hum): Uint8Array<ArrayBuffer> {
  const length = Math.round(seconds * rate)
  const samples = Float32Array.from({ length }, (_, frame) => 0.3 * Math.sin((2 * Math.PI * pitch * frame) / rate))
  const sound = { numberOfChannels: channels, sampleRate: rate, length, getChannelData: () => samples }
  return new Uint8Array(writeWav(sound))
}

/** How long a WAV file plays. */
export function secondsOf({ buffer, byteOffset }: Uint8Array): number {
  const view = new DataView(buffer, byteOffset)
  return view.getUint32(40, true) / view.getUint32(28, true)
}
