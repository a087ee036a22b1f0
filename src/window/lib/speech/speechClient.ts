/**
 * Has a text spoken by an OpenAI-compatible server. The main process makes the request: many of these servers don't answer
 * the question that a browser asks first.
 */
import { base64ToBytes, bytesToBase64 } from '../../../common/lib/base64.ts'
import { joinWav } from '../../../common/lib/speech/joinWav.ts'
import type { SpeechSynthesisRequest } from '../../../common/types/chat.ts'
import { cutText } from './cutText.ts'
import { isWav } from './wav.ts'

export interface SpeechEndpoint {
  /** Ends in the version, such as `/v1`. */
  baseURL: string
  model: string
  /** Empty: the server has only one. */
  voice: string
  apiKey: string
  prepareText?(text: string): string
}

type SpeechFormat = NonNullable<SpeechSynthesisRequest['format']>

interface SpokenAudio {
  dataBase64: string
  mediaType: string
}

/** In letters. Well-known services refuse more than 4,096. */
const LONGEST = 4000

/** A long text is made in pieces, and those as WAV: not every other format can be joined. */
export async function synthesizeSpeech(
  text: string,
  endpoint: SpeechEndpoint,
  format?: SpeechFormat,
): Promise<SpokenAudio> {
  const pieces = cutText(endpoint.prepareText?.(text) ?? text, LONGEST)
  if (pieces.length <= 1) return synthesizePiece(pieces[0] ?? text, endpoint, format)
  const made: SpokenAudio[] = []
  for (const piece of pieces) made.push(await synthesizePiece(piece, endpoint))
  const files = made.map(({ dataBase64 }) => base64ToBytes(dataBase64))
  const all = new Blob(files)
  // Some servers send MP3 whatever they are asked for. One such file plays on where another ends.
  const joined = (await isWav(all)) ? joinWav(files) : new Uint8Array(await all.arrayBuffer())
  return { dataBase64: bytesToBase64(joined), mediaType: made[0]!.mediaType }
}

/** Not every server offers the other formats, so those are tried once more as WAV. */
async function synthesizePiece(
  input: string,
  { baseURL, model, voice, apiKey }: SpeechEndpoint,
  format: SpeechFormat = 'wav',
): Promise<SpokenAudio> {
  const request = { baseURL, model, input, ...(voice && { voice }), ...(apiKey && { apiKey }) }
  const answer = await hostApi.synthesizeSpeech({ ...request, format })
  if (answer.success) return answer
  const second = format === 'wav' ? answer : await hostApi.synthesizeSpeech({ ...request, format: 'wav' })
  if (second.success) return second
  throw new Error(second.error)
}

/** For an audio element. The caller revokes it. */
export function toObjectUrl({ dataBase64, mediaType }: SpokenAudio): string {
  return URL.createObjectURL(new Blob([base64ToBytes(dataBase64)], { type: mediaType }))
}

const SCALED_AMOUNT = /([$£€])\s?(\d[\d,]*(?:\.\d+)?)\s+(thousand|million|billion|trillion)\b/gi
const CURRENCIES: Record<string, string> = { $: 'dollars', '£': 'pounds', '€': 'euros' }

/** Kokoro would read "$2.3 billion" as "two dollars and thirty cents billion". */
export function prepareKokoroText(text: string): string {
  return text.replace(
    SCALED_AMOUNT,
    (_, sign: string, amount: string, scale: string) => `${amount} ${scale} ${CURRENCIES[sign]}`,
  )
}
