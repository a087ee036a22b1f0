/** Sound as every transcription server takes it. */

/** What the models want; more would only make the file larger. */
const RATE = 16_000
const HEADER = 44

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

/** 16 bits a sample, the channels side by side. */
export function writeWav(sound: Pick<AudioBuffer, 'numberOfChannels' | 'sampleRate' | 'length' | 'getChannelData'>) {
  const { numberOfChannels: count, sampleRate, length } = sound
  const channels = Array.from({ length: count }, (_, channel) => sound.getChannelData(channel))
  const dataSize = length * count * 2
  const file = new ArrayBuffer(HEADER + dataSize)
  const view = new DataView(file)
  const tag = (at: number, letters: string) => {
    for (const [index, letter] of [...letters].entries()) view.setUint8(at + index, letter.charCodeAt(0))
  }
  tag(0, 'RIFF')
  view.setUint32(4, 36 + dataSize, true)
  tag(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, count, true)
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * count * 2, true)
  view.setUint16(32, count * 2, true)
  view.setUint16(34, 16, true)
  tag(36, 'data')
  view.setUint32(40, dataSize, true)
  for (let frame = 0, at = HEADER; frame < length; frame++) {
    for (const samples of channels) {
      view.setInt16(at, Math.min(32_767, Math.max(-32_768, Math.floor(samples[frame]! * 32_768))), true)
      at += 2
    }
  }
  return file
}
