/** The speech stores together, with services and endpoints that answer. */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { hum } from '../../../../tests/fakes/sound.ts'
import { createCancellation } from '../../../common/lib/appErrors.ts'
import { bytesToBase64 } from '../../../common/lib/base64.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import type { ProductMode } from '../../../common/types/settings.ts'
import { fakeAiBackend, type FakeAiBackend } from '../../testing/aiBackend.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers, FakeHostApi } from '../../testing/hostApi.ts'
import { service } from '../../testing/services.ts'
import { useBackendServices } from '../backendServices.ts'
import { useErrors } from '../errors.ts'
import { useProductMode } from '../productMode.ts'
import { useQwen3TextToSpeech } from './qwen3TextToSpeech.ts'
import { NO_TRANSCRIPTION_ENDPOINT, useSpeechIO } from './speechIO.ts'
import { useSpeechToText, type SttEngine } from './speechToText.ts'
import { useTextToSpeech } from './textToSpeech.ts'

/**
 * Builders for the services that tests hand to open(). A test changes a status or a detail by
 * spreading one of these into a new object, so the shared ones stay as they are.
 */
const karvex = service('karvex-backend')
/**
 * The slash at the end is there on purpose: the sidecar test expects the transcription path to be
 * joined to this address with a single slash.
 */
const whisper = service('whisper-backend', { baseUrl: 'http://127.0.0.1:56000/' })
const qwen3 = service('qwen3-tts-backend', { baseUrl: 'http://127.0.0.1:57000' })
/**
 * Spread over a service, it takes the place of the service's status. The const assertion keeps the
 * literal type, which the status field needs.
 */
const idle = { status: 'notYetStarted' as const }
const aiBackend = service('ai-backend')

/**
 * Replaced by each open(), so after a second open() in the same test callsOf tells of the second
 * window's calls alone.
 */
let host: FakeHostApi
let net: FakeAiBackend
/** Repositories on disk. */
let models: Set<string>

// The handlers read the set of models when they are called, so a test may add or clear
// repositories after its window is open. The synthesis answer spreads the request body over its
// defaults, so a clip reports the mode that was really sent: a request for voice_clone comes back
// as voice_clone, not as custom_voice.
beforeEach(() => {
  models = new Set()
  net = fakeAiBackend({
    '/api/checkModelAlreadyLoaded': ({ data }) => ({
      data: data.map((model) => ({ ...model, already_loaded: models.has(model.repo_id) })),
    }),
    '/v1/audio/transcriptions': () => ({ text: ' Hello there ' }),
    '/api/config': () => ({
      code: 0,
      data: { customVoiceModel: 'custom', voiceDesignModel: 'design', status: { loadedModelIds: ['custom'] } },
    }),
    '/api/load': () => ({ code: 0 }),
    '/api/synthesize': (body) => ({
      code: 0,
      data: {
        audioBase64: 'UklG',
        sampleRate: 24000,
        mediaType: 'audio/wav',
        language: 'English',
        speaker: '',
        mode: 'custom_voice',
        ...body,
      },
    }),
  })
})
// Takes back the stubs for fetch and Audio that single tests set, so that they don't reach into
// the next test.
afterEach(() => void vi.unstubAllGlobals())

/**
 * What a test's window starts from: stored becomes the speech-to-text entry in localStorage,
 * sections is what the preference files hold, and answers go over the default host answers of the
 * same name.
 */
interface World {
  services?: ApiServiceInformation[]
  mode?: ProductMode
  stored?: object
  answers?: Answers
  sections?: Record<string, unknown>
}

/**
 * Builds the window in an order that counts: the host first, then the stored settings, the mode
 * and the list of services, and only then the stores, so that they find all of it when they are
 * created. The preference files are read by the two init calls, and the flush lets work that these
 * set off come to rest before the test goes on.
 */
async function open({ services = [], mode = 'studio', stored, answers, sections = {} }: World = {}) {
  // The AI backend is in the list in any case; a test names only the speech services it needs.
  const listed = [aiBackend, ...services]
  host = freshWindow({
    getServices: () => listed,
    'preferences:read': () => ({ success: true, sections }),
    startService: () => 'running',
    stopService: () => 'stopped',
    // The path follows from the file name alone, so two voices that share a file name get the same
    // path here, as the savePreview tests need.
    saveGeneratedAudio: (_audio, name) => ({ success: true, filePath: `/audio/${name}` }),
    deleteGeneratedAudio: () => ({ success: true }),
    'permissions:requestDownload': (wanted) => {
      // An accepted download puts the repositories on disk at once, so the next check for missing
      // models finds them and doesn't ask again.
      for (const { repo_id } of wanted as DownloadModelParam[]) models.add(repo_id)
      return { success: true }
    },
    ...answers,
  })
  if (stored) localStorage.setItem('speechToText', JSON.stringify(stored))
  useProductMode().productMode = mode
  await useBackendServices().hydrateFromMain()
  const stores = { listening: useSpeechToText(), speaking: useTextToSpeech(), voices: useQwen3TextToSpeech() }
  await Promise.all([stores.speaking.init(), stores.voices.init()])
  await flushPromises()
  return { ...stores, speech: useSpeechIO() }
}

/**
 * The model is a lone space, and the cases below still expect this endpoint to be used: a blank
 * model doesn't rule it out.
 */
const external = { fallback: { enabled: true, baseUrl: 'http://127.0.0.1:2022/v1/', model: ' ' } }

// Each row gives the world, then the engine that counts as chosen and the one that really does the
// work. They may differ: with the Karvex backend not set up, the choice stays whisper while
// standalone works. The third and fourth rows differ only in the model on disk, which moves the
// work from the endpoint to the sidecar. In the last row the endpoint is chosen but not enabled,
// so the choice itself goes back to whisper.
test.each<[string, World & { models?: string[] }, SttEngine, SttEngine | undefined]>([
  ['the model server', { services: [karvex, whisper] }, 'whisper', 'whisper'],
  [
    'the sidecar, where the choice is not installed',
    { services: [service('karvex-backend', { isSetUp: false }), whisper] },
    'whisper',
    'standalone',
  ],
  [
    'the endpoint before a sidecar without its model',
    { services: [service('karvex-backend', { isSetUp: false }), whisper], stored: external },
    'whisper',
    'external',
  ],
  [
    'the sidecar with its model before the endpoint',
    {
      services: [service('karvex-backend', { isSetUp: false }), whisper],
      stored: external,
      models: ['openai/whisper-base'],
    },
    'whisper',
    'standalone',
  ],
  ['no model server in this mode', { services: [karvex, whisper], mode: 'voridu' }, 'standalone', 'standalone'],
  [
    'the endpoint, when it is chosen',
    { services: [karvex], stored: { ...external, selectedSttEngine: 'external' } },
    'external',
    'external',
  ],
  [
    'an endpoint that was switched off',
    { services: [karvex], stored: { selectedSttEngine: 'external' } },
    'whisper',
    'whisper',
  ],
])('who writes down speech: %s', async (_, { models: present = [], ...world }, selected, effective) => {
  // Put on disk before the window opens, so that a check made during the opening already finds
  // them.
  present.forEach((repo) => models.add(repo))
  const { listening } = await open(world)
  expect([listening.selectedSttEngine, listening.effectiveSttEngine]).toEqual([selected, effective])
})

// Starts with neither model nor running service. The first call asks for the download and starts
// the service once; the last call finds the model on disk and reports that nobody was asked.
test('the sidecar is made ready with a download, and gets the clip as it is', async () => {
  const { speech } = await open({ services: [{ ...whisper, ...idle }] })
  expect(await speech.readyTranscriptionForInput()).toEqual({ downloadPrompted: true })
  expect(host.callsOf('startService')).toEqual([['whisper-backend']])
  // The endpoint answers with spaces around the words, so this also holds the trimming in place.
  expect(await speech.transcribe(new Blob([hum({ seconds: 1 })]))).toEqual({ text: 'Hello there' })
  expect(net.requests.at(-1)).toMatchObject({
    address: 'http://127.0.0.1:56000/v1/audio/transcriptions',
    headers: { authorization: 'Bearer token' },
  })
  expect(await speech.readyTranscriptionForInput()).toEqual({ downloadPrompted: false })
})

// Nothing is made ready beforehand: transcribe alone has to deal with the failed status.
test('a service that has ended since the user began to speak is started again', async () => {
  models.add('openai/whisper-base')
  const { speech } = await open({ services: [{ ...whisper, status: 'failed' }] })
  expect(await speech.transcribe(new Blob([hum({ seconds: 0.1 })]))).toEqual({ text: 'Hello there' })
})

test('a service that ends over a clip is started again, and gets it once more', async () => {
  models.add('openai/whisper-base')
  // The host's list reads this variable at each call, so once the stub sets it to failed, a new
  // look at the services sees the service as ended.
  let status: ApiServiceInformation['status'] = 'running'
  const { speech } = await open({ answers: { getServices: () => [aiBackend, { ...whisper, status }] } })
  // Kept before the stub goes in, which passes on to it whatever it doesn't break; calling the
  // global by name from there would call the stub again.
  const ask = globalThis.fetch
  vi.stubGlobal('fetch', (address: string, options?: RequestInit) => {
    // Only the first transcription request breaks. It sets the status to failed, so the second
    // attempt takes this branch and gets a real answer. Without that the retry would be rejected
    // too.
    if (status === 'failed' || !address.endsWith('/transcriptions')) return ask(address, options)
    status = 'failed'
    return Promise.reject(new TypeError('Failed to fetch'))
  })
  expect(await speech.transcribe(new Blob([hum({ seconds: 0.1 })]))).toEqual({ text: 'Hello there' })
  expect(host.callsOf('startService')).toEqual([['whisper-backend']])
})

// The unattended way starts nothing and still leaves the missing model to be listed. The attended
// way asks, and a refusal comes out as a silent cancellation. The last line holds that the
// preparing flag is let go after a failure as well.
test('what is missing says so, and unattended nobody is asked', async () => {
  const refuse = { 'permissions:requestDownload': () => ({ success: false, cancelled: true, error: 'No' }) } as Answers
  const { speech } = await open({ services: [{ ...whisper, ...idle }], answers: refuse })
  await speech.readyTranscriptionUnattended()
  expect(host.callsOf('startService')).toEqual([])
  expect((await speech.missingTranscriptionModels()).map(({ repo_id }) => repo_id)).toEqual(['openai/whisper-base'])
  await expect(speech.readyTranscriptionForInput()).rejects.toMatchObject({ code: 'user/cancelled', surface: 'silent' })
  await expect(speech.transcribe(new Blob())).rejects.toThrow(NO_TRANSCRIPTION_ENDPOINT)
  expect(speech.preparingStt).toBe(false)
})

// Rests on ensureModelInstalled asking for the backend before it looks for missing models. With
// the two turned round, the user would be asked for a download that no service could use.
test('nobody downloads a voice for a service that isn’t there', async () => {
  const { speech } = await open({ services: [service('qwen3-tts-backend', { isSetUp: false })] })
  await expect(speech.synthesizeClip({ text: 'Hi' })).rejects.toThrow('Text To Speech is not installed')
  expect(host.callsOf('permissions:requestDownload')).toEqual([])
})

// Walks through the wait in demandBackend. A service that is not in the list counts as
// uninitializedStatus, and so does one listed with that status, so the clip waits through both.
// Only the third list, with the service set up, lets it go on.
test('whoever wants a voice right after the start gets it once its service has been looked for', async () => {
  const { speech, listening } = await open()
  models.add('Qwen/Qwen3-TTS-12Hz-0.6B-CustomVoice')
  // Left without await, since it can't finish before the list changes. The catch turns an early
  // rejection into a string, which then fails the match at the end with its message instead of
  // surfacing as an unhandled rejection.
  const clip = speech.synthesizeClip({ text: 'Hi' }).catch(String)
  await flushPromises()
  const unknown = service('qwen3-tts-backend', { status: 'uninitializedStatus', isSetUp: false })
  useBackendServices().info = [aiBackend, unknown]
  await flushPromises()
  expect(listening.isLookedFor).toBe(true)
  useBackendServices().info = [aiBackend, qwen3]
  expect(await clip).toMatchObject({ audioBase64: 'UklG' })
})

test('the key of an endpoint is kept in the keychain alone; an old one moves there', async () => {
  // Only these two are faked, because the saving of a typed key waits on a timer. Other ways of
  // scheduling stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const old = { ...external.fallback, apiKey: 'old secret' }
  const answers: Answers = { 'safeStorage:isEncryptionAvailable': () => true }
  const { listening, speaking } = await open({
    stored: { fallback: old },
    sections: { textToSpeech: { fallback: old } },
    answers,
  })
  await nextTick()
  expect([listening.apiKey, speaking.apiKey]).toEqual(['old secret', 'old secret'])
  // A key half typed. The next value follows before the wait is over, so the list of saved keys
  // below holds the two old ones and the finished new one, but no entry for this letter.
  listening.apiKey = 'n'
  await nextTick()
  listening.apiKey = 'new secret'
  await vi.advanceTimersByTimeAsync(2000)
  vi.useRealTimers()
  const server = 'http://127.0.0.1:2022'
  expect(host.callsOf('cloudProvider:saveKey')).toEqual([
    ['speech-to-text', 'old secret', server],
    ['text-to-speech', 'old secret', server],
    ['speech-to-text', 'new secret', server],
  ])
  // Looks through both places where settings are written. Both the old and the new key contain the
  // word, so one search covers them.
  expect(JSON.stringify([localStorage.getItem('speechToText'), host.callsOf('preferences:write')])).not.toContain(
    'secret',
  )
  // Shows that the section was written at all; otherwise the search above would also pass with
  // nothing to look through.
  expect(host.callsOf('preferences:write').map(([section]) => section)).toContain('textToSpeech')
})

test('a key goes to no other server than its own, and is there again when the address is', async () => {
  const keys: Record<string, string> = { 'https://speech.example': 'secret' }
  const { listening } = await open({
    stored: { fallback: { enabled: true, baseUrl: 'https://speech.example/v1', model: '' } },
    answers: { 'cloudProvider:getKey': (_id, server) => keys[server ?? ''] ?? null },
  })
  // Gives the key shown in the settings and the one a transcription would really send, as both
  // have to follow the address.
  const keyFor = async (baseUrl: string) => {
    listening.fallback.baseUrl = baseUrl
    await flushPromises()
    return [listening.apiKey, (await listening.resolveTranscription())?.apiKey]
  }
  // The elements are awaited one after the other, so this is a walk: another path on the same
  // server keeps the key, another server gets an empty one, and the way back brings the first key
  // again.
  expect([
    await keyFor('https://speech.example/v2'),
    await keyFor('https://elsewhere.example/v1'),
    await keyFor('https://speech.example/v1'),
  ]).toEqual([
    ['secret', 'secret'],
    ['', ''],
    ['secret', 'secret'],
  ])
  // Emptying and refilling the field because the address changed must not count as the user's
  // edit, or the stored key would be overwritten with nothing.
  expect(host.callsOf('cloudProvider:saveKey')).toEqual([])
})

/**
 * The file name is the one savePreview derives for this name, which the tests on overwriting and
 * deleting rely on.
 */
const narrator = { name: 'Narrator', instruct: 'Calm', seed: 7, previewFilePath: '/audio/voice_preview_narrator.wav' }
const withVoices = (savedVoices: object[]) => ({ qwen3TextToSpeech: { savedVoices } })
const sent = () => net.requests.filter(({ path }) => path === '/api/synthesize').map(({ body }) => body)
/**
 * One repository for each mode, so that synthesis goes on without a download whichever mode
 * planFor ends in.
 */
const everyVoiceModel = () => {
  for (const kind of ['0.6B-CustomVoice', '1.7B-VoiceDesign', '1.7B-Base']) models.add(`Qwen/Qwen3-TTS-12Hz-${kind}`)
}

// Follows planFor through its cases. Narrator has a recording, so voice_design becomes voice_clone
// with seed 7, and without words of its own the recording is taken to say the standard sentence.
// Newer brings its words along. Old has no recording, stays at voice_design and gets a seed worked
// out from the voice. Eric is a preset speaker and gets neither seed nor description.
test('a saved voice speaks as in its recording; one without is drawn again from its seed', async () => {
  everyVoiceModel()
  const { speech, voices } = await open({
    services: [qwen3],
    sections: withVoices([
      narrator,
      { ...narrator, name: 'Newer', previewText: 'All of it.' },
      { name: 'Old', instruct: 'Hoarse' },
    ]),
  })
  const phases: string[] = []
  // The name is written in lower case, yet the clip carries the spelling of the saved voice.
  const clip = await speech.synthesizeClip({
    text: 'Hi',
    voice: { voiceName: 'narrator' },
    onPhase: (phase) => phases.push(phase),
  })
  expect([clip.voice, clip.engine, clip.mode, phases]).toEqual([
    'Narrator',
    'qwen3',
    'voice_clone',
    ['loading-model', 'generating'],
  ])
  // Gigabytes that don't speak in the end stay on the disk.
  expect(net.requests.filter(({ path }) => path === '/api/load').map(({ body }) => body)).toEqual([
    { mode: 'voice_clone' },
  ])
  await speech.synthesizeClip({ text: 'Hi', voice: { voiceName: 'Newer' } })
  await speech.synthesizeClip({ text: 'Hi', voice: { voiceName: 'Old' } })
  await speech.synthesizeClip({ text: 'Hi', voice: { speaker: 'Eric' } })
  voices.applySavedVoice('Old')
  // Old is the voice in play, but the request's own description and seed go before what that voice
  // would imply.
  await voices.synthesize({ text: 'Hi', instruct: 'New', mode: 'voice_design', designNewVoice: true, seed: 3 })
  expect(sent()).toEqual([
    {
      text: 'Hi',
      language: 'Auto',
      speaker: 'Narrator',
      mode: 'voice_clone',
      instruct: 'Calm',
      seed: 7,
      refAudioPath: narrator.previewFilePath,
      refText: "Hi, I'm Narrator",
    },
    expect.objectContaining({ speaker: 'Newer', refText: 'All of it.' }),
    {
      text: 'Hi',
      language: 'Auto',
      speaker: 'Old',
      mode: 'voice_design',
      instruct: 'Hoarse',
      seed: expect.any(Number),
    },
    { text: 'Hi', language: 'Auto', speaker: 'Eric', mode: 'custom_voice' },
    expect.objectContaining({ mode: 'voice_design', instruct: 'New', seed: 3 }),
  ])
  // demandVoice throws while the plan is made, before a request could go out.
  await expect(speech.synthesizeClip({ text: 'Hi', voice: { voiceName: 'Nobody' } })).rejects.toThrow(
    'No saved Text To Speech voice named “Nobody”',
  )
})

test('a voice keeps its place, seed and recording when only its name is written otherwise', async () => {
  const { voices } = await open({ sections: withVoices([narrator, { name: 'Other', instruct: 'Shrill' }]) })
  voices.applySavedVoice('Narrator')
  // The description equals the old one once trimmed, so seed 7 stays, and since no recording comes
  // along the existing one is carried over. The voice still uses that file, so removePreview
  // leaves it alone.
  voices.saveVoice({ name: 'NARRATOR', instruct: ' Calm ' })
  expect(voices.savedVoices[0]).toEqual({ ...narrator, name: 'NARRATOR' })
  // Seed 0 has to survive: it counts as given, and a check for truthiness would replace it with a
  // derived one. The description in the settings follows, because this voice is the chosen one.
  voices.saveVoice({ name: 'Narrator', instruct: 'Loud', seed: 0 })
  expect([voices.savedVoices[0]?.seed, voices.defaultInstruct, voices.savedVoices.length]).toEqual([0, 'Loud', 2])
  // A blank name is ignored, as the list after the deletion shows.
  voices.saveVoice({ name: ' ', instruct: 'Loud' })
  await voices.deleteVoice('narrator')
  expect([voices.savedVoices.map(({ name }) => name), voices.defaultVoiceName]).toEqual([['Other'], ''])
  // Exactly one deletion in the whole test: the two saves kept the file in use, and only deleting
  // the voice set it free.
  expect(host.callsOf('deleteGeneratedAudio')).toEqual([[narrator.previewFilePath]])
})

// Both Japanese names lead to the same file name. The second voice may therefore not overwrite, as
// the file belongs to the first, while Narrator goes over its own recording, whatever the letter
// case.
test('no recording replaces that of another voice, and visitors touch none of the owner', async () => {
  const mine = { name: '語り手', instruct: 'Calm', previewFilePath: '/audio/voice_preview_unnamed.wav' }
  const world = { sections: withVoices([mine, narrator]) }
  const first = await open(world)
  await first.voices.savePreview('小さな声', 'UklG')
  await first.voices.savePreview('narrator', 'UklG')
  expect(host.callsOf('saveGeneratedAudio').map(([, name, options]) => [name, options?.overwrite])).toEqual([
    ['voice_preview_unnamed.wav', false],
    ['voice_preview_narrator.wav', true],
  ])

  // A second window with a new store, which has made no recordings yet. So the visitor may not
  // overwrite even a voice of the same name, and deleting the owner's voice takes it off the list
  // but leaves its file.
  const { voices } = await open(world)
  globalThis.__ZMBX_DEMO_MODE__ = true
  await voices.savePreview('Narrator', 'UklG')
  await voices.deleteVoice('語り手')
  expect([host.callsOf('saveGeneratedAudio')[0]?.[2], host.callsOf('deleteGeneratedAudio')]).toEqual([
    { overwrite: false },
    [],
  ])
})

// Both services fail to start with the same error output, of which only the last line belongs in
// the message, in brackets. The transcription model is put on disk first, as otherwise a download
// would come before the start.
test('a service that does not start tells why; a declined model is no failure', async () => {
  everyVoiceModel()
  const broken = {
    ...qwen3,
    ...idle,
    errorDetails: { stderr: 'Traceback\nNo module named torch' },
  } as ApiServiceInformation
  const deaf = { ...broken, serviceName: whisper.serviceName } as ApiServiceInformation
  const { speech } = await open({ services: [broken, deaf], answers: { startService: () => 'failed' } })
  await expect(speech.synthesizeClip({ text: 'Hi' })).rejects.toMatchObject({
    userMessage: expect.stringMatching(/^Text To Speech failed to start .* \(No module named torch\)$/),
  })
  models.add('openai/whisper-base')
  await expect(speech.readyTranscriptionForInput()).rejects.toMatchObject({
    userMessage: expect.stringMatching(/^Speech To Text failed to start .* \(No module named torch\)$/),
  })
  // With the models gone, the refused download ends the attempt before the broken service is
  // started, so the error is a cancellation and not a failed start. Unattended, the same state
  // gives undefined instead of an error.
  models.clear()
  host.answer({ 'permissions:requestDownload': () => ({ success: false, cancelled: true, error: 'No' }) })
  await expect(speech.synthesizeClip({ text: 'Hi' })).rejects.toMatchObject({
    code: createCancellation().code,
    technicalMessage: 'Text To Speech model download was cancelled',
  })
  expect(await speech.synthesizeClipUnattended({ text: 'Hi' })).toBeUndefined()
})

/** Sounds that the test ends; each notes when it is silenced. */
class FakeAudio extends EventTarget {
  /**
   * In order of creation, so a test can reach the first or second sound by its index.
   */
  static all: FakeAudio[] = []
  isPlaying = false
  src: string
  constructor(src: string) {
    super()
    this.src = src
    FakeAudio.all.push(this)
  }
  async play() {
    this.isPlaying = true
  }
  pause() {
    this.isPlaying = false
  }
  removeAttribute() {
    // As in a browser, a moment later.
    queueMicrotask(() => this.dispatchEvent(new Event('error')))
  }
}

/**
 * Opens a window whose only voice is an enabled endpoint without a model or voice of its own.
 * Audio is stubbed before the stores exist, and playing is a function so that each call reads the
 * present state.
 */
async function openPlayback(answers: Answers = {}) {
  FakeAudio.all = []
  vi.stubGlobal('Audio', FakeAudio)
  const clip = { success: true as const, dataBase64: bytesToBase64(hum({ seconds: 0.1 })), mediaType: 'audio/wav' }
  const endpoint = { enabled: true, baseUrl: 'http://127.0.0.1:8080/v1' }
  const { speech } = await open({
    sections: { textToSpeech: { fallback: endpoint } },
    answers: { synthesizeSpeech: () => clip, ...answers },
  })
  return { speech, clip, playing: () => FakeAudio.all.map(({ isPlaying }) => isPlaying) }
}

test('an answer is read aloud without its marks; the next one silences it at once', async () => {
  const { speech, playing } = await openPlayback()
  await speech.speak('**Hello** there', 'first')
  expect([speech.isSpeaking, speech.preparingSpeech, speech.speakingMessageId, playing()]).toEqual([
    true,
    false,
    'first',
    [true],
  ])
  expect(host.callsOf('synthesizeSpeech')[0]?.[0]).toMatchObject({
    input: 'Hello there',
    voice: 'af_heart',
    model: 'tts-1',
  })
  await speech.speak('Second', 'second')
  // Gives the silenced first sound time for its late error event, which must neither stop the
  // second one nor clear its message.
  await flushPromises()
  expect([speech.speakingMessageId, playing()]).toEqual(['second', [false, true]])
  FakeAudio.all[1]!.dispatchEvent(new Event('ended'))
  expect([speech.isSpeaking, speech.speakingMessageId]).toEqual([false, undefined])
  // Nothing but code leaves nothing to say: the list still holds two sounds, so no third was made.
  await speech.speak('```\ncode\n```')
  expect(playing()).toEqual([false, false])
})

test('of a long answer the next minute is made while one is heard', async () => {
  const { speech, playing } = await openPlayback()
  // 60 sentences of 29 characters make 1740, which are split into two clips. The second is already
  // fetched while the first plays, but its sound is created only when the first has ended.
  await speech.speak('The keeper counts the ships. '.repeat(60))
  await flushPromises()
  expect([host.callsOf('synthesizeSpeech').length, playing()]).toEqual([2, [true]])
  FakeAudio.all[0]!.dispatchEvent(new Event('ended'))
  await flushPromises()
  expect([speech.isSpeaking, playing()]).toEqual([true, [false, true]])
  FakeAudio.all[1]!.dispatchEvent(new Event('ended'))
  expect(speech.isSpeaking).toBe(false)
})

test('a service whose sound can’t be played is told of', async () => {
  const { speech } = await openPlayback()
  // In this order, as browsers do.
  vi.spyOn(FakeAudio.prototype, 'play').mockImplementation(async function (this: FakeAudio) {
    this.dispatchEvent(new Event('error'))
    throw new DOMException('No supported source', 'NotSupportedError')
  })
  await speech.speak('Hello')
  // The event and the rejected play are two signs of one failure and may give only one entry.
  expect([useErrors().recentErrors.map(({ code }) => code), speech.isSpeaking]).toEqual([
    ['inference/tts-failed'],
    false,
  ])
})

test('what comes after a stop is neither heard nor reported', async () => {
  // Holds the answer back, so that the second request and the stop both come while the first clip
  // is still being made.
  const { promise, resolve } = Promise.withResolvers<{ success: false; error: string }>()
  const { speech, playing } = await openPlayback({ synthesizeSpeech: () => promise })
  const speaking = speech.speak('Hello', 'first')
  await flushPromises()
  // While a clip is being prepared, another request is dropped; one that is already playing is
  // replaced instead, as the test on silencing shows.
  await speech.speak('Ignored', 'second')
  expect(speech.speakingMessageId).toBe('first')
  speech.stopSpeaking()
  resolve({ success: false, error: 'Too late' })
  await speaking
  expect([playing(), speech.preparingSpeech, useErrors().recentErrors]).toEqual([[], false, []])
})

// Qwen3 is set up here, yet it doesn't count for reading replies aloud. The refused attempt must
// leave no message marked as speaking.
test('without an engine that is quick enough, reading aloud says so', async () => {
  const { speech } = await open({ services: [qwen3] })
  expect(speech.speakRepliesAvailable).toBe(false)
  await speech.speak('Hello')
  expect(useErrors().recentErrors.map(({ code }) => code)).toEqual(['inference/tts-unavailable'])
  expect([speech.preparingSpeech, speech.speakingMessageId]).toEqual([false, undefined])
})

test('a clip of the endpoint, and the models that each tool would ask for', async () => {
  const { speech, speaking } = await openPlayback().then(({ speech }) => ({ speech, speaking: useTextToSpeech() }))
  expect(speech.speechToolModels()).toMatchObject({
    synthesizeTextToSpeech: { repo_id: 'Qwen/Qwen3-TTS-12Hz-0.6B-CustomVoice', type: 'TTS' },
  })
  speaking.selectedEngine = 'external'
  // Unlike in speak, the text of a clip reaches the endpoint as it was given.
  expect(await speech.synthesizeClip({ text: '$2 billion' })).toMatchObject({ voice: 'af_heart', engine: 'external' })
  expect(host.callsOf('synthesizeSpeech')[0]?.[0]).toMatchObject({ input: '$2 billion' })
  // With the endpoint chosen there is no model to fetch, so the tool names none and none counts as
  // missing.
  expect([speech.speechToolModels().synthesizeTextToSpeech, await speech.synthesisModelMissing()]).toEqual([
    undefined,
    false,
  ])
  speaking.selectedEngine = 'kokoro'
  await expect(speech.synthesizeClip({ text: 'Hi' })).rejects.toThrow(
    'Karvex backend is required for the Kokoro engine',
  )
})
