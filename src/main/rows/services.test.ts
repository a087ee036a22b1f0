/*
 * Runs the service rows and the model server rows against a real service registry that holds at
 * most one hand-made service. The tests get their rows from one helper, call them with a fake
 * window context, and check the answers, the logged lines and the progress records pushed to the
 * sender. The log and push arrays are shared by the whole module and emptied before each test. The
 * speech endpoint tests go over real loopback HTTP instead of a mocked request.
 */
import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { SetupProgress } from '../../common/types/services.ts'
import { LocalSettingsSchema } from '../../common/types/settings.ts'
import type { RequestContext } from '../../shell/types.ts'
import type { ApiService } from '../adapters/backends/apiService.ts'
import { ApiServiceRegistryImpl } from '../adapters/backends/apiServiceRegistry.ts'
import { buildModelServersRegistry } from './modelServers.ts'
import { buildServicesRegistry, type ServicesDeps } from './services.ts'

/**
 * The three log levels share this array, so a test can check the text and order of messages but
 * not their level.
 */
const lines: string[] = []
const note = (message: string) => void lines.push(message)
const log = { info: note, warn: note, error: note }
const pushed: SetupProgress[] = []
/**
 * `destroyed` stays false, so no record is held back. The channel name is dropped, and a row that
 * read anything but `sender` would find undefined.
 */
const context = {
  sender: { destroyed: false, push: (_: string, payload: SetupProgress) => void pushed.push(payload) },
} as unknown as RequestContext

beforeEach(() => {
  lines.length = 0
  pushed.length = 0
})

/**
 * Without a service, `services` answers undefined, which is the state before the registry exists.
 * Even an empty object makes the registry available with one service called llamacpp-backend,
 * unless the object brings a name of its own. `more` is spread last and so replaces the default
 * dependencies.
 */
function build(service?: Partial<ApiService>, more: Partial<ServicesDeps> = {}) {
  const registry = new ApiServiceRegistryImpl(log)
  if (service) registry.register({ name: 'llamacpp-backend', ...service } as ApiService)
  const services = () => (service ? registry : undefined)
  const settings = LocalSettingsSchema.parse({})
  const persistSettings = vi.fn()
  const rows = buildServicesRegistry({
    services,
    listServices: () => registry.getServiceInformation(),
    settings,
    isLocked: () => false,
    persistSettings,
    log,
    ensureChatBackendReady: async () => {},
    resolveBackendVersion: async () => undefined,
    getGitHubRepoUrl: () => '',
    defaultParameters: { comfyUi: '', llamaCpp: '' },
    ...more,
  })
  return { ...rows, ...buildModelServersRegistry({ services, log }), settings, persistSettings, registry }
}

/**
 * Any status but 'executing' is the last record that the installation loop reads.
 */
const step = (status: SetupProgress['status'], debugMessage = ''): SetupProgress => ({
  serviceName: 'llamacpp-backend',
  step: 's',
  status,
  debugMessage,
})

// The last entry shows that choosing a device too early leaves nothing behind in the settings.
test('answers before there are services, and for one that is not there', async () => {
  const early = build()
  expect([
    early.getServices(context),
    early.getBackendAuthToken(context, 'ai-backend'),
    await early.startService(context, 'ai-backend'),
    await early.selectDevice(context, 'ai-backend', '0'),
    await early.ensureBackendReadiness(context, 'llamacpp-backend', 'm'),
    await early.getEmbeddingServerUrl(context, 'llamacpp-backend'),
    early.settings.lastSelectedDevicePerBackend,
  ]).toEqual([
    [],
    '',
    'failed',
    undefined,
    { success: false, error: 'Service registry not ready' },
    { success: false, error: 'Service registry not ready' },
    {},
  ])
  expect(lines).toContain('received start signal too early during zmbx startup')

  // The registry exists here but holds only llamacpp-backend, so the name is what fails and the
  // log line differs from the early one.
  expect(await build({}).stopService(context, 'sdcpp-backend')).toBe('failed')
  expect(lines.at(-1)).toBe('Tried to stop service sdcpp-backend which is not known')
})

test('an installation pushes its records up to the last one, and a second request is refused', async () => {
  // Holds the generator between its two records, so that the second request arrives while the
  // first is surely still running.
  const installing = Promise.withResolvers<void>()
  const service: Partial<ApiService> = {
    setUpInProgress: false,
    async *set_up() {
      yield step('executing')
      await installing.promise
      yield step('success')
      // Reading stops at 'success', so the generator is closed while it waits at that yield and
      // never gets here.
      yield step('executing', 'never read')
    },
  }
  const rows = build(service)
  // Not awaited yet, because this promise settles only when the installation has ended, and that
  // needs `installing` to be resolved below.
  const registered = rows.setUpService(context, 'llamacpp-backend')
  await expect.poll(() => pushed).toHaveLength(1)
  await rows.setUpService(context, 'llamacpp-backend')
  expect(lines.at(-1)).toBe('Ignoring set up request for llamacpp-backend: an installation is already in progress')
  installing.resolve()
  await registered
  expect(pushed).toEqual([step('executing'), step('success')])
})

test('to stop a service that is being installed stops its installation', async () => {
  const stop = vi.fn<ApiService['stop']>()
  const service: Partial<ApiService> = {
    setUpInProgress: false,
    currentStatus: 'installing',
    stop,
    // The generator ends only through its abort signal, so the test would hang if stopping didn't
    // reach it.
    async *set_up(stopped) {
      yield step('executing')
      await new Promise((resolve) => stopped?.addEventListener('abort', resolve))
      // `this` is the registered object, a copy of the literal above. `stopService` reads its
      // status after the installation has ended, hence 'notInstalled' and not 'installing'.
      this.currentStatus = 'notInstalled'
      yield step('failed', 'stopped')
    },
  }
  const rows = build(service)
  const registered = rows.setUpService(context, 'llamacpp-backend')
  await expect.poll(() => pushed).toHaveLength(1)
  expect(await rows.stopService(context, 'llamacpp-backend')).toBe('notInstalled')
  await registered
  // The empty call list proves that the service's own `stop` is not used while an installation
  // runs.
  expect([pushed.at(-1), stop.mock.calls]).toEqual([step('failed', 'stopped'), []])
})

test('an installation that throws still ends with one record, and another one can begin', async () => {
  const rows = build({
    setUpInProgress: false,
    // A plain function that throws at the call, before there is any iterator to read from.
    set_up: () => {
      throw new Error('os error 4551')
    },
  })
  await rows.setUpService(context, 'llamacpp-backend')
  // A second record can only come if the first failure has cleared `setUpInProgress`; otherwise
  // this request would be refused with a log line alone.
  await rows.setUpService(context, 'llamacpp-backend')
  expect(pushed).toHaveLength(2)
  // A partial match, since the record also carries a timestamp that differs on each run.
  expect(pushed[0]).toMatchObject({
    step: 'setup failed',
    status: 'failed',
    debugMessage: 'Installation aborted: os error 4551',
    errorDetails: { stderr: 'os error 4551', hint: expect.stringContaining('Smart App Control') as string },
  })
})

test('a chosen device is kept with its UUID before the service gets it', async () => {
  const selectDevice = vi.fn(async () => {})
  const rows = build({
    selectDevice,
    devices: [
      { id: '0', name: 'a', selected: true, uuid: 'u' },
      { id: '1', name: 'b', selected: false },
    ],
  })
  const kept = async (id: string) => {
    await rows.selectDevice(context, 'llamacpp-backend', id)
    return structuredClone([rows.settings.lastSelectedDevicePerBackend, rows.settings.lastSelectedDeviceUuidPerBackend])
  }
  expect(await kept('0')).toEqual([{ 'llamacpp-backend': '0' }, { 'llamacpp-backend': 'u' }])
  // Device '1' has no UUID, so the 'u' kept for device '0' must go. Otherwise the settings would
  // pair the new id with the old device's UUID.
  expect(await kept('1')).toEqual([{ 'llamacpp-backend': '1' }, {}])
  expect([rows.persistSettings.mock.calls.length, selectDevice.mock.calls]).toEqual([2, [['0'], ['1']]])
  // This service has no `selectSttDevice`, so the row warns and leaves before anything is kept.
  await rows.selectSttDevice(context, 'llamacpp-backend', '0')
  expect(lines.at(-1)).toBe('Service llamacpp-backend does not support selectSttDevice')
})

test('at a locked station the engines run with the flags that the owner has set', async () => {
  const updateSettings = vi.fn(async () => {})
  const defaultParameters = { comfyUi: '--default', llamaCpp: '--default' }
  const rows = build({ updateSettings }, { isLocked: () => true, defaultParameters })
  // Only this engine's flags are set by the owner. The ComfyUI ones stay unset, which is why
  // '--default' is expected for them below.
  rows.settings.llamaCppParameters = '--owners'
  const flags = '--log-file /home/owner/letter.txt'
  const visitors = { version: 'old', comfyUiParameters: flags, llamaCppParameters: flags }
  await rows.updateServiceSettings(context, { serviceName: 'llamacpp-backend', ...visitors })
  // The visitor's flags are replaced and the version 'old' is gone. `toEqual` ignores keys whose
  // value is undefined, so the unset build variant needs no entry here.
  expect(updateSettings.mock.lastCall).toEqual([
    {
      serviceName: 'llamacpp-backend',
      comfyUiParameters: '--default',
      llamaCppParameters: '--owners',
      ksrvKvCachePrecision: '',
    },
  ])
})

test('a failed load answers with its reason', async () => {
  const rows = build(
    {},
    {
      ensureChatBackendReady: async () => {
        throw new Error('not enough memory')
      },
    },
  )
  expect(await rows.ensureBackendReadiness(context, 'llamacpp-backend', 'm')).toEqual({
    success: false,
    error: 'not enough memory',
  })
})

test('servers inside a service: their address, their absence, their failure', async () => {
  // Only llamacpp-backend is registered, so the speech row, which takes no service name, finds no
  // Karvex service. The other two answers come from a null address and from a thrown error.
  const offering = build({
    getEmbeddingServerUrl: () => null,
    ensureEmbeddingServerReady: async () => {
      throw new Error('no such model')
    },
  })
  expect([
    await offering.getEmbeddingServerUrl(context, 'llamacpp-backend'),
    await offering.ensureEmbeddingServerReady(context, 'llamacpp-backend', 'm'),
    await offering.startSpeechServer(context, 'm'),
  ]).toEqual(
    ['Embedding server not running', 'no such model', 'Karvex backend service not found'].map((error) => ({
      success: false,
      error,
    })),
  )
  // Each address has its own port, which shows where an answer came from: without a
  // `getEmbeddingServerUrl`, the embedding row answers with `baseUrl`, port 1.
  const plain = build({
    name: 'karvex-backend',
    baseUrl: 'http://127.0.0.1:1',
    getSpeechServerUrl: () => 'http://127.0.0.1:2',
    startImageServer: async () => {},
    getImageServerUrl: () => 'http://127.0.0.1:3',
  })
  expect([
    await plain.getEmbeddingServerUrl(context, 'karvex-backend'),
    await plain.getSpeechServerUrl(context),
    await plain.ensureEmbeddingServerReady(context, 'karvex-backend', 'm'),
    await plain.stopKsrvChatServers(context),
    await plain.ensureKsrvImageReady(context, 'karvex-backend', 'm'),
  ]).toEqual([
    { success: true, url: 'http://127.0.0.1:1' },
    { success: true, url: 'http://127.0.0.1:2' },
    { success: false, error: 'Service karvex-backend does not support a standalone embedding server' },
    { success: false, error: 'Chat servers not supported' },
    { success: true, url: 'http://127.0.0.1:3' },
  ])
})

// 'aGk=' is "hi" in Base64. The media type loses its parameter, so 'audio/mpeg; x=1' becomes
// 'audio/mpeg', and a response without a type counts as 'audio/wav'. A refusal gives its status
// and the message from its JSON body.
test.each<[string, RequestListener, object]>([
  [
    'a clip',
    (_, response) => response.writeHead(200, { 'content-type': 'audio/mpeg; x=1' }).end('hi'),
    { success: true, dataBase64: 'aGk=', mediaType: 'audio/mpeg' },
  ],
  [
    'a clip of unknown kind',
    (_, response) => response.end('hi'),
    { success: true, dataBase64: 'aGk=', mediaType: 'audio/wav' },
  ],
  [
    'a refusal',
    (_, response) => response.writeHead(500).end('{"error":{"message":"no voice"}}'),
    { success: false, error: 'Speech synthesis failed (500): no voice' },
  ],
])('a speech endpoint answers %s', async (_, listener, answer) => {
  const asked: string[] = []
  const server = createServer((request, response) => {
    asked.push(request.url!)
    listener(request, response)
  })
  // Port 0 lets the system pick a free port, which is read back from `server.address()` below.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  onTestFinished(() => void server.close())
  // The base address ends in a slash, and the path checked below must still come out without a
  // double one.
  const baseURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`
  expect(await build().synthesizeSpeech(context, { baseURL, model: 'm', input: 'hi' })).toEqual(answer)
  expect(asked).toEqual(['/v1/audio/speech'])
})

test('a speech endpoint that is not there is named', async () => {
  // Relies on no speech server answering at this port. The expected error names the origin only,
  // without '/v1'.
  const request = { baseURL: 'http://127.0.0.1:9/v1', model: 'm', input: 'hi' }
  expect(await build().synthesizeSpeech(context, request)).toMatchObject({
    success: false,
    error: expect.stringContaining("http://127.0.0.1:9 can't be reached") as string,
  })
})

test('an installation stops when the application ends, which waits for what it puts back', async () => {
  let isBack = false
  const { setUpService, registry } = build({
    async *set_up(stopped) {
      await once(stopped!, 'abort')
      // Puts the clean-up one turn of the event loop after the abort. A shutdown that only
      // signalled and didn't wait would find `isBack` still false.
      await new Promise(setImmediate)
      isBack = true
      yield step('failed')
    },
  })
  // Runs synchronously until the generator listens for the abort, so the shutdown on the next line
  // can't come too soon for it.
  void setUpService(context, 'llamacpp-backend')
  await registry.stopAllServices()
  expect(isBack).toBe(true)
})
