/**
 * Asks any OpenAI-compatible server for a transcript, and tells one from everything else that such servers answer. It reads
 * only the text: their longer forms differ.
 */
import { CodedError, codedTextOf, failure } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { followProgress, type OnProgress } from './followProgress.ts'
import { DAMAGED, reach } from './reach.ts'
import { upload } from './upload.ts'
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
  onProgress?: OnProgress
}

const LONGEST_WAIT_MS = 300_000
const EXCERPT = 300

/** WAV goes out as it is, anything else is converted first. */
export async function transcribeAudio(
  audio: Blob,
  { baseURL, model, apiKey, tellsProgress }: TranscriptionEndpoint,
  { signal, onProgress }: Waiting = {},
): Promise<string> {
  const wav = (await isWav(audio)) ? audio : await convertToWav(audio)
  const form = new FormData()
  form.append('file', new Blob([wav], { type: 'audio/wav' }), 'audio.wav')
  form.append('model', model)
  form.append('response_format', 'json')
  const run = crypto.randomUUID()
  if (tellsProgress) {
    form.append('run', run)
    form.append('languages', (await spokenLanguages()).join(' '))
  }
  const request = upload(`${baseURL.replace(/\/$/, '')}/audio/transcriptions`, {
    // Without a header of our own the browser needn't ask first, which many local servers don't answer.
    ...(apiKey && { headers: { Authorization: `Bearer ${apiKey}` } }),
    body: form,
    signal: signal ?? (tellsProgress ? undefined : AbortSignal.timeout(LONGEST_WAIT_MS)),
  })
  const askForProgress = (path: string) =>
    fetch(new URL(path, baseURL), { headers: { Authorization: `Bearer ${apiKey}` } })
  const stopAsking = tellsProgress && onProgress ? followProgress(askForProgress, run, onProgress) : undefined
  const response = await reach(baseURL, request).finally(stopAsking)
  const body = await response.text()
  if (tellsProgress && response.status === DAMAGED) throw failure('model/damaged', { model })
  const answer = parseObject(body)
  const coded = tellsProgress ? codedTextOf(answer) : undefined
  if (coded) throw new CodedError(coded)
  if (!response.ok)
    throw new Error(`Transcription failed (${response.status}): ${messageOf(body) || response.statusText}`)
  if (answer) {
    if (typeof answer.text === 'string') return answer.text.trim()
    throw new Error(`Transcription response carried no text: ${messageOf(body)}`)
  }
  if (response.headers.get('content-type')?.startsWith('text/plain')) return body.trim()
  throw new Error(`Transcription response was not JSON: ${excerpt(body)}`)
}

/** Those that the window and the system are set to. A browser without its packages of languages only knows English. */
async function spokenLanguages(): Promise<string[]> {
  const system = await hostApi.getLocaleSettings().catch(() => undefined)
  const locales = [document.documentElement.lang || 'en', ...(system ? [system.locale] : []), ...navigator.languages]
  return [...new Set(locales.map((locale) => locale.split('-', 1)[0]!))]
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
