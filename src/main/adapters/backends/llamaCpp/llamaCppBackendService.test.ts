/*
 * Drives LlamaCppBackendService from outside, with real child processes, against a fake
 * llama-server and a local release server. Each test gets a fresh host in `host`, puts an
 * executable and some model files under its install root, and then asks the service for readiness.
 * A model file holds JSON that describes how its server shall behave, so a test picks a failure by
 * what it writes there. Results are read from the server arguments, the owned process ids, and the
 * log lines and states that the host collects. Process ids that stay the same mean that a server
 * was kept, and new ones that it was relaunched.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { installFakeLlamaServer, type FakeLlamaBehaviour } from '../../../../../tests/fakes/llama-server/start.ts'
import { startReleaseServer, releaseArchive, type ReleaseServer } from '../../../../../tests/fakes/releaseServer.ts'
import { withPatience } from '../../../../common/lib/patience.ts'
import type { SetupProgress } from '../../../../common/types/services.ts'
import { serverKeyFor } from '../../../kernel/loopback/serverKeys.ts'
import { ownedPids } from '../../install/processes/ownedProcesses.ts'
import { killStaleProcesses } from '../../install/processes/staleProcesses.ts'
import { binary } from '../../install/tools.ts'
import { createTestHost, isRunning, type TestHost } from '../testHost.ts'
import { LlamaCppBackendService } from './llamaCppBackendService.ts'

/**
 * The first two segments of an id become one folder, so this model and the next share
 * `maker---tiny-GGUF`, where the second lies one level deeper.
 */
const chatModel = 'maker/tiny-GGUF/tiny.gguf'
const otherModel = 'maker/tiny-GGUF/other/second.gguf'
const embeddingModel = 'maker/embed-GGUF/embed.gguf'

/** A port is given out once, and each test takes some: several runs on one machine need more of them than an application. */
vi.mock(import('../../install/freePort.ts'), async (original) => {
  // The real search still runs, just over a wider range: the caller's last port is ignored, and a
  // search from 39000 goes up to 39899.
  const { findFreePort } = await original()
  return { findFreePort: (first, _last, had) => findFreePort(first, first + 899, had) }
})

let host: TestHost

beforeEach(async () => {
  host = await createTestHost()
  host.settings.preferredDevice = { name: 'Example GPU', gpuDeviceId: null }
})

/**
 * An object passed here replaces the default as a whole, which is why `delayMs` is required in it.
 */
function createService(polling: { maxAttempts?: number; delayMs: number; aliveMs?: number } = { delayMs: 100 }) {
  const service = new LlamaCppBackendService(39000, host, polling)
  // Registered as soon as the service exists, so that a test that fails halfway also ends its
  // servers.
  onTestFinished(async () => void (await service.stop()))
  return service
}

/**
 * Puts the fake executable directly into the tree, without any download, and before the service is
 * constructed, so the service finds a build from the beginning.
 */
async function installed(polling?: Parameters<typeof createService>[0]) {
  const tree = join(host.installRoot, 'LlamaCPP', 'llama-cpp')
  await mkdir(tree, { recursive: true })
  await installFakeLlamaServer(join(tree, binary('llama-server')))
  return createService(polling)
}

/**
 * Writes the behaviour where a model's weights would be and returns the path, which tests look for
 * in the server arguments. For example `maker/tiny-GGUF/other/second.gguf` becomes
 * `maker---tiny-GGUF/other/second.gguf` in the folder. A second call with the same id overwrites
 * the file, which is how a test changes a model in place.
 */
async function placeModel(
  id: string,
  behaviour: FakeLlamaBehaviour = {},
  folder = join(host.installRoot, 'models', 'LLM', 'ggufLLM'),
) {
  const [owner, repository, ...path] = id.split('/')
  const file = join(folder, `${owner}---${repository}`, ...path)
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, JSON.stringify(behaviour))
  return file
}

/**
 * A function and not a constant, because `host` gets its value only in `beforeEach`.
 */
const embeddingFolder = () => join(host.installRoot, 'models', 'LLM', 'embedding', 'llamaCPP')

describe('installing', () => {
  let releases: ReleaseServer
  beforeEach(async () => {
    releases = await startReleaseServer()
    // The server has to be up first, since its address is known only then.
    vi.stubEnv('ZMBX_CODE_HOST', releases.url)
  })
  afterEach(() => {
    releases.stop()
    vi.unstubAllEnvs()
  })

  /** Without how far the download is: a quick one ends before it tells. */
  async function install(service: LlamaCppBackendService) {
    const records: SetupProgress[] = []
    // The records must be read to the end: `installBuild` is a generator and goes on to its next
    // step only when somebody asks for the next record.
    for await (const record of service.set_up()) if (record.progress === undefined) records.push(record)
    return records.map(({ step, status, debugMessage }) => `${step} ${status}: ${debugMessage}`)
  }

  test('downloads the release of the wanted version and puts it in place', async () => {
    const service = createService()
    await service.updateSettings({ serviceName: service.name, version: 'b10666' })
    const stages = await install(service)
    // Polled, because the installed version may become known a little later than the last record.
    await expect.poll(() => service.get_info().installedVersion).toEqual({ version: 'b10666' })

    // The four records in the middle are those that `installBuild` yields. The first and the last
    // are put around them by the service.
    expect(stages).toEqual([
      'start executing: starting to set up LlamaCPP service',
      'download executing: downloading LlamaCPP',
      'download executing: download complete',
      'extract executing: extracting LlamaCPP',
      'extract executing: extraction complete',
      'end success: service set up completely',
    ])
    expect(releases.requests[0]).toMatch(
      /^\/ggml-org\/llama\.cpp\/releases\/download\/b10666\/llama-b10666-bin-.+\.(tar\.gz|zip)$/,
    )
    expect(service.get_info()).toMatchObject({
      status: 'notYetStarted',
      isSetUp: true,
      llamaCppStandardArtifactReady: true,
    })
    expect(await service.serviceIsSetUp()).toBe(true)
  })

  test('a version names a release, never another repository', async () => {
    const service = createService()
    // Put into the address as it is, the four `..` would climb over `download`, `releases`,
    // `llama.cpp` and `ggml-org`, and the path would start with `/other/maker`.
    // `encodeURIComponent` turns each slash into `%2F`, so the whole version stays one segment.
    await service.updateSettings({ serviceName: service.name, version: '../../../../other/maker/releases/download/b1' })
    await install(service)
    expect(releases.requests[0]).toMatch(/^\/ggml-org\/llama\.cpp\/releases\/download\//)
  })

  test('a stopped download leaves what was there, and no part of the new build', async () => {
    const service = createService()
    // Announces 5000 bytes, sends four and never ends the response, so the download stays open
    // until the signal ends it.
    releases.answer((_, response) => void response.writeHead(200, { 'content-length': 5000 }).write('half'))
    const stop = new AbortController()
    const records = service.set_up(stop.signal)
    let last: SetupProgress | undefined
    // The loop goes on after the abort, because the record that tells of the failure comes later
    // and has to end up in `last`.
    for await (last of records) if (last.progress) stop.abort()
    expect(last).toMatchObject({ status: 'failed', debugMessage: 'Installation stopped' })
    expect(service.get_info()).toMatchObject({ status: 'notInstalled', isSetUp: false })
    // The folder itself exists, but neither the archive nor the `.new` tree is left in it.
    expect(readdirSync(join(host.installRoot, 'LlamaCPP'))).toEqual([])
  })

  const html = '<html>Not here</html>'
  // The cases break at different points. Three fail while downloading, before the tree is touched.
  // The archive without the program gets as far as `flatten`, which looks for the executable in
  // the `.new` tree, so there the old build has not been moved yet either.
  test.each<[string, Parameters<ReleaseServer['answer']>[0], string]>([
    ['a missing release', (_, response) => response.writeHead(404).end(), 'Not Found'],
    ['a page with status 200', (_, response) => response.end(html), 'downloaded file is not a'],
    [
      'an archive without the program',
      (_, response) => response.end(releaseArchive({ README: 'nothing' })),
      'Could not find llama-server',
    ],
    [
      'a download that breaks off, and whose rest is gone',
      ({ headers }, response) => {
        // A request with a range header wants the rest of a download that broke off. Refusing it
        // makes the resumption fail as well.
        if (headers.range) return void response.writeHead(404).end()
        response.writeHead(200, { 'content-length': 5000 }).write('half')
        // The short wait lets the header and the first bytes get through, so that the download
        // breaks off in the middle and not before it began.
        setTimeout(() => response.destroy(), 20)
      },
      'Failed to download Llamacpp',
    ],
  ])('%s leaves the old build working', async (_, answer, reason) => {
    const service = await installed()
    releases.answer(answer)
    expect((await install(service)).at(-1)).toContain(reason)
    // A failed installation and a usable build go together here: the status tells of the attempt,
    // `isSetUp` of what is on the disk. Loading a model afterwards proves that the old executable
    // still starts.
    expect(service.get_info()).toMatchObject({ status: 'installationFailed', isSetUp: true })
    await placeModel(chatModel)
    await service.ensureBackendReadiness(chatModel)
  })
})

describe('serving models', () => {
  test('launches on demand, keeps what fits and relaunches what does not, on the same port', async () => {
    const service = await installed()
    await placeModel(chatModel)
    await placeModel(otherModel)
    // Where the user has moved these models to.
    const moved = join(host.installRoot, 'moved')
    // Moves the embedding models alone. For other kinds `undefined` leaves the usual folder in
    // force.
    host.modelFolder = (kind) => (kind === 'embedding' ? moved : undefined)
    await placeModel(embeddingModel, {}, join(moved, 'llamaCPP'))

    await service.ensureBackendReadiness(chatModel, undefined, 4096, '--spec-default')
    const { baseUrl } = service
    const [first] = service.ownedPids()
    // Compared from the fifth argument on. The order counts: context size, the parameters passed
    // with the call, the usual flags, and the host at the end. For `--cache-ram` any whole number
    // will do.
    expect(service.llmServerArgs()!.slice(4)).toEqual([
      '--ctx-size',
      '4096',
      '--spec-default',
      '--gpu-layers',
      '999',
      '--log-prefix',
      '--jinja',
      '--no-mmap',
      '-fa',
      'on',
      '--cache-ram',
      expect.stringMatching(/^\d+$/),
      '--host',
      '127.0.0.1',
    ])
    expect((await fetch(`${baseUrl}/health`)).status).toBe(200)
    expect(service.currentStatus).toBe('running')

    // No context size is asked for this time, so the server that runs with 4096 fits and keeps its
    // process id. The embedding model gets a process beside it.
    await service.ensureBackendReadiness(chatModel, embeddingModel, undefined, '--spec-default')
    expect(service.ownedPids()).toContain(first)
    // Any web page and any other user of the computer can find the port, and has no key.
    const embeddings = `${service.getEmbeddingServerUrl()}/v1/embeddings`
    const ask = async (authorization: string) =>
      (await fetch(embeddings, { method: 'POST', body: '{"input":"x"}', headers: { authorization } })).status
    expect([await ask(''), await ask(`Bearer ${serverKeyFor(embeddings)}`)]).toEqual([401, 200])

    // Another model, and without `--spec-default`, does not fit the running server. The old
    // process has to be gone while the address stays, so whoever has kept `baseUrl` can go on
    // using it.
    await service.ensureBackendReadiness(otherModel, embeddingModel)
    expect(isRunning(first!)).toBe(false)
    expect(service.baseUrl).toBe(baseUrl)

    // Taken before the stop, since these are the processes that must have ended after it.
    const pids = service.ownedPids()
    expect(await service.stop()).toBe('stopped')
    expect(pids.filter(isRunning)).toEqual([])
    expect([service.getEmbeddingServerUrl(), service.llmServerArgs()]).toEqual([null, undefined])
  })

  test('what a model takes is told by its server, whatever it was started with', async () => {
    const service = await installed()
    await placeModel(chatModel, { trainedFor: 8192, takesTools: false })
    await placeModel(otherModel)
    await service.ensureBackendReadiness(chatModel, undefined, 32_768)
    await service.ensureBackendReadiness(otherModel, undefined, 32_768)
    // The server was asked for 32768 but its model was trained for 8192, and it is the server's
    // number that counts. The first model is still listed after the second has replaced it.
    expect(service.get_info()).toMatchObject({
      loadedModels: { [chatModel]: { contextWindow: 8192, takesTools: false }, [otherModel]: { takesTools: true } },
    })
  })

  test('a model that has got its projector since it was loaded learns to see', async () => {
    const service = await installed()
    await placeModel(chatModel)
    await service.ensureBackendReadiness(chatModel)
    // Lies in the model's own folder, so nobody has to name it. The next call has the same
    // arguments as the first and still must relaunch.
    const projector = await placeModel('maker/tiny-GGUF/mmproj-F16.gguf')
    await service.ensureBackendReadiness(chatModel)
    expect(service.llmServerArgs()!.slice(-2)).toEqual(['--mmproj', projector])
    const pids = service.ownedPids()
    // Now nothing has changed. A relaunch here would mean loading the model anew for every
    // question.
    await service.ensureBackendReadiness(chatModel)
    expect(service.ownedPids()).toEqual(pids)
  })

  test('a projector from another repository serves the model that names it, as soon as it is there', async () => {
    const service = await installed()
    await placeModel(chatModel)
    // A decoy in the model's own folder: the projector that the parameters name has to win over
    // the one that lies nearer.
    await placeModel('maker/tiny-GGUF/mmproj-of-another.gguf')
    const load = () =>
      service.ensureBackendReadiness(chatModel, undefined, 4096, '--spec-default --mmproj other/eyes/tiny.mmproj.gguf')
    // The named projector isn't there yet, and the model has to load without it.
    await load()
    const projector = await placeModel('other/eyes/tiny.mmproj.gguf')
    await load()
    const args = service.llmServerArgs()!
    // Positions 4 and 5 hold `--ctx-size 4096`, so the passed parameters begin at 6. `--mmproj`
    // occurs once, with a path: the id from the parameters was replaced, not joined by a second
    // flag.
    expect([args[6], args.filter((arg) => arg === '--mmproj').length, args.at(-1)]).toEqual([
      '--spec-default',
      1,
      projector,
    ])
  })

  test('projectors that lie there for other models keep no model from loading, and cost it one try', async () => {
    const service = await installed()
    // The fake takes a projector whose width equals that of the model, so neither 8192 nor 4096
    // goes with 2048.
    await placeModel(chatModel, { width: 2048 })
    await placeModel('maker/tiny-GGUF/mmproj-of-a-third.gguf', { width: 8192 })
    await placeModel('maker/tiny-GGUF/mmproj-of-another.gguf', { width: 4096 })
    await service.ensureBackendReadiness(chatModel)
    expect(service.llmServerArgs()).not.toContain('--mmproj')
    const pids = service.ownedPids()
    // The refused projectors still lie there. They must not be tried again, or each question would
    // cost a relaunch.
    await service.ensureBackendReadiness(chatModel)
    expect(service.ownedPids()).toEqual(pids)

    // The right one, under the same name.
    const projector = await placeModel('maker/tiny-GGUF/mmproj-of-another.gguf', { width: 2048 })
    await service.ensureBackendReadiness(chatModel)
    expect(service.llmServerArgs()).toContain(projector)
  })

  test('a projector that a model names and can’t use is tried once', async () => {
    const service = await installed()
    await placeModel(chatModel, { width: 2048 })
    await placeModel('other/eyes/tiny.mmproj.gguf', { width: 4096 })
    const load = async () => {
      await service.ensureBackendReadiness(chatModel, undefined, 4096, '--mmproj other/eyes/tiny.mmproj.gguf')
      return service.ownedPids()
    }
    // The left side is awaited before the right one begins, so this compares the processes after
    // the first load with those after the second.
    expect(await load()).toEqual(await load())
  })

  test('a model without the layers for drafting loads without it', async () => {
    const service = await installed()
    await placeModel(chatModel, { cantDraft: true })
    await service.ensureBackendReadiness(chatModel, undefined, undefined, '--spec-type draft-mtp --spec-draft-n-max 6')
    // Searches the whole command line, so the two flags must be gone together with `draft-mtp` and
    // `6`. A model path with these letters in it would fail the test as well.
    expect(service.llmServerArgs()!.join(' ')).not.toContain('spec')
  })

  test('a value that the server can’t use is named', async () => {
    const service = await installed()
    await placeModel(chatModel)
    await service.updateSettings({ serviceName: service.name, llamaCppParameters: '--threads nonsense' })
    // What is quoted is the flag with the server's own reason, where `stoi` is the C++ conversion
    // from text to a number. The word that the user typed is not in it.
    const value = 'llama.cpp doesn\'t take the startup parameter "--threads: stoi"'
    await expect(service.ensureBackendReadiness(chatModel)).rejects.toThrow(value)
  })

  test('a newer build that has dropped some of our flags is started without them', async () => {
    const service = await installed()
    await placeModel(chatModel, { unknownFlags: ['--no-mmap', '--cache-ram'] })
    await service.ensureBackendReadiness(chatModel)
    // `arrayContaining` with one pattern holds as soon as some argument matches it, so the
    // negation says that neither flag is left.
    expect(service.llmServerArgs()).not.toEqual(expect.arrayContaining([expect.stringMatching(/no-mmap|cache-ram/)]))
    // Those of the catalogue, too.
    await placeModel(otherModel, { unknownFlags: ['--its-own'] })
    // This flag comes with the call and not from the user's settings, which is why it may be
    // dropped silently. One that the user has typed is reported instead, as the next test shows.
    await service.ensureBackendReadiness(otherModel, undefined, undefined, '--its-own 3')
    expect(service.llmServerArgs()).not.toContain('--its-own')
  })

  test('a flag that the user has typed and the server doesn’t know is told', async () => {
    const service = await installed()
    await placeModel(chatModel, { unknownFlags: ['--threds'] })
    await placeModel(embeddingModel, { unknownFlags: ['--threds'] }, embeddingFolder())
    // The same parameters go to the chat server and to the embedding server, so both have to
    // refuse them by name.
    await service.updateSettings({ serviceName: service.name, llamaCppParameters: '--jinja --threds 2' })
    const refused = 'llama.cpp doesn\'t take the startup parameter "--threds"'
    await expect(service.ensureBackendReadiness(chatModel)).rejects.toThrow(refused)
    await expect(service.ensureEmbeddingServerReady(embeddingModel)).rejects.toThrow(refused)
  })

  test('a build that was too slow to list its graphics cards is asked again before the next model', async () => {
    const service = await installed()
    await placeModel(chatModel)
    const program = join(host.installRoot, 'LlamaCPP', 'llama-cpp', binary('llama-server'))
    // Without the file `detectDevices` takes its catch branch and returns `isCertain: false`, with
    // the automatic choice in the list. This uncertainty is what makes the next load ask again. If
    // the answer passed for certain, the list would still hold the automatic choice instead of
    // `Example GPU`.
    await rename(program, `${program}.busy`)
    await service.detectDevices()
    await rename(`${program}.busy`, program)
    await service.ensureBackendReadiness(chatModel)
    expect(service.devices.map(({ name }) => name)).toEqual(['Example GPU', 'CPU'])
  })

  test('a build that can’t list its graphics cards holds up no question while the model serves', async () => {
    const service = await installed()
    await placeModel(chatModel)
    await placeModel(embeddingModel, {}, embeddingFolder())
    // It crashes then.
    vi.stubEnv('FAKE_LLAMA', '{"devices":null}')
    onTestFinished(() => void vi.unstubAllEnvs())
    const timesAsked = async () => {
      await service.ensureBackendReadiness(chatModel, embeddingModel)
      // Counts the warning that `detectDevices` logs in its catch branch, so the number tells how
      // often the question has failed so far.
      return host.lines.filter((line) => line.startsWith('Failed to detect devices')).length
    }
    // The first load may ask and fail. The second finds its servers running and must not add
    // another attempt, so both counts are equal.
    expect(await timesAsked()).toBe(await timesAsked())
  })

  test('a server that says that it still loads is waited for, however long it takes', async () => {
    // 40 attempts at 50 ms make 2 seconds, less than the 2.5 seconds that the model loads. The
    // load succeeds only if answers that say "still loading" don't use up the attempts.
    const service = await installed({ delayMs: 50, maxAttempts: 40 })
    await placeModel(chatModel, { loadMs: 2500 })
    await expect(service.ensureBackendReadiness(chatModel)).resolves.toBeUndefined()
  })

  test('a port in a command line that the user copied doesn’t lead the server away', async () => {
    const service = await installed({ delayMs: 100, maxAttempts: 30 })
    await placeModel(chatModel)
    await service.updateSettings({ serviceName: service.name, llamaCppParameters: '--port 8080 --jinja --port=8081' })
    await service.ensureBackendReadiness(chatModel)
    // Both spellings of the port are gone, and `8080` with its flag. The user's parameters stand
    // in place of the usual flags, so nothing but `--jinja` is left between the first six
    // arguments and the host.
    expect(service.llmServerArgs()!.slice(6)).toEqual(['--jinja', '--host', '127.0.0.1'])
  })

  test('without a build no model is loaded, and the user learns what to do', async () => {
    await placeModel(chatModel)
    await expect(createService().ensureBackendReadiness(chatModel)).rejects.toThrow(
      'llama.cpp is not installed. Install it',
    )
  })

  test('a build that has vanished, as to a virus scanner, is offered for installation again', async () => {
    const service = await installed()
    await service.start()
    // It may still be listing its graphics cards.
    await withPatience(() => rm(join(host.installRoot, 'LlamaCPP', 'llama-cpp', binary('llama-server'))))
    await expect(service.ensureBackendReadiness(chatModel)).rejects.toThrow('llama.cpp is not installed')
    // The refusal alone would not be enough: the state has to be published too, so that whoever
    // shows it learns that the build is gone.
    expect(host.published.at(-1)).toMatchObject({
      status: 'notInstalled',
      isSetUp: false,
      llamaCppStandardArtifactReady: false,
    })
  })

  test('a server that died or hangs is replaced', async () => {
    const service = await installed({ delayMs: 100, aliveMs: 500 })
    await placeModel(chatModel)
    await placeModel(embeddingModel, {}, embeddingFolder())
    await service.ensureBackendReadiness(chatModel, embeddingModel)
    const [chat, embedding] = service.ownedPids()
    // The two fail in different ways. The killed server has exited, which can be seen from its
    // process. The halted one still exists and keeps its port, so nothing but an unanswered health
    // probe gives it away.
    process.kill(chat!, 'SIGKILL')
    process.kill(embedding!, 'SIGSTOP')
    // Not awaited yet, because the halted server has to be woken before it can end.
    const ready = service.ensureBackendReadiness(chatModel, embeddingModel)
    await expect.poll(() => host.lines.join()).toMatch(/embedding server on port \d+ failed health probe/)
    // So that it can end at once.
    process.kill(embedding!, 'SIGCONT')
    await ready
    expect(service.ownedPids().filter((pid) => pid === chat || pid === embedding)).toEqual([])
  })

  test('a model that is asked for during a stop waits for the memory of the one before', async () => {
    const service = await installed()
    await placeModel(chatModel)
    await service.ensureBackendReadiness(chatModel)
    const [before] = service.ownedPids()
    // A halted process doesn't act on a request to end until it is continued. That stretches the
    // stop, so the new load surely falls into it.
    process.kill(before!, 'SIGSTOP')
    void service.stop()
    const ready = service.ensureBackendReadiness(chatModel)
    setTimeout(() => process.kill(before!, 'SIGCONT'), 300)
    await ready
    const steps = host.lines.filter((line) => /^(Starting LLM|LLM server process exited)/.test(line))
    // The first words of the log lines give the order: start, exit, start. With the second start
    // before the exit, two models would be in memory at once.
    expect(steps.map((line) => line.split(' ', 1)[0])).toEqual(['Starting', 'LLM', 'Starting'])
    expect(service.currentStatus).toBe('running')
  })

  test('a stop ends a server that still loads, with everything it started, and the load fails', async () => {
    const service = await installed()
    // A minute is far longer than the test takes, so the stop surely meets a server that still
    // loads. The worker that it starts writes its process id to the log.
    await placeModel(chatModel, { loadMs: 60_000, grandchild: true })
    const load = service.ensureBackendReadiness(chatModel)
    // This model was never placed. It still has to fail with the message about the stop and not
    // with a missing file, which shows that a queued load doesn't begin after a stop.
    const queued = service.ensureBackendReadiness(otherModel)
    const workers = () => /worker (\d+)/.exec(host.lines.join('\n'))
    await expect.poll(workers).not.toBeNull()
    const grandchild = Number(workers()![1])
    const pids = [...service.ownedPids(), grandchild]

    // The expectations are attached together with the stop, because both loads may reject while it
    // is still under way, and a rejection without a handler would count as an error of its own.
    await Promise.all([
      service.stop(),
      expect(load).rejects.toThrow('Loading the model was stopped'),
      expect(queued).rejects.toThrow('Loading the model was stopped'),
    ])
    await expect.poll(() => pids.filter(isRunning)).toEqual([])
    expect(service.currentStatus).toBe('stopped')
  })

  test('a load that nobody wants any more ends, and leaves the others alone', async () => {
    const service = await installed()
    await placeModel(chatModel, { loadMs: 60_000 })
    await placeModel(otherModel)
    const unwanted = new AbortController()
    const load = service.ensureBackendReadiness(chatModel, undefined, undefined, undefined, unwanted.signal)
    const next = service.ensureBackendReadiness(otherModel)
    // Waits for the first server to run, so that the abort hits a load under way and not one that
    // is still queued.
    await expect.poll(() => service.ownedPids()).toHaveLength(1)
    unwanted.abort(new Error('Not needed'))
    // The load fails with the reason given to `abort`, not with the message of a stop.
    await expect(load).rejects.toThrow('Not needed')
    await next
    expect(service.llmServerArgs()?.join()).toContain('second.gguf')
  })

  // Contains the text that `awaitModel` looks for as `FULL_CARD`. Whether it counts as a failure
  // depends on the context size and on a flag for the GPU layers, so it appears below with both
  // outcomes.
  const fullCard =
    'llama_params_fit_impl: cannot meet free memory target of 1024 MiB, need to reduce device memory by 900 MiB'

  // No context size is passed, so the 8192 in the first message is the default. The full card has
  // to be reported from the line alone: its server would go on loading for a minute.
  test.each<[string, FakeLlamaBehaviour, string]>([
    [
      'too little memory',
      { fail: 'memory' },
      `Model failed to load: not enough memory to run "${chatModel}" with a context size of 8192. Try reducing the context size and load the model again.`,
    ],
    [
      'a card that the model would fill',
      { notes: [fullCard], loadMs: 60_000 },
      `Model failed to load: not enough memory to run "${chatModel}"`,
    ],
    [
      'an exit, with the last lines',
      { fail: 'exit' },
      `Model failed to load: the server for "${chatModel}" exited unexpectedly (code 1). This is often caused by running out of memory — try reducing the context size and load the model again.\n\nLast output from llama-server:\n`,
    ],
    [
      'a file that was cut off',
      { fail: 'damaged' },
      `the file of "${chatModel}" is damaged or incomplete. Delete the model and download it again.`,
    ],
    ['silence', { fail: 'hang' }, 'Server failed to start within 0.5 seconds'],
  ])('a failed load tells why: %s', async (_, behaviour, message) => {
    await installed()
    await placeModel(chatModel, behaviour)
    // The silent server gets 5 attempts at 100 ms, which are the 0.5 seconds in its message. The
    // other cases keep the usual limit.
    const service = createService({ delayMs: 100, ...(behaviour.fail === 'hang' && { maxAttempts: 5 }) })
    // Should the load succeed, `failure` is undefined and the next expectation fails.
    const failure = await service.ensureBackendReadiness(chatModel).catch((error: Error) => error.message)
    expect(failure).toContain(message)
    // The server's last line ends the message, so nothing may be appended after the output.
    if (behaviour.fail === 'exit') expect(failure).toMatch(/the device went away$/)
    // Asks the shared register by service name and not the service itself: a failed load must not
    // leave a process behind.
    expect(ownedPids('llamacpp-backend')).toEqual([])
  })

  test('a server that can do with less memory has loaded its model', async () => {
    const service = await installed()
    const notes = [
      'ggml_vulkan: Failed to allocate pinned memory (vk::Device::allocateMemory: ErrorOutOfDeviceMemory)',
      fullCard,
    ]
    // The first note contains `failed to allocate`, but `tellsMemoryFailure` passes over lines
    // about pinned memory. The full card is no failure here, either, since it counts only with a
    // context size and a GPU layer flag.
    await placeModel(embeddingModel, { notes, loadMs: 200 }, embeddingFolder())
    await expect(service.ensureEmbeddingServerReady(embeddingModel)).resolves.toBeUndefined()
    // Without the usual flags it chooses how much of the model goes onto the card.
    await service.updateSettings({ serviceName: 'llamacpp-backend', llamaCppParameters: '--jinja' })
    // With `--jinja` in place of the usual flags there is no `--gpu-layers`, so the same line
    // about the full card that fails a load above is now just a note.
    await placeModel(chatModel, { notes, loadMs: 200 })
    await expect(service.ensureBackendReadiness(chatModel)).resolves.toBeUndefined()
  })

  // These messages don't advise a smaller context size, as those for a chat model do. The `s` flag
  // in the second pattern lets the dot run across the line breaks of the quoted output.
  test.each<[FakeLlamaBehaviour['fail'], RegExp]>([
    ['memory', /^Model failed to load: not enough memory to run "maker.+embed\.gguf"\. Close other programs/],
    ['exit', /exited unexpectedly \(code 1\)\..+\n\nLast output from llama-server:\n.*the device went away$/s],
  ])('a model that searches documents tells as well why it failed: %s', async (fail, message) => {
    const service = await installed()
    await placeModel(embeddingModel, { fail }, embeddingFolder())
    await expect(service.ensureEmbeddingServerReady(embeddingModel)).rejects.toThrow(message)
  })

  test('finds models in the folder that the user configured, and none outside it', async () => {
    const folder = join(host.installRoot, 'elsewhere')
    host.modelFolder = (kind) => (kind === 'ggufLLM' ? folder : undefined)
    const service = await installed()
    await placeModel(chatModel, {}, folder)
    expect(service.hasModel(chatModel)).toBe(true)
    // Joined as a path, `a---b/../maker---tiny-GGUF/tiny.gguf` would lead to the model that was
    // just placed. The id is refused although the file exists, so it is the form of the id that
    // decides.
    await expect(service.ensureBackendReadiness('a/b/../maker---tiny-GGUF/tiny.gguf')).rejects.toThrow(
      'names no model file',
    )
    await expect(service.ensureBackendReadiness(otherModel)).rejects.toThrow(/^Model file not found: .+second\.gguf$/)
  })
})

describe('devices', () => {
  test('lists the GPUs and the CPU, and runs on the one that was chosen', async () => {
    const service = await installed()
    await service.detectDevices()
    expect(service.devices).toEqual([
      { id: '0', name: 'Example GPU', selected: true },
      { id: 'cpu', name: 'CPU', selected: false },
    ])
    // The choice is kept by id under the name of the service, which is where `detectDevices` looks
    // it up the next time.
    expect(host.settings.lastSelectedDevicePerBackend).toEqual({ 'llamacpp-backend': '0' })

    await placeModel(chatModel)
    await service.ensureBackendReadiness(chatModel)
    await service.selectDevice('cpu')
    await service.ensureBackendReadiness(chatModel)
    // The CPU means 0 layers on the card instead of 999. The model is the same as before, so the
    // changed device alone has to cause the relaunch.
    expect(service.llmServerArgs()!.slice(-4)).toEqual(['--gpu-layers', '0', '--host', '127.0.0.1'])
  })

  test.each([
    ['right after the start', false],
    ['while the devices are listed again', true],
  ])('a model that is asked for %s runs on the device that was chosen before', async (_, isAgain) => {
    const service = await installed()
    await placeModel(chatModel)
    if (isAgain) await service.detectDevices()
    // The choice stands in the settings alone. In the second case the list in memory still has the
    // graphics card selected and the new listing isn't awaited, so a load that trusted the old
    // list would get the wrong device.
    host.settings.lastSelectedDevicePerBackend = { 'llamacpp-backend': 'cpu' }
    if (isAgain) void service.detectDevices()
    await service.ensureBackendReadiness(chatModel)
    expect(service.llmServerArgs()!.slice(-4)).toEqual(['--gpu-layers', '0', '--host', '127.0.0.1'])
  })

  test('a computer without a graphics card has only its CPU', async () => {
    // An empty list is a certain answer, other than a failed question: `detectDevices` then
    // returns the CPU alone, already selected, without an automatic choice.
    vi.stubEnv('FAKE_LLAMA', JSON.stringify({ devices: ['(none)'] }))
    onTestFinished(() => void vi.unstubAllEnvs())
    const service = await installed()
    await service.detectDevices()
    expect(service.devices).toEqual([{ id: 'cpu', name: 'CPU', selected: true }])
  })

  test('offers the automatic choice and the CPU when nothing can be asked', async () => {
    // There is no executable, so `detectDevices` fails before it asks anything. The device chosen
    // earlier has to stay selected in the substitute list.
    const service = createService()
    host.settings.lastSelectedDevicePerBackend = { 'llamacpp-backend': 'cpu' }
    await service.detectDevices()
    expect(service.devices).toEqual([
      { id: '0', name: 'Auto select device', selected: false },
      { id: 'cpu', name: 'CPU', selected: true },
    ])
  })
})

test('a server that an earlier run left behind is ended, one of this run stays', async () => {
  const service = await installed()
  const model = await placeModel(chatModel)
  await service.ensureBackendReadiness(chatModel)
  const [server] = service.orphanSignatures()[0]!
  // The shell is gone at once, so the server has no parent that could be this process.
  const left = `setsid ${server} --model ${model} --port 0 >/dev/null 2>&1 & echo $!`
  const leftover = Number(execFileSync('sh', ['-c', left], { encoding: 'utf8' }))
  await expect.poll(() => isRunning(leftover)).toBe(true)
  const group = { name: service.name, signatures: service.orphanSignatures() }
  const isLeft = async () => {
    // Both servers match the same signature. The excluded process ids are the one thing that
    // spares the server of this run.
    await killStaleProcesses([group], { log: host.log, excludePids: service.ownedPids() })
    return isRunning(leftover)
  }
  await expect.poll(isLeft).toBe(false)
  expect(service.ownedPids().filter(isRunning)).toHaveLength(1)
})

test('a model loads only once what an earlier run left behind is gone', async () => {
  let running: number[] | undefined
  // Notes which servers run at the moment when the load waits for the leftovers. An empty list
  // means that none had been started; `undefined` would mean that nobody had waited.
  host.leftoversGone = async () => void (running = service.ownedPids())
  const service = await installed()
  await placeModel(chatModel)
  await service.ensureBackendReadiness(chatModel)
  expect(running).toEqual([])
})

test('uninstalling removes the builds and says so', async () => {
  const service = await installed()
  await service.uninstall()
  expect(existsSync(join(host.installRoot, 'LlamaCPP'))).toBe(false)
  expect(host.published.at(-1)).toMatchObject({ status: 'notInstalled', isSetUp: false })
  // Needs a check of its own, because `toMatchObject` ignores keys that it isn't told about.
  expect(host.published.at(-1)).not.toHaveProperty('installedVersion')
})
