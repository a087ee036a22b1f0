/*
 * Runs the installation code against a fake uv in a temporary folder and judges it by the commands
 * and variables that reached uv, and by what is left on disk. Before each test the hooks build a
 * fresh root with one project called "service", so the tests share no state through files. A test
 * first shapes the situation, through the project file, the environment folder or the fake's
 * behaviour, then calls the real functions and reads the recorded calls in order. Failures are
 * played by matching a piece of the command line, such as "sync ".
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { chmod, mkdir, rm, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, writeTree } from '../../../../../tests/fakes/tree.ts'
import { installFakeUv } from '../../../../../tests/fakes/uv/install.ts'
import {
  checkBackend,
  checkBackendWithDetails,
  ensureBackendVenv,
  ensureManagedPython,
  installBackend,
  installBackendWithExtra,
} from './environments.ts'
import {
  installPypiPackage,
  isPackageInstalled,
  packageName,
  pipInstallBeside,
  uvPipInstallToTarget,
} from './packages.ts'
import { venvFolder, type UvTools } from './uv.ts'
import {
  removeBrokenVenv,
  replaceVenv,
  restorePreviousVenv,
  toWindowsLongPath,
  venvInterpreterPath,
  venvIsUsable,
} from './venv.ts'

let uv: UvTools
let fake: ReturnType<typeof installFakeUv>
let venv: string

beforeEach(async () => {
  // The blank and the umlauts put each path under test, so a path that is split or badly encoded
  // shows up.
  const root = join(temporaryFolder(), 'Jörg Müller')
  uv = {
    root,
    tools: join(root, 'tools'),
    isSharedInstall: () => false,
    log: { info: () => {}, warn: () => {}, error: () => {} },
  }
  fake = installFakeUv(uv.tools)
  venv = venvFolder(uv, 'service')
  // Needs `uv.root`, so it has to come after `uv` is assigned.
  writeProject('torch==2.9.1')
})
afterEach(() => {
  // Stubbed variables and a stubbed `fetch` belong to the whole process and would otherwise reach
  // the tests that follow.
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

/** Of the service, which needs this package. */
function writeProject(dependency: string): void {
  const extras = '[project.optional-dependencies]\ncpu = ["numpy==2.4.6"]\n'
  const project = `[project]\nname = "service"\nversion = "1"\ndependencies = ["${dependency}"]\n${extras}`
  writeTree(join(uv.root, 'service'), { 'pyproject.toml': project })
}

/**
 * The root differs from run to run; replaced by a fixed word, it lets a test compare whole command
 * lines.
 */
const commands = () => fake.calls().map(({ args }) => args.join(' ').replaceAll(uv.root, '<root>'))

/**
 * An environment folder that exists but has no interpreter, as `checkBackend` must tell apart from
 * a real one.
 */
async function husk(config = '') {
  await mkdir(join(venv, 'lib'), { recursive: true })
  await writeFile(join(venv, 'pyvenv.cfg'), config)
}

test('an installation makes the environment and brings it in line with the lock', async () => {
  await husk()
  await expect(checkBackend(uv, 'service')).rejects.toThrow('Python environment for service is missing its interpreter')
  await installBackendWithExtra(uv, 'service', 'cpu', { env: { UV_TORCH_BACKEND: 'cu128' } })
  await checkBackend(uv, 'service', 'cpu')

  // The list starts with `venv`, so the failed check on the husk ended before uv was asked. The
  // extra has to be the same in `sync` and in the later check, or uv would compare with another
  // set of packages.
  expect(commands()).toEqual([
    'venv --directory <root> --project service --allow-existing --relocatable',
    'sync --directory <root> --project service --extra cpu',
    'cache prune',
    'sync --check --directory <root> --project service --extra cpu',
  ])
  // Index 1 is the `sync`: the caller's variable arrives there together with the usual ones.
  expect(fake.calls()[1]!.env).toMatchObject({
    UV_TORCH_BACKEND: 'cu128',
    UV_NO_CONFIG: '1',
    UV_PYTHON_INSTALL_DIR: join(uv.root, 'python-interpreter'),
  })
  // The husk was removed as a whole. With `--allow-existing` alone its `lib` would have stayed.
  expect(existsSync(join(venv, 'lib'))).toBe(false)
})

test("an installation comes out the same whatever the user's own settings are, and copies files where accounts share it", async () => {
  const users = {
    VIRTUAL_ENV: '/somewhere',
    UV_SYSTEM_PYTHON: '1',
    UV_PROJECT_ENVIRONMENT: '/somewhere',
    UV_PYTHON: '3.9',
  }
  // Unlike the variables above, these say where packages come from and are kept, so they have to
  // get through to uv.
  const network = { UV_DEFAULT_INDEX: 'https://packages.company/simple', UV_CACHE_DIR: '/cache' }
  for (const [name, value] of Object.entries({ ...users, ...network })) vi.stubEnv(name, value)
  uv.isSharedInstall = () => true
  await installBackend(uv, 'service', { env: { UV_LINK_MODE: 'hardlink' } })
  // In a shared installation `copy` wins even over the link mode that the caller passes in `env`.
  expect(fake.calls()[0]!.env).toMatchObject({ ...network, UV_LINK_MODE: 'copy', UV_SYSTEM_CERTS: '1' })
  expect(Object.keys(fake.calls()[0]!.env).filter((name) => name in users)).toEqual([])
})

test('a lock that a full disk has cut off is written anew; any other failure is told in the words of uv', async () => {
  // Cut off in the middle of a table header. `install` deletes the lock and syncs again just for
  // uv's parse error; it passes other errors on.
  await writeFile(join(uv.root, 'service', 'uv.lock'), 'version = 1\n[[pack')
  await installBackend(uv, 'service')
  await checkBackend(uv, 'service')

  fake.behave({ fail: { 'sync ': 'error: No solution found' } })
  await expect(installBackend(uv, 'service')).rejects.toThrow(/^error: No solution found$/)
})

test('packages whose files are damaged, as they are then in the cache too, are fetched anew', async () => {
  // Three packages claim this same digest, so the files decide: `spoilt.py` has other content than
  // `fine.py`, and `gone.py` can't be opened, which counts as damaged too. `fine.py` is listed
  // with two digests, and matching one of them clears both `fine` and `rival`.
  const empty = 'sha256=47DEQpj8HBSa-_TImW-5JCeuQeRkm5NMpJWZG3hSuFU,0'
  const cached = writeTree(temporaryFolder(), {
    'fine.py': '',
    'fine-1.0.dist-info/METADATA': 'Name: fine\n',
    'fine-1.0.dist-info/RECORD': `fine.py,${empty}\nfine-1.0.dist-info/RECORD,,\n`,
    'spoilt.py': 'cut o',
    'spoilt-1.0.dist-info/METADATA': 'Name: spoilt\n',
    'spoilt-1.0.dist-info/RECORD': `spoilt.py,${empty}\n`,
    'gone-1.0.dist-info/METADATA': 'Name: gone\n',
    'gone-1.0.dist-info/RECORD': `gone.py,${empty}\n`,
    // Another package has brought a file of the same name.
    'rival-1.0.dist-info/METADATA': 'Name: rival\n',
    'rival-1.0.dist-info/RECORD': 'fine.py,sha256=another,5\n',
  })
  fake.behave({ cached })
  // The last `sync` is the repairing one. Splitting at the flag leaves the plain command as the
  // first piece, which is dropped; sorting makes the order in which packages are found irrelevant.
  const fetchedAnew = () => {
    const sync = commands().findLast((command) => command.startsWith('sync'))!
    return sync.split(' --reinstall-package ').slice(1).toSorted()
  }
  await installBackend(uv, 'service')
  expect(fetchedAnew()).toEqual(['gone', 'spoilt'])
  // The replacement starts from a new folder, yet its files come from the same cache, so a new
  // environment has to be examined as well.
  await replaceVenv(venv, () => installBackend(uv, 'service'))
  expect(fetchedAnew()).toEqual(['gone', 'spoilt'])
})

test('a package that arrives damaged is fetched once more', async () => {
  const damaged = '  × Failed to download `six==1.17.0`\n  ╰─▶ Hash mismatch for `six==1.17.0`'
  // The first `sync` fails and the next one works, so the installation succeeds. Below, the
  // failure lasts, and the error must come out instead of being retried without end.
  fake.behave({ once: { 'sync ': damaged } })
  await installBackend(uv, 'service')
  fake.behave({ fail: { 'sync ': damaged } })
  await expect(installBackend(uv, 'service')).rejects.toThrow('Hash mismatch')
})

test.runIf(process.platform === 'linux')(
  'an old environment whose removal is cut off doesn’t come back in the place of the new one',
  async () => {
    await installBackend(uv, 'service')
    // Deeper than any path may be long: it can't be removed to its end.
    onTestFinished(() => void execFileSync('rm', ['-rf', join(uv.root, 'service')]))
    // Twenty names of 250 characters give a path of about 5,000, beyond Linux's limit of 4,096.
    // Stepping into each folder before making the next keeps every single call short enough.
    const program = "import os\nfor _ in range(20): os.mkdir('x' * 250); os.chdir('x' * 250)"
    execFileSync('python3', ['-c', program], { cwd: venv })
    await replaceVenv(venv, async () => {
      await installBackend(uv, 'service')
      await writeFile(join(venv, 'new'), '')
    })
    // Remains of the old environment may still lie about here. The marker file proves that the new
    // one was kept.
    await restorePreviousVenv(venv)
    expect([existsSync(join(venv, 'new')), venvIsUsable(venv)]).toEqual([true, true])
  },
)

test('a file of uv’s own that a virus scanner holds only costs a moment', async () => {
  fake.behave({ once: { 'sync ': 'error: Could not acquire lock\n  Caused by: Sharing violation. (os error 32)' } })
  await installBackend(uv, 'service')
  expect(venvIsUsable(venv)).toBe(true)
})

test('a uv that is missing or can not be started fails instead of waiting', async () => {
  // The file exists but its interpreter doesn't, so the start itself fails; the wording depends on
  // the platform.
  await writeFile(join(uv.tools, 'uv.exe'), '#!/no/such/interpreter')
  await expect(installBackend(uv, 'service')).rejects.toThrow(/ENOENT|No such file|EFTYPE/)
  await rm(join(uv.tools, 'uv.exe'))
  await expect(isPackageInstalled(uv, 'service', 'torch')).rejects.toThrow('UV executable not found')
})

test('tells what is wrong with an environment', async () => {
  const details = async (options = {}) => {
    const { venvExists, action, needsInstallation, envMismatch, exitCode } = await checkBackendWithDetails(
      uv,
      'service',
      venv,
      options,
    )
    return [venvExists, action, needsInstallation, envMismatch, exitCode]
  }
  // Order: venvExists, action, needsInstallation, envMismatch, exitCode. Without a folder uv isn't
  // asked, hence -1.
  expect(await details()).toEqual([false, 'create', true, false, -1])
  await installBackend(uv, 'service')
  expect(await details()).toEqual([true, 'check', false, false, 0])
  writeProject('torch==2.9.2')
  // The changed requirement makes uv's check end with 1 while its action stays "check": a
  // mismatch, not a missing installation.
  expect(await details()).toEqual([true, 'check', false, true, 1])
  expect(await details({ skipLockfileCheck: true })).toEqual([true, 'check', false, false, 0])
  fake.behave({ fail: { '--check': 'error: Request failed after 3 retries' } })
  // A failed request gives no readable answer, so neither flag is set; being offline must not look
  // like an outdated environment.
  expect(await details()).toEqual([true, 'unknown', false, false, -1])
})

test('what a plug-in needs is installed beside the packages of the project, which keep their versions', async () => {
  // `os.tmpdir()` follows this variable on POSIX systems, which puts temporary files under a path
  // with a blank, too.
  vi.stubEnv('TMPDIR', uv.root)
  const requirements = join(writeTree(uv.root, { 'node.txt': 'scipy\n' }), 'node.txt')
  await installBackend(uv, 'service')
  await pipInstallBeside(uv, 'service', ['of-another-plug-in==1.0'])
  await pipInstallBeside(uv, 'service', ['-r', requirements])
  const { args, constraints } = fake.calls().at(-1)!
  expect(args.slice(0, 8)).toEqual([
    ...['pip', 'install', '--directory', join(uv.root, 'service')],
    ...['--python', venvInterpreterPath(venv), '-r', requirements],
  ])
  // Just the project's own package is pinned. The one installed a step earlier for another plug-in
  // is not, so it may still change.
  expect(constraints).toBe('torch==2.9.1')
})

test('a wheel is installed by its plain name, and nothing of it is left', async () => {
  await installBackend(uv, 'service')
  const before = readdirSync(join(uv.root, 'service'))
  const address = 'https://host/torch-2.8%2Bxpu-cp312.whl'
  // The second body breaks off while it is read, as on a full disk; the error is swallowed because
  // the traces on disk are what counts.
  for (const body of ['a wheel', new ReadableStream({ start: (stream) => stream.error(new Error('disk full')) })]) {
    vi.stubGlobal('fetch', async () => new Response(body))
    await installPypiPackage(uv, 'service', address).catch(() => undefined)
  }
  const wheels = commands().flatMap((command) => /\S+\.whl/.exec(command)?.[0] ?? [])
  // One entry for two attempts: the broken download didn't reach uv. `%2B` in the address has
  // become the plus sign of the file name.
  expect(wheels.map((wheel) => [basename(wheel), existsSync(wheel)])).toEqual([['torch-2.8+xpu-cp312.whl', false]])
  expect(readdirSync(join(uv.root, 'service'))).toEqual(before)
})

test('a folder that is no usable environment is removed, a usable one stays', async () => {
  expect(await removeBrokenVenv(venv)).toBe(false)
  await installBackend(uv, 'service')
  expect([venvIsUsable(venv), await removeBrokenVenv(venv)]).toEqual([true, false])

  // The interpreter is still there, but the base Python it names is not, so the environment can't
  // be used.
  await writeFile(join(venv, 'pyvenv.cfg'), 'Home = /no/such/python\n')
  const readOnly = join(venv, 'read-only')
  await mkdir(readOnly)
  await writeFile(join(readOnly, 'file'), '')
  // On POSIX a file can't be deleted from a folder without write permission, so the removal has to
  // cope with that as well.
  await chmod(readOnly, 0o555)
  expect([venvIsUsable(venv), await removeBrokenVenv(venv), existsSync(venv)]).toEqual([false, true, false])
})

test('a managed interpreter is never one of the system', async () => {
  await ensureManagedPython(uv, '3.12')
  expect(commands()).toEqual(['python install 3.12', 'python find 3.12'])
  expect(fake.calls()[1]!.env).toMatchObject({ UV_PYTHON_PREFERENCE: 'only-managed' })
})

test('whatever fetches something outlasts a network that is away for a moment', async () => {
  await ensureBackendVenv(uv, 'service')
  await ensureManagedPython(uv, '3.12')
  await uvPipInstallToTarget(uv, ['jinja2'], join(uv.root, 'target'))
  // Four calls for three functions, because a managed Python takes both `install` and `find`.
  // `OUTLAST_NETWORK` sets 6.
  expect(fake.calls().map(({ env }) => Number(env.UV_HTTP_RETRIES) > 3)).toEqual([true, true, true, true])
})

test.each([
  ['torch==2.9.0', 'torch'],
  ['numpy>=1,<3', 'numpy'],
  ['requests', 'requests'],
  ['https://host/a/insightface-0.7.3-cp312.whl', 'insightface'],
])('looks %s up by its name', (specifier, name) => {
  expect(packageName(specifier)).toBe(name)
})

// Options, also behind a blank, unencrypted addresses in either case or behind a name, and git
// sources.
test.each(['--python=/tmp/evil', ' -e .', 'http://host/a-1.0.whl', 'a @ HTTP://host/a-1.0.whl', 'git+http://host/a'])(
  'refuses the package "%s"',
  async (specifier) => {
    await expect(installPypiPackage(uv, 'service', specifier)).rejects.toThrow('Refusing')
    await expect(isPackageInstalled(uv, 'service', specifier)).rejects.toThrow('Refusing')
    // Refused before uv is started, so an option hidden in a specifier can't take effect.
    expect(fake.calls()).toEqual([])
  },
)

// A network path swaps its two leading backslashes for the `UNC` form, and a path that already has
// the prefix stays as it is, so converting twice does no harm.
test.each([
  ['C:\\a\\b', '\\\\?\\C:\\a\\b'],
  ['\\\\server\\share', '\\\\?\\UNC\\server\\share'],
  ['\\\\?\\C:\\a', '\\\\?\\C:\\a'],
])('long Windows path of %s', (path, long) => {
  expect(toWindowsLongPath(path)).toBe(long)
})
