/*
 * Starts a backend service against a fake model hub and checks its HTTP answers on size, gate,
 * access and presence of models, and where downloads land. Hub and service are shared, while each
 * test gets a model folder of its own, which model() puts into the request. Tests that need
 * another hub address, a proxy or other variables start a further service, so the shared one keeps
 * its settings.
 */
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type AddressInfo, type Server } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { startHub, tokens, type FakeHub } from '../fakes/hub/hub.ts'
import { readTree, temporaryFolder, writeTree } from '../fakes/tree.ts'
import { aiBackendFolder, collect, startAiBackend, type AiBackend } from './startAiBackend.ts'
import { withShared } from './startService.ts'

const chat = 'maker/chat-GGUF/chat-Q4.gguf'
const split = 'maker/split-GGUF/Q8/a-00001-of-00002.gguf'

let hub: FakeHub
let service: AiBackend
let folder: string

beforeAll(async () => {
  hub = await startHub({
    'maker/chat-GGUF': { files: { 'chat-Q4.gguf': 3_000_000, 'README.md': 'Ein Modell für alle' } },
    'maker/split-GGUF': {
      files: { 'Q8/a-00001-of-00002.gguf': 'one', 'Q8/a-00002-of-00002.gguf': 'two', 'Q4/a.gguf': 'other' },
    },
    'maker/voice': { files: { 'config.json': '{}', 'weights/voice.bin': 'voice' } },
    'maker/faces': { files: { 'models/swap.onnx': 'swap' } },
    'maker/gated': { gated: true, files: { 'README.md': 'Ask first', 'gated.bin': 2048 } },
    'maker/private': { private: true, files: { 'a.bin': 'secret' } },
    'maker/mirrored': { namesOnly: true, files: { 'a.bin': 5000 } },
    'maker/mirrored-gated': { namesOnly: true, gated: true, files: { 'a.bin': 5000 } },
  })
  service = await startAiBackend(hub.url)
})
afterAll(async () => {
  await service?.stop()
  hub?.stop()
})
beforeEach(() => {
  folder = temporaryFolder()
})

const model = (repo_id: string, type = 'ggufLLM') => ({ repo_id, type, backend: 'llama_cpp', model_path: folder })

const addressOf = (server: Server) => `127.0.0.1:${(server.address() as AddressInfo).port}`

async function ask<Answer>(path: string, body?: unknown, headers?: Record<string, string>) {
  return (await (await service.call(path, body, headers)).json()) as Answer
}

async function areLoaded(models: unknown[]) {
  const { data } = await ask<{ data: { already_loaded: boolean }[] }>('/api/checkModelAlreadyLoaded', { data: models })
  return data.map(({ already_loaded }) => already_loaded)
}

test('answers only who has the token; health and preflight need none', async () => {
  // Goes past service.call, so that just the headers written here are sent. The last request has a
  // token of 64 characters that is merely wrong, which must count like none at all.
  const status = async (path: string, init?: RequestInit) => (await fetch(service.baseUrl + path, init)).status
  expect([
    await status('/healthy'),
    await status('/api/getModelSize', { method: 'OPTIONS' }),
    await status('/api/getModelSize', { method: 'POST', body: '[]' }),
    await status('/api/stopDownloadModel', { headers: { 'X-ZMBX-Auth': 'b'.repeat(64) } }),
  ]).toEqual([200, 204, 401, 401])
})

test.runIf(process.platform === 'linux')('keeps nothing of what a stranger sends', async () => {
  // VmHWM is the highest memory use so far in kB. It does not fall again, so even a body that was
  // held briefly would show. The body has 100 MB, the allowed growth is about 20 MB.
  const memory = () => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${service.pid}/status`, 'utf8'))![1])
  const before = memory()
  const { status } = await fetch(`${service.baseUrl}/api/getModelSize`, {
    method: 'POST',
    body: Buffer.alloc(100_000_000),
  })
  expect([status, memory() - before < 20_000]).toEqual([401, true])
})

test.each([
  ['/api/getModelSize', { data: [] }],
  ['/api/isModelGated', [[]]],
  ['/api/downloadModel', [model('maker/voice')]],
  ['/api/checkModelAlreadyLoaded', { data: [{ repo_id: 'maker/voice' }] }],
])('%s refuses a body of another form', async (path, body) => {
  expect((await service.call(path, body)).status).toBe(400)
})

test('tells size, gate and access, and leaves out what the hub does not know', async () => {
  const names = [
    chat,
    split,
    'maker/gated',
    'maker/private',
    'maker/mirrored',
    'maker/mirrored-gated',
    'maker/none',
    '../chat',
  ]
  const models = names.map((name) => model(name))
  // Sizes count in steps of 1024: 3,000,000 / 1024² gives 2.86M, and 9 + 2048 = 2057 bytes give
  // 2.01K. Naming the first part of a split model counts both parts, 3 + 3 = 6 bytes, but not the
  // Q4 file. The private, the mirrored gated and the unknown names are missing from the list
  // instead of making the request fail.
  expect(await ask('/api/getModelSize', models)).toEqual({
    sizeList: {
      [`${chat}_ggufLLM`]: '2.86M',
      [`${split}_ggufLLM`]: '6B',
      'maker/gated_ggufLLM': '2.01K',
      'maker/mirrored_ggufLLM': '4.88K',
    },
  })
  expect(await ask('/api/isModelGated', [models, null])).toEqual({
    gatedList: {
      [chat]: false,
      [split]: false,
      'maker/gated': true,
      'maker/mirrored': false,
      'maker/mirrored-gated': true,
    },
  })
  const open = { [chat]: true, [split]: true, 'maker/mirrored': true }
  // No token, one without access and one that the hub does not know must lead to the same list, in
  // which the private repository is absent, not false.
  for (const token of [null, tokens.stranger, 'expired'])
    expect(await ask('/api/isAccessGranted', [models, token])).toEqual({
      accessList: { ...open, 'maker/gated': false, 'maker/mirrored-gated': false },
    })
  expect(await ask('/api/isAccessGranted', [models, tokens.member])).toEqual({
    accessList: { ...open, 'maker/gated': true, 'maker/mirrored-gated': true, 'maker/private': true },
  })
})

test.each([
  [chat, undefined, true],
  ['maker/chat-GGUF/missing.gguf', undefined, false],
  ['maker/gated', undefined, true],
  ['maker/private', undefined, false],
  ['maker/private', tokens.member, true],
  ['maker/none', tokens.member, false],
  ['none', undefined, false],
])('%s, asked with token %s, exists: %s', async (name, token, exists) => {
  const headers = token ? { Authorization: `Bearer ${token}` } : undefined
  expect(await ask(`/api/checkHFRepoExists?repo_id=${encodeURIComponent(name)}`, undefined, headers)).toEqual({
    exists,
  })
})

test('puts every kind of model where its backend looks for it', async () => {
  const models = [
    model('maker/split-GGUF/Q8/a-00002-of-00002.gguf'),
    model('maker/voice', 'TTS'),
    model('maker/faces/models/swap.onnx', 'faceswap'),
    model('maker/mirrored/a.bin'),
  ]
  expect(await areLoaded(models)).toEqual([false, false, false, false])
  expect(await collect(service.download(models))).toEqual([
    ...models.map(({ repo_id }) => ({ type: 'download_model_completed', repo_id })),
    { type: 'allComplete' },
  ])
  // The slash between owner and repository becomes "---" and folders below it stay, except for
  // faceswap, where the whole path becomes one file name. Though the request named just the second
  // part of the split model, both are there.
  expect(readTree(folder)).toEqual({
    'maker---split-GGUF/Q8/a-00001-of-00002.gguf': 'one',
    'maker---split-GGUF/Q8/a-00002-of-00002.gguf': 'two',
    'maker---voice/config.json': '{}',
    'maker---voice/weights/voice.bin': 'voice',
    'maker---faces---models---swap.onnx': 'swap',
    'maker---mirrored/a.bin': hub.content('maker/mirrored/a.bin').toString(),
  })
  expect(await areLoaded(models)).toEqual([true, true, true, true])
  // The part that the request names is still there; the model counts as missing because its other
  // part is gone.
  rmSync(join(folder, 'maker---split-GGUF/Q8/a-00001-of-00002.gguf'))
  expect(await areLoaded(models)).toEqual([false, true, true, true])
})

test('a model that the user put into the folder is there', async () => {
  writeTree(folder, { 'models/mine.gguf': '', 'models/big/mine.gguf': '', 'outside.gguf': '' })
  // Even an empty file counts as present. "big" is a folder and no model, and "../outside.gguf"
  // does exist but lies outside the model folder, so both are false.
  const names = ['mine.gguf', 'big/mine.gguf', 'other.gguf', 'big', '../outside.gguf']
  const wanted = names.map((name) => ({ ...model(name), model_path: join(folder, 'models') }))
  expect(await areLoaded(wanted)).toEqual([true, true, false, false, false])
})

test('gives ComfyUI copies of what its nodes load from its own tree, again after a new installation', async () => {
  const resources = temporaryFolder()
  cpSync(aiBackendFolder, join(resources, 'service'), { recursive: true })
  cpSync(join(aiBackendFolder, '..', 'shared'), join(resources, 'shared'), { recursive: true })
  const comfyUi = join(resources, 'ComfyUI')
  mkdirSync(join(comfyUi, 'models'), { recursive: true })
  const installed = await startAiBackend(hub.url, { folder: join(resources, 'service') })
  onTestFinished(installed.stop)
  const face = model('maker/faces/models/swap.onnx', 'faceswap')
  const copies = { 'models/insightface/maker---faces---models---swap.onnx': 'swap' }
  await collect(installed.download([face]))
  expect(readTree(comfyUi)).toEqual(copies)
  // Stands for a new installation that has lost the copies. The mere question whether the model is
  // loaded must bring them back, without another download.
  rmSync(join(comfyUi, 'models', 'insightface'), { recursive: true })
  await installed.call('/api/checkModelAlreadyLoaded', { data: [face] })
  expect(readTree(comfyUi)).toEqual(copies)
})

test.each(['', 'http://'])('reaches the hub through the proxy that the variables name with "%s"', async (scheme) => {
  // This login would fit any host. If it took the place of the member's token, the private
  // repository would not be found, so the answer true shows that the token came through.
  const home = writeTree(temporaryFolder(), { '.netrc': 'default login me password of-git' })
  // With an empty scheme the variable holds just host and port, otherwise the full address. The
  // fake hub itself plays the proxy for a host name that leads nowhere.
  const env = { http_proxy: hub.url.replace('http://', scheme), NETRC: join(home, '.netrc') }
  const behindProxy = await startAiBackend('http://hub.example', { env })
  onTestFinished(behindProxy.stop)
  const token = { Authorization: `Bearer ${tokens.member}` }
  const answer = await behindProxy.call('/api/checkHFRepoExists?repo_id=maker/private', undefined, token)
  expect(await answer.json()).toEqual({ exists: true })
})

test('does not wait forever for a proxy that says nothing, also one that is named for http alone', async () => {
  let isAsked = false
  // Takes connections and discards what arrives without a word back. The empty error handler is
  // needed because a reset connection would otherwise raise an unhandled error event.
  const silent = createServer((socket) => {
    isAsked = true
    socket.resume().on('error', () => {})
  })
  await once(silent.listen(0, '127.0.0.1'), 'listening')
  const behindProxy = await startAiBackend('https://hub.example', {
    env: { http_proxy: `http://${addressOf(silent)}`, HF_HUB_DOWNLOAD_TIMEOUT: '0.1' },
  })
  onTestFinished(async () => {
    // close does not cut connections that are still open, so the service that holds them goes
    // first.
    await behindProxy.stop()
    silent.close()
  })
  expect((await behindProxy.call('/api/getModelSize', [model('maker/voice')])).status).toBe(503)
  // Without this, a 503 from a failed attempt to reach the hub directly would pass as well.
  expect(isAsked).toBe(true)
})

test('tells an unreachable hub from a missing model', async () => {
  const alone = await startAiBackend('http://127.0.0.1:9')
  onTestFinished(alone.stop)
  // Nothing is expected to listen on port 9. The third question needs just the folder, so it is
  // answered with 200 while the other two give 503.
  const answers = await Promise.all([
    alone.call('/api/checkHFRepoExists?repo_id=maker/voice'),
    alone.call('/api/getModelSize', [model('maker/voice')]),
    alone.call('/api/checkModelAlreadyLoaded', { data: [model('maker/voice')] }),
  ])
  expect(answers.map(({ status }) => status)).toEqual([503, 503, 200])
  expect(await answers[0]!.json()).toEqual({
    message: expect.stringContaining('refused') as string,
    coded: {
      code: 'server/unreachable',
      values: { server: 'http://127.0.0.1:9', reason: expect.any(String) as string },
    },
  })
  expect(await collect(alone.download([model('maker/voice')]))).toMatchObject([{ err_type: 'download_exception' }])
})

test('says what is wrong with a certificate, and with a proxy', async () => {
  const proxy = createServer((socket) => socket.once('data', () => socket.end('HTTP/1.1 407 Sign in\r\n\r\n')))
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void proxy.close())
  const whyNot = async (url: string, env?: Record<string, string>) => {
    const cutOff = await startAiBackend(url, { env })
    onTestFinished(cutOff.stop)
    return ((await (await cutOff.call('/api/getModelSize', [model('maker/voice')])).json()) as Error).message
  }
  // The hub speaks plain HTTP on this port, which TLS reports as a wrong version; in the second
  // case the proxy refuses the tunnel with 407.
  expect(await whyNot(hub.url.replace('http', 'https'))).toContain('wrong version number')
  expect(await whyNot('https://hub.example', { https_proxy: `http://${addressOf(proxy)}` })).toContain('status 407')
})

test('says why Windows let nobody connect, for which Python has a number of its own', () => {
  // Lets any system play Windows by swapping the module's sys and ctypes. The error carries two
  // numbers with different texts, 10013 in winerror and EACCES in errno, and the expected "A
  // firewall" belongs to the first.
  const program = `
import errno, socket
from types import SimpleNamespace
import internet
internet.sys = SimpleNamespace(platform='win32')
internet.ctypes = SimpleNamespace(FormatError={10013: 'A firewall', errno.EACCES: 'The data is invalid'}.get)
def refuse(*given):
    error = PermissionError(errno.EACCES, 'refused')
    error.winerror = 10013
    raise error
internet.event_loop()  # On Windows, its own two ends connect with each other.
socket.socket.connect = refuse
try:
    internet.request('GET', 'http://127.0.0.1:1', {})
except internet.NotSent as error:
    print(error)`
  const { stdout } = spawnSync('python3', ['-B', '-c', program], { env: withShared, encoding: 'utf8' })
  expect(stdout.trim()).toBe('A firewall')
})

test('greets a hub that never answers for several models side by side, so that the user waits only once', async () => {
  let greetings = 0
  const silent = createServer((socket) => socket.once('data', () => (greetings += 1)).on('error', () => {}))
  await once(silent.listen(0, '127.0.0.1'), 'listening')
  const behindFirewall = await startAiBackend(`https://${addressOf(silent)}`)
  onTestFinished(async () => {
    await behindFirewall.stop()
    silent.close()
  })
  // Not awaited, as no answer will come; the catch takes the failure when the service is stopped.
  void behindFirewall
    .call(
      '/api/getModelSize',
      ['a', 'b', 'c', 'd'].map((each) => model(`maker/${each}`)),
    )
    .catch(() => {})
  // One after the other, the count would stay at 1 until the first attempt gave up.
  await expect.poll(() => greetings, { timeout: 8000 }).toBe(4)
})

test('ends when the application that holds its standard input is gone', async () => {
  const orphan = await startAiBackend(hub.url)
  orphan.closeInput()
  // If the process stayed, this would wait until the test's time limit.
  await orphan.exited
})
