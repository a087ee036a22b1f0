/*
 * Drives one running application through the life of two of its services: set-up, start, stop,
 * failure, replacement and the death of the application itself. The tests share `app` and
 * `releases` and must run in order, as later ones build on what earlier ones installed or left
 * running. The llama.cpp archive comes from the release server, so a test sets its answer before
 * it begins an installation. What the application says of a service is compared with the processes
 * that `running` finds.
 */
import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { HostApi } from '../../src/common/types/hostApi.ts'
import type { SetupProgress } from '../../src/common/types/services.ts'
import { placeLocalModel } from '../fakes/llama-server/start.ts'
import { llamaCppArchive, startReleaseServer, type ReleaseServer } from '../fakes/releaseServer.ts'
import { startApp, type App } from './app.ts'

const quick = 'maker/quick-GGUF/quick.gguf'
const slow = 'maker/slow-GGUF/slow.gguf'

let app: App
let releases: ReleaseServer

beforeAll(async () => {
  releases = await startReleaseServer()
  app = await startApp({
    fresh: true,
    env: { ZMBX_CODE_HOST: releases.url },
    async prepare({ resources }) {
      await placeLocalModel(resources, quick)
      await placeLocalModel(resources, slow, { loadMs: 60_000 })
    },
  })
})
afterAll(async () => {
  await app?.stop()
  releases.stop()
})

const serviceStates = async () =>
  Object.fromEntries((await app.hostApi.getServices()).map(({ serviceName, status }) => [serviceName, status]))

/** The process ids of the servers of this installation. Who only asks a program for its version gives it no port. */
function running(program: string): number[] {
  // The doubled w keeps ps from cutting long command lines, which could lose the ` --port ` looked
  // for below, and the empty titles after `=` leave out the header. A row ` 4711 S …` becomes
  // 4711, as parseInt skips leading blanks and stops at the first other character. State Z is a
  // process that has ended and only waits for its parent to collect it, so it doesn't count.
  const rows = execFileSync('ps', ['-Awwo', 'pid=,stat=,command='], { encoding: 'utf8' }).split('\n')
  return rows
    .filter((row) => row.includes(join(app.folders.resources, program)) && row.includes(' --port '))
    .filter((row) => !/^\s*\d+\s+Z/.test(row))
    .map((row) => Number.parseInt(row, 10))
}

async function install(serviceName: SetupProgress['serviceName']): Promise<string[]> {
  const records = await app.page.evaluate(async (name) => {
    const { hostApi } = globalThis as unknown as { hostApi: HostApi }
    const seen: SetupProgress[] = []
    // Listens before it asks, or the first records could be missed. The wait below ends with any
    // status but `executing`, a failure too, so callers have to look at the last record.
    hostApi.onServiceSetUpProgress((progress) => void seen.push(progress))
    await hostApi.setUpService(name)
    while (!seen.some(({ status }) => status !== 'executing')) await new Promise((resolve) => setTimeout(resolve, 10))
    return seen
  }, serviceName)
  return records.map(({ step, status, debugMessage }) => `${step} ${status}: ${debugMessage}`)
}

test('the required service is installed from the Python of the machine, started and stopped', async () => {
  await expect.poll(serviceStates).toMatchObject({ 'ai-backend': 'notInstalled', 'llamacpp-backend': 'notInstalled' })
  expect((await install('ai-backend')).at(-1)).toBe('end success: service set up completely')
  expect(await app.hostApi.startService('ai-backend')).toBe('running')
  expect(await app.hostApi.getBackendAuthToken('ai-backend')).toMatch(/^[0-9a-f]{64}$/)
  expect(running('service')).toHaveLength(1)
  expect(await app.hostApi.stopService('ai-backend')).toBe('stopped')
  expect(running('service')).toEqual([])
})

test('llama.cpp is downloaded with progress and serves a model', async () => {
  const archive = llamaCppArchive()
  // The announced length and the pause halfway leave a moment in which a part of the file is
  // there. An odd length loses nothing, since subarray drops the fraction in both calls: 5 bytes
  // are sent as 2 and 3.
  releases.answer((_, response) => {
    response.writeHead(200, { 'content-length': archive.length })
    response.write(archive.subarray(0, archive.length / 2))
    setTimeout(() => response.end(archive.subarray(archive.length / 2)), 1200)
  })
  await app.hostApi.updateServiceSettings({ serviceName: 'llamacpp-backend', version: 'b10666' })
  const records = await install('llamacpp-backend')
  expect(records).toContainEqual(expect.stringMatching(/^download executing: downloading LlamaCPP: \d+% of/))
  expect(records.at(-1)).toBe('end success: service set up completely')

  const answer = await app.hostApi.ensureBackendReadiness('llamacpp-backend', quick)
  expect(answer).toMatchObject({ success: true, service: { status: 'running' } })
  const llamaCpp = async () =>
    (await app.hostApi.getServices()).find(({ serviceName }) => serviceName === 'llamacpp-backend')!
  await expect.poll(llamaCpp).toMatchObject({ installedVersion: { version: 'b10666' } })
  const { baseUrl } = await llamaCpp()
  // It serves, but not whoever finds its port.
  const ask = (path: string, body?: string) => fetch(baseUrl + path, { method: body ? 'POST' : 'GET', body })
  expect([(await ask('/health')).status, (await ask('/v1/chat/completions', '{}')).status]).toEqual([200, 401])
})

/** Begins to load the slow model; gives its server and the answer to come. */
async function beginToLoad() {
  // One more than the number of loads, which is enough for a comparison. The output still holds
  // the loads of earlier tests, so only a rise above `before` shows that this one has begun.
  const loadsSoFar = () => app.output().split('loading model').length
  const before = loadsSoFar()
  const answer = app.hostApi.ensureBackendReadiness('llamacpp-backend', slow)
  await expect.poll(loadsSoFar).toBeGreaterThan(before)
  // The promise travels inside an object: an async function that returned it bare would make its
  // caller wait until the load is over.
  return { pid: running('LlamaCPP')[0], answer }
}

test('a model can be stopped while it loads', async () => {
  const { answer } = await beginToLoad()
  expect(await app.hostApi.stopService('llamacpp-backend')).toBe('stopped')
  expect(await answer).toEqual({ success: false, error: 'Loading the model was stopped' })
  expect(running('LlamaCPP')).toEqual([])
})

test('a server that is killed is reported as failed, with its last lines', async () => {
  const { pid, answer } = await beginToLoad()
  process.kill(pid, 'SIGKILL')
  // In the pattern `.` stops at a line break and `[^]` doesn't, so the reason must stand in the
  // first line, and the server's own words in a line below the heading.
  expect(await answer).toMatchObject({
    success: false,
    error: expect.stringMatching(
      /^Model failed to load.+exited unexpectedly[^]+Last output from llama-server:\n.+loading model/,
    ) as string,
  })
})

/** As the user does it in set-up. */
async function reinstall() {
  const { page } = app
  await page.getByRole('button', { name: 'Llama.cpp - GGUF options' }).click()
  await page.getByRole('menuitem', { name: 'Reinstall' }).click()
  // Only begins the installation. Callers wait for a later sign of how far it is.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Continue' }).click()
}

test('a new build takes its place when the answer that is being written has ended', async () => {
  const mayEnd = join(app.folders.temporary, 'may end')
  // The answer hangs between its two halves until the file `may end` exists. Of the two blanks
  // before `cut off` the first ends the command and the second belongs to the text, hence `Not cut
  // off`.
  const answer = app.hostApi.chat.summarize({
    messagesText: `!say Not\n!until ${mayEnd}\n!say  cut off`,
    model: {
      backend: 'llamaCPP',
      modelId: quick,
      readiness: { serviceName: 'llamacpp-backend', llmModelName: quick },
    },
  })
  await expect.poll(() => running('LlamaCPP')).toHaveLength(1)
  releases.answer((_, response) => response.end(llamaCppArchive()))
  await reinstall()
  await app.page.getByText('(3/4)').waitFor()
  // Not before the third step is shown: the installation has then got that far with the answer
  // still open.
  await writeFile(mayEnd, '')
  expect(await answer).toEqual({ success: true, data: 'Not cut off' })
  await expect.poll(serviceStates).toMatchObject({ 'llamacpp-backend': 'running' })
  // The state and the process are two things: the service is `running` without any llama server,
  // and the next test gets one by asking for a model.
  expect(running('LlamaCPP')).toEqual([])
})

test.each<[string, () => Promise<unknown>]>([
  ['an installation', () => install('llamacpp-backend')],
  ['a reinstallation', reinstall],
])('%s that breaks off leaves the build that works', async (_, begin) => {
  // The first request promises 5000 bytes, gets at most 500 and loses its connection. Any further
  // one gets a 404, so trying again can't complete the download either.
  let requests = 0
  releases.answer((_request, response) => {
    // The rest is gone, too.
    if (++requests > 1) return void response.writeHead(404).end()
    response.writeHead(200, { 'content-length': 5000 }).write(llamaCppArchive().subarray(0, 500))
    setTimeout(() => response.destroy(), 100)
  })
  await begin()
  await expect.poll(serviceStates).toMatchObject({ 'llamacpp-backend': 'installationFailed' })
  await app.printed('Failed to download Llamacpp')
  // The failed state doesn't bar the older build. This also makes the service `running` again, so
  // that the second case can't mistake the failure of the first for its own, and it leaves the
  // server that the last test counts.
  expect(await app.hostApi.ensureBackendReadiness('llamacpp-backend', quick)).toMatchObject({
    success: true,
    service: { status: 'running', isSetUp: true, installedVersion: { version: 'b10666' } },
  })
})

test('a killed application leaves no server behind, and nothing outlives the next start', async () => {
  await app.hostApi.startService('ai-backend')
  expect(running('LlamaCPP')).toHaveLength(1)
  // SIGKILL can't be caught, so the application has no chance to stop its servers.
  app.process.kill('SIGKILL')
  await app.exited
  // Its model would fill the graphics card until the next start.
  await expect.poll(() => running('LlamaCPP')).toEqual([])

  const next = app.startAgain()
  await next.printed('started server ai-backend')
  // Exactly one process of `service`: one left over from the killed application would be a second.
  expect([running('LlamaCPP'), running('service')]).toEqual([[], [expect.any(Number)]])
  next.process.kill('SIGTERM')
  expect(await next.exited).toEqual({ code: 0, signal: null })
  // An empty name leaves just the resources folder to look for, which covers the servers of both
  // services.
  expect(running('')).toEqual([])
})
