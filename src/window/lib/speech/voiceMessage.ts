/** Speech is made as WAV, which messengers show as a file. As Ogg with Opus it is a voice message, and a tenth as large. */
import { base64ToBytes, bytesToBase64 } from '../../../common/lib/base64.ts'

export interface Clip {
  audio: string
  mime: string
}

/** What the browser can't convert stays as it is. */
export async function toVoiceMessage({ audio, mime }: Clip): Promise<Clip> {
  if (!/^audio\/(x-|vnd\.)?wave?$/.test(mime)) return { audio, mime }
  try {
    const { BufferSource, BufferTarget, Conversion, Input, OggOutputFormat, Output, WAVE } = await import('mediabunny')
    const input = new Input({ source: new BufferSource(base64ToBytes(audio)), formats: [WAVE] })
    const output = new Output({ format: new OggOutputFormat(), target: new BufferTarget() })
    const conversion = await Conversion.init({ input, output, audio: { codec: 'opus', sampleRate: 48_000 } })
    await conversion.execute()
    return { audio: bytesToBase64(new Uint8Array(output.target.buffer!)), mime: 'audio/ogg' }
  } catch (error) {
    console.warn('A spoken answer goes as a file:', error)
    return { audio, mime }
  }
}
