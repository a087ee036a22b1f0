/** Real sound files for tests: a hum of a given pitch, as WAV with 16 bits. */

interface Hum {
  seconds: number
  /** 0: silence. */
  pitch?: number
  /** Samples a second. */
  rate?: number
  channels?: number
}

export function hum({ seconds, pitch = 220, rate = 16_000, channels = 1 }: Hum): Buffer<ArrayBuffer> {
  const frames = Math.round(seconds * rate)
  const size = frames * channels * 2
  const file = Buffer.alloc(44 + size)
  file.write('RIFF', 0)
  file.writeUInt32LE(36 + size, 4)
  file.write('WAVEfmt ', 8)
  file.writeUInt32LE(16, 16)
  file.writeUInt16LE(1, 20)
  file.writeUInt16LE(channels, 22)
  file.writeUInt32LE(rate, 24)
  file.writeUInt32LE(rate * channels * 2, 28)
  file.writeUInt16LE(channels * 2, 32)
  file.writeUInt16LE(16, 34)
  file.write('data', 36)
  file.writeUInt32LE(size, 40)
  for (let frame = 0; frame < frames; frame++) {
    const sample = Math.round(9000 * Math.sin((2 * Math.PI * pitch * frame) / rate))
    for (let channel = 0; channel < channels; channel++) {
      file.writeInt16LE(sample, 44 + (frame * channels + channel) * 2)
    }
  }
  return file
}

/** How long a WAV file with one channel plays. */
export function secondsOf(file: Buffer): number {
  return file.readUInt32LE(40) / file.readUInt32LE(28)
}
