/*
 * Drives the Karvex service from installation to removal with a fake model server, fake package
 * tools and a fake release server, so that nothing real is downloaded or installed. Each test gets
 * a fresh host and builds its service on it, either from an empty folder or with a server and
 * models already in place. What a test then checks is mostly which processes the service owns: the
 * same pids mean that a server was kept, other pids that it was replaced, and an empty list that
 * nothing was left behind. Stubbed variables and started services are undone as each test
 * finishes.
 */
import { existsSync } from 'node:fs'
import { readFile, readlink } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  installFakeKsrv,
  installFakePackageTools,
  ksrvArchive,
  placeKarvexModel,
} from '../../../../../tests/fakes/llama-server/ksrv.ts'
import { startReleaseServer } from '../../../../../tests/fakes/releaseServer.ts'
import { installFakeUv } from '../../../../../tests/fakes/uv/install.ts'
import type { SetupProgress } from '../../../../common/types/services.ts'
import { findFreePort } from '../../install/freePort.ts'
import { createTestHost, type TestHost } from '../testHost.ts'
import { canRunKarvex, KarvexBackendService } from './karvexBackendService.ts'

const CHAT = 'Karvex/Qwen3-8B-int4-cw-kx'
const DRAFTING = 'Karvex/Qwen3.5-9B-int4-kx'
const IMAGE = 'maker/pictures-kx'

let host: TestHost
let tools: string

// The fake tools come first in PATH so that they are found before the system's own package
// programs. They have to be in place before a service exists, as its constructor may already run
// programs.
beforeEach(async () => {
  host = await createTestHost()
  installFakeUv(host.toolsDir)
  tools = join(host.installRoot, 'system')
  await installFakePackageTools(tools)
  vi.stubEnv('PATH', [tools, process.env.PATH].join(delimiter))
  onTestFinished(() => void vi.unstubAllEnvs())
})

/** Claimed, as the application does it: another run of these tests may be under way. */
const port = await findFreePort(29000, 29099)

/**
 * Stopping is registered at creation, so a test that fails halfway leaves no server running for
 * the next one.
 */
function createService() {
  const service = new KarvexBackendService(port, host, { graphMs: 500 })
  onTestFinished(async () => void (await service.stop()))
  return service
}

/**
 * The server is put in place before the service is created, because the constructor decides from
 * the executable on disk whether the backend is set up.
 */
async function installed() {
  await installFakeKsrv(host.installRoot)
  await placeKarvexModel(host.installRoot, 'LLM/karvex', CHAT)
  await placeKarvexModel(host.installRoot, 'karvex-image', IMAGE)
  return createService()
}

/**
 * The installation only moves on while its records are being read, so they are all drained here. A
 * failure shows as the last record and not as an exception.
 */
async function install(service: KarvexBackendService): Promise<SetupProgress[]> {
  const records: SetupProgress[] = []
  for await (const record of service.set_up()) records.push(record)
  return records
}

test('is offered only where it can be had', async () => {
  expect(canRunKarvex(host)).toBe(false)
  vi.stubEnv('ZMBX_MODEL_SERVER_STORAGE', 'https://store.example')
  expect(canRunKarvex(host)).toBe(true)
  // With the address empty again, only the executable on disk is left to make the backend
  // available.
  vi.stubEnv('ZMBX_MODEL_SERVER_STORAGE', '')
  await installFakeKsrv(host.installRoot)
  expect(canRunKarvex(host)).toBe(true)
})

test('is installed with its Linux packages, libraries and devices, and then chats', async () => {
  const releases = await startReleaseServer(ksrvArchive())
  onTestFinished(() => releases.stop())
  vi.stubEnv('ZMBX_MODEL_SERVER_STORAGE', releases.url)
  const service = createService()
  // Both values end up in the address that is asked for: '1.2.3' and 'abc123' become the folder
  // `1.2.3.abc123`, while the file name carries the version alone.
  await service.updateSettings({ serviceName: service.name, version: '1.2.3', releaseTag: 'abc123' })
  const records = await install(service)

  expect(records.at(-1)).toMatchObject({ step: 'end', status: 'success' })
  expect(releases.requests[0]).toMatch(
    /\/packages\/weekly\/1\.2\.3\.abc123\/ksrv_ubuntu\d+_1\.2\.3_python_on\.tar\.gz$/,
  )
  expect(await readFile(join(tools, 'installed'), 'utf8')).toContain('libtbb12')
  expect(service.get_info()).toMatchObject({
    status: 'notYetStarted',
    isSetUp: true,
    installedVersion: { version: '1.2.3', releaseTag: 'abc123' },
  })

  await service.detectDevices()
  expect(service.devices.map(({ id }) => id)).toEqual(['AUTO', 'CPU', 'GPU', 'NPU'])
  expect(service.sttDevices.find(({ selected }) => selected)?.id).toBe('NPU')
  expect(await readlink(join(host.installRoot, 'Karvex/ksrv/lib/libfoo.so.2'))).toBe('/bin/sh')

  await placeKarvexModel(host.installRoot, 'LLM/karvex', CHAT)
  await service.ensureBackendReadiness(CHAT)
  // The server knows a model by its folder name, in which '---' stands for the slash:
  // `Karvex---Qwen3-8B-int4-cw-kx`.
  const answer = await fetch(`${service.baseUrl}/chat/completions`, {
    method: 'POST',
    body: JSON.stringify({ model: CHAT.replace('/', '---'), messages: [{ role: 'user', content: 'Hello' }] }),
  })
  expect(await answer.json()).toMatchObject({ choices: [{ message: { content: 'You said: Hello' } }] })
})

test('a page in place of the archive leaves the installed server as it was, with the model that it serves', async () => {
  const service = await installed()
  await service.ensureBackendReadiness(CHAT)
  // Compared again after the failed installation. The same pids prove that the running server
  // wasn't stopped for a download that came to nothing.
  const serving = service.ownedPids()
  const releases = await startReleaseServer()
  onTestFinished(() => releases.stop())
  vi.stubEnv('ZMBX_MODEL_SERVER_STORAGE', releases.url)
  releases.answer((_, response) => response.writeHead(200, { 'content-type': 'text/html' }).end('<html>'))
  const records = await install(service)
  expect(records.at(-1)).toMatchObject({
    status: 'failed',
    debugMessage: expect.stringContaining('no valid download URL found'),
  })
  expect(service.isSetUp).toBe(true)
  expect(service.ownedPids()).toEqual(serving)
})

test('keeps a server that fits, and replaces one for another context size or device', async () => {
  const service = await installed()
  await service.ensureBackendReadiness(CHAT, undefined, 4096)
  const [first] = service.ownedPids()
  // No context size is asked for here, so the server that was started with 4096 still fits and
  // stays.
  await service.ensureBackendReadiness(CHAT)
  expect(service.ownedPids()).toEqual([first])
  await service.ensureBackendReadiness(CHAT, undefined, 8192)
  expect(service.ownedPids()).toHaveLength(1)
  expect(service.ownedPids()).not.toEqual([first])

  await service.updateSettings({ serviceName: service.name, ksrvKvCachePrecision: 'u4' })
  // The new precision is a launch flag, so the chat server is stopped at once; the next request
  // starts another with it.
  expect(service.ownedPids()).toEqual([])
  await service.ensureBackendReadiness(CHAT)
  expect(service.llmServerArgs()?.slice(-2)).toEqual(['--kv_cache_precision', 'u4'])

  // As another preset does.
  await service.selectDevice('CPU')
  await service.ensureBackendReadiness(CHAT)
  expect(service.llmServerArgs()?.join(' ')).toContain('--target_device CPU')
})

test('a setting that changes while the model loads counts from the next question on', async () => {
  const service = await installed()
  // Not awaited on purpose. The precision is read as this call is made, so this load still carries
  // the default, and only the second call below asks for 'u4'.
  const load = service.ensureBackendReadiness(CHAT)
  await service.updateSettings({ serviceName: service.name, ksrvKvCachePrecision: 'u4' })
  await load
  await service.ensureBackendReadiness(CHAT)
  expect(service.llmServerArgs()?.slice(-2)).toEqual(['--kv_cache_precision', 'u4'])
})

test('a model that drafts says so, unless its copy lacks the graph', async () => {
  const service = await installed()
  await placeKarvexModel(host.installRoot, 'LLM/karvex', DRAFTING)
  await service.ensureBackendReadiness(DRAFTING)
  // Both values come from the server that runs, which is why the stale model disappears from the
  // information as soon as the chat servers are stopped.
  expect(service.get_info()).toMatchObject({ ksrvMtpArmed: false, ksrvMtpStaleModel: DRAFTING })
  await service.stopChatServers()
  expect(service.get_info()).not.toHaveProperty('ksrvMtpStaleModel')
})

test('pictures and the chat never have the GPU together', async () => {
  const service = await installed()
  await service.ensureBackendReadiness(CHAT)
  await service.startImageServer(IMAGE)
  // Models aren't kept loaded by default, so the image server's start has ended the chat server,
  // and the one pid left is that of the image server.
  expect(service.llmServerArgs()).toBeUndefined()
  expect(service.ownedPids()).toHaveLength(1)
  // Away from the NPU the resolution isn't part of what is asked of the server, so there is still
  // just one.
  await service.startImageServer(IMAGE, false, '512x512')
  expect(service.ownedPids()).toHaveLength(1)

  // On the NPU the resolution counts: without one the start is refused, and going from 512x512 to
  // 768x512 needs another server.
  await service.selectDevice('NPU')
  await service.stopImageServer()
  await expect(service.startImageServer(IMAGE)).rejects.toThrow('static resolution')
  await service.startImageServer(IMAGE, false, '512x512')
  const [first] = service.ownedPids()
  await service.startImageServer(IMAGE, false, '768x512')
  expect(service.ownedPids()).toHaveLength(1)
  expect(service.ownedPids()).not.toEqual([first])
})

test('speech moves to the device that is chosen for it, and pictures leave it alone', async () => {
  const service = await installed()
  await placeKarvexModel(host.installRoot, 'STT', 'maker/ears')
  await service.startTranscriptionServer('maker/ears')
  const ears = service.ownedPids()
  // The NPU is already the device chosen for transcription, so asking for it again must not
  // restart the server. The CPU below is a real change and does.
  await service.selectSttDevice('NPU')
  expect(service.ownedPids()).toEqual(ears)
  await service.selectSttDevice('CPU')
  expect(service.ownedPids()).not.toEqual(ears)
  await service.startImageServer(IMAGE)
  // One server for transcription and one for pictures: only the chat has to make room for an image
  // server.
  expect(service.ownedPids()).toHaveLength(2)
  await service.stopChatServers()
  expect(service.getTranscriptionServerUrl()).toMatch(/^http:\/\/127\.0\.0\.1:292\d\d\/v3$/)
})

test('whoever refuses the Linux packages, or stops the service at that question, gets no server', async () => {
  const service = await installed()
  // An answer of 1 refuses the packages, and 0 accepts them.
  host.askUser = async () => 1
  await expect(service.ensureBackendReadiness(CHAT)).rejects.toThrow('Linux dependencies were not installed')
  // The service is stopped while the question is open and the packages are then accepted. The
  // start must still fail, although no server existed yet that the stop could have ended.
  host.askUser = async () => {
    await service.stop()
    return 0
  }
  await expect(service.ensureBackendReadiness(CHAT)).rejects.toThrow('Loading the model was stopped')
  expect(service.ownedPids()).toEqual([])
})

// Each row names a kind of server, the folder its models are looked for in, and the call that
// starts it, so that all five keep the same rules on double starts and on stopping.
test.each([
  ['chat', 'LLM/karvex', (service: KarvexBackendService) => service.ensureBackendReadiness('maker/slow')],
  [
    'embeddings',
    'LLM/embedding/karvex',
    (service: KarvexBackendService) => service.ensureEmbeddingServerReady('maker/slow'),
  ],
  ['transcription', 'STT', (service: KarvexBackendService) => service.startTranscriptionServer('maker/slow')],
  ['speech', 'TTS', (service: KarvexBackendService) => service.startSpeechServer('maker/slow')],
  ['pictures', 'karvex-image', (service: KarvexBackendService) => service.startImageServer('maker/slow')],
])('%s: two starts make one server, and one that is stopped while it loads leaves none', async (_, folder, start) => {
  const service = await installed()
  // A load of a minute can't end by itself within the test, so the stop is certain to come while
  // the model loads. The grandchild checks that the processes below the server go too.
  await placeKarvexModel(host.installRoot, folder, 'maker/slow', { loadMs: 60_000, grandchild: true })
  // `allSettled` takes up both rejections from the beginning; awaiting the starts one by one would
  // leave the second unhandled for a while.
  const starts = Promise.allSettled([start(service), start(service)])
  await expect.poll(() => service.ownedPids()).toHaveLength(1)
  await service.stop()
  expect(await starts).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }])
  expect(service.ownedPids()).toEqual([])
  expect(service.currentStatus).toBe('stopped')
})

test('a server that ends while it loads says why, and leaves nothing', async () => {
  const service = await installed()
  await placeKarvexModel(host.installRoot, 'LLM/karvex', 'maker/broken', { fail: 'exit' })
  await expect(service.ensureBackendReadiness('maker/broken')).rejects.toThrow('the device went away')
  await expect(service.startSpeechServer('maker/none')).rejects.toThrow('Speech model directory not found')
  // A name that leads out of the models' folder is refused as a name, before any folder is looked
  // up for it.
  await expect(service.startSpeechServer('../..')).rejects.toThrow('names no model')
  expect(service.ownedPids()).toEqual([])
})

test('removing it leaves the models', async () => {
  const service = await installed()
  await service.ensureBackendReadiness(CHAT)
  await service.uninstall()
  expect(service.get_info()).toMatchObject({ status: 'notInstalled', isSetUp: false })
  expect(existsSync(join(host.installRoot, 'Karvex', 'ksrv'))).toBe(false)
  // Models live beside the server's folder and not in it, so they outlast the removal.
  expect(existsSync(join(host.installRoot, 'models', 'LLM', 'karvex', CHAT.replace('/', '---')))).toBe(true)
  await expect(service.ensureBackendReadiness(CHAT)).rejects.toThrow('Karvex is not installed')
})

test('each start of a server takes the port that the one before has left', async () => {
  const service = await installed()
  await placeKarvexModel(host.installRoot, 'TTS', 'maker/voice')
  // Gathers the port of every launch from the log. Two rounds start the image and speech servers
  // four times, so fresh ports each time would give more than three numbers.
  const ports = new Set<string | undefined>()
  for (const _ of ['first', 'second']) {
    await service.startImageServer(IMAGE)
    await service.startSpeechServer('maker/voice')
    await service.stop()
    await service.detectDevices()
  }
  for (const line of host.lines) ports.add(/--rest_port (\d+)/.exec(line)?.[1])
  // Lines without the flag have added `undefined`, which would count as a port.
  ports.delete(undefined)
  expect(ports.size).toBe(3)
})
