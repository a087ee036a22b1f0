/** Sound as every transcription server takes it. */
import { writeWav } from '../../../common/lib/speech/writeWav.ts'

/** What the models want; more would only make the file larger. */
const RATE = 16_000

/** By its first bytes: what a file says of itself is often wrong. */
export async function isWav(file: Blob): Promise<boolean> {
  const head = String.fromCharCode(...new Uint8Array(await file.slice(0, 12).arrayBuffer()))
  return head.startsWith('RIFF') && head.endsWith('WAVE')
}

/** Rejects what the browser can't decode. */
export async function convertToWav(audio: Blob): Promise<Blob> {
  // It decodes without opening a sound device.
  const sound = await new OfflineAudioContext(1, 1, RATE).decodeAudioData(await audio.arrayBuffer())
  return new Blob([writeWav(sound)], { type: 'audio/wav' })
}
