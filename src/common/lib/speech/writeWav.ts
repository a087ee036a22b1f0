/** Bytes before the samples. */
export const WAV_HEADER = 44

/** As browsers decode it. */
export interface Sound {
  numberOfChannels: number
  /** Samples a second. */
  sampleRate: number
  /** Samples a channel. */
  length: number
  getChannelData(channel: number): Float32Array
}

/** 16 bits a sample, the channels side by side. */
export function writeWav(sound: Sound): ArrayBuffer {
  const { numberOfChannels: count, length } = sound
  const channels = Array.from({ length: count }, (_, channel) => sound.getChannelData(channel))
  const file = new ArrayBuffer(WAV_HEADER + length * count * 2)
  new Uint8Array(file).set(new Uint8Array(writeWavHeader(sound)))
  const view = new DataView(file)
  for (let frame = 0, at = WAV_HEADER; frame < length; frame++) {
    for (const samples of channels) {
      // Full scale doesn't fit: 1.0 becomes 32,768 and is held at 32,767, while -1.0 just fits as
      // -32,768. Without the limits loud samples would wrap round to the other sign.
      view.setInt16(at, Math.min(32_767, Math.max(-32_768, Math.floor(samples[frame]! * 32_768))), true)
      at += 2
    }
  }
  return file
}

/** For samples that come after it in pieces. */
export function writeWavHeader({
  numberOfChannels: count,
  sampleRate,
  length,
}: Omit<Sound, 'getChannelData'>): ArrayBuffer {
  const dataSize = length * count * 2
  const header = new ArrayBuffer(WAV_HEADER)
  const view = new DataView(header)
  const tag = (at: number, letters: string) => {
    for (const [index, letter] of [...letters].entries()) view.setUint8(at + index, letter.charCodeAt(0))
  }
  tag(0, 'RIFF')
  // The size leaves out the first 8 bytes of the file: 44 - 8 = 36, and the samples.
  view.setUint32(4, 36 + dataSize, true)
  tag(8, 'WAVEfmt ')
  // The format chunk has 16 bytes, and format 1 is plain PCM.
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, count, true)
  view.setUint32(24, sampleRate, true)
  // Bytes a second, then bytes a frame: mono at 24,000 gives 48,000 and 2.
  view.setUint32(28, sampleRate * count * 2, true)
  view.setUint16(32, count * 2, true)
  view.setUint16(34, 16, true)
  tag(36, 'data')
  view.setUint32(40, dataSize, true)
  return header
}
