/*
 * Checks how the registry builds, starts, sweeps and stops backend services, using fake services
 * and replaced effects, so that no real process is started or ended. Tests override single members
 * of a fake service to put it into the state in question, register it and look at which of its
 * operations were called. Why a service was not started is visible only in the log, so the log
 * lines are collected and compared. Starts go on after `startAllSetUpServices` has returned, which
 * is why several tests poll for them. One test covers the lookups that describe the model server.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ApiServiceInformation, BackendServiceName, BackendStatus } from '../../../common/types/services.ts'
import type { ApiService } from './apiService.ts'
import { ApiServiceRegistryImpl, type RegistryEffects, type ServiceRecipe } from './apiServiceRegistry.ts'
import { createLlmServerLookups } from './llmServerSnapshot.ts'
import { createTestHost } from './testHost.ts'

/**
 * Shared by all tests and emptied before each; the log functions keep writing to this same array.
 */
const lines: string[] = []
const note = (message: string) => void lines.push(message)
/**
 * All levels go into one list, so the tests fix the wording of a line but not its level.
 */
const log = { info: note, warn: note, error: note }
const killStaleProcesses = vi.fn<RegistryEffects['killStaleProcesses']>(async () => {})
const effects: RegistryEffects = {
  // Answers the first port of the range, so that the ports in the tests are predictable.
  findFreePort: async (first) => first,
  killStaleProcesses,
  refuseNewBackends: () => {},
  runningProcesses: () => [],
}

beforeEach(() => {
  lines.length = 0
  // Forgets the calls but keeps the implementation, which `mockReset` might not.
  killStaleProcesses.mockClear()
})

/**
 * By default an installed service that hasn't been started. `more` is spread last and so wins over
 * the defaults. The optional operations, such as `serviceIsSetUp`, `orphanSignatures` and
 * `ownedPids`, are absent unless a test adds them, so the registry has to manage without them.
 */
function fakeService(
  name: BackendServiceName,
  currentStatus: BackendStatus = 'notYetStarted',
  more: Partial<ApiService> = {},
): ApiService {
  const service: ApiService = {
    name,
    currentStatus,
    port: 1,
    baseUrl: 'http://127.0.0.1:1',
    isRequired: false,
    isSetUp: true,
    setUpInProgress: false,
    devices: [],
    selectDevice: async () => {},
    detectDevices: vi.fn(async () => {}),
    updateSettings: async () => {},
    uninstall: async () => {},
    ensureBackendReadiness: async () => {},
    start: vi.fn(async () => 'running' as const),
    stop: vi.fn(async () => 'stopped' as const),
    async *set_up() {},
    // Reads `service` when it is called, so a `baseUrl` given through `more` is the one that is
    // told.
    get_info: () => ({ serviceName: name, baseUrl: service.baseUrl }) as ApiServiceInformation,
    ...more,
  }
  return service
}

function registryOf(...services: ApiService[]) {
  const registry = new ApiServiceRegistryImpl(log, effects)
  services.forEach((service) => registry.register(service))
  return registry
}

test('sweeps once for all services and spares what they own', async () => {
  await registryOf(
    fakeService('ai-backend', 'running', {
      orphanSignatures: () => [['python', 'web_api.py']],
      ownedPids: () => [4711],
    }),
    fakeService('sdcpp-backend'),
    fakeService('llamacpp-backend', 'running', { orphanSignatures: () => [['llama-server']] }),
  ).reapOrphansFromPreviousSession()
  // One call for all groups: the service without signatures forms no group, and the process that
  // one service owns is spared in the search for every group.
  expect(killStaleProcesses.mock.calls).toEqual([
    [
      [
        { name: 'ai-backend', label: 'orphan', signatures: [['python', 'web_api.py']] },
        { name: 'llamacpp-backend', label: 'orphan', signatures: [['llama-server']] },
      ],
      { log, excludePids: [4711] },
    ],
  ])
})

test('starts what is installed, enabled and not on demand', async () => {
  // Each service but the first has one reason not to start; the key names it. Two of them throw,
  // which must not keep the others from being handled.
  const services = {
    installed: fakeService('ai-backend'),
    missing: fakeService('home-agent-backend', 'notInstalled', { serviceIsSetUp: async () => false }),
    unsure: fakeService('karvex-backend', 'notInstalled', {
      serviceIsSetUp: async () => {
        throw new Error('no answer')
      },
    }),
    disabled: fakeService('comfyui-backend'),
    onDemand: fakeService('whisper-backend'),
    installing: fakeService('llamacpp-backend', 'installing', { setUpInProgress: true }),
    deviceless: fakeService('sdcpp-backend', 'notYetStarted', {
      detectDevices: async () => {
        throw new Error('no driver')
      },
    }),
  }
  const registry = registryOf(...Object.values(services))
  registry.setDisabledBackends(['comfyui-backend'])
  await registry.startAllSetUpServices()
  // The call above doesn't wait for the starts, so the first one has to be awaited here before the
  // others are counted.
  await expect.poll(() => services.installed.start).toHaveBeenCalled()

  const started = Object.entries(services).filter(([, service]) => vi.mocked(service.start).mock.calls.length > 0)
  expect(started.map(([name]) => name)).toEqual(['installed'])
  // On demand means no start, but its devices are still looked up.
  expect(services.onDemand.detectDevices).toHaveBeenCalledOnce()
  // The order of the lines is left open, since the services are handled side by side.
  expect(lines).toEqual(
    expect.arrayContaining([
      'Not auto-starting comfyui-backend: disabled by the user',
      'Not auto-starting llamacpp-backend: an installation is in progress',
      'Failed to start service sdcpp-backend: Error: no driver',
    ]),
  )
})

test('nobody waits for an engine that takes its time to say whether it is there', async () => {
  const quick = fakeService('home-agent-backend')
  // A promise that never settles; a registry that asked one service after another would not get
  // past it.
  const slow = fakeService('comfyui-backend', 'notYetStarted', { serviceIsSetUp: () => new Promise(() => {}) })
  // Not awaited, since the call itself may hang on the slow service.
  void registryOf(slow, quick).startAllSetUpServices()
  await expect.poll(() => quick.start).toHaveBeenCalled()
})

test.each(['serviceIsSetUp', 'detectDevices'])(
  "an engine that is switched off during %s doesn't start",
  async (question) => {
    // Serves as either question. Its `true` says "installed" to the first, so only the switch that
    // was turned meanwhile can prevent the start. It may name `registry` before the declaration
    // because it runs later.
    const switchOff = async () => {
      registry.setDisabledBackends(['comfyui-backend'])
      return true
    }
    const comfyUi = fakeService('comfyui-backend', 'notYetStarted', { [question]: switchOff })
    const registry = registryOf(comfyUi)
    await registry.startAllSetUpServices()
    await expect.poll(() => lines).toContain('Not auto-starting comfyui-backend: disabled by the user')
    expect(comfyUi.start).not.toHaveBeenCalled()
  },
)

test('a service that its user has stopped by then is not started again', async () => {
  const core = fakeService('ai-backend', 'notYetStarted', {
    // The status changes during the last question before the start, so a status read at the
    // beginning would be out of date.
    detectDevices: async () => void (core.currentStatus = 'stopped'),
  })
  await registryOf(core).startAllSetUpServices()
  await expect.poll(() => lines).toContain('Not auto-starting ai-backend: stopped by the user')
  expect(core.start).not.toHaveBeenCalled()
})

// Covers both signs of a process. `failed` and `starting` count as well as `running`, and a
// service that has not started counts if it lists a process. The one with neither is missing from
// the result.
test('stops every service that may own a process, by its status or by its own account', async () => {
  const registry = registryOf(
    fakeService('ai-backend', 'running'),
    fakeService('home-agent-backend', 'starting'),
    fakeService('karvex-backend', 'notYetStarted'),
    fakeService('comfyui-backend', 'failed', {
      // The error becomes a `failed` entry of this service, and the one registered after it is
      // still stopped.
      stop: async () => {
        throw new Error('stuck')
      },
    }),
    fakeService('llamacpp-backend', 'notYetStarted', { ownedPids: () => [4711] }),
  )
  // The entries stand in the order of registration.
  expect(await registry.stopAllServices()).toEqual([
    { serviceName: 'ai-backend', state: 'stopped' },
    { serviceName: 'home-agent-backend', state: 'stopped' },
    { serviceName: 'comfyui-backend', state: 'failed' },
    { serviceName: 'llamacpp-backend', state: 'stopped' },
  ])
})

test('services are built one after another, each with a port of its own, and can be seen meanwhile', async () => {
  const registry = registryOf()
  const seen: number[] = []
  // A range of a thousand ports: 59000 gives 59000 to 59999.
  const recipe = (name: BackendServiceName, first: number, isOffered = true) => ({
    ports: [first, first + 999] as [number, number],
    isOffered: () => isOffered,
    build: (port: number) => {
      // Notes how many services are registered when this one is built, then its port.
      seen.push(registry.getRegistered().length, port)
      return fakeService(name)
    },
  })
  await registry.build(
    [recipe('ai-backend', 59000), recipe('sdcpp-backend', 49000, false), recipe('llamacpp-backend', 39000)],
    await createTestHost(),
  )
  // Read in pairs: none registered at port 59000, then one at port 39000. The second was built
  // after the first could be seen, and the recipe that isn't offered was never built.
  expect(seen).toEqual([0, 59000, 1, 39000])
  expect(registry.getServiceInformation().map(({ serviceName }) => serviceName)).toEqual([
    'ai-backend',
    'llamacpp-backend',
  ])
  // The window opens without it.
  expect(killStaleProcesses).not.toHaveBeenCalled()
  // The sweep comes with the start of the services, not with building them.
  await registry.startAllSetUpServices()
  expect(killStaleProcesses).toHaveBeenCalledOnce()
})

test('a service that asks for the end of leftovers while others are built has theirs ended as well', async () => {
  const registry = registryOf()
  const host = await createTestHost()
  const asked: Promise<void>[] = []
  // Leaves out `isOffered`, and is built all the same.
  const recipe = (name: BackendServiceName): ServiceRecipe => ({
    ports: [59000, 59999],
    build(_port, { leftoversGone }) {
      // Asks while its own service isn't registered yet. The promise is kept for later, because
      // waiting for it inside `build` could hold up the very building that it waits for.
      asked.push(leftoversGone())
      return fakeService(name, 'notInstalled', { orphanSignatures: () => [[name]] })
    },
  })
  await registry.build([recipe('ai-backend'), recipe('comfyui-backend')], host)
  await Promise.all(asked)
  // Two requests lead to one sweep that knows the signatures of both services. A sweep at the
  // first request would have run before either was registered.
  expect(killStaleProcesses.mock.calls.map(([groups]) => groups.map(({ name }) => name))).toEqual([
    ['ai-backend', 'comfyui-backend'],
  ])
})

test('tells what the model server is at this moment, and nothing that is unknown', () => {
  // Changed at the end of the test; `get_info` reads it at each call.
  let baseUrl = 'http://127.0.0.1:39100'
  const devices = [
    { id: '0', name: 'GPU', selected: false },
    { id: 'cpu', name: 'CPU', selected: true },
  ]
  // Knows one service only, so that the other backend has nothing to tell.
  const { llmServerBaseUrl, llmServerSnapshot } = createLlmServerLookups((name) =>
    name === 'llamacpp-backend'
      ? {
          get_info: () => ({ baseUrl, devices, installedVersion: { version: 'b1' } }) as ApiServiceInformation,
          llmServerArgs: () => ['--port', '39100', '--api-key', 's3cret'],
        }
      : undefined,
  )
  // The device is the selected one, not the first. The value after `--api-key` is masked, while
  // the other arguments stay readable.
  expect(llmServerSnapshot('llamaCPP')).toEqual({
    backendVersion: 'b1',
    device: 'cpu',
    deviceName: 'CPU',
    serverArgs: '--port 39100 --api-key ***',
  })
  // A service that isn't there gives an empty snapshot and no address, rather than an error.
  expect([llmServerSnapshot('karvex'), llmServerBaseUrl('karvex')]).toEqual([{}, undefined])
  baseUrl = 'http://127.0.0.1:39101'
  // The new address has to show at once, so the lookup may not remember the old one.
  expect(llmServerBaseUrl('llamaCPP')).toBe('http://127.0.0.1:39101')
})

test('there is exactly one required service', () => {
  const service = fakeService('ai-backend')
  expect(() => registryOf().getRequired()).toThrow("Required Service 'ai-backend' not yet registered")
  // Registered twice, the service is still listed once.
  expect(registryOf(service, service).getRequired()).toEqual([service])
})
