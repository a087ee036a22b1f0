/*
 * Takes the SSD-offload variant of the service through install, launch, replacement and refusal,
 * against a local release server and with system commands mocked. Each test begins with
 * `computer`, which builds the service, and most then drain `install`. The package description is
 * one shared object: tests change its fields after the service exists, and the next setup or
 * choice sees the new values.
 */
import { createHash } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeLlamaServer, placeLocalModel } from '../../../../../tests/fakes/llama-server/start.ts'
import { startReleaseServer, releaseArchive } from '../../../../../tests/fakes/releaseServer.ts'
import type { SetupProgress } from '../../../../common/types/services.ts'
import type { runCommand } from '../../install/processes/osProcessHelper.ts'
import { binary } from '../../install/tools.ts'
import { createTestHost } from '../testHost.ts'
import { LlamaCppBackendService } from './llamaCppBackendService.ts'

const MODEL = 'maker/tiny-GGUF/tiny.gguf'
const EMBEDDING = 'maker/embed-GGUF/embed.gguf'
const archive = releaseArchive({
  [binary('llama-server')]: { copyOf: fakeLlamaServer },
  'nmb.exe': '',
  'create.cmd': '',
  'delete.cmd': '',
})

async function computer() {
  const releases = await startReleaseServer(archive)
  onTestFinished(() => releases.stop())
  const host = await createTestHost()
  const batches: string[] = []
  const run = vi.fn<typeof runCommand>(async (command, args) => {
    // A command that names a script file has it read while it runs, so the text is kept even if
    // the file doesn't outlast the command.
    const [, file] = /-FilePath '([^']+)'/.exec(args.at(-1)!) ?? []
    if (file) batches.push(await readFile(file, 'utf8'))
    // Other commands get a version answer. AB12.34 matches the build in the address below, so a
    // fresh install doesn't count as outdated.
    const stdout = file ? '' : 'AB12.34 / b10666'
    return { stdout, stderr: '', exitCode: 0, command, args, duration: 0, timestamp: '' }
  })
  const offload = {
    address: `${releases.url}/Nimbrel_AB12.34_x64.tar.gz`,
    sha256: createHash('sha256').update(archive).digest('hex'),
    createScript: 'create.cmd',
    deleteScript: 'delete.cmd',
    legacyConfigName: '',
  }
  // Off Windows, the build skips its configuration files, its service and the check for a newer
  // build. Naming the platform here runs those branches on any computer.
  const effects = { platform: 'win32' as const, run, package: offload }
  const service = new LlamaCppBackendService(39001, host, { delayMs: 100 }, effects)
  onTestFinished(async () => void (await service.stop()))
  await service.updateSettings({ serviceName: service.name, llamaCppBuildVariant: 'ssd-offload' })
  return { service, host, batches, offload, effects }
}

async function install(service: LlamaCppBackendService): Promise<SetupProgress> {
  let last: SetupProgress | undefined
  // A failed setup arrives as a last record with status `failed`, not as an exception, so only the
  // final record matters.
  for await (const record of service.set_up()) last = record
  return last!
}

test("the partner's build is installed with its service, and its servers read their own configurations", async () => {
  const { service, host, batches } = await computer()
  expect(await install(service)).toMatchObject({ status: 'success' })
  // One batch with the delete script first: an existing service is removed before it is created
  // anew.
  expect(batches).toEqual([expect.stringMatching(/delete\.cmd"\r\ncall "[^"]+create\.cmd"$/)])
  // The path climbs one folder because servers run in the build's own folder, while the
  // configuration lies beside it.
  expect(service.get_info()).toMatchObject({
    llamaCppTrevaneArtifactReady: true,
    llamaCppStandardArtifactReady: false,
    llamaCppSsdOffloadConfigPath: join('..', 'nimbrel_config.json'),
  })

  await placeLocalModel(host.installRoot, MODEL)
  const embeddings = join(host.installRoot, 'models', 'LLM', 'embedding', 'llamaCPP', 'maker---embed-GGUF')
  await mkdir(embeddings, { recursive: true })
  await writeFile(join(embeddings, 'embed.gguf'), '{}')
  await service.ensureBackendReadiness(MODEL, EMBEDDING)
  expect(service.llmServerArgs()?.join(' ')).toContain(`--config-file ${join('..', 'nimbrel_config.json')}`)
  // Only the chat server's arguments can be asked for; those of the embedding server are read from
  // its log line.
  const launched = host.lines.find((line) => line.startsWith('Starting embedding server'))
  expect(launched).toContain(join('..', 'nimbrel_embedding_config.json'))
  expect(launched).toMatch(/--ctx-size 768 --host 127\.0\.0\.1$/)
})

test('an older build is replaced as soon as the window has chosen it, once', async () => {
  const { service, host, effects } = await computer()
  await install(service)
  // The mock still reports AB12.34, so the installed build now differs from the wanted AB12.35.
  // The archive and its checksum stay the same.
  effects.package.address = effects.package.address.replace('AB12.34', 'AB12.35')
  const later = new LlamaCppBackendService(39003, host, undefined, effects)
  const choose = () => later.updateSettings({ serviceName: later.name, llamaCppBuildVariant: 'ssd-offload' })
  await choose()
  const updates = () => host.lines.filter((line) => line === 'Nimbrel update: service set up completely').length
  // The replacement may still be running when `updateSettings` resolves, hence the polling.
  await expect.poll(updates).toBe(1)
  expect(later.setUpInProgress).toBe(false)
  // The mocked version never changes, so a second comparison would log another replacement. One
  // line proves that the check isn't repeated.
  await choose()
  expect(host.lines.filter((line) => line.includes('is to be replaced'))).toHaveLength(1)
})

test('a package that is not the pinned one, or not wholly known, is refused before anything changes', async () => {
  const { service, batches, offload } = await computer()
  // Well formed but wrong: the archive is fetched and hashed before it is refused.
  offload.sha256 = '0'.repeat(64)
  expect(await install(service)).toMatchObject({
    status: 'failed',
    debugMessage: expect.stringContaining("isn't the one that this release was made for") as string,
  })
  offload.sha256 = ''
  expect(await install(service)).toMatchObject({
    status: 'failed',
    debugMessage: expect.stringContaining('This build has no checksum of the SSD-offload package') as string,
  })
  // Neither attempt got as far as touching the Windows service.
  expect(batches).toEqual([])
  expect(service.isSetUp).toBe(false)
})
