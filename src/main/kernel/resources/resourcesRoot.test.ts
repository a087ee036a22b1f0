/*
 * Runs ResourceRoots and canWrite against real folders, so that the seeding behind them is tested
 * along with them. installation() lays out a shipped tree and an environment in a temporary
 * folder, start() makes a ResourceRoots over it, and the first question for a root decides and,
 * where needed, copies. The tests then compare whole trees, which also shows files that should not
 * be there. An instance remembers its decision, so a test of a later start has to call start()
 * again.
 */
import { chmodSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { ResourceRoots, canWrite, type RootsEnvironment } from './resourcesRoot.ts'

// Spying keeps the real file functions at work and still lets one test make rmSync fail.
vi.mock(import('node:fs'), { spy: true })
vi.spyOn(console, 'error').mockImplementation(() => {})

/**
 * The names matter: settings.json and model_config.json count as edited by the user, uv.exe as an
 * executable, and .venv and python-interpreter are left out of the copy at whatever depth they
 * lie.
 */
const bundle = {
  'settings.json': '{}',
  'model_config.json': 'shipped folders',
  'models.json': '[]',
  'uv.exe': 'shipped uv',
  'service/main.py': 'print()',
  'service/.venv/bin/python': 'no',
  'python-interpreter/python': 'no',
}
/**
 * What a first seeding by version 1.0 leaves: the bundle and the marker, less the two runtimes
 * deleted below.
 */
const seeded = { ...bundle, '.zmbx-seed-version': '1.0' } as Record<string, string>
delete seeded['service/.venv/bin/python']
delete seeded['python-interpreter/python']

/** An installation in a folder of its own, with a user whose data lies beside it. */
function installation(changes: Partial<RootsEnvironment> = {}, shipped: Record<string, string> = bundle) {
  const folder = temporaryFolder()
  const environment: RootsEnvironment = {
    packaged: true,
    platform: 'linux',
    home: join(folder, 'home'),
    version: '1.0',
    env: { XDG_DATA_HOME: ` ${join(folder, 'data')} `, LOCALAPPDATA: join(folder, 'local') },
    installResources: join(writeTree(folder, prefixed('install/resources/', shipped)), 'install', 'resources'),
    sourceTree: join(folder, 'source'),
    readInstallConfig: () => null,
    // Not writable and not shared by default, so a test that changes nothing takes the path that
    // copies to the user.
    canWrite: () => false,
    grantAllUsers: () => true,
    ...changes,
  }
  // Stands for a new start of the application; what is passed here holds for this start alone.
  const start = (again: Partial<RootsEnvironment> = {}) => new ResourceRoots({ ...environment, ...again })
  // Right for Linux, where XDG_DATA_HOME counts once its blanks are trimmed. With win32 the tree
  // lies under the folder "local" instead.
  return { folder, environment, start, userRoot: join(folder, 'data', 'zembrix', 'resources') }
}

function prefixed(prefix: string, files: Record<string, string>) {
  return Object.fromEntries(Object.entries(files).map(([path, content]) => [prefix + path, content]))
}

test('an installation that can be written is used where it lies, and nothing else is created', () => {
  // This is the real canWrite, which makes a probe file. The trees are compared without waiting,
  // so the probe must be gone again when the answer comes.
  const { folder, environment, start } = installation({ canWrite })
  const before = readTree(folder)
  const roots = start()
  expect([roots.packagedResourcesRoot(), roots.writableConfigRoot(), roots.externalResourcesDir()]).toEqual(
    Array(3).fill(environment.installResources),
  )
  // The bundle has no mcp.json. Target and shipped path are the same here, so the path is returned
  // and no file made.
  expect(roots.writableConfigFile('mcp.json')).toBe(join(environment.installResources, 'mcp.json'))
  expect(readTree(folder)).toEqual(before)
})

test('a new file that a virus scanner holds is no sign of a read-only folder, and goes as soon as it can', async () => {
  const folder = temporaryFolder()
  vi.mocked(rmSync).mockImplementation(() => {
    throw Object.assign(new Error('in use'), { code: 'EBUSY' })
  })
  // Each probe has a random name, so the one left behind by the first call can't get in the way of
  // the second.
  expect([canWrite(folder), canWrite(folder)]).toEqual([true, true])
  vi.mocked(rmSync).mockRestore()
  // The removal is made up for after canWrite has returned, hence the polling.
  await expect.poll(() => readTree(folder)).toEqual({})
})

test('a read-only installation is copied to the user once, without its runtimes', () => {
  const { start, userRoot, environment } = installation()
  chmodSync(join(environment.installResources, 'settings.json'), 0o444)
  const roots = start()
  expect([roots.packagedResourcesRoot(), roots.writableConfigRoot()]).toEqual([userRoot, userRoot])
  expect(readTree(userRoot)).toEqual(seeded)
  // The copy adds the owner's write bit, 0o444 | 0o200 = 0o644, while uv.exe gets 0o755 whatever
  // its source had.
  expect([
    statSync(join(userRoot, 'uv.exe')).mode & 0o777,
    statSync(join(userRoot, 'settings.json')).mode & 0o200,
  ]).toEqual([0o755, 0o200])
})

test('the same version refreshes the executables alone', () => {
  const { start, userRoot } = installation()
  start().packagedResourcesRoot()
  // With a matching marker the seeding ends after the executables: uv.exe is shipped again, but
  // models.json stays edited although a new version would replace it.
  writeTree(userRoot, { 'uv.exe': 'planted', 'models.json': 'edited', 'own.txt': 'mine' })
  start().packagedResourcesRoot()
  expect(readTree(userRoot)).toEqual({ ...seeded, 'models.json': 'edited', 'own.txt': 'mine' })
})

test('a new version replaces what is shipped and keeps what the user has: settings, folders, everything of their own', () => {
  const { start, userRoot } = installation()
  start().packagedResourcesRoot()
  // One of each kind: settings.json is kept by its name, models.json is replaced, and the runtime
  // stays because copying deletes nothing that the installation lacks.
  writeTree(userRoot, {
    'settings.json': '{"languageOverride":"de"}',
    'models.json': 'old',
    'service/.venv/python': 'runtime',
  })
  start({ version: '2.0' }).packagedResourcesRoot()
  expect(readTree(userRoot)).toEqual({
    ...seeded,
    'settings.json': '{"languageOverride":"de"}',
    'service/.venv/python': 'runtime',
    '.zmbx-seed-version': '2.0',
  })
})

test('a seeding that fails is reported, and the next start tries again', () => {
  const { folder, start, userRoot } = installation()
  // A folder now bears the name of a shipped file, so the finished copy can't be renamed onto it
  // and the seeding throws.
  writeTree(folder, { 'data/zembrix/resources/models.json/in-the-way': '' })
  expect(start().packagedResourcesRoot()).toBe(userRoot)
  expect(console.error).toHaveBeenCalledWith('[zmbxRoot] failed to seed resources dir:', expect.any(Error))
  // The marker is written last; without it the next start doesn't take the tree for complete.
  expect(readTree(userRoot)['.zmbx-seed-version']).toBeUndefined()
})

test('a shared installation keeps one tree for all accounts and each configuration apart', () => {
  const grants: string[] = []
  // The machine's configuration is asked for on win32 alone. The push returns the new length, so
  // each grant is recorded and answered with true.
  const { folder, start } = installation({ platform: 'win32', grantAllUsers: (path) => grants.push(path) > 0 })
  const readInstallConfig = () => ({ modelFolderMode: 'shared' as const, sharedResourcesDir: join(folder, 'shared') })
  const sharedRoot = join(folder, 'shared', 'resources')
  // In a shared root this name gets no protection, since each account has its configuration
  // elsewhere: the shipped '{}' must come back.
  writeTree(sharedRoot, { 'settings.json': 'edited by somebody' })

  const roots = start({ readInstallConfig })
  const config = join(folder, 'local', 'zembrix', 'config')
  // Granted twice, before the copy for what will inherit it and after it for what was there
  // already.
  expect([roots.packagedResourcesRoot(), roots.writableConfigRoot(), grants]).toEqual([
    sharedRoot,
    config,
    [sharedRoot, sharedRoot],
  ])
  expect(readTree(sharedRoot)).toEqual(seeded)

  writeTree(config, { 'mcp.json': 'my own' })
  const files = ['model_config.json', 'mcp.json', 'unheard-of.json'].map((name) => roots.writableConfigFile(name))
  expect(files).toEqual(['model_config.json', 'mcp.json', 'unheard-of.json'].map((name) => join(config, name)))
  // The first file was copied from the shared root, the second was there and stays, and the third
  // exists in neither place, so its path is given without a file.
  expect(readTree(config)).toEqual({ 'model_config.json': 'shipped folders', 'mcp.json': 'my own' })
})

test.each([
  ['of another installation', { installDir: 'C:\\Elsewhere', sharedResourcesDir: 'shared' }, true],
  ['without a folder of its installation, while that can be written', { sharedResourcesDir: 'shared' }, true],
])('a shared configuration %s changes nothing', (_, config, writable) => {
  const readInstallConfig = () => ({ modelFolderMode: 'shared' as const, ...config })
  // Both rows have a writable installation. Once the shared configuration is turned down, that is
  // used where it lies.
  const { environment, start } = installation({ platform: 'win32', readInstallConfig, canWrite: () => writable })
  const roots = start()
  expect([roots.packagedResourcesRoot(), roots.writableConfigRoot()]).toEqual(
    Array(2).fill(environment.installResources),
  )
})

test('a shared configuration that names no folder leaves the tree with the user', () => {
  const { folder, start } = installation({
    platform: 'win32',
    // The mode alone still makes the installation a shared one; with no folder to join, the root
    // falls back to the user's data folder.
    readInstallConfig: () => ({ modelFolderMode: 'shared' }),
  })
  expect(start().packagedResourcesRoot()).toBe(join(folder, 'local', 'zembrix', 'resources'))
})

test('a development run reads the source tree and keeps what it makes in the folder it was given', () => {
  // canWrite still answers false here, yet nothing is copied: an unpackaged run takes its folder
  // without asking.
  const { environment, start } = installation({ packaged: false })
  const roots = start()
  expect([roots.packagedResourcesRoot(), roots.externalResourcesDir(), roots.modesDir()]).toEqual([
    environment.installResources,
    join(environment.sourceTree, 'external'),
    join(environment.sourceTree, 'modes'),
  ])
})
