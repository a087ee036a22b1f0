/**
 * Asks any OpenAI-compatible server for a transcript, and tells one from everything else that such servers answer. It reads
 * only the text: their longer forms differ.
 */
import { isRecord } from '../../../common/lib/isRecord.ts'
import { reach } from './reach.ts'
import { convertToWav, isWav } from './wav.ts'

export interface TranscriptionEndpoint {
  /** Ends in the version, such as `/v1`. */
  baseURL: string
  model: string
  apiKey: string
}

const LONGEST_WAIT_MS = 300_000
const EXCERPT = 300

/** WAV goes out as it is, anything else is converted first. */
export async function transcribeAudio(audio: Blob, endpoint: TranscriptionEndpoint): Promise<string> {
  const bytes = await audio.arrayBuffer()
  return transcribeAudioBuffer(isWav(bytes) ? bytes : await (await convertToWav(audio)).arrayBuffer(), endpoint)
}

export async function transcribeAudioBuffer(
  audio: ArrayBuffer,
  { baseURL, model, apiKey }: TranscriptionEndpoint,
): Promise<string> {
  const form = new FormData()
  form.append('file', new Blob([audio], { type: 'audio/wav' }), 'audio.wav')
  form.append('model', model)
  form.append('response_format', 'json')
  const request = fetch(`${baseURL.replace(/\/$/, '')}/audio/transcriptions`, {
    method: 'POST',
    // Without a header of our own the browser needn't ask first, which many local servers don't answer.
    ...(apiKey && { headers: { Authorization: `Bearer ${apiKey}` } }),
    body: form,
    signal: AbortSignal.timeout(LONGEST_WAIT_MS),
  })
  const response = await reach(baseURL, request)
  const body = await response.text()
  if (!response.ok)
    throw new Error(`Transcription failed (${response.status}): ${messageOf(body) || response.statusText}`)
  const answer = parseObject(body)
  if (answer) {
    if (typeof answer.text === 'string') return answer.text.trim()
    throw new Error(`Transcription response carried no text: ${messageOf(body)}`)
  }
  if (response.headers.get('content-type')?.startsWith('text/plain')) return body.trim()
  throw new Error(`Transcription response was not JSON: ${excerpt(body)}`)
}

function messageOf(body: string): string {
  const { error, message } = parseObject(body) ?? {}
  const told = [error, isRecord(error) ? error.message : undefined, message]
  return told.find((text): text is string => typeof text === 'string' && text !== '') ?? excerpt(body)
}

function parseObject(body: string): Record<string, unknown> | undefined {
  try {
    const answer: unknown = JSON.parse(body)
    return typeof answer === 'object' && answer !== null ? (answer as Record<string, unknown>) : undefined
  } catch {
    return undefined
  }
}

function excerpt(body: string): string {
  const text = body.trim().replace(/\s+/g, ' ')
  return text.length > EXCERPT ? `${text.slice(0, EXCERPT)}…` : text
}
