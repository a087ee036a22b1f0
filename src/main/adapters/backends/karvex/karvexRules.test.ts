/** The rules behind the model server's installation and launch, for every system that they know. */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ksrvArchive } from '../../../../../tests/fakes/llama-server/ksrv.ts'
import { startReleaseServer } from '../../../../../tests/fakes/releaseServer.ts'
import { temporaryFolder } from '../../../../../tests/fakes/tree.ts'
import { requireSecureAddress } from '../../install/outsideAddresses.ts'
import { devicesInLine, selectDevice } from './devices.ts'
import { buildKsrvCandidates, downloadKsrv, parseUbuntuMajor, ubuntuDistroTargets } from './downloads.ts'
import { detectionEnvironment, ksrvEnvironment } from './environment.ts'
import { parseLinkerCache, parseMissingLibraries, shippedLibrary, systemLibrary } from './missingLibraries.ts'
import { serverArguments, type ServerKind, type ServerWish } from './serverKinds.ts'

// The order is part of the result: `toEqual` compares the lists position by position, so a change
// in which address comes first fails here.
test('addresses of a release, the likeliest first', () => {
  const release = {
    version: '1.2.3',
    releaseTag: 'abc123',
    storage: 'https://store',
    releases: 'https://code/releases',
  }
  const packages = 'https://store/repositories/karvex_model_server/packages'
  // With a tag the folder is `weekly/<version>.<tag>`. Windows gets two addresses in it, and the
  // second drops the version from the file name.
  expect(buildKsrvCandidates({ ...release, platform: 'win32', distros: [] })).toEqual([
    `${packages}/weekly/1.2.3.abc123/ksrv_windows_1.2.3_python_on.zip`,
    `${packages}/weekly/1.2.3.abc123/ksrv_windows_python_on.zip`,
  ])
  // Two builds make six addresses, and the first three all name ubuntu26: every place for the
  // first build comes before ubuntu24. Of the other three only the number is checked.
  const linux = buildKsrvCandidates({ ...release, platform: 'linux', distros: ['ubuntu26', 'ubuntu24'] })
  expect(linux).toHaveLength(6)
  expect(linux.slice(0, 3)).toEqual([
    'https://code/releases/v1.2.3/ksrv_ubuntu26_1.2.3_python_on.tar.gz',
    `${packages}/weekly/1.2.3.abc123/ksrv_ubuntu26_1.2.3_python_on.tar.gz`,
    `${packages}/1.2.3/ksrv_ubuntu26_1.2.3_python_on.tar.gz`,
  ])
  // Without a tag the `weekly` folder falls away. The slash in the version has to become `%2F`, so
  // that `../evil` stays one segment of the path and doesn't climb out of `packages`.
  const untagged = { ...release, releaseTag: undefined, version: '../evil' }
  const [first] = buildKsrvCandidates({ ...untagged, platform: 'win32', distros: [] })
  expect(first).toBe(`${packages}/..%2Fevil/ksrv_windows_..%2Fevil_python_on.zip`)
})

test.each([
  ['NAME="Ubuntu"\nVERSION_ID="22.04"', ['ubuntu24']],
  ['VERSION_ID=26', ['ubuntu26', 'ubuntu24']],
  ['NAME="Other"', ['ubuntu24']],
  [undefined, ['ubuntu24']],
])('the build for %j', (osRelease, targets) => {
  // The version counts with or without quotes. 22 is older than any build and gets ubuntu24, 26
  // gets its own build first and ubuntu24 after it, and a file that is absent or names no version
  // ends at ubuntu24 too.
  expect(ubuntuDistroTargets(parseUbuntuMajor(osRelease))).toEqual(targets)
})

test('an archive with another checksum than the pinned one is refused and removed', async () => {
  const packed = ksrvArchive()
  const server = await startReleaseServer(packed)
  onTestFinished(() => server.stop())
  // The variable belongs to the whole process, so it is put back when the test ends, whether it
  // passed or not.
  vi.stubEnv('ZMBX_MODEL_SERVER_STORAGE', server.url)
  onTestFinished(() => void vi.unstubAllEnvs())
  const archive = join(temporaryFolder(), 'ksrv.tar.gz')
  const log = { info: () => {}, warn: () => {}, error: () => {} }
  const download = (sha256: string) => {
    // No platform is passed to the download, so the build depends on the machine that runs the
    // test. Each name that may be chosen therefore gets the same checksum.
    const builds = ['ubuntu24_1.0_python_on.tar.gz', 'ubuntu26_1.0_python_on.tar.gz', 'windows_1.0_python_on.zip']
    const pins = Object.fromEntries(builds.map((build) => [`ksrv_${build}`, sha256]))
    return downloadKsrv({ release: { version: '1.0' }, archive, log, source: 'test', pins })
  }
  await expect(download('0'.repeat(64))).rejects.toThrow('sha256 is')
  // The refusal must also leave no file at the path. That gives the last check its meaning: the
  // archive found there can only come from the second download.
  expect(existsSync(archive)).toBe(false)
  // The checksum is taken from the very bytes that the fake server hands out, so the same download
  // now goes through.
  await download(createHash('sha256').update(packed).digest('hex'))
  expect(existsSync(archive)).toBe(true)
  expect(() => requireSecureAddress('http://store.example/ksrv.zip')).toThrow('only https')
})

/**
 * Settings of another Python, as a shell with an active environment would pass them on. The
 * expectations below show that the three Python variables vanish, `PATH` is filtered, and
 * `LD_LIBRARY_PATH` stays, but last.
 */
const foreign = {
  VIRTUAL_ENV: '/x/env',
  PYTHONHOME: '/other',
  PYTHONPATH: '/other/lib',
  PATH: '/home/u/proj/.venv/bin:/opt/venv/Scripts:/opt/venvs/bin:/home/u/.venv/bin/extra:/x/env/bin:/usr/bin',
  LD_LIBRARY_PATH: '/opt/lib',
}
/**
 * Three of the six folders remain. `.venv/bin`, `venv/Scripts` and the `bin` of `VIRTUAL_ENV` go;
 * `/opt/venvs/bin` stays because `venvs` is another name, and `.venv/bin/extra` because the path
 * goes on after `bin`.
 */
const CLEAN_PATH = '/opt/venvs/bin:/home/u/.venv/bin/extra:/usr/bin'

test('on Linux the server gets its own libraries and Python, and nothing of another one', () => {
  const surroundings = { platform: 'linux' as const, tree: '/k', inherited: foreign, libraryFolders: [] }
  // Nothing exists in the tree here, so neither `PYTHONHOME` nor `PYTHONPATH` may appear, not even
  // with the foreign values.
  expect(ksrvEnvironment({ ...surroundings, exists: () => false })).toEqual({
    KSRV_DIR: '/k',
    PATH: `/k/bin:/k:${CLEAN_PATH}`,
    LANG: 'C.UTF-8',
    LC_ALL: 'C.UTF-8',
    LD_LIBRARY_PATH: '/k/lib:/opt/lib',
  })
  const inherited = { LANG: 'de_DE.UTF-8' }
  const managed = { pythonHome: '/r/py312', libraryFolders: ['/r/py312/lib'], inherited }
  // `managed` is spread after `surroundings`, so its `inherited` replaces the foreign one.
  // `LC_ALL` then follows the inherited `LANG`, and with no inherited library path the list ends
  // at the Python's own folder, without a trailing colon.
  expect(ksrvEnvironment({ ...surroundings, ...managed, exists: (path) => path === '/k/lib/python' })).toMatchObject({
    PYTHONHOME: '/r/py312',
    PYTHONPATH: '/k/lib/python',
    LC_ALL: 'de_DE.UTF-8',
    LD_LIBRARY_PATH: '/k/lib:/r/py312/lib',
  })
  // The search for devices runs in the given environment: its `bin` comes first, and `VIRTUAL_ENV`
  // is set to it instead of the foreign value.
  expect(detectionEnvironment({ platform: 'linux', inherited: foreign, venv: '/v' })).toEqual({
    VIRTUAL_ENV: '/v',
    PATH: `/v/bin:${CLEAN_PATH}`,
    LANG: 'C.UTF-8',
    LC_ALL: 'C.UTF-8',
    LD_LIBRARY_PATH: '/usr/lib/x86_64-linux-gnu:/opt/lib',
  })
})

test('on Windows there is one search path, whatever the case of its name', () => {
  // Windows ignores case in these names but a plain object doesn't, so `Path` beside `PATH` would
  // be two entries. The exact comparison proves that only one is left, and that `pythonhome` gave
  // way to the server's own.
  const inherited = { Path: 'C:\\u\\.venv\\Scripts;C:\\Windows', pythonhome: 'C:\\other' }
  expect(
    ksrvEnvironment({ platform: 'win32', inherited, tree: 'C:\\k', exists: () => true, libraryFolders: [] }),
  ).toEqual({
    KSRV_DIR: 'C:\\k',
    PYTHONHOME: 'C:\\k\\python',
    ESPEAK_DATA_PATH: 'C:\\k\\espeak-ng-data',
    PATH: 'C:\\k;C:\\k\\python;C:\\k\\python\\Scripts;C:\\Windows',
  })
})

test('a missing library is replaced by the nearest one', () => {
  // The same library is listed twice, once after a tab and once after a space, and must come out
  // once; the one that was found is left out.
  const listed = '\tlibxml2.so.2 => not found\n\tlibc.so.6 => /lib/libc.so.6 (0x1)\n libxml2.so.2 => not found\n'
  expect(parseMissingLibraries(listed)).toEqual(['libxml2.so.2'])
  // `libfoobar` has the longest name but doesn't begin with `libfoo.so`. Of the two that do, the
  // longer wins, 20 characters against 14, as the full file rather than a shortened link.
  expect(
    shippedLibrary('libfoo.so.2610', ['libfoo.so.2026', 'libfoo.so.2026.1.0.0', 'libfoobar.so.1.2.3.4.5.6', 'x']),
  ).toBe('libfoo.so.2026.1.0.0')
  const cache = parseLinkerCache(
    '2 libs found\n\tlibxml2.so.16 (libc6,x86-64) => /lib/libxml2.so.16\n\tlibpython3.14.so.1.0 (libc6) => /lib/py314\n',
  )
  const find = (name: string) => systemLibrary(name, cache, () => true)
  // An exact name carries no risk. `libxml2.so.2` finds only another version after `.so`, which is
  // risky. `libpython3.12` is shortened to `libpython3`, which `libpython3.14` matches, and that
  // counts as no risk.
  expect(find('libxml2.so.16')).toEqual({ path: '/lib/libxml2.so.16', isRisky: false })
  expect(find('libxml2.so.2')).toEqual({ path: '/lib/libxml2.so.16', isRisky: true })
  expect(find('libpython3.12.so.1.0')).toEqual({ path: '/lib/py314', isRisky: false })
  expect(find('libnone.so.1')).toBeUndefined()
})

test.each<[string | undefined, string[], string]>([
  ['GPU.1', ['GPU.0'], 'GPU.1'],
  ['AUTO', ['GPU.0'], 'AUTO'],
  ['GPU.7', ['GPU.7'], 'AUTO'],
  [undefined, ['NPU', 'CPU', 'GPU'], 'CPU'],
  [undefined, ['GPU'], 'GPU.0'],
])('stored %j, else %j: %s', (stored, priorities, selected) => {
  // The line offers CPU, GPU.0 and GPU.1. A stored GPU.7 isn't among them, nor is its priority, so
  // AUTO remains; the priority `GPU` takes the first card, GPU.0.
  const devices = devicesInLine('I Available devices for Karvex: CPU, GPU.0, GPU.1')!.map((id) => ({ id, name: id }))
  // Arrays must agree in length here too, so this also proves that exactly one device is selected.
  expect(selectDevice(devices, stored, priorities).filter((device) => device.selected)).toMatchObject([
    { id: selected },
  ])
})

const bound = '--rest_bind_address 127.0.0.1 --rest_port 1'
// Each row changes only what matters to its kind. In the second, a context of 32768 comes out as a
// prompt length of 8192, and without a tool parser of its own the model gets `hermes3`.
test.each<[ServerKind, Partial<ServerWish>, string]>([
  [
    'llm',
    { draftModelPath: '.', toolParser: 'gemma4' },
    `${bound} --rest_workers 4 --source_model o---m --model_repository_path /r --target_device GPU --task text_generation --tool_parser gemma4 --reasoning_parser qwen3 --cache_dir cache --draft_model_path . --enable_prefix_caching false`,
  ],
  [
    'llm',
    { device: 'NPU', contextSize: 32768, kvCachePrecision: 'u4' },
    `${bound} --rest_workers 4 --source_model o---m --model_repository_path /r --target_device NPU --task text_generation --tool_parser hermes3 --reasoning_parser qwen3 --cache_dir cache --max_prompt_len 8192 --kv_cache_precision u4`,
  ],
  [
    'embedding',
    {},
    `${bound} --rest_workers 4 --source_model o---m --model_repository_path /r --target_device GPU --task embeddings --pooling CLS --cache_dir cache`,
  ],
  [
    'transcription',
    {},
    `${bound} --rest_workers 2 --source_model o---m --model_repository_path /r --model_name o---m --target_device GPU --task speech2text --cache_dir cache`,
  ],
  [
    'speech',
    {},
    `${bound} --rest_workers 2 --source_model o---m --model_repository_path /r --model_name o---m --target_device GPU --task text2speech --model_type kokoro --cache_dir cache`,
  ],
  [
    'image',
    { resolution: '512x512' },
    `${bound} --source_model o---m --model_repository_path /r --target_device GPU --task image_generation --cache_dir cache --resolution 512x512`,
  ],
])('the command line of the %s server', (kind, wish, line) => {
  // The row is spread last, so its device replaces `GPU`. Joining the arguments makes their order
  // count as well.
  expect(serverArguments(kind, { model: 'o/m', device: 'GPU', ...wish }, 1, '/r').join(' ')).toBe(line)
})
