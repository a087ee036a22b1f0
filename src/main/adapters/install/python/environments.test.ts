import { existsSync } from 'node:fs'
import { chmod, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../../tests/fakes/tree.ts'
import { installFakeUv } from '../../../../../tests/fakes/uv/install.ts'
import {
  checkBackend,
  checkBackendWithDetails,
  ensureManagedPython,
  installBackend,
  installBackendWithExtra,
  readJsonAnswer,
} from './environments.ts'
import { installPypiPackage, isPackageInstalled, packageName } from './packages.ts'
import { venvFolder, type UvTools } from './uv.ts'
import { removeBrokenVenv, toWindowsLongPath, venvIsUsable } from './venv.ts'

let uv: UvTools
let fake: ReturnType<typeof installFakeUv>
let venv: string

beforeEach(async () => {
  const root = temporaryFolder()
  uv = {
    root,
    tools: join(root, 'tools'),
    isSharedInstall: () => false,
    log: { info: () => {}, warn: () => {}, error: () => {} },
  }
  fake = installFakeUv(uv.tools)
  venv = venvFolder(uv, 'service')
})
afterEach(() => void vi.unstubAllEnvs())

const commands = () => fake.calls().map(({ args }) => args.join(' ').replaceAll(uv.root, '<root>'))

async function husk(config = '') {
  await mkdir(join(venv, 'lib'), { recursive: true })
  await writeFile(join(venv, 'pyvenv.cfg'), config)
}

test('an installation makes the environment and brings it in line with the lock', async () => {
  await husk()
  await expect(checkBackend(uv, 'service')).rejects.toThrow('Python environment for service is missing its interpreter')
  await installBackendWithExtra(uv, 'service', 'cpu', { env: { UV_TORCH_BACKEND: 'cu128' } })
  await checkBackend(uv, 'service', 'cpu')

  expect(commands()).toEqual([
    'venv --directory <root> --project service --allow-existing --relocatable',
    'sync --directory <root> --project service --extra cpu',
    'sync --check --directory <root> --project service --extra cpu',
  ])
  expect(fake.calls()[1]!.env).toMatchObject({
    UV_TORCH_BACKEND: 'cu128',
    UV_NO_CONFIG: '1',
    UV_PYTHON_INSTALL_DIR: join(uv.root, 'python-interpreter'),
  })
  expect(existsSync(join(venv, 'lib'))).toBe(false)
})

test("uv never sees the application's own environment, and copies files on a shared installation", async () => {
  vi.stubEnv('VIRTUAL_ENV', '/somewhere')
  uv.isSharedInstall = () => true
  await installBackend(uv, 'service', { env: { UV_LINK_MODE: 'hardlink' } })
  expect(fake.calls()[0]!.env).toMatchObject({ UV_LINK_MODE: 'copy' })
  expect(fake.calls()[0]!.env).not.toHaveProperty('VIRTUAL_ENV')
})

test('a damaged cache is passed over once; any other failure is told in the words of uv', async () => {
  const onCacheCorruption = vi.fn()
  fake.behave({ once: { 'sync ': 'error: Hash mismatch for torch' } })
  await installBackend(uv, 'service', { onCacheCorruption })
  expect(onCacheCorruption).toHaveBeenCalledOnce()
  expect(commands().at(-1)).toBe('sync --directory <root> --project service --no-cache')

  fake.behave({ fail: { 'sync ': 'error: No solution found' } })
  await expect(installBackend(uv, 'service', { onCacheCorruption })).rejects.toThrow(/^error: No solution found$/)
  expect(onCacheCorruption).toHaveBeenCalledOnce()
})

test('a uv that is missing or can not be started fails instead of waiting', async () => {
  await writeFile(join(uv.tools, 'uv.exe'), '#!/no/such/interpreter')
  await expect(installBackend(uv, 'service')).rejects.toMatchObject({ code: 'ENOENT' })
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
  expect(await details()).toEqual([false, 'create', true, false, -1])
  await installBackend(uv, 'service')
  expect(await details()).toEqual([true, 'check', false, false, 0])
  await rm(join(venv, 'synced'))
  expect(await details()).toEqual([true, 'sync', false, true, 1])
  expect(await details({ skipLockfileCheck: true })).toEqual([true, 'check', false, false, 0])
  fake.behave({ fail: { '--check': 'panic' } })
  expect(await details()).toEqual([true, 'unknown', false, true, -1])
})

test.each([
  ['Resolved 3 packages\n{"sync":{"action":"check"}}\ndone', { sync: { action: 'check' } }],
  ['{\n "sync": { "action": "sync" }\n}\n', { sync: { action: 'sync' } }],
])('finds the answer in the output', (stdout, answer) => {
  expect(readJsonAnswer(stdout)).toEqual(answer)
})

test('a folder that is no usable environment is removed, a usable one stays', async () => {
  expect(await removeBrokenVenv(venv)).toBe(false)
  await installBackend(uv, 'service')
  expect([venvIsUsable(venv), await removeBrokenVenv(venv)]).toEqual([true, false])

  await writeFile(join(venv, 'pyvenv.cfg'), 'Home = /no/such/python\n')
  const readOnly = join(venv, 'read-only')
  await mkdir(readOnly)
  await writeFile(join(readOnly, 'file'), '')
  await chmod(readOnly, 0o555)
  expect([venvIsUsable(venv), await removeBrokenVenv(venv), existsSync(venv)]).toEqual([false, true, false])
})

test('a managed interpreter is never one of the system', async () => {
  await ensureManagedPython(uv, '3.12')
  expect(commands()).toEqual(['python install 3.12', 'python find 3.12'])
  expect(fake.calls()[1]!.env).toMatchObject({ UV_PYTHON_PREFERENCE: 'only-managed' })
})

test.each([
  ['torch==2.9.0', 'torch'],
  ['numpy>=1,<3', 'numpy'],
  ['requests', 'requests'],
  ['https://host/a/insightface-0.7.3-cp312.whl', 'insightface'],
])('looks %s up by its name', (specifier, name) => {
  expect(packageName(specifier)).toBe(name)
})

test.each(['--python=/tmp/evil', ' -e .', 'http://host/a-1.0.whl', 'a @ HTTP://host/a-1.0.whl', 'git+http://host/a'])(
  'refuses the package "%s"',
  async (specifier) => {
    await expect(installPypiPackage(uv, 'service', specifier)).rejects.toThrow('Refusing')
    await expect(isPackageInstalled(uv, 'service', specifier)).rejects.toThrow('Refusing')
    expect(fake.calls()).toEqual([])
  },
)

test.each([
  ['C:\\a\\b', '\\\\?\\C:\\a\\b'],
  ['\\\\server\\share', '\\\\?\\UNC\\server\\share'],
  ['\\\\?\\C:\\a', '\\\\?\\C:\\a'],
])('long Windows path of %s', (path, long) => {
  expect(toWindowsLongPath(path)).toBe(long)
})
