/*
 * Checks speech in both directions: recordings that become text, and text that becomes sound. A
 * short recording for a local server goes through the stubbed `fetch`, while a long one, or one
 * for a server elsewhere, goes through the host's `uploads:start` and `uploads:add`. Sound is made
 * by the host's `synthesizeSpeech`. Each test starts with a fresh window and has to set the
 * answers it needs before it calls a client.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { hum, secondsOf } from '../../../../tests/fakes/sound.ts'
import { base64ToBytes, bytesToBase64 } from '../../../common/lib/base64.ts'
import { writeWav } from '../../../common/lib/speech/writeWav.ts'
import type { UploadAnswer, UploadRequest } from '../../../common/types/rows/uploads.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { FakeHostApi } from '../../testing/hostApi.ts'
import { prepareKokoroText, synthesizeSpeech } from './speechClient.ts'
import { transcribeAudio } from './transcriptionClient.ts'
import { upload } from './upload.ts'
import { isWav } from './wav.ts'

let host: FakeHostApi
beforeEach(() => {
  host = freshWindow()
})
// `fetch` is replaced on the global object, so without this the stub of one test would answer the
// next.
afterEach(() => void vi.unstubAllGlobals())

/**
 * The address ends with a slash here and without one in a later test; both must lead to the same
 * path. An empty key means that no key is sent.
 */
const endpoint = { baseURL: 'http://127.0.0.1:2022/v1/', model: 'whisper-1', apiKey: '' }
const audio = new Blob([hum({ seconds: 0.1 })])

function answerWith(body: string, init: ResponseInit = {}) {
  // A response is built for each call, because a body can be read only once and some tests ask
  // twice.
  const ask = vi.fn<typeof fetch>(async () => new Response(body, init))
  vi.stubGlobal('fetch', ask)
  return ask
}

const json = { headers: { 'content-type': 'application/json' } }
/**
 * Longer than the 300 letters that an error message quotes.
 */
const long = 'x'.repeat(400)

// White space is cut at both ends but kept inside: the space after the line break stays.
test.each<[string, ResponseInit, string]>([
  ['{"text":" Hello\\n there \\n","segments":[{}]}', json, 'Hello\n there'],
  ['Hello\n', { headers: { 'content-type': 'text/plain; charset=utf-8' } }, 'Hello'],
])('%j is the transcript', async (body, init, transcript) => {
  answerWith(body, init)
  expect(await transcribeAudio(audio, endpoint)).toBe(transcript)
})

// The reason is taken from the error text, from its `message`, or from the status text if the body
// is empty. A successful status is not enough: JSON without text and a sign-in page are refused
// too. `toThrow` looks for a part of the message, so the last row can begin in the middle.
test.each<[string, ResponseInit, string]>([
  ['{"error":"Too long"}', { status: 413 }, 'Transcription failed (413): Too long'],
  ['{"error":{"message":"No model"}}', { status: 500 }, 'Transcription failed (500): No model'],
  ['', { status: 502, statusText: 'Bad Gateway' }, 'Transcription failed (502): Bad Gateway'],
  [long, { status: 500 }, `Transcription failed (500): ${'x'.repeat(300)}…`],
  ['{"segments":[]}', json, 'Transcription response carried no text: {"segments":[]}'],
  ['null', json, 'Transcription response was not JSON: null'],
  ['<html>\n  Sign in</html>', { headers: { 'content-type': 'text/html' } }, 'not JSON: <html> Sign in</html>'],
])('%j is no transcript', async (body, init, reason) => {
  answerWith(body, init)
  await expect(transcribeAudio(audio, endpoint)).rejects.toThrow(reason)
})

test('a server that isn’t there is named', async () => {
  // `fetch` rejects with a `TypeError` when no connection comes about, so there is no status to
  // report, only the address.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  await expect(transcribeAudio(audio, endpoint)).rejects.toThrow('No answer from http://127.0.0.1:2022/v1/.')
})

test('the own service says how far it is, may take as long as it needs, and tells a damaged model', async () => {
  // The clock has to be replaced before the request starts, or the progress timer would run in
  // real time.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // Held open by hand, so that questions about progress can be asked while the run is still going.
  const transcript = Promise.withResolvers<Response>()
  const asked: string[] = []
  vi.stubGlobal('fetch', async (address: string | URL, { body, signal }: RequestInit) => {
    // Only the recording is sent as a form, which tells it from a question about progress.
    if (!(body instanceof FormData)) {
      asked.push(String(address))
      return Response.json({ code: 0, data: { done: 0.4 } })
    }
    // The first entry is the address at which progress should be asked, built from the name that
    // the form gives the run. The second records that no abort signal, and so no time limit, came
    // with the request.
    asked.push(`http://127.0.0.1:2022/api/progress/${String(body.get('run'))}`, String(signal))
    return transcript.promise
  })
  const onProgress = vi.fn()
  const own = { ...endpoint, apiKey: 'secret', tellsProgress: true }
  const answer = transcribeAudio(audio, own, { onProgress })
  await vi.advanceTimersByTimeAsync(1500)
  // After 1500 ms one question has gone out, at 1000 ms, and its address equals the one expected
  // from the form.
  expect([asked[2], asked[1], onProgress.mock.calls]).toEqual([asked[0], 'undefined', [[0.4]]])
  transcript.resolve(Response.json({ error: { message: 'Damaged' } }, { status: 422 }))
  await expect(answer).rejects.toThrow('the file of "whisper-1" is damaged or incomplete')
  await vi.advanceTimersByTimeAsync(5000)
  // Five more seconds bring no further question, so the timer ends with the run even when the run
  // fails.
  expect(asked).toHaveLength(3)
})

test('the own service learns which languages the window and the system are set to', async () => {
  const ask = answerWith('{"text":""}', json)
  host.answer({ getLocaleSettings: () => ({ locale: 'fr-FR', languageOverride: null }) })
  document.documentElement.lang = 'es-ES'
  onTestFinished(() => document.documentElement.removeAttribute('lang'))
  await transcribeAudio(audio, { ...endpoint, tellsProgress: true })
  // The window's language comes before the system's, and the regions are dropped: "es-ES" and
  // "fr-FR" become "es" and "fr".
  expect((ask.mock.calls[0]![1]!.body as FormData).get('languages')).toBe('es fr en')
})

test("why the own service refuses has a code for the user's language", async () => {
  const coded = { code: 'speech/no-memory' }
  answerWith(JSON.stringify({ error: { message: 'Out of memory' }, coded }), { status: 507 })
  // The code is expected on the error only for the application's own service. The same answer from
  // another server is reported by its status and message.
  await expect(transcribeAudio(audio, { ...endpoint, tellsProgress: true })).rejects.toMatchObject({ coded })
  await expect(transcribeAudio(audio, endpoint)).rejects.toThrow('Transcription failed (507): Out of memory')
})

// Without headers of its own such a form is a simple request under CORS. An `Authorization` header
// makes the browser ask the server first, so it may be there only when there is a key.
test('a request needs no question from the browser, unless there is a key', async () => {
  const ask = answerWith('{"text":""}')
  await transcribeAudio(audio, endpoint)
  await transcribeAudio(audio, { ...endpoint, baseURL: 'http://127.0.0.1:2022/v1', apiKey: 'secret' })
  const requests = ask.mock.calls.map(([url, init]) => [url, init?.headers])
  expect(requests).toEqual([
    ['http://127.0.0.1:2022/v1/audio/transcriptions', undefined],
    ['http://127.0.0.1:2022/v1/audio/transcriptions', { Authorization: 'Bearer secret' }],
  ])
  const form = ask.mock.calls[0]![1]!.body as FormData
  // The keys are compared as a whole, so `run` or `languages`, which the own service gets, would
  // fail here.
  expect([...form.keys(), form.get('model'), form.get('response_format')]).toEqual([
    'file',
    'model',
    'response_format',
    'whisper-1',
    'json',
  ])
})

test('a long recording goes in pieces, and comes whole', async () => {
  const ask = answerWith('')
  const pieces: Uint8Array<ArrayBuffer>[] = []
  // The answer to `uploads:start` stays open while the pieces arrive, as a server answers only
  // after the whole body.
  const whole = Promise.withResolvers<UploadAnswer>()
  const answer = { status: 200, statusText: 'OK', headers: { 'content-type': 'application/json' } }
  let sent: UploadRequest | undefined
  host.answer({
    'uploads:start': (_id, request) => {
      sent = request
      return whole.promise
    },
    'uploads:add': (_id, piece) => {
      pieces.push(new Uint8Array(piece))
      const size = pieces.reduce((sum, { length }) => sum + length, 0)
      // Only when the pieces add up to the announced size does the answer come. If one were lost,
      // the transcript would never arrive and the test would time out.
      if (size === sent?.size) whole.resolve({ ...answer, body: '{"text":"Hello"}' })
    },
  })
  const recording = new Blob([hum({ seconds: 150 })])
  expect(await transcribeAudio(recording, { ...endpoint, apiKey: 'secret' })).toBe('Hello')
  // The pieces are joined and parsed as a form again. That works only with the sent headers, since
  // the content type carries the boundary between the fields.
  const form = await new Response(new Blob(pieces), { headers: sent!.headers }).formData()
  expect([(form.get('file') as File).size, form.get('model'), sent!.headers.Authorization]).toEqual([
    recording.size,
    'whisper-1',
    'Bearer secret',
  ])
  // No piece is larger than 2 MiB, and `fetch` is not used at all.
  expect([Math.max(...pieces.map(({ length }) => length)), ask.mock.calls]).toEqual([2 * 1024 * 1024, []])
})

test('a long recording that is stopped before it goes out stays here', async () => {
  const stop = new AbortController()
  const body = new FormData()
  body.append('file', new Blob([hum({ seconds: 150 })]))
  // Not awaited: the abort on the next line has to come while the upload is still being prepared.
  const sending = upload('http://127.0.0.1:8080/v1/audio/transcriptions', { body, signal: stop.signal })
  stop.abort()
  await expect(sending).rejects.toThrow('aborted')
  expect(host.callsOf('uploads:start')).toEqual([])
})

test('a server elsewhere is asked by the main process, which needs no leave to send a key', async () => {
  const ask = answerWith('')
  const headers = { 'content-type': 'text/plain' }
  host.answer({
    'uploads:start': () => ({ status: 200, statusText: 'OK', headers, body: 'Hello' }),
    'uploads:add': () => {},
  })
  // The recording is the short one, so it is the address and not the length that takes it past
  // `fetch`.
  const cloud = { ...endpoint, baseURL: 'https://speech.example.org/v1', apiKey: 'secret' }
  expect([await transcribeAudio(audio, cloud), ask.mock.calls]).toEqual(['Hello', []])
})

test('WAV is known by its first bytes', async () => {
  // "RIFF" must stand at byte 0 and "WAVE" at byte 8. The second file ends too early, and the
  // third has only the later mark.
  const files = ['RIFF....WAVEfmt ', 'RIFF....WAV', 'OggS....WAVE'].map((text) => isWav(new Blob([text])))
  expect(await Promise.all(files)).toEqual([true, false, false])
})

test('samples are written side by side, and the loudest stay within their bits', async () => {
  const channels = [new Float32Array([1, -1]), new Float32Array([0.5, 0])]
  const file = writeWav({
    numberOfChannels: 2,
    sampleRate: 16_000,
    length: 2,
    getChannelData: (channel) => channels[channel]!,
  })
  const view = new DataView(file)
  expect(await isWav(new Blob([file]))).toBe(true)
  // These header fields hold the channels, the bytes per frame (2 channels × 2 bytes = 4) and the
  // bytes of sound (2 frames × 4 = 8).
  expect([view.getUint16(22, true), view.getUint16(32, true), view.getUint32(40, true)]).toEqual([2, 4, 8])
  // The samples follow the 44 bytes of the header, left and right in turn: 1, 0.5, -1, 0. A full 1
  // would be 32,768, one more than 16 bits can hold, and is kept at 32,767.
  expect([...new Int16Array(file.slice(44))]).toEqual([32_767, 16_384, -32_768, 0])
})

test('a format that the server refuses is asked for once more as WAV', async () => {
  const formats: unknown[] = []
  host.answer({
    synthesizeSpeech(request) {
      formats.push(request.format)
      return request.format === 'wav'
        ? { success: true, dataBase64: 'UklG', mediaType: 'audio/wav' }
        : { success: false, error: 'No opus here' }
    },
  })
  const voice = { baseURL: 'http://127.0.0.1:8080/v1', model: 'tts-1', voice: '', apiKey: '' }
  expect(await synthesizeSpeech('Hi', voice, 'opus')).toMatchObject({ dataBase64: 'UklG' })
  host.answer({ synthesizeSpeech: () => ({ success: false, error: 'Out of memory' }) })
  await expect(synthesizeSpeech('Hi', voice)).rejects.toThrow('Out of memory')
  // Two calls for the refused opus and its second try as WAV, and one for the later failure, which
  // is not tried again. `formats` has only two entries because the second answer doesn't record
  // any.
  expect(host.callsOf('synthesizeSpeech')).toHaveLength(3)
  expect(formats).toEqual(['opus', 'wav'])
})

test('a text that is too long for its service is made in pieces, and is one sound', async () => {
  const file = bytesToBase64(hum({ seconds: 1 }))
  host.answer({ synthesizeSpeech: () => ({ success: true, dataBase64: file, mediaType: 'audio/wav' }) })
  const voice = { baseURL: 'http://127.0.0.1:8080/v1', model: 'tts-1', voice: '', apiKey: '' }
  // 29 letters × 260 = 7540, more than one request of 4096 may hold and less than two, so exactly
  // two calls are expected.
  const text = 'The keeper counts the ships. '.repeat(260)
  const { dataBase64 } = await synthesizeSpeech(text, voice, 'opus')
  const sent = host.callsOf('synthesizeSpeech').map(([{ input }]) => input.length <= 4096)
  // Two sounds of one second must read as one of two seconds, which takes a single header with the
  // joined length.
  expect([sent, secondsOf(base64ToBytes(dataBase64))]).toEqual([[true, true], 2])
  const mp3 = { dataBase64: btoa('ID3.'), mediaType: 'audio/mpeg' }
  host.answer({ synthesizeSpeech: () => ({ success: true, ...mp3 }) })
  // MP3 pieces are simply put one after the other, as their bytes show.
  expect(await synthesizeSpeech(text, voice)).toEqual({ ...mp3, dataBase64: btoa('ID3.ID3.') })
})

// The currency moves behind the amount only when a word such as "million" follows it. A plain
// price, a number without a sign and "billionaires" stay as they are.
test.each([
  ['$2.3 Billion', '2.3 Billion dollars'],
  ['It cost $5 million.', 'It cost 5 million dollars.'],
  ['£1,200 thousand, € 4 trillion', '1,200 thousand pounds, 4 trillion euros'],
  ['$1 and $2.3 billion', '$1 and 2.3 billion dollars'],
  ['$2.30, $5., 2.3 billion people, $2 billionaires', '$2.30, $5., 2.3 billion people, $2 billionaires'],
])('Kokoro reads %j as %j', (text, spoken) => {
  expect(prepareKokoroText(text)).toBe(spoken)
})
