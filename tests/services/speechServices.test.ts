/** The two speech services with engines that hum (tests/fakes/speechEngines). */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { numpy } from '../../scripts/requirements.ts'
import { hum, secondsOf } from '../fakes/sound.ts'
import { modelConfig } from '../fakes/speechEngines/install.ts'
import { temporaryFolder } from '../fakes/tree.ts'
import { loopbackToken, startService } from './startService.ts'

/**
 * Starts the two Python speech services as real processes and talks to them over HTTP, with engine
 * modules from the fakes folder on the Python path. The engines append what they are asked to a
 * JSON-lines file, so a test can compare two views of one request: what the service answered and
 * what reached the engine. A test gets a process, a model folder and a record file of its own from
 * `start`, so nothing passes from one test to the next. `synthesize` and `transcribe` flatten
 * successes and failures into one shape, which lets a single matcher cover both.
 */
const repository = join(import.meta.dirname, '..', '..')
const engines = join(repository, 'tests', 'fakes', 'speechEngines')
/**
 * Tests declared with this are skipped where numpy is absent. The token test uses plain `test`,
 * because it runs without any engine.
 */
const speechTest = test.runIf(numpy.isPresent())

type Kind = 'qwen3-tts-backend' | 'whisper-backend'

/**
 * Each key is an environment variable of the voice service, each value the name of a model folder.
 * `start` creates the folder and passes its full path under the key.
 */
const voiceModels = {
  QWEN3_TTS_MODEL: 'Qwen---CustomVoice',
  QWEN3_TTS_VOICE_DESIGN_MODEL: 'Qwen---VoiceDesign',
  QWEN3_TTS_VOICE_CLONE_MODEL: 'Qwen---Base',
}

/**
 * The caller's `env` is spread last, so it can replace any default, such as the Python path or the
 * path of one model. The model folders are created all the same.
 */
async function start(kind: Kind, env: Record<string, string> = {}) {
  const folder = temporaryFolder()
  const calls = join(folder, 'calls.jsonl')
  // Returns the path so that it can serve as the value of a variable. The whisper folder needs no
  // variable of its own, since that service is given the parent folder.
  const inFolder = (name: string) => {
    mkdirSync(join(folder, name), { recursive: true })
    writeFileSync(join(folder, name, 'config.json'), modelConfig(name))
    return join(folder, name)
  }
  inFolder('openai---whisper-base')
  const service = await startService({
    folder: join(repository, 'backends', kind),
    env: {
      PYTHONPATH: engines,
      FAKE_ENGINE_CALLS: calls,
      WHISPER_MODEL_DIR: folder,
      ...Object.fromEntries(Object.entries(voiceModels).map(([name, model]) => [name, inFolder(model)])),
      ...env,
    },
  })
  // Registered before any assertion can fail, so a failing test leaves no process behind.
  onTestFinished(service.stop)
  return {
    ...service,
    folder,
    // Reads the file anew on each call, which is what makes it fit for polling. Before the first
    // engine call there is no file, and that counts as an empty list. The order of the lines is
    // the order of the calls, and tests rely on it.
    engineCalls: (): Record<string, unknown>[] =>
      existsSync(calls)
        ? readFileSync(calls, 'utf8')
            .trim()
            .split('\n')
            .map((line) => JSON.parse(line))
        : [],
  }
}

const startVoices = (env?: Record<string, string>) => start('qwen3-tts-backend', env)
/**
 * `start` returns the same shape for both kinds, so this type also fits the whisper service in
 * `transcribe`.
 */
type Voices = Awaited<ReturnType<typeof startVoices>>

async function residentModels(service: Voices) {
  const { data } = (await (await service.call('/api/config')).json()) as {
    data: { status: { loadedModelIds: string[] } }
  }
  return data.status.loadedModelIds
}

/**
 * The mode is a default that `body` may override. A refusal carries no `data`, so `seconds` and
 * `audio` are then undefined while `status` and `message` remain.
 */
async function synthesize(service: Voices, body: Record<string, unknown>) {
  const response = await service.call('/api/synthesize', { mode: 'custom_voice', ...body })
  const { data, message } = (await response.json()) as { data?: { audioBase64: string }; message?: string }
  const { audioBase64, ...told } = data ?? {}
  const audio = audioBase64 ? Buffer.from(audioBase64, 'base64') : undefined
  // Rounded to a tenth of a second, so that 2.84 compares equal to 2.8.
  return { status: response.status, ...told, message, seconds: audio && Math.round(secondsOf(audio) * 10) / 10, audio }
}

/**
 * Doesn't use `service.call`, which would turn the body into JSON: `fetch` has to set the
 * multipart boundary itself. The token goes as a bearer header here. `init` is spread last, so
 * headers in it would replace that token; the tests pass just a signal.
 */
async function transcribe(
  service: Voices,
  audio: Uint8Array<ArrayBuffer>,
  model = 'openai/whisper-base',
  init?: RequestInit,
  run = '',
  languages = '',
) {
  const form = new FormData()
  form.append('file', new Blob([audio], { type: 'audio/wav' }), 'audio.wav')
  form.append('model', model)
  form.append('response_format', 'json')
  form.append('run', run)
  form.append('languages', languages)
  const response = await fetch(`${service.baseUrl}/v1/audio/transcriptions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${loopbackToken}` },
    body: form,
    ...init,
  })
  const answer = (await response.json()) as { text?: string; error?: { message: string }; coded?: { code: string } }
  return { status: response.status, text: answer.text, error: answer.error?.message, coded: answer.coded }
}

test.each<Kind>(['qwen3-tts-backend', 'whisper-backend'])(
  '%s answers only who has the token, starts without an engine, and ends with the application',
  async (kind) => {
    const service = await start(kind, { PYTHONPATH: '' })
    // Plain `fetch`, because `service.call` would add the token that some of these requests must
    // lack.
    const ask = async (path: string, init?: RequestInit) => {
      const { status, headers } = await fetch(service.baseUrl + path, init)
      return [status, headers.get('Access-Control-Allow-Origin')]
    }
    // Health and the preflight request need no token. The refusals carry the CORS header too, as a
    // browser page couldn't read their status without it.
    expect([
      await ask('/healthy'),
      await ask('/api/config', { method: 'OPTIONS' }),
      await ask('/api/config'),
      await ask('/api/config', { headers: { 'X-ZMBX-Auth': 'b'.repeat(64) } }),
      await ask('/nothing', { headers: { 'X-ZMBX-Auth': loopbackToken } }),
    ]).toEqual([
      [200, '*'],
      [204, '*'],
      [401, '*'],
      [401, '*'],
      [404, '*'],
    ])
    // Closing the input is the sole signal to end here. If the service lived on, the wait below
    // would run into the test's time limit.
    service.closeInput()
    await service.exited
  },
)

speechTest('without the engines both say what to do', async () => {
  const env = { PYTHONPATH: '' }
  const [voices, ears] = await Promise.all([startVoices(env), start('whisper-backend', env)])
  expect([await synthesize(voices, { text: 'Hello' }), await transcribe(ears, hum({ seconds: 1 }))]).toMatchObject([
    { status: 500, message: expect.stringMatching(/not installed completely .*Reinstall Text To Speech/) },
    { status: 500, error: expect.stringMatching(/not installed completely .*Reinstall Speech To Text/) },
  ])
})

speechTest('speaks with a built-in voice, and keeps one model in memory', async () => {
  // Devices count from zero, so `cuda:1` is the second card, "Small".
  const service = await startVoices({ FAKE_GPUS: 'Big,Small', QWEN3_TTS_DEVICE: 'cuda:1' })
  const resident = () => residentModels(service)
  expect(await resident()).toEqual([])
  expect((await service.call('/api/load', { mode: 'custom_voice' })).status).toBe(200)
  expect(await resident()).toEqual(['Qwen---CustomVoice'])
  expect(
    await synthesize(service, { text: 'The light turns once in ten seconds.', speaker: 'Ryan', language: 'English' }),
  ).toMatchObject({
    status: 200,
    mediaType: 'audio/wav',
    sampleRate: 24000,
    speaker: 'Ryan',
    language: 'English',
    seconds: 2.8,
  })
  await synthesize(service, { text: 'Hi', mode: 'voice_design', instruct: 'A calm man', seed: 7, speaker: 'Narrator' })
  expect(await resident()).toEqual(['Qwen---VoiceDesign'])
  // The matcher also compares the length of the list. A second load of the first model, which
  // `/api/load` had already brought in, would therefore fail here.
  expect(service.engineCalls()).toMatchObject([
    { load: 'Qwen---CustomVoice', device: 'cuda:1', dtype: 'bfloat16', attention: 'sdpa' },
    { say: 'The light turns once in ten seconds.', voice: 'Ryan' },
    { load: 'Qwen---VoiceDesign' },
    { say: 'Hi', voice: 'A calm man 7', seed: 7 },
  ])
})

speechTest('speech that never ends, or is broken, is cut and made again with another seed', async () => {
  const service = await startVoices()
  const text = 'This one is endless, it seems.'
  const answer = await synthesize(service, { text, mode: 'voice_design', instruct: 'An old man', seed: 4 })
  // The limit of 103 frames is 8.2 seconds at 12.5 frames a second. An answer of 2.3 seconds is
  // thus the second attempt, not the first one cut short.
  expect(answer).toMatchObject({ status: 200, seconds: 2.3 })
  expect(
    await synthesize(service, { text: 'A mute one.', mode: 'voice_design', instruct: 'Him', seed: 2 }),
  ).toMatchObject({
    status: 200,
    seconds: 0.8,
  })
  // Four records for two requests: each was tried twice, the second time with the seed raised by
  // one. The filter drops the loads, which have no `say`.
  expect(service.engineCalls().filter(({ say }) => say)).toMatchObject([
    { seed: 4, frames: 103 },
    { seed: 5, frames: 103 },
    { seed: 2 },
    { seed: 3 },
  ])
})

speechTest('a long text is spoken in pieces that end with a sentence; a designed voice stays one speaker', async () => {
  const service = await startVoices()
  // Inner full stops become commas, so each sentence of 243 characters has a single place where it
  // may be cut.
  const sentence = `${'The keeper counts the ships. '.repeat(8).trim().replaceAll('.', ',')} and sleeps.`
  const text = Array(4).fill(sentence).join(' ')
  const { seconds } = await synthesize(service, { text })
  expect(service.engineCalls().flatMap(({ say }) => say ?? [])).toEqual(Array(4).fill(sentence))
  expect(seconds).toBeGreaterThan(60)
  await synthesize(service, { text, mode: 'voice_design', instruct: 'A keeper' })
  // One call for the whole text: a designed voice comes from the description anew, so separate
  // pieces could sound like different people.
  expect(service.engineCalls().at(-1)).toMatchObject({ say: text })
  // Each mark ends a sentence there, and none has a sound.
  await synthesize(service, { text: `${'好'.repeat(119)}吗？！` })
  // The second mark is joined to the piece before it, with a space between. Sent on its own, it
  // would be the whole of this last record.
  expect(service.engineCalls().at(-1)).toMatchObject({ say: `${'好'.repeat(119)}吗？ ！` })
})

speechTest('the end of a line is a pause, and numbers have the time that they take to say', async () => {
  const service = await startVoices()
  const wrapped = 'This line of a letter is so long that its program broke it\nwhere no sentence ends.'
  await synthesize(service, { text: `Shopping list:\n- Milk\n- Eggs\n\n${wrapped}\n…\n` })
  await synthesize(service, { text: 'Umsatz: 777777, 888888, 999999, 777777, 888888' })
  const [list, numbers] = service.engineCalls().filter(({ say }) => say)
  // Short lines without a closing mark gain a full stop, the line ending in a colon keeps it, the
  // wrapped line is joined with a space, and the lone ellipsis is dropped.
  expect(list?.say).toBe(`Shopping list: - Milk. - Eggs. ${wrapped.replace('\n', ' ')}`)
  // Brisk speakers take 22 seconds for it, slow ones 30.
  expect((numbers?.frames as number) / 12.5).toBeGreaterThan(40)
})

speechTest('a damaged model, one of another kind and too little memory are told as such', async () => {
  // Half a gigabyte is too little for any load, yet the first two requests below still get 422:
  // the model's files are checked before the memory.
  const service = await startVoices({ FAKE_FREE_GB: '0.5' })
  const design = { text: 'Hi', mode: 'voice_design', instruct: 'Him' }
  // Written after the service has started, so it must read the configuration at the request. This
  // one is valid but belongs to another kind of model; the next isn't JSON at all.
  writeFileSync(join(service.folder, 'Qwen---VoiceDesign', 'config.json'), modelConfig('Qwen---Base'))
  writeFileSync(join(service.folder, 'Qwen---Base', 'config.json'), '<html>')
  const refAudioPath = join(service.folder, 'narrator.wav')
  // The recording exists, so a refusal can't be blamed on a missing file.
  writeFileSync(refAudioPath, hum({ seconds: 3 }))
  const damaged = { status: 422, message: 'The model is damaged or incomplete. Delete it and download it again.' }
  expect([
    await synthesize(service, design),
    await synthesize(service, { text: 'Hi', mode: 'voice_clone', refAudioPath }),
    await synthesize(service, { text: 'Hi' }),
  ]).toMatchObject([damaged, damaged, { status: 507, message: expect.stringContaining('needs 1.0 GB of memory') }])
})

// Each row gives the engine's failure, the status and the code; an undefined code isn't checked.
// The words of a Windows error change with the system's language, here German, so its number is
// the part to go by: 1455 means too little memory, 126 a library that can't be loaded.
speechTest.each([
  [{ FAKE_LOAD_ERROR: 'unable to mmap 145 bytes: Cannot allocate memory (12)' }, 507, 'speech/no-memory'],
  [{ FAKE_IMPORT_ERROR: '[WinError 1455] Die Auslagerungsdatei ist zu klein' }, 507, 'speech/no-memory'],
  [{ FAKE_IMPORT_ERROR: "[WinError 126] Can't find c10.dll" }, 500, 'speech/engine-incomplete'],
  [{ FAKE_LOAD_ERROR: 'CUDA error: unspecified launch failure' }, 500, undefined],
  [{ FAKE_LOAD_ERROR: 'Error while deserializing header' }, 422, undefined],
  [{ FAKE_GPUS: 'Big', FAKE_CARD_ERROR: 'CUDA error: unspecified launch failure' }, 500, undefined],
])('with %j each dictation is answered by its reason', async (env, status, code) => {
  const service = await start('whisper-backend', env)
  // The second one waits for nothing that the first has left behind.
  for (const _ of [1, 2])
    expect(await transcribe(service, hum({ seconds: 1 }))).toMatchObject({ status, ...(code && { coded: { code } }) })
})

speechTest('a service that has lost its graphics card says so and ends: a new one has it again', async () => {
  const reason = 'CUDA error: unspecified launch failure'
  const service = await start('whisper-backend', { FAKE_GPUS: 'Big', FAKE_CARD_ERROR: reason })
  expect(await transcribe(service, hum({ seconds: 1 }))).toMatchObject({ status: 500, error: reason })
  // This wait is the check itself. The later `stop` does no harm, as `exited` has already resolved
  // by then.
  await service.exited
})

speechTest('clones the voice of a recording, which is read once', async () => {
  const service = await startVoices()
  const refAudioPath = join(service.folder, 'narrator.wav')
  writeFileSync(refAudioPath, hum({ seconds: 3, channels: 2 }))
  const clone = { mode: 'voice_clone', refAudioPath, refText: 'Hi, I am the narrator.' }
  await synthesize(service, { text: 'Once', ...clone })
  await synthesize(service, { text: 'Twice', ...clone })
  // A single `clone` record for two requests shows that the voice is reused. The engine gets 3.5
  // seconds for a recording of 3, so half a second is added.
  expect(service.engineCalls()).toMatchObject([
    { load: 'Qwen---Base' },
    { clone: 3.5, words: 'Hi, I am the narrator.' },
    { say: 'Once' },
    { say: 'Twice' },
  ])
})

// The seeds -1 and 2 ** 31 lie just outside the range of a non-negative signed 32-bit number. The
// two recordings are a path on a network share and a relative path to something that isn't audio.
speechTest.each([
  [{ text: ' ' }, 'No text to speak.'],
  [{ text: 'Hi', speaker: 'Nobody' }, 'There is no speaker "Nobody"'],
  [{ text: 'Hi', seed: 2 ** 31 }, 'The seed must be'],
  [{ text: 'Hi', seed: -1 }, 'The seed must be'],
  [{ text: 'Hi', mode: 'voice_clone', refAudioPath: '//host/share/a.wav' }, 'The recording of this voice'],
  [{ text: 'Hi', mode: 'voice_clone', refAudioPath: 'api.py' }, 'The recording of this voice'],
  [{ text: 'Hi', mode: 'voice_design', instruct: 'Him' }, "The model for this kind of voice isn't on this computer"],
])('%j is refused with a reason', async (body, reason) => {
  const answer = await synthesize(await startVoices({ QWEN3_TTS_VOICE_DESIGN_MODEL: '' }), body)
  expect(answer).toMatchObject({ message: expect.stringContaining(reason), seconds: undefined })
  expect(answer.status).toBeGreaterThanOrEqual(400)
})

speechTest('who gives up frees the engine for the next, and an idle model leaves the memory', async () => {
  const service = await startVoices({ FAKE_RUN_SECONDS: '2', ZMBX_MODEL_IDLE_SECONDS: '0.3' })
  const giveUp = new AbortController()
  const abandoned = fetch(`${service.baseUrl}/api/synthesize`, {
    method: 'POST',
    headers: { 'X-ZMBX-Auth': loopbackToken },
    body: JSON.stringify({ mode: 'custom_voice', text: 'This one is endless.', seed: 2 }),
    signal: giveUp.signal,
  })
  // The first record is the load, the second the speech, so more than one means that the engine is
  // at work when the caller gives up.
  await expect.poll(() => service.engineCalls().length).toBeGreaterThan(1)
  giveUp.abort()
  await expect(abandoned).rejects.toThrow()
  expect(await synthesize(service, { text: 'Next' })).toMatchObject({ status: 200 })
  // The endless text stands here once: an abandoned request isn't tried again with another seed.
  expect(service.engineCalls().flatMap(({ say }) => say ?? [])).toEqual(['This one is endless.', 'Next'])
  // Polling comes round more often than every 0.3 seconds, so asking for the configuration must
  // not count as use, or the model would never leave.
  await expect.poll(() => residentModels(service)).toEqual([])
})

speechTest('writes down what is said, in pieces that end with a pause, and nothing for silence', async () => {
  const service = await start('whisper-backend', { FAKE_TRANSCRIPT: 'Where do I start?', FAKE_GPUS: 'Big' })
  // Cuts off the 44-byte WAV header, so that bare samples can be joined.
  const sound = (seconds: number, pitch?: number) => hum({ seconds, pitch }).subarray(44)
  // The header of a 40-second sound fits the 10 + 20 + 10 seconds behind it. Pitch 0 makes the
  // middle silent.
  const interrupted = Buffer.concat([hum({ seconds: 40 }).subarray(0, 44), sound(10), sound(20, 0), sound(10)])
  expect([
    await transcribe(service, hum({ seconds: 2, rate: 48_000, channels: 2 })),
    await transcribe(service, new Uint8Array(interrupted)),
    await transcribe(service, hum({ seconds: 40 })),
    await transcribe(service, hum({ seconds: 3, pitch: 0 })),
    await transcribe(service, hum({ seconds: 0 })),
  ]).toMatchObject([
    { text: 'Where do I start?' },
    { text: 'Where do I start?' },
    { text: 'Where do I start? Where do I start?' },
    { text: '' },
    { text: '' },
  ])
  // The 20 silent seconds shrink to half a second, giving 10 + 0.5 + 10 = 20.5. The unbroken 40
  // seconds are split into 28 and 12 within one engine call, and their texts are joined with a
  // space. Silence and empty audio never reach the engine, so five requests leave three `heard`
  // records.
  expect(service.engineCalls()).toEqual([
    { load: 'openai---whisper-base', dtype: 'float16' },
    { heard: [2], rate: 16_000 },
    { heard: [20.5], rate: 16_000 },
    { heard: [28, 12], rate: 16_000 },
  ])
})

speechTest('what a recorder has kept when its battery went flat is written down, too', async () => {
  const service = await start('whisper-backend')
  const sound = hum({ seconds: 2 })
  // Offset 40 holds the byte count of the samples, which a recorder fills in when it finishes.
  // With zero there, the length must come from the data that is present.
  new DataView(sound.buffer).setUint32(40, 0)
  await transcribe(service, sound)
  expect(service.engineCalls()).toContainEqual({ heard: [2], rate: 16_000 })
})

// Being likeliest isn't enough for a language outside the list: `ar` loses at 0.7 but wins at 0.9.
// In the first row `es` is taken although `en` is likelier, so the order of the list counts. An
// unknown code leaves the engine without a chosen language.
speechTest.each([
  ['es en', { es: 0.1, en: 0.2, ar: 0.7 }, 'es'],
  ['es en', { es: 0.3, en: 0.6, ar: 0.1 }, 'en'],
  ['es en', { es: 0, en: 0.1, ar: 0.9 }, 'ar'],
  ['xx', { es: 0.9, en: 0.1 }, undefined],
])('of one who speaks %s, %j is taken for %s', async (languages, likely, heard) => {
  const service = await start('whisper-backend', { FAKE_LIKELY: JSON.stringify(likely) })
  await transcribe(service, hum({ seconds: 1 }), undefined, undefined, undefined, languages)
  const chosen = service.engineCalls().flatMap(({ language }) => language ?? [])
  expect(chosen).toEqual(heard ? [`<|${heard}|>`] : [])
})

speechTest.each([
  ['openai/whisper-small', hum({ seconds: 1 }), 'The model "openai/whisper-small" isn\'t on this computer'],
  ['../openai---whisper-base', hum({ seconds: 1 }), "isn't on this computer"],
  ['openai/whisper-base', new TextEncoder().encode('<html>'), "This audio can't be read"],
])('a transcription by %s is refused with a reason', async (model, audio, reason) => {
  const answer = await transcribe(await start('whisper-backend'), audio, model)
  expect(answer).toMatchObject({ error: expect.stringContaining(reason), text: undefined })
})

speechTest('whoever waits for a transcription can ask how far it is', async () => {
  const service = await start('whisper-backend', { FAKE_RUN_SECONDS: '2', FAKE_TRANSCRIPT: 'One two three' })
  const done = async () =>
    ((await (await service.call('/api/progress/mine')).json()) as { data: { done: number } }).data.done
  // 224 seconds are eight pieces of 28, the longest piece seen above, so 0.5 matches four of them.
  const transcription = transcribe(service, hum({ seconds: 28 * 8 }), undefined, undefined, 'mine')
  await expect.poll(done).toBe(0.5)
  await transcription
  // A finished run reads as 0, not 1, so a caller can't learn from this number that its
  // transcription is complete.
  expect(await done()).toBe(0)
})

speechTest('a transcription that nobody waits for ends at its next word', async () => {
  const service = await start('whisper-backend', { FAKE_RUN_SECONDS: '30', FAKE_TRANSCRIPT: 'word '.repeat(300) })
  // Each takes half a minute, so the second is heard only because the first has ended.
  for (const count of [1, 2]) {
    const caller = new AbortController()
    const abandoned = transcribe(service, hum({ seconds: 2 }), undefined, { signal: caller.signal })
    // Waits until the engine has the sound, because a request dropped earlier would prove nothing
    // about stopping a running one.
    await expect.poll(() => service.engineCalls().filter(({ heard }) => heard).length).toBe(count)
    caller.abort()
    await expect(abandoned).rejects.toThrow()
  }
})

speechTest.each<Kind>(['qwen3-tts-backend', 'whisper-backend'])(
  '%s lists its devices, graphics cards first',
  (kind) => {
    // Runs the script directly, without a service. `-B` keeps Python from writing bytecode folders
    // into the repository.
    const { stdout } = spawnSync('python3', ['-B', 'list_devices.py'], {
      cwd: join(repository, 'backends', kind),
      encoding: 'utf8',
      env: { ...process.env, PYTHONPATH: engines, FAKE_GPUS: 'Big' },
    })
    expect(JSON.parse(stdout)).toEqual([
      { id: 'cuda:0', name: 'Big' },
      { id: 'cpu', name: 'CPU' },
    ])
  },
)
