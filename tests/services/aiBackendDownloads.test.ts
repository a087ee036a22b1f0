/*
 * Downloads models from a fake hub that can be told to stall, break, lie about sizes or slow down,
 * and checks the records, the files on the disk and the requests the hub saw. behave() and
 * beginAndHalt() set up the trouble, and collect() reads a download to its end. The hub is shared,
 * so its behaviour has to be put back after use. Tests that kill, cramp or hurry a service start
 * one of their own.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import { startHub, tokens, type FakeHub, type FileBehaviour } from '../fakes/hub/hub.ts'
import { readTree, temporaryFolder, writeTree } from '../fakes/tree.ts'
import { collect, startAiBackend, type AiBackend, type DownloadRecord } from './startAiBackend.ts'
import { withShared } from './startService.ts'

const name = 'maker/chat-GGUF/chat-Q4.gguf'
const size = 3_000_000
const done = [{ type: 'download_model_completed', repo_id: name }, { type: 'allComplete' }]

let hub: FakeHub
let service: AiBackend
let folder: string

beforeAll(async () => {
  hub = await startHub({
    'maker/chat-GGUF': { files: { 'chat-Q4.gguf': size, 'README.md': 'A model for all' } },
    'maker/slow': { files: { 'slow.bin': 60_000_000 } },
    'maker/large': { files: { 'large.bin': 30_000_000 } },
    'maker/scarce': { files: { 'scarce.bin': 64_000_000 } },
    'maker/small': { files: { 'small.bin': 'small' } },
    'maker/gated': { gated: true, files: { 'gated.bin': 2048 } },
    'maker/huge': { files: { 'huge.bin': 300_000_000 } },
    'openai/whisper-base': {
      files: {
        'model.safetensors': 'weights',
        'pytorch_model.bin': 'again',
        'flax_model.msgpack': 'and again',
        'tf_model.h5': 'and again',
        'merges.txt': 'words',
        'onnx/pytorch_model.bin': 'alone here',
      },
    },
    'maker/evil': { files: { 'fine.txt': 'fine', '../../evil.txt': 'evil' } },
  })
  service = await startAiBackend(hub.url)
})
afterAll(async () => {
  await service?.stop()
  hub?.stop()
})
beforeEach(() => {
  // The folder itself is not made yet, so tests can tell whether the service created it.
  folder = join(temporaryFolder(), 'models')
  // Emptied in place, because the hub goes on adding to this same array.
  hub.requests.length = 0
})

const model = (repo_id = name) => ({ repo_id, type: 'ggufLLM', backend: 'llama_cpp', model_path: folder })
const file = () => join(folder, 'maker---chat-GGUF', 'chat-Q4.gguf')
const isWhole = () => readFileSync(file()).equals(hub.content(name))
/**
 * File contents come from the server "storage"; undefined in the list is a request without a
 * range, for the whole file.
 */
const ranges = () => hub.requests.filter(({ server }) => server === 'storage').map(({ range }) => range)
/**
 * Needs a download that has begun and not completed: its data lies in a workspace folder such as
 * 0123456789abcdef_tmp, in a file ending in .part. Without one, the call throws.
 */
const partialFile = () => {
  const [workspace] = readdirSync(folder).filter((entry) => /^[0-9a-f]{16}_tmp$/.test(entry))
  return join(
    folder,
    workspace!,
    readdirSync(join(folder, workspace!)).find((entry) => entry.endsWith('.part'))!,
  )
}
const stop = () => service.call('/api/stopDownloadModel')

/** Lets the file misbehave until the test ends. */
function behave(behaviour: FileBehaviour) {
  hub.behave(name, behaviour)
  onTestFinished(() => hub.behave(name))
}

/** Starts a download that comes to a halt after a third; gives its further records. */
async function beginAndHalt(from = service, wanted = model()): Promise<AsyncGenerator<DownloadRecord>> {
  // 1,000,000 of 3,000,000 bytes are 33.33 percent; with the README of 15 bytes that a whole
  // repository adds, rounding gives the same.
  hub.behave(name, { stallAt: size / 3 })
  const records = from.download([wanted])
  let percent: unknown
  while (percent !== 33.33) percent = (await records.next()).value!.percent
  // Taken back while the connection still hangs, so the next request for the file gets its bytes.
  hub.behave(name)
  return records
}

describe('goes on where it stopped', () => {
  test('when the connection breaks', async () => {
    behave({ breakAt: [100_000, 1_200_000] })
    expect(await collect(service.download([model()]))).toEqual(done)
    expect([ranges(), isWhole()]).toEqual([[undefined, 'bytes=100000-', 'bytes=1200000-'], true])
  })

  test('when nothing comes any more, as after the machine has slept', async () => {
    const impatient = await startAiBackend(hub.url, { env: { HF_HUB_DOWNLOAD_TIMEOUT: '0.5' } })
    onTestFinished(impatient.stop)
    const records = await beginAndHalt(impatient)
    expect(await collect(records)).toEqual(done)
    expect([ranges(), isWhole()]).toEqual([[undefined, 'bytes=1000000-'], true])
  })

  test('when the service was killed; until then the repository counts as missing, even with files here', async () => {
    writeTree(folder, { 'maker---chat-GGUF/README.md': 'A model for all' })
    const repository = model('maker/chat-GGUF')
    const killed = await startAiBackend(hub.url)
    await beginAndHalt(killed, repository)
    // SIGKILL leaves no time to tidy up, so the second service has just what is on the disk to go
    // on from. Waiting for the exit keeps the two from working in the folder together.
    process.kill(killed.pid, 'SIGKILL')
    await killed.exited
    const check = await service.call('/api/checkModelAlreadyLoaded', { data: [model(), repository] })
    expect(await check.json()).toMatchObject({ data: [{ already_loaded: false }, { already_loaded: false }] })
    expect(await collect(service.download([repository]))).toHaveLength(2)
    expect(hub.requests.filter(({ path }) => path.endsWith('README.md'))).toEqual([])
    expect([ranges(), isWhole()]).toEqual([[undefined, 'bytes=1000000-'], true])
    expect(readdirSync(folder)).toEqual(['maker---chat-GGUF'])
  })

  test('when the network had a sign-in page in the place of the file', async () => {
    const impatient = await startAiBackend(hub.url, { env: { ZMBX_HUB_PATIENCE: '0' } })
    onTestFinished(impatient.stop)
    // The first third comes from the shared service and stays on the disk; the impatient one then
    // meets the page. That the last request still begins at byte 1,000,000 shows that nothing of
    // the page was added to the partial file.
    await beginAndHalt()
    await stop()
    behave({ page: '<h1>Welcome to our hotel</h1>' })
    expect(await collect(impatient.download([model()]))).toMatchObject([
      { err_type: 'download_exception', message: expect.stringContaining('sign-in') as string },
    ])
    hub.behave(name)
    expect(await collect(service.download([model()]))).toEqual(done)
    expect([ranges().at(-1), isWhole()]).toEqual(['bytes=1000000-', true])
  })

  test.each<[string, () => void]>([
    ['the server can not', () => behave({ ignoresRange: true })],
    ['what lay here is damaged', () => writeFileSync(partialFile(), 'x'.repeat(1000))],
  ])('but begins anew when %s', async (_, spoil) => {
    const records = await beginAndHalt()
    await stop()
    spoil()
    // The order in the list matters: the stopped download is read to its end, which brings no more
    // records, before the new one starts, and the file is compared last.
    expect([await collect(records), await collect(service.download([model()])), isWhole()]).toEqual([[], done, true])
  })
})

describe('a large file comes over several connections', () => {
  const large = 'maker/large/large.bin'
  const largeFile = () => readFileSync(join(folder, 'maker---large', 'large.bin')).equals(hub.content(large))
  // Adds up the bytes that the ranges cover, both ends included: "bytes=0-9" counts 10, and
  // "bytes=29000000-" runs to the last byte 29,999,999 and counts 1,000,000. Requests without a
  // range count nothing.
  const bytesAsked = () =>
    ranges().reduce((sum, range) => {
      const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? []
      return from ? sum + (Number(to || 29_999_999) + 1 - Number(from)) : sum
    }, 0)
  afterEach(() => hub.behave(large))

  test('together as fast as they are, and goes on in every place where it was killed', async () => {
    hub.behave(large, { bytesPerSecond: 10_000_000 })
    const killed = await startAiBackend(hub.url)
    const records = killed.download([model(large)])
    while (!(Number((await records.next()).value!.percent) > 50));
    process.kill(killed.pid, 'SIGKILL')
    await killed.exited
    hub.requests.length = 0
    expect(await collect(service.download([model(large)]))).toHaveLength(2)
    // With more than half here, less than 15,000,000 bytes are missing. The limit leaves 1,000,000
    // for pieces that were on their way when the process died.
    expect([largeFile(), bytesAsked() < 16_000_000, readdirSync(folder)]).toEqual([true, true, ['maker---large']])
  })

  // The connections get into each other's way only now and then.
  test.each<[string, FileBehaviour, number]>([
    ['the server only sends whole files', { ignoresRange: true }, 9],
    ['they break again and again', { breakAt: [1_000_000, 9_000_000, 10_000_000, 20_000_000] }, 0],
    ['it wants fewer of them', { connections: 2, bytesPerSecond: 40_000_000 }, 0],
  ])('also when %s', async (_, behaviour, again) => {
    hub.behave(large, behaviour)
    // The third column counts the further rounds: 9 makes ten downloads, 0 makes one. The folder
    // is removed after each, or the next would find the model already there.
    for (let round = 0; round <= again; round += 1) {
      const records = await collect(service.download([model(large)]))
      expect(records).toEqual([{ ...done[0], repo_id: large }, done[1]])
      expect(largeFile()).toBe(true)
      rmSync(join(folder, 'maker---large'), { recursive: true })
    }
  })
})

test('a hub that takes only two connections brings as much as two do', async () => {
  hub.behave('maker/scarce/scarce.bin', { connections: 2, bytesPerSecond: 20_000_000 })
  const begun = performance.now()
  expect(await collect(service.download([model('maker/scarce')]))).toHaveLength(2)
  expect(performance.now() - begun).toBeLessThan(5000)
})

test('a hub that took only two connections for a moment soon gets more again', async () => {
  const huge = 'maker/huge/huge.bin'
  const behaviour = { bytesPerSecond: 2_000_000, delay: 100 }
  onTestFinished(() => hub.behave(huge))
  hub.behave(huge, { ...behaviour, connections: 2 })
  const records = service.download([model('maker/huge')])
  while (!(Number((await records.next()).value!.percent) > 1));
  // The limit is lifted in the middle of the download. The hub lists a file once for every
  // connection that carries it, so more than 3 entries can't come from the two that were allowed
  // before.
  hub.behave(huge, behaviour)
  await expect.poll(() => hub.sending.filter((file) => file === huge).length).toBeGreaterThan(3)
  await stop()
})

describe('a stop', () => {
  const slow = 'maker/slow/slow.bin'
  const hasEnded = () => expect.poll(() => hub.sending).not.toContain(slow)

  beforeAll(() => hub.behave(slow, { bytesPerSecond: 1_000_000 }))

  test('ends the running download at once, and nothing is written any more', async () => {
    const records = service.download([model(slow)])
    let percent: unknown = 0
    while (percent === 0) percent = (await records.next()).value!.percent
    await stop()
    const written = statSync(partialFile()).size
    expect(await collect(records)).toEqual([])
    await hasEnded()
    expect(statSync(partialFile()).size).toBe(written)
  })

  test('is not needed when the caller hangs up, or asks for something else', async () => {
    const arrivesAtTheHub = async (requests: number) => {
      const records = service.download([model(slow)])
      await records.next()
      await expect.poll(ranges).toHaveLength(requests)
      return records
    }
    // A download of this file opens eight connections. The count goes on from the first, so the
    // second is under way at 16, and the first must then end without a further record.
    const first = await arrivesAtTheHub(8)
    const second = await arrivesAtTheHub(16)
    expect(await collect(first)).toEqual([])
    await second.return(undefined)
    await hasEnded()
  })
})

test('fails at once when a file only comes in one piece, and always breaks on the way', async () => {
  // Each attempt has to start at byte 0 and breaks at 1,000,000 of 3,000,000, so none can get
  // further than the last.
  behave({ ignoresRange: true, breakAt: Array<number>(20).fill(1_000_000) })
  expect(await collect(service.download([model()]))).toMatchObject([
    { err_type: 'download_exception', message: expect.stringContaining('breaks each time') as string },
  ])
})

test('fails, and can go on later, when the hub stays away', async () => {
  const impatient = await startAiBackend(hub.url, { env: { ZMBX_HUB_PATIENCE: '0' } })
  onTestFinished(impatient.stop)
  behave({ status: 503 })
  expect(await collect(impatient.download([model()]))).toMatchObject([
    { type: 'error', err_type: 'download_exception', message: '127.0.0.1 answered with status 503' },
  ])
  // A patience of 0 still allows one more attempt.
  expect(ranges()).toHaveLength(2)
})

describe('never takes for a model', () => {
  test.each<[string, FileBehaviour]>([
    ['damaged content', { damaged: true }],
    ['a file that is smaller than announced', { announcedSize: size + 1 }],
    ['a file that is larger than announced', { announcedSize: size - 1 }],
  ])('%s', async (_, behaviour) => {
    behave(behaviour)
    expect(await collect(service.download([model()]))).toMatchObject([
      { type: 'error', err_type: 'download_exception' },
    ])
    expect(existsSync(file())).toBe(false)
    hub.behave(name)
    expect([await collect(service.download([model()])), isWhole()]).toEqual([done, true])
  })
})

test('weights come once, not for every program that could read them', async () => {
  await collect(service.download([{ ...model('openai/whisper-base'), type: 'STT', backend: 'karvex' }]))
  // In the top folder the safetensors file wins over the three other formats. The
  // pytorch_model.bin under onnx stays, because no safetensors file lies beside it.
  expect(Object.keys(readTree(join(folder, 'openai---whisper-base'))).toSorted()).toEqual([
    'merges.txt',
    'model.safetensors',
    'onnx/pytorch_model.bin',
  ])
})

test('shows its token to the hub alone', async () => {
  const gated = model('maker/gated')
  expect(await collect(service.download([gated], tokens.stranger))).toMatchObject([
    { err_type: 'repositories_not_found' },
  ])
  expect(await collect(service.download([gated], tokens.member))).toHaveLength(2)
  const seen = hub.requests.slice(-3).map(({ server, authorization }) => [server, authorization])
  expect(seen).toEqual([
    ['hub', 'Bearer hf_member'],
    ['hub', 'Bearer hf_member'],
    ['storage', undefined],
  ])
})

test.each([
  ['a name that leaves the folder', { repo_id: 'maker/../../evil' }, '"maker/../../evil" can not be used as a path'],
  ['a name for another drive', { repo_id: 'maker/C:/evil' }, '"maker/C:/evil" can not be used as a path'],
  ['a repository whose files leave it', { repo_id: 'maker/evil' }, '"../../evil.txt" can not be used as a path'],
  ['no folder', { model_path: '' }, 'No folder is set for models of the kind "ggufLLM"'],
  ['a folder that hangs on where the service runs', { model_path: 'models' }, expect.stringContaining('No folder')],
])('refuses %s', async (_, change, message: unknown) => {
  expect(await collect(service.download([{ ...model(), ...change }]))).toEqual([
    { type: 'error', err_type: 'runtime_error', message },
  ])
  // The parent is still empty, so neither the models folder nor a stray file was made; even the
  // harmless fine.txt of maker/evil is not fetched.
  expect(readdirSync(join(folder, '..'))).toEqual([])
})

describe('a full disk', () => {
  test('is told before anything is downloaded', async () => {
    behave({ announcedSize: 2 ** 60 })
    // The needed room is added up over the whole list first: the 5 bytes of maker/small would fit,
    // yet nothing of it is fetched. 2^60 bytes are 1.00E.
    expect(await collect(service.download([model('maker/small'), model()]))).toEqual([
      {
        type: 'error',
        err_type: 'not_enough_disk_space',
        message: `There is not enough room in ${folder}`,
        requires_space: '1.00E',
        free_space: expect.stringMatching(/^\d+\.\d\d[MGT]$/) as string,
      },
    ])
    expect(existsSync(folder)).toBe(false)
  })

  const ownDisk = ['unshare', '--user', '--map-root-user', '--mount']
  // Not every system lets a user make namespaces, so a trial run with "true" decides whether this
  // test runs.
  test.runIf(spawnSync(ownDisk[0]!, [...ownDisk.slice(1), 'true']).status === 0)(
    'is told when it fills up',
    async () => {
      mkdirSync(folder)
      // The folder becomes $0 and the service's command "$@". exec keeps the process number, so
      // cramped.pid is the service itself and not the shell.
      const mount = ['sh', '-c', 'mount -t tmpfs -o size=4m none "$0" && exec "$@"', folder]
      const cramped = await startAiBackend(hub.url, {
        env: { HF_HUB_DOWNLOAD_TIMEOUT: '0.5' },
        runner: [...ownDisk, ...mount],
      })
      onTestFinished(cramped.stop)
      const records = await beginAndHalt(cramped)
      // The small disk is mounted for the service alone; the test sees an empty folder at that
      // path and has to go in through the service's root under /proc.
      const filler = `/proc/${cramped.pid}/root${folder}/filler`
      // Of 4,194,304 bytes, 1,000,000 hold the first third and 2,500,000 the filler, so the
      // missing 2,000,000 find no room. Without the filler, the whole file fits.
      writeFileSync(filler, Buffer.alloc(2_500_000))
      expect(await collect(records)).toMatchObject([{ err_type: 'not_enough_disk_space', free_space: '0B' }])
      rmSync(filler)
      expect(await collect(cramped.download([model()]))).toEqual(done)
    },
  )
})

test.runIf(process.platform !== 'win32')('tells that a drive takes no files of that size, as many do', async () => {
  // 2000 blocks of 512 bytes, or of 1024 in some shells, are at most 2,048,000 bytes, less than
  // the file has. The last "sh" is $0, so that "$@" begins with the service's command.
  const runner = ['sh', '-c', 'ulimit -f 2000; exec "$@"', 'sh']
  const limited = await startAiBackend(hub.url, { runner })
  onTestFinished(limited.stop)
  expect(await collect(limited.download([model()]))).toEqual([
    { type: 'error', err_type: 'runtime_error', message: `File too large: ${folder}` },
  ])
})

test('reports a slow download at most ten times a second, and never the same percent twice', async () => {
  behave({ bytesPerSecond: 4_000_000 })
  const begun = performance.now()
  const percents: unknown[] = []
  for await (const { type, percent, ...rest } of service.download([model()])) {
    if (type !== 'download_model_progress') continue
    percents.push(percent)
    expect(rest).toEqual({
      repo_id: name,
      download_size: expect.stringMatching(/^[\d.]+[BKM]$/) as string,
      total_size: '2.86M',
      speed: expect.stringMatching(/^[\d.]+[BKM]\/s$/) as string,
    })
  }
  // Equal to its own sorted set means that no value came twice and none was lower than the one
  // before.
  expect(percents).toEqual([...new Set(percents)].sort((a, b) => Number(a) - Number(b)))
  expect(percents.length).toBeGreaterThan(3)
  // For a download of 750 ms the limit is 9.5, so at most 9 records.
  expect(percents.length).toBeLessThan((performance.now() - begun) / 100 + 2)
})

test.runIf(process.platform === 'linux')('needs no more memory for a large model', async () => {
  const fresh = await startAiBackend(hub.url)
  onTestFinished(fresh.stop)
  const peak = () => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${fresh.pid}/status`, 'utf8'))![1])
  // A first, small download brings in what any download needs, so that the first measurement
  // already contains it. The allowed 100,000 kB are about a third of the large model's 300,000,000
  // bytes.
  await collect(fresh.download([model()]))
  const before = peak()
  expect(await collect(fresh.download([model('maker/huge')]))).toHaveLength(2)
  // Each of its connections has some pieces in hand, more of them on a busy machine.
  expect(peak() - before).toBeLessThan(100_000)
})

test('a virus scanner that holds each new file for a moment breaks no download, and leaves nothing behind', async () => {
  // Python loads sitecustomize by itself at its start. It makes the first attempt fail to delete,
  // replace or remove a path in the workspace, and to open an existing file there for writing; the
  // second attempt passes. Reading is let through, since "rb" stripped of the letters r and b
  // leaves nothing.
  const scanner = writeTree(temporaryFolder(), {
    'sitecustomize.py': `
import builtins, io, os
let_go = set()
def held(work):
    def once(path, *args, **options):
        is_changed = work is not builtin_open or os.path.exists(path) and args and args[0].strip('rb')
        if '_tmp' in str(path) and is_changed and (work, str(path)) not in let_go:
            let_go.add((work, str(path)))
            raise PermissionError('held')
        return work(path, *args, **options)
    return once
builtin_open = open
os.unlink, os.replace, os.rmdir = map(held, (os.unlink, os.replace, os.rmdir))
builtins.open = io.open = held(open)`,
  })
  const watched = await startAiBackend(hub.url, { env: { PYTHONPATH: scanner } })
  onTestFinished(watched.stop)
  const repository = model('maker/chat-GGUF')
  // Stopping halfway leaves a partial file, so that the next download has to open an existing file
  // for writing.
  await beginAndHalt(watched, repository)
  await watched.call('/api/stopDownloadModel')
  expect(await collect(watched.download([repository]))).toHaveLength(2)
  expect(readTree(folder)).toMatchObject({ 'maker---chat-GGUF/README.md': 'A model for all' })
  expect(readdirSync(folder)).toEqual(['maker---chat-GGUF'])
})

test('what Windows refuses while a virus scanner looks through it is tried again, for some seconds', () => {
  // The work fails until enough pauses were asked for, and pauses.append stands in for sleeping,
  // so the test does not wait.
  const program = `
from patience import patiently
for refusals in 2, 99:
    pauses = []
    def work():
        if len(pauses) < refusals: raise PermissionError('held')
    try:
        patiently(work, pauses.append)
        print('done', *pauses)
    except PermissionError as error:
        print(error, *pauses)`
  const { stdout } = spawnSync('python3', ['-B', '-c', program], { env: withShared, encoding: 'utf8' })
  // Two refusals cost two pauses, the second twice as long. With 99, the error gets through after
  // six pauses of 3.15 seconds in all. The last, empty entry comes from the closing line break.
  expect(stdout.split(/\r?\n/)).toEqual(['done 0.05 0.1', 'held 0.05 0.1 0.2 0.4 0.8 1.6', ''])
})
