/*
 * Runs the ComfyUI backend service through installation, update, repair, start, stop and removal
 * on a temporary install root, with a fake uv, a fake Python and local git repositories in place
 * of the network. The setup before each test fills the shared host, uv and comfy; the helpers read
 * them when called, so a test creates its service first, then installs, then looks at disk, status
 * and recorded uv calls. Tests that need a moment in the middle of an installation wrap
 * host.log.info: a log line is the signal to abort, copy the folder or take a note.
 */
import { hash } from 'node:crypto'
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { chmod, cp } from 'node:fs/promises'
import { delimiter, dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { comfyRepositories, fakePython, git, placeComfyModels } from '../../../../../tests/fakes/comfyui/install.ts'
import { readTree, temporaryFolder, writeTree } from '../../../../../tests/fakes/tree.ts'
import { installFakeUv } from '../../../../../tests/fakes/uv/install.ts'
import { lastWords } from '../../../../common/lib/setup/lastWords.ts'
import type { SetupProgress } from '../../../../common/types/services.ts'
import { runInputName } from '../../../kernel/files/runInputs.ts'
import { findFreePort } from '../../install/freePort.ts'
import { createTestHost, type TestHost } from '../testHost.ts'
import { ComfyUiBackendService } from './comfyUiBackendService.ts'

let host: TestHost
let uv: ReturnType<typeof installFakeUv>
let comfy: string
/**
 * The path is joined at the call, because comfy is assigned anew before each test.
 */
const file = (...path: string[]) => join(comfy, ...path)
const read = (...path: string[]) => readFileSync(file(...path), 'utf8')

beforeEach(async () => {
  host = await createTestHost()
  comfy = join(host.installRoot, 'ComfyUI')
  uv = installFakeUv(host.toolsDir)
  uv.behave({ python: { ComfyUI: fakePython } })
  // The packages of a machine that has all it needs.
  const programs = writeTree(temporaryFolder(), { 'dpkg-query': '#!/bin/sh\necho installed\n' })
  // Without the executable bit the search through PATH would pass this script over and go on to
  // the machine's own dpkg-query, if it has one.
  await chmod(join(programs, 'dpkg-query'), 0o755)
  // In front of the real PATH, so that this dpkg-query is found first and the result doesn't
  // depend on the packages of the machine that runs the tests.
  vi.stubEnv('PATH', programs + delimiter + process.env.PATH)
  // The service puts its clone address together from this host and the repository's path, so
  // clones come from a local folder. A test can cut the network by pointing it elsewhere.
  vi.stubEnv(
    'ZMBX_CODE_HOST',
    comfyRepositories(temporaryFolder(), { 'owner/nodes': { 'requirements.txt': 'numpy\n' } }),
  )
  // A copy, because some tests edit or delete what the application ships, and must not do so in
  // the repository itself.
  await cp(join(import.meta.dirname, '../../../../../backends/comfyui-deps'), join(host.installRoot, 'comfyui-deps'), {
    recursive: true,
  })
})
afterEach(() => void vi.unstubAllEnvs())

async function createService() {
  const service = new ComfyUiBackendService(await findFreePort(49000, 49999), host)
  // Registered before anything can fail, so that a failed expectation leaves no ComfyUI process
  // behind.
  onTestFinished(async () => void (await service.stop()))
  // Waits until something was published. The list belongs to the host and not to the service: for
  // a second service in the same test it is already filled, and this returns at once unless the
  // test empties it before.
  await expect.poll(() => host.published.length).toBeGreaterThan(0)
  return service
}

async function install(service: ComfyUiBackendService, version?: string, stopped?: AbortSignal) {
  // Without a version the service keeps its own: at first the bundled one, later the one it found
  // installed. So a second call without a version is a repair and not an update.
  if (version) await service.updateSettings({ serviceName: 'comfyui-backend', version })
  const records: SetupProgress[] = []
  // The generator works only while somebody reads it, so every record has to be drawn. The last
  // one carries the outcome.
  for await (const record of service.set_up(stopped)) records.push(record)
  return records.at(-1)!
}

/**
 * Two words tell the commands apart: the arguments pip, install, -r and a path become "pip
 * install".
 */
const uvRuns = () => uv.calls().map(({ args }) => args.slice(0, 2).join(' '))

test('is installed from nothing, starts with a guard, and a repair leaves alone what is right', async () => {
  const service = await createService()
  expect(service.currentStatus).toBe('notInstalled')
  expect(await install(service)).toMatchObject({ status: 'success' })
  expect(service.get_info()).toMatchObject({
    status: 'notYetStarted',
    isSetUp: true,
    installedVersion: { version: 'v0.17.0' },
  })
  expect(read('user', '__manager', 'config.ini')).toBe('[default]\nsecurity_level = strong\n')
  expect(service.customNodes.listInstalledCustomNodes()).toEqual(
    expect.arrayContaining(['ComfyUI-Manager', 'zmbx_loopback_auth', 'ZavavivEvEvuzud']),
  )

  expect(await service.start()).toBe('running')
  const stats = (headers = {}) => fetch(`${service.baseUrl}/system_stats`, { headers }).then(({ status }) => status)
  expect(await stats()).toBe(401)
  expect(await stats({ Authorization: `Bearer ${service.getLoopbackAuthToken()}` })).toBe(200)
  // The elements are evaluated from left to right, so the token is read before the stop. Each
  // spawn makes a new one, which the next start has to show.
  const [first] = [service.getLoopbackAuthToken(), await service.stop()]
  await service.start()
  expect(service.getLoopbackAuthToken()).not.toBe(first)

  // The calls so far are skipped below, so that only those of the repair count.
  const before = uvRuns().length
  expect(await install(service)).toMatchObject({ status: 'success' })
  // ComfyUI was running when the repair began. The installation stops it first, as it would
  // otherwise keep its port and memory with nobody holding it.
  expect(service.ownedPids()).toEqual([])
  expect(
    uvRuns()
      .slice(before)
      .filter((run) => !run.includes('--check')),
    // Of its Manager.
  ).toEqual(['pip freeze', 'pip install'])
})

test('a repair brings what a custom node needs and did not get with the last update', async () => {
  const service = await createService()
  await install(service)
  writeTree(file('custom_nodes'), { 'own/requirements.txt': 'diffusers' })
  const ofNode = join('own', 'requirements.txt')
  // Only the first call that names the node's list fails. The update itself still goes through,
  // and the node is left without its package.
  uv.behave({ once: { [ofNode]: 'error: Failed to fetch' }, python: { ComfyUI: fakePython } })
  await install(service, 'v0.16.0')
  const packages = () => JSON.parse(read('.venv', 'packages.json')) as Record<string, string>
  expect(packages()).not.toHaveProperty('diffusers')
  // The same version again: nothing is to be updated, yet the missing package has to be noticed
  // and fetched.
  await install(service, 'v0.16.0')
  expect(packages()).toHaveProperty('diffusers')
})

test('what runs were made of goes when it ends, also after a kill, and the user’s own inputs stay', async () => {
  const service = await createService()
  await install(service)
  // This name and that of the owner's file look alike, a SHA-256 in hex with .png. They differ in
  // what was hashed, here a data URL and there the plain content, so the form of a name can't
  // decide what may be deleted.
  const ofEarlierRun = `${hash('sha256', `data:image/jpeg;base64,${btoa('visitor')}`)}.png`
  // Named after "picture" but filled with "pic" below, as a write that was cut off leaves it. It
  // has to go although content and name don't match.
  const halfWritten = await runInputName(Buffer.from('picture'), 'image/png', 'png')
  const own = `${hash('sha256', 'owner')}.png`
  const leave = () => writeTree(file('input'), { [ofEarlierRun]: 'visitor', [halfWritten]: 'pic', [own]: 'owner' })
  leave()
  // No stop came before this, as after a kill, so the start itself has to clear the folder.
  await service.start()
  const names = () => Object.keys(readTree(file('input')))
  const afterKill = names()
  // Laid down again while ComfyUI runs, so that this time the stop has to remove them.
  leave()
  await service.stop()
  const kept = [own, 'example.png']
  expect([afterKill, names()]).toEqual([kept, kept])
})

test('a new release of the application brings its own nodes with the next start', async () => {
  const service = await createService()
  await install(service)
  const node = ['custom_nodes', 'zmbx_memory', '__init__.py']
  const present = read(...node)
  writeFileSync(file(...node), 'of an older release')
  // Each start copies the shipped nodes over the installed ones, with no installation in between.
  await service.start()
  expect(read(...node)).toBe(present)
})

test('without its guard it is not left running', async () => {
  const service = await createService()
  await install(service)
  // Both copies have to go. With only the installed one removed, the start would bring it back
  // from the shipped folder.
  for (const nodes of [file('custom_nodes'), join(host.installRoot, 'comfyui-deps', 'custom_nodes')])
    rmSync(join(nodes, 'zmbx_loopback_auth'), { recursive: true })
  expect(await service.start()).toBe('failed')
  expect(lastWords(service.get_info().errorDetails!)).toMatch(/^ComfyUI answers without a token/)
  // Failing is not enough: the process must be gone as well, so nobody answers at its port.
  await expect(fetch(`${service.baseUrl}/queue`)).rejects.toThrow()
})

test('a reinstallation brings back every file that was lost or damaged, and leaves what is the user’s', async () => {
  const service = await createService()
  await install(service)
  writeTree(comfy, { 'user/default/workflows/mine.json': '{}' })
  const manager = file('custom_nodes', 'ComfyUI-Manager', '__init__.py')
  const intact = [read('comfyui_version.py'), readFileSync(manager, 'utf8'), read('pyproject.toml')]
  // As a disk does it, which leaves size and date alone.
  const { atime, mtime } = statSync(file('comfyui_version.py'))
  // Each 0 becomes an 8, so "0.17.0" turns into "8.17.8" at the same length. With the times put
  // back below, only a look at the content can find the damage.
  writeFileSync(file('comfyui_version.py'), intact[0]!.replaceAll('0', '8'))
  utimesSync(file('comfyui_version.py'), atime, mtime)
  rmSync(file('main.py'))
  rmSync(manager)
  expect(await install(service)).toMatchObject({ status: 'success' })
  expect([read('comfyui_version.py'), readFileSync(manager, 'utf8'), read('pyproject.toml')]).toEqual(intact)
  expect([existsSync(file('main.py')), read('user', 'default', 'workflows', 'mine.json')]).toEqual([true, '{}'])

  // Where the store of the checkout is damaged as well, another clone takes its place.
  rmSync(file('main.py'))
  // Without its objects git can't restore main.py from the checkout, so the repair needs a new
  // clone and has to carry the user's workflow over to it.
  rmSync(file('.git', 'objects'), { recursive: true })
  expect(await install(service)).toMatchObject({ status: 'success' })
  expect([existsSync(file('main.py')), read('user', 'default', 'workflows', 'mine.json')]).toEqual([true, '{}'])
})

test('a repair without a network leaves a ComfyUI Manager that only another clone could renew', async () => {
  const service = await createService()
  await install(service)
  const manager = ['custom_nodes', 'ComfyUI-Manager']
  // Without its repository the Manager can't be brought up to date in place.
  rmSync(file(...manager, '.git'), { recursive: true })
  const nodes = service.customNodes.listInstalledCustomNodes()
  const codeHost = process.env.ZMBX_CODE_HOST
  // First with a code host that can't be reached, where the old Manager must not be given up for a
  // clone that fails, then with the working one.
  for (const reachable of ['/nowhere', codeHost]) {
    vi.stubEnv('ZMBX_CODE_HOST', reachable)
    await install(service)
    expect(existsSync(file(...manager, '__init__.py'))).toBe(true)
  }
  // The same list as before: no second Manager and no leftover folder that would count as a node.
  expect(service.customNodes.listInstalledCustomNodes()).toEqual(nodes)
})

test('an update that fails costs nothing, one that succeeds keeps what is the user’s', async () => {
  const service = await createService()
  await install(service)
  // One thing of the user in each place an update touches: the user folder, the custom nodes and
  // the Python environment. The file in .venv would be lost if the environment were built anew.
  writeTree(comfy, { 'user/default/workflows/mine.json': '{}', 'custom_nodes/own/__init__.py': '', '.venv/extra': '' })
  writeTree(comfy, { 'custom_nodes/own/requirements.txt': 'diffusers' })
  appendFileSync(file('extra_model_paths.yaml'), 'shared:\n  loras: /disk/loras\n')
  expect(await install(service, 'v9.9.9')).toMatchObject({
    status: 'failed',
    debugMessage: expect.stringContaining('ComfyUI has no version "v9.9.9"'),
  })
  expect(git(comfy, 'describe', '--tags')).toBe('v0.17.0')
  const kept = () =>
    [
      ['user', 'default', 'workflows', 'mine.json'],
      ['custom_nodes', 'own', '__init__.py'],
      ['.venv', 'extra'],
    ].map((path) => existsSync(file(...path)))
  expect(kept()).toEqual([true, true, true])

  // A folder without a repository of its own lies in somebody else's.
  git(host.installRoot, 'init', '--quiet')
  writeFileSync(join(host.installRoot, 'theirs'), 'precious')
  rmSync(file('.git'), { recursive: true })
  expect(await install(service, 'v0.16.0')).toMatchObject({ status: 'success' })
  expect([git(comfy, 'describe', '--tags'), ...kept()]).toEqual(['v0.16.0', true, true, true])
  expect(readFileSync(join(host.installRoot, 'theirs'), 'utf8')).toBe('precious')
  // The old folder is put aside under this name while the new clone takes its place. Once the
  // update has succeeded nothing of it may remain.
  expect(existsSync(`${comfy}.previous`)).toBe(false)
  // Another version brings its own list of packages, and gets its own project file back.
  const lists = uv.calls().flatMap(({ args }) => (args[1] === 'install' ? args[args.indexOf('-r') + 1]! : []))
  expect(lists).toEqual(
    expect.arrayContaining([file('requirements.txt'), file('custom_nodes', 'own', 'requirements.txt')]),
  )
  expect(read('pyproject.toml')).toContain('version = "0.16.0"')
  expect(read('extra_model_paths.yaml')).toContain('shared:\n')
  expect(await service.serviceIsSetUp()).toBe(true)
})

// The command is the one that brings the packages of the version in the middle column: the bundled
// v0.17.0 is synced from a lock file, another version is installed with pip from its own list.
test.each([
  ['v0.17.0', 'v0.16.0', 'pip install'],
  ['v0.16.0', 'v0.17.0', 'sync --directory'],
])('%s goes on working when the packages of %s don’t come', async (before, next, command) => {
  const service = await createService()
  await install(service, before)
  uv.behave({ fail: { [command]: 'error: Failed to fetch' }, python: { ComfyUI: fakePython } })
  expect(await install(service, next)).toMatchObject({ status: 'failed' })
  // The old version must be back, and its environment must still pass the check. An old checkout
  // with a half-changed environment would not do.
  expect([git(comfy, 'describe', '--tags'), await service.serviceIsSetUp()]).toEqual([before, true])
})

/** Calls back at the first line of the log that contains the words. */
function onceLogged(words: string, act: () => void) {
  const { info } = host.log
  // The act runs inside the log call, so it is over before the installation takes its next step.
  host.log.info = (message, ...rest) => {
    info(message, ...rest)
    if (!message.includes(words)) return
    // Put back before the act, so that lines logged by the act or after it don't set it off a
    // second time.
    host.log.info = info
    act()
  }
}

test.each([
  ['v0.17.0', 'v0.16.0', 'command: pip install'],
  ['v0.16.0', 'v0.17.0', 'command: sync'],
  ['nothing', 'v0.17.0', 'command: sync'],
])('after a kill while %s became %s, before its packages had come, the rest is offered', async (before, next, work) => {
  const service = await createService()
  if (before !== 'nothing') await install(service, before)
  const killed = join(host.installRoot, 'killed')
  // The copy holds what a kill at this moment would leave on disk. The installation itself runs on
  // to its end, and its result is then exchanged for the copy.
  onceLogged(work, () => cpSync(comfy, killed, { recursive: true }))
  await install(service, next)
  rmSync(comfy, { recursive: true })
  renameSync(killed, comfy)
  // The new code may already be there with the packages of the old version, or none. If this
  // counted as installed, nobody would be offered the rest.
  expect(await service.serviceIsSetUp()).toBe(false)
  await install(service, next)
  expect(await service.serviceIsSetUp()).toBe(true)
})

test('a ComfyUI that its user has brought to another version stays installed', async () => {
  const service = await createService()
  await install(service)
  git(comfy, 'checkout', '--force', 'v0.16.0')
  // The version is asked of git at each check, so a checkout made by hand is taken over as the
  // current one and is no reason to install again.
  expect(await service.serviceIsSetUp()).toBe(true)
})

test('a repair brings the packages that a new release of the application wants for the same ComfyUI', async () => {
  const service = await createService()
  await install(service)
  const lists = () => [read('pyproject.toml'), read('uv.lock')]
  const before = lists()
  appendFileSync(join(host.installRoot, 'comfyui-deps', 'pyproject.toml'), '# newer')
  // Only the first sync fails. The lists then have to be the old ones again, or the next repair
  // would take the new packages for installed.
  uv.behave({ once: { 'sync --directory': 'error: Failed to fetch' }, python: { ComfyUI: fakePython } })
  expect(await install(service)).toMatchObject({ status: 'failed' })
  expect(lists()).toEqual(before)
  await install(service)
  expect(read('pyproject.toml')).toContain('# newer')
})

test('models, pictures and workflows of the user outlast an update, a removal and the next installation', async () => {
  const service = await createService()
  await install(service, 'v0.16.0')
  const own = {
    'models/checkpoints/mine.safetensors': 'a checkpoint',
    'models/loras/faces/me.safetensors': 'a LoRA',
    'input/me.png': 'a photo',
    'user/default/workflows/mine.json': '{}',
    'user/default/subgraphs/my blueprint.json': '{}',
    'user/default/comfy.templates.json': '[]',
  }
  writeTree(comfy, own)
  expect(await install(service, 'v0.17.0')).toMatchObject({ status: 'success' })
  expect(readTree(comfy)).toMatchObject(own)
  appendFileSync(file('extra_model_paths.yaml'), 'mine:\n  loras: /l\n')
  // Read after the appending, because the file holds the application's entries beside the user's
  // and is compared as a whole.
  const all = { ...own, 'extra_model_paths.yaml': read('extra_model_paths.yaml') }
  await service.uninstall()
  // Compared exactly and not as a part: after a removal the folder holds the user's things and
  // nothing else.
  expect([readTree(comfy), await service.serviceIsSetUp()]).toEqual([all, false])
  expect(await install(service)).toMatchObject({ status: 'success' })
  expect(readTree(comfy)).toMatchObject(all)
})

test.each(['models', 'models/checkpoints'])('where %s leads to another disk, it always does', async (name) => {
  const service = await createService()
  await install(service, 'v0.16.0')
  const library = writeTree(temporaryFolder(), { 'big.safetensors': 'weights' })
  rmSync(file(name), { recursive: true })
  symlinkSync(library, file(name))
  // Run in this order, each on what the one before has left: the new clone needs a damaged store,
  // and the next installation follows the removal.
  const changes = {
    update: () => install(service, 'v0.17.0'),
    repair: () => install(service),
    'new clone': () => {
      rmSync(file('.git', 'objects'), { recursive: true })
      return install(service)
    },
    removal: () => service.uninstall(),
    'next installation': () => install(service),
  }
  for (const [change, run] of Object.entries(changes)) {
    await run()
    // existsSync follows the link, so a link that is lost or leads nowhere gives false here and
    // realpathSync is not asked, which would throw. The name of the change stands in the
    // comparison to tell which one failed.
    const leadsTo = existsSync(file(name)) && realpathSync(file(name))
    expect([change, leadsTo, readTree(library)['big.safetensors']]).toEqual([change, library, 'weights'])
  }
})

test('an installation that has moved to another disk, with a link in its place, is updated where it is', async () => {
  const service = await createService()
  await install(service)
  const disk = join(temporaryFolder(), 'Zembrix')
  renameSync(host.installRoot, disk)
  // The service keeps the path it was created with and from now on reaches its files through the
  // link.
  symlinkSync(disk, host.installRoot)
  writeTree(comfy, { 'notes.txt': 'mine' })
  expect(await install(service, 'v0.16.0')).toMatchObject({ status: 'success' })
  expect([git(comfy, 'describe', '--tags'), read('notes.txt')]).toEqual(['v0.16.0', 'mine'])
})

test('a ComfyUI that has moved to another disk, with a link in its place, is installed there again', async () => {
  const service = await createService()
  await install(service)
  const disk = join(temporaryFolder(), 'big')
  renameSync(comfy, disk)
  symlinkSync(disk, comfy)
  writeTree(disk, { 'models/checkpoints/mine.safetensors': 'a checkpoint' })
  // The removal comes first and must leave the link itself standing, or the installation after it
  // would fill a new folder at the old place.
  for (const change of [() => service.uninstall(), () => install(service), () => install(service, 'v0.16.0')]) {
    await change()
    expect([realpathSync(comfy), read('models', 'checkpoints', 'mine.safetensors')]).toEqual([disk, 'a checkpoint'])
  }
  expect(git(disk, 'describe', '--tags')).toBe('v0.16.0')
})

test('a ComfyUI that has moved to another disk, with a link in its place, finds the application’s models', async () => {
  placeComfyModels(host.installRoot, ['checkpoints/made.safetensors'])
  const service = await createService()
  await install(service)
  appendFileSync(file('extra_model_paths.yaml'), 'mine:\n  loras: /l\n')
  // Deeper than the folder was before, so that a path relative to ComfyUI can't fit by chance
  // after the move.
  const disk = join(temporaryFolder(), 'deep', 'disk', 'big')
  mkdirSync(dirname(disk), { recursive: true })
  renameSync(comfy, disk)
  symlinkSync(disk, comfy)
  // The start writes the list of model folders anew for the place where ComfyUI lies now. No
  // repair is needed.
  await service.start()
  const headers = { Authorization: `Bearer ${service.getLoopbackAuthToken()}` }
  const loader = await fetch(`${service.baseUrl}/object_info/CheckpointLoaderSimple`, { headers })
  expect(await loader.text()).toContain('made.safetensors')
  // The user's own section is still the end of the file, unchanged by the rewriting.
  expect(read('extra_model_paths.yaml')).toMatch(/\nmine:\n  loras: \/l\n$/)
})

test.each([
  ['the packages of every node', /pip install.*(?:one|two).requirements/],
  ['its Manager', /clone.*ComfyUI-Manager/],
])('whoever stops an update doesn’t wait for %s', async (_, work) => {
  const service = await createService()
  await install(service)
  // Without it the update has to clone the Manager again, which one of the cases interrupts.
  rmSync(file('custom_nodes', 'ComfyUI-Manager'), { recursive: true })
  writeTree(file('custom_nodes'), { 'one/requirements.txt': 'numpy', 'two/requirements.txt': 'numpy' })
  const stop = new AbortController()
  const begun: string[] = []
  const { info } = host.log
  // Stays in place after the first match, unlike onceLogged: a second process that starts after
  // the stop would be counted as well.
  host.log.info = (message, ...rest) => {
    info(message, ...rest)
    if (!message.startsWith('Spawning') || !work.test(message)) return
    begun.push(message)
    stop.abort()
  }
  expect(await install(service, 'v0.16.0', stop.signal)).toMatchObject({ debugMessage: 'Installation stopped' })
  expect([begun.length, existsSync(file('custom_nodes', 'ComfyUI-Manager', '__init__.py'))]).toEqual([1, false])
})

test.each([
  ['v0.17.0', 'UV process with command: sync'],
  ['v0.16.0', 'UV process with command: pip install'],
])('a first installation of %s that is stopped while its packages come is none', async (version, work) => {
  const service = await createService()
  const stop = new AbortController()
  onceLogged(work, () => stop.abort())
  expect(await install(service, version, stop.signal)).toMatchObject({ debugMessage: 'Installation stopped' })
  // A stop is the user's wish and no failure, so no error details remain, and the half-filled
  // folder doesn't count as installed.
  expect(service.get_info()).toMatchObject({ status: 'notInstalled', isSetUp: false, errorDetails: null })
})

test.each(['first installation', 'change to other graphics cards'])(
  'a %s that is stopped after its packages came can be used',
  async (kind) => {
    const service = await createService()
    if (kind !== 'first installation') await install(service)
    // Changes the variant the service wants, so for an installation that exists already the
    // packages have to be exchanged.
    host.settings.productMode = 'voridu'
    const stop = new AbortController()
    onceLogged('extra wheels', () => stop.abort())
    expect(await install(service, undefined, stop.signal)).toMatchObject({ debugMessage: 'Installation stopped' })
    expect(await service.start()).toBe('running')
  },
)

test.each([/checkout --force \w{40}$/, /read-tree/])(
  'whoever stops an update at git %s keeps the version before',
  async (work) => {
    const service = await createService()
    await install(service)
    const stop = new AbortController()
    const { info } = host.log
    host.log.info = (message, ...rest) => {
      info(message, ...rest)
      // May match more than once; aborting again does nothing.
      if (work.test(message)) stop.abort()
    }
    expect(await install(service, 'v0.16.0', stop.signal)).toMatchObject({ debugMessage: 'Installation stopped' })
    expect([read('comfyui_version.py'), service.currentStatus]).toEqual(['__version__ = "0.17.0"\n', 'notYetStarted'])
  },
)

test('what is left of an update that was cut off costs nothing that people have put there since', async () => {
  const service = await createService()
  await install(service)
  const disk = temporaryFolder()
  writeTree(comfy, { 'models/loras/mine.safetensors': 'a LoRA' })
  rmSync(file('models', 'checkpoints'), { recursive: true })
  // A link to a folder that doesn't exist yet, as when the disk is not connected.
  symlinkSync(join(disk, 'checkpoints'), file('models', 'checkpoints'))
  // What an interrupted update has left: the old folder, still put aside, with a models folder
  // that can't be put back while the link leads nowhere.
  writeTree(`${comfy}.previous`, { 'models/checkpoints/put_checkpoints_here': '' })
  const outcomes = [await install(service)]
  // The disk is plugged in.
  mkdirSync(join(disk, 'checkpoints'))
  outcomes.push(await install(service))
  // The first try has to fail rather than replace the link or drop the old folder. With the disk
  // there, the second one can finish and clear up.
  expect(outcomes.map(({ status }) => status)).toEqual(['failed', 'success'])
  expect([read('models', 'loras', 'mine.safetensors'), existsSync(`${comfy}.previous`)]).toEqual(['a LoRA', false])
})

test('what is installed tells its version after the next start of the application, too', async () => {
  await install(await createService())
  // Emptied so that createService waits for the second service to publish, and not for what the
  // first one did.
  host.published.length = 0
  expect((await createService()).get_info().installedVersion).toEqual({ version: 'v0.17.0' })
  // Also where its start gets ahead of the first look at what is installed.
  const service = new ComfyUiBackendService(await findFreePort(49000, 49999), host)
  onTestFinished(async () => void (await service.stop()))
  expect(await service.start()).toBe('running')
  expect(service.get_info().installedVersion).toEqual({ version: 'v0.17.0' })
})

// One that git would read as an option, one that climbs out of a folder, and one with a space and
// a semicolon.
test.each(['--upload-pack=touch', '../evil', 'a b;c'])(
  'refuses the version "%s" before git sees it',
  async (version) => {
    const service = await createService()
    expect(await install(service, version)).toMatchObject({
      status: 'failed',
      debugMessage: expect.stringContaining("can't be a version"),
    })
  },
)

test('a custom node is there whole or not at all', async () => {
  const service = await createService()
  await install(service)
  const { customNodes } = service
  const nodes = { username: 'owner', repoName: 'nodes' }
  // Has the form of a full commit hash but names no commit. That is refused, while the unknown
  // branch name further down still ends in an installed node.
  expect(await customNodes.downloadCustomNode({ ...nodes, gitRef: '0'.repeat(40) })).toBe(false)
  const full = 'error: Failed to install\n  Caused by: No space left on device (os error 28)'
  uv.behave({ once: { 'pip install': full }, python: { ComfyUI: fakePython } })
  await expect(customNodes.installCustomNode(nodes)).rejects.toMatchObject({
    message: 'Failed to install: No space left on device (os error 28)',
    coded: { code: 'install/disk-full' },
  })
  // The files had already come when the packages failed, so they must be gone again or never have
  // counted.
  expect(customNodes.isCustomNodeInstalled(nodes)).toBe(false)
  // Whoever kills the application in the middle leaves what there is then.
  const there: boolean[] = []
  const { info } = host.log
  host.log.info = (message, ...rest) => {
    // Noted when the packages begin to come: until they are there, the node must not count as
    // installed.
    if (message.startsWith('Installing python requirements')) there.push(customNodes.isCustomNodeInstalled(nodes))
    info(message, ...rest)
  }
  const download = () => customNodes.downloadCustomNode({ ...nodes, gitRef: 'no-such-branch' })
  // Two requests at the same time both succeed, but the single entry in the list shows that the
  // requirements were installed once.
  expect([await Promise.all([download(), download()]), there]).toEqual([[true, true], [false]])
  expect(customNodes.isCustomNodeInstalled(nodes)).toBe(true)
  expect(await customNodes.uninstallCustomNode(nodes)).toBe(true)
  expect(await customNodes.uninstallCustomNode(nodes)).toBe(false)
  await expect(customNodes.downloadCustomNode({ ...nodes, repoName: '$(x)' })).rejects.toThrow('Invalid custom node')
})

test('a GPU that PyTorch does not see leaves ComfyUI on the CPU', async () => {
  const service = await createService()
  await install(service)
  writeFileSync(file('zmbx-variant.json'), '{"variant":"xpu"}')
  // No devices are set for the fake PyTorch, so the probe counts none and the service falls back
  // to the CPU, although the installed variant is xpu.
  await service.detectDevices()
  expect([service.comfyUiVariantName, service.devices.map(({ name }) => name)]).toEqual(['cpu', ['CPU']])
  // One device per line, as id, name and UUID. The first UUID, GPU-AB, comes out as "ab"; the
  // second device has none.
  vi.stubEnv('FAKE_TORCH_DEVICES', '0|Dravix A|GPU-AB\n1|Dravix B|')
  await service.detectDevices()
  expect(service.comfyUiVariantName).toBe('xpu')
  expect(service.devices).toMatchObject([{ id: '0', uuid: 'ab' }, { id: '1' }])
  expect(service.devices.filter(({ selected }) => selected)).toHaveLength(1)
})

test('a start that gets ahead of the look for devices uses the graphics card, too', async () => {
  host.settings.productMode = 'voridu'
  await install(await createService())
  const service = await createService()
  vi.stubEnv('FAKE_TORCH_DEVICES', '0|VORIDU A|\n1|VORIDU B|')
  host.settings.lastSelectedDevicePerBackend = { 'comfyui-backend': '1' }
  // Waits for the look for devices before it spawns. Otherwise the placeholder for any device
  // would be selected, and the stored choice "1" would be passed over.
  await service.start()
  const selected = service.devices.find((device) => device.selected)
  expect([service.comfyUiVariantName, selected?.name]).toEqual(['cuda', 'VORIDU B'])
})

test('a device that was chosen while ComfyUI was at work counts for the next run', async () => {
  host.settings.productMode = 'voridu'
  vi.stubEnv('FAKE_TORCH_DEVICES', '0|VORIDU A|\n1|VORIDU B|')
  const service = await createService()
  await install(service)
  await service.start()
  const statusAtNextRun = async () => {
    // The flags are the same empty list each time, so only a changed device can make this stop
    // ComfyUI.
    await service.setPresetParameters([])
    return service.currentStatus
  }
  expect(await statusAtNextRun()).toBe('running')
  await service.selectDevice('1')
  // Choosing a device must not end work in progress. The service remembers on which device its
  // process was started and compares only when the next run sets its parameters.
  expect(service.currentStatus).toBe('running')
  // The run starts it again.
  expect(await statusAtNextRun()).toBe('stopped')
  await service.start()
  expect(await statusAtNextRun()).toBe('running')
})

test('a half-deleted folder is not installed, and is removed as a whole', async () => {
  // The folder exists but has no main.py, and that file decides whether anything is installed.
  mkdirSync(comfy)
  const service = await createService()
  expect(await service.serviceIsSetUp()).toBe(false)
  await service.uninstall()
  expect([existsSync(comfy), service.currentStatus]).toEqual([false, 'notInstalled'])
})
