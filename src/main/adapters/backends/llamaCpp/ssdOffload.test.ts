/*
 * Checks how the two configuration files are seeded and mended, how a command line is made to name
 * one of them, and how the Windows service is changed and stopped. Pure functions are run on small
 * inputs, while prepareOffloadConfigs works on real files in a temporary folder. For the service,
 * a fake command runner records the text of each batch instead of running it. The steps of the
 * last test build on each other: folder b gets its create script only after the attempt without
 * one has failed.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder, writeTree } from '../../../../../tests/fakes/tree.ts'
import type { runCommand } from '../../install/processes/osProcessHelper.ts'
import {
  prepareOffloadConfigs,
  reconcileConfig,
  seededEmbeddingConfig,
  seededLlmConfig,
  ssdOffloadBuildFromProductVersion,
  ssdOffloadBuildFromUrl,
  withConfigFileArg,
} from './ssdOffload.ts'
import {
  configureOffloadService,
  readInstalledOffloadBuild,
  stopOffloadRuntime,
  trevaneCleanupDirs,
} from './ssdOffloadWindows.ts'

/**
 * A log path that the stub below accepts, so that rows using it get no note or change on its
 * account.
 */
const path = { debug_log_path: '/there' }
const reconciled = (config: Record<string, unknown>) =>
  reconcileConfig(config, '/service', (name) => name === '/there' || name === `/service${sep}`)

// In the first row the 10 moves from ssd_kv_offload_gb to cache_kv_offload_gb and then becomes -1;
// the absent vram budget is added because a common section marks a chat configuration. The second
// and fourth rows have no such mark, so missing budgets stay missing. In the third, fit was all
// that common held, so the whole section goes.
test.each([
  [
    { common: { gpu_layers: '999' }, nimbrel: { ...path, ssd_kv_offload_gb: 10, offload_path: '/there' } },
    { common: { gpu_layers: '999' }, nimbrel: { ...path, cache_kv_offload_gb: -1, vram_experts_cached_gb: -1 } },
  ],
  [
    { mine: 1, nimbrel: { debug_log_path: 'Z:\\logs' } },
    { mine: 1, nimbrel: { debug_log_path: `/service${sep}` } },
  ],
  [
    { common: { fit: 'off' }, nimbrel: { ...path, cache_kv_offload_gb: 0, vram_experts_cached_gb: 10 } },
    { nimbrel: { ...path, cache_kv_offload_gb: -1, vram_experts_cached_gb: -1 } },
  ],
  [{ nimbrel: { ...path, cache_kv_offload_gb: 4 } }, { nimbrel: { ...path, cache_kv_offload_gb: -1 } }],
])('an older configuration %j is brought up to date', (old, config) => {
  expect(reconciled(old).config).toEqual(config)
})

// Empty notes are what keeps prepareOffloadConfigs from rewriting a file at each start.
test('a fresh configuration stays as it is', () => {
  expect(reconciled(seededLlmConfig('/service')).notes).toEqual([])
  expect(reconciled(seededEmbeddingConfig('/service')).notes).toEqual([])
})

// The second run finds the old name gone and nothing left to reconcile. The damaged file fails in
// JSON.parse, which ends in a warning before anything is written.
test('configurations are written once, under an older name too, and one that is damaged is left alone', async () => {
  const serviceFolder = temporaryFolder()
  writeTree(serviceFolder, { 'old.json': '{"mine":1,"common":{}}', 'nimbrel_embedding_config.json': 'damaged' })
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() }
  await prepareOffloadConfigs({ serviceFolder, legacyName: 'old.json', log, source: 'test' })
  await prepareOffloadConfigs({ serviceFolder, legacyName: 'old.json', log, source: 'test' })
  const read = (name: string) => readFile(join(serviceFolder, name), 'utf8')
  expect(JSON.parse(await read('nimbrel_config.json'))).toMatchObject({ mine: 1 })
  expect(await read('nimbrel_embedding_config.json')).toBe('damaged')
  expect(existsSync(join(serviceFolder, 'old.json'))).toBe(false)
})

// A second mention is dropped along with its value. In the last row --jinja begins with a dash, so
// it isn't mistaken for the file name and survives.
test.each([
  ['--gpu-layers 999 --config-file old', '--gpu-layers 999 --config-file new'],
  ['--config-file=old -fa on', '--config-file=new -fa on'],
  ['-fa on', '-fa on --config-file new'],
  ['--config-file a -fa on --config-file b', '--config-file new -fa on'],
  ['--config-file --jinja', '--config-file new --jinja'],
])('%s names our configuration', (args, expected) => {
  expect(withConfigFileArg(args.split(' '), 'new').join(' ')).toBe(expected)
})

test('the build of a package and of an installed program', () => {
  expect(ssdOffloadBuildFromUrl('https://store/Nimbrel_AB12.34_x64.zip')).toBe('AB12.34')
  expect(ssdOffloadBuildFromProductVersion('AB12.34 / b9568\r\n')).toBe('AB12.34')
  expect(['', 'b9568'].map(ssdOffloadBuildFromProductVersion)).toEqual([undefined, undefined])
})

test("the partner's service is changed and stopped behind one prompt each", async () => {
  const root = temporaryFolder()
  writeTree(root, { 'a/nmb.exe': '', 'a/llama-server.exe': '', 'b/delete.cmd': '', 'c/llama-server': '' })
  const [a, b, c] = ['a', 'b', 'c'].map((name) => join(root, name)) as [string, string, string]
  const batches: string[] = []
  // The batch is read while the command runs, from the path in its last argument. The version
  // query names no such file, so it adds no batch and just gets the stamp back.
  const run = vi.fn<typeof runCommand>(async (command, args) => {
    const [, file] = /-FilePath '([^']+)'/.exec(args.at(-1)!) ?? []
    if (file) batches.push(await readFile(file, 'utf8'))
    const stdout = 'AB12.34 / b1'
    return { stdout, stderr: '', exitCode: 0, command, args, duration: 0, timestamp: '' }
  })
  const effects = { name: 'test', run, log: { info: () => {}, warn: () => {}, error: () => {} } }
  const scripts = { createScript: 'create.cmd', deleteScript: 'delete.cmd' }
  expect(trevaneCleanupDirs([a, b, c], scripts)).toEqual([a, b])
  await stopOffloadRuntime([a, b, c], scripts, effects)
  // Folder c has neither the process's program nor a delete script, so this call returns before a
  // batch is made.
  await stopOffloadRuntime([c], scripts, effects)
  await expect(configureOffloadService(b, scripts, effects)).rejects.toThrow('setup script not found')
  writeTree(b, { 'create.cmd': '' })
  await configureOffloadService(b, scripts, effects)
  // Two batches for four calls. Folder a has no delete script, so its taskkill follows the cd
  // directly; in the second batch deletion comes before creation, which is the last line.
  expect(batches).toEqual([
    expect.stringMatching(/cd \/d "[^"]+a"\r\ntaskkill [^]+cd \/d "[^"]+b"\r\ncall "[^"]+delete.cmd"\r\ntaskkill/),
    expect.stringMatching(/call "[^"]+delete.cmd"\r\ncall "[^"]+create.cmd"$/),
  ])
  expect(await readInstalledOffloadBuild(join(a, 'llama-server.exe'), effects)).toBe('AB12.34')
})
