/*
 * Runs the service against small Python servers written into the install root of a host that is
 * new for each test, and checks installation, start, stop, crash and removal. Results are read in
 * three places: the status a call returns, the records of `set_up`, and what the service published
 * to the host. A service has to be installed before `start` spawns anything, so most tests begin
 * with a helper that installs it and then empties the list of publications. What the list holds
 * afterwards was caused by the test itself. A test that needs a server that hangs, fails or is
 * slow overwrites the program before the start.
 */
import { existsSync } from 'node:fs'
import { mkdir, rename, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { installFakeUv } from '../../../../tests/fakes/uv/install.ts'
import type { BackendStatus, SetupProgress } from '../../../common/types/services.ts'
import { serverKeyFor } from '../../kernel/loopback/serverKeys.ts'
import { findFreePort } from '../install/freePort.ts'
import { AiBackendService } from './aiBackendService.ts'
import { createTestHost, isRunning, type TestHost } from './testHost.ts'

/** Answers its health address with what `status` holds, after the lines of `before` have run. */
const server = (before = '', status = 200) => `
import json, os, sys, time
from http.server import BaseHTTPRequestHandler, HTTPServer
${before}
class Handler(BaseHTTPRequestHandler):
    def do_GET(self):
        self.send_response(${status}); self.end_headers()
        self.wfile.write(json.dumps({k: os.environ.get(k) for k in ('ZMBX_LOOPBACK_TOKEN', 'HF_ENDPOINT', 'VIRTUAL_ENV')}).encode())
    def log_message(self, *args): pass
HTTPServer(('127.0.0.1', int(sys.argv[sys.argv.index('--port') + 1])), Handler).serve_forever()
`

/**
 * Replaced before each test; the helpers read it when they are called, so they work on the host of
 * the running test.
 */
let host: TestHost

beforeEach(async () => {
  host = await createTestHost()
  await writeServer(server())
  // Needs the folder that `writeServer` has just made; `writeFile` creates none.
  await writeFile(join(host.installRoot, 'service', 'pyproject.toml'), '[project]\nname = "service"\nversion = "1"\n')
})

/**
 * Replaces the program that the next start runs; a server that is already up keeps the old one.
 */
async function writeServer(program: string) {
  await mkdir(join(host.installRoot, 'service'), { recursive: true })
  await writeFile(join(host.installRoot, 'service', 'web_api.py'), program)
}

/**
 * Waits for the first publication, which follows the service's own look at what is installed.
 * Without that wait a test would race with the look. `host.published` has to be empty before the
 * call, since the wait is for exactly one entry.
 */
async function createService(Service = AiBackendService) {
  const service = new Service(await findFreePort(59000, 59999), host)
  service.healthPolling.delayMs = 20
  // Registered before the wait below, so that a test that fails at any later point still ends its
  // server.
  onTestFinished(async () => void (await service.stop()))
  await expect.poll(() => host.published).toHaveLength(1)
  return service
}

/**
 * `set_up` is a generator: nothing is installed until its records are read, and reading to the end
 * is what completes it.
 */
async function install(service: AiBackendService) {
  const records: SetupProgress[] = []
  for await (const record of service.set_up()) records.push(record)
  return records
}

async function installed(Service = AiBackendService) {
  const service = await createService(Service)
  expect((await install(service)).at(-1)).toMatchObject({ status: 'success' })
  // Drops the publications of the installation, so that `statuses()` begins with what the test
  // does next.
  host.published.length = 0
  return service
}

const statuses = () => host.published.map(({ status }) => status)

describe.each([
  ['with uv', true],
  ['without uv, from the Python of the machine', false],
])('%s', (_, withUv) => {
  test('is installed, started and stopped', async () => {
    // Stays undefined in the second case; the list of calls below is then empty, and `0 > 0` gives
    // the false that `withUv` is.
    const uv = withUv ? installFakeUv(host.toolsDir) : undefined
    const service = await createService()
    expect(statuses()).toEqual(['notInstalled'])
    expect((await install(service)).map(({ step, status }) => `${step} ${status}`)).toEqual([
      'start executing',
      'install dependencies executing',
      'install dependencies executing',
      'end success',
    ])
    expect([await service.serviceIsSetUp(), (uv?.calls() ?? []).length > 0]).toEqual([true, withUv])

    // The token from before the spawn, to show that the start makes a new one.
    const before = service.getLoopbackAuthToken()
    expect(await service.start()).toBe('running')
    const token = service.getLoopbackAuthToken()
    expect(token).toMatch(/^[0-9a-f]{64}$/)
    expect(token).not.toBe(before)
    expect(serverKeyFor(service.baseUrl)).toBe(token)
    // The server answers with its own environment, so this shows what the process really received,
    // not what the service meant to pass.
    expect(await (await fetch(service.healthEndpointUrl)).json()).toEqual({
      ZMBX_LOOPBACK_TOKEN: token,
      HF_ENDPOINT: host.settings.huggingfaceEndpoint,
      VIRTUAL_ENV: service.pythonEnvDir,
    })
    // The token belongs to the environment of the server alone; set in this process, it would be
    // inherited by other children too.
    expect(process.env.ZMBX_LOOPBACK_TOKEN).toBeUndefined()

    // Read before the stop, so that the system can be asked about the process itself afterwards.
    const [pid] = service.ownedPids()
    expect(await service.stop()).toBe('stopped')
    expect(isRunning(pid!)).toBe(false)
    // The last five only, because the publications of the installation come before them in this
    // test.
    expect(statuses().slice(-5)).toEqual(['notYetStarted', 'starting', 'running', 'stopping', 'stopped'])
  })
})

test.each([
  ['with uv', true],
  ['without uv', false],
])('a stopped installation leaves nothing behind: %s', async (_, withUv) => {
  if (withUv) installFakeUv(host.toolsDir)
  const service = await createService()
  const stop = new AbortController()
  let last: SetupProgress | undefined
  // The loop assigns to the outer `last` and goes on reading after the abort. The generator can so
  // clean up and yield its final record, which `last` holds when the loop ends.
  for await (last of service.set_up(stop.signal)) if (last.step === 'install dependencies') stop.abort()
  expect(last).toMatchObject({ status: 'failed', debugMessage: 'Installation stopped' })
  // A stop is no failure of the installation: the status goes back to what is on disk, not to
  // `installationFailed`.
  expect([service.get_info().status, existsSync(service.pythonEnvDir)]).toEqual(['notInstalled', false])
})

test('a failed installation ends with one record that says why', async () => {
  // What uv writes has to reach the user twice: inside `debugMessage` and, unchanged, as `stderr`.
  installFakeUv(host.toolsDir).behave({ fail: { 'sync ': 'error: No solution found' } })
  const service = await createService()
  expect((await install(service)).at(-1)).toMatchObject({
    step: 'install dependencies',
    status: 'failed',
    debugMessage: 'Failed to setup python environment due to Error: error: No solution found',
    errorDetails: { command: 'install dependencies operation', stderr: 'error: No solution found' },
  })
  expect(service.currentStatus).toBe('installationFailed')
})

// Three ways to break off a repair, one after another on the same host; after each, the
// environment from the first installation has to be usable.
test('an installation that fails, is stopped or killed leaves the environment that works', async () => {
  const uv = installFakeUv(host.toolsDir)
  const service = await installed()
  uv.behave({ once: { 'sync ': 'error: No space left on device' } })
  expect((await install(service)).at(-1)).toMatchObject({ status: 'failed' })
  expect(await service.start()).toBe('running')

  const stop = new AbortController()
  for await (const { step } of service.set_up(stop.signal)) if (step === 'install dependencies') stop.abort()
  // `notYetStarted` rather than `notInstalled`, because the earlier environment is still in its
  // place.
  expect([service.get_info().status, await service.start()]).toEqual(['notYetStarted', 'running'])

  await service.stop()
  // The state that a kill in the middle of an installation leaves: the working environment set
  // aside, and an unfinished one under its name.
  const previous = `${service.pythonEnvDir}.previous`
  await rename(service.pythonEnvDir, previous)
  await mkdir(service.pythonEnvDir)
  // `createService` waits for a list of exactly one entry, which the earlier publications would
  // make impossible.
  host.published.length = 0
  // The killed one may still be writing.
  let isUntouched = false
  // Notes whether the set-aside environment is still there when the service asks for the end of
  // leftovers; `||=` keeps a true once it was seen. Putting it back any earlier would let the old
  // process write into it.
  host.leftoversGone = async () => void (isUntouched ||= existsSync(previous))
  expect([(await createService()).get_info().status, isUntouched]).toEqual(['notYetStarted', true])
})

test('it starts only once what an earlier run left behind is gone', async () => {
  const service = await installed()
  let running: number[] | undefined
  // `running` begins as undefined, so the empty list below proves both that the host was asked and
  // that no process existed by then.
  host.leftoversGone = async () => void (running = service.ownedPids())
  await service.start()
  expect(running).toEqual([])
})

test('what is not installed is not started, and that is no failure', async () => {
  const service = await createService()
  expect(await service.start()).toBe('notInstalled')
  expect(service.get_info()).toMatchObject({ status: 'notInstalled', isSetUp: false, errorDetails: null })
  // The second try shows that the first refusal didn't turn the status into a failure.
  expect(await service.start()).toBe('notInstalled')
  expect(service.ownedPids()).toEqual([])
})

test('two starts share one process, and none begins during an installation', async () => {
  const service = await installed()
  // Set by hand, as whoever consumes `set_up` would; `start` then answers the present status and
  // spawns nothing.
  service.setUpInProgress = true
  expect([await service.start(), service.ownedPids()]).toEqual(['notYetStarted', []])
  service.setUpInProgress = false
  expect(await Promise.all([service.start(), service.start()])).toEqual(['running', 'running'])
  // One `starting` for two calls: the second joined the start of the first.
  expect(statuses()).toEqual(['starting', 'running'])
})

test('a start that fails ends the process and keeps what it wrote', async () => {
  // `sys.exit` with a text writes it to stderr and ends with code 1, so both streams have
  // something to keep.
  await writeServer('import sys\nprint("INFO loading", flush=True)\nsys.exit("torch is broken")')
  const service = await installed()
  expect(await service.start()).toBe('failed')
  expect(service.get_info()).toMatchObject({
    isSetUp: true,
    errorDetails: { command: 'ai-backend startup', stdout: 'INFO loading', stderr: 'torch is broken' },
  })
  // The environment is still good, so another program is enough for the next start, which also has
  // to clear the old error.
  await writeServer(server())
  expect(await service.start()).toBe('running')
  expect(service.get_info().errorDetails).toBeNull()
})

test('a server that never gets healthy is ended when the time is over', async () => {
  await writeServer(server('', 503))
  const service = await installed()
  // The process stays alive and answers 503 throughout, so only this limit can end the start.
  service.healthPolling.longestLoadMs = 400
  expect(await service.start()).toBe('failed')
  expect(service.get_info().errorDetails?.stderr).toBe(
    'Server ai-backend failed to boot - health check timeout or early process exit',
  )
  expect(service.ownedPids()).toEqual([])
})

test('a server that ends while it is being looked at has not started', async () => {
  class LookedAt extends AiBackendService {
    /**
     * Ends the server in the middle of the start and returns once the service has noticed. The
     * start must then look again at the process instead of reporting `running`.
     */
    protected override async assertStartedWell() {
      const [pid] = this.ownedPids()
      process.kill(pid!)
      await expect.poll(() => this.ownedPids()).toEqual([])
    }
  }
  const service = await installed(LookedAt)
  expect(await service.start()).toBe('failed')
})

test('a server that takes a question and never answers it is asked again', async () => {
  const hangOnce = `
if not os.path.exists('asked'):
            open('asked', 'w').close(); time.sleep(60)
        `
  // The first request leaves the file `asked` and sleeps for 60 s; later ones find the file and
  // are answered. The threading server is needed because a plain `HTTPServer` handles one request
  // at a time, and the sleeping one would block the second.
  await writeServer(
    server()
      .replaceAll('HTTPServer', 'ThreadingHTTPServer')
      .replace('self.send_response', `${hangOnce.trim()}\n        self.send_response`),
  )
  const service = await installed()
  // A question is given up after 200 ms. The 10 s for the whole load are shorter than the sleep,
  // so the first request can't be the one that succeeds.
  Object.assign(service.healthPolling, { requestTimeoutMs: 200, longestLoadMs: 10_000 })
  expect(await service.start()).toBe('running')
})

test('a first look at the installation that takes long leaves a newer status alone', async () => {
  await installed()
  const looked = Promise.withResolvers<boolean>()
  // Only the next look gets the promise that the test settles; later calls run the real method.
  const look = vi.spyOn(AiBackendService.prototype, 'serviceIsSetUp').mockReturnValueOnce(looked.promise)
  onTestFinished(() => look.mockRestore())
  // Built without `createService`, which would wait for a publication while the look is still held
  // back.
  const service = new AiBackendService(await findFreePort(59000, 59999), host)
  onTestFinished(async () => void (await service.stop()))
  await expect.poll(() => look).toHaveBeenCalledOnce()
  expect(await service.start()).toBe('running')
  host.published.length = 0
  // The late answer says "not installed" although the server runs by now; neither the status nor
  // `isSetUp` may follow it.
  looked.resolve(false)
  await expect.poll(statuses).toEqual(['running'])
  expect(service.isSetUp).toBe(true)
})

test('a computer that sets its clock during a start hastens nothing', async () => {
  await writeServer(server('time.sleep(0.3)'))
  const service = await installed()
  const start = service.start()
  // The clock may only jump once the process exists, so that the jump falls into the wait for its
  // health.
  await expect.poll(() => service.ownedPids()).toHaveLength(1)
  // Only `Date` is faked, so timers go on as usual. A deadline reckoned from `Date.now()` would be
  // an hour past at once, and the start would fail.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  expect(await start).toBe('running')
})

test('a crash is told at once, and the service can be started again', async () => {
  const service = await installed()
  await service.start()
  // SIGKILL can't be handled by the server, so the service has to learn of the end from the
  // process itself.
  process.kill(service.ownedPids()[0]!, 'SIGKILL')
  await expect.poll(() => statuses().at(-1)).toBe('failed')
  expect(await service.start()).toBe('running')
})

test('a port that somebody else has taken meanwhile is left to them', async () => {
  const service = await installed()
  const taken = service.port
  // Answers each request with 200, so a health check on the old port would succeed without the
  // service's own server. The service has to move to another port and publish it.
  const other = createServer((_, response) => response.end()).listen(taken, '127.0.0.1')
  onTestFinished(() => void other.close())
  expect(await service.start()).toBe('running')
  expect([service.port === taken, service.get_info().baseUrl, host.published.at(-1)?.port]).toEqual([
    false,
    `http://127.0.0.1:${service.port}`,
    service.port,
  ])
})

test('a stop cancels a start that is under way, which is no failure', async () => {
  await writeServer(server('time.sleep(60)'))
  const service = await installed()
  const start = service.start()
  await expect.poll(() => service.ownedPids()).toHaveLength(1)
  const [pid] = service.ownedPids()
  // Not awaited yet: the next line needs the service while it is still stopping.
  const stop = service.stop()
  await expect(service.start()).rejects.toThrow('Server currently stopping. Cannot start it.')
  // The cancelled start resolves with `stopped`; it neither rejects nor reports `failed`.
  expect([await stop, await start]).toEqual<BackendStatus[]>(['stopped', 'stopped'])
  expect(isRunning(pid!)).toBe(false)
  expect(service.get_info()).toMatchObject({ status: 'stopped', errorDetails: null })
  expect(statuses()).toEqual(['starting', 'stopping', 'stopped'])
})

test('whoever uninstalls may free the room of the downloaded packages, where they take much', async () => {
  const uv = installFakeUv(host.toolsDir)
  // Answers 0, the first button, which is the one that clears the cache; the cancel button keeps
  // it.
  const ask = vi.fn<typeof host.askUser>(async () => 0)
  host.askUser = ask
  const service = await installed()
  await service.uninstall()
  expect(ask).not.toHaveBeenCalled()

  // Bytes, shown in decimal units: 7,200,000,000 becomes 7.2 GB. With the fake's usual cache size
  // no question was asked.
  uv.behave({ cacheSize: 7_200_000_000 })
  await service.uninstall()
  const [{ detail, buttons, cancelId }] = ask.mock.calls[0]!
  expect(detail).toContain('7.2 GB')
  expect(buttons![cancelId!]).toBe('Keep them')
  expect(uv.calls().at(-1)!.args).toEqual(['cache', 'clean'])

  // It is uninstalled, whatever becomes of the question.
  ask.mockRejectedValue(new Error('There is no display to show a dialog on.'))
  // Would reject, and fail the test, if the error of the dialog got through.
  await service.uninstall()
})

test('uninstalling removes the environment', async () => {
  const service = await installed()
  // Removed while running, so that the removal has to deal with a live server as well.
  await service.start()
  await service.uninstall()
  expect(existsSync(service.pythonEnvDir)).toBe(false)
  expect(service.get_info()).toMatchObject({ status: 'notInstalled', isSetUp: false, errorDetails: null })
})

test('nobody starts a service while it is removed', async () => {
  const service = await installed()
  const { publish } = host
  // Tries a start at the very moment the removal publishes `stopped`. The environment is still
  // about to be deleted then, so `starting` must not appear in the list.
  host.publish = (information) => {
    publish(information)
    if (information.status === 'stopped') void service.start()
  }
  await service.uninstall()
  expect(statuses()).toEqual(['stopping', 'stopped', 'notInstalled'])
})
