/*
 * Runs the real speech service against a fake uv, fake Python packages and fake graphics cards,
 * with the shipped backend folders copied into a test installation. Each test gets a new host; a
 * service is then built on it, installed by draining its setup records, and questioned over HTTP
 * once it runs. Services created in the same test share that host, so a second one finds what the
 * first installed.
 */
import { cpSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { installFakeUv } from '../../../../../tests/fakes/uv/install.ts'
import type { SetupProgress } from '../../../../common/types/services.ts'
import type { ProductMode } from '../../../../common/types/settings.ts'
import { findFreePort } from '../../install/freePort.ts'
import { createTestHost, type TestHost } from '../testHost.ts'
import { SpeechService } from './speechService.ts'
import { SPEECH_TO_TEXT, TEXT_TO_SPEECH } from './speechServiceKinds.ts'

const repository = join(import.meta.dirname, '..', '..', '..', '..', '..')
const engines = join(repository, 'tests', 'fakes', 'speechEngines')

let host: TestHost
let uv: ReturnType<typeof installFakeUv>

beforeEach(async () => {
  host = await createTestHost()
  host.modelFolder = (kind) => join(host.installRoot, 'models', kind)
  uv = installFakeUv(host.toolsDir)
  const shipped = { shared: 'shared', 'qwen3-tts-backend': 'qwen3-tts', 'whisper-backend': '' }
  for (const [folder, project] of Object.entries(shipped)) {
    cpSync(join(repository, 'backends', folder), join(host.installRoot, project || folder), { recursive: true })
  }
  vi.stubEnv('FAKE_PYTHON_PACKAGES', engines)
  vi.stubEnv('FAKE_GPUS', 'Big,Small')
  // This also takes back what a test stubs for itself, such as a slow import, so it cannot reach
  // the next test.
  onTestFinished(() => void vi.unstubAllEnvs())
})

async function create(kind = TEXT_TO_SPEECH, probeMs = 30_000) {
  const service = new SpeechService(kind, await findFreePort(56000, 57999), host)
  service.healthPolling.delayMs = 20
  service.probe.forMs = probeMs
  // Counted with no await since the constructor, so that a report from its asynchronous start-up
  // is still seen as new. Without the wait below, a test could read the status before the service
  // has looked at its environment.
  const published = host.published.length
  onTestFinished(async () => void (await service.stop()))
  await expect.poll(() => host.published.length).toBeGreaterThan(published)
  return service
}

/**
 * A failed installation does not throw here; it shows as the last line, with its error text
 * appended. A record without one becomes just step and status, such as 'start executing'.
 */
async function install(service: SpeechService) {
  const records: SetupProgress[] = []
  for await (const record of service.set_up()) records.push(record)
  return records.map(({ step, status, errorDetails }) => [step, status, errorDetails?.stderr].filter(Boolean).join(' '))
}

async function askConfig(service: SpeechService, token = service.getLoopbackAuthToken()) {
  const response = await fetch(`${service.baseUrl}/api/config`, { headers: { 'X-ZMBX-Auth': token } })
  return [response.status, ((await response.json()) as { data?: unknown }).data]
}

test('is installed, lists its devices, and starts on the chosen one with the models that are there', async () => {
  const service = await create()
  // Before installation no Python is run for this, so the CPU is all there is, whatever cards are
  // faked.
  await service.detectDevices()
  expect(service.get_info()).toMatchObject({ status: 'notInstalled', devices: [{ id: 'cpu', selected: true }] })

  expect(await install(service)).toEqual([
    'start executing',
    'install dependencies executing',
    'install dependencies executing',
    'end success',
  ])
  // The cards are numbered in the order of FAKE_GPUS, and with no earlier choice saved the first
  // one is selected.
  expect(service.get_info()).toMatchObject({
    status: 'notYetStarted',
    devices: [
      { id: 'cuda:0', name: 'Big', selected: true },
      { id: 'cuda:1', name: 'Small', selected: false },
      { id: 'cpu', name: 'CPU', selected: false },
    ],
  })

  mkdirSync(join(host.installRoot, 'models', 'TTS', 'Qwen---Qwen3-TTS-12Hz-0.6B-CustomVoice'), { recursive: true })
  await service.selectDevice('cuda:1')
  expect(await service.start()).toBe('running')
  expect(host.lines).toContain('starting on device: cuda:1')
  expect(await askConfig(service)).toEqual([
    200,
    {
      customVoiceModel: 'Qwen---Qwen3-TTS-12Hz-0.6B-CustomVoice',
      voiceDesignModel: '',
      voiceCloneModel: '',
      status: { loadedModelIds: [] },
    },
  ])
  // Kept from the first run, because a restart must make the old token worthless.
  const before = service.getLoopbackAuthToken()
  await service.stop()
  await service.start()
  expect((await askConfig(service, before))[0]).toBe(401)
})

test.each([TEXT_TO_SPEECH, SPEECH_TO_TEXT])(
  '$feature is offered the update to other packages, until it has them',
  async (kind) => {
    const versions = readFileSync(join(repository, 'external', 'backend-versions.json'), 'utf8')
    const wanted = (JSON.parse(versions) as Record<string, unknown>)[kind.id]
    const service = await create(kind)
    // Without an installed list the service answers 0.1.0, which has to differ from the wanted
    // version for an update to be offered.
    expect(await service.getInstalledVersion()).not.toEqual(wanted)
    await install(service)
    // The installed version is read from a copy of the shipped pyproject.toml, so this also fails
    // when that file and backend-versions.json disagree.
    expect(service.get_info().installedVersion).toEqual(wanted)
    await service.uninstall()
    expect(service.get_info().installedVersion).toBeUndefined()
  },
)

test.each<[ProductMode, string]>([
  ['voridu', 'cuda'],
  ['studio', process.platform === 'win32' ? 'xpu' : 'cpu'],
])('in %s it gets torch for %s', async (productMode, extra) => {
  host.settings.productMode = productMode
  const service = await create(SPEECH_TO_TEXT)
  await install(service)
  expect(await service.serviceIsSetUp()).toBe(true)
  // Each call is cut from '--extra' to its end, so the option and its value must come last:
  // arguments ending in '--extra', 'cuda' give '--extra cuda'.
  expect(uv.calls().map(({ args }) => args.slice(args.indexOf('--extra')).join(' '))).toContain(`--extra ${extra}`)
})

test('an engine that is slow to import is installed all the same', async () => {
  await install(await create(SPEECH_TO_TEXT))
  vi.stubEnv('FAKE_IMPORT_SECONDS', '20')
  // A new service is needed, since the first one remembers its successful import. Its probe gives
  // up after 200 ms of a 20 second import, and running out of time must not count as a missing
  // engine.
  const service = await create(SPEECH_TO_TEXT, 200)
  expect(service.get_info()).toMatchObject({ status: 'notYetStarted', isSetUp: true })
  expect(await service.start()).toBe('running')
})

test('a torch that cannot be imported is no installation, and no start', async () => {
  const service = await create(SPEECH_TO_TEXT)
  // Takes the fake torch away before installing, so uv succeeds and only the import check
  // afterwards can fail.
  vi.stubEnv('FAKE_PYTHON_PACKAGES', '')
  const reason = 'Speech To Text dependencies installed but PyTorch is still not importable in the environment.'
  expect((await install(service)).at(-1)).toContain(`install dependencies failed`)
  expect(host.lines.join('\n')).toContain(reason)
  expect([service.get_info().status, service.isSetUp]).toEqual(['installationFailed', false])
  // The start repeats the import check and reports its refusal through the status and error
  // details instead of throwing.
  expect(await service.start()).toBe('failed')
  expect(service.get_info().errorDetails?.stderr).toMatch(
    /^The Speech To Text \(Whisper\) environment is incomplete .*Reinstall the Speech To Text backend/,
  )
})
