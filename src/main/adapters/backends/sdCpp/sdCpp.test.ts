/*
 * Exercises the image server's service from installation to removal on any system, with Windows
 * itself faked. The rules for parsing and quoting are tested on plain values first. The later
 * tests run the real service class: its archives are dummies, its unpacking writes a small Node
 * server in place of sd-server, and `run` plays PowerShell, the administrator and the partner's
 * service. The shared `host`, `install` and `windows` are made anew before each test, and a test
 * changes `windows` to have consent refused or another program running.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { placeProgram } from '../../../../../tests/fakes/program.ts'
import { startReleaseServer } from '../../../../../tests/fakes/releaseServer.ts'
import { writeTree } from '../../../../../tests/fakes/tree.ts'
import type { RequiredModel } from '../../../../common/types/preset.ts'
import type { SetupProgress } from '../../../../common/types/services.ts'
import { findFreePort } from '../../install/freePort.ts'
import type { runCommand } from '../../install/processes/osProcessHelper.ts'
import { createTestHost, type TestHost } from '../testHost.ts'
import { sdcppPackageFiles } from './packages.ts'
import {
  isInsideWindowsDir,
  parseNmbDitServiceQuery,
  quoteServiceBinaryCommand,
  SDCPP_NMB_READY_MARKER,
} from './partnerService.ts'
import { SdCppBackendService, type SdCppEffects } from './sdCppBackendService.ts'
import {
  buildSdServerArgs,
  describeExitCode,
  parseSdServerDevices,
  parseSdServerHealth,
  parseSdServerVersion,
  resolveSdCppImageModels,
} from './sdServerRules.ts'

// The path may come bare with blanks, in quotes with arguments, or bare with arguments, where it
// ends at the first '.exe' before a blank. Blank output means that there is no service.
test.each([
  ['Running\r\nC:\\Program Files\\x\\nmb_dit.exe', { running: true, binary: 'C:\\Program Files\\x\\nmb_dit.exe' }],
  ['Stopped\n"C:\\a b\\nmb_dit.exe" -service', { running: false, binary: 'C:\\a b\\nmb_dit.exe' }],
  ['Running\nC:\\a b\\nmb_dit.exe -service', { running: true, binary: 'C:\\a b\\nmb_dit.exe' }],
  ['\r\n', undefined],
])('the service behind %j', (output, info) => {
  expect(parseNmbDitServiceQuery(output)).toEqual(info)
})

// Letter case doesn't count. A sibling whose name merely begins alike is outside, as the relative
// path starts with '..'; the folder itself gives an empty path, and another drive gives an
// absolute one.
test.each([
  ['C:\\Apps\\Product Folder\\a.exe', 'c:\\apps\\product folder', true],
  ['C:\\x\\server2\\nmb_dit.exe', 'C:\\x\\server', false],
  ['C:\\x', 'C:\\x', false],
  ['D:\\x\\a', 'C:\\x', false],
])('%s in %s: %j', (path, folder, isInside) => {
  expect(isInsideWindowsDir(path, folder)).toBe(isInside)
})

test('the answers of sd-server, and what it is told', () => {
  // In a batch line '&' would end the command and '%' would start a variable, so they become '^&'
  // and '%%'.
  expect(quoteServiceBinaryCommand('nmb_dit_service', 'C:\\R&D 100%\\nmb_dit.exe')).toBe(
    'sc.exe config nmb_dit_service binPath= "\\"C:\\R^&D 100%%\\nmb_dit.exe\\""',
  )
  // The HTTP status outweighs the body: a 503 that says 'ok' still means loading. So does a 200
  // whose body isn't JSON, as the next line shows.
  expect(parseSdServerHealth(503, '{"status":"ok"}').state).toBe('loading')
  expect(parseSdServerHealth(200, 'starting')).toEqual({ state: 'loading' })
  // Lines are split at the tab. The CPU entry and a line without a tab are left out, which leaves
  // one device of three lines.
  expect(parseSdServerDevices('SYCL0\tSome GPU\r\nCPU\tSome CPU\r\nnoise\n')).toEqual([
    { id: 'SYCL0', name: 'Some GPU' },
  ])
  expect(parseSdServerVersion('sd-server 1.2.3.4 A1')).toEqual({ version: '1.2.3.4', releaseTag: 'A1' })
  expect(parseSdServerVersion('sd-server 1.2.3b2\nmore')).toEqual({ version: '1.2.3b2' })
  expect(parseSdServerVersion('usage: sd-server [options]')).toBeUndefined()
  // The second and third numbers are the same 32 bits read as unsigned and as signed: -1073741515
  // + 4294967296 = 3221225781. Node gives null as the exit code when a signal ended the process.
  expect([1, 3221225781, -1073741515, null].map(describeExitCode)).toEqual([
    ...['1', '0xC0000135', '0xC0000135'],
    'none (killed by a signal)',
  ])
  const models = { diffusionModel: 'd', vae: 'v', llm: 'l' }
  const launch = { ...models, port: 46001, outputFolder: 'out', offloadFolder: 'o', device: 'SYCL0' }
  expect(buildSdServerArgs(launch).join(' ')).toBe(
    '--preset --output-dir out --listen-ip 127.0.0.1 --listen-port 46001 --image-diffusion-model d --image-vae v --image-llm l --offload-path o --device SYCL0',
  )
  // The 'unet' and 'clip' entries fill the diffusion model and the llm, and an unrelated type is
  // ignored, so only 'vae' is named as missing.
  const required = ['unet', 'clip', 'nsfwdetector'].map((type) => ({ type, model: `o/r/${type}.gguf` }))
  expect(resolveSdCppImageModels(required, (type) => `/m/${type}`)).toEqual({ missing: ['vae'] })
  // The slash at the end of the base must not be doubled, and just the file that has a pin carries
  // one.
  const pins = { baseUrl: 'https://store/', sha256: { 'P1_x64.zip': 'abc' } }
  expect(sdcppPackageFiles('P1', pins)).toEqual([
    { url: 'https://store/P1_x64.zip', fileName: 'P1_x64.zip', sha256: 'abc' },
    { url: 'https://store/P1_x64_addon-sycl.zip', fileName: 'P1_x64_addon-sycl.zip' },
  ])
})

/** Serves its health as its first weights say. */
const SERVER = `#!/usr/bin/env node
const value = (flag) => process.argv[process.argv.indexOf(flag) + 1]
if (process.argv.includes('--list-devices')) return console.log('SYCL0\\tSome GPU')
if (process.argv.includes('--version')) return console.log('sd-server 1.2.3.4')
const { health, exit } = JSON.parse(require('node:fs').readFileSync(value('--image-diffusion-model'), 'utf8'))
console.log('loading weights')
if (exit) process.exit(exit)
require('node:http').createServer((_, response) => response.end(JSON.stringify(health))).listen(value('--listen-port'), '127.0.0.1')
`
/**
 * The zip signature and one more byte: enough for verifyZip, and the faked unpacking never opens
 * it.
 */
const ARCHIVE = Buffer.from([0x50, 0x4b, 0x03, 0x04, 1])
/**
 * The name given for 'unet' picks the behaviour of the server, since SERVER reads its health or
 * exit code out of that weights file. 'o/r/quick' is looked for under 'o---r/quick' in the model
 * folder.
 */
const required = (file = 'quick'): RequiredModel[] =>
  Object.entries({ unet: file, clip: 'text', vae: 'vae' }).map(([type, name]) => ({ type, model: `o/r/${name}` }))

let host: TestHost
let install: string
/** Whether the administrator agrees, and which program the partner's service runs. */
let windows: { agrees: boolean; binary: string }

/**
 * Tells three callers apart: anything but PowerShell is sd-server being asked for its version or
 * devices, a last argument that begins with '$service' is the query for the partner's service, and
 * the rest are elevated batches.
 */
const run = vi.fn<typeof runCommand>(async (command, args) => {
  const result = { stdout: '', stderr: '', exitCode: 0, command, args, duration: 0, timestamp: '' }
  if (command !== 'powershell.exe')
    return { ...result, stdout: args[0] === '--version' ? 'sd-server 1.2.3.4' : 'SYCL0\tGPU' }
  // An empty binary gives empty output, which the parser reads as no service.
  if (args.at(-1)!.startsWith('$service'))
    return { ...result, stdout: windows.binary && `Running\r\n"${windows.binary}"` }
  if (!windows.agrees) throw new Error('The operation was canceled by the user')
  const [, file] = /-FilePath '([^']+)'/.exec(args.at(-1)!)!
  // The batch is read as written to disk. If it calls create.cmd, the service runs the packaged
  // program afterwards; otherwise it was a removal and the service is gone.
  const batch = await readFile(file!, 'utf8')
  windows.binary = batch.includes('create.cmd') ? join(install, 'nmb_dit.exe') : ''
  return result
})

beforeEach(async () => {
  // The callback reads `host` only when it is called, after this assignment has finished.
  host = await createTestHost({ modelFolder: (type) => join(host.installRoot, 'models', type) })
  install = join(host.installRoot, 'sdcpp-trevane', 'server')
  windows = { agrees: true, binary: '' }
  const health = (name: string, behaviour: object) => [`models/unet/o---r/${name}`, JSON.stringify(behaviour)]
  writeTree(host.installRoot, {
    ...Object.fromEntries([
      health('quick', { health: { status: 'ok' } }),
      health('slow', { health: { status: 'loading' } }),
      health('faulty', {
        health: { status: 'error', error: { code: 'example_failure', message: 'Something went wrong.' } },
      }),
      health('ending', { exit: 3 }),
    ]),
    'models/clip/o---r/text': '',
    'models/vae/o---r/vae': '',
  })
})

/** Claimed, as the application does it: another run of these tests may be under way. */
const port = await findFreePort(46000, 46999)

function createService(baseUrl = 'https://store', sha256: Record<string, string> = {}) {
  const packages = { baseUrl, sha256, part: 'P1', createScript: 'create.cmd', deleteScript: 'delete.cmd' }
  const unpack: SdCppEffects['unpack'] = async (archive, folder) => {
    // The second archive brings only the library, without which the service doesn't count as
    // installed.
    if (archive.includes('addon')) return void (await writeFile(join(folder, 'ggml-sycl.dll'), ''))
    writeTree(folder, {
      'server.js': SERVER,
      'nmb_dit.exe': 'x',
      'scripts/create.cmd': '',
      'scripts/delete.cmd': '',
    })
    // A script is started through its first line only if it is executable.
    await chmod(join(folder, 'server.js'), 0o755)
    placeProgram(join(folder, 'server.js'), join(folder, 'sd-server.exe'))
  }
  // Claiming to be Windows lets the installation run on any system, and the short poll keeps the
  // starts quick.
  const service = new SdCppBackendService(port, host, { platform: 'win32', run, unpack, packages, pollMs: 10 })
  // Runs after a failed test too, so no server process outlives it.
  onTestFinished(async () => void (await service.stop()))
  return service
}

/**
 * Set-up reports failures as records instead of throwing, so the last record tells the outcome.
 */
async function setUp(service: SdCppBackendService): Promise<SetupProgress> {
  // Fixes the part number, and so the archive names, whatever version the host has bundled.
  await service.updateSettings({ serviceName: service.name, releaseTag: 'P1' })
  let last: SetupProgress | undefined
  for await (const record of service.set_up()) last = record
  return last!
}

async function installed() {
  const folder = join(host.installRoot, 'offline')
  await mkdir(folder)
  for (const { fileName } of sdcppPackageFiles('P1', { baseUrl: '', sha256: {} }))
    await writeFile(join(folder, fileName), ARCHIVE)
  host.settings.sdcppPackageDir = folder
  const service = createService()
  expect(await setUp(service)).toMatchObject({ status: 'success' })
  return service
}

test('is set up from a folder, serves pictures, and keeps the server for the same weights', async () => {
  const service = await installed()
  expect(service.get_info()).toMatchObject({
    isSetUp: true,
    devices: [{ id: 'SYCL0' }],
    installedVersion: { version: '1.2.3.4' },
  })
  const url = await service.startForPreset(required())
  // The same process after the second start proves that the server was kept, not started again at
  // the same address.
  const [pid] = service.ownedPids()
  expect(await (await fetch(url)).json()).toEqual({ status: 'ok' })
  expect(await service.startForPreset(required())).toBe(url)
  expect(service.ownedPids()).toEqual([pid])
  expect(service.getImageServerUrl()).toBe(url)
})

test('a start that fails says why and leaves nothing; a later one takes the place of one that loads', async () => {
  const service = await installed()
  await expect(service.startForPreset(required('faulty'))).rejects.toThrow(
    'sd-server start-up problem example_failure: Something went wrong.',
  )
  // The weights make the server print one line and exit with code 3, so the message must hold that
  // line as its last output.
  await expect(service.startForPreset(required('ending'))).rejects.toThrow(
    /exited during start-up with code 3\n\nLast output from sd-server:\nloading weights/,
  )
  await expect(service.startForPreset(required('none'))).rejects.toThrow('Model file not found')
  await expect(service.startForPreset([])).rejects.toThrow('no diffusion model, llm, vae file for sd-server')
  expect(service.ownedPids()).toEqual([])

  // The rejection is caught at once: it arrives while the test awaits something else and would
  // otherwise count as unhandled.
  const first = service.startForPreset(required('slow')).catch((error: Error) => error.message)
  // The slow server must have been spawned before the next start, or there would be no loading
  // process to replace.
  await expect.poll(() => service.ownedPids()).toHaveLength(1)
  await service.startForPreset(required())
  expect(await first).toBe('Loading the model was stopped')
  expect(service.ownedPids()).toHaveLength(1)

  // No such file exists, so its digest can't be computed and the service counts as running a
  // foreign program.
  windows.binary = '/another/nmb_dit.exe'
  // Needed, because a server that already runs with the same weights would be kept without asking
  // about the partner's service.
  await service.stop()
  await expect(service.startForPreset(required())).rejects.toThrow('is running another nmb_dit.exe. Repair')
})

test('a download that is missing or another one than pinned changes nothing', async () => {
  const server = await startReleaseServer(ARCHIVE)
  onTestFinished(() => server.stop())
  const pinned = createService(server.url, { 'P1_x64.zip': '0'.repeat(64) })
  expect(await setUp(pinned)).toMatchObject({
    status: 'failed',
    debugMessage: expect.stringContaining('sha256 is') as string,
  })
  // The failed check has removed the download.
  expect(existsSync(join(host.installRoot, 'sdcpp-trevane', 'P1_x64.zip'))).toBe(false)
  const right = { 'P1_x64.zip': createHash('sha256').update(ARCHIVE).digest('hex') }
  expect(await setUp(createService(server.url, right))).toMatchObject({ status: 'success' })
  // From here on each request gets a 404, while the installation made just before is still on
  // disk.
  server.answer((_, response) => response.writeHead(404).end())
  const again = createService(server.url, right)
  expect(await setUp(again)).toMatchObject({ debugMessage: expect.stringContaining('P1_x64.zip: HTTP 404') as string })
  // The download fails before the old folder is removed, so the earlier installation still counts.
  expect(again.isSetUp).toBe(true)
})

test('without the administrator it is neither set up nor removed', async () => {
  const service = await installed()
  windows.agrees = false
  // The service runs from the folder to be deleted, so removal needs consent first and stops
  // before any file is touched.
  await expect(service.uninstall()).rejects.toThrow('nothing was removed')
  expect(existsSync(join(install, 'sd-server.exe'))).toBe(true)
  // With no service in the way the old folder, marker included, goes without a prompt. The refusal
  // then hits the switch to the new program, which is why the step is 'configure-nmb-dit' and no
  // marker is written.
  windows.binary = ''
  expect(await setUp(service)).toMatchObject({ step: 'configure-nmb-dit', status: 'failed' })
  expect(existsSync(join(install, SDCPP_NMB_READY_MARKER))).toBe(false)
  expect(service.isSetUp).toBe(false)
})
