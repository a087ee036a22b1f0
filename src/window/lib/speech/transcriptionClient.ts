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
  /** The application's own service, which says how far it is. */
  tellsProgress?: boolean
}

export interface Waiting {
  /** Without one nobody can give up, and a server that says nothing has five minutes. */
  signal?: AbortSignal
  /** Takes the part that is done, from 0 to 1. */
  onProgress?(done: number): void
}

const LONGEST_WAIT_MS = 300_000
const ASKED_EVERY_MS = 1000
const EXCERPT = 300

/** WAV goes out as it is, anything else is converted first. */
export async function transcribeAudio(
  audio: Blob,
  endpoint: TranscriptionEndpoint,
  waiting: Waiting = {},
): Promise<string> {
  const bytes = await audio.arrayBuffer()
  const wav = isWav(bytes) ? bytes : await (await convertToWav(audio)).arrayBuffer()
  return transcribeAudioBuffer(wav, endpoint, waiting)
}

export async function transcribeAudioBuffer(
  audio: ArrayBuffer,
  endpoint: TranscriptionEndpoint,
  { signal, onProgress }: Waiting = {},
): Promise<string> {
  const { baseURL, model, apiKey, tellsProgress } = endpoint
  const form = new FormData()
  form.append('file', new Blob([audio], { type: 'audio/wav' }), 'audio.wav')
  form.append('model', model)
  form.append('response_format', 'json')
  const run = crypto.randomUUID()
  if (tellsProgress) form.append('run', run)
  const request = fetch(`${baseURL.replace(/\/$/, '')}/audio/transcriptions`, {
    method: 'POST',
    // Without a header of our own the browser needn't ask first, which many local servers don't answer.
    ...(apiKey && { headers: { Authorization: `Bearer ${apiKey}` } }),
    body: form,
    signal: signal ?? (tellsProgress ? undefined : AbortSignal.timeout(LONGEST_WAIT_MS)),
  })
  const stopAsking = tellsProgress && onProgress ? askForProgress(endpoint, run, onProgress) : undefined
  const response = await reach(baseURL, request).finally(stopAsking)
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

function askForProgress(
  { baseURL, apiKey }: TranscriptionEndpoint,
  run: string,
  onProgress: (done: number) => void,
): () => void {
  const address = new URL(`/api/progress/${run}`, baseURL)
  let isOver = false
  const timer = setInterval(async () => {
    const answer = await fetch(address, { headers: { Authorization: `Bearer ${apiKey}` } })
      .then((response) => response.json() as Promise<{ data?: { done?: number } }>)
      .catch(() => undefined)
    if (!isOver && answer?.data?.done) onProgress(answer.data.done)
  }, ASKED_EVERY_MS)
  return () => {
    isOver = true
    clearInterval(timer)
  }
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
