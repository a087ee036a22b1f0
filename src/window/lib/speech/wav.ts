/** Sound as every transcription server takes it. */
import { writeWav } from '../../../common/lib/speech/writeWav.ts'

/** What the models want; more would only make the file larger. */
const RATE = 16_000

/** By its first bytes: what a file says of itself is often wrong. */
export function isWav(file: ArrayBuffer): boolean {
  if (file.byteLength < 12) return false
  const letters = (from: number) => String.fromCharCode(...new Uint8Array(file, from, 4))
  return letters(0) === 'RIFF' && letters(8) === 'WAVE'
}

/** Rejects what the browser can't decode. */
export async function convertToWav(audio: Blob): Promise<Blob> {
  // It decodes without opening a sound device.
  const sound = await new OfflineAudioContext(1, 1, RATE).decodeAudioData(await audio.arrayBuffer())
  return new Blob([writeWav(sound)], { type: 'audio/wav' })
}
